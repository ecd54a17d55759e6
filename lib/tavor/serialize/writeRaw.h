#pragma once

#include <string_view>

#include <lumarin/stream.h>

namespace Tavor {

// The text as it is; `Xml::WriteText` escapes it.
inline void WriteRaw(Lumarin::Writer* writer, std::string_view text) {
   writer->Write(text.data(), static_cast<int>(text.size()));
}

}  // namespace Tavor

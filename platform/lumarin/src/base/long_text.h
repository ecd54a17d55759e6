#pragma once

#include <string>

namespace Lumarin {

// Does what text.reserve does, and asks for huge pages if the text is long. Memory that comes in small pages
// takes longer to get than to fill, above all in a virtual machine.
void ReserveText(std::string& text, std::size_t size);

}  // namespace Lumarin

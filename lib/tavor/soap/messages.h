#pragma once

// The envelope of a message, for code that writes the body itself.

#include <lumarin/stream.h>

namespace Tavor {

class RequestContext;
class Version;

// Up to where the body's content begins. The context, which may be null, becomes the header.
void WriteEnvelopeStart(Lumarin::Writer* target, RequestContext* context, Version* version);
void WriteEnvelopeEnd(Lumarin::Writer* target);

}  // namespace Tavor

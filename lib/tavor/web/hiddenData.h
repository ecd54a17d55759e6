#pragma once

// The SOAP text of what a page shows, hidden at its end for scripts. Secrets are left out as in the rows. So
// is a value that can't be written, with a line in the log: the rest of the page is still of use.

#include "renderer.h"

namespace Tavor {

// Null writes nothing. `scope` is the value's, and not secret.
void EmbedDataObjectData(Any* value, const SecretScope& scope, DebugBrowseRenderer* renderer,
                         Lumarin::Writer* out);

// Each value that is not null stands in an element named after its property. No properties write nothing.
void EmbedManagedObjectData(const Lumarin::RefMap<std::string, Any>& properties,
                            DebugBrowseRenderer* renderer, Lumarin::Writer* out);

// Whether anything in the value would be left out. Throws what the SOAP writer throws.
bool HoldsSecret(Any* value, Version* version);

}  // namespace Tavor

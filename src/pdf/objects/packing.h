#pragma once

#include "pdf/objects/value.h"

// The stream as a file should have it: data that nobody packed, or packed in the ways of old, come in Flate when that is
// shorter. The stream itself stays as it is. Images, metadata and data in other files are left alone.
GAStream PackStream(const GAStream &stream);

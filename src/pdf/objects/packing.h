#pragma once

#include "pdf/objects/value.h"

// The stream as a file should have it: unfiltered data, and data under ASCII, LZW or run-length filters, come in Flate when that
// is shorter. The stream itself stays as it is. Images, metadata and data in other files are left alone.
GAStream PackStream(const GAStream &stream);

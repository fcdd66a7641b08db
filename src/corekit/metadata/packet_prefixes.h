// There is no Qt here, because the program NevaroXmpReader uses this too.
#pragma once

#include <string>

namespace ZECore {

// Gives the namespaces of a serialized packet the prefixes that they had. Within one process the XMP library knows a prefix by
// the first namespace that came with it. When a later packet uses it for another one, the library writes "ns1_1_" instead of
// "ns1", and what a property is called would depend on the jobs that came before.
std::string withOriginalPrefixes(std::string packet);

} // namespace ZECore

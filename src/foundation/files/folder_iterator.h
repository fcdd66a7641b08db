#pragma once

#include "foundation/files/path_name.h"

#include <vector>

// What lies in a folder, without "." and "..", by name: case ignored, then by bytes. Recursive: a folder's entries follow
// it; links to folders are listed and not entered.
std::vector<GPathName> ListFolder(const GPathName &folder, bool recursive = false);

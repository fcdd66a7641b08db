#pragma once

#include "foundation/files/path_name.h"

#include <vector>

// Returns the entries of a folder sorted by name, ignoring case and then by bytes. In a recursive listing the entries of a
// sub-folder follow it. Links to folders are listed but not entered.
std::vector<GPathName> ListFolder(const GPathName &folder, bool recursive = false);

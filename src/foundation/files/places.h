#pragma once

#include "foundation/files/path_name.h"

// Program data lies below /usr/share, log switches in the user's own settings folder.
enum class GPlace { Temp = -2, CMaps = 7, Resources = 11, FontMetrics = 21, ICCProfiles = 23, UserPrefs = 35 };

GPathName GetWellKnownFolder(GPlace place);

// Creates an empty file that only this user can read, named like the pattern with random letters for its last run of "X".
// Throws NoUniqueName when there is no such run or no free name.
GPathName MakeUniqueTempPath(const GPathName &pattern);

// A file like that, open for reading and writing. The caller closes the descriptor.
struct GUniqueFile
{
    GPathName path;
    int descriptor;
};
GUniqueFile OpenUniqueFile(const GPathName &pattern, unsigned mode);

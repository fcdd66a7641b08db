#pragma once

#include "foundation/files/path_name.h"

// Program data lies below /usr/share, log switches in the user's own settings folder.
enum class GPlace { Temp = -2, CMaps = 7, Resources = 11, FontMetrics = 21, ICCProfiles = 23, UserPrefs = 35 };

GPathName GetWellKnownFolder(GPlace place);

// The last run of "X" becomes random letters, and the file is there, empty and for this user alone. Without a run of "X",
// or when no free name is found, it throws NoUniqueName.
GPathName MakeUniqueTempPath(const GPathName &pattern);

// The same, open for reading and writing; the caller closes it.
struct GUniqueFile
{
    GPathName path;
    int descriptor;
};
GUniqueFile OpenUniqueFile(const GPathName &pattern, unsigned mode);

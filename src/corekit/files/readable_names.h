#pragma once

#include <QString>

namespace ZECore {

// Gives everything below the folder whose name is no UTF-8 a name that is, decoded from whichever encoding its bytes suggest.
// Scripts and Qt see only such names; old FTP clients leave others. False when one of them has to stay as it is.
[[nodiscard]] bool makeNamesReadable(const QString &folder);

// As renameat(), but fails with EEXIST when something has the new name. Network file systems can't be asked for that, so there
// the name is looked at first. Unlike platform::moveWithoutReplacing(), this leaves no empty file behind when the server is
// killed.
[[nodiscard]] bool renameToFree(int fromFolder, const char *from, int toFolder, const char *to);

} // namespace ZECore

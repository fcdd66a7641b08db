#pragma once

#include <QString>

namespace ZECore {

// Gives everything below the folder whose name is no UTF-8 a name that is, decoded from whichever encoding its bytes suggest.
// Scripts and Qt see only such names; old FTP clients leave others. False when one of them has to stay as it is.
[[nodiscard]] bool makeNamesReadable(const QString &folder);

} // namespace ZECore

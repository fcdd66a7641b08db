#pragma once

#include <QString>

namespace ZECore {

// Returns the name that an application in this language, such as "German", has for a PDF preset. The presets that come with the
// applications are translated; their names stand in square brackets. All others have one name everywhere.
QString presetNameIn(const QString &language, const QString &preset);

} // namespace ZECore

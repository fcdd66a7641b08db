#pragma once

#include <QString>

namespace Pictora::formats {

inline const QString elementType = QStringLiteral("tidewell.designer/flowelementid"); // a drag from the elements pane
inline const QString elementGroup = QStringLiteral("tidewell.designer/flowelementgroup");

} // namespace Pictora::formats

#pragma once

#include <QString>

namespace Pictora::formats {

// The MIME types of a drag from the elements pane.
inline const QString elementType = QStringLiteral("tidewell.designer/flowelementid");
inline const QString elementGroup = QStringLiteral("tidewell.designer/flowelementgroup");

} // namespace Pictora::formats

/*
 * Names the clipboard and drag formats for flow elements and their property values, and the
 * separators for packing several entries into one text. Writer and reader have to share these
 * strings, so changing one breaks the exchange with a program that still uses the former string.
 */
#pragma once

#include <QString>

namespace Pictora::formats {

inline const QString elements = QStringLiteral("tidewell.designer/flowelements");
inline const QString oldIds = QStringLiteral("tidewell.designer/flowelementsoldids");
inline const QString values = QStringLiteral("tidewell.designer/flowelementpropertyvalues");
inline const QString tags = QStringLiteral("tidewell.designer/flowelementpropertytags");
inline const QString editors = QStringLiteral("tidewell.designer/flowelementpropertyeditors");
inline const QString kind = QStringLiteral("tidewell.designer/flowelementpropertytype");
inline const QString fromOurPanes = QStringLiteral("tidewell.designer/dragfromfilespanetype");

inline const QString elementsSeparator = QStringLiteral("|tidewell.designer.clipboard.flowelements.separator|");
// Splitting works only while no id contains the separator itself: "a||b" gives two ids.
inline const QString idsSeparator = QStringLiteral("||");
inline const QString valuesSeparator = QStringLiteral("|:tidewell.designer.clipboard.propvalues.separator:|");

} // namespace Pictora::formats

#pragma once

#include <QIcon>

class QPainter;

namespace GuiLib {

// The icon resources/icons/<name>.svg, sharp at every size and density. Commands are drawn in the text colour of the
// palette in force, "elements/..." in their own colours. An unknown name gives a null icon.
QIcon icon(const QString &name);

// Pixels for one unit of the painter, zoom included; on paper as many as can be seen there.
qreal densityOf(const QPainter &painter);

} // namespace GuiLib

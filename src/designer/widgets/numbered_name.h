#pragma once

#include <QString>

namespace GuiLib {

// The stem and the lowest number from 1 that give a name which is not taken.
QString numberedName(const QString &stem, const QStringList &taken);

} // namespace GuiLib

#pragma once

#include <QVariant>

class QHeaderView;

namespace GuiLib {

// The designer's own settings of this user ("Nevaro Designer.conf").
QVariant readDesignerSetting(const QString &key, const QVariant &absent = {});
void writeDesignerSetting(const QString &key, const QVariant &value);

// Restores the header's state now, and stores it whenever it has changed.
void keepHeader(QHeaderView *header, const QString &key);

} // namespace GuiLib

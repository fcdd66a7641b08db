#pragma once

#include <QVariant>

class QHeaderView;

namespace GuiLib {

// The designer's own settings of this user ("Nevaro Designer.conf").
QVariant readDesignerSetting(const QString &key, const QVariant &absent = {});
void writeDesignerSetting(const QString &key, const QVariant &value);

void keepHeader(QHeaderView *header, const QString &key); // restores its state now, stores it when it has changed

} // namespace GuiLib

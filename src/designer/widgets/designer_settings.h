#pragma once

#include <QVariant>

namespace GuiLib {

// The designer's own settings of this user ("Nevaro Designer.conf"). They are read once and kept in memory, so neither call waits
// for the disk: what is written goes there on a thread.
QVariant readDesignerSetting(const QString &key, const QVariant &absent = {});
void writeDesignerSetting(const QString &key, const QVariant &value);

// Waits until the disk has all that was written, for whoever lets another program read it.
void storeDesignerSettings();

// Does the same and forgets them. Whoever needs them after that reads the disk again.
void closeDesignerSettings();

} // namespace GuiLib

#pragma once

#include <QString>

struct SettingsValues;

// Puts the text of one entry into its member; false when the text doesn't fit there. Entries without member take any text.
bool putSetting(SettingsValues &, const QString &key, const QString &value);

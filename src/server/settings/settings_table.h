#pragma once

#include <QString>

struct SettingsValues;

// Puts the text of one entry into its member; false when the text doesn't fit there, or the entry has no row in the table.
bool putSetting(SettingsValues &, const QString &key, const QString &value);

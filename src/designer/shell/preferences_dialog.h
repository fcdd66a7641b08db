#pragma once

#include "designer/shell/preferences.h"
#include "designer/widgets/dialogs.h"

class QListWidget;

namespace GuiLib {
class PropertiesExplorer;
}

namespace Pictora {

// Edits the preferences, a group at a time. OK does not close it while a value is wrong. The caller submits and stores them.
class PreferencesDialog : public GuiLib::DialogFrame
{
    Q_OBJECT

public:
    explicit PreferencesDialog(const QString &serverXml);

    const Preferences &preferences() const { return *m_preferences; }

    void accept() override;

private:
    void showGroup(int row);
    void check();
    QString notice() const;

    // Shared with the rows, which ask it whether their values are right.
    const std::shared_ptr<Preferences> m_preferences;

    QListWidget *m_names;
    GuiLib::PropertiesExplorer *m_explorer;
};

} // namespace Pictora

#pragma once

#include "designer/widgets/entry_list.h"
#include "designer/wizard/wizard_page.h"

class QLineEdit;

namespace Pictora {

class SortingPage : public WizardPage // a folder for each rule, and one for all other files
{
    Q_OBJECT

public:
    SortingPage();

    QStringList folderNames() const;
    QString summaryText() const override;
    QString error() const override;
    void applyToFlow(FlowDraft &draft) const override;

private:
    GuiLib::EntryList *m_rules;
    QLineEdit *m_others;
};

class NotificationPage : public WizardPage // mails about files that have come into these folders
{
    Q_OBJECT

public:
    explicit NotificationPage(const SortingPage &sorting);

    void initializePage() override;
    void applyToFlow(FlowDraft &draft) const override;

private:
    const SortingPage &m_sorting;
    GuiLib::EntryList *m_notifications = nullptr;
};

} // namespace Pictora

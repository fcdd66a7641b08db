#pragma once

#include "designer/widgets/entry_list.h"
#include "designer/wizard/wizard_page.h"

class QLineEdit;

namespace Pictora {

// Makes a folder for each rule, and one for all other files.
class SortingPage : public WizardPage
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

// Makes mails about the files that come into these folders. Each mail gets a copy of the file.
class NotificationPage : public WizardPage
{
    Q_OBJECT

public:
    explicit NotificationPage(const SortingPage &sorting);

    void initializePage() override;
    QString summaryText() const override;
    QString error() const override;
    void applyToFlow(FlowDraft &draft) const override;

private:
    QList<GuiLib::EntryList::Entry> notifications() const;

    // Those that are still there: a folder may have been renamed since it was chosen.
    QStringList foldersOf(const GuiLib::EntryList::Entry &notification) const;

    const SortingPage &m_sorting;
    GuiLib::EntryList *m_notifications = nullptr;
};

} // namespace Pictora

#pragma once

#include "designer/widgets/entry_list.h"
#include "designer/wizard/wizard_page.h"

#include <QFuture>

#include <functional>

class QLabel;
class QPushButton;

namespace Pictora {

// Servers from which the flow gets jobs, with a test of the one in hand. The dialog lives on while it runs.
class ReceivePage : public WizardPage
{
    Q_OBJECT

public:
    using Entry = GuiLib::EntryList::Entry;

    ReceivePage(const QString &heading, const QString &explanation, const QString &listTitle,
                const QList<GuiLib::EntryField> &fields);

    QString summaryText() const override;
    QString error() const override;
    void applyToFlow(FlowDraft &draft) const override;

protected:
    struct Texts
    {
        // The summary without servers, and with "%1" of them.
        QString none;
        QString some;
    };
    virtual Texts summaryTexts() const = 0;

    enum class Outcome { NoConnection, LoginRefused, Connected };

    // What the entry lacks. Empty when it is complete.
    virtual QString errorIn(const Entry &entry) const = 0;

    virtual ZECore::ElementType elementType() const = 0;
    virtual FlowBuilder::Fields fieldsOf(const Entry &entry) const = 0;

    // The test runs on another thread.
    virtual std::function<Outcome()> testOf(const Entry &entry) const = 0;

private:
    QFuture<void> test();
    static QString textOf(Outcome outcome);

    GuiLib::EntryList *m_entries;
    QPushButton *m_test;
    QLabel *m_outcome;
};

class FtpReceivePage : public ReceivePage
{
    Q_OBJECT

public:
    FtpReceivePage();

protected:
    Texts summaryTexts() const override;
    QString errorIn(const Entry &entry) const override;
    ZECore::ElementType elementType() const override { return ZECore::ElementType::FTPReceive; }
    FlowBuilder::Fields fieldsOf(const Entry &entry) const override;
    std::function<Outcome()> testOf(const Entry &entry) const override;
};

class MailReceivePage : public ReceivePage
{
    Q_OBJECT

public:
    MailReceivePage();

protected:
    Texts summaryTexts() const override;
    QString errorIn(const Entry &entry) const override;
    ZECore::ElementType elementType() const override { return ZECore::ElementType::MailReceive; }
    FlowBuilder::Fields fieldsOf(const Entry &entry) const override;
    std::function<Outcome()> testOf(const Entry &entry) const override;
};

} // namespace Pictora

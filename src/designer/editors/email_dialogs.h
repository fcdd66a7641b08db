#pragma once

#include "designer/editors/value_dialog.h"
#include "designer/widgets/entry_list.h"

class QPlainTextEdit;

namespace GuiLib {

// Logins with their passwords.
class EmailAccountsDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit EmailAccountsDialog(const EditorRequest &request);
    QString value() const override;

private:
    EntryList *m_entries;
};

// What both dialogs for e-mail information share.
class EmailBodyDialog : public ValueDialog
{
    Q_OBJECT

protected:
    using ValueDialog::ValueDialog;

    // The preferences belong to no job, so their texts have no variables.
    bool offersVariables() const;

    // Lets the user define a text with variables, and inserts it at the cursor of the body.
    QFuture<void> insertVariables(QPlainTextEdit *body);
};

// Addresses and a body text.
class EmailInfoDialog : public EmailBodyDialog
{
    Q_OBJECT

public:
    explicit EmailInfoDialog(const EditorRequest &request);
    QString value() const override;

private:
    QPlainTextEdit *m_addresses;
    QPlainTextEdit *m_body;

    // Is not shown, and kept as it was.
    bool m_useHtml = false;
};

// Addresses and a body text for each of several keys.
class EmailInfoMapDialog : public EmailBodyDialog
{
    Q_OBJECT

public:
    explicit EmailInfoMapDialog(const EditorRequest &request);
    QString value() const override;

private:
    QList<EntryField> fields() const;
    void check();

    EntryList *m_entries;
};

} // namespace GuiLib

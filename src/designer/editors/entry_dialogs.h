#pragma once

#include "designer/editors/value_dialog.h"
#include "designer/widgets/entry_list.h"

class QPlainTextEdit;

namespace GuiLib {

// The editors that make a list of entries: data fields, mail accounts, metadata fields, a map of e-mail information.
class EntriesDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit EntriesDialog(const EditorRequest &request);
    QString value() const override;

private:
    void check();

    const QString m_editor;
    EntryList *m_entries;
};

class EmailInfoDialog : public ValueDialog // addresses and a text
{
    Q_OBJECT

public:
    explicit EmailInfoDialog(const EditorRequest &request);
    QString value() const override;

private:
    QPlainTextEdit *m_addresses, *m_body;
    bool m_useHtml = false; // kept as it was
};

} // namespace GuiLib

#pragma once

#include "designer/editors/value_dialog.h"

class QPlainTextEdit;

namespace GuiLib {

// Several lines, checked as one types: a plain text, a list with an entry a line, or an expression.
class ValidatedTextDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit ValidatedTextDialog(const EditorRequest &request);
    QString value() const override;

private:
    QPlainTextEdit *m_text;
};

} // namespace GuiLib

#pragma once

#include "designer/editors/variables_dialog.h"

class QPlainTextEdit;

namespace GuiLib {

// A text of one or several lines in which variables stand. The variable at the cursor is marked and shown in the view, and
// inserting replaces it.
class VariablesTextDialog : public VariablesDialog
{
    Q_OBJECT

public:
    explicit VariablesTextDialog(const EditorRequest &request);
    QString value() const override;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void check();
    void insertVariable();

    const bool m_isOneLine;
    QPlainTextEdit *m_text;

    // Where the variable at the cursor begins, and the place after it.
    std::optional<std::pair<int, int>> m_variableSpan;
};

} // namespace GuiLib

#pragma once

#include "designer/editors/condition_row.h"
#include "designer/editors/variables_dialog.h"

class QButtonGroup;
class QPushButton;
class QScrollArea;

namespace GuiLib {

// A condition with variables, one comparison a row. The selected row and the variables view follow each other, so the view
// is where the arguments of a row's variable are set.
class VariablesConditionDialog : public VariablesDialog
{
    Q_OBJECT

public:
    explicit VariablesConditionDialog(const EditorRequest &request);
    QString value() const override;

private:
    QWidget *makePrecedenceSection();
    ConditionRow *addRow(const ZECore::ConditionTerm &term, ZECore::Combination junction);
    void addNewRow();
    void removeRow(ConditionRow *row);
    ConditionRow *selectedRow() const;
    void showSelectedVariable();
    void check();

    QScrollArea *m_scroll;
    QVBoxLayout *m_rowsLayout;
    QPushButton *m_add;
    QButtonGroup *m_selectors;
    QButtonGroup *m_precedence;
    QWidget *m_precedenceSection = nullptr;
    QList<ConditionRow *> m_rows;
};

} // namespace GuiLib

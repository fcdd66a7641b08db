#pragma once

#include "corekit/variables/variable_manager.h"

#include <QWidget>

class QComboBox;
class QLineEdit;

namespace GuiLib {

class ConditionRow : public QWidget // one comparison: how it joins the one above, variable, operator, value
{
    Q_OBJECT

public:
    ConditionRow(const ZECore::ConditionTerm &term, int combination);

    ZECore::ConditionTerm term() const;
    int combination() const; // 1 OR, 0 AND
    void setFirst(bool isFirst);
    QString error() const;

signals:
    void changed();
    void removed();

private:
    void showOperations();

    QComboBox *m_combination, *m_variable, *m_operation;
    QLineEdit *m_value;
    ZECore::VariableType m_type = ZECore::VariableType::Text;
};

} // namespace GuiLib

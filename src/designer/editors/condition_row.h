#pragma once

#include "corekit/variables/variable_manager.h"

#include <QWidget>

class QComboBox;
class QLabel;
class QLineEdit;
class QRadioButton;
class QToolButton;

namespace GuiLib {

// One comparison of a condition: how it joins the one above, the variable, the operator and the value. A term over a variable
// that the catalogue does not know is kept as it was read until the user edits the row.
class ConditionRow : public QWidget
{
    Q_OBJECT

public:
    ConditionRow(const ZECore::ConditionTerm &term, ZECore::Combination junction);

    ZECore::ConditionTerm term() const;
    ZECore::Combination junction() const;

    // Takes the variable that the user has chosen elsewhere, with its arguments.
    void setVariable(const ZECore::Variable &variable);

    // The first row has no junction, and the only row cannot be removed.
    void setPlace(bool isFirst, bool isOnly);

    // Whether a text in capitals is another one for this term than the same text in small letters.
    bool mindsLetterCase() const;

    // Why the term can never work. Empty when it can.
    QString error() const;

    // False for a new row until somebody types a value.
    bool isTyped() const { return m_isValueTyped; }

    // Checked while this is the row that the variables view follows. Working in the row checks it.
    QRadioButton *selector() const { return m_selector; }

signals:
    void changed();

    // The user has chosen another variable in this row.
    void variableChosen();

    void removeWanted();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void connectInputs();
    void chooseVariable(const QString &name);
    void showVariable();
    void showOperations();
    void showValueState();
    void noteEdit();

    ZECore::ConditionTerm m_term;
    bool m_isEdited = false;
    bool m_isValueTyped = false;
    QRadioButton *m_selector;
    QComboBox *m_junction;
    QComboBox *m_group;
    QComboBox *m_variable;
    QComboBox *m_operation;
    QLineEdit *m_value;
    QLabel *m_type;
    QToolButton *m_remove;
};

} // namespace GuiLib

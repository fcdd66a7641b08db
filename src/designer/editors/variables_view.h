#pragma once

#include "corekit/variables/variable_manager.h"
#include "designer/properties/property.h"

#include <QWidget>

class QLabel;
class QListWidget;
class QPushButton;

namespace GuiLib {

class ArgumentsWidget;

// Shows what a variable, text or condition gives for the sample job, always as plain text. Hidden while there is no job.
class SampleValue : public QWidget
{
    Q_OBJECT

public:
    // The label with the value gets the name as its object name.
    SampleValue(const QString &caption, const QString &name);

    void setValue(const QString &value);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void showFitting();

    QLabel *m_value;
    QString m_text;
};

// The catalogue of variables by group, with the description, the arguments and the sample value of the chosen one.
class VariablesView : public QWidget
{
    Q_OBJECT

public:
    // In a condition some variable is always chosen, and there is no button to insert it.
    enum class Use { InText, InCondition };

    // The owner, which may be null, has the sample jobs for building a location path.
    VariablesView(Use use, std::shared_ptr<IPropertyParent> owner);

    // The chosen variable with its arguments. Its name is empty when none is chosen.
    ZECore::Variable currentVariable() const;

    // Chooses the variable and fills in its arguments. An unknown one leaves none chosen. Emits nothing.
    void selectVariable(const ZECore::Variable &variable);

    // Whether the button reads "Update variable" or "Insert variable".
    void setUpdating(bool isUpdating);

    SampleValue &sampleValue() { return *m_sample; }

signals:
    // The user has chosen another group or variable, or has changed an argument.
    void variableChanged();

    // The user wants the current variable in the text.
    void insertWanted();

    // The location path dialog has closed, in which the user may have chosen another sample job.
    void sampleJobChosen();

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    QLayout *makeDetails();
    void showGroup();
    void showVariable(const ZECore::Variable &variable);
    QString chosenName() const;
    QFuture<void> buildLocationPath();

    const Use m_use;
    const std::shared_ptr<IPropertyParent> m_owner;
    QListWidget *m_groups;
    QListWidget *m_variables;
    QLabel *m_variablesTitle;
    QLabel *m_title;
    QLabel *m_description;
    ArgumentsWidget *m_arguments;
    SampleValue *m_sample;
    QPushButton *m_insert;
};

} // namespace GuiLib

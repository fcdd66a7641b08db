#pragma once

#include "corekit/variables/variable_manager.h"

#include <QWidget>

class QButtonGroup;
class QGridLayout;

namespace GuiLib {

// The editors for the arguments of one variable: its own named ones, and those that its type brings. Each editor has the
// name of its argument as its object name.
class ArgumentsWidget : public QWidget
{
    Q_OBJECT

public:
    ArgumentsWidget();

    // Shows the editors that suit the variable, filled with its arguments. An unknown variable has none. Emits nothing.
    void setVariable(const ZECore::Variable &variable);

    // The arguments that have a value or are required, in the order in which they are written.
    QList<ZECore::VariableArgumentPair> arguments() const;

signals:
    // The user has changed an argument.
    void changed();

    void locationPathWanted();

private:
    struct Editor
    {
        QString name;
        QWidget *input;
    };

    void addNamedArguments(const ZECore::VariableDefinition &definition);
    void addListOptions(const ZECore::Variable &variable);
    void addTextManipulations();
    QWidget *addEditor(const QString &name, QWidget *label, const QString &toolTip, const QStringList &choices = {});
    void endRow();
    void enableListEditors();

    QWidget *m_editorsPage = nullptr;
    QGridLayout *m_grid = nullptr;
    QButtonGroup *m_listOptions = nullptr;
    QList<Editor> m_editors;
    QStringList m_required;

    // The next free place of the grid, counted in editors. A row holds two.
    int m_place = 0;
};

} // namespace GuiLib

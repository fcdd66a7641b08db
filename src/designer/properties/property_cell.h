#pragma once

#include "designer/properties/editor_table.h"

#include <QWidget>

class QCheckBox;
class QComboBox;
class QLineEdit;
class QToolButton;

namespace GuiLib {

// What the box of a Yes/No value shows. None for all other values.
std::optional<Qt::CheckState> switchState(const IProperty &property);

// Edits a value in its row: a line, a box to tick or a list of choices, or the text of what another editor has made, and a button
// with all editors of the field.
class PropertyCell : public QWidget
{
    Q_OBJECT

public:
    explicit PropertyCell(const IProperty &property, QWidget *parent = nullptr);

    // Shows the value as it is now. What is being typed stays.
    void showValue(const IProperty &property);

    // Enters what was typed. False when nothing was.
    bool commit();

    // Does what a double click does.
    void runLastEditor();

    // The next key then replaces the value.
    void takeFocus();

signals:
    void entered(const GuiLib::EditedValue &edited);
    void editorChosen(const QString &id);

    // Escape was pressed while nothing was typed.
    void left();

    // An arrow key asks for the row above (-1) or below (1).
    void rowWanted(int step);

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    // False where a double click marks the text.
    bool opensEditor() const;

    // True when nobody else is to get the key.
    bool handleKey(const QKeyEvent &event);

    void addLine(const IProperty &property);
    void addSwitch();
    void addChoices(const IProperty &property);
    void enterChoice(const QString &value);
    void addButton(const IProperty &property);

    QLineEdit *m_line = nullptr;
    QCheckBox *m_switch = nullptr;
    QComboBox *m_choices = nullptr;
    QToolButton *m_button = nullptr;

    // The editor and the value that are shown.
    QString m_editor;
    QString m_value;

    // What stands in the line until somebody types.
    QString m_shown;
};

} // namespace GuiLib

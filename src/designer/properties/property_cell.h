#pragma once

#include "designer/properties/editor_table.h"

#include <QWidget>

class QComboBox;
class QLineEdit;
class QToolButton;

namespace GuiLib {

// Edits a value in its row: a line or a list of choices, or the text of what another editor has made, and a button with all
// editors of the field.
class PropertyCell : public QWidget
{
    Q_OBJECT

public:
    explicit PropertyCell(const IProperty &property, QWidget *parent = nullptr);

    void showValue(const IProperty &property); // its value as it is now; what is being typed stays
    void commit();                             // what was typed
    void runLastEditor();                      // as a double click does
    void takeFocus();                          // the next key replaces the value

signals:
    void entered(const GuiLib::EditedValue &edited);
    void editorChosen(const QString &id);
    void rowWanted(int step); // with the arrow keys

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    bool handleKey(const QKeyEvent &event); // true: nobody else gets it
    void addLine(const IProperty &property, bool isInline);
    void addChoices(const IProperty &property);
    void addButton(const IProperty &property);

    QLineEdit *m_line = nullptr;
    QComboBox *m_choices = nullptr;
    QToolButton *m_button = nullptr;
    QString m_editor, m_value; // as shown
};

} // namespace GuiLib

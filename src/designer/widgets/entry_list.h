#pragma once

#include <QMap>
#include <QStringList>
#include <QWidget>

class QFormLayout;
class QListWidget;
class QListWidgetItem;
class QPushButton;

namespace GuiLib {

// One line of the form.
struct EntryField
{
    QString key;
    QString label;

    // The value of a Check is "Yes" or "No". That of Several has one choice a line.
    enum Kind { Line, Lines, Secret, Choice, Several, Check, File } kind = Line;

    // What a Choice or Several offers.
    QStringList choices = {};

    QString initial = {};

    // "Model=XML;JDF" shows the line only while the field Model has one of these values.
    QString onlyFor = {};
};

// A list with Add, Remove and arrows beside a form for the entry in hand: data fields, e-mail information, accounts, metadata
// fields, wizard pages. The first field names the entry in the list. An entry keeps the values that have no field here.
class EntryList : public QWidget
{
    Q_OBJECT

public:
    using Entry = QMap<QString, QString>;

    explicit EntryList(const QList<EntryField> &fields, const QString &newName, QWidget *parent = nullptr);

    QList<Entry> entries() const;
    void setEntries(const QList<Entry> &entries);

    // The selected entry. Empty when there is none.
    Entry current() const;

    // A name that two entries share, or "" when an entry has none. Null when all names are fine.
    QString doubledName() const;

signals:
    void changed();

    // Another entry is selected, or the selected one has changed.
    void currentChanged();

private:
    QWidget *makeInput(const EntryField &field);
    void add();
    void move(int by);
    void showCurrent();
    void change(const QString &key, const QString &value);

    // Shows the lines that apply to the selected entry.
    void showFitting();

    void updateButtons();

    const QList<EntryField> m_fields;
    const QString m_newName;
    QListWidget *m_list;
    QWidget *m_form;
    QFormLayout *m_lines;
    QMap<QString, QWidget *> m_inputs;
    QPushButton *m_remove;
    QPushButton *m_up;
    QPushButton *m_down;
    bool m_isShowing = false;
};

} // namespace GuiLib

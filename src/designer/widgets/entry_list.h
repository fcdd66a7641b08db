#pragma once

#include <QMap>
#include <QStringList>
#include <QWidget>

#include <functional>

class QFormLayout;
class QLabel;
class QPushButton;
class QTreeWidget;
class QTreeWidgetItem;

namespace GuiLib {

// One line of the form.
struct EntryField
{
    QString key;
    QString label;

    // The value of a Check is "Yes" or "No". That of Several has one choice a line. A Note only shows its value. A Button has
    // none, nor has a Heading, which stands above the lines that follow it.
    enum Kind { Line, Lines, Secret, Choice, Several, Check, Note, Button, Heading } kind = Line;

    // What a Choice or Several offers. A Choice stores "enum" and shows "Choice" for "enum\tChoice".
    QStringList choices = {};

    QString initial = {};

    // "Model=XML;JDF" shows the line only while the field Model has one of these values. "&" joins such conditions.
    QString onlyFor = {};

    QString toolTip = {};

    // The value gets a column in the list, as that of the first field with a value always does.
    bool isListed = false;
};

// A list with Add, Remove and arrows beside a form for the selected entry: data fields, e-mail information, accounts, metadata
// fields, wizard pages. An entry keeps the values that have no field here. Each input has its key as its object name.
class EntryList : public QWidget
{
    Q_OBJECT

public:
    using Entry = QMap<QString, QString>;

    // Completes a new entry, which has the initial values of the fields; usually it names it.
    using Namer = std::function<void(Entry &entry, const QList<Entry> &others)>;

    explicit EntryList(const QList<EntryField> &fields, Namer namer = {}, QWidget *parent = nullptr);

    // Gives the field of a new entry the stem and the lowest number that makes a free name.
    static Namer numbered(const QString &key, const QString &stem);

    // Puts a heading above the list, which then has one column for all values.
    void setListTitle(const QString &title);

    QList<Entry> entries() const;
    void setEntries(const QList<Entry> &entries);

    // The selected entry. Empty when there is none.
    Entry current() const;

    // Changes the selected entry as the user would.
    void setValue(const QString &key, const QString &value);

    // Replaces what a Choice offers. The stored values are left alone.
    void setChoices(const QString &key, const QStringList &choices);

    QWidget *input(const QString &key) const { return m_inputs.value(key); }

signals:
    void changed();

    // Another entry is selected, or the selected one has changed.
    void currentChanged();

    void pressed(const QString &key);

private:
    QLayout *makeListColumn();
    void addLine(const EntryField &field);
    QWidget *makeInput(const EntryField &field);
    void add();
    void move(int by);
    void store(QTreeWidgetItem &row, const Entry &entry);
    void showCurrent();
    void change(const QString &key, const QString &value);

    // Shows the lines that apply to the selected entry.
    void showFitting();

    void updateButtons();

    const QList<EntryField> m_fields;
    const Namer m_namer;
    QStringList m_listedKeys;
    QTreeWidget *m_list;

    // Stands in the empty list.
    QLabel *m_hint;

    QLabel *m_listTitle;
    QWidget *m_form;
    QFormLayout *m_lines;
    QMap<QString, QWidget *> m_inputs;
    QPushButton *m_remove;
    QPushButton *m_up;
    QPushButton *m_down;
    bool m_isShowing = false;
};

} // namespace GuiLib

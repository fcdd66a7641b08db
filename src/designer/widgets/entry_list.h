#pragma once

#include <QMap>
#include <QStringList>
#include <QWidget>

class QFormLayout;
class QListWidget;
class QListWidgetItem;
class QPushButton;

namespace GuiLib {

struct EntryField // a line of the form
{
    QString key, label;
    enum Kind { Line, Lines, Secret, Choice, Several, Check, File } kind = Line; // Check: "Yes" or "No"; Several: a line each
    QStringList choices = {};                                                    // of Choice and Several
    QString initial = {};
    QString onlyFor = {}; // "Model=XML;JDF": shown while that field has one of these values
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
    Entry current() const;       // the one in hand; empty without one
    QString doubledName() const; // that two entries have, or "" when one has none; null: all is well

signals:
    void changed();
    void currentChanged(); // another one is in hand, or this one has changed

private:
    QWidget *makeInput(const EntryField &field);
    void add();
    void move(int by);
    void showCurrent();
    void change(const QString &key, const QString &value);
    void showFitting(); // the fields for the entry in hand
    void updateButtons();

    const QList<EntryField> m_fields;
    const QString m_newName;
    QListWidget *m_list;
    QWidget *m_form;
    QFormLayout *m_lines;
    QMap<QString, QWidget *> m_inputs;
    QPushButton *m_remove, *m_up, *m_down;
    bool m_isShowing = false;
};

} // namespace GuiLib

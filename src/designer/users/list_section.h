#pragma once

#include <QWidget>

class QLabel;
class QPushButton;
class QTreeWidget;

namespace Pictora {

// One half of the users pane: a list with buttons to add and remove, and beside it a title and the form for what is selected.
class ListSection : public QWidget
{
    Q_OBJECT

protected:
    ListSection(const QString &heading, const QStringList &columns, const QString &addText, const QString &headerKey = {});

    // Shows what to do in the place of the form. An empty text brings the form back.
    void setHint(const QString &hint);

    QTreeWidget *m_list;
    QPushButton *m_add;
    QPushButton *m_remove;
    QLabel *m_title;
    QWidget *m_form;

private:
    QLabel *m_hint;
};

// A flat list that the user can sort. Its header is kept under the key, unless that is empty.
QTreeWidget *makeSortedList(const QStringList &columns, const QString &headerKey = {});

} // namespace Pictora

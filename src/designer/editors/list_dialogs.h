#pragma once

#include "designer/editors/value_dialog.h"

class QListWidget;
class QPushButton;

namespace GuiLib {

class PaneFrame;

// One out of a list. Opens at once; what a plug-in offers comes when it has answered.
class SelectFromLibraryDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit SelectFromLibraryDialog(const EditorRequest &request);
    QString value() const override;

private:
    QFuture<void> fill(QFuture<QStringList> offered, QString chosen);

    // Hides what the search leaves out.
    void showFound();

    QListWidget *m_list;
    PaneFrame *m_frame;
    QStringList m_searched;
};

// Many out of a list, in an order of one's own.
class SelectFromListDialog : public ValueDialog
{
    Q_OBJECT

public:
    explicit SelectFromListDialog(const EditorRequest &request);
    QString value() const override;

private:
    QFuture<void> fill(QFuture<QStringList> offered);
    QLayout *makeButtons();
    void take();
    void giveBack();
    void move(int by);

    // Hides what the search or the choice leaves out, and enables the buttons.
    void showState();

    // The lists of a library may repeat and have an order. File types do not.
    const bool m_allowsRepeats;

    QListWidget *m_offered;
    QListWidget *m_chosen;
    PaneFrame *m_frame;
    QStringList m_searched;
    QPushButton *m_add = nullptr;
    QPushButton *m_remove = nullptr;
    QPushButton *m_removeAll = nullptr;
    QPushButton *m_up = nullptr;
    QPushButton *m_down = nullptr;
};

} // namespace GuiLib

#pragma once

#include "designer/editors/value_dialog.h"

class QListWidget;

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

    QListWidget *m_list;
    PaneFrame *m_frame;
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
    void take();

    QListWidget *m_offered, *m_chosen;
    PaneFrame *m_frame;
    const QString m_editor; // lists of a library may repeat, file types not
};

} // namespace GuiLib

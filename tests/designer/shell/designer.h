#pragma once

#include "designer/shell/workspace_core.h"

class QMessageBox;

// The whole program, used as a person does: by clicks, keys and drops.
class Designer
{
public:
    explicit Designer(quint16 serverPort = 0, quint16 watchdogPort = 0); // 0: from the settings
    ~Designer();

    bool start(); // true when it is ready for work
    Pictora::WorkspaceCore &core() { return *m_core; }
    Pictora::WorkspaceWindow &window() { return m_core->window(); }
    Pictora::FlowView *flow(const QString &name = {}); // none: the one on the canvas

    bool isEnabled(const QString &action);
    void choose(const QString &action); // from its menu; it has to be enabled
    void type(const QString &text);     // where the keyboard is, then Return

    void createFlow(const QString &name); // with the wizard, which is open: an empty one
    void selectFlow(const QString &name);
    void dropElement(const QString &type, QPoint place);
    void rename(const QString &element, const QString &name);
    void connect(const QString &from, const QString &to);

    QMessageBox *message(const QString &title); // waits for it; null: none came
    void answer(const QString &title, const QString &button);

private:
    void settle();
    QPoint place(const QString &element);

    std::unique_ptr<Pictora::WorkspaceCore> m_core;
};

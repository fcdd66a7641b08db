#pragma once

#include "designer/shell/workspace_core.h"

class QMessageBox;

// The whole program, used as a person does: by clicks, keys and drops.
class Designer
{
public:
    Designer();
    ~Designer();

    // True when it is ready for work.
    bool start();

    Pictora::WorkspaceCore &core() { return *m_core; }
    Pictora::WorkspaceWindow &window() { return m_core->window(); }

    // Without a name, the flow on the canvas.
    Pictora::FlowView *flow(const QString &name = {});

    bool isEnabled(const QString &action);

    // Waits until the designer takes clicks and keys.
    void settle();

    // Waits until the action is enabled, and triggers it.
    void choose(const QString &action);

    // Types into the field that has the focus, and presses Return.
    void type(const QString &text);

    // Makes an empty flow with the wizard, which must be open.
    void createFlow(const QString &name);

    void selectFlow(const QString &name);
    void dropElement(const QString &type, QPoint place);
    void rename(const QString &element, const QString &name);
    void connect(const QString &from, const QString &to);

    // Waits for the message. Null when none came.
    QMessageBox *message(const QString &title);

    void answer(const QString &title, const QString &button);

private:
    void handFocusBack();
    QPoint place(const QString &element);

    std::unique_ptr<Pictora::WorkspaceCore> m_core;
};

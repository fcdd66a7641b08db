/*
 * Shows one waiting dialog for two kinds of work: operations that hold the window through a lease,
 * and long requests that report progress beside it. Operations form a stack, and its newest text
 * goes before the action of the requests. While the stack is not empty, an event filter on the
 * application and a wait cursor keep the user out of the window. Three timers delay the
 * appearance, gather quick text changes and put off the hiding, so that work following at once
 * finds the dialog still there.
 */
#include "designer/connection/server_operation_dialog.h"

#include "designer/connection/ostrel_connection.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QEvent>
#include <QLabel>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;

using GuiLib::space;

namespace {

constexpr int quietWaitMilliseconds = 1500;
constexpr int textPauseMilliseconds = 200;
constexpr int closingMilliseconds = 200;
constexpr int leastDialogWidth = 360;

// Looked up at each use, and null also when the main window has no such dialog among its children.
ServerOperationDialog *dialogOfMainWindow()
{
    const QWidget *window = GuiLib::mainWindow();
    return window ? window->findChild<ServerOperationDialog *>() : nullptr;
}

// Whatever falls to the default, such as paint and timer events, goes on while the window is held,
// so the program keeps drawing and answering.
bool comesFromUser(QEvent::Type type)
{
    switch (type) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
    case QEvent::Wheel:
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::ShortcutOverride:
    case QEvent::Shortcut:
    case QEvent::ContextMenu:
    case QEvent::DragEnter:
    case QEvent::Drop:
    case QEvent::TouchBegin:
    case QEvent::TabletPress:
        return true;
    default:
        return false;
    }
}

// Afterwards, only dialogs can open new ones.
void closeListsAndMenus()
{
    // The event filter lets popups through, so a menu left open could still be used during the
    // operation. The loop ends when a popup refuses to close, instead of asking it for ever.
    QWidget *list = QApplication::activePopupWidget();
    while (list && list->close())
        list = QApplication::activePopupWidget();
}

} // namespace

ServerOperationDialog::ServerOperationDialog(OstrelConnection &connection, QWidget *parent)
    : QDialog(parent), m_connection(connection), m_operationText(new QLabel), m_statusText(new QLabel),
      m_patience(new QTimer(this)), m_textsDue(new QTimer(this)), m_closing(new QTimer(this))
{
    setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint);
    setWindowTitle(tr("Please Wait..."));
    setObjectName(u"serverOperation"_s);
    setAttribute(Qt::WA_ShowWithoutActivating); // the user may be typing in the window
    for (QLabel *label : {m_operationText, m_statusText}) {
        // Names in these texts may contain markup characters, which are to be shown as they are.
        label->setTextFormat(Qt::PlainText);
        label->setWordWrap(true);
    }
    m_statusText->setForegroundRole(QPalette::PlaceholderText);
    auto *progress = new QProgressBar;
    // An empty range makes the bar run without an end, since the share of work done is not known.
    progress->setRange(0, 0);
    progress->setTextVisible(false);
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Cancel);
    m_cancel = buttons->button(QDialogButtonBox::Cancel);
    // The dialog comes up unasked, so a Return or a blank that was meant for the window must not cancel the work.
    m_cancel->setAutoDefault(false);
    m_cancel->setFocusPolicy(Qt::NoFocus);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

    auto *layout = new QVBoxLayout(this);
    layout->setSpacing(space(3));
    auto *heading = new QLabel(ZECore::EnvManager::displayName() + tr(" is completing the task you requested."));
    heading->setTextFormat(Qt::PlainText);
    layout->addWidget(heading);
    layout->addWidget(m_operationText);
    layout->addWidget(progress);
    layout->addWidget(m_statusText);
    layout->addWidget(buttons);
    setMinimumWidth(leastDialogWidth);

    m_textsDue->setSingleShot(true);
    m_textsDue->setInterval(textPauseMilliseconds);
    connect(m_textsDue, &QTimer::timeout, this, &ServerOperationDialog::showTexts);
    m_closing->setSingleShot(true);
    m_closing->setInterval(closingMilliseconds);
    connect(m_closing, &QTimer::timeout, this, [this] {
        // Also ends a wait that has not yet shown the dialog, so that short work leaves no late
        // window behind.
        m_patience->stop();
        hide();
    });
    m_patience->setSingleShot(true);
    m_patience->setInterval(quietWaitMilliseconds);
    connect(m_patience, &QTimer::timeout, this, [this] {
        // Work that has just ended must not bring the dialog up. An operation of 1400 ms starts
        // the closing timer, which runs until 1600 ms; when the patience ends at 1500 ms, nothing
        // is shown.
        if (m_closing->isActive())
            return;
        showTexts();
        show();
    });
}

ServerOperationDialog::~ServerOperationDialog()
{
    // The override cursor belongs to the application and would outlive the dialog. Leases that end
    // later find their QPointer null and do nothing.
    if (isHeld())
        QApplication::restoreOverrideCursor();
}

ZECore::Lease ServerOperationDialog::hold(const QString &operation)
{
    // Only the outermost hold touches the application; a nested one just adds its text. The text
    // is therefore appended after this check, which reads the same list.
    if (!isHeld()) {
        m_wasCancelled = false;
        closeListsAndMenus();
        qApp->installEventFilter(this);
        QApplication::setOverrideCursor(Qt::WaitCursor);
        m_closing->stop();
        // One that follows another at once does not make the user wait for the window again.
        if (!isVisible() && !m_patience->isActive())
            m_patience->start();
    }
    m_operations << operation;
    showTexts();
    return ZECore::Lease([dialog = QPointer(this)] {
        if (dialog)
            dialog->letGo();
    });
}

bool ServerOperationDialog::isHeld() const
{
    return !m_operations.isEmpty();
}

void ServerOperationDialog::setOperation(const QString &operation)
{
    // Changes the innermost operation. When nothing is held there is no text to change.
    if (isHeld())
        m_operations.last() = operation;
    showTextsSoon();
}

void ServerOperationDialog::showRequestProgress(const QString &action, const QString &status, bool last)
{
    // Determined before m_action is overwritten. Only the first report of a series clears the
    // flag, so a report that arrives after Cancel does not hide that the user cancelled.
    const bool beginsAnew = !last && m_action.isEmpty() && !isHeld();
    if (beginsAnew)
        m_wasCancelled = false;
    m_action = last ? QString() : action;
    m_status = last ? QString() : status;
    showTexts();
    if (!last)
        m_closing->stop();
    if (!last && !isVisible() && !m_patience->isActive())
        m_patience->start();
    else if (last && !isHeld())
        m_closing->start();
}

void ServerOperationDialog::letGo()
{
    // Removes the newest text, whichever lease ended, so nested leases are to end in reverse
    // order.
    m_operations.removeLast();
    if (isHeld())
        return showTexts();
    qApp->removeEventFilter(this);
    QApplication::restoreOverrideCursor();
    // Requests that still run keep the dialog, which goes back to their action.
    if (m_action.isEmpty())
        m_closing->start();
    else
        showTextsSoon();
}

void ServerOperationDialog::showTexts()
{
    m_operationText->setText(isHeld() ? m_operations.last() : m_action);
    m_statusText->setText(m_status);
    // Cancel is disabled once pressed; the next text makes it available again.
    m_cancel->setEnabled(true);
}

void ServerOperationDialog::showTextsSoon()
{
    // A running timer is not restarted, so a steady series is still shown every 200 ms, each time
    // with the latest text.
    if (!m_textsDue->isActive())
        m_textsDue->start();
}

// Swallows clicks and keys, except those for dialogs and their lists and menus, which need not have a parent.
bool ServerOperationDialog::eventFilter(QObject *object, QEvent *event)
{
    if (object->isWindowType() || !comesFromUser(event->type()))
        return false; // a window hands it on to its widgets
    const auto *widget = qobject_cast<QWidget *>(object);
    // The waiting dialog is a QDialog itself, so its Cancel button passes this test.
    return !widget || (widget->window()->windowType() != Qt::Popup && !qobject_cast<QDialog *>(widget->window()));
}

void ServerOperationDialog::showEvent(QShowEvent *event)
{
    QDialog::showEvent(event);
    // Without a hold the user goes on working, so the focus stays where it is.
    if (isHeld())
        activateWindow(); // for Escape
}

void ServerOperationDialog::reject()
{
    // A pending text update would enable the button again at once. The base reject() is not
    // called: the dialog stays until the work has really ended.
    m_textsDue->stop();
    m_cancel->setEnabled(false);
    // Set before the abort, so that code woken by a cancelled future already finds it.
    m_wasCancelled = true;
    m_connection.abort();
    // While an operation holds the window, the dialog names that one only, and long requests beside it go on.
    if (!isHeld())
        emit abortRequest();
}

ZECore::Lease holdMainWindow(const QString &operation)
{
    ServerOperationDialog *dialog = dialogOfMainWindow();
    return dialog ? dialog->hold(operation) : ZECore::Lease();
}

// The paths are taken by value because the coroutine outlives the call; the connection has to live
// until the future is finished. An empty list gives true.
QFuture<bool> retryJobsInTurn(OstrelConnection &connection, QStringList paths)
{
    const ZECore::Lease hold = holdMainWindow(ServerOperationDialog::tr("retrying job"));
    bool areAllRetried = true;
    for (qsizetype i = 0; i < paths.size(); ++i) {
        if (ServerOperationDialog *dialog = dialogOfMainWindow(); dialog && paths.size() > 1)
            dialog->setOperation(ServerOperationDialog::tr("retrying the job %1 of %2").arg(i + 1).arg(paths.size()));
        const auto isRetried = co_await connection.retryJob(paths[i]);
        // Silence ends the series, while a refusal only spoils the result: with the second of
        // three refused, the third is still tried and the answer is false.
        if (isRetried == Reply::None)
            co_return false;
        areAllRetried &= isRetried == Reply::Yes;
    }
    co_return areAllRetried;
}

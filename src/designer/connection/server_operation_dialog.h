#pragma once

#include "corekit/base/lease.h"

#include <QDialog>
#include <QFuture>

class OstrelConnection;
class QLabel;
class QPushButton;
class QTimer;

// "Please Wait...": what the server is doing for us, with Cancel. One for the whole program, in two uses:
//
//     const auto hold = dialog.hold(tr("deleting flow"));
//     const auto gone = co_await connection.removeFlow(id); ...
//
// keeps clicks and keys away from the window while `hold` lives, and shows the dialog when that takes longer than 1500 ms.
// Long requests show their progress beside the work, which goes on.
class ServerOperationDialog : public QDialog
{
    Q_OBJECT

public:
    explicit ServerOperationDialog(OstrelConnection &connection, QWidget *parent = nullptr);
    ~ServerOperationDialog() override;

    // Blocks the window while the lease lives. Holds may nest.
    [[nodiscard]] ZECore::Lease hold(const QString &operation);

    bool isHeld() const;

    // True while long requests go on beside other work.
    bool hasRequests() const { return !m_action.isEmpty(); }

    // True when the user has cancelled the current operation.
    bool wasCancelled() const { return m_wasCancelled; }

    // Changes the text of the current operation, as in "deleting flow 2 of 7".
    void setOperation(const QString &operation);

    void showRequestProgress(const QString &action, const QString &status, bool last);

signals:
    // The user has pressed Cancel while no operation was holding the window: the long requests are to end.
    void abortRequest();

protected:
    bool eventFilter(QObject *object, QEvent *event) override;
    void showEvent(QShowEvent *event) override;

    // Handles Cancel, Escape and the window's close button.
    void reject() override;

private:
    void letGo();
    void showTexts();

    // Laying out and painting every step of a quick series would cost more than the steps do.
    void showTextsSoon();

    OstrelConnection &m_connection;
    QLabel *m_operationText;
    QLabel *m_statusText;
    QPushButton *m_cancel;
    QTimer *m_patience;
    QTimer *m_textsDue;

    // Runs after an operation: the next one of the same work takes the dialog over.
    QTimer *m_closing;

    QStringList m_operations;
    QString m_action;
    QString m_status;
    bool m_wasCancelled = false;
};

// Holds the main window's dialog, for code that is not handed it. Nothing is held when there is no main window.
[[nodiscard]] ZECore::Lease holdMainWindow(const QString &operation);

// Retries one job after the other while the main window is held. False when the server refused one or fell silent.
QFuture<bool> retryJobsInTurn(OstrelConnection &connection, QStringList paths);

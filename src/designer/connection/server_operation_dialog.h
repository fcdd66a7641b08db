#pragma once

#include "corekit/base/lease.h"

#include <QDialog>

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

    [[nodiscard]] ZECore::Lease hold(const QString &operation); // may nest
    bool isHeld() const;
    bool wasCancelled() const { return m_wasCancelled; } // what goes on now
    void setOperation(const QString &operation);         // "deleting flow 2 of 7"
    void showRequestProgress(const QString &action, const QString &status, bool last);

signals:
    void abortRequest(); // Cancel

protected:
    bool eventFilter(QObject *object, QEvent *event) override;
    void reject() override; // Cancel, Escape and the window's close button

private:
    void letGo();
    void showTexts();

    OstrelConnection &m_connection;
    QLabel *m_operationText, *m_statusText;
    QPushButton *m_cancel;
    QTimer *m_patience;
    QStringList m_operations;
    QString m_action, m_status;
    bool m_wasCancelled = false;
};

#pragma once

#include <QDialog>

class QPlainTextEdit;
class QPushButton;

namespace GuiLib {

// Tells that importing flows met problems, and unfolds all of them on request. It deletes itself when it is closed.
class WarningMessageDialog : public QDialog
{
    Q_OBJECT

public:
    // The details are shown as plain text.
    WarningMessageDialog(const QString &details, QWidget *parent);

private:
    void showDetails(bool shown);

    QPushButton *m_toggle;
    QPlainTextEdit *m_details;
};

} // namespace GuiLib

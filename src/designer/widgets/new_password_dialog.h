#pragma once

#include "designer/widgets/dialogs.h"

class QLineEdit;

namespace GuiLib {

// Asks for a new password twice, so that a typing error locks nobody out.
class NewPasswordDialog : public DialogFrame
{
    Q_OBJECT

public:
    NewPasswordDialog(const QString &title, const QString &explanation, bool mayBeEmpty);
    QString password() const;

private:
    void check();

    QLineEdit *m_password;
    QLineEdit *m_again;
    const bool m_mayBeEmpty;
};

} // namespace GuiLib

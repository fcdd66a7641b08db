#pragma once

#include "designer/widgets/dialogs.h"

class QLineEdit;

namespace GuiLib {

class NewPasswordDialog : public DialogFrame // twice, so that nobody is locked out by a slip
{
    Q_OBJECT

public:
    NewPasswordDialog(const QString &title, const QString &explanation, bool mayBeEmpty);
    QString password() const;

private:
    void check();

    QLineEdit *m_password, *m_again;
    const bool m_mayBeEmpty;
};

} // namespace GuiLib

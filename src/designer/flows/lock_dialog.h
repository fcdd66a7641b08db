#pragma once

#include "designer/widgets/dialogs.h"

class QLineEdit;

namespace Pictora {

class LockDialog : public GuiLib::DialogFrame // a password, twice; both may be empty
{
    Q_OBJECT

public:
    LockDialog();
    QString password() const;

private:
    QLineEdit *m_password, *m_again;
};

} // namespace Pictora

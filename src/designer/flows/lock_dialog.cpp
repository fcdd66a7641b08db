/*
 * Compares its two hidden entries at each edit, so that a mistyped password shows before the
 * caller reads it. Two empty fields match too, which leaves the flow locked without a password.
 */
#include "designer/flows/lock_dialog.h"

#include <QFormLayout>
#include <QLineEdit>

namespace Pictora {

LockDialog::LockDialog()
    : DialogFrame(
          tr("Enter lock password"),
          tr("A locked flow can't be modified in any way (other than activating it). If you provide a password below, the flow "
             "can be "
             "unlocked only by providing the same password again (and there is no way to retrieve the password when it is lost "
             "or "
             "forgotten). If you leave the password field blank, the flow can be easily unlocked without providing a password.")),
      m_password(new QLineEdit), m_again(new QLineEdit)
{
    auto *form = new QFormLayout;
    form->addRow(tr("Password"), m_password);
    form->addRow(tr("Confirm password"), m_again);
    content()->addLayout(form);
    m_password->setObjectName(QStringLiteral("password"));
    m_again->setObjectName(QStringLiteral("again"));
    for (QLineEdit *line : {m_password, m_again}) {
        line->setEchoMode(QLineEdit::Password);
        // Either field may be edited last, so both run the same check. With "ab" and "a" the error
        // text is set; when the missing "b" is typed, an empty text replaces it.
        connect(line, &QLineEdit::textChanged, this,
                [this] { setError(m_password->text() == m_again->text() ? QString() : tr("The two passwords differ.")); });
    }
}

QString LockDialog::password() const
{
    return m_password->text();
}

} // namespace Pictora

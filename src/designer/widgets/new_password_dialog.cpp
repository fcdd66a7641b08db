/*
 * Keeps two password lines in step: a change in either one runs check(), which sets the error text
 * and decides whether OK can be pressed. The constructor runs it once more at its end, so the
 * buttons are right before anything is typed.
 */
#include "designer/widgets/new_password_dialog.h"

#include "designer/widgets/entered_text.h"

#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>

using namespace Qt::StringLiterals;

namespace GuiLib {

NewPasswordDialog::NewPasswordDialog(const QString &title, const QString &explanation, bool mayBeEmpty)
    : DialogFrame(title, explanation), m_password(new QLineEdit), m_again(new QLineEdit), m_mayBeEmpty(mayBeEmpty)
{
    auto *form = new QFormLayout;
    form->addRow(tr("Enter password"), m_password);
    form->addRow(tr("Confirm password"), m_again);
    content()->addLayout(form);
    m_password->setObjectName(u"password"_s);
    m_again->setObjectName(u"again"_s);
    for (QLineEdit *line : {m_password, m_again}) {
        line->setEchoMode(QLineEdit::Password);
        connect(line, &QLineEdit::textChanged, this, &NewPasswordDialog::check);
    }
    check();
}

void NewPasswordDialog::check()
{
    const QString again = enteredText(*m_again);
    // A beginning of the first password is no error yet. With "secret" above, "sec" shows no error
    // but keeps OK disabled, while "sx" shows the error at once.
    setError(password().startsWith(again) ? QString() : tr("The two passwords differ."));
    buttons()->button(QDialogButtonBox::Ok)->setEnabled(password() == again && (m_mayBeEmpty || !again.isEmpty()));
}

QString NewPasswordDialog::password() const
{
    return enteredText(*m_password);
}

} // namespace GuiLib

#pragma once

#include <QObject>
#include <QString>
#include <QValidator>

namespace ZECore {

// Checks of typed text. The empty text is acceptable everywhere, or a value could never be cleared. Nothing that may still
// become acceptable is refused while it is typed.

// Accepts hh:mm, and adds a missing leading zero.
struct TimeValidator : QValidator
{
    using QValidator::QValidator;
    State validate(QString &text, int &position) const override;
};

// Accepts host names and IP addresses.
struct URLValidator : QValidator
{
    using QValidator::QValidator;
    State validate(QString &text, int &position) const override;
};

// Accepts the same, also with a port: "mail.example:1143".
struct MailServerValidator : URLValidator
{
    using URLValidator::URLValidator;
    State validate(QString &text, int &position) const override;
};

// Accepts one name or pattern in each line.
struct FilePatternsValidator : QValidator
{
    using QValidator::QValidator;
    State validate(QString &text, int &position) const override;
};

// Accepts addresses, parted as splitAddresses() reads them.
struct EmailsValidator : QValidator
{
    using QValidator::QValidator;
    State validate(QString &text, int &position) const override;
};

template<typename Validator>
bool isAcceptable(const Validator &validator, QString text)
{
    int position = 0;
    return validator.validate(text, position) == QValidator::Acceptable;
}

} // namespace ZECore

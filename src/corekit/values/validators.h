#pragma once

#include <QObject>
#include <QString>
#include <QValidator>

namespace ZECore {

// Checks of typed text. The empty text is acceptable everywhere, or a value could never be cleared. Nothing that may still
// become acceptable is refused while it is typed.

struct TimeValidator : QValidator // hh:mm; a missing leading zero is added
{
    using QValidator::QValidator;
    State validate(QString &, int &position) const override;
};

struct URLValidator : QValidator // host names and IP addresses
{
    using QValidator::QValidator;
    State validate(QString &, int &position) const override;
};

struct FilePatternsValidator : QValidator // one name or pattern a line
{
    using QValidator::QValidator;
    State validate(QString &, int &position) const override;
};

class EmailsValidator : public QValidator // addresses with `separator`, which may be a line break, or blanks between them
{
public:
    explicit EmailsValidator(const QString &separator, QObject *parent = nullptr);
    State validate(QString &, int &position) const override;

private:
    const QString separator;
};

template<typename Validator>
bool isAcceptable(const Validator &validator, QString text)
{
    int position = 0;
    return validator.validate(text, position) == QValidator::Acceptable;
}

} // namespace ZECore

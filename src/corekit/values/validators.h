#pragma once

#include <QObject>
#include <QString>
#include <QValidator>

namespace ZECore {

// The empty text is acceptable everywhere, or a value could never be cleared
struct TimeValidator : QValidator
{
    using QValidator::QValidator;
}; // hh:mm
struct URLValidator : QValidator
{
    using QValidator::QValidator;
}; // host names
struct FilePatternsValidator : QValidator
{
    using QValidator::QValidator;
}; // one per line
struct EmailsValidator : QValidator
{
    explicit EmailsValidator(const QString &separator, QObject *parent = nullptr);
};

} // namespace ZECore

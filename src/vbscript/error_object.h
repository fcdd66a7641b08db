#pragma once

#include "vbscript/value.h"

namespace vbs {

// The object Err: the last error that "On Error Resume Next" passed over.
class ErrorObject : public platform::Dispatch
{
public:
    void set(const Failure &failure) { m_failure = failure; }
    void clear() { m_failure = {}; }
    QVariant invoke(const QString &member, Access access, const QVariantList &arguments) override;

private:
    [[noreturn]] static void raise(const QVariantList &arguments);

    Failure m_failure{};
};

} // namespace vbs

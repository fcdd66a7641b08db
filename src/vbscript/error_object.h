#pragma once

#include "vbscript/object.h"

namespace vbs {

// The object Err: the last error that "On Error Resume Next" passed over.
class ErrorObject : public Object
{
public:
    void set(const Failure &failure) { m_failure = failure; }
    void clear() { m_failure = {}; }

    QString typeName() const override { return QStringLiteral("Object"); }
    Value use(const QString &member, Use how, const Cells &arguments) override;

private:
    [[noreturn]] void raise(const Cells &arguments) const;

    Failure m_failure;
};

} // namespace vbs

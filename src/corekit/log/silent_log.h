#pragma once

#include "corekit/log/log_interface.h"

namespace ZECore {

// Forgets all records. For the values of passwords, which an error in a script expression may quote, and for values that are
// worked out again each time somebody looks at them. Without a log, the errors would go to the job's own one.
class SilentLog final : public ILogInterface
{
public:
    QString moduleName() const override { return {}; }
    LogMessage lastRecord() const override { return {}; }
    void attach(std::shared_ptr<ILogInterface>) override {}

protected:
    void write(const LogMessage &, LogWeight) override {}
};

} // namespace ZECore

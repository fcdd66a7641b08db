#pragma once

#include "corekit/log/log_interface.h"

namespace ZECore {

// Forgets all records. For the values of passwords: an error in a script expression may quote them, and without a log it would go
// to one of its own.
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

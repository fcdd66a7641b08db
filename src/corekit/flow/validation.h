#pragma once

#include "corekit/flow/flow_object.h"

#include <QString>
#include <QStringList>

#include <optional>

namespace ZECore {

// Without state: the designer keeps the lists it fetched
struct Validation
{
    static bool isValid(const FlowObjectField &, const QString &value, const std::optional<QStringList> &library = {});
};

} // namespace ZECore

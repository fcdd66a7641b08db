#pragma once

#include "corekit/flow/flow_object.h"

#include <QString>
#include <QStringList>

#include <optional>
#include <utility>

namespace ZECore {

// The standard check of a field: designer and server refuse the same values. Without state; the designer keeps the lists that it
// fetched.
struct Validation
{
    // `library`: the values that an element's plug-in offers; without it any of them may be right.
    static bool isValid(const FlowObjectField &, const QString &value, const std::optional<QStringList> &library = {});
};

// Nesting levels of a subfolder rule: "2", "2-5", "2,5"; empty for all. None: the text is something else.
std::optional<QList<std::pair<int, int>>> parseLevels(const QString &);

} // namespace ZECore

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
    // `library` holds the values that the element's plug-in offers. Without it, any value from a library is accepted.
    static bool isValid(const FlowObjectField &, const QString &value, const std::optional<QStringList> &library = {});

    // The variables in the field's text or condition that don't exist. With one of them it is not valid.
    static QStringList unknownVariables(const FlowObjectField &);
};

// Reads the nesting levels of a subfolder rule: "2", "2-5" or "2,5". An empty list means all levels; no list means that the text
// is malformed.
std::optional<QList<std::pair<int, int>>> parseLevels(const QString &text);

} // namespace ZECore

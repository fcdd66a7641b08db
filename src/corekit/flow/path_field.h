#pragma once

#include "corekit/flow/flow_object.h"

namespace ZECore {

// Authors build paths from variables, such as "/styles/[Job.Priority].xsl", and customers fill in some of the values. What stands
// in front of the first variable names a folder, and this is true when the value of the field for a job leads out of it. Then the
// value must not be used.
//
// A path that is a variable as a whole may lead anywhere. In one that only begins with a variable, a value can't bring a "..".
// For a field that holds no path, the answer is false.
[[nodiscard]] bool leadsOutOfFolder(const FlowObjectField &, const QString &value);

// The message for it; %1 is the value.
inline constexpr char leadsOutText[] = "The job's values lead out of the folder that the flow names: '%1'";

// As FlowObject::getFieldAsString(). Nothing, and a message in the log, when the value is empty or leads out of its folder.
std::optional<QString> pathForJob(const FlowObject &, const QString &field, const IJT &, ILogInterface &);

} // namespace ZECore

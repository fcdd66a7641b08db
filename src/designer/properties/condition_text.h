#pragma once

#include "corekit/variables/variable_manager.h"

namespace GuiLib {

// The label of a comparison. Empty for a number that stands for none.
QString operationText(ZECore::VariableOperation operation);

// A stored condition as one reads it: "Job.Size greater than 100 AND Job.Name contains 'ads'". Variables with arguments stand in
// it as in a text. Empty when it can't be read.
QString conditionText(const QString &xml);

} // namespace GuiLib

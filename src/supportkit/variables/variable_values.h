#pragma once

#include "corekit/variables/variable_manager.h"

#include <QVariant>

#include <optional>

class JobBasic;
class TidewellBasic;

std::optional<ZECore::Variable> readVariable(const QString &text); // with or without its square brackets

// The value of a variable for one job: a text, a number, true or false, a date or a list of texts; a null one of these when the
// job has no such value. Invalid only for an unknown variable.
QVariant variableValue(const ZECore::Variable &variable, const JobBasic &job, const TidewellBasic *root);

// The value as text. The arguments work in a fixed order, whatever their order in the variable.
QString applyArguments(const QVariant &value, const QList<ZECore::VariableArgumentPair> &arguments);

// Whether the value meets the condition; nothing when the condition's own value cannot be read.
std::optional<bool> compare(const QVariant &operand, const ZECore::ConditionTerm &term);

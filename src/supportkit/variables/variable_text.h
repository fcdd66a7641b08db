#pragma once

#include "corekit/variables/variable_manager.h"

#include <QVariant>

#include <optional>

// Parses a variable that is written with or without its square brackets.
std::optional<ZECore::Variable> readVariable(const QString &text);

// The value as text. The arguments work in a fixed order, whatever their order in the variable.
QString applyArguments(const QVariant &value, const QList<ZECore::VariableArgumentPair> &arguments);

// Whether the value meets the condition; nothing when the condition's own value cannot be read.
std::optional<bool> compare(const QVariant &operand, const ZECore::ConditionTerm &term);

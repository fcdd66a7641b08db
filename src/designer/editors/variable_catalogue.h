#pragma once

#include "corekit/variables/variable_manager.h"

// The catalogue of variables as the editors show it. Names are compared without regard to case.
namespace GuiLib {

// The groups as lists show them, in alphabetical order. "IPTC" is one of them, though its variables are named "Iptc...".
QStringList variableGroups();

// The full names of the variables of a group, in alphabetical order.
QStringList variablesOf(const QString &group);

// The listed group of a full name. Empty when there is no such group.
QString groupOf(const QString &variableName);

// The variable with its required arguments, all empty.
ZECore::Variable defaultVariable(const QString &name);

QString variableTypeText(ZECore::VariableType type);

// What is wrong with a text with variables. Empty when nothing is.
QString errorIn(const ZECore::ParsedText &text, const QString &propertyName);

} // namespace GuiLib

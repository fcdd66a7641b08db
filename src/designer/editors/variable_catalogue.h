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

std::optional<ZECore::VariableDefinition> variableDefinition(const QString &name);

// The variable with its required arguments, all empty.
ZECore::Variable defaultVariable(const QString &name);

QString variableTypeText(ZECore::VariableType type);

// What the catalogue finds in a text with variables.
struct CheckedText
{
    QList<ZECore::VariableError> errors;
    QList<ZECore::Variable> variables;

    // The variable at the cursor, where it begins, and the place after it. Its name is empty when there is none.
    ZECore::Variable atCursor;
    int start = 0;
    int end = 0;

    // All errors in one message, which names the property. Empty when there are none.
    QString errorText(const QString &propertyName) const;
};

CheckedText checkTextWithVariables(const QString &text, int cursor = 0);

} // namespace GuiLib

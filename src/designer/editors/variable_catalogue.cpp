/*
 * Wraps the shared VariableManager for the editors, turning its output parameters into return
 * values. A variable belongs to a group when its name begins with the group's name and a dot.
 */
#include "designer/editors/variable_catalogue.h"

#include <QCoreApplication>

using ZECore::Variable, ZECore::VariableDefinition, ZECore::VariableManager, ZECore::VariableType;

namespace GuiLib {

QStringList variableGroups()
{
    return VariableManager::instance().getGroupsDescription().keys();
}

QStringList variablesOf(const QString &group)
{
    QStringList names;
    // The dot is part of the comparison, so that a group "A" does not take in a variable "AB.C".
    for (const VariableDefinition &definition : VariableManager::instance().getVariables())
        if (definition.name.startsWith(group + u'.', Qt::CaseInsensitive))
            names << definition.name;
    names.sort();
    return names;
}

// Gives the spelling of the list and not that of the variable: "Iptc.X" gives "IPTC".
QString groupOf(const QString &variableName)
{
    for (const QString &group : variableGroups())
        if (variableName.startsWith(group + u'.', Qt::CaseInsensitive))
            return group;
    return {};
}

std::optional<VariableDefinition> variableDefinition(const QString &name)
{
    VariableDefinition definition;
    // The manager reports an unknown name by returning false, and the definition is then thrown
    // away.
    if (!VariableManager::instance().getVariableDefinition(name, definition))
        return std::nullopt;
    return definition;
}

// An unknown name gives a variable with that name and no arguments, not an error.
Variable defaultVariable(const QString &name)
{
    Variable variable{name, {}};
    if (const auto definition = variableDefinition(name))
        for (const QString &argument : definition->requiredArguments)
            variable.arguments.append({argument, {}});
    return variable;
}

// Both kinds of text get the same word. This is a free function without a tr() of its own, so it
// borrows the translations of VariablesView, whose context has to be spelled out here.
QString variableTypeText(VariableType type)
{
    switch (type) {
    case VariableType::Text:
    case VariableType::TextIndexed:
        return QCoreApplication::translate("GuiLib::VariablesView", "Text");
    case VariableType::Boolean:
        return QCoreApplication::translate("GuiLib::VariablesView", "Boolean");
    case VariableType::Integer:
        return QCoreApplication::translate("GuiLib::VariablesView", "Integer");
    case VariableType::Rational:
        return QCoreApplication::translate("GuiLib::VariablesView", "Rational");
    case VariableType::Date:
        return QCoreApplication::translate("GuiLib::VariablesView", "Date");
    }
    return {};
}

QString CheckedText::errorText(const QString &propertyName) const
{
    QStringList messages;
    for (const ZECore::VariableError &error : errors)
        messages << VariableManager::formatVariableError(error, propertyName);
    return messages.join(QLatin1String("; "));
}

// A single call fills in the errors, the variables and the one at the cursor, so start and end
// refer to exactly this text and are outdated once it changes.
CheckedText checkTextWithVariables(const QString &text, int cursor)
{
    CheckedText checked;
    VariableManager::instance().validateTextProperty(text, cursor, checked.atCursor, checked.errors, checked.start, checked.end,
                                                     checked.variables);
    return checked;
}

} // namespace GuiLib

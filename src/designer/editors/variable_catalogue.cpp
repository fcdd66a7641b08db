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
    for (const VariableDefinition &definition : VariableManager::instance().getVariables())
        if (definition.name.startsWith(group + u'.', Qt::CaseInsensitive))
            names << definition.name;
    names.sort();
    return names;
}

QString groupOf(const QString &variableName)
{
    for (const QString &group : variableGroups())
        if (variableName.startsWith(group + u'.', Qt::CaseInsensitive))
            return group;
    return {};
}

Variable defaultVariable(const QString &name)
{
    Variable variable{name, {}};
    if (const auto definition = VariableManager::instance().getVariableDefinition(name))
        for (const QString &argument : definition->requiredArguments)
            variable.arguments.append({argument, {}});
    return variable;
}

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

QString errorIn(const ZECore::ParsedText &text, const QString &propertyName)
{
    return text.error ? VariableManager::formatVariableError(*text.error, propertyName) : QString();
}

} // namespace GuiLib

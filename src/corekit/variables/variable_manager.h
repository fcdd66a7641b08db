#pragma once

#include <QHash>
#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>

#include <optional>
#include <utility>

namespace ZECore {

enum class VariableType { Text = 0, TextIndexed = 1, Boolean = 2, Integer = 3, Rational = 4, Date = 5 };

// Conditions store these as the numbers 0 to 18.
enum class VariableOperation {
    None,
    Equal,
    NotEqual,
    Contains,
    NotContains,
    StartsWith,
    NotStartsWith,
    Matches,
    NotMatches,
    True,
    False,
    Less,
    LessOrEqual,
    Greater,
    GreaterOrEqual,
    Earlier,
    EarlierOrSame,
    Later,
    LaterOrSame
};

struct VariableDefinition
{
    // The name includes the group: "Job.Size".
    QString name;

    QString description;
    VariableType type = VariableType::Text;
    bool isList = false;
    QStringList arguments;

    // These are always written, and come first.
    QStringList requiredArguments;

    QStringList libraries;

    // The XMP path, for variables that read embedded metadata.
    QString path;
};

using VariableArgumentPair = std::pair<QString, QString>;

struct Variable
{
    // Names are compared without regard to case.
    QString name;

    QList<VariableArgumentPair> arguments;
};

// The value of the first argument of that name. None when the variable has no such argument.
std::optional<QString> variableArgument(const Variable &variable, const QString &name);

struct VariableError
{
    // In this text %11 stands for the name of the property, %12 for the variable and %13 for the argument.
    QString message;
    QString variable;
    QString argument;
};

struct ParsedTextProperty
{
    // The plain text around the variables. There is one piece more than there are variables.
    QStringList pieces;

    QStringList variables;
};

struct ConditionTerm
{
    Variable variable;
    VariableOperation operation = VariableOperation::None;
    QString value;
    VariableType valueType = VariableType::Text;
};

// How two terms of a condition are joined. Conditions store the numbers.
enum class Combination { And = 0, Or = 1 };

struct Condition
{
    QList<ConditionTerm> terms;

    // What stands between the terms; there is one fewer than terms.
    QList<Combination> combinations;

    // The combination that binds first.
    Combination precedence = Combination::And;
};

// Which variables there are, how they are written in texts, and how conditions are stored. Values are worked out by the
// scripting host. The catalogue is read once; any thread.
//
// In a text a variable stands as [Group.Name:Argument="value",Other="..."]; a quote inside a value is written twice. A "[" that
// begins no Group.Name is plain text.
class VariableManager
{
public:
    static VariableManager &instance();

    QList<VariableDefinition> getVariables() const { return m_catalogue; }

    // The group that is called "IPTC" here is "Iptc" in the names of variables.
    QMap<QString, QString> getGroupsDescription() const { return m_groups; }
    bool getVariableDefinition(const QString &name, VariableDefinition &) const;

    // `start` and `end` are where the variable at the cursor begins and the place after it; both are the cursor when there is
    // none.
    bool validateTextProperty(const QString &text, int cursor, Variable &atCursor, QList<VariableError> &, int &start, int &end,
                              QList<Variable> &all) const;

    // True when there are unknown ones.
    bool checkForUnknownVariables(const QList<Variable> &, QList<Variable> *unknown = nullptr) const;

    // Each name once.
    QStringList namesOfUnknown(const QList<Variable> &) const;

    bool getParsedTextProperty(const QString &text, ParsedTextProperty &, QList<VariableError> &) const;

    // The whole text must be one variable.
    static std::optional<Variable> parseVariable(const QString &text);

    static QString formatVariable(const Variable &);
    static QString formatVariableError(const VariableError &, const QString &propertyName);
    static bool getConditionFromXML(const QString &xml, Condition &);
    static QString getXMLfromCondition(const Condition &);

private:
    VariableManager();

    QList<VariableDefinition> m_catalogue;
    QMap<QString, QString> m_groups;

    // The index in the catalogue, by name in lower case.
    QHash<QString, qsizetype> m_places;
};

} // namespace ZECore

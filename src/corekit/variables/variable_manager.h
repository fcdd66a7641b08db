#pragma once

#include <QHash>
#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>

#include <array>
#include <optional>
#include <utility>

namespace ZECore {

enum class VariableType { Text = 0, TextIndexed = 1, Boolean = 2, Integer = 3, Rational = 4, Date = 5 };
enum class VariableOperation { // 0 to 18, as conditions store them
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
    QString name, description; // "Job.Size"
    VariableType type = VariableType::Text;
    bool isList = false;
    QStringList arguments, requiredArguments, libraries; // required ones are always written, and come first
    QString path;                                        // for variables over embedded metadata: the XMP path
};

using VariableArgumentPair = std::pair<QString, QString>;

struct Variable
{
    QString name; // compared without case
    QList<VariableArgumentPair> arguments;
};

struct VariableError
{
    std::array<QString, 7> texts; // template, unused, then what %12 to %16 stand for; %11 is the name of the property
};

struct ParsedTextProperty
{
    QStringList pieces, variables; // one piece more than variables
};

struct ConditionTerm
{
    Variable variable;
    VariableOperation operation = VariableOperation::None;
    QString value;
    VariableType valueType = VariableType::Text;
};

struct Condition
{
    QList<ConditionTerm> terms;
    QList<int> combinations; // 1 OR, 0 AND; one fewer than terms
    int precedence = 0;      // the one that binds first
};

// Which variables there are, how they are written in texts, and how conditions are stored. Values are worked out by the
// scripting host. The catalogue is read once; any thread.
//
// In a text a variable stands as [Group.Name:Argument="value",Other="..."]; a quote inside a value is written twice. A "[" that
// begins no Group.Name is plain text.
class VariableManager
{
public:
    static VariableManager &instance(); // never dies

    QList<VariableDefinition> getVariables() const { return catalogue; }
    QMap<QString, QString> getGroupsDescription() const { return groups; } // "IPTC" here is "Iptc" in variable names
    bool getVariableDefinition(const QString &name, VariableDefinition &) const;
    // `start` and `end` are where the variable at the cursor begins and the place after it; both are the cursor when there is
    // none.
    bool validateTextProperty(const QString &text, int cursor, Variable &atCursor, QList<VariableError> &, int &start, int &end,
                              QList<Variable> &all) const;
    bool checkForUnknownVariables(const QList<Variable> &, QList<Variable> *unknown = nullptr) const; // true: there are some
    bool getParsedTextProperty(const QString &text, ParsedTextProperty &, QList<VariableError> &) const;
    static std::optional<Variable> parseVariable(const QString &); // the whole text is one variable
    static QString formatVariable(const Variable &);
    static QString formatVariableError(const VariableError &, const QString &propertyName);
    static bool getConditionFromXML(const QString &, Condition &);
    static QString getXMLfromCondition(const Condition &);

private:
    VariableManager();

    QList<VariableDefinition> catalogue;
    QMap<QString, QString> groups;
    QHash<QString, qsizetype> places; // in the catalogue, by name in lower case
};

} // namespace ZECore

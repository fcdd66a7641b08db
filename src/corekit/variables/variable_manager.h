#pragma once

#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>

#include <array>
#include <optional>
#include <utility>

namespace ZECore {

enum class VariableType { Text = 0, TextIndexed = 1, Boolean = 2, Integer = 3, Rational = 4, Date = 5 };
enum class VariableOperation { None, Equal, NotEqual, Contains, NotContains, StartsWith, NotStartsWith, Matches, NotMatches, True, False,
    Less, LessOrEqual, Greater, GreaterOrEqual, Earlier, EarlierOrSame, Later, LaterOrSame };  // 1 to 18
struct VariableDefinition {
    QString name, description;  // "Job.Size"
    VariableType type = VariableType::Text;
    bool isList = false;
    QStringList arguments, requiredArguments, libraries;  // required ones are always written, and come first
    QString path;  // for variables over embedded metadata: the XMP path
};
using VariableArgumentPair = std::pair<QString, QString>;
struct Variable { QString name; QList<VariableArgumentPair> arguments; };  // names compare without case
struct VariableError { std::array<QString, 7> texts; };  // template, unused, then what %12 to %16 stand for
struct ParsedTextProperty { QStringList pieces, variables; };  // one piece more than variables
struct ConditionTerm { Variable variable; VariableOperation operation = VariableOperation::None; QString value; VariableType valueType = VariableType::Text; };
struct Condition { QList<ConditionTerm> terms; QList<int> combinations; int precedence = 0; };  // 1 OR, 0 AND; precedence binds first
// Catalogue read once; const afterwards
class VariableManager {
public:
    static VariableManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    QList<VariableDefinition> getVariables() const;
    QMap<QString, QString> getGroupsDescription() const;  // "IPTC" here is "Iptc" in variable names
    bool getVariableDefinition(const QString &name, VariableDefinition &) const;
    bool validateTextProperty(const QString &text, int cursor, Variable &atCursor, QList<VariableError> &, int &start, int &end, QList<Variable> &all) const;
    bool checkForUnknownVariables(const QList<Variable> &, QList<Variable> *unknown = nullptr) const;  // true: there are some
    bool getParsedTextProperty(const QString &text, ParsedTextProperty &, QList<VariableError> &) const;
    static std::optional<Variable> parseVariable(const QString &);
    static QString formatVariable(const Variable &);
    static QString formatVariableError(const VariableError &, const QString &propertyName);
    static bool getConditionFromXML(const QString &, Condition &);
    static QString getXMLfromCondition(const Condition &);
};

} // namespace ZECore

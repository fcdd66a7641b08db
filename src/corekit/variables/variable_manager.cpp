#include "corekit/variables/variable_manager.h"

#include "corekit/log/log_message.h"
#include "corekit/xml/xml_node.h"

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

// Catalogue

static VariableType typeFromName(const QString &name)
{
    static const QStringList names = {u"Text"_s, u"TextIndexed"_s, u"Boolean"_s, u"Integer"_s, u"Rational"_s, u"Date"_s};
    return VariableType(std::max<qsizetype>(0, names.indexOf(name)));
}

static QString groupInNames(const QString &group)
{
    return group == "IPTC"_L1 ? u"Iptc"_s : group;
}

static VariableDefinition readDefinition(const QString &group, const XmlNode &entry)
{
    const auto list = [&](const QString &attribute) { return entry.attribute(attribute).split(u';', Qt::SkipEmptyParts); };
    return {.name = groupInNames(group) + u'.' + entry.attribute(u"Name"_s),
            .description = entry.attribute(u"Description"_s),
            .type = typeFromName(entry.attribute(u"Type"_s)),
            .isList = entry.attribute(u"Indexed"_s) == "Yes"_L1,
            .arguments = list(u"Arguments"_s),
            .requiredArguments = list(u"RequiredArguments"_s),
            .libraries = list(u"Libraries"_s),
            .path = entry.attribute(u"Path"_s)};
}

VariableManager &VariableManager::instance()
{
    static VariableManager *manager = new VariableManager;
    return *manager;
}

VariableManager::VariableManager()
{
    const std::optional<XmlNode> depot = XmlNode::load(u":/corekit/variables.xml"_s);
    const XmlNode *sections = depot ? depot->child(u"VariableDefinitions"_s) : nullptr;
    if (!sections) {
        log_assert(u"The catalogue of variables cannot be read"_s, "VariableManager::VariableManager");
        return;
    }
    for (const XmlNode &section : sections->children) {
        const QString group = section.attribute(u"Name"_s);
        m_groups.insert(group, section.attribute(u"Description"_s));
        for (const XmlNode &entry : section.children) {
            m_catalogue.append(readDefinition(group, entry));
            m_places.insert(m_catalogue.last().name.toLower(), m_catalogue.size() - 1);
        }
    }
}

bool VariableManager::getVariableDefinition(const QString &name, VariableDefinition &definition) const
{
    const qsizetype place = m_places.value(name.toLower(), -1);
    if (place >= 0)
        definition = m_catalogue[place];
    return place >= 0;
}

bool VariableManager::checkForUnknownVariables(const QList<Variable> &variables, QList<Variable> *unknown) const
{
    bool found = false;
    for (const Variable &variable : variables) {
        if (m_places.contains(variable.name.toLower()))
            continue;
        found = true;
        if (unknown)
            unknown->append(variable);
    }
    return found;
}

// Texts

namespace {

struct FoundVariable
{
    Variable variable;
    // The positions in the text; `end` is exclusive.
    qsizetype start = 0;
    qsizetype end = 0;
};

// Reads one text from left to right.
class VariableReader
{
public:
    explicit VariableReader(const QString &text) : m_text(text) {}

    // The next variable, skipping plain text; none at the end and after an error.
    std::optional<FoundVariable> next()
    {
        while (errors.isEmpty() && (m_place = m_text.indexOf(u'[', m_place)) >= 0) {
            FoundVariable found{.start = m_place++};
            if (!readName(found.variable.name))
                continue;
            readArguments(found.variable);
            found.end = m_place;
            if (errors.isEmpty())
                return found;
        }
        return std::nullopt;
    }

    QList<VariableError> errors;

private:
    bool readName(QString &name)
    {
        const qsizetype begin = m_place;
        const QString group = readWord();
        if (group.isEmpty() || !accept(u'.'))
            return false;
        const QString proper = readWord();
        skipBlanks();
        if (proper.isEmpty() || (m_place < m_text.size() && m_text[m_place] != u':' && m_text[m_place] != u']')) {
            m_place = begin;
            return false;
        }
        name = group + u'.' + proper;
        return true;
    }

    void readArguments(Variable &variable)
    {
        if (accept(u':')) {
            do {
                skipBlanks();
                const QString name = readWord();
                skipBlanks();
                if (name.isEmpty() || !accept(u'='))
                    return fail(u"Property '%11': variable '%12' has an argument without name or value"_s, variable.name);
                skipBlanks();
                std::optional<QString> value = readQuoted();
                if (!value)
                    return fail(u"Property '%11': the value of argument '%13' of variable '%12' must stand between quotes"_s,
                                variable.name, name);
                variable.arguments.append({name, *value});
                skipBlanks();
            } while (accept(u','));
        }
        if (!accept(u']'))
            fail(u"Property '%11': variable '%12' has no closing bracket"_s, variable.name);
    }

    QString readWord()
    {
        const qsizetype begin = m_place;
        while (m_place < m_text.size() &&
               (m_text[m_place].isLetter() || m_text[m_place] == u'_' || (m_place > begin && m_text[m_place].isDigit())))
            ++m_place;
        return m_text.mid(begin, m_place - begin);
    }

    std::optional<QString> readQuoted()
    {
        if (!accept(u'"'))
            return std::nullopt;
        QString value;
        for (; m_place < m_text.size(); ++m_place) {
            if (m_text[m_place] == u'"' && m_text.mid(m_place + 1, 1) != "\""_L1) {
                ++m_place;
                return value;
            }
            if (m_text[m_place] == u'"')
                ++m_place;
            value += m_text[m_place];
        }
        return std::nullopt;
    }

    bool accept(QChar character)
    {
        const bool there = m_place < m_text.size() && m_text[m_place] == character;
        m_place += there;
        return there;
    }

    void skipBlanks()
    {
        while (m_place < m_text.size() && m_text[m_place].isSpace())
            ++m_place;
    }

    void fail(const QString &message, const QString &variable, const QString &argument = {})
    {
        errors.append(VariableError{message, variable, argument});
    }

    const QString &m_text;
    qsizetype m_place = 0;
};

} // namespace

bool VariableManager::validateTextProperty(const QString &text, int cursor, Variable &atCursor, QList<VariableError> &errors,
                                           int &start, int &end, QList<Variable> &all) const
{
    atCursor = {};
    start = end = cursor;
    all.clear();
    VariableReader reader(text);
    while (const std::optional<FoundVariable> found = reader.next()) {
        all.append(found->variable);
        if (found->start < cursor && cursor < found->end) {
            atCursor = found->variable;
            start = int(found->start);
            end = int(found->end);
        }
    }
    errors = reader.errors;
    return errors.isEmpty();
}

bool VariableManager::getParsedTextProperty(const QString &text, ParsedTextProperty &parsed, QList<VariableError> &errors) const
{
    parsed = {};
    VariableReader reader(text);
    qsizetype begin = 0;
    while (const std::optional<FoundVariable> found = reader.next()) {
        parsed.pieces.append(text.mid(begin, found->start - begin));
        parsed.variables.append(text.mid(found->start, found->end - found->start));
        begin = found->end;
    }
    parsed.pieces.append(text.mid(begin));
    errors = reader.errors;
    return errors.isEmpty();
}

std::optional<Variable> VariableManager::parseVariable(const QString &text)
{
    VariableReader reader(text);
    const std::optional<FoundVariable> found = reader.next();
    return found && found->start == 0 && found->end == text.size() ? std::optional(found->variable) : std::nullopt;
}

QString VariableManager::formatVariable(const Variable &variable)
{
    QStringList arguments;
    for (const auto &[name, value] : variable.arguments)
        arguments.append(name + "=\""_L1 + QString(value).replace(u'"', "\"\""_L1) + u'"');
    return u'[' + variable.name + (arguments.isEmpty() ? QString() : u':' + arguments.join(u',')) + u']';
}

QString VariableManager::formatVariableError(const VariableError &error, const QString &propertyName)
{
    constexpr int firstPlaceholder = 11;
    constexpr int lastPlaceholder = 16;
    QString result;
    const QString &message = error.message;
    for (qsizetype i = 0; i < message.size(); ++i) { // One pass is needed, since a value may hold a placeholder too.
        const int number = message[i] == u'%' ? message.mid(i + 1, 2).toInt() : 0;
        if (number < firstPlaceholder || number > lastPlaceholder) {
            result += message[i];
            continue;
        }
        result += QStringList{propertyName, error.variable, error.argument}.value(number - firstPlaceholder);
        i += 2;
    }
    return result;
}

// Conditions

static ConditionTerm readTerm(const XmlNode &item)
{
    ConditionTerm term;
    if (const XmlNode *variable = item.child(u"Variable"_s)) {
        term.variable.name = variable->attribute(u"Name"_s);
        term.valueType = VariableType(std::clamp(variable->attribute(u"VariableType"_s).toInt(), 0, int(VariableType::Date)));
        const int operation = variable->attribute(u"VariableOperation"_s).toInt();
        term.operation = VariableOperation(operation > int(VariableOperation::LaterOrSame) ? 0 : std::max(0, operation));
        for (const XmlNode &argument : variable->children)
            term.variable.arguments.append({argument.attribute(u"Name"_s), argument.attribute(u"Value"_s)});
    }
    if (const XmlNode *value = item.child(u"ComparisonValue"_s))
        term.value = value->text;
    return term;
}

static Combination combinationOf(const QString &stored)
{
    return stored.trimmed().toInt() == int(Combination::Or) ? Combination::Or : Combination::And;
}

bool VariableManager::getConditionFromXML(const QString &xml, Condition &condition)
{
    condition = {};
    const std::optional<XmlNode> root = XmlNode::parse(xml.toUtf8());
    const XmlNode *items = root && root->name == "Condition"_L1 ? root->child(u"Items"_s) : nullptr;
    if (!items)
        return false;
    condition.precedence = combinationOf(root->attribute(u"Precedence"_s));
    for (const XmlNode &item : items->children)
        condition.terms.append(readTerm(item));
    if (const XmlNode *operators = root->child(u"Operators"_s)) {
        for (const XmlNode &item : operators->children)
            condition.combinations.append(combinationOf(item.text));
    }
    return true;
}

QString VariableManager::getXMLfromCondition(const Condition &condition)
{
    XmlNode root{.name = u"Condition"_s};
    root.setAttribute(u"Precedence"_s, QString::number(int(condition.precedence)));
    XmlNode items{.name = u"Items"_s};
    XmlNode operators{.name = u"Operators"_s};
    for (const ConditionTerm &term : condition.terms) {
        XmlNode &item = items.add(u"ConditionItem"_s);
        item.setAttribute(u"Id"_s, QString::number(items.children.size()));
        XmlNode &variable = item.add(u"Variable"_s);
        variable.setAttribute(u"Name"_s, term.variable.name);
        variable.setAttribute(u"VariableType"_s, QString::number(int(term.valueType)));
        variable.setAttribute(u"VariableOperation"_s, QString::number(int(term.operation)));
        for (const auto &[name, value] : term.variable.arguments)
            variable.add(u"ArgItem"_s).setAttribute(u"Name"_s, name).setAttribute(u"Value"_s, value);
        item.add(u"ComparisonValue"_s, term.value);
    }
    for (const Combination combination : condition.combinations) {
        XmlNode &item = operators.add(u"OpItem"_s, QString::number(int(combination)));
        item.setAttribute(u"Num"_s, QString::number(operators.children.size()));
    }
    root.children = {std::move(items), std::move(operators)};
    return QString::fromUtf8(root.toXml(0));
}

} // namespace ZECore

#include "corekit/variables/variable_manager.h"

#include "corekit/log/log_message.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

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
    return {.name = groupInNames(group) + u'.' + entry.attribute(XMLKey::VD_NAME),
            .description = entry.attribute(XMLKey::VD_DESCRIPTION),
            .type = typeFromName(entry.attribute(XMLKey::VD_TYPE)),
            .isList = entry.attribute(XMLKey::VD_INDEXED) == XMLValues::YES,
            .arguments = list(XMLKey::VD_ARGUMENTS),
            .requiredArguments = list(XMLKey::VD_REQUIREDARGUMENTS),
            .libraries = list(XMLKey::VD_LIBRARIES),
            .path = entry.attribute(XMLKey::PATH)};
}

VariableManager &VariableManager::instance()
{
    static VariableManager *manager = new VariableManager;
    return *manager;
}

VariableManager::VariableManager()
{
    const std::optional<XmlNode> depot = XmlNode::load(u":/corekit/variables.xml"_s);
    const XmlNode *sections = depot ? depot->child(XMLKey::VD_VARIABLEDEFS) : nullptr;
    if (!sections) {
        log_assert(u"The catalogue of variables cannot be read"_s, "VariableManager::VariableManager");
        return;
    }
    for (const XmlNode &section : sections->children) {
        const QString group = section.attribute(XMLKey::VD_NAME);
        m_groups.insert(group, section.attribute(XMLKey::VD_DESCRIPTION));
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

QStringList VariableManager::namesOfUnknown(const QList<Variable> &variables) const
{
    QList<Variable> unknown;
    checkForUnknownVariables(variables, &unknown);
    QStringList names;
    for (const Variable &variable : std::as_const(unknown))
        names << variable.name;
    names.removeDuplicates();
    return names;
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
    if (const XmlNode *variable = item.child(XMLKey::VC_VARIABLE)) {
        term.variable.name = variable->attribute(XMLKey::VC_NAME);
        term.valueType = VariableType(std::clamp(variable->attribute(XMLKey::VC_VARTYPE).toInt(), 0, int(VariableType::Date)));
        const int operation = variable->attribute(XMLKey::VC_VAROPERATION).toInt();
        term.operation = VariableOperation(operation > int(VariableOperation::LaterOrSame) ? 0 : std::max(0, operation));
        for (const XmlNode &argument : variable->children)
            term.variable.arguments.append({argument.attribute(XMLKey::VC_NAME), argument.attribute(XMLKey::VC_VALUE)});
    }
    if (const XmlNode *value = item.child(XMLKey::VC_COMPARISONVALUE))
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
    const XmlNode *items = root && root->name == XMLKey::VC_CONDITION ? root->child(XMLKey::VC_ITEMS) : nullptr;
    if (!items)
        return false;
    condition.precedence = combinationOf(root->attribute(XMLKey::VC_PRECEDENCE));
    for (const XmlNode &item : items->children)
        condition.terms.append(readTerm(item));
    if (const XmlNode *operators = root->child(XMLKey::VC_OPERATORS)) {
        for (const XmlNode &item : operators->children)
            condition.combinations.append(combinationOf(item.text));
    }
    return true;
}

QString VariableManager::getXMLfromCondition(const Condition &condition)
{
    XmlNode root{.name = XMLKey::VC_CONDITION};
    root.setAttribute(XMLKey::VC_PRECEDENCE, QString::number(int(condition.precedence)));
    XmlNode items{.name = XMLKey::VC_ITEMS};
    XmlNode operators{.name = XMLKey::VC_OPERATORS};
    for (const ConditionTerm &term : condition.terms) {
        XmlNode &item = items.add(XMLKey::VC_CONDITIONITEMS);
        item.setAttribute(XMLKey::VC_CONDITIONID, QString::number(items.children.size()));
        XmlNode &variable = item.add(XMLKey::VC_VARIABLE);
        variable.setAttribute(XMLKey::VC_NAME, term.variable.name);
        variable.setAttribute(XMLKey::VC_VARTYPE, QString::number(int(term.valueType)));
        variable.setAttribute(XMLKey::VC_VAROPERATION, QString::number(int(term.operation)));
        for (const auto &[name, value] : term.variable.arguments)
            variable.add(XMLKey::VC_ARGITEM).setAttribute(XMLKey::VC_NAME, name).setAttribute(XMLKey::VC_VALUE, value);
        item.add(XMLKey::VC_COMPARISONVALUE, term.value);
    }
    for (const Combination combination : condition.combinations) {
        XmlNode &item = operators.add(XMLKey::VC_OPERATIONITEM, QString::number(int(combination)));
        item.setAttribute(XMLKey::VC_OPERATIONNUM, QString::number(operators.children.size()));
    }
    root.children = {std::move(items), std::move(operators)};
    return QString::fromUtf8(root.toXml(0));
}

std::optional<QString> variableArgument(const Variable &variable, const QString &name)
{
    for (const auto &[key, value] : variable.arguments)
        if (key.compare(name, Qt::CaseInsensitive) == 0)
            return value;
    return std::nullopt;
}

} // namespace ZECore

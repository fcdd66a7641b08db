// The declarations of a script: variables, constants, procedures and classes.
#include "vbscript/builtins.h"
#include "vbscript/script_parser.h"

#include <QScopedValueRollback>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// Looks at the node itself, so a constant's name or a sum does not pass, even if its value would
// be whole.
bool isWholeNumber(const ExpressionPtr &expression)
{
    const auto *const literal = dynamic_cast<const Literal *>(expression.get());
    return literal && literal->value.is<qint32>();
}

// Let and Set take the parameters of Get, and the new value.
template<class Accessors>
bool haveSameIndexes(const Accessors &accessors)
{
    // The counts are compared without the new value: Get with one parameter and Let with two both
    // count as 1. Setters must have a parameter before this is called, or the subtraction would
    // wrap around.
    QSet<size_t> counts;
    for (const ProcedurePtr &accessor : accessors)
        if (accessor)
            counts.insert(accessor->parameters.size() - (accessor == accessors[size_t(Use::Get)] ? 0 : 1));
    return counts.size() == 1;
}

} // namespace

// Property and Default are no reserved words, so they count as keywords only in front of another word.
bool ScriptParser::atDeclaration() const
{
    // Only looks ahead and consumes nothing, so the caller can still read the words as an ordinary
    // statement.
    static const QSet<QString> keywords{u"dim"_s, u"const"_s, u"public"_s, u"private"_s, u"sub"_s, u"function"_s};
    static const QSet<QString> wordsAfterProperty{u"get"_s, u"let"_s, u"set"_s};
    static const QSet<QString> wordsAfterDefault{u"sub"_s, u"function"_s, u"property"_s};
    return keywords.contains(word()) || (word() == u"property"_s && wordsAfterProperty.contains(word(1))) ||
           (word() == u"default"_s && wordsAfterDefault.contains(word(1)));
}

// Reads the modifiers first and then branches on the word after them. Procedures and constants
// return early; what remains is a list of variables.
void ScriptParser::readDeclaration()
{
    const Modifiers modifiers = readModifiers();
    // Any word after Property makes it a procedure, so that a wrong accessor is reported as such.
    // In "Public Property, x" no word follows, and Property is the name of a variable.
    const bool isProperty = word() == u"property"_s && !word(1).isEmpty() && word(1).front().isLetter();
    if (word() == u"sub"_s || word() == u"function"_s || isProperty)
        return readProcedure(modifiers);
    if (accept(u"const"_s))
        return readConst();
    // Dim is optional here, because "Public x" declares a variable without it.
    accept(u"dim"_s);
    // Remembers how many names there were, so that only those added by this statement become
    // public fields.
    const qsizetype before = m_scope.procedure->declared.size();
    readDim();
    // Variables inside a method have another scope and are no fields. A plain Dim in a class
    // counts as public.
    if (m_class && m_scope.procedure == &m_class->fields && modifiers.isPublic)
        m_class->publicFields += m_class->fields.declared.mid(before);
}

ScriptParser::Modifiers ScriptParser::readModifiers()
{
    static const QSet<QString> procedureWords{u"sub"_s, u"function"_s, u"property"_s};
    Modifiers modifiers;
    // Without a modifier a declaration is public.
    modifiers.isPublic = !accept(u"private"_s);
    const bool saysPublic = accept(u"public"_s);
    // The word after Default is tested before Default is consumed, so a variable of that name is
    // left in place for readDim.
    modifiers.isDefault = procedureWords.contains(word(1)) && accept(u"default"_s);
    if (modifiers.isDefault && !saysPublic)
        reject(Error::DefaultNotPublic);
    // "Public Default x" is an error, but "Public Default" alone declares a variable called
    // Default.
    if (saysPublic && word() == u"default"_s && m_tokens[m_position + 1].kind == Token::Name)
        reject(Error::DefaultOnField);
    return modifiers;
}

QString ScriptParser::readNewName()
{
    // Only the current scope is searched, so a local variable may have the name of one outside its
    // procedure.
    if (m_scope.names.contains(token().text))
        reject(Error::NameRedefined);
    const QString name = readName();
    m_scope.names.insert(name);
    return name;
}

void ScriptParser::readOption(Block &)
{
    const auto isSeparator = [](const Token &before) { return before.kind == Token::LineEnd || before.text == u":"_s; };
    // The range stops one token short of those already read, which leaves out the statement's own
    // first word. Only line ends and colons may stand before it, so the flag is set before a
    // procedure copies it.
    if (!std::all_of(m_tokens.begin(), m_tokens.begin() + qsizetype(m_position) - 1, isSeparator))
        reject(Error::ExpectedStatement);
    expect(u"explicit"_s);
    m_script->main.isExplicit = true;
}

// Variables and constants

void ScriptParser::readDim()
{
    do {
        const QString name = readNewName();
        m_scope.procedure->declared.append(name);
        // In a do loop, continue jumps to the condition, so the comma is still read.
        if (word() != u"("_s)
            continue;
        auto array = readArray(name, word(1) == u")"_s ? ArrayStatement::Kind::Dynamic : ArrayStatement::Kind::Fixed);
        // Only ReDim computes its bounds.
        if (!std::ranges::all_of(array->bounds, isWholeNumber))
            reject(Error::ExpectedInteger);
        // The array goes to the procedure's prologue and not to the block in which the Dim stands.
        // Constants go there too, in the order of the source.
        m_scope.procedure->prologue.push_back(std::move(array));
    } while (accept(u","_s));
}

void ScriptParser::readReDim(Block &block)
{
    const auto kind = accept(u"preserve"_s) ? ArrayStatement::Kind::Preserving : ArrayStatement::Kind::Dynamic;
    do {
        // The name may already be declared, hence readName and not readNewName. The statement
        // stays in its block, since it takes effect where it stands and its bounds can be
        // computed.
        block.push_back(readArray(readName(), kind));
    } while (accept(u","_s));
}

std::unique_ptr<ArrayStatement> ScriptParser::readArray(const QString &name, ArrayStatement::Kind kind)
{
    constexpr size_t maxDimensions = 60;
    auto array = std::make_unique<ArrayStatement>();
    // The name has already been read, so the place is that of the opening bracket.
    array->place = placeOf(token());
    array->name = name;
    array->kind = kind;
    expect(u"("_s);
    array->bounds = readArgumentsInBrackets();
    if (array->bounds.size() > maxDimensions)
        reject(Error::SubscriptOutOfRange);
    return array;
}

void ScriptParser::readConst()
{
    do {
        auto constant = std::make_unique<ConstStatement>();
        constant->place = placeOf(token());
        constant->name = readNewName();
        expect(u"="_s);
        constant->value = readExpression();
        if (!isConstant(*constant->value))
            reject(Error::ExpectedLiteral);
        // Entered only after its value was checked, so a constant cannot refer to itself, while
        // "Const a = 1, b = a + 1" works.
        m_constants.insert(constant->name);
        m_scope.procedure->prologue.push_back(std::move(constant));
    } while (accept(u","_s));
}

// A constant can be made of literals, operators and earlier constants. Code that is parsed at run time may also use those of the
// script around it, which are not known here.
bool ScriptParser::isConstant(const Expression &value) const
{
    if (const auto *unary = dynamic_cast<const Unary *>(&value))
        return isConstant(*unary->operand);
    if (const auto *group = dynamic_cast<const Group *>(&value))
        return isConstant(*group->inner);
    if (const auto *name = dynamic_cast<const Name *>(&value))
        return m_origin == Origin::Dynamic || m_constants.contains(name->name) || findConstant(name->name);
    // A chain has a first operand and then pairs of operator and operand; each operand must be
    // constant.
    if (const auto *chain = dynamic_cast<const Operations *>(&value))
        return isConstant(*chain->first) &&
               std::ranges::all_of(chain->rest, [this](const auto &operation) { return isConstant(*operation.second); });
    return dynamic_cast<const Literal *>(&value) != nullptr;
}

// Classes and procedures

void ScriptParser::readClass(Block &)
{
    // Classes stand only at the top level of a script, not in a procedure or another class.
    if (m_scope.procedure != &m_script->main)
        reject(Error::Syntax);
    const auto definition = std::make_shared<ClassDefinition>();
    // The token is copied before readNewName moves past it: its value becomes the class's name,
    // while the map uses the name that readNewName returns.
    const Value spelling = token().value;
    const QString name = readNewName();
    definition->name = toText(spelling);
    // Both rollbacks put the outer class and scope back when the function is left. The class's
    // name was entered before the switch, so it stays taken in the outer scope.
    const QScopedValueRollback currentClass(m_class, definition.get());
    const QScopedValueRollback scope(m_scope, Scope{&definition->fields});
    for (skipSeparators(); atDeclaration(); skipSeparators())
        readDeclaration();
    expect(u"end"_s);
    expect(u"class"_s);
    m_script->classes.insert(name, definition);
}

void ScriptParser::readProcedure(Modifiers modifiers)
{
    const QString keyword = word();
    // A procedure must stand directly in the script or directly in a class, never inside another
    // procedure.
    if (m_scope.procedure != (m_class ? &m_class->fields : &m_script->main))
        reject(Error::Syntax);
    if (!m_class && (keyword == u"property"_s || modifiers.isDefault))
        reject(Error::OutsideOfClass);
    ++m_position;
    const Use use = keyword == u"property"_s ? readAccessor() : Use::Get;
    const auto procedure = std::make_shared<Procedure>();
    procedure->name = readName();
    // Functions and Property Get return a value; Sub, Let and Set do not.
    procedure->hasResult = keyword != u"sub"_s && use == Use::Get;
    procedure->isPublic = modifiers.isPublic;
    procedure->isExplicit = m_script->main.isExplicit;

    // Parameters and local variables share this scope, so a Dim with a parameter's name is a
    // redefinition.
    const QScopedValueRollback scope(m_scope, Scope{procedure.get(), {keyword}});
    // Must come before addMember, which compares the numbers of parameters.
    readParameters(*procedure);
    if (m_class)
        addMember(procedure, use, modifiers);
    else
        m_script->procedures.insert(procedure->name, procedure);
    procedure->body = readBlock();
    expect(u"end"_s);
    expect(keyword);
}

Use ScriptParser::readAccessor()
{
    if (accept(u"let"_s))
        return Use::Let;
    if (accept(u"set"_s))
        return Use::Set;
    if (!accept(u"get"_s))
        reject(Error::ExpectedAccessor);
    return Use::Get;
}

void ScriptParser::readParameters(Procedure &procedure)
{
    // Ends here without brackets as well as with empty ones.
    if (!accept(u"("_s) || accept(u")"_s))
        return;
    do {
        const bool byValue = accept(u"byval"_s);
        // ByRef is the default, so the word may be there but changes nothing.
        if (!byValue)
            accept(u"byref"_s);
        procedure.parameters.push_back({readNewName(), byValue});
        if (accept(u"("_s))
            expect(u")"_s);
    } while (accept(u","_s));
    expect(u")"_s);
}

void ScriptParser::addMember(const ProcedurePtr &procedure, Use use, Modifiers modifiers)
{
    // There is one slot for each use of a name. Subs and functions take the Get slot, so they
    // clash with a Property Get of the same name but not with its setters.
    ProcedurePtr &accessor = m_class->members[procedure->name][size_t(use)];
    if (accessor || m_class->fields.declared.contains(procedure->name))
        reject(Error::NameRedefined);
    // Must come before haveSameIndexes, which subtracts one from a setter's count.
    if (use != Use::Get && procedure->parameters.empty())
        reject(Error::SetterWithoutArgument);
    accessor = procedure;
    if (!haveSameIndexes(m_class->members[procedure->name]))
        reject(Error::InconsistentProperty);

    if (modifiers.isDefault) {
        if (use != Use::Get)
            reject(Error::DefaultOnSetter);
        if (!m_class->defaultMember.isEmpty())
            reject(Error::SecondDefaultMember);
        m_class->defaultMember = procedure->name;
    }
    if (procedure->name == u"class_initialize"_s)
        m_class->initialize = procedure;
    else if (procedure->name == u"class_terminate"_s)
        m_class->terminate = procedure;
    else
        return;
    // Reached only for the two event procedures; other members have returned above.
    if (!procedure->parameters.empty())
        reject(Error::EventWithArguments);
}

} // namespace vbs

// The statements of a script. Its declarations are read in declaration_parser.cpp.
#include "vbscript/parser.h"

#include "vbscript/script_parser.h"

#include <QScopedValueRollback>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// Tells whether the value may become an AppendStatement, which joins everything after the first
// operand into one tail before it touches the target. For "x & a & b" that gives the same text,
// but "x + a + b" may have to add numbers from left to right, so a sum counts only with a single
// operand after the first.
bool isAppending(const Expression &value)
{
    const auto *chain = dynamic_cast<const Operations *>(&value);
    if (!chain)
        return false;
    // Needs a chain with at least one operator, because front() of an empty list is undefined.
    const Operator sign = chain->rest.front().first;
    return sign == Operator::Join || (sign == Operator::Plus && chain->rest.size() == 1);
}

// Set never becomes an append, since it assigns an object and not a text.
std::unique_ptr<Statement> makeAssignment(CalleePtr target, ExpressionPtr value, Use how)
{
    if (how == Use::Let && isAppending(*value)) {
        auto append = std::make_unique<AppendStatement>();
        append->target = std::move(target);
        // The cast relies on isAppending having found an Operations here. release() gives up the
        // ownership, so that the statement alone owns the node.
        append->value.reset(static_cast<const Operations *>(value.release()));
        return append;
    }
    auto assignment = std::make_unique<Assignment>();
    assignment->target = std::move(target);
    assignment->value = std::move(value);
    assignment->how = how;
    return assignment;
}

} // namespace

std::unique_ptr<const Script> parseScript(const QString &text, Origin origin)
{
    return ScriptParser(text, origin).parse();
}

ExpressionPtr parseExpression(const QString &text)
{
    return ExpressionParser(text).readWholeExpression();
}

ScriptParser::ScriptParser(const QString &text, Origin origin) : ExpressionParser(text), m_origin(origin)
{
    // m_lines comes from the base class, which is constructed before this body runs.
    m_script->lines = m_lines;
    // Code outside of any procedure belongs to main. The list of exits starts empty, so Exit is an
    // error here until a loop or a procedure adds its word.
    m_scope.procedure = &m_script->main;
}

std::unique_ptr<const Script> ScriptParser::parse()
{
    // At the top level no block is open, so a word that ended readBlock has nothing to close. Next
    // and Loop have errors of their own; a stray Wend or End gives ExpectedStatement.
    static const QHash<QString, Error> strayWords{{u"next"_s, Error::UnexpectedNext}, {u"loop"_s, Error::LoopWithoutDo}};
    m_script->main.body = readBlock();
    if (token().kind != Token::End)
        reject(strayWords.value(word(), Error::ExpectedStatement));
    // Leaves m_script null, so a parser can parse only once.
    return std::move(m_script);
}

// Blocks

// Reads up to a word that ends some block. The caller checks that it is the right one.
Block ScriptParser::readBlock()
{
    static const QSet<QString> endWords{u"end"_s, u"else"_s, u"elseif"_s, u"case"_s, u"next"_s, u"loop"_s, u"wend"_s};
    const Nesting nesting(*this);
    Block block;
    // Separators are skipped before each test for an end word, so blank lines and repeated colons
    // make no statements.
    skipSeparators();
    while (token().kind != Token::End && !endWords.contains(word())) {
        readStatement(block);
        if (!atStatementEnd())
            reject(Error::ExpectedEndOfStatement);
        skipSeparators();
    }
    return block;
}

Block ScriptParser::readLoopBody(const QString &exit)
{
    // The word is allowed only inside this body. With a Do inside a For, both "exit do" and "exit
    // for" pass. The old list comes back even when a syntax error is thrown.
    const QScopedValueRollback exits(m_scope.exits, m_scope.exits + QStringList{exit});
    return readBlock();
}

Block ScriptParser::readRestOfLine()
{
    // Reads one arm of an If on a single line and stops in front of Else, ElseIf or End. For "if a
    // then b : c else d" the first call returns b and c and leaves Else to readIf.
    const Nesting nesting(*this);
    Block block;
    do {
        // Several colons in a row count as one, and one may also follow the last statement.
        while (accept(u":"_s))
            continue;
        if (atStatementEnd())
            return block;
        readStatement(block);
    } while (word() == u":"_s);
    return block;
}

void ScriptParser::readStatement(Block &block)
{
    using Reader = void (ScriptParser::*)(Block &);
    static const QHash<QString, Reader> readers{
        {u"option"_s, &ScriptParser::readOption}, {u"class"_s, &ScriptParser::readClass},
        {u"redim"_s, &ScriptParser::readReDim},   {u"erase"_s, &ScriptParser::readErase},
        {u"set"_s, &ScriptParser::readSet},       {u"call"_s, &ScriptParser::readCall},
        {u"if"_s, &ScriptParser::readIf},         {u"select"_s, &ScriptParser::readSelect},
        {u"for"_s, &ScriptParser::readFor},       {u"do"_s, &ScriptParser::readDo},
        {u"while"_s, &ScriptParser::readWhile},   {u"with"_s, &ScriptParser::readWith},
        {u"exit"_s, &ScriptParser::readExit},     {u"on"_s, &ScriptParser::readOnError}};
    const Token &start = token();
    // One reader may append several statements, as "erase a, b" does. All from this index on get
    // the place where the statement starts; statements in nested blocks have already got theirs.
    const size_t before = block.size();
    // Stop only has an effect in a debugger.
    if (accept(u"stop"_s))
        return;
    // Erase is no reserved word, so it may also name a variable.
    const Reader reader = word(1) == u"="_s ? nullptr : readers.value(word());
    if (reader) {
        // The readers expect to start after their keyword.
        ++m_position;
        (this->*reader)(block);
    } else if (atDeclaration()) {
        readDeclaration();
    } else {
        readCallOrAssignment(block);
    }
    for (size_t i = before; i < block.size(); ++i)
        block[i]->place = placeOf(start);
}

Place ScriptParser::placeOf(const Token &start) const
{
    return m_origin == Origin::Dynamic ? Place() : Place{start.line, start.column};
}

// Needs at least one token that has been read, since it looks one back from the position.
Place ScriptParser::placeOfKeyword() const
{
    return placeOf(m_tokens[m_position - 1]);
}

void ScriptParser::skipSeparators()
{
    while (token().kind == Token::LineEnd || word() == u":"_s)
        ++m_position;
}

bool ScriptParser::atStatementEnd() const
{
    // Else, ElseIf and End count as well because they may follow a statement on the line of a
    // short If. Next, Loop and Wend do not, so they need a separator before them.
    return token().kind == Token::LineEnd || token().kind == Token::End || word() == u":"_s || word() == u"else"_s ||
           word() == u"elseif"_s || word() == u"end"_s;
}

bool ScriptParser::endsInBracket() const
{
    const Token &last = m_tokens[m_position - 1];
    // The kind is tested too, so that a string literal with the text ")" is not taken for a
    // bracket.
    return last.kind == Token::Symbol && last.text == u")"_s;
}

// Simple statements

void ScriptParser::readSet(Block &block)
{
    CalleePtr target = readCallee();
    expect(u"="_s);
    block.push_back(makeAssignment(std::move(target), readExpression(), Use::Set));
}

void ScriptParser::readCall(Block &block)
{
    auto call = std::make_unique<CallStatement>();
    call->callee = readCallee();
    // "call f(1)" already holds its whole call, which evaluating the callee carries out. "call f"
    // has no brackets and is applied without arguments instead.
    call->isComplete = endsInBracket();
    block.push_back(std::move(call));
}

// After a chain of names, members and brackets, "=" makes an assignment and everything else a call. Unless the statement ends
// with "()", the last bracket only begins the first argument: "log (1) + 2, x". So "grow (x)" passes a value, and brackets around
// several arguments need Call.
void ScriptParser::readCallOrAssignment(Block &block)
{
    if (token().kind == Token::Literal || word() == u"("_s)
        reject(Error::ExpectedStatement);
    // Kept for a second reading, in case the last bracket turns out to belong to an argument.
    const size_t start = m_position;
    CalleePtr chain = readCallee();
    // Only the first "=" assigns. In "x = y = z" the second one is part of the expression and
    // compares.
    if (accept(u"="_s))
        return block.push_back(makeAssignment(std::move(chain), readExpression(), Use::Let));
    auto call = std::make_unique<CallStatement>();
    call->isComplete = endsInBracket() && atStatementEnd() && m_lastBrackets.argumentCount == 0;
    if (endsInBracket() && atStatementEnd() && m_lastBrackets.argumentCount > 1)
        reject(Error::BracketsAroundArguments);
    // In "log (1) + 2, x" the first reading takes "log (1)" as the chain. The position then goes
    // back to the start, the second reading stops in front of the bracket, and readArguments gets
    // "(1) + 2" and "x".
    if (endsInBracket() && !call->isComplete) {
        m_position = start;
        chain = readCallee(m_lastBrackets.position);
    }
    call->callee = std::move(chain);
    if (!atStatementEnd())
        call->arguments = readArguments();
    block.push_back(std::move(call));
}

void ScriptParser::readErase(Block &block)
{
    do {
        // Each array gets a statement of its own, so "erase a, b" runs as two.
        auto erase = std::make_unique<EraseStatement>();
        erase->array = readCallee();
        block.push_back(std::move(erase));
    } while (accept(u","_s));
}

void ScriptParser::readExit(Block &block)
{
    static const QHash<QString, Flow> loopExits{{u"do"_s, Flow::ExitDo}, {u"for"_s, Flow::ExitFor}};
    if (!m_scope.exits.contains(word()))
        reject(Error::InvalidExit);
    auto exit = std::make_unique<ExitStatement>();
    // Words other than Do and For that pass the check above leave the procedure.
    exit->flow = loopExits.value(word(), Flow::ExitProcedure);
    ++m_position;
    block.push_back(std::move(exit));
}

void ScriptParser::readOnError(Block &block)
{
    auto statement = std::make_unique<OnErrorStatement>();
    expect(u"error"_s);
    if (accept(u"resume"_s)) {
        expect(u"next"_s);
        statement->resumeNext = true;
    } else {
        expect(u"goto"_s);
        // Only the whole number 0 may follow GoTo. Its type is tested first, because the token may
        // hold another kind of value or none.
        if (!token().value.is<qint32>() || token().value.as<qint32>() != 0)
            reject(Error::Syntax);
        ++m_position;
    }
    block.push_back(std::move(statement));
}

// Statements with blocks

void ScriptParser::readIf(Block &block)
{
    auto statement = std::make_unique<IfStatement>();
    // Each branch keeps the place of its own If or ElseIf, because the conditions are evaluated
    // one by one and each can fail.
    Place place = placeOfKeyword();
    ExpressionPtr condition = readExpression();
    expect(u"then"_s);
    // Anything after Then on the same line makes this the short form, which needs no End If.
    if (token().kind != Token::LineEnd) {
        statement->branches.push_back({place, std::move(condition), readRestOfLine()});
        // Else goes to the innermost If of the line. In "if a then if b then c else d" the inner
        // call has already taken it when the outer one gets here.
        if (accept(u"else"_s))
            statement->otherwise = readRestOfLine();
        if (word() == u"elseif"_s)
            reject(Error::NotFirstOnLine);
        // Looks ahead before it takes End, which may close the block around instead, as in "if a
        // then b end sub".
        if (word(1) == u"if"_s && accept(u"end"_s))
            expect(u"if"_s);
        return block.push_back(std::move(statement));
    }
    statement->branches.push_back({place, std::move(condition), readBlock()});
    while (accept(u"elseif"_s)) {
        place = placeOfKeyword();
        condition = readExpression();
        expect(u"then"_s);
        statement->branches.push_back({place, std::move(condition), readBlock()});
    }
    if (accept(u"else"_s))
        statement->otherwise = readBlock();
    // A second Else, or an ElseIf after Else, also ends the block above and is reported here.
    expect(u"end"_s);
    expect(u"if"_s);
    block.push_back(std::move(statement));
}

void ScriptParser::readSelect(Block &block)
{
    auto select = std::make_unique<SelectStatement>();
    expect(u"case"_s);
    select->value = readExpression();
    // Nothing but separators may stand between the head and the first Case. Any other statement
    // there fails at the check for End.
    skipSeparators();
    while (accept(u"case"_s)) {
        if (accept(u"else"_s)) {
            select->otherwise = readBlock();
            // Case Else has to be the last one; a Case after it fails at the check for End.
            break;
        }
        SelectStatement::Case choice{.place = placeOfKeyword()};
        do {
            choice.values.push_back(readExpression());
        } while (accept(u","_s));
        choice.body = readBlock();
        select->cases.push_back(std::move(choice));
    }
    expect(u"end"_s);
    expect(u"select"_s);
    block.push_back(std::move(select));
}

void ScriptParser::readFor(Block &block)
{
    if (accept(u"each"_s))
        return readForEach(block);
    auto loop = std::make_unique<ForStatement>();
    loop->variable = readName();
    // Only a plain variable can count. Without this test, "for a(1) = 1 to 3" would be reported as
    // a missing "=".
    if (word() == u"("_s || word() == u"."_s)
        reject(Error::InvalidLoopVariable);
    expect(u"="_s);
    loop->from = readExpression();
    expect(u"to"_s);
    loop->to = readExpression();
    // Without Step the loop gets a literal 1, so the step is never null when the loop runs.
    if (accept(u"step"_s))
        loop->step = readExpression();
    else
        loop->step = std::make_unique<Literal>(1);
    loop->body = readLoopBody(u"for"_s);
    // Takes no variable name: "next i" fails in the calling block, which expects the end of the
    // statement.
    expect(u"next"_s);
    block.push_back(std::move(loop));
}

void ScriptParser::readForEach(Block &block)
{
    auto loop = std::make_unique<ForEachStatement>();
    loop->variable = readName();
    expect(u"in"_s);
    loop->list = readExpression();
    // Exit For leaves this kind of loop too.
    loop->body = readLoopBody(u"for"_s);
    expect(u"next"_s);
    block.push_back(std::move(loop));
}

void ScriptParser::readDo(Block &block)
{
    auto loop = std::make_unique<LoopStatement>();
    // A loop may have a condition at both ends. Each call comes right after its keyword, so the
    // first gets the place of Do and the second that of Loop.
    loop->before = readLoopCondition();
    loop->body = readLoopBody(u"do"_s);
    expect(u"loop"_s);
    loop->after = readLoopCondition();
    block.push_back(std::move(loop));
}

LoopStatement::Condition ScriptParser::readLoopCondition()
{
    // Has to be taken before While or Until is read, or it would be the place of that word.
    const Place place = placeOfKeyword();
    const bool until = accept(u"until"_s);
    if (until || accept(u"while"_s))
        return {place, readExpression(), until};
    if (!atStatementEnd())
        reject(Error::ExpectedLoopCondition);
    // A condition without a value never ends the loop.
    return {};
}

void ScriptParser::readWhile(Block &block)
{
    auto loop = std::make_unique<LoopStatement>();
    // A body that returns Flow::Next simply goes on, so no Exit ends this loop. An Exit Do inside
    // it leaves the Do loop around it, which is also why the body is read without a new exit word.
    loop->exit = Flow::Next;
    loop->before.value = readExpression();
    loop->body = readBlock();
    expect(u"wend"_s);
    block.push_back(std::move(loop));
}

void ScriptParser::readWith(Block &block)
{
    auto with = std::make_unique<WithStatement>();
    with->object = readExpression();
    // Set only after the object is read, so a ".name" in that expression still belongs to the With
    // around it. The old value comes back at the end, which keeps nested ones right.
    const QScopedValueRollback isInsideWith(m_isInsideWith, true);
    with->body = readBlock();
    expect(u"end"_s);
    expect(u"with"_s);
    block.push_back(std::move(with));
}

} // namespace vbs

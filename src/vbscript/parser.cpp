#include "vbscript/parser.h"

#include "vbscript/lexer.h"
#include "vbscript/statements.h"

#include <QSet>

namespace vbs {

namespace {

constexpr int maxNesting = 200; // of blocks and brackets; a script beyond it would end the stack, not itself

const QSet<QString> reservedWords{"and",  "byref",  "byval",  "call",     "case",    "class",  "const", "dim",    "do",
                                  "each", "else",   "elseif", "end",      "eqv",     "erase",  "exit",  "for",    "function",
                                  "if",   "imp",    "in",     "is",       "loop",    "mod",    "new",   "next",   "not",
                                  "on",   "option", "or",     "preserve", "private", "public", "redim", "select", "set",
                                  "step", "sub",    "then",   "to",       "until",   "wend",   "while", "with",   "xor"};

using OperatorNames = QHash<QString, Operator>;
const std::vector<OperatorNames> operatorRanks{
    // the weakest first; Not takes a whole comparison
    {{"imp", Operator::Imp}},
    {{"eqv", Operator::Eqv}},
    {{"xor", Operator::Xor}},
    {{"or", Operator::Or}},
    {{"and", Operator::And}},
    {{"=", Operator::Equal},
     {"<>", Operator::Unequal},
     {"<", Operator::Less},
     {">", Operator::Greater},
     {"<=", Operator::LessEqual},
     {">=", Operator::GreaterEqual},
     {"is", Operator::Is}},
    {{"&", Operator::Join}},
    {{"+", Operator::Plus}, {"-", Operator::Minus}},
    {{"mod", Operator::Mod}},
    {{"\\", Operator::IntDivide}},
    {{"*", Operator::Times}, {"/", Operator::Divide}},
};
constexpr size_t comparisonRank = 5;

class Parser
{
public:
    explicit Parser(const QString &text) : m_tokens(readTokens(text)), m_script(std::make_unique<Script>())
    {
        m_script->lines = QString(text).replace("\r\n", "\n").replace('\r', '\n').split('\n');
    }

    std::unique_ptr<const Script> parse()
    {
        m_script->main.body = readBlock({});
        if (token().kind != Token::End)
            fail();
        return std::move(m_script);
    }

private:
    // Blocks

    Block readBlock(const QStringList &endWords)
    {
        const Depth depth(*this);
        Block block;
        while (skipSeparators(), token().kind != Token::End && !endWords.contains(nameHere())) {
            readStatement(block);
            if (!atStatementEnd())
                fail("Expected end of statement");
        }
        return block;
    }

    void readStatement(Block &block)
    {
        using Reader = void (Parser::*)(Block &);
        static const QHash<QString, Reader> readers{
            {"option", &Parser::readOption},  {"dim", &Parser::readDim},       {"public", &Parser::readPublic},
            {"private", &Parser::readPublic}, {"sub", &Parser::readProcedure}, {"function", &Parser::readProcedure},
            {"redim", &Parser::readReDim},    {"erase", &Parser::readErase},   {"const", &Parser::readConst},
            {"set", &Parser::readSet},        {"call", &Parser::readCall},     {"if", &Parser::readIf},
            {"select", &Parser::readSelect},  {"for", &Parser::readFor},       {"do", &Parser::readDo},
            {"while", &Parser::readWhile},    {"with", &Parser::readWith},     {"exit", &Parser::readExit},
            {"on", &Parser::readOnError}};
        const Token start = token();
        const size_t before = block.size();
        if (const Reader reader = readers.value(nameHere())) {
            ++m_position;
            (this->*reader)(block);
        } else {
            readCallOrAssignment(block);
        }
        for (size_t i = before; i < block.size(); ++i)
            std::tie(block[i]->line, block[i]->column) = std::tie(start.line, start.column);
    }

    // Declarations

    void readOption(Block &)
    {
        expect("explicit");
        m_script->isExplicit = true;
    }

    void readPublic(Block &block)
    {
        if (accept("sub") || accept("function")) {
            --m_position;
            return readStatement(block);
        }
        accept("const") ? readConst(block) : readDim(block);
    }

    void readDim(Block &block)
    {
        do {
            const QString name = readName();
            m_procedure->declared.append(name);
            if (token().text == "(")
                readArray(block, name, false);
        } while (accept(","));
    }

    void readReDim(Block &block)
    {
        const bool preserve = accept("preserve");
        do {
            readArray(block, readName(), preserve);
        } while (accept(","));
    }

    void readArray(Block &block, const QString &name, bool preserve)
    {
        auto array = std::make_unique<ArrayStatement>();
        array->name = name;
        expect("(");
        array->bounds = readArguments(")");
        array->preserve = preserve;
        block.push_back(std::move(array));
    }

    void readErase(Block &block)
    {
        auto erase = std::make_unique<EraseStatement>();
        erase->array = readCallee();
        block.push_back(std::move(erase));
    }

    void readConst(Block &block)
    {
        do {
            auto constant = std::make_unique<ConstStatement>();
            constant->name = readName();
            expect("=");
            constant->value = readExpression();
            block.push_back(std::move(constant));
        } while (accept(","));
    }

    void readProcedure(Block &)
    {
        if (m_procedure != &m_script->main)
            fail();
        auto procedure = std::make_shared<Procedure>();
        const QString kind = m_tokens[m_position - 1].text;
        procedure->isFunction = kind == "function";
        procedure->name = readName();
        if (accept("(") && !accept(")")) {
            do {
                const bool byValue = accept("byval");
                if (!byValue)
                    accept("byref");
                procedure->parameters.push_back({readName(), byValue});
            } while (accept(","));
            expect(")");
        }
        m_procedure = procedure.get();
        procedure->body = readBlock({"end"});
        m_procedure = &m_script->main;
        expect("end");
        expect(kind);
        m_script->procedures.insert(procedure->name, procedure);
    }

    // Simple statements

    void readSet(Block &block)
    {
        auto assignment = std::make_unique<Assignment>();
        assignment->isSet = true;
        assignment->target = readCallee();
        expect("=");
        assignment->value = readExpression();
        block.push_back(std::move(assignment));
    }

    void readCall(Block &block)
    {
        auto call = std::make_unique<CallStatement>();
        call->callee = readCallee();
        call->isComplete = endsInBracket();
        block.push_back(std::move(call));
    }

    // Behind a chain of names, members and brackets: "=" makes it an assignment, everything else a call. Unless it ends with
    // "()" or "(1, 2)", the last bracket only begins the first argument: "log (1) + 2, x". "grow (x)" hands over a value.
    void readCallOrAssignment(Block &block)
    {
        const size_t start = m_position;
        CalleePtr chain = readCallee();
        if (accept("=")) {
            auto assignment = std::make_unique<Assignment>();
            assignment->target = std::move(chain);
            assignment->value = readExpression();
            return block.push_back(std::move(assignment));
        }
        auto call = std::make_unique<CallStatement>();
        call->isComplete = endsInBracket() && atStatementEnd() && !m_lastBracketHoldsOne;
        if (endsInBracket() && !call->isComplete) {
            m_position = start;
            chain = readCallee(m_lastBracket);
        }
        call->callee = std::move(chain);
        if (!atStatementEnd())
            call->arguments = readArguments();
        block.push_back(std::move(call));
    }

    bool endsInBracket() const { return m_tokens[m_position - 1].text == ")"; }

    void readExit(Block &block)
    {
        static const QHash<QString, Flow> flows{
            {"do", Flow::ExitDo}, {"for", Flow::ExitFor}, {"sub", Flow::ExitProcedure}, {"function", Flow::ExitProcedure}};
        auto exit = std::make_unique<ExitStatement>();
        if (!flows.contains(nameHere()))
            fail();
        exit->flow = flows.value(next().text);
        block.push_back(std::move(exit));
    }

    void readOnError(Block &block)
    {
        auto statement = std::make_unique<OnErrorStatement>();
        expect("error");
        if (accept("resume")) {
            expect("next");
            statement->resumeNext = true;
        } else {
            expect("goto");
            if (token().kind != Token::Literal || toText(next().value) != "0")
                fail();
        }
        block.push_back(std::move(statement));
    }

    // Statements with blocks

    void readIf(Block &block)
    {
        auto statement = std::make_unique<IfStatement>();
        ExpressionPtr condition = readExpression();
        expect("then");
        if (token().kind != Token::LineEnd) {
            statement->branches.push_back({std::move(condition), readRestOfLine()});
            if (accept("else"))
                statement->otherwise = readRestOfLine();
            if (accept("end"))
                expect("if");
            return block.push_back(std::move(statement));
        }
        statement->branches.push_back({std::move(condition), readBlock({"elseif", "else", "end"})});
        while (accept("elseif")) {
            condition = readExpression();
            expect("then");
            statement->branches.push_back({std::move(condition), readBlock({"elseif", "else", "end"})});
        }
        if (accept("else"))
            statement->otherwise = readBlock({"end"});
        expect("end");
        expect("if");
        block.push_back(std::move(statement));
    }

    Block readRestOfLine()
    {
        const Depth depth(*this);
        Block block;
        do {
            while (accept(":"))
                continue;
            if (token().kind == Token::LineEnd || nameHere() == "else" || nameHere() == "end")
                return block;
            readStatement(block);
        } while (token().text == ":");
        return block;
    }

    void readSelect(Block &block)
    {
        auto select = std::make_unique<SelectStatement>();
        expect("case");
        select->value = readExpression();
        skipSeparators();
        while (accept("case")) {
            if (accept("else")) {
                select->otherwise = readBlock({"end"});
                break;
            }
            SelectStatement::Case choice;
            do {
                choice.values.push_back(readExpression());
            } while (accept(","));
            choice.body = readBlock({"case", "end"});
            select->cases.push_back(std::move(choice));
        }
        expect("end");
        expect("select");
        block.push_back(std::move(select));
    }

    void readFor(Block &block)
    {
        if (accept("each"))
            return readForEach(block);
        auto loop = std::make_unique<ForStatement>();
        loop->variable = readName();
        expect("=");
        loop->from = readExpression();
        expect("to");
        loop->to = readExpression();
        loop->step = accept("step") ? readExpression() : std::make_unique<Literal>(1);
        loop->body = readBlock({"next"});
        expect("next");
        block.push_back(std::move(loop));
    }

    void readForEach(Block &block)
    {
        auto loop = std::make_unique<ForEachStatement>();
        loop->variable = readName();
        expect("in");
        loop->list = readExpression();
        loop->body = readBlock({"next"});
        expect("next");
        block.push_back(std::move(loop));
    }

    void readDo(Block &block)
    {
        auto loop = std::make_unique<LoopStatement>();
        loop->before = readLoopCondition();
        loop->body = readBlock({"loop"});
        expect("loop");
        loop->after = readLoopCondition();
        block.push_back(std::move(loop));
    }

    LoopStatement::Condition readLoopCondition()
    {
        const bool until = accept("until");
        if (!until && !accept("while"))
            return {};
        return {readExpression(), until};
    }

    void readWhile(Block &block)
    {
        auto loop = std::make_unique<LoopStatement>();
        loop->before.value = readExpression();
        loop->body = readBlock({"wend"});
        expect("wend");
        block.push_back(std::move(loop));
    }

    void readWith(Block &block)
    {
        auto with = std::make_unique<WithStatement>();
        with->object = readExpression();
        ++m_withDepth;
        with->body = readBlock({"end"});
        --m_withDepth;
        expect("end");
        expect("with");
        block.push_back(std::move(with));
    }

    // Expressions

    ExpressionPtr readExpression(size_t rank = 0)
    {
        if (rank == operatorRanks.size())
            return readSigned();
        ExpressionPtr first = readExpression(rank + 1);
        const OperatorNames &operators = operatorRanks[rank];
        if (!isOperator(operators))
            return first;
        auto chain = std::make_unique<Operations>();
        chain->first = std::move(first);
        while (isOperator(operators)) {
            const Operator sign = operators.value(next().text);
            chain->rest.emplace_back(sign, readExpression(rank + 1));
        }
        return chain;
    }

    bool isOperator(const OperatorNames &operators) const
    {
        return (token().kind == Token::Symbol || token().kind == Token::Name) && operators.contains(token().text);
    }

    ExpressionPtr readSigned()
    {
        const Depth depth(*this);
        if (accept("+"))
            return readSigned();
        if (accept("-"))
            return std::make_unique<Unary>(Operator::Negate, readSigned());
        if (accept("not"))
            return std::make_unique<Unary>(Operator::Not, readExpression(comparisonRank));
        return readPower();
    }

    ExpressionPtr readPower()
    {
        ExpressionPtr first = readOperand();
        if (token().text != "^")
            return first;
        auto chain = std::make_unique<Operations>();
        chain->first = std::move(first);
        while (accept("^"))
            chain->rest.emplace_back(Operator::Power,
                                     accept("-") ? std::make_unique<Unary>(Operator::Negate, readOperand()) : readOperand());
        return chain;
    }

    ExpressionPtr readOperand()
    {
        static const QHash<QString, Value> literals{
            {"true", true}, {"false", false}, {"empty", Empty{}}, {"null", Null{}}, {"nothing", platform::DispatchPtr()}};
        if (token().kind == Token::Literal)
            return std::make_unique<Literal>(next().value);
        if (literals.contains(nameHere()))
            return std::make_unique<Literal>(literals.value(next().text));
        if (accept("new"))
            return newObject();
        if (accept("(")) {
            const Depth depth(*this);
            auto group = std::make_unique<Group>(readExpression());
            expect(")");
            return group;
        }
        return readCallee();
    }

    ExpressionPtr newObject() // "New RegExp" is another way to write CreateObject("RegExp")
    {
        Arguments name;
        name.push_back(std::make_unique<Literal>(readName()));
        return std::make_unique<Application>(std::make_unique<Name>("createobject"), std::move(name));
    }

    // A chain of names, members and brackets, read up to the token `end`.
    CalleePtr readCallee(size_t end = 0)
    {
        CalleePtr chain;
        if (token().text != "." || token().kind != Token::Symbol)
            chain = std::make_unique<Name>(readName());
        for (int length = 0; end == 0 || m_position < end; ++length) {
            if (length > maxNesting)
                fail();
            const size_t bracket = m_position;
            if (chain && isMemberOfWith())
                break;
            if (accept(".")) {
                if (token().kind != Token::Name)
                    fail();
                chain = std::make_unique<Member>(std::move(chain), next().text);
            } else if (accept("(")) {
                Arguments arguments = readArguments(")");
                m_lastBracket = bracket;
                m_lastBracketHoldsOne = arguments.size() == 1;
                chain = std::make_unique<Application>(std::move(chain), std::move(arguments));
            } else {
                break;
            }
        }
        return chain;
    }

    // In "With job", "show .getName" hands the member of job to show, while "show.getName" is a member of show.
    bool isMemberOfWith() const { return m_withDepth > 0 && token().text == "." && token().isFirstOrSpaced; }

    // Up to the closing bracket, or to the end of the statement; what is left out between two commas is empty.
    Arguments readArguments(const QString &close = {})
    {
        const Depth depth(*this);
        Arguments arguments;
        if (!close.isEmpty() && accept(close))
            return arguments;
        do {
            const bool leftOut = token().kind == Token::Symbol && (token().text == "," || token().text == close);
            arguments.push_back(leftOut ? std::make_unique<Literal>(Empty{}) : readExpression());
        } while (accept(","));
        if (!close.isEmpty())
            expect(close);
        return arguments;
    }

    // Tokens

    struct Depth
    {
        explicit Depth(Parser &parser) : parser(parser)
        {
            if (++parser.m_depth > maxNesting)
                parser.fail("Nested too deeply");
        }
        ~Depth() { --parser.m_depth; }
        Parser &parser;
    };

    const Token &token() const { return m_tokens[m_position]; }
    const Token &next() { return m_tokens[m_position++]; }
    QString nameHere() const { return token().kind == Token::Name ? token().text : QString(); }

    bool accept(const QString &text)
    {
        const bool found = (token().kind == Token::Name || token().kind == Token::Symbol) && token().text == text;
        m_position += found;
        return found;
    }

    void expect(const QString &text)
    {
        if (!accept(text))
            fail(QString("Expected '%1'").arg(text));
    }

    QString readName()
    {
        if (token().kind != Token::Name || reservedWords.contains(token().text))
            fail();
        return next().text;
    }

    void skipSeparators()
    {
        while (token().kind == Token::LineEnd || token().text == ":")
            ++m_position;
    }

    bool atStatementEnd() const
    {
        const QString name = nameHere();
        return token().kind == Token::LineEnd || token().kind == Token::End || token().text == ":" || name == "else" ||
               name == "end";
    }

    [[noreturn]] void fail(const QString &description = "Syntax error") const
    {
        throw syntaxProblem(m_script->lines, token().line, token().column, description);
    }

    const std::vector<Token> m_tokens;
    std::unique_ptr<Script> m_script;
    Procedure *m_procedure = &m_script->main;
    size_t m_position = 0;
    size_t m_lastBracket = 0; // where the last bracket of the last chain opened
    bool m_lastBracketHoldsOne = false;
    int m_withDepth = 0;
    int m_depth = 0;
};

} // namespace

std::unique_ptr<const Script> parseScript(const QString &text)
{
    return Parser(text).parse();
}

} // namespace vbs

#pragma once

#include "vbscript/expression_parser.h"
#include "vbscript/parser.h"
#include "vbscript/statements.h"

#include <QSet>

namespace vbs {

// Reads the statements and declarations of one script. Each read function starts after its keyword and appends to the block.
class ScriptParser : private ExpressionParser
{
public:
    ScriptParser(const QString &text, Origin origin);
    std::unique_ptr<const Script> parse();

private:
    // What is being read: the top level, a procedure, or the fields of a class.
    struct Scope
    {
        Procedure *procedure = nullptr;
        // The words that may follow Exit here.
        QStringList exits;
        QSet<QString> names;
    };
    struct Modifiers
    {
        bool isPublic = true;
        bool isDefault = false;
    };

    Block readBlock();
    Block readLoopBody(const QString &exit);
    Block readRestOfLine();
    void readStatement(Block &block);
    Place placeOf(const Token &start) const;

    // The place of the token that was read last.
    Place placeOfKeyword() const;

    void skipSeparators();
    bool atStatementEnd() const;
    bool endsInBracket() const;

    bool atDeclaration() const;
    void readDeclaration();
    Modifiers readModifiers();
    QString readNewName();
    void readOption(Block &block);
    void readDim();
    void readReDim(Block &block);
    std::unique_ptr<ArrayStatement> readArray(const QString &name, ArrayStatement::Kind kind);
    void readConst();
    bool isConstant(const Expression &value) const;
    void readClass(Block &block);
    void readProcedure(Modifiers modifiers);
    Use readAccessor();
    void readParameters(Procedure &procedure);
    void addMember(const ProcedurePtr &procedure, Use use, Modifiers modifiers);

    void readSet(Block &block);
    void readCall(Block &block);
    void readCallOrAssignment(Block &block);
    void readErase(Block &block);
    void readExit(Block &block);
    void readOnError(Block &block);
    void readIf(Block &block);
    void readSelect(Block &block);
    void readFor(Block &block);
    void readForEach(Block &block);
    void readDo(Block &block);
    LoopStatement::Condition readLoopCondition();
    void readWhile(Block &block);
    void readWith(Block &block);

    const Origin m_origin;
    std::unique_ptr<Script> m_script = std::make_unique<Script>();
    Scope m_scope;
    // The names of all constants that were read so far.
    QSet<QString> m_constants;
    // Null outside of a class.
    ClassDefinition *m_class = nullptr;
};

} // namespace vbs

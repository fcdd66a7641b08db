/*
 * Turns the text of a script into a shared, unchanging Program, and an error into a readable line.
 * The parser reports errors by throwing; parse catches the Problem and returns null instead.
 */
#include "vbscript/program.h"

#include "vbscript/parser.h"

using namespace Qt::StringLiterals;

namespace vbs {

QString Problem::text() const
{
    const QString shown = lineText.trimmed();
    // Passing all texts in one call keeps a "%1" inside the script's line from being replaced.
    return u"Error on line %1 column %2%3, Description: %4"_s.arg(QString::number(line), QString::number(column),
                                                                  shown.isEmpty() ? shown : u", Line: "_s + shown, description);
}

Program::Program(std::unique_ptr<const Script> script) : m_script(std::move(script)) {}

Program::~Program() = default;

std::shared_ptr<const Program> Program::parse(const QString &text, Problem &problem)
{
    try {
        return std::shared_ptr<const Program>(new Program(parseScript(text, Origin::File)));
    } catch (const Problem &found) {
        problem = found;
    }
    return nullptr;
}

} // namespace vbs

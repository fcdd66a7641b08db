#pragma once

#include <QString>

#include <memory>

namespace vbs {

struct Script;

// A syntax error or a run-time error.
struct Problem
{
    // The language's number for the error.
    int code = 0;
    QString description;
    QString lineText;
    // Lines and columns count from 1.
    int line = 0;
    int column = 0;

    // For example "Error on line 3 column 7, Line: x = = 1, Description: Syntax error".
    QString text() const;
};

// A parsed script. It never changes, so any number of threads may share it.
class Program
{
public:
    // Runs nothing. Returns null, and the first error in `problem`, for a text that is no valid script.
    [[nodiscard]] static std::shared_ptr<const Program> parse(const QString &text, Problem &problem);
    ~Program();

private:
    friend class Interpreter;
    explicit Program(std::unique_ptr<const Script> script);

    const std::unique_ptr<const Script> m_script;
};

} // namespace vbs

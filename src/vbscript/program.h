#pragma once

#include <QString>

#include <memory>

namespace vbs {

struct Script;

struct Problem
{                 // a syntax or run-time error
    int code = 0; // the language's own numbers
    QString description, lineText;
    int line = 0, column = 0; // from 1
    QString text() const;     // "Error on line 3 column 7, Line: x = = 1, Description: Syntax error"
};

class Program // a parsed script: immutable, shared by any number of threads
{
public:
    [[nodiscard]] static std::shared_ptr<const Program> parse(const QString &text,
                                                              Problem &problem); // null: see problem; runs nothing
    ~Program();

private:
    friend class Interpreter;
    explicit Program(std::unique_ptr<const Script> script);

    const std::unique_ptr<const Script> m_script;
};

} // namespace vbs

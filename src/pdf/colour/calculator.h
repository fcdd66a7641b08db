#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// The program of a PostScript calculator function. It has no loops, so a run takes at most one step for each token.
// Broken syntax, and a run that misuses the stack, throw InvalidPostScriptFunction.
class GOCalculator
{
public:
    explicit GOCalculator(std::string_view program);

    // Returns the given number of values from the top of the stack.
    std::vector<double> Run(std::span<const double> inputs, std::size_t outputs) const;

private:
    struct Instruction
    {
        enum Kind { PushInteger, PushReal, Call, Jump, JumpUnless } kind;
        double number = 0;

        // The row of the operator, or the instruction to jump to.
        std::size_t index = 0;
    };

    void CompileBlock(std::string_view &text, int depth);
    void CompileConditional(std::string_view &text, int depth);
    static Instruction CompileWord(std::string_view word);

    std::vector<Instruction> code_;
};

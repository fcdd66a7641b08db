#pragma once

#include "pdf/postscript/interpreter/machine.h"

// The operators of systemdict, one table for each of the files operators_*.cpp.
using PSOperators = std::span<const PSOperator>;

PSOperators GetArithmeticOperators();
PSOperators GetArrayOperators();
PSOperators GetControlOperators();
PSOperators GetConversionOperators();
PSOperators GetDictionaryOperators();
PSOperators GetFileOperators();
PSOperators GetFilterOperators();
PSOperators GetInputOperators();
PSOperators GetMatrixOperators();
PSOperators GetMemoryOperators();
PSOperators GetOutputOperators();
PSOperators GetParameterOperators();
PSOperators GetStackOperators();

inline constexpr PSOperators (*kOperatorFamilies[])() = {
    GetArithmeticOperators, GetArrayOperators,     GetControlOperators, GetConversionOperators, GetDictionaryOperators,
    GetFileOperators,       GetFilterOperators,    GetInputOperators,   GetMatrixOperators,     GetMemoryOperators,
    GetOutputOperators,     GetParameterOperators, GetStackOperators,
};

// Rounds to single precision. What does not fit raises rangecheck.
PSObject RealResult(double value);

// Exact at the multiples of 90.
float SineOfDegrees(double degrees);

// Reads one edited line or statement from %stdin, for the files %lineedit and %statementedit.
std::string ReadEditedLine(PSMachine &machine, bool wholeStatement);

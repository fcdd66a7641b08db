#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The two formats of charstrings, as compact fonts number them.
inline constexpr int kType1Charstrings = 1;
inline constexpr int kType2Charstrings = 2;

// The operators of both formats. One written as the bytes 12 x has the value 32 + x.
enum class CharstringOp {
    HStem = 1,
    VStem = 3,
    VMoveTo,
    RLineTo,
    HLineTo,
    VLineTo,
    RRCurveTo,
    ClosePath,
    CallSubr,
    Return,
    Escape,
    HSbW,
    EndChar,
    Blend = 16,
    HStemHM = 18,
    HintMask,
    CntrMask,
    RMoveTo,
    HMoveTo,
    VStemHM,
    RCurveLine,
    RLineCurve,
    VVCurveTo,
    HHCurveTo,
    ShortInt,
    CallGSubr,
    VHCurveTo,
    HVCurveTo,
    DotSection,
    VStem3,
    HStem3,
    And,
    Or,
    Not,
    Seac,
    SbW,
    Store,
    Abs,
    Add,
    Sub,
    Div,
    Load,
    Neg,
    Eq,
    CallOtherSubr,
    Pop,
    Drop,
    Put = 52,
    Get,
    IfElse,
    Random,
    Mul,
    Sqrt = 58,
    Dup,
    Exch,
    Index,
    Roll,
    SetCurrentPoint = 65,
    HFlex,
    Flex,
    HFlex1,
    Flex1,

    // The token is an operand.
    Number = -1,
};

// The OtherSubrs of Type 1 fonts that have a fixed meaning.
enum OtherSubr {
    kEndFlex = 0,
    kBeginFlex = 1,
    kAddFlexPoint = 2,
    kReplaceHints = 3,
    kCounterHintsContinued = 12,
    kCounterHints = 13,
    kBlendOneValue = 14,
    kBlendSixValues = 18,
    kStoreWeights = 19,
    kAddValues = 20,
    kSubtractValues = 21,
    kMultiplyValues = 22,
    kDivideValues = 23,
    kStoreValue = 24,
    kLoadValue = 25,
    kChooseValue = 27,
    kRandomValue = 28,
};

// A Type 1 font keeps its first four subroutines for flex and hint replacement.
inline constexpr int kReservedSubrs = 4;

// Both formats number their subroutines with 16 bits.
inline constexpr int kMostSubrs = 65536;

inline constexpr int kDeepestSubrCall = 10;

struct CharstringToken
{
    // ShortInt is an operand too.
    CharstringOp op;
    double number = 0;
};

// Takes one token from the front of bytes that are not empty. One that is cut off throws GFError::InvalidType1Font.
CharstringToken TakeCharstringToken(std::string_view &bytes, int charstringType);

// Decodes an integer of one or two bytes, which charstrings and CFF dictionaries write alike.
int DecodeSmallInteger(int first, int second);

// A first byte from here on is followed by a second one.
inline constexpr int kFirstTwoByteInteger = 247;

// Appends an integer of one or two bytes. Returns false, and appends nothing, when it needs more.
bool AppendSmallInteger(std::string &bytes, std::int32_t value);

void AppendType1Integer(std::string &bytes, std::int32_t value);
void AppendOperator(std::string &bytes, CharstringOp op);

// Returns the name of an operator, or "UNKNOWN_" with its bytes for a command that neither format has. A number has none.
std::string_view GetOperatorName(CharstringOp op);

// Returns the operator as error texts show it: its name between a blank and a line feed.
std::string GetOperatorText(CharstringOp op);

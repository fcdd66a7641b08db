#include "vbscript/interpreter.h"

#include <gtest/gtest.h>

using namespace vbs;

namespace {

// What the script leaves in "result", as text; or "error <code> in line <line>".
QString resultOf(const QString &script)
{
    Problem problem;
    const auto program = Program::parse(script, problem);
    if (!program)
        return problem.text();
    Interpreter interpreter(program);
    if (!interpreter.run())
        return QString("error %1 in line %2").arg(interpreter.problem().code).arg(interpreter.problem().line);
    return interpreter.global("result").toString();
}

struct Case
{
    const char *script, *result;
};

void expectResults(std::initializer_list<Case> cases)
{
    for (const Case &entry : cases)
        EXPECT_EQ(resultOf(entry.script).toStdString(), entry.result) << entry.script;
}

} // namespace

TEST(Language, ExpressionsFollowTheRanksOfTheirOperators)
{
    expectResults({
        {"result = 1 + 2 * 3 ^ 2 & \"x\"", "19x"},
        {"result = -2 ^ 2 & \" \" & 2 ^ -1", "-4 0.5"},
        {"result = 7 \\ 2 * 2 & \" \" & 17 Mod 5 * 2", "1 7"},
        {"result = Not 1 = 2 And 3 > 2", "true"},
        {"result = (5 And 3) & \" \" & (5 Or 3) & \" \" & (5 Xor 3) & \" \" & Not 0", "1 7 6 -1"},
        {"result = True + 1 & (\"5\" + 1) & \"5\" + \"1\"", "0651"},
        {"result = 2147483647 + 1", "2147483648"},
        {"result = &HFF & \" \" & &HFFFFFFFF & \" \" & 1.5e3 & \" \" & .5", "255 -1 1500 0.5"},
        {"result = (10 = \"10.0\") & (\"10\" = \"10.0\") & (\"b\" > \"A\") & (Empty = \"\") & (Empty = 0)",
         "TrueFalseTrueTrueTrue"},
        {"result = IsNull(Null = 1) & (\"a\" & Null)", "Truea"},
        {"line = Null\nresult = (IsNull(line) Or line = 1) & (False And line) & IsNull(True And line)", "TrueFalseTrue"},
        {"house = 1\nresult = \"a\"&house&\"b\"&Hex(255)&&HFF&", "a1bFF255"},
        {"result = 5000000001 \\ 2 & \" \" & 5000000001 Mod 1000", "2500000000 1"},
        {"result = \"say \"\"hi\"\"\" ' a comment with \" in it", "say \"hi\""},
        {"result = (#2024-03-01# - #2024-02-28#) & \" \" & (#2024-02-28 23:30# + 1)", "2 2024-02-29 23:30:00"},
    });
}

TEST(Language, StatementsRunAsWritten)
{
    expectResults({
        {"If 1 > 2 Then result = 1 Else result = 2: result = result + 1", "3"},
        {"If False Then\n result = 1\nElseIf 2 = 2 Then ' yes\n result = 2\nElse\n result = 3\nEnd If", "2"},
        {"Select Case \"b\"\n Case \"a\", \"b\": result = 1\n Case Else: result = 2\nEnd Select", "1"},
        {"For i = 10 To 1 Step -3: result = result & i & \" \": Next", "10 7 4 1 "},
        {"For Each x In Array(1, \"a\", Array(2)): result = result & TypeName(x): Next", "IntegerStringVariant()"},
        {"Do\n n = n + 1\n If n = 3 Then Exit Do\nLoop While True\nresult = n", "3"},
        {"Do Until n = 4: n = n + 1: Loop: While n < 9: n = n + 2: Wend: result = n", "10"},
        {"Const limit = 3, name _\n = \"n\"\nresult = name & limit", "n3"},
        {"Const limit = 3\nlimit = 4", "error 501 in line 2"},
        {"Dim a(2)\na(2) = 5\nb = a\nb(2) = 6\nReDim Preserve a(3)\nresult = a(2) & b(2) & UBound(a)", "563"},
        {"ReDim a(1, 2)\na(1, 2) = 7\nReDim Preserve a(1, 4)\nresult = a(1, 2) & UBound(a, 2)", "74"},
        {"Dim a(1)\na(1) = 5\nFor Each x In a\n ReDim Preserve a(UBound(a) + 1)\n result = result & x\nNext\n"
         "result = result & UBound(a) & a(1)",
         "535"},
        {"Dim a(2)\nresult = a(3)", "error 9 in line 2"},
        {"Option Explicit\nDim result\nresult = reslt", "error 500 in line 3"},
    });
}

TEST(Language, CallsTakeTheirArgumentsWithAndWithoutBrackets)
{
    const QString procedures = "Dim result: Sub note(a, b)\n result = result & a & \"-\" & b & \" \"\nEnd Sub\n"
                               "Sub one(a)\n result = result & a & \" \"\nEnd Sub\n";
    for (const auto &[call, expected] :
         std::initializer_list<std::pair<const char *, const char *>>{{"note 1, 2", "1-2 "},
                                                                      {"note (1) + 2, 3", "3-3 "},
                                                                      {"Call note(1, 2)", "1-2 "},
                                                                      {"one(1)", "1 "},
                                                                      {"one -1", "-1 "},
                                                                      {"one (1) * 2", "2 "},
                                                                      {"note (\"a\"), (\"b\")", "a-b "},
                                                                      {"one 1, 2", "error 450 in line 7"},
                                                                      {"oen 1", "error 13 in line 7"}})
        EXPECT_EQ(resultOf(procedures + call).toStdString(), expected) << call;
}

TEST(Language, ProceduresChangeWhatTheyGetUnlessItIsAValue)
{
    expectResults({
        {"Sub grow(x)\n x = x + 1\nEnd Sub\nresult = 1\ngrow result", "2"},
        {"Sub grow(ByVal x)\n x = x + 1\nEnd Sub\nresult = 1\ngrow result", "1"},
        {"Sub grow(x)\n x = x + 1\nEnd Sub\nresult = 1\ngrow (result)\nCall grow(result)", "2"},
        {"Sub change(a)\n a(0) = 9\nEnd Sub\nx = Array(1)\nchange (x)\nresult = x(0)", "1"},
        {"Sub grow(x)\n x = x + 1\nEnd Sub\nDim a(1)\na(1) = 4\ngrow a(1)\nresult = a(1)", "5"},
        {"Function fact(n)\n If n < 2 Then fact = 1 Else fact = n * fact(n - 1)\nEnd Function\nresult = fact(10)", "3628800"},
        {"Function f\n Dim x\n x = 5\n f = x\n Exit Function\n f = 6\nEnd Function\nx = 1\nresult = f & x", "51"},
    });
}

TEST(Language, ErrorsCanBePassedOver)
{
    expectResults({
        {"On Error Resume Next\nx = 1 / 0\nresult = Err.Number & Err.Description", "11Division by zero"},
        {"On Error Resume Next\nIf 1 / 0 Then result = \"inside\"", "inside"},
        {"On Error Resume Next\nErr.Raise 11, \"me\"\nresult = Err.Source & Err.Description", "meDivision by zero"},
        {"On Error Resume Next\nErr.Raise 1000, \"me\", \"mine\"\nresult = Err.Source & Err.Description: Err.Clear\n"
         "result = result & Err",
         "memine0"},
        {"Sub s\n x = 1 / 0\n result = \"never\"\nEnd Sub\nOn Error Resume Next\ns\nresult = result & Err.Number", "11"},
        {"On Error Resume Next\nx = 1 / 0\nOn Error GoTo 0\nx = 1 / 0", "error 11 in line 4"},
    });
}

TEST(Language, SyntaxErrorsNameTheirPlaceAndRunNothing)
{
    expectResults({
        {"result = 1\n\n  x = = 1", "Error on line 3 column 7, Line: x = = 1, Description: Syntax error"},
        {"If x Then\n", "Error on line 2 column 1, Line: , Description: Expected 'end'"},
        {"x = \"abc", "Error on line 1 column 5, Line: x = \"abc, Description: Unterminated string constant"},
        {"Next", "Error on line 1 column 1, Line: Next, Description: Syntax error"},
    });
}

TEST(Language, BuiltInFunctions)
{
    expectResults({
        {"result = Mid(\"abcdef\", 2, 3) & Left(\"abc\", 1) & Right(\"abc\", 5) & Len(\"äö\")", "bcdaabc2"},
        {"result = InStr(\"abcabc\", \"c\") & InStr(4, \"abcabc\", \"C\", vbTextCompare) & InStrRev(\"abcabc\", \"b\") & "
         "InStr(\"a\", \"b\")",
         "3650"},
        {"result = Replace(\"aXbxc\", \"x\", \"-\", 1, -1, 1) & Join(Split(\"a;b;;c\", \";\"), \"|\")", "a-b-ca|b||c"},
        {"result = String(3, \"ab\") & Space(1) & StrReverse(\"abc\") & Trim(\"  a b \") & UCase(\"ß\") & Chr(65) & Asc(\"a\")",
         "aaa cbaa bSSA97"},
        {"result = Join(Filter(Array(\"ab\", \"cd\", \"bc\"), \"b\", False))", "cd"},
        {"result = FormatNumber(1234567.891, 1) & \" \" & Round(2.5) & Round(-1.25, 1) & CInt(\"3.5\") & Int(-1.5) & Fix(-1.5)",
         "1,234,567.9 2-1.24-2-1"},
        {"result = Hex(-1) & Oct(8) & Sgn(-3) & Abs(-2) & Sqr(16)", "FFFFFFFF10-124"},
        {"result = DateAdd(\"m\", 1, \"2024-01-31\") & DateDiff(\"d\", \"2024-01-31\", #3/1/2024#)", "2024-02-2930"},
        {"result = Weekday(\"2024-05-05\") & WeekdayName(1, True) & MonthName(5) & DatePart(\"ww\", \"2024-01-07\")", "1SunMay2"},
        {"result = DateDiff(\"ww\", \"2024-05-04\", \"2024-05-05\") & Year(DateSerial(2024, 13, 1)) & Minute(\"10:42\")",
         "1202542"},
        {"result = DatePart(\"ww\", \"2021-01-01\", vbMonday, vbFirstFourDays) & DatePart(\"ww\", \"2024-12-30\", 2, 2) & "
         "DatePart(\"ww\", \"2021-01-01\", 2, vbFirstFullWeek) & DateDiff(\"ww\", \"2024-05-05\", \"2024-05-06\", vbMonday)",
         "531521"},
        {"result = DateSerial(\"24\", 2, 29) & \" \" & CDate(\"1.2.99\") & \" \" & TimeValue(\"2024-02-29 10:42\")",
         "2024-02-29 1999-02-01 10:42:00"},
        {"result = FormatDateTime(\"2024-02-29 10:42:07\", vbLongDate) & FormatDateTime(\"2024-02-29 10:42:07\", vbShortTime)",
         "Thursday, 29 February 202410:42"},
        {"result = IsNumeric(\"1e3\") & IsDate(\"2024-13-01\") & VarType(Array()) & TypeName(Nothing) & CBool(\"true\")",
         "TrueFalse8204NothingTrue"},
        {"result = Left(\"abc\", -1)", "error 5 in line 1"},
        {"result = CLng(3000000000)", "error 6 in line 1"},
    });
}

TEST(Language, DictionariesKeepTheirOrder)
{
    const QString start = "Set d = CreateObject(\"Scripting.Dictionary\")\n";
    for (const auto &[script, expected] : std::initializer_list<std::pair<const char *, const char *>>{
             {"d.Add \"b\", 1\nd(\"a\") = 2\nd(1) = 3\nd(\"b\") = d(\"b\") + 4\nd.Remove \"a\"\n"
              "For Each key In d: result = result & key & d(key): Next\nresult = result & d.Count & d.Keys()(1) & d.Items()(0)",
              "b513215"},
             {"d.CompareMode = vbTextCompare\nd(\"A\") = 1\nresult = d.Exists(\"a\") & d.Exists(\"b\")", "TrueFalse"},
             {"d.Add 1, 1\nd.Add 1, 2", "error 457 in line 3"}})
        EXPECT_EQ(resultOf(start + script).toStdString(), expected) << script;
}

TEST(Language, RegularExpressionsFindAndReplace)
{
    const QString start = "Set r = New RegExp\nr.Pattern = \"([a-z]+)_(\\d+)\"\nr.IgnoreCase = True\n";
    for (const auto &[script, expected] : std::initializer_list<std::pair<const char *, const char *>>{
             {"result = r.Test(\"Job_12\") & r.Test(\"Job\") & r.Replace(\"a_1 b_2\", \"$2$1\")", "TrueFalse1a b_2"},
             {"r.Global = True\nFor Each m In r.Execute(\"a_1 b_22\")\n result = result & m & m.FirstIndex & "
              "m.SubMatches(1)\nNext",
              "a_101b_22422"},
             {"r.Pattern = \"(\"\nr.Test \"\"", "error 5017 in line 5"}})
        EXPECT_EQ(resultOf(start + script).toStdString(), expected) << script;
}

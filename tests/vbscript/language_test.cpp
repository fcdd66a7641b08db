/*
 * Pins down the language by short scripts and the text each should leave in the variable result.
 * resultOf parses, runs and finishes a script and folds the outcome into one string, and
 * expectResults compares a table of such scripts with their answers. Tests that share declarations
 * put them in front of the script, which shifts the line numbers they expect. Only the test for
 * the numbers of syntax errors goes to the parser directly, because it needs the code of the
 * problem rather than its text.
 */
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
    // finish() ends the objects that are still alive, so what their Class_Terminate appends is
    // already in result when it is read below. An error there is reported like one from run().
    if (!interpreter.run() || !interpreter.finish())
        return QString("error %1 in line %2").arg(interpreter.problem().code).arg(interpreter.problem().line);
    // A Boolean left in result is turned into text by Qt and reads "true", while one joined with &
    // inside the script reads "True". The expected texts differ in this way on purpose.
    return interpreter.global("result").toString();
}

struct Case
{
    const char *script;
    const char *result;
};

// EXPECT lets the remaining scripts run after a failure, and the script is printed with it.
void expectResults(std::initializer_list<Case> cases)
{
    for (const Case &entry : cases)
        EXPECT_EQ(resultOf(entry.script), entry.result) << entry.script;
}

} // namespace

TEST(Language, ExpressionsFollowTheRanksOfTheirOperators)
{
    // True counts as -1, so True + 1 is 0; "5" + 1 adds to 6, but "5" + "1" joins to "51", which
    // together gives 0651. A number compared with a text compares as numbers, two texts compare as
    // texts, and Empty equals both "" and 0. Null spreads through comparisons, but False And Null
    // is False and True Or Null is True, because the other side no longer matters.
    expectResults({
        {"result = 1 + 2 * 3 ^ 2 & \"x\"", "19x"},
        {"result = -3 ^ 2 & \" \" & 2 ^ -1 & \" \" & 2 ^ -1 ^ 2", "9 0.5 0.25"},
        {"result = (&h01or&h02) & (1e-94938484 = 0) & (\"a\"&house)", "3Truea"},
        {"Dim n: Sub grow(by): n = n + by: End Sub: Me.n = 1: Me.grow 2: result = Me.n & (Me Is Me)", "3True"},
        {"result = 7 \\ 2 * 2 & \" \" & 17 Mod 5 * 2", "1 7"},
        {"result = Not 1 = 2 And 3 > 2", "true"},
        {"result = (5 And 3) & \" \" & (5 Or 3) & \" \" & (5 Xor 3) & \" \" & Not 0", "1 7 6 -1"},
        {"result = True + 1 & (\"5\" + 1) & \"5\" + \"1\"", "0651"},
        {"result = 2147483647 + 1", "2147483648"},
        {"result = &HFF & \" \" & &HFFFFFFFF & \" \" & 1.5e3 & \" \" & .5", "255 -1 1500 0.5"},
        {"result = (10 = \"10.0\") & (\"10\" = \"10.0\") & (\"b\" > \"A\") & (Empty = \"\") & (Empty = 0)",
         "TrueFalseTrueTrueTrue"},
        {"result = (\"true\" = True) & (\"false\" = True)", "TrueFalse"},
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
    // In a one-line If the statements behind a colon belong to the branch, so 2 + 1 gives 3.
    // Assigning an array copies it: a(2) stays 5 while b(2) becomes 6. ReDim Preserve keeps the
    // values while the last dimension grows. For Each walks the array as it was at the start: two
    // rounds although each adds an element, giving "5", then the bound 3, then a(1) = 5.
    expectResults({
        {"If 1 > 2 Then result = 1 Else result = 2: result = result + 1", "3"},
        {"If False Then\n result = 1\nElseIf 2 = 2 Then ' yes\n result = 2\nElse\n result = 3\nEnd If", "2"},
        {"Select Case \"b\"\n Case \"a\", \"b\": result = 1\n Case Else: result = 2\nEnd Select", "1"},
        {"For i = 10 To 1 Step -3: result = result & i & \" \": Next", "10 7 4 1 "},
        {"For Each x In Array(1, \"a\", Array(2)): result = result & TypeName(x): Next", "IntegerStringVariant()"},
        {"Do\n n = n + 1\n If n = 3 Then Exit Do\nLoop While True\nresult = n", "3"},
        {"Do Until n = 4: n = n + 1: Loop: While n < 9: n = n + 2: Wend: result = n", "10"},
        {"Const limit = 3, name _\n = \"n\", both = name & limit\nresult = both", "n3"},
        {"Const limit = 3\nlimit = 4", "error 501 in line 2"},
        {"ReDim a(2)\na(2) = 5\nb = a\nb(2) = 6\nReDim Preserve a(3)\nresult = a(2) & b(2) & UBound(a)", "563"},
        {"ReDim a(1, 2)\na(1, 2) = 7\nReDim Preserve a(1, 4)\nresult = a(1, 2) & UBound(a, 2)", "74"},
        {"ReDim a(1)\na(1) = 5\nFor Each x In a\n ReDim Preserve a(UBound(a) + 1)\n result = result & x\nNext\n"
         "result = result & UBound(a) & a(1)",
         "535"},
        {"Dim a(2)\nresult = a(3)", "error 9 in line 2"},
        {"Option Explicit\nDim result\nresult = reslt", "error 500 in line 3"},
        {"Option Explicit\nDim result\nresult = Lenght(\"a\")", "error 500 in line 3"},
    });
}

TEST(Language, CallsTakeTheirArgumentsWithAndWithoutBrackets)
{
    const QString procedures = "Dim result: Sub note(a, b)\n result = result & a & \"-\" & b & \" \"\nEnd Sub\n"
                               "Sub one(a)\n result = result & a & \" \"\nEnd Sub\n";
    // Without Call, a bracket after the name may just open the first argument: note (1) + 2, 3
    // passes 3 and 3, and one (1) * 2 passes 2. one -1 is a call with -1, not a subtraction. A
    // wrong number of arguments gives 450, an unknown procedure 13.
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
        EXPECT_EQ(resultOf(procedures + call), expected) << call;
}

TEST(Language, ProceduresChangeWhatTheyGetUnlessItIsAValue)
{
    // Arguments go by reference unless ByVal says otherwise or the argument is an expression. The
    // brackets in grow (result) make it one, so that call changes nothing, while Call grow(result)
    // passes the variable itself and gives 2. An array in brackets is copied as a whole, and a
    // single element such as a(1) can be changed in place. In the last script the local x is 5 and
    // the global one stays 1, hence 51.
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
    // Execution goes on with the statement after the failing one, and after a failed If condition
    // that is the first one inside. A procedure without its own On Error is left at once, so
    // "never" isn't added and the caller goes on behind the call. Err.Raise without a description
    // takes the standard text of the number, and Err alone stands for Err.Number.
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

// The next statement after a head that fails is the first one of its body.
TEST(Language, ErrorsInHeadsLeadIntoTheBody)
{
    const QString start = "Sub note(x): result = result & x & Err.Number & \" \": End Sub\nDim result, n\nOn Error Resume Next\n";
    // After a failed For head i is still empty and the body runs once, which gives "True11 "; Next
    // then raises 92, reported in the line of the head, and the loop is over. A failing condition
    // at the top of Do or While lets the body run each round, until n is 3 here. One at the bottom
    // leaves the loop after the first round. A failing ElseIf or Case enters its own branch, and a
    // failing Select Case enters the first Case.
    for (const auto &[script, expected] : std::initializer_list<Case>{
             {"For i = 1 To 1 / 0: note IsEmpty(i): Next: note \"\"", "True11 92 "},
             {"For Each x In 5: note x: Next: note \"\"", "451 92 "},
             {"For i = 1 To 1 / 0: Exit For: Next: note \"\"", "11 "},
             {"For i = 1 To 1 / 0\n On Error GoTo 0\nNext", "error 92 in line 4"},
             {"Do Until 1 / 0: n = n + 1: If n = 3 Then Exit Do\nLoop: note n", "311 "},
             {"While 1 / 0: n = n + 1: If n = 3 Then On Error GoTo 0\nWend", "error 11 in line 4"},
             {"Do: n = n + 1: Loop While 1 / 0: note n", "111 "},
             {"If n = 1 Then\nElseIf 1 / 0 Then\n note \"elseif\"\nElse\n note \"else\"\nEnd If", "elseif11 "},
             {"Select Case 1 / 0\n Case 1: note 1\n Case Else: note 2\nEnd Select", "111 "},
             {"Select Case 1\n Case 2, 1 / 0: note 2\n Case 1: note 1\nEnd Select", "211 "},
             {"With 1 / 0: note \"with\": x = .y: note \"\": End With", "with11 424 "}})
        EXPECT_EQ(resultOf(start + script), expected) << script;
    // Without On Error Resume Next the same heads stop the script, and the line is that of the
    // failing part, not that of the If, Do or Select it belongs to.
    expectResults({{"If False Then\nElseIf 1 / 0 Then\nEnd If", "error 11 in line 2"},
                   {"Do\nLoop Until 1 / 0", "error 11 in line 2"},
                   {"Select Case 1\nCase 1 / 0\nEnd Select", "error 11 in line 2"}});
}

// The documented numbers that are missing here belong to files, pictures, libraries and named arguments, which scripts don't
// have.
TEST(Language, RunTimeErrorsHaveTheirNumbers)
{
    // Sets up what the scripts below need: an array of fixed size, one without bounds, a
    // dictionary, a regular expression, a procedure that calls itself forever, and one that tries
    // a pattern.
    const QString start = "Dim fixed(1), open(): Set d = CreateObject(\"Scripting.Dictionary\"): Set r = New RegExp\n"
                          "Sub again: again: End Sub: Sub search(form): r.Pattern = form: r.Test \"\": End Sub\n";
    // Only the number is compared. The blank behind it matters, as otherwise 5017 would pass for
    // 5. 1 Mod 0.4 divides by zero because Mod rounds its operands first. x.y on an empty variable
    // gives 424, but reading Nothing as a value gives 91. A plain x = r wants a default value,
    // which a regular expression doesn't have, hence 438.
    for (const auto &[script, number] :
         std::initializer_list<std::pair<const char *, int>>{{"x = Chr(256)", 5},
                                                             {"x = CInt(32768)", 6},
                                                             {"x = String(2000000000, \"a\")", 7},
                                                             {"open(0) = 1", 9},
                                                             {"ReDim fixed(2)", 10},
                                                             {"x = 1 Mod 0.4", 11},
                                                             {"x = \"a\" * 1", 13},
                                                             {"again", 28},
                                                             {"x = Nothing", 91},
                                                             {"x = CLng(Null)", 94},
                                                             {"x = Null + Array(1)", 13},
                                                             {"Me.nobody = 1", 438},
                                                             {"x.y = 1", 424},
                                                             {"Set x = CreateObject(\"Nobody\")", 429},
                                                             {"Set x = GetObject(\"file\")", 432},
                                                             {"x = r", 438},
                                                             {"x = Left(\"a\")", 450},
                                                             {"For Each x In r: Next", 451},
                                                             {"d.Add 1, 1: d.Add 1, 1", 457},
                                                             {"again = 1", 501},
                                                             {"x = .y", 505},
                                                             {"Set x = New Nobody", 506},
                                                             {"search \"a)\"", 5017},
                                                             {"search \"*a\"", 5018},
                                                             {"search \"[a\"", 5019},
                                                             {"search \"(a\"", 5020},
                                                             {"search \"[b-a]\"", 5021},
                                                             {"d.Remove 1", 32811}})
        EXPECT_TRUE(resultOf(start + script).startsWith(QString("error %1 ").arg(number))) << script;
}

TEST(Language, SyntaxErrorsNameTheirPlaceAndRunNothing)
{
    // The text is parsed as a whole before anything runs, so the valid first line leaves no
    // result. Columns count from 1 and include the indentation, which the quoted line omits: the
    // second = of "  x = = 1" is its seventh character. An open string is reported at its opening
    // quote. At the end of the text there is no line to quote, so that part is missing.
    expectResults({
        {"result = 1\n\n  x = = 1", "Error on line 3 column 7, Line: x = = 1, Description: Syntax error"},
        {"If x Then\n", "Error on line 2 column 1, Description: Expected 'End'"},
        {"x = \"abc", "Error on line 1 column 5, Line: x = \"abc, Description: Unterminated string constant"},
        {"Next", "Error on line 1 column 1, Line: Next, Description: Unexpected 'Next'"},
    });
}

TEST(Language, SyntaxErrorsHaveTheirNumbers)
{
    // 500,000 characters, more than the parser accepts. It needs a name of its own because the
    // table keeps only a pointer to its bytes.
    const QByteArray endless = QByteArray("x:").repeated(250'000);
    // An underscore continues a line only as its last character, so a comment behind it makes it
    // an invalid character. Dim x, X declares one name twice, as case doesn't count. f(1, 2) needs
    // Call, although one argument in brackets is fine. Property Let takes one parameter more than
    // Property Get, for the value, so p(i) and p(v) don't fit together.
    for (const auto &[script, number] : std::initializer_list<std::pair<const char *, int>>{
             {endless, 1001},
             {"On Error Goto 5", 1002},
             {"ReDim a", 1005},
             {"x = (1", 1006},
             {"x = [a", 1007},
             {"Dim 5", 1010},
             {"For i 1 To 2: Next", 1011},
             {"If x Then\nEnd With", 1012},
             {"For i = 1: Next", 1013},
             {"Class c: x = 1", 1014},
             {"Function f: End Sub", 1015},
             {"Sub s: End Function", 1016},
             {"If x", 1017},
             {"While x: Loop", 1018},
             {"Do: Wend", 1019},
             {"For i = 1 To 2: Loop", 1020},
             {"Select x", 1021},
             {"Select Case x: End If", 1022},
             {"x = 1 +", 1023},
             {"x = 1: Option Explicit", 1024},
             {"x = 1 2", 1025},
             {"Dim a(n)", 1026},
             {"Do x: Loop", 1028},
             {"With x: End If", 1029},
             {"x = 1e999", 1031},
             {"x = 5 ? 3", 1032},
             {"x = 5 + _ ' a comment ends the line\n3", 1032},
             {"x = \"a", 1033},
             {"Loop", 1038},
             {"Exit Sub", 1039},
             {"For a(1) = 1 To 2: Next", 1040},
             {"Dim x, X", 1041},
             {"If x Then y = 1 ElseIf z Then y = 2", 1042},
             {"f(1, 2)", 1044},
             {"Const c = Chr(10)", 1045},
             {"For Each a b", 1046},
             {"Class c: End Sub", 1047},
             {"Property Get p: End Property", 1048},
             {"Class c: Public Property p: End Property: End Class", 1049},
             {"Class c: Property Get p: End Sub: End Class", 1050},
             {"Class c: Property Get p(i): End Property: Property Let p(v): End Property: End Class", 1051},
             {"Class c: Public Default Sub a: End Sub: Public Default Sub b: End Sub: End Class", 1052},
             {"Class c: Sub Class_Initialize(x): End Sub: End Class", 1053},
             {"Class c: Property Let p: End Property: End Class", 1054},
             {"Next", 1055},
             {"Class c: Public Default x: End Class", 1056},
             {"Class c: Default Property Get p: End Property: End Class", 1057},
             {"Class c: Public Default Property Let p(v): End Property: End Class", 1058}}) {
        // A new Problem for each script, so that no code is left over from the previous one.
        Problem problem;
        EXPECT_FALSE(Program::parse(script, problem)) << script;
        EXPECT_EQ(problem.code, number) << script;
    }
}

// Only dialogs, pictures and the choice of a locale are left out.
TEST(Language, HasAllFunctions)
{
    // Calls each name without arguments. A function that exists works or fails with a number of
    // its own, while 13 means that the name is unknown, so result lists the functions that are
    // left out. Err.Clear must come before each call, as an old 13 would otherwise count against
    // the next name too.
    expectResults({{R"-(On Error Resume Next
For Each name In Split("Abs Array Asc AscB AscW Atn CBool CByte CCur CDate CDbl Chr ChrB ChrW CInt CLng Cos CreateObject CSng CStr " & _
    "Date DateAdd DateDiff DatePart DateSerial DateValue Day Escape Eval Exp Filter Fix FormatCurrency FormatDateTime " & _
    "FormatNumber FormatPercent GetLocale GetObject GetRef Hex Hour InputBox InStr InStrB InStrRev Int IsArray IsDate IsEmpty " & _
    "IsNull IsNumeric IsObject Join LBound LCase Left LeftB Len LenB LoadPicture Log LTrim Mid MidB Minute Month MonthName " & _
    "MsgBox Now Oct Replace RGB Right RightB Rnd Round RTrim ScriptEngine ScriptEngineBuildVersion ScriptEngineMajorVersion " & _
    "ScriptEngineMinorVersion Second SetLocale Sgn Sin Space Split Sqr StrComp String StrReverse Tan Time Timer TimeSerial " & _
    "TimeValue Trim TypeName UBound UCase Unescape VarType Weekday WeekdayName Year")
Err.Clear: x = Eval(name & "()")
If Err.Number = 13 Then result = result & name & " "
Next)-",
                    "InputBox LoadPicture MsgBox SetLocale "}});
}

// A month added to 31 January stops at 29 February, and from 31 January to 1 March are 30 days. A
// difference in weeks counts the starts of weeks that are crossed, so Saturday to Sunday is 1. By
// the rule of four days 1 January 2021 lies in week 53 and 30 December 2024 in week 1 of the next
// year; by the first full week, 1 January 2021 lies in week 52. Month 13 runs over into the next
// year.
TEST(Language, BuiltInFunctions)
{
    // Round and CInt take halves to the even neighbour: 2.5 becomes 2, -1.25 becomes -1.2 and 3.5
    // becomes 4. Int goes down to -2 where Fix cuts off to -1. Hex(-1) has four digits because the
    // number is a 16-bit Integer. String repeats only the first character of its text. Right with
    // a length beyond the text returns all of it, but a negative length for Left is error 5.
    expectResults({
        {"result = Mid(\"abcdef\", 2, 3) & Left(\"abc\", 1) & Right(\"abc\", 5) & Len(\"äö\")", "bcdaabc2"},
        {"result = InStr(\"abcabc\", \"c\") & InStr(4, \"abcabc\", \"C\", vbTextCompare) & InStrRev(\"abcabc\", \"b\") & "
         "InStr(\"a\", \"b\")",
         "3650"},
        {"result = Replace(\"aXbxc\", \"x\", \"-\", 1, -1, 1) & Join(Split(\"a;b;;c\", \";\"), \"|\")", "a-b-ca|b||c"},
        {"result = String(3, \"ab\") & Space(1) & StrReverse(\"abc\") & Trim(\"  a b \") & UCase(\"ß\") & Chr(65) & Asc(\"a\")",
         "aaa cbaa bßA97"},
        {"result = Join(Filter(Array(\"ab\", \"cd\", \"bc\"), \"b\", False))", "cd"},
        {"result = FormatNumber(1234567.891, 1) & \" \" & Round(2.5) & Round(-1.25, 1) & CInt(\"3.5\") & Int(-1.5) & Fix(-1.5)",
         "1,234,567.9 2-1.24-2-1"},
        {"result = Hex(-1) & Oct(8) & Sgn(-3) & Abs(-2) & Sqr(16)", "FFFF10-124"},
        {"result = DateAdd(\"m\", 1, \"2024-01-31\") & DateDiff(\"d\", \"2024-01-31\", #3/1/2024#)", "2024-02-2930"},
        {"result = Weekday(\"2024-05-05\") & WeekdayName(1, True) & MonthName(5) & DatePart(\"ww\", \"2024-01-07\")", "1SunMay2"},
        {"result = DateDiff(\"ww\", \"2024-05-04\", \"2024-05-05\") & Year(DateSerial(2024, 13, 1)) & Minute(\"10:42\")",
         "1202542"},
        {"result = DatePart(\"ww\", \"2021-01-01\", vbMonday, vbFirstFourDays) & DatePart(\"ww\", \"2024-12-30\", 2, 2) & "
         "DatePart(\"ww\", \"2021-01-01\", 2, vbFirstFullWeek) & DateDiff(\"ww\", \"2024-05-05\", \"2024-05-06\", vbMonday)",
         "531521"},
        {"result = DateSerial(\"24\", 2, 29) & \" \" & CDate(\"1.2.99\") & \" \" & CDate(\"31/01/2024\") & \" \" & "
         "TimeValue(\"2024-02-29 10:42\")",
         "2024-02-29 1999-02-01 2024-01-31 10:42:00"},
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
    // Assigning to a missing key adds it at the end. In the first script b becomes 1 + 4 = 5 and a
    // is removed, so the loop gives "b5" and "13"; the count 2, the second key 1 and the first
    // item 5 follow. CompareMode is set while the dictionary is empty. An object can be a key as
    // well, even the dictionary itself, and renaming a key keeps its item.
    for (const auto &[script, expected] : std::initializer_list<std::pair<const char *, const char *>>{
             {"d.Add \"b\", 1\nd(\"a\") = 2\nd(1) = 3\nd(\"b\") = d(\"b\") + 4\nd.Remove \"a\"\n"
              "For Each key In d: result = result & key & d(key): Next\nresult = result & d.Count & d.Keys()(1) & d.Items()(0)",
              "b513215"},
             {"d.CompareMode = vbTextCompare\nd(\"A\") = 1\nresult = d.Exists(\"a\") & d.Exists(\"b\")", "TrueFalse"},
             {R"(d(d) = 1: d("a") = 2: d.Key("a") = "b": d.Remove d: result = TypeName(d) & d("b") & d.Count)", "Dictionary21"},
             {"d.Add 1, 1\nd.Add 1, 2", "error 457 in line 3"}})
        EXPECT_EQ(resultOf(start + script), expected) << script;
}

TEST(Language, RegularExpressionsFindAndReplace)
{
    const QString start = "Set r = New RegExp\nr.Pattern = \"([a-z]+)_(\\d+)\"\nr.IgnoreCase = True\n";
    for (const auto &[script, expected] : std::initializer_list<std::pair<const char *, const char *>>{
             {"result = r.Test(\"Job_12\") & r.Test(\"Job\") & r.Replace(\"a_1 b_2\", \"$2$1\")", "TrueFalse1a b_2"},
             {"r.Global = True\nFor Each m In r.Execute(\"a_1 b_22\")\n result = result & m & m.FirstIndex & "
              "m.SubMatches(1)\nNext",
              "a_101b_22422"},
             {R"(result = r.Replace("<a_1>", "$`$'$3$$$&"))", "<<>$3$a_1>"},
             {R"(r.Global = True: r.Pattern = "^\s*|\s*$": result = "[" & r.Replace("  a b ", "") & r.Replace("", "") & "]")",
              "[a b]"},
             {"half = Left(\"😀\", 1): result = r.Replace(half & \"b_1\", \"$2\") = half & 1\n"
              "r.Pattern = half: result = result & r.Test(\"b\")",
              "TrueFalse"},
             {"r.Pattern = \"(\"\nr.Test \"\"", "error 5020 in line 5"}})
        EXPECT_EQ(resultOf(start + script), expected) << script;
}

TEST(Language, NumbersKeepTheirTypes)
{
    // The result takes the type of its operands until it no longer fits: 200 * 200 = 40000 exceeds
    // an Integer and becomes a Long, while / gives a Double even for 4 / 2. &hFFFF is the Integer
    // -1, with & behind it the Long 65535. RGB limits 300 to 255: 1 + 2 * 256 + 255 * 65536 =
    // 16712193. Rnd with a negative number restarts the sequence and Rnd(0) repeats the last
    // value. Formatted numbers can be read back, brackets counting as a minus.
    expectResults({
        {R"(result = TypeName(CLng(1)) & TypeName(4 / 2) & TypeName(CByte(1) + CByte(1)) & TypeName(200 * 200))",
         "LongDoubleByteLong"},
        {R"(result = TypeName(CCur(1) + 0.5) & CCur(1.23456) & " " & CSng(0.1) & " " & CByte(True))", "Currency1.2346 0.1 255"},
        {R"(result = &hFFFF & " " & &hFFFF& & " " & Hex(CLng(-1)) & " " & RGB(1, 2, 300))", "-1 65535 FFFFFFFF 16712193"},
        {R"(result = Empty + "a" & (1 => 1) & (1 =< 0) & (1 >< 2))", "aTrueFalseTrue"},
        {R"(result = FormatCurrency(-1234.5) & FormatPercent(0.125, 0) & FormatNumber(-0.5, , False))", "($1,234.50)13%-.50"},
        {R"(result = Rnd(-1) = Rnd(-1) And Rnd(0) = Rnd(0) And Rnd <> Rnd)", "true"},
        {R"(result = CDbl(FormatNumber(-1234567.5)) & CCur(FormatCurrency(-1234.5)) & IsNumeric("12,5"))",
         "-1234567.5-1234.5False"},
        {R"(result = TypeName(Null Or "5") & (Null And Empty) & (True Or Null) & VarType(5 And Null))", "Long0True1"},
        {R"(result = CInt(40000))", "error 6 in line 1"},
    });
}

// Texts have two bytes a character: the third byte of "ab" is that of b, 98, and a single byte
// from ChrB has length 1. InStrRev needs the whole match to end at or before its start: bc in abcd
// ends at 3, so 3 finds it at 2, but 2 finds nothing, and neither does a start beyond the text.
TEST(Language, TextsAndNull)
{
    // A text that is extended must not change its copies, whether these are in a variable, an
    // array or a dictionary: t stays "a" while s grows to "a1ab". In s & f the left side is read
    // before f changes s, so the result is "ab", not "xb". A pattern that backtracks without bound
    // ends with error 7.
    expectResults({
        {R"(For Each f In Array(Len(Null), Trim(Null), Left(Null, 1), UCase(Null), InStr(Null, "a"), Abs(Null), Hex(Null), Year(Null))
result = result & VarType(f)
Next)",
         "11111111"},
        {R"(result = InStrRev("abcd", "bc", 5) & InStrRev("abcd", "bc", 3) & InStrRev("abcd", "bc", 2))", "020"},
        {R"(result = LenB("ab") & AscB(MidB("ab", 3, 1)) & InStrB("ab", "b") & LenB(ChrB(1)) & (ChrB(65) & ChrB(0)))", "49831A"},
        {R"(result = Escape("a ü€") & Unescape("%41%u20AC%") & Chr(128) & Asc("€"))", "a%20%FC%u20ACA€%€128"},
        {R"(s = "a": t = s: s = s & 1 & Null & s: s = s + "b": result = s & t)", "a1aba"},
        {R"(Dim a(1): Set d = CreateObject("Scripting.Dictionary"): s = "a": a(1) = s: d(1) = s
a(1) = a(1) & "b": d(1) = d(1) & "c": result = s & a(1) & d(1))",
         "aabac"},
        {R"(Function f: s = "x": f = "b": End Function: s = "a": s = s & f: result = s)", "ab"},
        {R"(Set r = New RegExp: r.Pattern = "^(a|aa)+$": result = r.Test(String(99, "a") & "b"))", "error 7 in line 1"},
        {R"(result = CStr(Null))", "error 94 in line 1"},
    });
}

TEST(Language, DeclarationsAndArrays)
{
    // For Each over two dimensions moves the first index fastest. Dim and Const hold before their
    // line is reached, so limit is already -3 at the start, and Erase empties a fixed array
    // without changing its bounds. Inside f, f(n - 1) calls the function while a bare f on the
    // left sets its result: f(2) ends as Array(0). Exit Do leaves the Do loop even from within a
    // While, so "inner" is never set. Preserve can't change any dimension but the last.
    expectResults({
        {R"(Dim a(1, 1): a(0, 0) = 1: a(1, 0) = 2: a(0, 1) = 3: For Each x In a: result = result & x: Next)", "123"},
        {R"(a(1) = limit: Erase a: result = UBound(a) & IsEmpty(a(1)) & limit: Dim a(1): Const limit = -3)", "1True-3"},
        {R"(Function count(a()): count = UBound(a): End Function: [my end] = count(Array(1, 2)): step = 2: Stop
result = [My End] & step)",
         "12"},
        {R"(Function f(n): f = Array(n): If n Then f = f(n - 1): End If
End Function: result = f(2)(0))",
         "0"},
        {R"(Do: While True: Exit Do: Wend: result = "inner": Loop: result = result & "out")", "out"},
        {R"(Option Explicit: Dim result: ReDim a(1): result = UBound(a))", "1"},
        {R"(Dim a(1): ReDim a(2))", "error 10 in line 1"},
        {R"(ReDim a(1, 1): ReDim Preserve a(2, 1))", "error 9 in line 1"},
        {R"(For Each x In 5: Next)", "error 451 in line 1"},
    });
}

TEST(Language, CodeCanBeMadeAtRunTime)
{
    expectResults({
        {R"(x = 2: result = Eval("x = 2") & Eval("x * 3"))", "True6"},
        {R"(Sub s: Dim x: Execute "x = 1": ExecuteGlobal "Dim x: x = 2: Function g: g = x: End Function": result = x & g: End Sub
Dim result: s)",
         "12"},
        {R"(Sub grow(x): x = x + 1: End Sub: Set f = GetRef("Grow"): result = 1: f result)", "2"},
        {R"(On Error Resume Next
For Each code In Array("If x", "Dim a, a", "Exit For", "x = (1", "Set x = New Nobody", "Property Get p", _
    "Do 1: Loop", String(256, "n") & " = 1", "For a(1) = 1 To 2: Next", _
    "Class c: Property Get p(i): End Property: Property Let p(v): End Property: End Class")
Execute code: result = result & Err.Number & " "
Next)",
         "1017 1041 1039 1006 506 1048 1028 1030 1040 1051 "},
        {R"(x = 1
Execute vbLf & vbLf & "x = 1 / 0")",
         "error 11 in line 2"},
    });
}

TEST(Language, Classes)
{
    const QString classes = R"(Dim result
Class Order
    Private m_name, m_next
    Public Sizes(1), Partner
    Private Sub Class_Initialize: m_name = "new": End Sub
    Private Sub Class_Terminate: result = result & "~" & Name: End Sub
    Public Default Property Get Name: Name = m_name: End Property
    Property Let Name(value): m_name = Shouted(value): End Property
    Property Set Following(value): Set m_next = value: End Property
    Property Get Following: Set Following = m_next: End Property
    Function Named(value): Name = value: Set Named = Me: End Function
    Private Function Shouted(text): Shouted = UCase(text): End Function
End Class
Set o = New Order
)";
    // An object ends with its last reference: the one of With at End With, locals in the order of
    // their declaration when the procedure returns. In the second script o ends first and then the
    // object it held, giving "~new~B" before the dot. An object that refers to itself survives Set
    // o = Nothing and ends only in finish(), after "cycle". VarType looks at the default property,
    // so o gives 8 for its text and a RegExp gives 9. Private members are error 438 from outside.
    for (const auto &[script, expected] : std::initializer_list<Case>{
             {R"(result = TypeName(o) & o: o.Name = "a": o.Sizes(1) = 4: result = result & o.Sizes(1))", "Ordernew4~A"},
             {R"(Set o.Following = (New Order).Named("b"): result = o.Following.Name: Set o = Nothing: result = result & ".")",
              "B~new~B."},
             {R"(With New Order: .Name = "w": End With: result = result & ".")", "~W.~new"},
             {R"(Set o.Partner = o: Set o = Nothing: result = "cycle")", "cycle~new"},
             {R"(Sub s: Set a = (New Order).Named("1"): Set b = (New Order).Named("2"): Set c = New Order: End Sub: s)",
              "~1~2~new~new"},
             {R"(result = VarType(o) & VarType(New RegExp))", "89~new"},
             {R"(o.Shouted "a")", "error 438 in line 15"},
             {"result = o.m_name", "error 438 in line 15"},
             {"Set o = Nothing: result = o.Name", "error 91 in line 15"}})
        EXPECT_EQ(resultOf(classes + script), expected) << script;
}

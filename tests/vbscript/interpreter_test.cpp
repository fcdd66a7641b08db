/*
 * Runs small scripts through the C++ interface of the interpreter: a text is parsed into a
 * Program, an Interpreter gets that program and whatever globals, classes or object factory it
 * needs, and after run() the test reads globals, calls functions or looks at the problem. Two
 * dispatch objects play the outside world; one records its calls in a static text, the other
 * releases a semaphore once the script touches it. The later tests drive scripts into limits,
 * where running out of stack or memory, or an interruption from another thread, has to end in an
 * error code.
 */
#include "support/time_zone.h"
#include "vbscript/interpreter.h"
#include "vbscript/vbscript_helper.h"

#include <gtest/gtest.h>

#include <semaphore>
#include <thread>

using namespace vbs;
using platform::DispatchPtr;

namespace {

// An outside application with documents: enough for the job templates of the configurators.
class OutsideApplication : public platform::Dispatch
{
public:
    QVariant invoke(const QString &member, Access access, const QVariantList &arguments) override
    {
        // An entry is the member as received, "=" for an assignment, the number of arguments and a
        // blank. The assigned value counts as an argument.
        calls += member + (access == Set ? "=" : "") + QString::number(arguments.size()) + ' ';
        const QString name = member.toLower();
        if (name == "documents" || name == "add")
            return QVariant::fromValue(DispatchPtr(new OutsideApplication));
        if (name == "length")
            return 2;
        // An empty name is the default member. Without arguments value(0) is an invalid QVariant
        // whose toInt() is 0, so plain app reads as "item 0".
        if (name == "at" || name.isEmpty())
            return QString("item %1").arg(arguments.value(0).toInt());
        if (name == "menuitemisenabled")
            return arguments[0] == "Known";
        if (name == "dojavascript")
            return "ran " + arguments[0].toString();
        // The script sees the code as Err.Number and the last text as Err.Description.
        if (name == "fail")
            throw platform::AutomationError{5000, "application", "cannot"};
        return {};
    }
    // Static because Documents, Add and the object factory create further instances that the test
    // holds no pointer to. Entries pile up across tests, so clear it before the calls that are to
    // be checked.
    static inline QString calls;
};

// Tells another thread that the script runs.
class Signal : public platform::Dispatch
{
public:
    QVariant invoke(const QString &, Access, const QVariantList &) override
    {
        given.release();
        return {};
    }
    // Starts at zero, so acquire() blocks until the script has called a member.
    std::binary_semaphore given{0};
};

// Uses EXPECT because ASSERT needs a function that returns void. After a parse error the caller
// therefore still gets a null pointer.
std::shared_ptr<const Program> parsed(const QString &text)
{
    Problem problem;
    auto program = Program::parse(text, problem);
    EXPECT_TRUE(program) << problem.text();
    return program;
}

} // namespace

TEST(Interpreter, DrivesOutsideApplications)
{
    const QString newDocument =
        "Function Execute(scriptText)\nDim objApp\nSet objApp = CreateObject(\"Test.Application\")\n"
        "Set doc = objApp.Documents.Add\ndoc.Close()\nExecute = objApp.DoJavaScript(scriptText)\nEnd Function";
    const QString menu =
        "Function Execute(scriptText)\nDim objApp\nSet objApp = CreateObject(\"Test.Application\")\nres = False\n"
        "res = objApp.MenuItemIsEnabled(scriptText)\nobjApp.Exit\nSet objApp = Nothing\nIf res = True Then\n"
        "\tExecute = \"1\"\nElse\n\tExecute = \"0\"\nEnd If\nEnd Function";
    const QString unknown = "Function Execute(x)\nSet a = CreateObject(\"Nobody\")\nEnd Function";
    // The last script asks for an object the factory doesn't know and gets a null pointer. Its
    // function yields nothing usable, which value_or turns into the empty QVariant of the table.
    for (const auto &[script, argument, answer] : std::initializer_list<std::tuple<QString, QString, QVariant>>{
             {newDocument, "alert(1)", "ran alert(1)"}, {menu, "Known", "1"}, {menu, "Unknown", "0"}, {unknown, "", {}}}) {
        Interpreter interpreter(parsed(script));
        interpreter.setObjectFactory([](const QString &name, const QVariantList &) {
            return name == "Test.Application" ? std::make_shared<OutsideApplication>() : DispatchPtr();
        });
        // Running the program only declares Execute here; its body runs with the call below, which
        // finds it under a lower-case name.
        ASSERT_TRUE(interpreter.run());
        EXPECT_EQ(interpreter.call("execute", {argument}).value_or(QVariant()), answer);
    }
}

TEST(VBScriptHelper, AnswersWithTheTextOfTheNamedFunction)
{
    const QString signature = "Execute(const QVariant&)";
    // The answer is text even for a number: 4 * 2 gives "8". A run-time error and a syntax error
    // both give an empty text.
    EXPECT_EQ(ZECore::VBScriptHelper::runVBScript("Function Execute(x)\nExecute = x * 2\nEnd Function", signature, {4}), "8");
    EXPECT_EQ(ZECore::VBScriptHelper::runVBScript("Function Execute(x)\nExecute = 1 / 0\nEnd Function", signature, {4}), "");
    EXPECT_EQ(ZECore::VBScriptHelper::runVBScript("Function Execute(", signature, {4}), "");
}

TEST(Interpreter, ReachesMembersDefaultsAndErrorsOfObjects)
{
    Interpreter interpreter(parsed("Sub note(x, y)\n r = r & x & y\nEnd Sub\nDim r\n"
                                   "With app\n .Name = 5\n .Item(1) = 6\n note .at(3), app(4) & app\nEnd With\n"
                                   "For Each x In app: r = r & x: Next\napp(1) = 2\n"
                                   "On Error Resume Next\napp.Fail\nr = r & Err.Number & Err.Description"));
    interpreter.setGlobal("app", QVariant::fromValue(DispatchPtr(new OutsideApplication)));
    OutsideApplication::calls.clear();
    ASSERT_TRUE(interpreter.run());
    // note adds "item 3" and then "item 4" & "item 0", For Each adds "item 0" and "item 1" because
    // length is 2, and the failing call adds 5000 and "cannot".
    EXPECT_EQ(interpreter.global("R"), "item 3item 4item 0item 0item 15000cannot");
    // .Name = 5 passes one argument, .Item(1) = 6 passes the index and the value.
    EXPECT_TRUE(OutsideApplication::calls.startsWith("name=1 item=2 "));
    // app(1) = 2 has no member name, so its entry follows the blank of the previous one directly.
    EXPECT_TRUE(OutsideApplication::calls.contains(" =2 "));
}

TEST(Interpreter, VariablesDoNotHideClasses)
{
    // Names ignore case, so file and File are the same word. Before the dot it has to find the
    // class, as an argument the local variable, and that in both calls of use.
    Interpreter interpreter(parsed("Sub use\n file = 3\n r = r & File.at(file)\nEnd Sub\nDim r\nuse\nuse"));
    interpreter.setClass("File", std::make_shared<OutsideApplication>());
    ASSERT_TRUE(interpreter.run()) << interpreter.problem().text();
    EXPECT_EQ(interpreter.global("r"), "item 3item 3");
}

TEST(Interpreter, ValuesComeAndGoUnchanged)
{
    Interpreter interpreter(parsed("Function same(x)\n same = x\nEnd Function"));
    ASSERT_TRUE(interpreter.run());
    for (const QVariant &value :
         {QVariant(5), QVariant("text"), QVariant(true), QVariant(0.25), QVariant(QDateTime({2024, 5, 2}, {10, 42, 7})),
          QVariant(QVariantList{1, "a", QVariantList{2}}), QVariant()})
        EXPECT_EQ(interpreter.call("Same", {value}), value);
    // An unknown function gives no value at all, unlike one that returns Empty, and leaves the
    // same number 13 as an unknown procedure in a script.
    EXPECT_FALSE(interpreter.call("missing", {}));
    EXPECT_EQ(interpreter.problem().code, 13);
}

TEST(Interpreter, ATimeThatSummerTimeSkipsIsNotLost)
{
    const InTimeZone berlin("Europe/Berlin");
    Interpreter interpreter(parsed("tomorrow = DateAdd(\"d\", 1, CDate(\"2027-03-27 02:30\"))"));
    ASSERT_TRUE(interpreter.run());
    // On 28 March 2027 the clocks in Berlin jump from 02:00 to 03:00, so 02:30 doesn't exist and
    // the result moves on to 03:30.
    EXPECT_EQ(interpreter.global("tomorrow"), QDateTime({2027, 3, 28}, {3, 30}));
}

// Whatever a script does, it ends itself at worst.
TEST(Interpreter, RunawayScriptsEnd)
{
    // Nesting this deep has to be refused by the parser with a problem, before its own recursion
    // uses up the stack.
    const QString deep = QString("(").repeated(100000);
    Problem problem;
    EXPECT_FALSE(Program::parse("x = " + deep, problem));
    EXPECT_FALSE(Program::parse(QString("If 1 Then\n").repeated(100000), problem));
    // 28 stands for recursion without end, also when it goes through Eval; 7 for memory. The text
    // of 10 characters doubles each round and would pass 10 million after 20 rounds, while the
    // nested arrays grow by just one level a round.
    for (const auto &[script, code] :
         std::initializer_list<std::pair<QString, int>>{{"Sub s: s: End Sub: s", 28},
                                                        {"x = \"0123456789\": Do: x = x & x: Loop", 7},
                                                        {"x = String(2000000000, \"a\")", 7},
                                                        {"ReDim a(2000000000)", 7},
                                                        {"s = \"Eval(s)\": x = Eval(s)", 28},
                                                        {"a = 1: Do: a = Array(a): Loop", 7}}) {
        Interpreter interpreter(parsed(script));
        EXPECT_FALSE(interpreter.run()) << script;
        EXPECT_EQ(interpreter.problem().code, code) << script;
    }
}

// Recursion would overflow the stack from some 5,000 links on.
TEST(Interpreter, LongChainsOfObjectsAreFreedWithoutRecursion)
{
    for (const QString link :
         {"Set b = CreateObject(\"Scripting.Dictionary\"): b.Add 1, Array(a)", "Set b = New Link: Set b.To1 = a"}) {
        // Each round wraps the previous a into a new b, which makes a chain of 10000 links. After
        // a = 0 the variable b still holds its head, so b = 0 releases the whole chain at once.
        Interpreter interpreter(parsed("Class Link: Public To1: End Class: Set a = Nothing\nFor i = 1 To 10000\n" + link +
                                       "\nSet a = b\nNext: a = 0: b = 0"));
        EXPECT_TRUE(interpreter.run()) << interpreter.problem().text();
    }
}

TEST(Interpreter, AKeptValueServesTheNextScript)
{
    QVariant kept;
    {
        Interpreter first(parsed("Class C: Public x: End Class: Dim p(1, 1): p(1, 0) = 7: Set p(0, 0) = New C"));
        ASSERT_TRUE(first.run());
        kept = first.global("p");
    }
    // The array outlives the interpreter that made it, and its plain 7 stays readable. The
    // instance of C no longer works without its interpreter: reading x raises 91, which Err.Number
    // still holds in the next statement.
    Interpreter second(parsed("On Error Resume Next: r = p(0, 0).x: r = p(1, 0) & \" \" & Err.Number"));
    second.setGlobal("p", kept);
    ASSERT_TRUE(second.run());
    EXPECT_EQ(second.global("r"), "7 91");
}

TEST(Interpreter, StopsWhenInterrupted)
{
    // The second script passes over errors, yet the interruption must get through with 18. The
    // third never reaches its end because the step is 0, and its empty body has no statement at
    // which to notice the interruption.
    for (const char *script : {"Do: Loop", "On Error Resume Next\nDo\n x = 1 / 0\nLoop", "For i = 1 To 2 Step 0: Next"}) {
        const auto begin = std::make_shared<Signal>();
        Interpreter interpreter(parsed(QString("begin.give\n") + script));
        interpreter.setGlobal("begin", QVariant::fromValue(DispatchPtr(begin)));
        // Waits for the script's first statement, so that the interruption meets a running script.
        // Declared after interpreter and begin, the thread is joined before either of them is
        // destroyed.
        std::jthread stopper([&] {
            begin->given.acquire();
            interpreter.interrupt();
        });
        EXPECT_FALSE(interpreter.run());
        EXPECT_EQ(interpreter.problem().code, 18) << script;
    }
}

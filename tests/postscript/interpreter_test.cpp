/*
 * Runs small PostScript programs and compares what they print. outputOf() returns the raw output,
 * and stackAfter() adds a prologue that prints the operand stack at the end. Where the language
 * fixes the answer, Ghostscript runs the same programs and supplies the expected text; the other
 * tests hold their answers themselves. The last tests cover the limits, the state that passes
 * between jobs, encrypted sections and captured definitions.
 */
#include "foundation/errors/limits.h"
#include "foundation/streams/stream.h"
#include "foundation/temporary_folder.h"
#include "pdf/postscript/interpreter/interpreter.h"
#include "pdf/postscript/type1/cipher.h"
#include "postscript/font_checks.h"

#include <sstream>

using namespace std::string_literals;

// "show" prints the operand stack, the bottom first. Arrays are opened, and reals are shown in thousandths.
static const std::string kPrologue = R"(
/put1 { dup type /arraytype eq 1 index type /packedarraytype eq or { ([) print { put1 } forall (] ) print } {
        dup type /realtype eq { 1000 mul round cvi 30 string cvs print (m ) print } {
        dup type /nulltype eq { pop (null) } if 200 string cvs print ( ) print } ifelse } ifelse } def
/show { count array astore { put1 } forall } def
)";

static std::string outputOf(const std::string &program)
{
    // A fresh interpreter for each program, so definitions and changed parameters don't reach the
    // next one.
    GMemoryOutStream output;
    PSInterpreter(&output).Run(program);
    return output.TakeBytes();
}

static std::string stackAfter(const std::string &program)
{
    // The line break before show ends a comment or a token at the end of the program, which would
    // otherwise swallow it.
    const std::string text = outputOf(kPrologue + program + "\nshow");
    // Output of nothing but blanks becomes empty: the search returns npos, and npos + 1 is 0.
    return text.substr(0, text.find_last_not_of(" \n") + 1);
}

// Runs the program with handlers that leave the name of the error instead of reporting it.
static std::string caught(const std::string &program)
{
    // For each name the loop stores a handler such as {clear /typecheck stop} in errordict; "5 -1
    // roll" fetches the name from below the mark into the new array. An error in the program thus
    // leaves its name and true, whatever operands lay there before, and a program without an error
    // ends with false.
    return "[/typecheck /rangecheck /undefined /undefinedresult /stackunderflow /invalidaccess /unmatchedmark /invalidrestore "
           "/dictstackunderflow /syntaxerror /invalidexit /ioerror /limitcheck] { errordict 1 index [ /clear cvx 5 -1 roll /stop "
           "cvx ] cvx put } "
           "forall { " +
           program + " } stopped";
}

TEST(PSInterpreter, ComputesWhatGhostscriptComputes)
{
    // Ghostscript runs these in one go, while our interpreter starts anew for each. So no program
    // may build on an earlier one, and those that change a mode, such as setglobal or
    // setobjectformat, set it back. The programs with caught() stand last, because their handlers
    // stay in Ghostscript's errordict.
    const std::vector<std::string> programs = {
        // Arithmetic.
        "1 2 add 7 9 sub 6 7 mul 7 2 div -7 2 idiv -7 2 mod 3 neg -3 abs 1.5 2 add 1073741823 1 add 1073741824 1 add",
        "2.5 round -2.5 round 7 round 2.1 ceiling -2.1 floor -2.9 truncate 2 sqrt 30 sin 180 sin 60 cos -450 sin",
        "0 1 atan 1 0 atan -1 0 atan -1 -1 atan 2 10 exp 2 -2 exp 9 0.5 exp 10 ln 1000 log 1 4 bitshift 256 -4 bitshift",
        "12 10 and 12 10 or 12 10 xor 5 not true false and true false or true true xor false not",
        "1 1.0 eq (a) /a eq [1] [1] eq null null eq /add load /add load eq 1 2 ne (ab) (abc) lt 2 2.5 ge (b) (a) gt 3 3 le",
        // The stack and control.
        "1 2 3 exch dup 3 index 5 2 roll 3 -1 roll 2 copy pop count mark 1 2 counttomark 4 1 roll cleartomark",
        "1 2 lt {1} {2} ifelse false {3} if 3 {7} repeat 1 2 6 {} for 10 -4 1 {} for 0 0.5 2 {} for {4 exit} loop",
        "[1 2] {10 mul} forall (ab) {} forall << /k 5 >> {} forall {1 stop 2} stopped {3} stopped (4 5 add) cvx exec",
        "/f { dup 1 gt { dup 1 sub f mul } if } def 10 f 1 1 9 { dup 3 eq {exit} if } for",
        // Arrays, strings and dictionaries.
        "3 array dup 1 (x) put dup length 1 2 3 3 packedarray aload type 4 5 2 array astore",
        "(abcdef) dup 2 3 getinterval dup 0 88 put (abcdef) dup 1 (ZZ) putinterval [1 2 3] 5 array copy (xy) 4 string copy",
        "[1 2 3 4 5] dup 1 1 index 0 4 getinterval putinterval (abcabc) (ca) search (abd) (ab) anchorsearch (ab) (x) search",
        "5 dict begin /a 1 def (b) 2 def /a 3 store a b /a load /c where currentdict /b known currentdict /b undef "
        "currentdict length countdictstack end countdictstack sub",
        "<< 3 (x) >> 3.0 get << /a 1 >> << /b 2 >> copy length /p { add {sub} } bind def /p load dup 0 get type exch 1 get 0 get "
        "type",
        // Types and conversions.
        "[1 1.0 true /a (a) [] 1 dict null /add load currentfile] {type} forall mark type exch pop {} xcheck /a cvx xcheck {} "
        "cvlit xcheck",
        "(a) readonly wcheck (a) executeonly rcheck [1] noaccess rcheck 1 dict dup readonly pop wcheck (a) dup readonly pop "
        "wcheck",
        "-3.7 cvi (12.5) cvi ( 16#FF ) cvi 7 cvr (1e2) cvr (abc) cvn 123 9 string cvs 255 2 9 string cvrs 35 36 2 string cvrs",
        // The scanner.
        "1e2 -.5 +7 8#17 36#z (a\\)b\\101\\\n(c)) <41 424> <~87cURDZ~> /1e /a.b {1 {2} /x} % comment\n 3",
        "/v 5 def {//v} (12 /a {b}) token pop exch token pop exch token pop exch token ( ) token",
        "ISOLatin1Encoding {} forall StandardEncoding {} forall",
        // Memory.
        "/a [1] def /s (x) def /n 1 def save a 0 2 put s 0 89 put /n 2 def save /n 3 def restore n exch restore a s n",
        "true setglobal 1 array false setglobal dup save exch 0 7 put restore dup gcheck 1 array gcheck 1 gcheck currentglobal",
        "true setpacking {1} type false setpacking save true setpacking restore currentpacking",
        // Matrices.
        "matrix identmatrix 10 20 matrix translate 2 3 matrix scale matrix concatmatrix dup matrix invertmatrix 30 matrix rotate",
        "gsave [2 0 0 2 5 5] setmatrix 1 1 translate 90 rotate [1 0 1 1 0 0] concat 3 4 transform 3 4 dtransform 3 4 itransform "
        "3 4 idtransform gsave 2 2 scale grestore matrix currentmatrix grestore 1 2 [1 2 3 4 5 6] transform",
        // Files and filters.
        "(41 42 4>) /ASCIIHexDecode filter dup read pop exch 9 string readstring (87cURDZ~>) /ASCII85Decode filter 9 string "
        "readstring",
        "<0141 42 fe43 80> /RunLengthDecode filter 9 string readstring (abENDcd) 0 (END) /SubFileDecode filter 9 string "
        "readstring",
        "(aabaab.) 1 (ab) /SubFileDecode filter 9 string readstring (abcdef) 4 () /SubFileDecode filter 9 string readstring",
        "(ab\r\ncd\ref) 0 () /SubFileDecode filter dup 9 string readline 3 -1 roll dup 9 string readline 3 -1 roll 9 string "
        "readline",
        "currentfile 3 string readstring xyz currentfile 2 string readhexstring 4 1x42 currentfile /ASCIIHexDecode filter cvx "
        "exec 3720> 8",
        "/n 0 def { /n n 1 add def n 3 lt {(41)} {(>)} ifelse } /ASCIIHexDecode filter 9 string readstring",
        "9 string dup /ASCII85Encode filter dup (Hello) writestring closefile 3 string dup /NullEncode filter dup 65 write dup "
        "(B) writehexstring closefile",
        "1 setobjectformat <88fe 8600ff 89100001 8000 8d01 8e026869 9101 9520000200070008> cvx exec 0 setobjectformat",
        // Errors.
        caught("1 (a) add"),
        caught("1 0 idiv"),
        caught("pop"),
        caught("nothing"),
        caught("(a) 1 get"),
        caught("(a) readonly 0 65 put"),
        caught("1 2 ]"),
        caught("end"),
        caught("save 1 array exch restore"),
        caught("({) cvx exec"),
        caught("-1 sqrt"),
        caught("exit"),
        caught("true setglobal 1 array false setglobal 0 (local) put"),
        caught("(4x>) /ASCIIHexDecode filter read"),
    };
    // The stack is printed as one line per program, and show also empties it for the next. Reals
    // print as rounded thousandths, 2.5 as 2500m, so the two interpreters' ways of writing reals
    // don't matter.
    std::string all = kPrologue;
    for (const std::string &program : programs)
        all += program + "\nshow (\\n) print\n";
    const TemporaryFolder folder;
    std::istringstream expected(runCommand("gs -q -dNODISPLAY -dBATCH " + folder.Write("all.ps", all).GetNativeString()).output);
    // Line and program belong together by position, so a program that printed a line break of its
    // own would shift those behind it.
    for (const std::string &program : programs) {
        std::string line;
        std::getline(expected, line);
        // show puts a blank behind the last value, which stackAfter() has cut off.
        EXPECT_EQ(stackAfter(program) + " ", line) << program;
    }
}

TEST(PSInterpreter, HasItsOwnAnswersWhereTheLanguageLeavesRoom)
{
    // Shifting -1 right by one fills with zero and gives 2147483647. A dictionary made for 6
    // entries grows to 8 when a seventh comes. The default matrix has 2540 units to the inch, so
    // 10 points become 10 * 2540 / 72 = 352.778, and after grestoreall a length of 1 is 35.278
    // again, without the scale of 2. In the run-length case AA is 255 65, BC is 1 66 67, DDD is
    // 254 68, E is 0 69, and 128 ends the data; two bytes of the 12 stay 0.
    const std::pair<std::string, std::string> cases[] = {
        {"1e6 = 1.5e-7 = 3.0 = 65536 32768 mul = /add load = 1 dict = 2147483647 1 add type =",
         "1e+6\n1.5e-7\n3\n2.14748e+9\n--add--\n--nostringval--\nrealtype"},
        {"languagelevel version product serialnumber vmstatus 0 srand rand 2.5 srand rrand",
         "3 3000.0 Corvane -1 1 262144 1048576 907633129 3"},
        {"9 array execstack 0 get countexecstack {countexecstack pop} exec", "--@fork-- 3"},
        {"0 dict maxlength 6 dict dup begin 1 1 7 {0 def} for end maxlength << /a 1 /a 2 >> /a get 2.9995 array length",
         "1 8 1 3"},
        {"-1 -1 bitshift -2147483648 -1 mod -1 16 9 string cvrs (1 2) cvi 10 20 translate 0 0 transform",
         "2147483647 0 FFFFFFFF 12 352778m 705556m"},
        {"2 2 scale gsave gsave grestoreall 1 0 dtransform pop gstate initmatrix setgstate", "35278m"},
        {"1183615869 internaldict /FlxProc get {1} fakeoperator dup exec exch dup 30 string cvs exch unfakeoperator",
         "null 1 --fakedoperator-- [1 ]"},
        {"(a) refcnt /s (a) def s refcnt 1 refcnt", "0 2 true"},
        {"systemdict readonly pop 2 {7} defineuserobject 2 execuserobject UserObjects length", "7 3"},
        {"save << /MaxOpStack 5 /VMReclaim -5 >> setuserparams currentuserparams /MaxOpStack get exch restore currentuserparams "
         "/VMReclaim get",
         "10 0"},
        {"/F 1 dict definefont pop FontDirectory /F known true setglobal FontDirectory /F known false setglobal", "true false"},
        {"currentfile fileinfo /Name get (>) /ASCIIHexDecode filter dup fileinfo /Name get exch loadfilterpipeline dup length "
         "exch "
         "dup 0 (41>) 0 () /SubFileDecode filter put storefilterpipeline read",
         "%stdin ASCIIHexDecode 2 65 true"},
        {"{ pop print 4 string } /ASCIIHexEncode filter dup (ABC) writestring closefile", "414243>"},
        {"12 string dup 0 /RunLengthEncode filter dup (AABCDDDE) writestring closefile {} forall",
         "255 65 1 66 67 254 68 0 69 128 0 0"},
        {"(%statementedit) (r) file {1\n2x\b}\ncvx exec (%lineedit) (r) file no\025yes\n9 string readstring", "[1 2 ] yes false"},
        {"true setglobal /CommentHandlers << /Title {print} >> systemdict 3 1 roll put false setglobal\n%%Title: a\n%%+ "
         "b\n%%Other\n",
         "%%Title: a%%+ b"},
        {"1 setobjectformat 5 3 printobject", "\x80\0\0\1\0\0\0\x18\x09\3\0\1\0\0\0\x08\1\0\0\0\0\0\0\5"s},
        {"2 setobjectformat /s 99 string def s /NullEncode filter [1.5 /a (b)] 0 writeobject s token pop exch pop",
         "[[[1500m a b ] ] ]"},
        {"1 setobjectformat 7 /seven defineusername <9307 80020014 0300ffff000001ac 0300ffff000001ad> cvx exec",
         "seven setvmthreshold <<"},
    };
    // The answer of printobject contains zero bytes, which is why it's written with the s suffix:
    // a plain literal would end at the first of them.
    for (const auto &[program, expected] : cases)
        EXPECT_EQ(stackAfter(program), expected) << program;
}

TEST(PSInterpreter, ReportsAnErrorWithoutHandlerAndEndsTheJob)
{
    // Each program fails once, and the report names the error and the command that was running.
    // Reals have single precision, so 1e38 * 1e38 is out of range in mul, whereas 1e400 is refused
    // while it's read.
    const std::pair<std::string, std::string> cases[] = {
        {"1 (a) add", "typecheck; OffendingCommand: add"},
        {"nothing", "undefined; OffendingCommand: nothing"},
        {std::string(200, 'x'), "undefined; OffendingCommand: -----"},
        {"}", "syntaxerror; OffendingCommand: -----"},
        {"1e400", "limitcheck; OffendingCommand: @fileexec"},
        {"1e38 1e38 mul", "rangecheck; OffendingCommand: mul"},
        {"(/etc/passwd) (r) file", "ioerror; OffendingCommand: file"},
        {"(%stdout) (r) file", "invalidfileaccess; OffendingCommand: file"},
        {"(41) /ASCIIHexDecode filter 2 string readstring", "ioerror; OffendingCommand: @fetchroutine"},
        {"() /FlateDecode filter", "undefined; OffendingCommand: filter"},
        {"save save exch restore restore", "invalidrestore; OffendingCommand: restore"},
        {"<< /MaxOpStack 20 >> setuserparams {1} loop", "stackoverflow; OffendingCommand: @loop"},
        {"<< /MaxDictStack 9 >> setuserparams {1 dict begin} loop", "dictstackoverflow; OffendingCommand: begin"},
        {"<< /MaxExecStack 50 >> setuserparams /a {a 1} def a", "execstackoverflow; OffendingCommand: a"},
        {"1 setobjectformat /a 1 array def a 0 a put a 0 printobject", "limitcheck; OffendingCommand: printobject"},
        {"/f { {f} /ASCIIHexDecode filter read } def f", "limitcheck; OffendingCommand: read"},
        {"/f {f read} /ASCIIHexDecode filter def f read", "ioerror; OffendingCommand: read"},
        {"2000000000 string", "VMerror; OffendingCommand: string"},
        {"{2000000000 array} stopped", "VMerror; OffendingCommand: array"},
    };
    // The text behind the failing program must not appear, as the job is over. This also holds for
    // the VMerror inside stopped, which isn't caught.
    for (const auto &[program, report] : cases)
        EXPECT_EQ(outputOf(program + " (went on) print"), "%%[Error: " + report + " ]%%\n") << program;
    // An ordinary error inside stopped is reported as well, but the job goes on: add has left its
    // operand 1 in place, and stopped adds true.
    EXPECT_EQ(stackAfter("{1 add} stopped"), "%%[Error: stackunderflow; OffendingCommand: add ]%%\n1 true");
}

TEST(PSInterpreter, EndlessProgramsEndAtTheLimits)
{
    const GLimits original = GLimits::Get();
    // 300,000 steps and 2 MiB. Programs that run on the spot meet the first limit, and those that
    // pile something up meet the second.
    GLimits::Set({.scriptSteps = 300'000, .scriptMemory = 2 << 20});
    // In {a} the call is the last thing to do, so nothing is kept for the return and time runs
    // out; in {a 1} each level keeps its pending 1, and memory does. Neither stopped nor a handler
    // in errordict may hold up the end. The two cases without an error give bind a procedure that
    // contains itself and one nested 3000 deep, and it has to finish with both.
    const std::pair<std::string, PSError> cases[] = {
        {"{} loop", PSError::Timeout},
        {"/a {a} def a", PSError::Timeout},
        {"/a /a cvx def {a} stopped", PSError::Timeout},
        {"errordict /undefined {pop x} put x", PSError::Timeout},
        {"{(  )} /ASCIIHexDecode filter read", PSError::Timeout},
        {"/s 500000 string def {s s copy pop} loop", PSError::Timeout},
        {"/a {a 1} def a", PSError::VMError},
        {"/s 9 string def 0 1 9999999 {s cvs cvn pop} for", PSError::Timeout},
        {"{1} loop", PSError::VMError},
        {"{save} loop", PSError::VMError},
        {"/a {1} def /a load dup 0 exch put /a load bind", PSError::None},
        {"{} 3000 {[ exch ] cvx} repeat bind", PSError::None},
    };
    for (const auto &[program, error] : cases) {
        PSInterpreter interpreter;
        interpreter.Run(program);
        EXPECT_EQ(interpreter.GetFailure().GetError(), error) << program;
    }
    // The limits hold for the whole process, so the tests that follow need the old ones back.
    GLimits::Set(original);
}

TEST(PSInterpreter, OnlySystemParametersPassFromJobToJob)
{
    GMemoryOutStream output;
    PSInterpreter interpreter(&output);
    // The first job sets both passwords, spoils add and then ends in an unfinished string, which
    // makes Run() return false.
    EXPECT_FALSE(
        interpreter.Run("<< /SystemParamsPassword 12 /StartJobPassword (go) >> setsystemparams systemdict /add 1 put (cut"));
    // Drops the first job's report, so that the check below sees the second job alone.
    output.TakeBytes();
    // add works again, so the change to systemdict went with its job, while the passwords stayed.
    // The number 12 and the string (12) are the same password. An empty request without the
    // password is refused, and stopped turns that into true.
    EXPECT_TRUE(interpreter.Run("1 2 add = (go) checkjobpassword = (no) checkjobpassword = << /Password (12) /MaxFormCache 9 >> "
                                "setsystemparams currentsystemparams /MaxFormCache get = { << >> setsystemparams } stopped ="));
    EXPECT_EQ(output.GetBytes(), "3\ntrue\nfalse\n9\n%%[Error: invalidaccess; OffendingCommand: setsystemparams ]%%\ntrue\n");
}

TEST(PSInterpreter, GoesOnRightBehindAnEexecSection)
{
    // The first four characters, "lead", are only the lead-in that decryption drops. The section
    // closes its own file, and the plain text must go on right behind it.
    const std::string cipher = Type1Encrypt("leadcountdictstack = currentfile closefile\n", kEexecKey);
    // The same section as hexadecimal digits, in capitals and small letters, with a line break
    // inside each pair.
    std::string digits;
    for (const unsigned char byte : cipher)
        digits.append({"0123456789ABCDEF"[byte >> 4], '\n', "0123456789abcdef"[byte & 15]});
    // The first four characters decide between digits and binary data, so they must all be digits.
    // Index 4 goes before index 1, because erasing the earlier one would shift the later.
    digits.erase(4, 1).erase(1, 1);
    // eexec puts systemdict on the dictionary stack, hence 4 inside, and 3 once the section has
    // ended. Both characters of the line end behind eexec have to be skipped.
    for (const std::string &section : {cipher, digits})
        EXPECT_EQ(outputOf("currentfile eexec\r\n" + section + "countdictstack ="), "4\n3\n");
    // The encrypted text is 9 bytes long, exactly what readstring takes; pop removes its true, and
    // eexec then works on a string instead of a file.
    EXPECT_EQ(outputOf("currentfile 9 string readstring " + Type1Encrypt("lead(a) =", kEexecKey) + " pop eexec countdictstack ="),
              "a\n3\n");
    // Here and in the next check the section is left by an error or by stop and not by its end.
    // The dictionary that eexec added must be gone all the same.
    EXPECT_EQ(outputOf("{ (0123 no digits) eexec } stopped countdictstack ="),
              "%%[Error: ioerror; OffendingCommand: @fileexec ]%%\n3\n");
    EXPECT_EQ(outputOf("{ {stop} 0 () /SubFileDecode filter eexec } stopped countdictstack ="), "3\n");
}

TEST(PSInterpreter, CapturedTextReadsBackTheSame)
{
    PSInterpreter interpreter;
    // Names must be announced before the program runs, since the text is recorded while it's read.
    interpreter.Capture("Erode");
    interpreter.Capture("OtherSubrs");
    interpreter.Run("/Erode {1 2 add} def /Erode 5 def /OtherSubrs [{(a\\)) //systemdict 0.123456789 2.0 /x} << /k 1 >>] def");
    // The later definition of Erode as 5 doesn't replace the text taken from the procedure.
    EXPECT_EQ(interpreter.GetCapturedText("Erode"), "{ 1 2 add  } ");
    // Values are written so that they read back alike: the bracket in the string keeps its
    // backslash, 2.0 its point and thus its type, and the long real the eight digits that single
    // precision needs here.
    EXPECT_EQ(interpreter.GetCapturedText("OtherSubrs"), "[{ (a\\)) //systemdict 0.12345679 2.0 /x  } <</k 1 >> ] ");
}

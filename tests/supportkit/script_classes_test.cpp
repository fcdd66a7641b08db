/*
 * Runs short scripts on real jobs and compares the text they return with what is expected. Most go
 * through expectBoth, which wraps the same statements as a JavaScript and a VBScript function and
 * gives each its own job; tests of one language call run themselves. Some tests first prepare
 * surroundings, such as a local web server, a list of mounts or a folder for fonts, and scope
 * guards undo changes that outlast the fixture. The last test runs no script but checks the table
 * of classes and the reference written from it.
 */
#include "supportkit/script_bench.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/known_mounts.h"
#include "support/disk_shortage.h"
#include "supportkit/engine/class_table.h"
#include "supportkit/network/web_request.h"

#include <QBuffer>
#include <QMetaMethod>
#include <QTcpServer>
#include <QTcpSocket>

#include <fstream>
#include <thread>
#include <unistd.h>

using namespace ZECore;

namespace {

class ScriptClasses : public ScriptBench
{
protected:
    // What the last line gives: the same statements in JavaScript and VBScript.
    void expectBoth(const QString &js, const QString &vb, const QString &expected)
    {
        // Each run closes its job, so the two languages need one each. The content has 10 + 1 + 6
        // = 17 bytes, the size that the tests expect.
        const IJT first = enter("a.txt", "first line\nsecond");
        const IJT second = enter("a.txt", "first line\nsecond");
        // Answers are compared as text, so a number 17 counts as "17" and a Boolean as "true". The
        // statements are printed on failure, to tell which language went wrong.
        EXPECT_EQ(run({"function test(s, job) {\n" + js + "\n}", true}, first, "test").toString(), expected) << js;
        EXPECT_EQ(run({"Function test(s, job)\n" + vb + "\nEnd Function", false}, second, "test").toString(), expected) << vb;
    }
    void expectBoth(const QString &expression, const QString &expected)
    {
        // Fits only expressions that both languages can read. VBScript returns a value by
        // assigning it to the function's name, hence "test = ".
        expectBoth("return " + expression, "test = " + expression, expected);
    }
};

} // namespace

TEST_F(ScriptClasses, AnswerTheSameInBothLanguages)
{
    // The last entry checks how large numbers reach a program: test compares its arguments as
    // text, so 3e10 must arrive as 30000000000. In exponent form the exit code would be 1 instead
    // of 0.
    for (const auto &[expression, expected] : std::initializer_list<std::pair<const char *, const char *>>{
             {"job.getName()", "a.txt"},
             {"job.getNameProper()", "a"},
             {"job.isType(\"TXT\")", "true"},
             {"job.getByteCount()", "17"},
             {"s.getFlowName()", "Jobs"},
             {"s.getElementName()", "Script"},
             {"s.getOutgoingName()", "Out"},
             {"s.getOutConnections().length", "2"},
             {"s.getOutConnections().at(1).getFolderName()", "Logs"},
             {"s.getInConnections().getItem(0).getConnectionType()", "Filter"},
             {"s.getPropertyValue(\"Name\", job)", "Script"},
             {"s.getServerName()", "Press"},
             {"job.getVariableAsString(\"[Job.Name]\")", "a.txt"},
             {"job.getVariableAsNumber(\"Job.Size\")", "17"},
             {"File.exists(job.getPath())", "true"},
             {"File.read(job.getPath())", "first line\nsecond"},
             {"Dir.exists(\"/no/such/folder\")", "false"},
             {"Process.execute(\"sh\", \"-c\", \"exit 3\")", "3"},
             {"Process.execute(\"test\", 3e10, \"=\", \"30000000000\")", "0"},
         })
        expectBoth(expression, expected);
}

// The scripts join the answers of several calls into one text, so one comparison covers each step.
// VBScript writes its Booleans with a capital letter, which is why many of its lines use LCase.
TEST_F(ScriptClasses, WorkTogether)
{
    // The file has two lines. The third readLine must give null and not an empty text, or a script
    // couldn't tell the end from an empty line.
    expectBoth("const file = new File(job.getPath()); file.open('r'); const first = file.readLine();\n"
               "return first + '|' + file.readLine() + '|' + (file.readLine() === null)",
               "Set file = CreateObject(\"File\", job.getPath)\nfile.open \"r\"\nfirst = file.readLine\n"
               "test = first & \"|\" & file.readLine & \"|\" & LCase(IsNull(file.readLine))",
               "first line|second|true");
    // read goes on where readLine stopped, so it returns "second" without the first line. After it
    // nothing is left, and readLine gives null.
    expectBoth(
        "const file = new File(job.getPath()); file.open('r'); file.readLine(); return file.read() + (file.readLine() === null)",
        "Set file = CreateObject(\"File\", job.getPath)\nfile.open \"r\"\nfile.readLine\n"
        "test = file.read & LCase(IsNull(file.readLine))",
        "secondtrue");
    // The program waits for a line, so write must come after start and before wait. Its short
    // sleep makes sure that wait has something to wait for. The answer is "got a" followed by the
    // exit code 0.
    expectBoth("const p = new Process('sh', ['-c', 'read x; sleep 0.2; echo \"got $x\"']); p.start(); p.write('a\\n'); "
               "p.wait(Infinity);\n"
               "return p.getOutput().trim() + p.getExitCode()",
               "Set p = CreateObject(\"Process\", \"sh\", Array(\"-c\", \"read x; sleep 0.2; echo \"\"got $x\"\"\"))\np.start\n"
               "p.write \"a\" & vbLf\np.wait 10\ntest = Replace(p.getOutput, vbLf, \"\") & p.getExitCode",
               "got a0");
    // In a file without line feeds, a carriage return ends the line, and the one at the end starts
    // no further line. In the next case a line feed comes first, and "b", carriage return and "c"
    // count as one line of 3 characters.
    expectBoth("const path = job.createPathWithName('list'); File.write(path, 'a\\rb\\r'); const file = new File(path);\n"
               "file.open('r'); return [file.readLine(), file.readLine(), file.readLine() === null].join()",
               "path = job.createPathWithName(\"list\")\nFile.write path, \"a\" & vbCr & \"b\" & vbCr\n"
               "Set list = CreateObject(\"File\", path)\nlist.open \"r\"\n"
               "test = Join(Array(list.readLine, list.readLine, LCase(IsNull(list.readLine))), \",\")",
               "a,b,true");
    // JavaScript gets the lines in blocks, and the last one has no line end.
    expectBoth("const path = job.createPathWithName('list'); File.write(path, 'a'.repeat(1e5) + '\\nb\\rc');\n"
               "const file = new File(path); file.open('r'); file.readLine(); return file.readLine().length",
               "path = job.createPathWithName(\"list\")\nFile.write path, String(100000, \"a\") & vbLf & \"b\" & vbCr & \"c\"\n"
               "Set list = CreateObject(\"File\", path)\nlist.open \"r\"\nlist.readLine\ntest = Len(list.readLine)",
               "3");
    // The file name has u and a separate diaeresis, the pattern has the single letter. They are
    // different code points for the same text, and the entry must still be found.
    expectBoth("const folder = job.createPathWithName('list', true); File.write(folder + '/u\\u0308.pdf', '');\n"
               "return new Dir(folder).entryList('\\u00fc.*').length",
               "folder = job.createPathWithName(\"list\", True)\nFile.write folder & \"/u\" & ChrW(&H308) & \".pdf\", \"\"\n"
               "test = UBound(CreateObject(\"Dir\", folder).entryList(ChrW(&HFC) & \".*\")) + 1",
               "1");
    // An empty property names no folder, least of all the one in which the server was started.
    expectBoth("const none = new Dir(''); return none.entryList().length + none.path()",
               "Set none = CreateObject(\"Dir\", \"\")\ntest = (UBound(none.entryList) + 1) & none.path", "0");
    // Behind a link, two dots lead out of the folder that it stands for.
    expectBoth("const folder = job.createPathWithName('list', true); Dir.create(folder + '/a/b');\n"
               "Process.execute('ln', '-s', folder + '/a/b', folder + '/link');\n"
               "return new Dir(folder + '/link/..').entryList().join()",
               "folder = job.createPathWithName(\"list\", True)\nDir.create folder & \"/a/b\"\n"
               "Process.execute \"ln\", \"-s\", folder & \"/a/b\", folder & \"/link\"\n"
               "test = Join(CreateObject(\"Dir\", folder & \"/link/..\").entryList, \",\")",
               "b");
    // The garbage collector frees these files while others are being read.
    expectBoth("const first = path => { const file = new File(path); file.open('r'); return file.readLine(); };\n"
               "let text; for (let i = 0; i < 100; ++i) text = first(job.getPath()) + 'x'.repeat(1e5) + i; return text.length",
               "test = 100012", "100012");
    // Some versions of the list of types begin names with a capital letter.
    expectBoth("const type = path => new FileStatistics(path).getString('FileType').toLowerCase();\n"
               "return type(job.getPath()) + '|' + type('/')",
               "Set file = CreateObject(\"FileStatistics\", job.getPath)\nSet folder = CreateObject(\"FileStatistics\", \"/\")\n"
               "test = LCase(file.getString(\"FileType\") & \"|\" & folder.getString(\"FileType\"))",
               "plain text document|folder");
    // The two bytes of the letter come one after the other.
    expectBoth(
        "const p = new Process('sh', ['-c', 'printf \"a\\\\303\"; read x; printf \"\\\\244\"']); p.start(); let text = '';\n"
        "for (let i = 0; i < 1000 && text === ''; ++i) { s.sleep(0.02); text += p.getOutput(); }\n"
        "p.write('\\n'); p.wait(10); return text + p.getOutput()",
        "Set p = CreateObject(\"Process\", \"sh\", Array(\"-c\", \"printf \"\"a\\303\"\"; read x; printf "
        "\"\"\\244\"\"\"))\np.start\n"
        "For i = 1 To 1000\nIf text <> \"\" Then Exit For\ns.sleep 0.02\ntext = text & p.getOutput\nNext\n"
        "p.write vbLf\np.wait 10\ntest = text & p.getOutput",
        "aä");
    // A script may ask again and again whether its programs have ended.
    expectBoth(
        "const p = new Process('sh', ['-c', 'exit 3']), q = new Process('true'); p.start(); q.start();\n"
        "for (let i = 0; i < 1000 && (p.getExitCode() < 0 || !q.wait(0)); ++i) s.sleep(0.02);\n"
        "return [p.write('a'), p.getExitCode(), q.start()].join()",
        "Set p = CreateObject(\"Process\", \"sh\", Array(\"-c\", \"exit 3\")): Set q = CreateObject(\"Process\", \"true\")\n"
        "p.start: q.start\nFor i = 1 To 1000\nIf p.getExitCode >= 0 And q.wait(0) Then Exit For\ns.sleep 0.02\nNext\n"
        "test = LCase(Join(Array(p.write(\"a\"), p.getExitCode, q.start), \",\"))",
        "false,3,true");
    // As a double, 0.1 + 0.2 is slightly more than 0.3. It must be stored as the short text and
    // not as 0.30000000000000004.
    expectBoth("job.setPrivateData('width', '0.3'); return job.getPrivateData('width')",
               "job.setPrivateData \"width\", 0.1 + 0.2\ntest = job.getPrivateData(\"width\")", "0.3");
    // Dates and numbers in the array become text. JavaScript counts months from 0, so month 4 is
    // May. A single value instead of an array gives a path of one part, here 2024.
    expectBoth("job.setHierarchyPath(['a', new Date(2024, 4, 2), '0.3']); const dated = job.getHierarchyPath();\n"
               "job.setHierarchyPath(2024); return [dated, job.getHierarchyPath()].join()",
               "job.setHierarchyPath Array(\"a\", #2024-05-02#, 0.1 + 0.2): dated = job.getHierarchyPath\n"
               "job.setHierarchyPath 2024: test = Join(dated, \",\") & \",\" & job.getHierarchyPath()(0)",
               "a,2024-05-02,0.3,2024");
    // The text is "true" in lower case from both languages, so a script in one can compare what
    // the other stored. There is no LCase here for that reason.
    expectBoth("job.setPrivateData('proof', true); return job.getPrivateData('proof')",
               "job.setPrivateData \"proof\", True\ntest = job.getPrivateData(\"proof\")", "true");
    // Null and Empty stay as empty arguments and aren't dropped. printf repeats its format for
    // each argument and prints three pairs of brackets, and test finds the empty text equal to "",
    // which gives 0.
    expectBoth("const p = new Process('printf', '[%s]', null, 'b', null); p.start(); p.wait(10);\n"
               "return p.getOutput() + Process.execute('test', null, '=', '')",
               "Set p = CreateObject(\"Process\", \"printf\", \"[%s]\", Empty, \"b\", Null)\np.start\np.wait 10\n"
               "test = p.getOutput & Process.execute(\"test\", Null, \"=\", \"\")",
               "[][b][]0");
    // A String object must be taken like a plain text, both inside an array that is passed in and
    // as the value that the function returns.
    expectBoth("job.setEmailAddresses([new String('a@b.c')]); return new String(job.getEmailAddresses()[0])",
               "job.setEmailAddresses Array(\"a@b.c\")\ntest = job.getEmailAddresses()(0)", "a@b.c");
    // The value is "A-12". After="-" leaves what follows the hyphen, and that is read as the
    // number 12.
    expectBoth(
        "job.setPrivateData('order', 'A-12'); return job.getVariableAsNumber('[Job.PrivateData:Tag=\"order\",After=\"-\"]')",
        "job.setPrivateData \"order\", \"A-12\"\n"
        "test = job.getVariableAsNumber(\"[Job.PrivateData:Tag=\"\"order\"\",After=\"\"-\"\"]\")",
        "12");
    // The statement must go on working after the script has let go of its data source. The
    // apostrophe arrives unharmed, and the undefined value still fills the second place, so that 5
    // lands in b. The result is o'clock, 5 and the 2 columns.
    expectBoth("let d = new DataSource(); const q = new Statement(d); d.connect('sqlite::memory:'); d = null;\n"
               "q.execute('create table t (a, x, b)'); q.execute('insert into t values (?, ?, ?)', \"o'clock\", undefined, 5);\n"
               "q.execute('select a, b from t'); q.fetchRow(); return q.getString(0) + q.getNumber(1) + q.getColumnCount()",
               "Set d = CreateObject(\"DataSource\")\nSet q = CreateObject(\"Statement\", d)\nd.connect \"sqlite::memory:\"\nSet "
               "d = Nothing\n"
               "q.execute \"create table t (a, x, b)\"\nq.execute \"insert into t values (?, ?, ?)\", \"o'clock\", unset, 5\n"
               "q.execute \"select a, b from t\"\nq.fetchRow\ntest = q.getString(0) & q.getNumber(1) & q.getColumnCount",
               "o'clock52");
    // The second row can't be computed.
    expectBoth("const d = new DataSource(), q = new Statement(d); d.connect('sqlite::memory:');\n"
               "q.execute('select abs(n) from (select 1 as n union all select -9223372036854775807 - 1)'); q.fetchRow();\n"
               "return [q.fetchRow(), q.isSuccess(), d.getErrorMessage() === ''].join()",
               "Set d = CreateObject(\"DataSource\")\nSet q = CreateObject(\"Statement\", d)\nd.connect \"sqlite::memory:\"\n"
               "q.execute \"select abs(n) from (select 1 as n union all select -9223372036854775807 - 1)\"\nq.fetchRow\n"
               "test = LCase(Join(Array(q.fetchRow, q.isSuccess, d.getErrorMessage = \"\"), \",\"))",
               "false,false,false");
    // The 6 bytes are a byte order mark of 2 and 2 for each letter. A mark in front of each write
    // would make 8. File.read is told no encoding and still returns the text.
    expectBoth("const path = job.createPathWithName('a'), out = new File(path, 'UTF-16'); out.open('w'); out.write('ä'); "
               "out.write('€'); out.close(); return File.read(path) + File.size(path)",
               "path = job.createPathWithName(\"a\"): Set out = CreateObject(\"File\", path, \"UTF-16\"): out.open \"w\"\n"
               "out.write \"ä\": out.write \"€\": out.close: test = File.read(path) & File.size(path)",
               "ä€6");
    // Strict GB2312 has neither of these characters. They survive only if the name stands for a
    // larger set that contains it.
    expectBoth("const path = job.createPathWithName('a'); File.write(path, '镕€', 'GB2312'); return File.read(path, 'GB2312')",
               "path = job.createPathWithName(\"a\"): File.write path, \"镕€\", \"GB2312\": test = File.read(path, \"GB2312\")",
               "镕€");
    // Minus three billion is below the smallest 32-bit number, so the priority stops at that
    // limit. Wrapping around would give 1294967296 and turn the lowest priority into a high one.
    expectBoth("job.setPriority(-3e9); return job.getPriority()", "job.setPriority -3000000000.0: test = job.getPriority",
               "-2147483648");
    // What was written can be read by others while the file is still open, hence the first "b".
    // Opening it again needs no close: "a" appends, then "r" starts at the beginning and reads
    // "bc".
    expectBoth("const path = job.createPathWithName('a'), out = new File(path); out.open('w'); out.write('b');\n"
               "const first = File.read(path); out.open('a'); out.write('c'); out.open('r'); return first + out.read()",
               "path = job.createPathWithName(\"a\"): Set out = CreateObject(\"File\", path): out.open \"w\": out.write \"b\"\n"
               "first = File.read(path): out.open \"a\": out.write \"c\": out.open \"r\": test = first & out.read",
               "bbc");
    // This device refuses every write for lack of space. The script learns from close that its
    // text didn't arrive.
    expectBoth("const full = new File('/dev/full'); full.open('w'); full.write('a'.repeat(1e5)); return full.close()",
               "Set full = CreateObject(\"File\", \"/dev/full\"): full.open \"w\"\n"
               "full.write String(100000, \"a\"): test = full.close",
               "false");
    // In Latin-1 the letter is one byte, and 65 turns it into "A". A position behind the end gives
    // -1 instead of an error.
    expectBoth("const b = new ByteArray('ä', 'latin1'); b.set(0, 65); return b.getLength() + b.toText() + b.at(5)",
               "Set b = CreateObject(\"ByteArray\", \"ä\", \"latin1\")\nb.set 0, 65\ntest = b.getLength & b.toText & b.at(5)",
               "1A-1");
    // Two levels are flattened, which leaves 1, 2, 3 and the array with 4, so the length is 4.
    // Null joins as an empty text, and an array added to a text is written with commas. VBScript
    // has no such functions and just builds the expected text.
    expectBoth("return [1, [2, [3, [4]]]].flat(2).length + [1, null, 'a'].join('-') + [5, 6]", // some are not Qt's own
               "test = 4 & Join(Array(1, \"\", \"a\"), \"-\") & \"5,6\"", "41--a5,6");
    // Lookbehind must raise a SyntaxError in test and in search, not quietly fail to match. The
    // comparison returns true or false and never a negative number, yet the order has to come out
    // right and stable, with undefined last. A frozen expression can still be tested.
    expectBoth("const errors = [pattern => pattern.test('ab'), pattern => 'ab'.search(pattern)].map(\n"
               "f => { try { return f(/(?<=a)b/); } catch (e) { return e.name; } });\n"
               "return ['1234567'.replace(/\\B(?=(\\d{3})+$)/g, '.'), 'OneTwo'.split(/(?=[A-Z])/), 'a, b'.split(/,\\s*/),\n"
               "['b1', 'a2', 'b3', 'a4', undefined, 'b5'].sort((x, y) => x[0] > y[0]), errors,\n"
               "Object.freeze(/c/).test('ab')].join()",
               "test = \"1.234.567,One,Two,a,b,a2,a4,b1,b3,b5,,SyntaxError,SyntaxError,false\"",
               "1.234.567,One,Two,a,b,a2,a4,b1,b3,b5,,SyntaxError,SyntaxError,false");
    // The emoji takes two units, so y is at 3. The first test sets lastIndex to 4, so the second
    // starts at the end, finds nothing and gives false. The function given to JSON.parse turns the
    // object into its 2, and the list given to stringify keeps only a.
    expectBoth(
        "const word = /[^\\d_]+/gu; return ['1_ab2c'.replace(word, '-'), 'x😀y'.search(/y/u), 'a1b'.split(/\\d/u),\n"
        "word.test('1_ab'), word.lastIndex, word.test('1_ab'), JSON.parse('[1,{\"a\":2}]', (name, value) => value.a || value),\n"
        "JSON.stringify([{ b: 1, a: 2 }], ['a']), 'abc'.substr(1, undefined), [1].fill()].join()",
        "test = \"1_-2-,3,a,b,true,4,false,1,2,[{\"\"a\"\":2}],bc,\"", "1_-2-,3,a,b,true,4,false,1,2,[{\"a\":2}],bc,");
    // The first replacement reads "$125$2". There are only two groups, so this is group 1 followed
    // by 25, then group 2. In the second, two dollar signs make one, and $21 names no group and
    // stays as it is.
    expectBoth("return 'A4.pdf'.replace(/(.*)(\\.pdf)$/, '$1' + 25 + '$2') + 'a'.replace(/(a)/, '$$12$21')",
               "test = \"A425.pdf$12$21\"", "A425.pdf$12$21");
    // A value that was never set is an empty text, so only the 7 is left.
    expectBoth(
        "s.setGlobalData('shop', 'n', '7'); return s.getGlobalData('shop', 'n') + s.getGlobalData('shop', 'm')",
        "s.setGlobalData \"shop\", \"n\", \"7\"\ntest = s.getGlobalData(\"shop\", \"n\") & s.getGlobalData(\"shop\", \"m\")",
        "7");
}

TEST_F(ScriptClasses, ReadAndWriteXml)
{
    // The element is never appended, yet /job finds it: createElement already puts it into the
    // document. The ampersand must come back as it was set, and text that holds a number can be
    // read as one.
    expectBoth("const d = new Document(); const e = d.createElement('job'); e.setAttribute('kind', 'ad & more');\n"
               "e.appendElement('page').setText('7'); return d.evalToString('/job/@kind') + d.evalToNumber('/job/page')",
               "Set d = CreateObject(\"Document\")\nSet e = d.createElement(\"job\")\ne.setAttribute \"kind\", \"ad & more\"\n"
               "e.appendElement(\"page\").setText \"7\"\ntest = d.evalToString(\"/job/@kind\") & d.evalToNumber(\"/job/page\")",
               "ad & more7");
}

TEST_F(ScriptClasses, AttachAndReadMetadata)
{
    // The file declares its namespace without a prefix, while the scripts ask for jdf:JDF. The
    // dataset must know that prefix by itself, or the paths would find nothing.
    write("ticket.jdf",
          "<JDF xmlns='http://www.CIP4.org/JDFSchema_1_1' JobID='7' Start='2024-05-02T10:15:00'><Node ok='true'/></JDF>");
    // The ticket is copied to the dataset's path before setDataset attaches it. The expected text
    // is made of the number 7, "true", the year 2024 and the variable's 7.
    expectBoth(
        "const d = job.createDataset('JDF'); s.copy('" + path("ticket.jdf") +
            "', d.getPath()); job.setDataset('Order', d);\n"
            "const t = job.getDataset('Order'); return t.getNumber('/jdf:JDF/@JobID') + t.getString('//jdf:Node/@ok') + "
            "t.getDate('/jdf:JDF/@Start').getFullYear() + "
            "job.getVariableAsString('Metadata.Integer:Dataset=\"Order\",Path=\"//@JobID\"')",
        "Set d = job.createDataset(\"JDF\")\ns.copy \"" + path("ticket.jdf") +
            "\", d.getPath\njob.setDataset \"Order\", d\n"
            "Set t = job.getDataset(\"Order\")\ntest = t.getNumber(\"/jdf:JDF/@JobID\") & t.getString(\"//jdf:Node/@ok\") & "
            "Year(t.getDate(\"/jdf:JDF/@Start\")) & "
            "job.getVariableAsString(\"Metadata.Integer:Dataset=\"\"Order\"\",Path=\"\"//@JobID\"\"\")",
        "7true20247");
}

// The image for the tests that write metadata into a job's own file. Each enters it under the name
// a.png and so starts from the same bytes.
static const QByteArray png =
    QByteArray::fromBase64("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg==");

TEST_F(ScriptClasses, ChangeTheMetadataInsideAFile)
{
    // The values are read through a second dataset that is opened after finishWriting, which shows
    // that they reached the file and not just d. Items of an array count from 1. The Iptc
    // variables must give the same title and keyword, though they were set under their dc names.
    const ScriptCodeAndLangStruct code{
        "function test(s, job) { const d = job.getEmbeddedDataset(true), m = d.createDefaultMap();\n"
        "d.setLocalizedText('dc:title', m, 'A title', ''); d.setUnorderedArray('dc:subject', m); d.setString('dc:subject[1]', m, "
        "'ads');\n"
        "d.setNumber('xmp:Rating', m, 2.5, 1); const done = d.finishWriting(); const r = job.getEmbeddedDataset();\n"
        "return [done, r.getString('dc:title'), r.getArrayItemCount('dc:subject'), r.hasLeaf('xmp:Rating'), "
        "r.hasStruct('dc:none'),\n"
        "job.getVariableAsString('Iptc.Title'), job.getVariableAsString('Iptc.Keywords'), job.getVariableAsNumber("
        "'Metadata.Rational:Path=\"xmp:Rating\"')].join('|'); }",
        true};
    EXPECT_EQ(run(code, enter("a.png", png), "test").toString(), "true|A title|1|true|false|A title|ads|2.5");
}

// The XMP library would make the two texts equal.
TEST_F(ScriptClasses, ATitleKeepsItsTwoLanguages)
{
    // The second round changes only the label, but the packet is written again, and both titles
    // must survive that. Then a dataset that was written as plain text is read, where the default
    // title has a language mark of its own. Both titles have to stay apart there too.
    const ScriptCodeAndLangStruct code{
        "function titles(d, m) { return ['', 'de'].map(each => d.getLocalizedText('dc:title', m, each)); }\n"
        "function test(s, job) { let d = job.getEmbeddedDataset(true); const m = d.createDefaultMap();\n"
        "d.setLocalizedText('dc:title', m, 'One', ''); d.setLocalizedText('dc:title', m, 'Eins', 'de'); d.finishWriting();\n"
        "d = job.getEmbeddedDataset(true); d.setString('xmp:Label', m, 'a'); d.finishWriting();\n"
        "const copy = job.createDataset('XMP'); File.write(copy.getPath(), \"<x:xmpmeta xmlns:x='adobe:ns:meta/'>"
        "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
        "xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:title><rdf:Alt><rdf:li xml:lang='x-default'>Two</rdf:li>"
        "<rdf:li xml:lang='de'>Zwei</rdf:li></rdf:Alt></dc:title></rdf:Description></rdf:RDF></x:xmpmeta>\");\n"
        "job.setDataset('d', copy); return titles(job.getEmbeddedDataset(), m) + '|' + titles(job.getDataset('d'), m); }",
        true};
    EXPECT_EQ(run(code, enter("a.png", png), "test").toString(), "One,Eins|Two,Zwei");
}

TEST_F(ScriptClasses, MetadataThatCouldNotBeReadIsNotReplaced)
{
    // write uses whatever dataset d holds at the time. The one for "c" is opened while the file is
    // away, so it has seen no metadata. Its finishWriting must fail, or it would replace what "b"
    // had written. The first two answers show that one dataset can be written twice.
    const ScriptCodeAndLangStruct code{
        "function test(s, job) { let d = job.getEmbeddedDataset(true); const m = d.createDefaultMap(), path = job.getPath();\n"
        "const write = text => { d.setString('xmp:Label', m, text); return d.finishWriting(); };\n"
        "const answers = [write('a'), write('b')];\n"
        "Process.execute('mv', path, path + '.away'); d = job.getEmbeddedDataset(true); Process.execute('mv', path + '.away', "
        "path);\n"
        "return [...answers, write('c'), job.getEmbeddedDataset().getString('xmp:Label')].join(); }",
        true};
    EXPECT_EQ(run(code, enter("a.png", png), "test").toString(), "true,true,false,b");
}

TEST_F(ScriptClasses, MetadataOfAnySizeAndDepthIsSafeToRead)
{
    // The format stands in front of the content, so a reader comes across it before anything large
    // or deep.
    const auto packetWith = [](const QByteArray &content) -> QByteArray {
        return "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x='adobe:ns:meta/'>"
               "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
               "xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:format>ad</dc:format>" +
               content + "</rdf:Description></rdf:RDF></x:xmpmeta><?xpacket end='w'?>";
    };
    // The same packet is read in two ways, as a dataset of its own and as the metadata embedded in
    // the job's file. The answer has one part for each.
    const ScriptCodeAndLangStruct code{
        "function test(s, job) { const d = job.createDataset('XMP'); s.copy(job.getPath(), d.getPath()); job.setDataset('d', d);"
        "return [job.getDataset('d'), job.getEmbeddedDataset()].map(each => each.getString('dc:format')).join(); }"};
    const QByteArray large = "<dc:source>" + QByteArray(100'000, 'x') + "</dc:source>";
    // So many levels would use up the stack of a reader that calls itself for each one. The
    // expected answer is a lone comma: both readings give an empty text, and the process goes on.
    const QByteArray deep = QByteArray("<dc:a>").repeated(300'000) + QByteArray("</dc:a>").repeated(300'000);
    EXPECT_EQ(run(code, enter("large.xmp", packetWith(large)), "test").toString(), "ad,ad");
    EXPECT_EQ(run(code, enter("deep.xmp", packetWith(deep)), "test").toString(), ",");
}

// Knows no "lost", has nothing to say to a "ping", breaks off when it is asked for "half", and sends a "guest" back until he
// shows the cookie that he gets. What is posted to "echo" comes back. It answers other posts in Latin-1, and all else with its
// first line.
static QByteArray answerTo(const QByteArray &request)
{
    // Stands first, so a guest without the cookie is sent back to the same address. With the
    // cookie the request falls through to the ordinary answer at the end.
    if (request.contains("guest") && !request.contains("Cookie: seen=1"))
        return "HTTP/1.0 302 Found\r\nSet-Cookie: seen=1\r\nLocation: /guest\r\n\r\n";
    if (request.contains("lost"))
        return "HTTP/1.0 404 Lost\r\n\r\n";
    if (request.contains("ping"))
        return "HTTP/1.0 202 Accepted\r\n\r\n";
    if (request.contains("moved"))
        return "HTTP/1.0 301 Moved\r\nLocation: /\r\n\r\n";
    // Promises 10 bytes and sends 4. The connection then closes, so the client can notice that the
    // rest is missing.
    if (request.contains("half"))
        return "HTTP/1.0 200 OK\r\nContent-Length: 10\r\n\r\nhalf";
    // The slice starts with the blank line behind the request's header, so it ends the status line
    // and the header here, and the posted content follows.
    if (request.contains("echo"))
        return "HTTP/1.0 200 OK" + request.sliced(request.indexOf("\r\n\r\n"));
    // The single byte is the letter ü in Latin-1, as the XML declaration says. It isn't valid
    // UTF-8, so a client that ignores the declaration gets the name wrong.
    const QByteArray content = request.startsWith("POST") ? "<?xml version='1.0' encoding='iso-8859-1'?>"
                                                            "<Envelope><Body><name>M\xFCller</name></Body></Envelope>"
                                                          : request.split('\r').front();
    return "HTTP/1.0 200 OK\r\n\r\n" + content;
}

TEST_F(ScriptClasses, AskWebServers)
{
    // Listens before the thread starts, so the port is known and early connections wait in the
    // queue.
    QTcpServer holder;
    ASSERT_TRUE(holder.listen(QHostAddress::LocalHost));
    const QString address = QString("http://127.0.0.1:%1/").arg(holder.serverPort());
    // Declared after holder and so destroyed before it: the thread is told to stop and joined
    // while the socket is still open.
    const std::jthread server([socket = holder.socketDescriptor()](std::stop_token stop) {
        QTcpServer web;
        // This server belongs to the thread that uses it. It gets a duplicate of the descriptor
        // because both servers close theirs when they end.
        web.setSocketDescriptor(::dup(int(socket)));
        while (!stop.stop_requested()) {
            // The short wait lets the loop notice a request to stop even when nobody connects.
            if (!web.waitForNewConnection(100))
                continue;
            // Destroyed at the end of each turn, which closes the connection. For answers without
            // a Content-Length, that is how the client finds the end.
            const std::unique_ptr<QTcpSocket> client(web.nextPendingConnection());
            QByteArray request;
            // A request may arrive in pieces. One without content ends with a blank line; a post
            // is taken to be XML, so it is complete at a closing angle bracket. The loop also ends
            // when no more data comes.
            while (!request.endsWith(request.startsWith("POST") ? ">" : "\r\n\r\n") && client->waitForReadyRead())
                request += client->readAll();
            client->write(answerTo(request));
            // Without this wait the socket could be destroyed while the answer is still in its
            // buffer.
            client->waitForBytesWritten();
        }
    });
    // The server returns the request line, so the test sees the address as it was sent. Spaces,
    // the lone percent sign and ö are encoded, while %21 and %u20AC stay as they are and aren't
    // encoded twice.
    expectBoth(
        "const path = job.createPathWithName('a'); s.download('" + address + "my 5% jöb%21%u20AC', path); return File.read(path)",
        "path = job.createPathWithName(\"a\"): s.download \"" + address + "my 5% jöb%21%u20AC\", path: test = File.read(path)",
        "GET /my%205%25%20j%C3%B6b%21%u20AC HTTP/1.1");
    // Succeeds only if the download follows the redirection and sends back the cookie that came
    // with it. Without the cookie it would be redirected again and again.
    expectBoth("return s.download('" + address + "guest', job.createPathWithName('a'))",
               "test = s.download(\"" + address + "guest\", job.createPathWithName(\"a\"))", "true");
    expectBoth("return s.download('" + address + "lost', job.createPathWithName('a'))",
               "test = s.download(\"" + address + "lost\", job.createPathWithName(\"a\"))", "false");
    {
        // The braces end the shortage before the requests that follow. The server has no special
        // answer for "large", so the failure comes from the disk alone.
        const DiskShortage shortage;
        expectBoth("return s.download('" + address + "large', job.createPathWithName('a'))",
                   "test = s.download(\"" + address + "large\", job.createPathWithName(\"a\"))", "false");
        QFile target(path("large"));
        ASSERT_TRUE(target.open(QIODevice::WriteOnly));
        // A script sees only false. The same request made directly shows that the reason is the
        // missing space and not the network.
        EXPECT_EQ(sendWebRequest({.url = address + "large", .target = &target}).error, "There is not enough free disk space");
    }
    // After the 301 the request must still be a post. A GET would get its own first line back, in
    // which there is no "name>" to split at.
    for (const char *place : {"", "moved"})
        expectBoth("return SOAP.request('" + address + place + "', '<e/>').split('name>')[1]",
                   "test = Split(SOAP.request(\"" + address + place + "\", \"<e/>\"), \"name>\")(1)", "Müller</");
    // An answer that was cut off gives an empty text, so a script can't mistake the four bytes for
    // the whole.
    expectBoth("return SOAP.request('" + address + "half', '<e/>')", "test = SOAP.request(\"" + address + "half\", \"<e/>\")",
               "");
    expectBoth("return new SOAP('" + address + "').call('urn:x', 'Get').getValue()",
               "test = CreateObject(\"SOAP\", \"" + address + "\").call(\"urn:x\", \"Get\").getValue", "Müller");
    // The server accepts the call but sends no content. The script still gets an element, named
    // Body, and can call its functions.
    expectBoth("return new SOAP('" + address + "ping').call('urn:x', 'Ping').getName()",
               "test = CreateObject(\"SOAP\", \"" + address + "ping\").call(\"urn:x\", \"Ping\").getName", "Body");
    // The request comes back as the answer, so the namespaces that were sent can be read from it.
    // Without a prefix, the call and its argument are both in urn:x. With the prefix only the call
    // is, and the namespace of order is empty.
    const QString calls = "function test(s, job) { const values = new Map(); values.put('order', '7');"
                          "return ['Get', 'x:Get'].map(name => new SOAP('" +
                          address +
                          "echo').call('urn:x', name, values)"
                          ".evalToString('concat(namespace-uri(), namespace-uri(*))')).join(); }";
    EXPECT_EQ(run({calls, true}, enter("a.txt", "A"), "test").toString(), "urn:xurn:x,urn:x");
}

TEST_F(ScriptClasses, TheFontsOfSeveralJobsServeUntilTheCallEnds)
{
    // The variable belongs to the whole process. The guard is set up before the change and
    // restores it even when an assertion ends the test early.
    const QByteArray before = qgetenv("XDG_DATA_HOME");
    const auto restore = qScopeGuard([&before] { qputenv("XDG_DATA_HOME", before); });
    qputenv("XDG_DATA_HOME", path("data").toUtf8());
    const QString fonts = path("data/fonts");
    // Both entries must be there at once, so the second activation can't take away the first.
    // VBScript runs second and also expects 2, which holds only if the fonts of the first call are
    // gone by then.
    expectBoth("for (const name of ['a', 'b']) job.activateFonts(job.createPathWithName(name));"
               "return new Dir('" +
                   fonts + "').entryList().length",
               "For Each name In Array(\"a\", \"b\")\njob.activateFonts job.createPathWithName(name)\nNext\n"
               "test = UBound(CreateObject(\"Dir\", \"" +
                   fonts + "\").entryList) + 1",
               "2");
    // Nothing in the scripts removes the fonts. They go when the call ends.
    EXPECT_TRUE(QDir(fonts).isEmpty());
}

// An old program may have written it.
TEST_F(ScriptClasses, AFileWhoseNameIsNotUtf8HidesNoOther)
{
    const QString folder = path("out");
    // One name holds a byte that isn't UTF-8, which a QString couldn't pass on, so the files are
    // written with the standard library. The pattern ignores case and finds a.xml and b c.XML. The
    // count of 3 adds c.pdf; the hidden file and the odd name are in neither.
    for (const char *name : {"/a.xml", "/K\xF6ln.xml", "/b c.XML", "/c.pdf", "/.d.xml"})
        std::ofstream(folder.toStdString() + name) << "x";
    expectBoth("return new Dir('" + folder + "').entryList('*.xml').join() + s.getOutConnections().at(0).getFileCount(false)",
               "test = Join(CreateObject(\"Dir\", \"" + folder +
                   "\").entryList(\"*.xml\"), \",\") & s.getOutConnections().at(0).getFileCount(False)",
               "a.xml,b c.XML3");
    EXPECT_TRUE(FileHandler::remove(folder)); // QTemporaryDir can't.
}

TEST_F(ScriptClasses, AFileHasAMacTypeOnlyWhereTheFinderKnowsOne)
{
    // The parts have 8 + 16 + 14 = 38 bytes. The 8 bytes of codes and 24 zeros added below make up
    // the 32 behind them.
    const QByteArray header = QByteArray::fromHex("0005160700020000") + QByteArray(16, 0) +
                              QByteArray::fromHex("0001000000090000002600000020"); // 32 bytes of the Finder's, behind these 38
    // Eight zero bytes mean that no type is known. The script must then get empty texts, not texts
    // made of null characters.
    for (const QByteArray &codes : {QByteArray("TEXTttxt"), QByteArray(8, 0)}) {
        const IJT job = enter("a.txt", "A");
        // Written after enter, since the name of the companion follows from where the job's file
        // now is, and before the run that reads it.
        writeFile(AppleDouble::companionOf(job.getActiveFileName()), header + codes + QByteArray(24, 0));
        const QVariant written =
            run({"function test(s, job) { return job.getMacType() + job.getMacCreator(); }", true}, job, "test");
        EXPECT_EQ(written.toString(), codes.at(0) ? "TEXTttxt" : "");
    }
}

// Macs write the accents of their folders' names apart.
TEST_F(ScriptClasses, AJobFindsTheFolderOfItsCustomer)
{
    // A frozen flow isn't changed in place: the test clones it, renames Out and freezes the clone.
    const auto changed = flow->clone();
    const QString out = changed->getOutgoingConnections(scriptId).first().destinationId();
    changed->getFlowObject(out).getField("Name").setValue("Köln");
    // Has to happen before enter and run, which both use the member flow.
    flow = changed->freeze();
    // The script writes o and a separate diaeresis, while the folder's name has the single letter.
    // They must count as the same name for the file to arrive in Out.
    run(javaScript("job.sendToFolderFilter('Ko\u0308ln', job.getPath())"), enter("a.txt", "A"));
    EXPECT_EQ(files("out"), QStringList("a.txt: A"));
}

TEST_F(ScriptClasses, ErrorsReachTheScript)
{
    // JavaScript catches the error, while VBScript carries on after the failed line and finds the
    // message in Err. Both must get the same words.
    expectBoth("try { new Statement('x'); } catch (e) { return e.message; }",
               "On Error Resume Next\nSet q = CreateObject(\"Statement\", \"x\")\ntest = Err.Description",
               "Invalid argument passed to Statement constructor");
    // A space isn't allowed in an XML name. The message repeats the name, so the script's author
    // can find the place.
    expectBoth("try { new Document().createElement('a').setAttribute('my ad', 1); } catch (e) { return e.message; }",
               "On Error Resume Next\nSet d = CreateObject(\"Document\")\nd.createElement(\"a\").setAttribute \"my ad\", 1\n"
               "test = Err.Description",
               "An attribute can't have the name 'my ad'");
    expectBoth("try { const d = new Document(); d.createElement('a'); d.createElement('b'); } catch (e) { return e.message; }",
               "On Error Resume Next\nSet d = CreateObject(\"Document\")\nd.createElement \"a\"\nd.createElement \"b\"\n"
               "test = Err.Description",
               "The document has an outermost element already");
    // An empty path must not stand for some default folder. activateFonts raises an error, while
    // Dir.create answers false, so the text ends with both.
    expectBoth("try { job.activateFonts(''); } catch (e) { return e.message + Dir.create(''); }",
               "On Error Resume Next\njob.activateFonts \"\"\ntest = Err.Description & LCase(Dir.create(\"\"))",
               "Can't create folder ''false");
    // The mistake exists only in VBScript, where an object needs Set. The JavaScript side just
    // returns the expected text.
    expectBoth("return 'The object has no value of its own. Assign objects with Set'",
               "On Error Resume Next\nlist = s.getOutConnections\ntest = Err.Description",
               "The object has no value of its own. Assign objects with Set");
    // Resizing makes the file 20 GB long without writing that much, on file systems with sparse
    // files. File.read has to refuse by the size and not try to load it.
    const QString huge = write("huge", "");
    ASSERT_TRUE(QFile::resize(huge, 20'000'000'000));
    expectBoth("try { File.read('" + huge + "'); } catch (e) { return e.message; }",
               "On Error Resume Next\nFile.read \"" + huge + "\"\ntest = Err.Description",
               "The file '" + huge + "' is too large to be read as a whole");
    // VBScript puts a colon after "object", which is replaced here so that one expected text
    // serves both languages.
    expectBoth("try { new File(); } catch (e) { return e.message; }",
               "On Error Resume Next\nSet f = CreateObject(\"File\")\ntest = Replace(Err.Description, \": \", \" \")",
               "Can't create object 'File'");
}

// A script may end its job because there seems to be nothing in the folder or file.
TEST_F(ScriptClasses, WhatCannotBeReadIsNotTakenForEmpty)
{
    // An ordinary folder that the list below names as the point of a mount. Nothing is mounted
    // there, so it looks like a share that has dropped out.
    const QString share = path("share");
    ASSERT_TRUE(QDir().mkdir(share));
    const QString ring = path("ring");
    // The link points to itself, so following it never ends and the system reports an error.
    ASSERT_TRUE(QFile::link("ring", ring));
    KnownMounts::open(
        write("mounts.list", "<Mounts><Mount Folder=\"" + share.toUtf8() + "\" Point=\"" + share.toUtf8() + "\"/></Mounts>"));
    // The list is set through static functions and would outlast this test, so the guard opens an
    // empty one in its place.
    const auto forget = qScopeGuard([] { KnownMounts::open({}); });
    // An empty list would look like a folder without files, so both folders must raise an error
    // that names them.
    for (const QString &folder : {share, ring})
        expectBoth("try { return new Dir('" + folder + "').entryList().length; } catch (e) { return e.message; }",
                   "On Error Resume Next\nlist = CreateObject(\"Dir\", \"" + folder + "\").entryList\ntest = Err.Description",
                   "Folder '" + folder + "' can't be read");
    // The file was never created, but since its share seems to be away, its absence proves
    // nothing. read and size must therefore raise an error and not answer with an empty text or 0.
    const QString file = share + "/orders.csv";
    for (const QString &function : {"read", "size"})
        expectBoth("try { return File." + function + "('" + file + "'); } catch (e) { return e.message; }",
                   "On Error Resume Next\nfound = File." + function + "(\"" + file + "\")\ntest = Err.Description",
                   "File '" + file + "' can't be read");
    // The counterpart: where no known mount is involved, a missing file reads as empty and a
    // missing folder has no entries, without an error.
    expectBoth("return File.read('/no/such/file').length", "test = Len(File.read(\"/no/such/file\"))", "0");
    expectBoth("return new Dir('/no/such/folder').entryList().length",
               "test = UBound(CreateObject(\"Dir\", \"/no/such/folder\").entryList) + 1", "0");
}

// Whoever adds a function to a class tells in one sentence what it does.
TEST(ScriptReference, ExplainsEveryFunction)
{
    // Needs no flow or job, so it is a plain test and not one of the fixture.
    for (const ScriptClass &entry : scriptClasses()) {
        // Either of the two may be null, when a class has no such functions. It then adds no names
        // to check.
        for (const QMetaObject *members : {entry.members, entry.statics}) {
            const QStringList functions = members ? scriptFunctions(*members, FrameworkObject::staticMetaObject) : QStringList();
            // The sentence is kept as class information under the function's own name. The index
            // is -1 when there is none, and the message then names the class and the function.
            for (const QString &name : functions)
                EXPECT_GE(members->indexOfClassInfo(name.toLatin1()), 0) << entry.name.data() << '.' << name;
        }
    }
    // The page is written to memory and one of its lines is compared in full: the signature, with
    // a question mark after the optional argument, and the sentence.
    QBuffer page;
    page.open(QIODevice::WriteOnly);
    writeScriptReference(page);
    EXPECT_TRUE(page.data().contains("- `sendTo(connection, path, name?)`: Sends it over this connection."));
}

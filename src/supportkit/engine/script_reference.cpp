/*
 * Writes the script reference as Markdown: a fixed introduction, a table of variables, and a
 * section for each class in the order of the class table. Signatures and help texts are read from
 * Qt's meta-objects, so they follow the declarations of the classes. A class that shares functions
 * with another refers to it and lists only what it adds.
 */
#include "supportkit/engine/class_table.h"

#include "corekit/xml/xml_node.h"
#include "supportkit/base/lists.h"

#include <QIODevice>
#include <QMetaMethod>
#include <QMetaProperty>

using namespace Qt::StringLiterals;

namespace {

// Ends with the head of the variables table, without an empty line after it, so the rows of
// writeVariables must come next.
const QString introduction = uR"(# Script reference

What scripts of elements can use, the same in JavaScript and VBScript. A "?" marks an argument that may be left out. Lists count
from 0. This page is made from the program itself. [Writing scripts](writing-scripts.md) explains packages, properties, variables
and the two languages.

```js
function jobArrived(s, job) {
    const path = job.createPathWithExtension("txt");
    File.write(path, job.getName());
    job.sendToData(1, path);
}
```
```vb
Sub jobArrived(s, job)
    path = job.createPathWithExtension("txt")
    File.write path, job.getName
    job.sendToData 1, path
End Sub
```

## Functions that a script defines

| function | is called |
|---|---|
| `jobArrived(s, job)` | for every job that reaches the element |
| `timerFired(s)` | when the flow starts, then every 300 seconds or as `s.setTimerInterval` says |
| `isPropertyValid(s, tag, value)` | for a property whose validation is "Custom"; answers true or false |
| `isConnectionPropertyValid(s, connection, tag, value)` | the same for a property of a connection |
| `getLibraryForProperty(s, tag)` | when the designer offers values for a property; answers a list of texts |
| `getLibraryForConnectionProperty(s, connection, tag)` | the same for a property of a connection |
| `findApplicationPath(environment, atStartUp)` | to find the application that the element works with; answers its path, or an empty text |
| `initializeProcessing(environment)` | in a persistent element, before its first call; answers whether it can begin |
| `finalizeProcessing(environment)` | in a persistent element, before it ends |
| `cleanupAfterAbort(environment)` | in a persistent element, after a call that was aborted |

What a script asks for happens when its function has returned, for each job all of it or nothing. A job that is neither sent nor
failed goes to the problem jobs, unless `job.setAutoComplete(false)` lets it wait; an element without `jobArrived` lets all its jobs
wait. In a persistent element the variable `persistent` keeps its value from one call to the next.

## Variables

Properties that take variables, conditions, and `job.getVariableAsString` know these. All of them also take the
[arguments that shape a text](writing-scripts.md#variables).

| variable | type | own arguments | value |
|---|---|---|---|
)"_s;

void writeVariables(QIODevice &markdown)
{
    // The path begins with a colon, so the catalogue is a resource built into the program.
    const auto catalogue = ZECore::XmlNode::load(u":/corekit/variables.xml"_s).value();
    for (const ZECore::XmlNode &section : catalogue.children.front().children) {
        for (const ZECore::XmlNode &entry : section.children) {
            // The section gives the first half of the name: an entry Name in a section Job would
            // be written as Job.Name.
            const QString name = section.attribute(u"Name"_s) + u'.' + entry.attribute(u"Name"_s);
            // Any text in Indexed makes the variable a list; what it says doesn't matter.
            const QString type = entry.attribute(u"Type"_s) + (entry.attribute(u"Indexed"_s).isEmpty() ? u""_s : u" list"_s);
            QString arguments = entry.attribute(u"Arguments"_s, entry.attribute(u"RequiredArguments"_s));
            // The catalogue separates arguments by semicolons: "a;b" becomes "a, b".
            arguments.replace(u';', u", "_s);
            markdown.write(
                u"| `[%1]` | %2 | %3 | %4 |\n"_s.arg(name, type, arguments, entry.attribute(u"Description"_s)).toUtf8());
        }
    }
    // The empty line closes the table before the first class.
    markdown.write("\n");
}

// The type as a script's author knows it; empty for a function that returns anything or nothing.
QString typeName(QMetaType type)
{
    // Lists are pointers to objects as well, so this test has to come before the general one.
    if (type.metaObject() == &ObjectList::staticMetaObject)
        return u"list"_s;
    if (type.flags() & QMetaType::PointerToQObject) {
        // When several classes share their members, the first in the table gives the name.
        for (const ScriptClass &entry : scriptClasses())
            if (entry.members == type.metaObject())
                return entry.name;
        return u"object"_s;
    }
    switch (type.id()) {
    case QMetaType::QString:
        return u"text"_s;
    case QMetaType::Int:
    case QMetaType::Double:
        return u"number"_s;
    case QMetaType::Bool:
        return u"true or false"_s;
    case QMetaType::QStringList:
        return u"list of texts"_s;
    case QMetaType::QDateTime:
        return u"date"_s;
    // Covers void and QVariant among others; signatureOf then leaves out the arrow.
    default:
        return {};
    }
}

// The longest form of a function tells all its arguments, the shortest which of them may be left out.
QString signatureOf(const QMetaObject &members, const QString &name)
{
    // Qt lists a function once for each number of arguments it can take. For f(a, b, c = 0) these
    // are 3 and 2, so longest has three parameters, fewest is 2, and the result is f(a, b, c?).
    QMetaMethod longest;
    // Starts above any real number of parameters, so the first match replaces it.
    int fewest = 100;
    for (int i = 0; i < members.methodCount(); ++i) {
        const QMetaMethod method = members.method(i);
        if (QString::fromLatin1(method.name()) != name)
            continue;
        fewest = qMin(fewest, method.parameterCount());
        // Without the test for validity, a function that has no parameters would never be taken,
        // since 0 is not more than 0.
        if (!longest.isValid() || method.parameterCount() > longest.parameterCount())
            longest = method;
    }
    QStringList parameters;
    // Counting from 0, the parameters from position fewest on are those that the shortest form
    // lacks.
    for (int i = 0; i < longest.parameterCount(); ++i)
        parameters.append(QString::fromLatin1(longest.parameterNames().value(i)) + (i < fewest ? u""_s : u"?"_s));
    const QString result = typeName(longest.returnMetaType());
    return name + u'(' + parameters.join(", "_L1) + u')' + (result.isEmpty() ? QString() : u" → "_s + result);
}

QString helpFor(const QMetaObject &members, const QString &name)
{
    // The help is class information in the meta-object, stored under the function's name. A
    // function without any gets an empty text.
    return QString::fromUtf8(members.classInfo(members.indexOfClassInfo(name.toLatin1().constData())).value());
}

// Lists what members has beyond base. The prefix is for static functions, which scripts call on
// the class name, as in File.write.
void writeMembers(QIODevice &markdown, const QMetaObject &members, const QMetaObject &base, const QString &prefix = {})
{
    for (const QString &name : scriptFunctions(members, base))
        markdown.write(u"- `%1%2`: %3\n"_s.arg(prefix, signatureOf(members, name), helpFor(members, name)).toUtf8());
}

const ScriptClass *firstWith(const QMetaObject *members)
{
    // Classes may share a meta-object; the first in the table then stands for all of them.
    for (const ScriptClass &entry : scriptClasses())
        if (entry.members == members)
            return &entry;
    return nullptr;
}

// Another class of the page that has the same functions, or some of them.
const ScriptClass *relativeOf(const ScriptClass &entry)
{
    // Begins with the class's own members, to find an earlier class that shares them. The first of
    // such classes finds itself and goes on to its base class, so two of them never refer to each
    // other.
    for (const QMetaObject *members = entry.members; members; members = members->superClass())
        if (const ScriptClass *relative = firstWith(members); relative && relative != &entry)
            return relative;
    return nullptr;
}

void writeClass(QIODevice &markdown, const ScriptClass &entry)
{
    markdown.write(u"## %1\n\n%2"_s.arg(QString(entry.name), QString(entry.purpose)).toUtf8());
    // For a class X with the argument path this gives new X(path) and CreateObject("X", path).
    // Without arguments the comma goes too.
    if (entry.create)
        markdown.write(u" Made with `new %1(%2)`, in VBScript with `CreateObject(\"%1\"%3)`."_s
                           .arg(QString(entry.name), QString(entry.arguments),
                                entry.arguments.isEmpty() ? QString() : ", "_L1 + entry.arguments)
                           .toUtf8());
    const ScriptClass *relative = relativeOf(entry);
    // With the same members the sentence is complete and ends in a full stop; otherwise it leads
    // to the list of additions.
    if (relative)
        markdown.write(u" It has all functions of %1%2"_s
                           .arg(QString(relative->name), relative->members == entry.members ? u"."_s : u", and:"_s)
                           .toUtf8());
    markdown.write("\n\n");
    // With the relative's members as the base, its functions are not listed again.
    writeMembers(markdown, *entry.members, relative ? *relative->members : FrameworkObject::staticMetaObject);
    // Static functions are listed in full, even when the class has a relative.
    if (entry.statics)
        writeMembers(markdown, *entry.statics, FrameworkObject::staticMetaObject, entry.name + u'.');
    // Ends the list of functions. A class that only repeats another's members already has its
    // empty line from above.
    if (!relative || relative->members != entry.members)
        markdown.write("\n");
}

} // namespace

// The device must be open for writing.
void writeScriptReference(QIODevice &markdown)
{
    markdown.write(introduction.toUtf8());
    writeVariables(markdown);
    for (const ScriptClass &entry : scriptClasses())
        writeClass(markdown, entry);
}

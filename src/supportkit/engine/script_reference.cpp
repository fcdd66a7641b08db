#include "supportkit/engine/class_table.h"

#include "supportkit/objects/framework_object.h"

#include <QIODevice>
#include <QMetaMethod>
#include <QMetaProperty>

using namespace Qt::StringLiterals;

namespace {

const QString introduction = uR"(# Script reference

What scripts of elements can use, the same in JavaScript and VBScript. A "?" marks an argument that may be left out. Lists count
from 0. This page is made from the program itself.

)"_s;

QString typeName(QMetaType type) // as a script's author knows it; empty for anything or nothing
{
    if (type.flags() & QMetaType::PointerToQObject) {
        for (const ScriptClass &entry : scriptClasses())
            if (entry.members == type.metaObject())
                return entry.name;
        return type.metaObject() == &QObject::staticMetaObject ? u"object"_s : u"list"_s;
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
    default:
        return {};
    }
}

// The longest form of a function tells all its arguments, the shortest which of them may be left out.
QString signatureOf(const QMetaObject &members, const QString &name)
{
    QMetaMethod longest;
    int fewest = 100;
    for (int i = 0; i < members.methodCount(); ++i) {
        const QMetaMethod method = members.method(i);
        if (QString::fromLatin1(method.name()) != name)
            continue;
        fewest = qMin(fewest, method.parameterCount());
        if (!longest.isValid() || method.parameterCount() > longest.parameterCount())
            longest = method;
    }
    QStringList parameters;
    for (int i = 0; i < longest.parameterCount(); ++i)
        parameters.append(QString::fromLatin1(longest.parameterNames().value(i)) + (i < fewest ? u""_s : u"?"_s));
    const QString result = typeName(longest.returnMetaType());
    return name + u'(' + parameters.join(", "_L1) + u')' + (result.isEmpty() ? QString() : " → "_L1 + result);
}

QString helpFor(const QMetaObject &members, const QString &name)
{
    return QString::fromUtf8(members.classInfo(members.indexOfClassInfo(name.toLatin1().constData())).value());
}

void writeMembers(QIODevice &markdown, const QMetaObject &members, const QString &prefix)
{
    for (const QString &name : scriptFunctions(members, FrameworkObject::staticMetaObject))
        markdown.write(u"- `%1%2`: %3\n"_s.arg(prefix, signatureOf(members, name), helpFor(members, name)).toUtf8());
}

} // namespace

void writeScriptReference(QIODevice &markdown)
{
    markdown.write(introduction.toUtf8());
    for (const ScriptClass &entry : scriptClasses()) {
        markdown.write(u"## %1\n\n%2%3\n\n"_s
                           .arg(QString(entry.name), QString(entry.purpose),
                                entry.create ? u" Made with `new %1(…)`, in VBScript `CreateObject(\"%1\", …)`."_s.arg(entry.name)
                                             : QString())
                           .toUtf8());
        writeMembers(markdown, *entry.members, {});
        if (entry.statics)
            writeMembers(markdown, *entry.statics, entry.name + u'.');
        markdown.write("\n");
    }
}

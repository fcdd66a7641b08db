#pragma once

#include <QVariant>

// The most that one script may take, whichever process it runs in.
constexpr qint64 memoryOfOneScript = 1024LL * 1024 * 1024;

// What the server and a script runner say to each other. JavaScript runs in the runner, a process of its own; the objects that
// scripts use stay in the server. The two take turns: while a script runs, the runner asks and the server replies.
struct RunnerMessage
{
    // The comments list the items of each kind.
    enum class Kind : quint8 {
        // The server's first message: a map from each class name to the names of its static functions.
        Classes,

        // The runner has a fresh engine. It says so at its start, and after Reset.
        Ready,

        // The script is over, and the runner is to forget it.
        Reset,

        // These five are answered with Done or Failed.
        // Name and value of a global variable.
        SetVariable,
        // The variable's name.
        GetVariable,
        // Text and name of the script.
        Load,
        // Text and name of the expression.
        Evaluate,
        // The function's name, and the list of arguments.
        Call,

        // The result, and the ids of the objects to which the script no longer refers.
        Done,

        // The error's message, and its line.
        Failed,

        // These four are answered with Reply or Throw.
        // The class name, and the list of arguments.
        Construct,
        // An ObjectReference or a class name, the name of a function or property, and the list of arguments.
        Invoke,
        // An ObjectReference or a class name. The reply is a map from each function's name to the list of its parameters' type
        // names; a property has no list.
        Describe,
        // An ObjectReference to a File. The reply is a text with its next lines, which is empty behind the last one.
        ReadLines,

        // The value.
        Reply,

        // The message of the error that the script gets.
        Throw,
    };

    Kind kind = Kind::Ready;
    QVariantList items;

    QByteArray toBytes() const;
    static RunnerMessage fromBytes(const QByteArray &bytes);
};

// Stands for an object of the server in a message.
struct ObjectReference
{
    qint64 id = 0;

    // Objects of the same type have the same members.
    QString type;

    // The global variable that also names an argument of Call; empty for all other objects.
    QString variable;
};

QDataStream &operator<<(QDataStream &stream, const ObjectReference &reference);
QDataStream &operator>>(QDataStream &stream, ObjectReference &reference);

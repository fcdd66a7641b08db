/*
 * Turns a message into bytes and back with QDataStream, for the channel between server and runner.
 * Reading takes the fields in the order in which writing puts them, so both halves of a pair must
 * change together, in both processes.
 */
#include "scriptrunner/protocol/runner_message.h"

#include <QDataStream>
#include <QIODevice>

QByteArray RunnerMessage::toBytes() const
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << kind << items;
    return bytes;
}

RunnerMessage RunnerMessage::fromBytes(const QByteArray &bytes)
{
    // A stream finds the type of a value by its name.
    qRegisterMetaType<ObjectReference>();
    RunnerMessage message;
    QDataStream stream(bytes);
    stream >> message.kind >> message.items;
    return message;
}

QDataStream &operator<<(QDataStream &stream, const ObjectReference &reference)
{
    return stream << reference.id << reference.type << reference.variable;
}

QDataStream &operator>>(QDataStream &stream, ObjectReference &reference)
{
    return stream >> reference.id >> reference.type >> reference.variable;
}

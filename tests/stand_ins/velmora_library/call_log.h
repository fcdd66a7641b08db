#pragma once

#include <QFile>
#include <QFileInfo>
#include <QStringList>

// The library that takes the place of the three older preflight engines. It writes each call, with the sizes and values of its
// blocks, into "library-calls.txt" in NEVARO_ROOT. An input whose name holds "broken" can't be opened, and one with "warning"
// gets two warnings, one of them longer than a helper's first buffer.

constexpr int cannotOpen = 2004;

inline QString textOf(const char16_t *text)
{
    return text ? QString::fromUtf16(text) : QString("null");
}

inline QString wordOf(const QString &text)
{
    return QString(text).replace(qEnvironmentVariable("NEVARO_ROOT"), "~");
}

inline QString wordOf(const char16_t *text)
{
    return wordOf(textOf(text));
}

inline QString wordOf(int number)
{
    return QString::number(number);
}

// Returns the result for success.
template<class... Values>
int note(const char *function, const Values &...values)
{
    QFile log(qEnvironmentVariable("NEVARO_ROOT") + "/library-calls.txt");
    log.open(QIODevice::Append);
    log.write(QStringList{function, wordOf(values)...}.join(' ').toUtf8() + '\n');
    return 0;
}

inline QStringList warningsFor(const QString &input)
{
    return QFileInfo(input).fileName().contains("warning") ? QStringList{"Thin line", QString(1000, 'w')} : QStringList();
}

inline void writeText(const QString &path, const QString &text)
{
    QFile file(path);
    file.open(QIODevice::WriteOnly);
    file.write(text.toUtf8());
}

inline QString readText(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// Makes GoogleTest show Qt's texts as texts when a check fails. It is part of the tests' precompiled headers, which may come from
// another work tree. There it is another file, so "#pragma once" would let it in twice.
#ifndef NEVARO_TESTS_PRINTERS_H
#define NEVARO_TESTS_PRINTERS_H

#include <QByteArray>
#include <QString>

#include <ostream>

inline void PrintTo(const QString &text, std::ostream *out)
{
    *out << '"' << text.toStdString() << '"';
}

inline void PrintTo(const QByteArray &bytes, std::ostream *out)
{
    *out << '"' << bytes.toStdString() << '"';
}

// For the message behind a check: EXPECT_TRUE(done) << path.
inline std::ostream &operator<<(std::ostream &out, const QString &text)
{
    return out << text.toStdString();
}

#endif

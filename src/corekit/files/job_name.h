#pragma once

#include <QString>

#include <optional>

namespace ZECore {

// The names of job files: "_0000A3Q_a.pdf". A prefix has seven characters: a digit, five of 0-9 and A-Z without I, L, O
// and U, and a check character, so "_draft_v2.pdf" is no job. Needs no registry: the designer asks for every painted cell.
struct JobName
{
    static QString getPrefix(const QString &fileName); // empty when there is none
    static QString fileNameWithoutPrefix(const QString &fileName);
    static QString filePathWithoutPrefix(const QString &path);
    static QString fixupUnallowedSymbols(const QString &); // the same as sanitizeNameKeepTail
    static QString make(const QString &prefix,
                        const QString &name); // drops an old prefix, makes the name legal, at most 255 bytes

    static QString prefixFor(quint32 number);
    static std::optional<quint32> numberOf(QStringView prefix); // none: not a prefix
    static bool isPrefix(QStringView);

private:
    static constexpr char16_t prefixLetters[] = u"0123456789ABCDEFGHJKMNPQRSTVWXYZ";
};

} // namespace ZECore

#pragma once

#include <QString>

#include <optional>

namespace ZECore {

// The names of job files: "_0000A3Q_a.pdf". A prefix has seven characters: a digit, five of 0-9 and A-Z without I, L, O
// and U, and a check character, so "_draft_v2.pdf" is no job. Needs no registry: the designer asks for every painted cell.
struct JobName
{
    // Empty when the name has no prefix.
    static QString getPrefix(const QString &fileName);

    static QString fileNameWithoutPrefix(const QString &fileName);
    static QString filePathWithoutPrefix(const QString &path);

    // The same as sanitizeNameKeepTail().
    static QString fixupUnallowedSymbols(const QString &name);

    // The name of a job file: an old prefix is dropped, and the name is made legal and short enough.
    static QString make(const QString &prefix, const QString &name);

    // A name that is too long loses its middle, and a checksum in its place keeps different names apart. The prefix stays.
    static QString shortened(const QString &name, qsizetype bytes);

    // The name with its accents spelled as in the one that the job came with.
    static QString withAccentsOf(const QString &originalName, const QString &name);

    // True when the server had to change what may have told the job from others: "Proof a_b.pdf" was "a:b.pdf".
    static bool isChanged(const QString &name, const QString &originalName);

    // True when an element has cut off what may have told the job from others: "Flyer 4.pdf" was "Flyer 4.12.eps", and "page.tif"
    // was "page.001". The name of a folder has no suffix at all: "Kunde A" was "Kunde A.Meier".
    static bool isCut(const QString &name, const QString &originalName, bool isFolder);

    // "a2.pdf" for "a.pdf". Behind a digit there is a letter, too: the second "page 1.pdf" is "page 1v2.pdf", because
    // "page 12.pdf" would replace the real page 12 in the next last folder, or be replaced by it.
    static QString withVersion(const QString &name, int version);

    // "a~3F2A91C0.pdf" for "a.pdf": the name with a checksum of these bytes.
    static QString withChecksum(const QString &name, const QByteArray &bytes);

    // "a.pdf" for "a~3F2A91C0.pdf". What looks like a checksum may have been in the name from the beginning.
    static QString withoutChecksum(const QString &name);

    // The name, changed only when it has more bytes than a file name may have here: Windows and Macs count letters. Then its
    // accents are composed, and if it is still too long, a checksum replaces its end. Job names are always composed, and some
    // letters, as in Bengali, take more bytes then, so that counts, too.
    static QString fitting(const QString &name);

    static QString prefixFor(quint32 number);

    // Empty when the text is no prefix.
    static std::optional<quint32> numberOf(QStringView prefix);

    static bool isPrefix(QStringView);

private:
    static constexpr char16_t prefixLetters[] = u"0123456789ABCDEFGHJKMNPQRSTVWXYZ";
};

} // namespace ZECore

/*
 * Builds and takes apart job file names of the form "_" + prefix + "_" + name. The prefix encodes
 * a number and ends in a check letter, so that an ordinary name with underscores is hardly ever
 * taken for one; all methods that strip or read a prefix rely on that test. Other methods keep
 * names within a limit counted in UTF-8 bytes, or compare a name with the one it was made from.
 * Everything works on text alone, and no file is touched.
 */
#include "corekit/files/job_name.h"

#include "corekit/text/name_text.h"

#include <QFileInfo>

#include <algorithm>
#include <climits>

#include <zlib.h>

namespace ZECore {

namespace {

constexpr int prefixLength = 7;
// With the "._" of a companion from a Mac in front it must still be a name.
constexpr int longestNameInBytes = 253;
// Counts the dot. A longer ending is treated as part of the name.
constexpr int longestSuffixInLetters = 16;

// How much of the end of a shortened name stays. Page numbers and versions stand there.
constexpr int keptLetters = 16;

bool isOwnName(QStringView name)
{
    // At least one letter must follow the second underscore, so a prefix alone is no job name.
    return name.size() > prefixLength + 2 && name[0] == u'_' && name[prefixLength + 1] == u'_' &&
           JobName::isPrefix(name.mid(1, prefixLength));
}

// "a" and ".pdf".
std::pair<QString, QString> splitOffSuffix(const QString &name)
{
    const qsizetype dot = name.lastIndexOf(u'.');
    // The dot of ".pdf" stands at 0, so the whole is the base and the suffix is empty.
    if (dot <= 0 || name.size() - dot > longestSuffixInLetters)
        return {name, {}};
    return {name.left(dot), name.mid(dot)};
}

// Nine characters whatever the content, since the number is padded with zeros: 1A2B gives
// "~00001A2B". withoutChecksum() counts on this length.
QString checksumText(const QByteArray &bytes)
{
    const uLong sum = ::crc32(0, reinterpret_cast<const Bytef *>(bytes.constData()), uInt(bytes.size()));
    return u'~' + QString::number(sum, 16).toUpper().rightJustified(8, u'0');
}

// The front gives way where both do not fit.
QString joinWithin(QString front, const QString &end, qsizetype bytes)
{
    // Each UTF-16 unit takes at least one byte, so more units than bytes can never fit; this
    // spares the loop below many rounds. The end is never cut and must fit by itself.
    front.truncate(bytes);
    while (!front.isEmpty() && front.toUtf8().size() + end.toUtf8().size() > bytes)
        front.chop(front.back().isLowSurrogate() ? 2 : 1);
    return front + end;
}

// A name of 300 plain letters ending in ".pdf", with 253 bytes allowed, keeps its first 223
// letters; then come 9 of checksum, "~", the last 16 of the base and ".pdf". The checksum covers
// the whole name, so that names differing only in the lost middle stay apart.
QString shortenInTheMiddle(const QString &name, qsizetype bytes)
{
    const QByteArray whole = name.toUtf8();
    if (whole.size() <= bytes)
        return name;
    const auto [base, suffix] = splitOffSuffix(name);
    // Needs a base of at least 16 letters, so callers must not pass a very small limit.
    qsizetype cut = base.size() - keptLetters;
    // Steps back so that a surrogate pair is not split.
    if (base[cut].isLowSurrogate())
        --cut;
    return joinWithin(base.left(cut), checksumText(whole) + u'~' + base.mid(cut) + suffix, bytes);
}

} // namespace

// Writes the number in base 32, last digit first, and the check letter at the end. Number 33 has
// the digits 0 0 0 0 1 1; with weights 2 to 7 the sum is 6 + 7 = 13, which picks the letter at
// index 13. The weights differ by place, so swapped letters usually show. The first digit runs
// only to 9, so prefixes repeat from 335,544,320 on.
QString JobName::prefixFor(quint32 number)
{
    QString prefix(prefixLength, u'0');
    quint32 sum = 0;
    for (int i = prefixLength - 2; i >= 0; --i) {
        const quint32 digit = i == 0 ? number % 10 : number % 32;
        number /= 32;
        prefix[i] = prefixLetters[digit];
        sum += digit * quint32(i + 2);
    }
    prefix[prefixLength - 1] = prefixLetters[sum % 31];
    return prefix;
}

std::optional<quint32> JobName::numberOf(QStringView prefix)
{
    if (prefix.size() != prefixLength)
        return std::nullopt;
    quint32 number = 0;
    for (const QChar letter : prefix.first(prefixLength - 1)) {
        const qsizetype digit = QStringView(prefixLetters).indexOf(letter);
        if (digit < 0)
            return std::nullopt;
        // Six digits of 5 bits make 30, so this cannot overflow.
        number = number * 32 + quint32(digit);
    }
    // Encoding the number again checks the last letter and the range of the first in one
    // comparison.
    return prefix[0].isDigit() && prefixFor(number) == prefix ? std::optional(number) : std::nullopt;
}

bool JobName::isPrefix(QStringView text)
{
    return numberOf(text).has_value();
}

QString JobName::getPrefix(const QString &fileName)
{
    return isOwnName(fileName) ? fileName.mid(1, prefixLength) : QString();
}

QString JobName::fileNameWithoutPrefix(const QString &fileName)
{
    // "_draft12_a.pdf" stays whole, because "draft12" is no valid prefix.
    return isOwnName(fileName) ? fileName.mid(prefixLength + 2) : fileName;
}

QString JobName::filePathWithoutPrefix(const QString &path)
{
    const QFileInfo info(path);
    // Cut from the text itself, so the folder part stays exactly as it was given.
    const QString folder = path.left(path.size() - info.fileName().size());
    return folder + fileNameWithoutPrefix(info.fileName());
}

QString JobName::fixupUnallowedSymbols(const QString &name)
{
    return sanitizeNameKeepTail(name);
}

QString JobName::make(const QString &prefix, const QString &name)
{
    // An old prefix goes first, so that two never pile up. Symbols are replaced before shortening,
    // as that may change the length.
    return shortened(u'_' + prefix + u'_' + fixupUnallowedSymbols(fileNameWithoutPrefix(name)), longestNameInBytes);
}

QString JobName::shortened(const QString &name, qsizetype bytes)
{
    const QString plain = fileNameWithoutPrefix(name);
    // The prefix with its underscores, or nothing; it is never shortened but counts towards the
    // limit.
    const QString front = name.chopped(plain.size());
    return front + shortenInTheMiddle(plain, bytes - front.size());
}

// Gives back the original's spelling when the name differs from it only by composed accents. For
// "é.pdf" the second round fits, for "é.pdf.zip" the first.
QString JobName::withAccentsOf(const QString &originalName, const QString &name)
{
    const auto [base, suffix] = splitOffSuffix(name);
    // "a.pdf.zip" holds the whole name of "a.pdf".
    for (const QString &original : {originalName, splitOffSuffix(originalName).first}) {
        const bool isSame = original.normalized(QString::NormalizationForm_C) == base;
        // Separate accents take more bytes than composed letters, so the limit is tested again.
        if (isSame && (original + suffix).toUtf8().size() <= longestNameInBytes)
            return original + suffix;
    }
    return name;
}

bool JobName::isChanged(const QString &name, const QString &originalName)
{
    const QString changed = fixupUnallowedSymbols(originalName);
    // Looks for the base anywhere in the name, since a prefix may stand before it and a version
    // behind it.
    return changed != originalName.normalized(QString::NormalizationForm_C) &&
           splitOffSuffix(name).first.contains(splitOffSuffix(changed).first);
}

bool JobName::isCut(const QString &name, const QString &originalName, bool isFolder)
{
    const QString whole = fixupUnallowedSymbols(originalName);
    const auto [base, suffix] = splitOffSuffix(whole);
    // Also true without a suffix. The ".12" of "Flyer 4.12" belongs to the name and must not be
    // dropped.
    const bool isNumber = std::ranges::all_of(suffix.mid(1), [](QChar letter) { return letter.isDigit(); });
    const QString original = isFolder || isNumber ? whole : base;
    // In last folders, accents from a Mac are letters of their own again.
    const QString present = name.normalized(QString::NormalizationForm_C);
    // "Flyer 4.pdf.zip" was "Flyer 4.12.eps", too.
    const auto [packed, packing] = splitOffSuffix(present);
    const QString unpacked = packing == u".zip" ? packed : present;
    // In that example the original is "Flyer 4.12" and the unpacked base "Flyer 4": the name does
    // not begin with the first, which does begin with "Flyer 4.", so it was cut. "Flyer 4.12.pdf"
    // was not.
    return !present.startsWith(original) && original.startsWith(splitOffSuffix(unpacked).first + u'.');
}

QString JobName::withVersion(const QString &name, int version)
{
    const auto [base, suffix] = splitOffSuffix(name);
    // "Flyer.pdf" becomes "Flyer2.pdf", but "Flyer 4.pdf" becomes "Flyer 4v2.pdf", as "42" would
    // read as another number.
    const QString separator = !base.isEmpty() && base.back().isDigit() ? QStringLiteral("v") : QString();
    return base + separator + QString::number(version) + suffix;
}

QString JobName::withChecksum(const QString &name, const QByteArray &bytes)
{
    const auto [base, suffix] = splitOffSuffix(name);
    return joinWithin(base, checksumText(bytes) + suffix, longestNameInBytes);
}

QString JobName::withoutChecksum(const QString &name)
{
    const auto [base, suffix] = splitOffSuffix(name);
    const qsizetype end = base.size() - checksumText({}).size();
    // "Flyer~0A1B2C3D.pdf" becomes "Flyer.pdf". A base that is nothing but a checksum stays, or no
    // name would be left.
    return end > 0 && base[end] == u'~' ? base.left(end) + suffix : name;
}

// Changes as little as possible: the name stays if it fits, is composed if that is enough, and
// only otherwise loses its end to a checksum. A hundred "é" with separate accents take 300 bytes,
// composed 200.
QString JobName::fitting(const QString &name)
{
    const QString composed = name.normalized(QString::NormalizationForm_C);
    const QByteArray bytes = composed.toUtf8();
    if (bytes.size() > NAME_MAX)
        return withChecksum(composed, bytes);
    return name.toUtf8().size() > NAME_MAX ? composed : name;
}

} // namespace ZECore

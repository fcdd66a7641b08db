#include "corekit/files/job_name.h"

#include "corekit/text/name_text.h"

#include <QFile>
#include <QFileInfo>

namespace ZECore {

namespace {

constexpr int prefixLength = 7;
constexpr int longestName = 255; // bytes

bool isOwnName(QStringView name)
{
    return name.size() > prefixLength + 2 && name[0] == u'_' && name[prefixLength + 1] == u'_' &&
           JobName::isPrefix(name.mid(1, prefixLength));
}

} // namespace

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
        number = number * 32 + quint32(digit);
    }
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
    return isOwnName(fileName) ? fileName.mid(prefixLength + 2) : fileName;
}

QString JobName::filePathWithoutPrefix(const QString &path)
{
    const QFileInfo info(path);
    const QString folder = path.left(path.size() - info.fileName().size());
    return folder + fileNameWithoutPrefix(info.fileName());
}

QString JobName::fixupUnallowedSymbols(const QString &name)
{
    return sanitizeNameKeepTail(name);
}

QString JobName::make(const QString &prefix, const QString &name)
{
    const QString front = u'_' + prefix + u'_';
    return front + shortenName(fixupUnallowedSymbols(fileNameWithoutPrefix(name)), longestName - int(front.size()));
}

} // namespace ZECore

#include "corekit/ftp/ftp_listing.h"

#include "platform/local_time.h"

#include <QLocale>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// A name from a server must not lead out of its folder.
std::optional<FtpItem> checked(const FtpItem &item)
{
    const bool isPlain = !item.name.isEmpty() && item.name != u"." && item.name != u".." && !item.name.contains(u'/');
    return isPlain ? std::optional(item) : std::nullopt;
}

QDateTime parseMlsdTime(const QByteArray &value)
{
    static const QString format = u"yyyyMMddhhmmss"_s;
    QDateTime time = QDateTime::fromString(QString::fromLatin1(value.left(format.size())), format);
    time.setTimeSpec(Qt::UTC);
    return time.toLocalTime();
}

// "May  2 10:15" has no year: it is the latest such day, by a clock that may be a day behind the server's.
QDateTime parseListTime(const QString &month, int day, const QString &yearOrTime)
{
    static const QStringList months = u"jan feb mar apr may jun jul aug sep oct nov dec"_s.split(u' ');
    constexpr int mostYearsBetweenLeapDays = 8;
    const int number = std::max(1, int(months.indexOf(month.toLower())) + 1);
    if (!yearOrTime.contains(u':'))
        return QDate(yearOrTime.toInt(), number, day).startOfDay();
    const QDateTime tomorrow = QDateTime::currentDateTime().addDays(1);
    const QTime time = QTime::fromString(yearOrTime, u"h:mm"_s);
    for (int year = tomorrow.date().year(); year >= tomorrow.date().year() - mostYearsBetweenLeapDays; --year) {
        const QDateTime moment = platform::localTime(QDate(year, number, day), time);
        if (moment.isValid() && moment <= tomorrow)
            return moment;
    }
    return {};
}

// drwxr-xr-x  2 anna  press  4096 May  2 10:15 name
// drwxr-xr-x  2 anna  press  4096 2024-05-02 10:15 name
// The size begins where its digits begin, and no blank is given back: otherwise a long line of digits or blanks takes for ever.
std::optional<FtpItem> parseUnixLine(const QString &line)
{
    static const QRegularExpression pattern(uR"(^(?<kind>[-dlbcps])[-rwxsStTl+.@]{9,11}\s+\d+\s++.*?(?<!\d)(?<size>\d++)\s+)"
                                            uR"((?:(?<month>[A-Za-z]{3})\s+(?<day>\d{1,2})\s+(?<yearOrTime>\d{4}|\d{1,2}:\d{2})|)"
                                            uR"((?<date>\d{4}-\d\d-\d\d) (?<time>\d\d:\d\d)) (?<name>.+)$)"_s);
    const QRegularExpressionMatch match = pattern.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    const QDate date = QDate::fromString(match.captured(u"date"), Qt::ISODate);
    const QTime time = QTime::fromString(match.captured(u"time"), u"hh:mm"_s);
    FtpItem item{.isDir = match.captured(u"kind") == u"d",
                 .name = match.captured(u"name"),
                 .size = match.captured(u"size").toLongLong(),
                 .modified = match.hasCaptured(u"date") ? platform::localTime(date, time)
                                                        : parseListTime(match.captured(u"month"), match.captured(u"day").toInt(),
                                                                        match.captured(u"yearOrTime"))};
    if (match.captured(u"kind") == u"l") { // A link shows where it leads to, and its own size.
        item.name = item.name.section(u" -> "_s, 0, 0);
        item.size = FtpItem::unknownSize;
    }
    return item;
}

// 05-02-24  10:15AM       <DIR>          name
// The names begin in one column, and may begin with blanks.
std::optional<FtpItem> parseDosLine(const QString &line)
{
    constexpr int centuryOfShortYears = 2000;
    static const QRegularExpression pattern(
        uR"(^(?<month>\d{2})-(?<day>\d{2})-(?<year>\d{2}|\d{4})\s+(?<time>\d{2}:\d{2}(?:[AP]M)?)\s+)"
        uR"((?:(?<kind><\w+>)\s{1,10}|(?<bytes>\d+) )(?<name>.+)$)"_s);
    const QRegularExpressionMatch match = pattern.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    const QString year = match.captured(u"year");
    const QString time = match.captured(u"time");
    const QDate day(year.toInt() + (year.size() == 2 ? centuryOfShortYears : 0), match.captured(u"month").toInt(),
                    match.captured(u"day").toInt());
    const bool isDir = match.hasCaptured(u"kind"); // Also "<JUNCTION>".
    return FtpItem{.isDir = isDir,
                   .name = match.captured(u"name"),
                   .size = isDir ? FtpItem::unknownSize : match.captured(u"bytes").toLongLong(),
                   .modified =
                       platform::localTime(day, QLocale::c().toTime(time, time.endsWith(u'M') ? u"hh:mmAP"_s : u"hh:mm"_s))};
}

} // namespace

std::optional<FtpItem> parseMlsdLine(const QByteArray &line)
{
    const qsizetype space = line.indexOf(' ');
    if (space < 0)
        return std::nullopt;
    FtpItem item;
    item.name = QString::fromLatin1(line.mid(space + 1));
    QByteArray type;
    for (const QByteArray &fact : line.left(space).split(';')) {
        const QByteArray key = fact.left(fact.indexOf('=')).toLower();
        const QByteArray value = fact.mid(fact.indexOf('=') + 1);
        if (key == "type")
            type = value.toLower();
        else if (key == "size")
            item.size = value.toLongLong();
        else if (key == "modify")
            item.modified = parseMlsdTime(value);
    }
    if (type == "cdir" || type == "pdir")
        return std::nullopt;
    item.isDir = type == "dir";
    if (type.startsWith("os.unix=s")) // "slink" or "symlink": the size is that of the link.
        item.size = FtpItem::unknownSize;
    return checked(item);
}

std::optional<FtpItem> parseListLine(const QByteArray &line)
{
    const QString text = QString::fromLatin1(line);
    if (const auto item = parseUnixLine(text))
        return checked(*item);
    if (const auto item = parseDosLine(text))
        return checked(*item);
    return std::nullopt;
}

bool isEntryLine(const QByteArray &line)
{
    if (line.startsWith('+') && line.contains('\t')) // EPLF: "+i8388621.48594,m825718503,r,s280,\ta.pdf"
        return true;
    constexpr int fewestWords = 4; // A date, a time, a size and a name.
    const QByteArray words = line.simplified();
    const bool hasNumbers = std::ranges::any_of(words, [](char c) { return c >= '0' && c <= '9'; });
    const bool isTotal = words.toLower().startsWith("total");
    return hasNumbers && !isTotal && words.count(' ') + 1 >= fewestWords && !line.endsWith(" .") && !line.endsWith(" ..");
}

} // namespace ZECore

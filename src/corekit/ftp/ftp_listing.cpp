#include "corekit/ftp/ftp_listing.h"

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
    QDateTime time = QDateTime::fromString(QString::fromLatin1(value.left(14)), u"yyyyMMddhhmmss"_s);
    time.setTimeSpec(Qt::UTC);
    return time.toLocalTime();
}

// "May  2 10:15" has no year: it is the latest such day.
QDateTime parseListTime(const QString &month, int day, const QString &yearOrTime)
{
    static const QString months = u"janfebmaraprmayjunjulaugsepoctnovdec"_s;
    const int number = int(months.indexOf(month.left(3).toLower())) / 3 + 1;
    const bool hasTime = yearOrTime.contains(u':');
    const QDateTime now = QDateTime::currentDateTime();
    QDateTime time(QDate(hasTime ? now.date().year() : yearOrTime.toInt(), number, day),
                   hasTime ? QTime::fromString(yearOrTime.rightJustified(5, u'0'), u"hh:mm"_s) : QTime(0, 0));
    return time > now.addDays(1) ? time.addYears(-1) : time;
}

} // namespace

std::optional<FtpItem> parseMlsdLine(const QByteArray &line)
{
    const qsizetype space = line.indexOf(' ');
    if (space < 0)
        return std::nullopt;
    FtpItem item;
    item.name = QString::fromLatin1(line.mid(space + 1));
    for (const QByteArray &fact : line.left(space).split(';')) {
        const QByteArray key = fact.left(fact.indexOf('=')).toLower(), value = fact.mid(fact.indexOf('=') + 1);
        if (key == "type" && (value.toLower() == "cdir" || value.toLower() == "pdir"))
            return std::nullopt;
        if (key == "type")
            item.isDir = value.toLower() == "dir";
        else if (key == "size")
            item.size = value.toLongLong();
        else if (key == "modify")
            item.modified = parseMlsdTime(value);
    }
    return checked(item);
}

std::optional<FtpItem> parseListLine(const QByteArray &line)
{
    // drwxr-xr-x  2 anna  press  4096 May  2 10:15 name
    static const QRegularExpression unixLine(QStringLiteral("^([-dlbcps])[-rwxsStTl+.@]{9,11}\\s+\\d+\\s+.*?(\\d+)\\s+([A-Za-z]{"
                                                            "3})\\s+(\\d{1,2})\\s+(\\d{4}|\\d{1,2}:\\d{2}) (.+)$"));
    // 05-02-24  10:15AM  <DIR>  name
    static const QRegularExpression dosLine(
        u"^(\\d{2})-(\\d{2})-(\\d{2}|\\d{4})\\s+(\\d{2}:\\d{2})([AP]M)?\\s+(<DIR>|\\d+)\\s+(.+)$"_s);
    const QString text = QString::fromLatin1(line);
    FtpItem item;
    if (const auto match = unixLine.match(text); match.hasMatch()) {
        item.isDir = match.captured(1) == u"d";
        item.size = match.captured(2).toLongLong();
        item.modified = parseListTime(match.captured(3), match.captured(4).toInt(), match.captured(5));
        item.name = match.captured(6);
        if (match.captured(1) == u"l") { // A link shows where it leads to, and its own size.
            item.name = item.name.section(u" -> "_s, 0, 0);
            item.size = FtpItem::unknownSize;
        }
        return checked(item);
    }
    if (const auto match = dosLine.match(text); match.hasMatch()) {
        const int year = match.captured(3).toInt();
        QTime time = QTime::fromString(match.captured(4), u"hh:mm"_s);
        if ((match.captured(5) == u"PM" && time.hour() < 12) || (match.captured(5) == u"AM" && time.hour() == 12))
            time = time.addSecs(12 * 3600);
        item.isDir = match.captured(6) == u"<DIR>";
        item.size = item.isDir ? FtpItem::unknownSize : match.captured(6).toLongLong();
        item.modified =
            QDateTime(QDate(year < 100 ? 2000 + year : year, match.captured(1).toInt(), match.captured(2).toInt()), time);
        item.name = match.captured(7);
        return checked(item);
    }
    return std::nullopt;
}

} // namespace ZECore

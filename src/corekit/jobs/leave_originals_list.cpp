#include "corekit/jobs/leave_originals_list.h"

#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/text/cdata_fixer.h"
#include "corekit/xml/xml_node.h"
#include "platform/file_replacement.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTimeZone>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// The file is rewritten when it has this many more outdated lines than entries.
constexpr int toleratedOutdatedLines = 16;
constexpr int outdatedLinesWhileInUse = 10'000;

const QString momentKey = u"FileMoment"_s;
const QString fingerprintKey = u"Fingerprint"_s;

QByteArray toLine(const XmlNode &node)
{
    return node.toXml(0).trimmed() + '\n';
}

QByteArray headLine(const QString &backing)
{
    XmlNode head{u"LeaveOriginalsList"_s};
    return toLine(head.setAttribute(u"Backing"_s, backing));
}

// XML can't hold every character of a file name. Such a name is escaped, and marked as escaped.
XmlNode entryNode(const QString &kind, const QString &entry)
{
    XmlNode node{kind};
    if (!CDATAFixer::isNeededFor(entry))
        return node.setAttribute(u"Path"_s, entry);
    return node.setAttribute(u"Path"_s, CDATAFixer::encodeCDATASection(entry)).setAttribute(u"Escaped"_s, u"Yes"_s);
}

QString entryOf(const XmlNode &node)
{
    const QString path = node.attribute(u"Path"_s);
    return node.attribute(u"Escaped"_s) == u"Yes" ? CDATAFixer::decodeCDATASection(path) : path;
}

bool isWholeMinute(QTime time)
{
    return time.second() == 0 && time.msec() == 0;
}

// Where daylight saving begins at midnight, that day begins at one o'clock.
bool isDayAlone(const QDateTime &time)
{
    return time == time.date().startOfDay();
}

// Of a file that is older than half a year, FTP servers tell the day alone. They tell the time of day of a recent one, but no
// year; that is guessed by our clock, which may have been wrong.
bool isSameInListing(const QDateTime &known, const QDateTime &listed)
{
    const QDate day = known.date();
    if (day.day() != listed.date().day() || day.month() != listed.date().month())
        return false;
    const bool mayBeGuessed = isWholeMinute(known.time()) && !isDayAlone(known);
    if (isDayAlone(listed))
        return mayBeGuessed || day.year() == listed.date().year();
    return isWholeMinute(listed.time()) && listed.time() == known.time();
}

// Many archives, and some disks, keep no fraction of a second.
bool isSameMoment(qint64 known, qint64 modified)
{
    constexpr qint64 second = 1000;
    return modified == known || modified == known / second * second;
}

// Some servers and file systems show all their times an hour later while daylight saving is in force. New content would have a
// time after the last change of the clocks. Where ours never change, those of the server may: most do as in Europe or in America.
bool isMovedByDaylightSaving(const QDateTime &known, const QDateTime &modified)
{
    constexpr qint64 hour = 3'600'000;
    const auto shown = [](const QDateTime &time) { return QDateTime(time.date(), time.time(), Qt::UTC); };
    if (std::abs(shown(known).msecsTo(shown(modified))) != hour)
        return false;
    const QTimeZone zones[] = {QTimeZone::systemTimeZone(), QTimeZone("Europe/Berlin"), QTimeZone("America/New_York")};
    return std::ranges::any_of(zones, [&](const QTimeZone &zone) {
        const QDateTime change = zone.nextTransition(std::max(known, modified)).atUtc;
        return change.isValid() && change <= QDateTime::currentDateTimeUtc();
    });
}

} // namespace

// Lists of earlier versions hold no moments and no fingerprints.
LeaveOriginalsList::Entry LeaveOriginalsList::readEntry(const XmlNode &node)
{
    const QString date = node.attribute(u"FileDate"_s);
    const QString moment = node.attribute(momentKey, QString::number(fromStampTime(date).toMSecsSinceEpoch()));
    return {date, moment.toLongLong(), node.attribute(u"FileSize"_s).toLongLong(), node.attribute(fingerprintKey)};
}

QByteArray LeaveOriginalsList::lineOf(const QString &path, const Entry &entry)
{
    XmlNode file = entryNode(u"File"_s, path);
    file.setAttribute(u"FileDate"_s, entry.date).setAttribute(momentKey, QString::number(entry.moment));
    file.setAttribute(u"FileSize"_s, QString::number(entry.size));
    if (!entry.fingerprint.isEmpty())
        file.setAttribute(fingerprintKey, entry.fingerprint);
    return toLine(file);
}

std::shared_ptr<LeaveOriginalsList> LeaveOriginalsList::shared(const QString &file)
{
    static std::mutex mutex;
    static QHash<QString, std::weak_ptr<LeaveOriginalsList>> lists;
    const std::lock_guard lock(mutex);
    auto list = lists.value(file).lock();
    if (!list) {
        list.reset(new LeaveOriginalsList(file));
        lists.insert(file, list);
    }
    return list;
}

std::shared_ptr<LeaveOriginalsList> LeaveOriginalsList::open(const QString &file)
{
    auto list = shared(file);
    return list->read() ? list : nullptr;
}

std::shared_ptr<LeaveOriginalsList> LeaveOriginalsList::openOrCreate(const QString &file, const QString &backing)
{
    const auto list = open(file);
    if (!list && QFileInfo::exists(file))
        return nullptr;
    // Users also write a path with a slash at its end.
    const bool isSamePlace = list && QDir::cleanPath(list->getBackingFolderPath()) == QDir::cleanPath(backing);
    return isSamePlace ? list : create(file, backing);
}

std::shared_ptr<LeaveOriginalsList> LeaveOriginalsList::create(const QString &file, const QString &backing)
{
    auto list = shared(file);
    const std::lock_guard lock(list->m_mutex);
    return QDir().mkpath(QFileInfo(file).path()) && list->rewrite(backing, {}) ? list : nullptr;
}

bool LeaveOriginalsList::read()
{
    const std::lock_guard lock(m_mutex);
    const std::optional<QByteArray> content = FileHandler::readFile(m_file);
    if (!content)
        return false;
    QList<QByteArray> lines = content->trimmed().split('\n');
    const auto head = XmlNode::parse(lines.takeFirst().trimmed());
    if (!head || head->name != u"LeaveOriginalsList")
        return false;
    m_backing = head->attribute(u"Backing"_s);
    m_entries.clear();
    bool isWhole = content->endsWith('\n');
    for (const QByteArray &line : std::as_const(lines)) {
        const auto entry = XmlNode::parse(line.trimmed());
        isWhole = isWhole && entry;
        // A killed server may leave half a line. The file is rewritten below, so that nothing is appended to it.
        if (!entry)
            continue;
        const QString path = entryOf(*entry);
        if (entry->name == u"File") {
            isWhole = isWhole && !entry->attribute(momentKey).isEmpty();
            m_entries.insert(path, readEntry(*entry));
        } else if (entry->name == u"Removed") {
            m_entries.remove(path);
        }
    }
    // A failure loses nothing: the file that stays holds the same entries.
    m_lines = lines.size();
    if (!isWhole || m_lines > 2 * m_entries.size() + toleratedOutdatedLines)
        (void)rewrite(m_backing, m_entries);
    return true;
}

bool LeaveOriginalsList::rewrite(const QString &backing, const QHash<QString, Entry> &entries)
{
    platform::FileReplacement file(m_file);
    if (!file.open(QIODevice::WriteOnly))
        return false;
    file.write(headLine(backing));
    for (auto entry = entries.cbegin(); entry != entries.cend(); ++entry)
        file.write(lineOf(entry.key(), *entry));
    if (!file.flush() || !file.commit())
        return false;
    m_backing = backing;
    m_entries = entries;
    m_lines = entries.size();
    return true;
}

// Half a line on a full disk would spoil the next one.
bool LeaveOriginalsList::append(const QByteArray &line)
{
    // Where originals are removed, each leaves two lines here and no entry.
    if (++m_lines > 2 * m_entries.size() + outdatedLinesWhileInUse)
        (void)rewrite(m_backing, m_entries);
    QFile file(m_file);
    if (!file.open(QIODevice::WriteOnly | QIODevice::Append | QIODevice::Unbuffered))
        return false;
    const qint64 end = file.size();
    if (file.write(line) == line.size())
        return true;
    (void)file.resize(end);
    return false;
}

QString LeaveOriginalsList::getBackingFolderPath() const
{
    const std::lock_guard lock(m_mutex);
    return m_backing;
}

bool LeaveOriginalsList::moveTo(const QString &backing)
{
    const std::lock_guard lock(m_mutex);
    return rewrite(backing, m_entries);
}

bool LeaveOriginalsList::hasFile(const QString &entry) const
{
    const std::lock_guard lock(m_mutex);
    return m_entries.contains(entry);
}

bool LeaveOriginalsList::hasChanged(const QString &entry, const QDateTime &modified, qint64 size,
                                    const QString &fingerprint) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = m_entries.constFind(entry);
    if (found == m_entries.cend() || (!fingerprint.isEmpty() && found->fingerprint == fingerprint))
        return false;
    if (found->size != size)
        return true;
    // The date is what a clock showed, and the moment does not depend on it. When this machine gets another time zone, files on
    // its disks keep their moments, and those on FTP servers that tell no zone keep their dates.
    if (found->date == stampTime(modified) || isSameMoment(found->moment, modified.toMSecsSinceEpoch()))
        return false;
    const QDateTime known = fromStampTime(found->date);
    return !isSameInListing(known, modified) && !isMovedByDaylightSaving(known, modified);
}

bool LeaveOriginalsList::addFile(const QString &entry, const QDateTime &modified, qint64 size, const QString &fingerprint)
{
    const std::lock_guard lock(m_mutex);
    const Entry added{stampTime(modified), modified.toMSecsSinceEpoch(), size, fingerprint};
    m_entries.insert(entry, added);
    return append(lineOf(entry, added));
}

void LeaveOriginalsList::removeFile(const QString &entry)
{
    const std::lock_guard lock(m_mutex);
    if (!m_entries.remove(entry))
        return;
    (void)append(toLine(entryNode(u"Removed"_s, entry)));
}

bool LeaveOriginalsList::addAll(const LeaveOriginalsList &other)
{
    const std::scoped_lock lock(m_mutex, other.m_mutex);
    QHash<QString, Entry> all = m_entries;
    all.insert(other.m_entries);
    return rewrite(m_backing, all);
}

bool LeaveOriginalsList::clear()
{
    const std::lock_guard lock(m_mutex);
    return rewrite(m_backing, {});
}

QStringList LeaveOriginalsList::getStoredFilesPath() const
{
    const std::lock_guard lock(m_mutex);
    return m_entries.keys();
}

} // namespace ZECore

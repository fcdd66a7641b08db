#include "corekit/jobs/leave_originals_list.h"

#include "corekit/base/time_text.h"
#include "corekit/xml/xml_node.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSaveFile>

namespace ZECore {

namespace {

QByteArray headLine(const QString &backing)
{
    XmlNode head{QStringLiteral("LeaveOriginalsList")};
    return head.setAttribute(QStringLiteral("Backing"), backing).toXml(0).trimmed() + '\n';
}

QByteArray fileLine(const QString &entry, const QString &date, qint64 size)
{
    XmlNode file{QStringLiteral("File")};
    return file.setAttribute(QStringLiteral("Path"), entry)
               .setAttribute(QStringLiteral("FileDate"), date)
               .setAttribute(QStringLiteral("FileSize"), QString::number(size))
               .toXml(0)
               .trimmed() +
           '\n';
}

} // namespace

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

std::shared_ptr<LeaveOriginalsList> LeaveOriginalsList::create(const QString &file, const QString &backing)
{
    auto list = shared(file);
    const std::lock_guard lock(list->mutex_);
    if (!QDir().mkpath(QFileInfo(file).path()) || !write(file, backing, {}))
        return nullptr; // what the list knows stays: its folder may be running
    list->backing_ = backing;
    list->entries_.clear();
    return list;
}

bool LeaveOriginalsList::read()
{
    const std::lock_guard lock(mutex_);
    QFile file(file_);
    if (!file.open(QIODevice::ReadOnly))
        return false;
    const auto head = XmlNode::parse(file.readLine().trimmed());
    if (!head || head->name != u"LeaveOriginalsList")
        return false;
    backing_ = head->attribute(QStringLiteral("Backing"));
    entries_.clear();
    qsizetype lines = 0;
    bool isWhole = true;
    while (!file.atEnd()) {
        ++lines;
        const auto entry = XmlNode::parse(file.readLine().trimmed());
        isWhole = isWhole && entry;
        if (!entry)
            continue; // the last line of a killed server, to which the next one would be added
        const QString path = entry->attribute(QStringLiteral("Path"));
        if (entry->name == u"File")
            entries_.insert(
                path, {entry->attribute(QStringLiteral("FileDate")), entry->attribute(QStringLiteral("FileSize")).toLongLong()});
        else if (entry->name == u"Removed")
            entries_.remove(path);
    }
    if (!isWhole || lines > 2 * entries_.size() + 16)
        (void)write(file_, backing_, entries_); // the long file says the same
    return true;
}

bool LeaveOriginalsList::write(const QString &path, const QString &backing, const QHash<QString, Entry> &entries)
{
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly))
        return false;
    file.write(headLine(backing));
    for (auto entry = entries.cbegin(); entry != entries.cend(); ++entry)
        file.write(fileLine(entry.key(), entry->date, entry->size));
    return file.commit();
}

// Half a line on a full disk would spoil the next one.
bool LeaveOriginalsList::append(const QByteArray &line) const
{
    QFile file(file_);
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
    const std::lock_guard lock(mutex_);
    return backing_;
}

bool LeaveOriginalsList::hasFile(const QString &entry) const
{
    const std::lock_guard lock(mutex_);
    return entries_.contains(entry);
}

bool LeaveOriginalsList::hasChanged(const QString &entry, const QDateTime &modified, qint64 size) const
{
    const std::lock_guard lock(mutex_);
    const auto found = entries_.constFind(entry);
    if (found == entries_.cend())
        return false;
    // Of a file that is older than half a year, FTP servers tell the day alone.
    const qsizetype known = modified.time() == QTime(0, 0) ? 10 : -1;
    return found->date.left(known) != stampTime(modified).left(known) || found->size != size;
}

bool LeaveOriginalsList::addFile(const QString &entry, const QDateTime &modified, qint64 size)
{
    const std::lock_guard lock(mutex_);
    const QString date = stampTime(modified);
    entries_.insert(entry, {date, size});
    return append(fileLine(entry, date, size));
}

void LeaveOriginalsList::removeFile(const QString &entry)
{
    const std::lock_guard lock(mutex_);
    if (!entries_.remove(entry))
        return;
    XmlNode line{QStringLiteral("Removed")};
    (void)append(line.setAttribute(QStringLiteral("Path"), entry).toXml(0).trimmed() + '\n');
}

bool LeaveOriginalsList::clear()
{
    const std::lock_guard lock(mutex_);
    if (!write(file_, backing_, {}))
        return false;
    entries_.clear();
    return true;
}

QStringList LeaveOriginalsList::getStoredFilesPath() const
{
    const std::lock_guard lock(mutex_);
    return entries_.keys();
}

} // namespace ZECore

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
    list->backing_ = backing;
    list->entries_.clear();
    return QDir().mkpath(QFileInfo(file).path()) && list->rewrite() ? list : nullptr;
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
    while (!file.atEnd()) {
        ++lines;
        const auto entry = XmlNode::parse(file.readLine().trimmed());
        if (!entry)
            continue; // the last line of a killed server
        const QString path = entry->attribute(QStringLiteral("Path"));
        if (entry->name == u"File")
            entries_.insert(
                path, {entry->attribute(QStringLiteral("FileDate")), entry->attribute(QStringLiteral("FileSize")).toLongLong()});
        else if (entry->name == u"Removed")
            entries_.remove(path);
    }
    return lines <= 2 * entries_.size() + 16 || rewrite();
}

bool LeaveOriginalsList::rewrite()
{
    QSaveFile file(file_);
    if (!file.open(QIODevice::WriteOnly))
        return false;
    file.write(headLine(backing_));
    for (auto entry = entries_.cbegin(); entry != entries_.cend(); ++entry)
        file.write(fileLine(entry.key(), entry->date, entry->size));
    return file.commit();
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
    return found != entries_.cend() && (found->date != stampTime(modified) || found->size != size);
}

bool LeaveOriginalsList::addFile(const QString &entry, const QDateTime &modified, qint64 size)
{
    const std::lock_guard lock(mutex_);
    const QString date = stampTime(modified);
    entries_.insert(entry, {date, size});
    QFile file(file_);
    return file.open(QIODevice::WriteOnly | QIODevice::Append) && file.write(fileLine(entry, date, size)) > 0 && file.flush();
}

void LeaveOriginalsList::removeFile(const QString &entry)
{
    const std::lock_guard lock(mutex_);
    if (!entries_.remove(entry))
        return;
    XmlNode line{QStringLiteral("Removed")};
    QFile file(file_);
    if (file.open(QIODevice::WriteOnly | QIODevice::Append))
        file.write(line.setAttribute(QStringLiteral("Path"), entry).toXml(0).trimmed() + '\n');
}

void LeaveOriginalsList::clear()
{
    const std::lock_guard lock(mutex_);
    entries_.clear();
    (void)rewrite();
}

QStringList LeaveOriginalsList::getStoredFilesPath() const
{
    const std::lock_guard lock(mutex_);
    return entries_.keys();
}

} // namespace ZECore

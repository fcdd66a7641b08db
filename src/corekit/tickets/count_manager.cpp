#include "corekit/tickets/count_manager.h"

#include "corekit/files/job_name.h"
#include "corekit/log/log_message.h"
#include "corekit/xml/xml_node.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>

namespace ZECore {

namespace {

constexpr quint64 block = 1024;
const QString prefixKey = QStringLiteral("LastFilePrefix"), arrivalKey = QStringLiteral("LastArrivalStamp"),
              flowKey = QStringLiteral("LastFlowId");

// The counters lie beside the tickets; their names tell which prefixes are taken.
quint64 highestPrefixInUse(const QString &settingsFolder)
{
    quint64 highest = 0;
    QDirIterator tickets(settingsFolder + QStringLiteral("/../tickets"), {QStringLiteral("*.xml")}, QDir::Files,
                         QDirIterator::Subdirectories);
    while (tickets.hasNext()) {
        tickets.next();
        highest = std::max<quint64>(highest, JobName::numberOf(tickets.fileInfo().completeBaseName()).value_or(0));
    }
    return highest;
}

} // namespace

CountManager &CountManager::instance()
{
    static CountManager *manager = new CountManager;
    return *manager;
}

void CountManager::finalize()
{
    const std::lock_guard lock(instance().mutex_);
    instance().file_.clear();
}

bool CountManager::setFileName(const QString &path)
{
    const std::lock_guard lock(mutex_);
    file_ = path;
    prefix_ = arrival_ = {};
    flowId_ = 0;
    QString error;
    const auto counters = XmlNode::load(path, &error);
    if (counters) {
        prefix_.last = counters->attribute(prefixKey).toULongLong();
        arrival_.last = counters->attribute(arrivalKey).toULongLong();
        flowId_ = counters->attribute(flowKey).toULongLong();
    } else if (!error.isEmpty()) {
        log_debug(QStringLiteral("Unreadable counters are set aside: ") + path, "CountManager::setFileName");
        QFile::remove(path + QStringLiteral(".bad"));
        QFile::rename(path, path + QStringLiteral(".bad"));
    }
    const quint64 highest = highestPrefixInUse(QFileInfo(path).path()); // the file may be missing, or come from a backup
    prefix_.last = std::max(prefix_.last, highest);
    arrival_.last = std::max(arrival_.last, highest);
    prefix_.reserved = prefix_.last;
    arrival_.reserved = arrival_.last;
    return QDir().mkpath(QFileInfo(path).path()) && save();
}

bool CountManager::save() const
{
    XmlNode counters{QStringLiteral("Counters")};
    return counters.setAttribute(prefixKey, QString::number(prefix_.reserved))
        .setAttribute(arrivalKey, QString::number(arrival_.reserved))
        .setAttribute(flowKey, QString::number(flowId_))
        .save(file_);
}

quint64 CountManager::next(Counter &counter)
{
    if (counter.last >= counter.reserved) {
        counter.reserved = counter.last + block;
        if (!file_.isEmpty() && !save()) {
            log_assert(QStringLiteral("Counters can't be saved: ") + file_, "CountManager::next");
            counter.reserved = counter.last; // the next one tries again, or a restart would give these numbers twice
        }
    }
    return ++counter.last;
}

QString CountManager::getNextPrefix()
{
    const std::lock_guard lock(mutex_);
    return JobName::prefixFor(quint32(next(prefix_)));
}

quint64 CountManager::getNextArrivalStamp()
{
    const std::lock_guard lock(mutex_);
    return next(arrival_);
}

quint64 CountManager::getNextFlowId(const QStringList &inUse)
{
    const std::lock_guard lock(mutex_);
    do {
        ++flowId_;
    } while (inUse.contains(QString::number(flowId_)));
    if (!file_.isEmpty() && !save())
        log_assert(QStringLiteral("Counters can't be saved: ") + file_, "CountManager::getNextFlowId");
    return flowId_;
}

} // namespace ZECore

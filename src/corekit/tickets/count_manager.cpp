#include "corekit/tickets/count_manager.h"

#include "corekit/files/job_name.h"
#include "corekit/log/log_message.h"
#include "corekit/xml/xml_node.h"
#include "platform/files.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// How many numbers are reserved with each write of the file.
constexpr quint64 blockSize = 1024;
const QString prefixKey = u"LastFilePrefix"_s;
const QString arrivalKey = u"LastArrivalStamp"_s;
const QString flowKey = u"LastFlowId"_s;

// The counters lie beside the tickets; their names tell which prefixes are taken.
quint64 highestPrefixInUse(const QString &settingsFolder)
{
    quint64 highest = 0;
    QDirIterator tickets(settingsFolder + u"/../tickets"_s, {u"*.xml"_s}, QDir::Files, QDirIterator::Subdirectories);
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
    const std::lock_guard lock(instance().m_mutex);
    instance().m_file.clear();
}

bool CountManager::setFileName(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    m_file = path;
    m_prefix = m_arrival = {};
    m_flowId = 0;
    QString error;
    const auto counters = XmlNode::load(path, &error);
    if (counters) {
        m_prefix.last = counters->attribute(prefixKey).toULongLong();
        m_arrival.last = counters->attribute(arrivalKey).toULongLong();
        m_flowId = counters->attribute(flowKey).toULongLong();
    } else if (!error.isEmpty()) {
        log_debug(u"Unreadable counters are set aside: "_s + path, "CountManager::setFileName");
        QFile::remove(path + u".bad"_s);
        QFile::rename(path, path + u".bad"_s);
    }
    // The counters' file may be missing, so the tickets are asked too.
    const quint64 highest = highestPrefixInUse(QFileInfo(path).path());
    // Both may come from a backup. The jobs of the time since then still lie in people's folders, and were not more than one a
    // second. A wrong clock must not use up all numbers, and a week of them is enough for a month in a print shop.
    constexpr qint64 week = 7 * 24 * 60 * 60;
    const qint64 age = QFileInfo(path).lastModified().secsTo(QDateTime::currentDateTime());
    const quint64 givenSince = quint64(std::clamp<qint64>(age, 0, week));
    m_prefix.last = std::max(m_prefix.last, highest) + givenSince;
    m_arrival.last = std::max(m_arrival.last, highest) + givenSince;
    m_prefix.reserved = m_prefix.last;
    m_arrival.reserved = m_arrival.last;
    return QDir().mkpath(QFileInfo(path).path()) && save();
}

bool CountManager::save() const
{
    XmlNode counters{u"Counters"_s};
    return counters.setAttribute(prefixKey, QString::number(m_prefix.reserved))
               .setAttribute(arrivalKey, QString::number(m_arrival.reserved))
               .setAttribute(flowKey, QString::number(m_flowId))
               .save(m_file) &&
           platform::flushFolder(QFileInfo(m_file).path());
}

quint64 CountManager::next(Counter &counter)
{
    if (counter.last >= counter.reserved) {
        counter.reserved = counter.last + blockSize;
        if (!m_file.isEmpty() && !save()) {
            log_assert(u"Counters can't be saved: "_s + m_file, "CountManager::next");
            // The next call tries to save again. Otherwise a restart would hand out these numbers twice.
            counter.reserved = counter.last;
        }
    }
    return ++counter.last;
}

QString CountManager::getNextPrefix()
{
    const std::lock_guard lock(m_mutex);
    return JobName::prefixFor(quint32(next(m_prefix)));
}

quint64 CountManager::getNextArrivalStamp()
{
    const std::lock_guard lock(m_mutex);
    return next(m_arrival);
}

quint64 CountManager::latestArrivalStamp()
{
    const std::lock_guard lock(m_mutex);
    return m_arrival.last;
}

quint64 CountManager::getNextFlowId(const QStringList &inUse)
{
    const std::lock_guard lock(m_mutex);
    do {
        ++m_flowId;
    } while (inUse.contains(QString::number(m_flowId)));
    if (!m_file.isEmpty() && !save())
        log_assert(u"Counters can't be saved: "_s + m_file, "CountManager::getNextFlowId");
    return m_flowId;
}

} // namespace ZECore

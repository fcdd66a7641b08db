#include "corekit/problems/alert_manager.h"
#include "corekit/problems/problem_managers.h"

#include <QStringList>

namespace ZECore {

namespace {

const QString mailKind = QStringLiteral("Mail");

QString problemId(const QString &kind, const QString &flowId, const QString &elementId)
{
    return kind + u'_' + flowId + u'_' + elementId;
}

bool isDue(const QDateTime &time, int minutes)
{
    return minutes > 0 && time.addSecs(60 * qint64(minutes)) <= QDateTime::currentDateTime();
}

// Takes out what is due and gives it back to be worked on without a lock.
template<class Info, class Due>
QList<Info> takeDue(QList<Info> &objects, const Due &due)
{
    QList<Info> taken;
    objects.removeIf([&](const Info &object) {
        if (!due(object))
            return false;
        taken << object;
        return true;
    });
    return taken;
}

} // namespace

ProblemProcessManager &ProblemProcessManager::instance()
{
    static ProblemProcessManager *manager = new ProblemProcessManager;
    return *manager;
}

void ProblemProcessManager::finalize()
{
    instance().retry_.stopAndWait();
    instance().setQueue(nullptr);
}

ProblemProcessManager::ProblemProcessManager() : retry_(std::chrono::seconds(20), [this](std::stop_token) { retryDue(); }) {}

void ProblemProcessManager::setQueue(IJTQueue *queue)
{
    const std::lock_guard lock(mutex_);
    queue_ = queue;
}

void ProblemProcessManager::setRetryIntervals(int folder, int process, int ftp, int mail)
{
    const std::lock_guard lock(mutex_);
    folderMinutes_ = folder;
    processMinutes_ = process;
    ftpMinutes_ = ftp;
    mailMinutes_ = mail;
}

void ProblemProcessManager::addProblemObject(const ProblemProcessInfo &info)
{
    const std::lock_guard lock(mutex_);
    const auto known = objects_.removeIf(
        [&](const ProblemProcessInfo &old) { return old.flowId == info.flowId && old.elementId == info.elementId; });
    if (!known && info.kind == ProblemKind::Process)
        AlertManager::instance().setProblemProcess(info.module, info.logMessage.flow, info.message);
    objects_ << info;
    if (!objects_.last().time.isValid())
        objects_.last().time = QDateTime::currentDateTime();
    retry_.start();
}

void ProblemProcessManager::resetFlow(const QString &flowId)
{
    const std::lock_guard lock(mutex_);
    objects_.removeIf([&](const ProblemProcessInfo &object) { return object.flowId == flowId; });
}

int ProblemProcessManager::intervalFor(const ProblemProcessInfo &info) const
{
    switch (info.kind) {
    case ProblemKind::Folder:
        return folderMinutes_;
    case ProblemKind::Process:
        return processMinutes_;
    default:
        return info.module.startsWith(mailKind) ? mailMinutes_ : ftpMinutes_;
    }
}

void ProblemProcessManager::retryDue()
{
    QList<ProblemProcessInfo> due;
    {
        const std::lock_guard lock(mutex_);
        due = takeDue(objects_, [this](const ProblemProcessInfo &object) { return isDue(object.time, intervalFor(object)); });
        if (objects_.isEmpty())
            retry_.stop();
    }
    for (const ProblemProcessInfo &object : std::as_const(due))
        release(object);
}

void ProblemProcessManager::release(const ProblemProcessInfo &info)
{
    IJTQueue *queue;
    {
        const std::lock_guard lock(mutex_);
        queue = queue_;
    }
    if (queue)
        queue->releaseIJTs(info.flowId, [&](const HeldJob &job) { return job.isProblem && job.elementId == info.elementId; });
}

bool ProblemProcessManager::retryProcess(const QString &id)
{
    QList<ProblemProcessInfo> wanted;
    {
        const std::lock_guard lock(mutex_);
        wanted = takeDue(objects_, [&](const ProblemProcessInfo &object) {
            return id == problemId(QStringLiteral("Process"), object.flowId, object.elementId) ||
                   id == problemId(QStringLiteral("Transfer"), object.flowId, object.elementId);
        });
    }
    for (const ProblemProcessInfo &object : std::as_const(wanted))
        release(object);
    return !wanted.isEmpty();
}

QList<ProblemProcessInfo> ProblemProcessManager::getProblemObjects() const
{
    const std::lock_guard lock(mutex_);
    return objects_;
}

ProblemTransferManager &ProblemTransferManager::instance()
{
    static ProblemTransferManager *manager = new ProblemTransferManager;
    return *manager;
}

void ProblemTransferManager::finalize()
{
    instance().retry_.stopAndWait();
    instance().setFtpMailManager(nullptr);
}

ProblemTransferManager::ProblemTransferManager() : retry_(std::chrono::seconds(20), [this](std::stop_token) { retryDue(); }) {}

void ProblemTransferManager::setFtpMailManager(IFtpMailManager *manager)
{
    const std::lock_guard lock(mutex_);
    manager_ = manager;
}

void ProblemTransferManager::setRetryIntervals(int ftp, int mail)
{
    const std::lock_guard lock(mutex_);
    ftpMinutes_ = ftp;
    mailMinutes_ = mail;
}

void ProblemTransferManager::addProblemObject(const QString &flowId, const QString &elementType, const QString &elementId,
                                              const QString &module, const ProblemTransferJobInfo &job)
{
    const std::lock_guard lock(mutex_);
    retry_.start();
    for (ProblemTransferInfo &object : objects_) {
        if (object.flowId != flowId || object.elementId != elementId)
            continue;
        object.jobs.removeIf([&](const ProblemTransferJobInfo &old) { return old.jobPath == job.jobPath; });
        object.jobs << job;
        return;
    }
    objects_ << ProblemTransferInfo{flowId, elementType, elementId, QDateTime::currentDateTime(), module, {job}};
}

void ProblemTransferManager::removeProblemObject(const QString &flowId, const QString &elementId, const QString &jobPath)
{
    const std::lock_guard lock(mutex_);
    for (ProblemTransferInfo &object : objects_) {
        if (object.flowId == flowId && object.elementId == elementId)
            object.jobs.removeIf([&](const ProblemTransferJobInfo &job) { return job.jobPath == jobPath; });
    }
    objects_.removeIf([](const ProblemTransferInfo &object) { return object.jobs.isEmpty(); });
}

void ProblemTransferManager::resetFlow(const QString &flowId)
{
    const std::lock_guard lock(mutex_);
    objects_.removeIf([&](const ProblemTransferInfo &object) { return object.flowId == flowId; });
}

void ProblemTransferManager::retryDue()
{
    QList<ProblemTransferInfo> due;
    {
        const std::lock_guard lock(mutex_);
        due = takeDue(objects_, [this](const ProblemTransferInfo &object) {
            return isDue(object.time, object.elementType.startsWith(mailKind) ? mailMinutes_ : ftpMinutes_);
        });
        if (objects_.isEmpty())
            retry_.stop();
    }
    for (const ProblemTransferInfo &object : std::as_const(due))
        check(object);
}

void ProblemTransferManager::check(const ProblemTransferInfo &info)
{
    IFtpMailManager *manager;
    {
        const std::lock_guard lock(mutex_);
        manager = manager_;
    }
    if (!manager)
        return;
    if (info.elementType.startsWith(mailKind))
        manager->checkMailNow(info.flowId, info.elementId);
    else
        manager->checkFtpNow(info.flowId, info.elementId);
}

bool ProblemTransferManager::retryTransferOnDemand(const QString &id)
{
    QList<ProblemTransferInfo> wanted;
    {
        const std::lock_guard lock(mutex_);
        wanted = takeDue(objects_, [&](const ProblemTransferInfo &object) {
            const QString element = problemId(QStringLiteral("Transfer"), object.flowId, object.elementId);
            return id == element || id.startsWith(element + u'_');
        });
    }
    for (const ProblemTransferInfo &object : std::as_const(wanted))
        check(object);
    return !wanted.isEmpty();
}

QList<ProblemTransferInfo> ProblemTransferManager::getProblemObjects() const
{
    const std::lock_guard lock(mutex_);
    return objects_;
}

} // namespace ZECore

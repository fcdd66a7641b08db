/*
 * Carries out what a script asks for a job: sending, failing, ticket edits, metadata and fonts.
 * Most sending methods narrow the list from outgoing() to the connections that qualify and pass it
 * to send(), which adds one output per connection to the call's job list or records a failure.
 * Failures and waiting states are set on the CallJob that belongs to the ticket, and a job without
 * one is left alone. Edits to hierarchy, e-mail and submit info read the present value from the
 * ticket, change a part and write the whole back.
 */
#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/text/name_text.h"
#include "corekit/tickets/count_manager.h"
#include "platform/folder_handle.h"
#include "platform/helper_process.h"
#include "supportkit/datasets/dataset.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/connection.h"
#include "supportkit/objects/environment.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/traffic_light.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::FlowObject;

Job::Job(std::shared_ptr<ZECore::IJT> ticket, std::shared_ptr<BaseFrameworkEnvironment> call)
    : JobBasic(std::move(ticket), std::move(call))
{
    // The parameter has been moved into the base class and is empty by now, so the ticket is read
    // back through this->.
    environment()->jobs().add(this->ticket(), CallJob::Origin::Arrived);
}

// Sending

QList<FlowObject> Job::outgoing() const
{
    // An element that belongs to no flow has no connections; send() then fails the job unless the
    // output is a log.
    const FlowObject element = environment()->element();
    return element.getFlow() ? element.getFlow()->getOutgoingConnections(element.getId()) : QList<FlowObject>();
}

void Job::send(const QList<FlowObject> &connections, const JobOutput &output, int level)
{
    CallJob *const job = callJob();
    if (!job)
        return;
    // What can't be asked for now is there or not when the call ends.
    if (ZECore::FileHandler::exists(output.path) == false) {
        // Reached on a definite no alone: exists() returns an optional, and an empty one is not
        // equal to false, so an unanswered question passes on.
        job->lacksOutput = true;
        return failVariant(u"The script sent '%1', which does not exist"_s, output.path);
    }
    // Data without a taker fails the job, while a log without a taker is dropped, as the loop
    // below then has nothing to do. Levels count from 1 here and from 0 in ResultLevel, so level 2
    // is explained as ResultLevel(1).
    if (connections.isEmpty() && !output.isLog)
        return job->setFailure(CallJob::Outcome::Fail,
                               ZECore::describeRefusal(environment()->log(), ZECore::ResultLevel(level - 1)));
    for (const FlowObject &connection : connections) {
        // Every connection gets its own copy of the output, with an absolute path: "/in/set/"
        // becomes "/in/set", whose name is "set".
        JobOutput over = output;
        // A folder with a slash at its end would have no name.
        over.path = QDir::cleanPath(QFileInfo(output.path).absoluteFilePath());
        over.connection = connection;
        environment()->jobs().addOutput(*job, over);
    }
}

// Records AwaitShare instead of Fail, for the case that exists() gave no answer and the file may
// well be there.
static void waitForShareOf(const QString &path, CallJob &job)
{
    job.setFailure(CallJob::Outcome::AwaitShare, {ZECore::LogType::Error, u"'%1' can't be reached"_s, path});
}

void Job::sendToSingle(const QString &path, const QString &name)
{
    QList<FlowObject> connections = outgoing();
    connections.removeIf([](const FlowObject &connection) { return !TrafficLight::carriesData(connection); });
    // first(n) must not ask for more than the list holds. With three connections qMin gives 1 and
    // the first is taken; with none it gives 0, and the empty list makes send() fail the job.
    send(connections.first(qMin(connections.size(), 1)), {path, name});
}

void Job::sendTo(Connection *connection, const QString &path, const QString &name)
{
    // The job would come back for ever over a connection that leads into the element.
    QList<FlowObject> chosen = outgoing();
    // The choice is made among the element's own outgoing connections by id. A null connection, or
    // one that does not leave this element, empties the list, and send() fails the job.
    chosen.removeIf([&](const FlowObject &each) { return !connection || each.getId() != connection->getFlowObject().getId(); });
    send(chosen, {path, name});
}

void Job::sendToData(int level, const QString &path, const QString &name)
{
    // The level serves twice: to pick the connections and, if none is left, to word the refusal.
    send(TrafficLight::connectionsForData(outgoing(), level), {path, name}, level);
}

void Job::sendToLog(int level, const QString &path, const QString &name, const QString &model)
{
    JobOutput output{path, name};
    // Set before send(), which tolerates an empty connection list for logs alone.
    output.isLog = true;
    output.model = model.isEmpty() ? u"Opaque"_s : model;
    send(TrafficLight::connectionsForLogs(outgoing(), level), output);
}

void Job::sendToFilter(const QString &path, const QString &name)
{
    // Below, "!" on the optional asks whether the answer is missing, not whether the file is. A
    // definite no goes on to send(), which fails the job.
    CallJob *const job = callJob();
    if (!job)
        return;
    // A folder on a silent share would look like a file.
    if (!ZECore::FileHandler::exists(path))
        return waitForShareOf(path, *job);
    // Read before the connections are asked and compared afterwards: if it goes from 4 to 5
    // meanwhile, one answer was lost and the selection can't be relied on.
    const int lostAnswers = platform::lostAnswers();
    const QList<FlowObject> all = outgoing();
    // A second list, because the test is handed the full set of connections while this one
    // shrinks.
    QList<FlowObject> takers = all;
    takers.removeIf([&](const FlowObject &connection) {
        return !connection.canTransmitFile(QFileInfo(path), *ticket(), all, &environment()->log());
    });
    // A mask that lacks an answer lets nothing through, so the job would go the way of all other files.
    if (platform::lostAnswers() != lostAnswers)
        return job->setFailure(
            CallJob::Outcome::AwaitShare,
            {ZECore::LogType::Error, u"A script, program or share that was asked about the job has not answered"_s});
    send(takers, {path, name});
}

void Job::sendToFolderFilter(const QVariant &folders, const QString &path, const QString &name)
{
    // Names are compared composed, since that of a folder may come decomposed from another system.
    const auto composed = [](const QString &name) { return name.normalized(QString::NormalizationForm_C); };
    QStringList names = textList(folders);
    std::ranges::transform(names, names.begin(), composed);
    QList<FlowObject> takers = outgoing();
    // Names must match in full and in case. Several folders of the same name all receive the job;
    // if no name matches, send() fails it.
    takers.removeIf([&](const FlowObject &connection) {
        const ZECore::FlowPtr flow = connection.getFlow();
        return !flow || !names.contains(composed(flow->getFlowObject(connection.destinationId()).getName()));
    });
    send(takers, {path, name});
}

void Job::sendToNull(const QString &path)
{
    CallJob *const job = callJob();
    if (!job)
        return;
    // For the job's own path nothing is discarded here; ending the job below is all that is done.
    if (path != getPath()) {
        const std::optional<bool> exists = ZECore::FileHandler::exists(path);
        // It would stay, and a timer would send it once more.
        if (!exists)
            return waitForShareOf(path, *job);
        if (*exists)
            environment()->jobs().discard(*job, QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
    }
    // Also reached when the other path does not exist, but not after waitForShareOf(), so a job
    // that awaits a share stays unended.
    job->isEnded = true;
}

// Failing

void Job::fail(const QString &message, const QVariant &extra)
{
    failVariant(message, extra);
}

void Job::failAndRetry(const QString &message, const QVariant &extra)
{
    if (CallJob *job = callJob())
        job->setFailure(CallJob::Outcome::Retry, scriptMessage(ZECore::LogType::Error, message, extra));
}

void Job::failProcess(const QString &message, const QVariant &extra)
{
    if (CallJob *job = callJob())
        job->setFailure(CallJob::Outcome::ProblemProcess, scriptMessage(ZECore::LogType::Error, message, extra));
}

void Job::setAutoComplete(bool flag)
{
    // The flag is stored inverted: false means that the job may wait.
    if (CallJob *job = callJob())
        job->mayWait = !flag;
}

// Paths

QString Job::createPathWithName(const QString &name, bool createFolder) const
{
    return temporaryPath(*environment(), ticket().get(), name, createFolder);
}

QString Job::createPathWithExtension(const QString &extension, bool createFolder) const
{
    // One leading dot is dropped, so "pdf" and ".pdf" both turn "cover" into "cover.pdf". An empty
    // extension or a lone dot leaves "cover" without a trailing dot.
    const QString suffix = extension.startsWith(u'.') ? extension.mid(1) : extension;
    return createPathWithName(suffix.isEmpty() ? getNameProper() : getNameProper() + u'.' + suffix, createFolder);
}

// The ticket

void Job::setHierarchyPath(const QVariant &segments)
{
    QStringList names;
    // The segment becomes a plain name, so that no slash or ".." can lead out of an archive.
    for (const QString &segment : textList(segments))
        if (!segment.isEmpty())
            names.append(ZECore::sanitizeNameKeepTail(segment));
    // Empty segments are left out, so "A", "", "B" gives "/A/B". With no segment left the path is
    // empty, not "/".
    ticket()->setLocationPath(names.isEmpty() ? QString() : u'/' + names.join(u'/'));
}

void Job::addTopHierarchySegment(const QString &segment)
{
    setHierarchyPath(QStringList{segment} + getHierarchyPath());
}

void Job::addBottomHierarchySegment(const QString &segment)
{
    setHierarchyPath(getHierarchyPath() + QStringList{segment});
}

// Replaces the whole list by a single entry. The callers pass in the half they don't change; the
// HTML flag is taken over from the first old entry, and nothing else of the old list survives.
void Job::setEmail(const QStringList &addresses, const QString &body)
{
    const QList<ZECore::EmailInfo> old = ticket()->getEmailList();
    ZECore::EmailInfo email;
    email.addresses = addresses;
    email.bodyText = body;
    email.useHtml = !old.isEmpty() && old.first().useHtml;
    ticket()->setEmailList({email});
}

void Job::setEmailAddresses(const QVariant &addresses)
{
    setEmail(textList(addresses), getEmailBody());
}

void Job::addEmailAddress(const QString &address)
{
    setEmail(getEmailAddresses() + QStringList{address}, getEmailBody());
}

void Job::setEmailBody(const QString &text)
{
    setEmail(getEmailAddresses(), text);
}

void Job::appendEmailBody(const QString &text)
{
    const QString body = getEmailBody();
    setEmailBody(body.isEmpty() ? text : body + u'\n' + text);
}

void Job::setJobState(const QString &state)
{
    ticket()->setJobState(state);
}

void Job::setUserName(const QString &name)
{
    // Starts from the existing info, so that submit point and time survive the change of the name.
    ZECore::IJFSubmitInfo info = ticket()->getSubmitInfo().value_or(ZECore::IJFSubmitInfo());
    info.userName = name;
    ticket()->setSubmitInfo(info);
}

void Job::setPriority(double priority)
{
    ticket()->setPriority(priority);
}

void Job::setPrivateData(const QString &tag, const QString &value)
{
    ticket()->setPrivateData(tag, value);
}

void Job::refreshArrivalStamp()
{
    ticket()->setArrivalStamp(ZECore::CountManager::instance().getNextArrivalStamp());
}

void Job::startNewFamily()
{
    ticket()->setFamilyID(ticket()->getJobId());
}

// Metadata

Dataset *Job::createDataset(const QString &model) const
{
    // release() gives up ownership: the caller gets a bare pointer and has to see to its deletion.
    return newDataset(environment(), model, createPathWithName(u"dataset"_s)).release();
}

void Job::setDataset(const QString &tag, Dataset *dataset)
{
    if (!dataset || tag.isEmpty())
        return environment()->throwException(u"A dataset needs a name and a content"_s);
    if (!ZECore::MetadataManager::instance().createDataset(*ticket(), tag, dataset->getModel(), dataset->getPath()))
        environment()->throwException(u"The dataset '%1' can't be stored"_s.arg(tag));
}

// Fonts

void Job::activateFonts(const QString &targetPath)
{
    static const QStringList fontFiles{u"*.ttf"_s, u"*.otf"_s, u"*.ttc"_s, u"*.pfb"_s, u"*.pfa"_s, u"*.afm"_s, u"*.pfm"_s};
    // Must be asked before makeFolder(), after which the folder exists in either case.
    const bool isNew = !QFileInfo::exists(targetPath);
    if (!platform::makeFolder(targetPath).isOpen())
        return environment()->throwException(u"Can't create folder '%1'"_s.arg(targetPath));
    for (const QString &file : ZECore::FileHandler::getFileList(getPath())) {
        const QString name = ZECore::fileNameOf(file);
        const QString target = targetPath + u'/' + name;
        // The slash put in front lets one test find a hidden name at any depth: ".x/a.ttf" becomes
        // "/.x/a.ttf".
        const bool isHidden = (u'/' + file).contains("/."_L1);
        // Subfolders are flattened into one folder, so of two fonts with the same name the first
        // one copied stays. Files that were there before are neither overwritten nor marked for
        // removal.
        if (isHidden || !QDir::match(fontFiles, name) || QFileInfo::exists(target))
            continue;
        if (!ZECore::FileHandler::copy(getPath() + u'/' + file, target))
            logVariant(ZECore::LogType::Warning, u"Can't copy font '%1'"_s, name);
        // Marked even if the copy failed, so that a partial file would not be left behind.
        environment()->markForRemoval(target);
    }
    // A folder that was there before the call is not ours to remove.
    if (isNew)
        environment()->markForRemoval(targetPath);
    environment()->activateFonts(targetPath);
}

void Job::deactivateFonts()
{
    environment()->deactivateFonts();
}

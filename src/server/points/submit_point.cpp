/*
 * Brings an upload into a flow as a job. find checks permission and folder and yields the point
 * for one request, getMetadataToFill gives the form, and fireJob does the work: a JobStep takes
 * the upload, describe and attachFields complete the ticket, and commit makes it all take effect.
 * Only then is the arrival told and the id returned.
 */
#include "server/points/submit_point.h"

#include "corekit/base/time_text.h"
#include "corekit/jobs/job_step.h"
#include "corekit/log/silent_log.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/text/name_text.h"
#include "corekit/users/user_db.h"
#include "env/xml_key.h"

#include <QFile>

using namespace ZECore;
using namespace Qt::StringLiterals;

QList<FlowObject> SubmitPoint::allowedTo(const QString &user, const Flow &flow)
{
    const Permission permission = UserDBManager::instance().selectUserSubmitPoints(user, flow.getId());
    QList<FlowObject> points = flow.getFlowObjects(ElementType::SubmitPoint);
    points.removeIf([&](const FlowObject &point) { return !permission.allows(point.getId()); });
    return points;
}

std::optional<SubmitPoint> SubmitPoint::find(const Flow &flow, const QString &elementId, const QString &user)
{
    // The id is looked up among the permitted points only, so a forbidden point and an unknown id
    // give the same empty result.
    const FlowObject element = withId(allowedTo(user, flow), elementId);
    if (element.isNull())
        return std::nullopt;
    const SubmitPoint point(element, user);
    if (!point.hasBackingFolder(u"Submit point backing folder path is empty; reactivate the flow"_s,
                                u"Submit point backing folder '%1' does not exist; reactivate the flow"_s))
        return std::nullopt;
    return point;
}

QString SubmitPoint::getDisplayName(const QString &serverName) const
{
    return u"%1 (%2), %3"_s.arg(getName(), serverName, m_flow->getFlowName());
}

QList<MetadataToFill> SubmitPoint::getMetadataToFill() const
{
    if (!m_element.getFieldAsBool(XMLKey::METADATA))
        return {};
    // No job exists yet, so the values are worked out for an empty ticket, and messages about that
    // go to `silent`.
    SilentLog silent;
    return MetadataManager::getMetadataToFill(m_element, IJT::createEmptyIJT(), &silent);
}

QString SubmitPoint::fireJob(const Submission &submission) const
{
    log_debug(u"File added to the submit point: "_s + submission.jobName, "SubmitPoint::fireJob");
    JobStep step(m_flow->getId(), m_flow->getFlowName());
    // A reference into the step: what describe and attachFields change here is what commit saves.
    IJT &ticket = step.putNewJob(submission.path, m_folder, submission.jobName);
    describe(ticket, submission);
    const std::optional<QString> dataset = attachFields(ticket, submission.metadata, "SubmitPoint::fireJob");
    if (!dataset)
        return {};
    if (!step.commit(Logging::instance())) {
        LogMessage failure = record(LogType::Error, u"Can't rename file '%1' to '%4' in folder '%3'"_s);
        failure.file = QFileInfo(submission.path).fileName();
        failure.outfile = QFileInfo(ticket.getActiveFileName()).fileName();
        failure.outfolder = m_folder;
        failure.user = m_user;
        report(failure);
        // The dataset file was written before the commit and has to be removed here. An empty path
        // means that no fields were filled in.
        if (!dataset->isEmpty())
            QFile::remove(*dataset);
        return {};
    }
    const IJT job = step.tickets().first();
    FileManager::instance().tellArrivals({job.getActiveFileName()});
    return job.getJobId();
}

void SubmitPoint::describe(IJT &ticket, const Submission &submission) const
{
    ticket.setState(IJTState::New);
    ticket.setSubmitInfo({sanitizeNameKeepTail(submission.jobName), ticketTime(), getName(), m_user});
    OccurrenceFullInfo produced = occurrence(XMLKey::OCCURRENCEPRODUCED);
    produced.origin = submission.origin;
    ticket.addOccurrence(produced);
    if (m_element.getFieldAsBool(XMLKey::ATTACHHIERARCHYINFO))
        ticket.setLocationPath(location());
    attachUserAddress(ticket);
}

// An archive hierarchy makes folders of these names, so each becomes one plain path component.
QString SubmitPoint::location() const
{
    // With both fields set, point "Ads" and user "anna" give "/Ads/anna"; with the user name alone
    // it is "/anna", and with neither the path is empty.
    QString path;
    if (m_element.getFieldAsBool(XMLKey::INCLUDESUBMITNAME))
        path += u'/' + sanitizeNameKeepTail(getName());
    if (m_element.getFieldAsBool(XMLKey::INCLUDEUSERNAME))
        path += u'/' + sanitizeNameKeepTail(m_user);
    return path;
}

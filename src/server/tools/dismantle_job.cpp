/*
 * Turns one job into many by walking its folder first and moving afterwards. PieceCollector lists
 * what is to become jobs, renaming entries whose names are not valid text on the way.
 * executeJobImpl then gives each piece a ticket in a single JobStep, with locationOf and
 * hierarchyOf working out the folders it came from. The one commit at the end decides for all
 * pieces, so the collection has to be complete before the first ticket is made. A job that is a
 * plain file or a link skips the walk and counts as its own only piece.
 */
#include "server/tools/dismantle_job.h"

#include "corekit/files/extent.h"
#include "corekit/files/file_types.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/ignored_names.h"
#include "corekit/files/tree_copy.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "server/flows/hidden_fields.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/move_failure.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

struct Piece
{
    // The job's path followed by the place, so both end in the name that the entry has on disk
    // after makeNameUtf8.
    QString path;

    // The path below the job.
    QString place;
};

// Finds the files and folders that become jobs. Hidden entries and what file managers have left are removed with the job folder,
// except for "._" companions, which travel with their files.
class PieceCollector
{
public:
    // Levels count from 1 for the entries directly in the job. Any number below 1 acts like 1,
    // because the first level already reaches it.
    PieceCollector(const QString &job, int levels) : m_job(job), m_levels(levels) {}

    // False when a folder cannot be read. The job must then stay whole.
    bool collect(const QString &place = {}, int level = 1)
    {
        // An unreadable folder is a failure, whereas an empty one merely adds no piece.
        const auto entries = listFolder(diskPath(m_job + place));
        if (!entries)
            return fail(place);
        for (const FolderEntry &entry : *entries) {
            if (entry.name.startsWith(u'.') || isFolderIcon(entry.name) || isLeftByFileManager(entry.name.toStdString()))
                continue;
            // A link into the job's own tree makes no job, as its target is collected anyway. A
            // link to "sub/file" is skipped, but one to ".data/file" or "sub/.data/file" fails the
            // whole collection, because its target would vanish with the job folder.
            if (const QByteArray target = linkTargetOf(entry); !target.isEmpty() && leadsDown(target)) {
                // What it leads to is a piece of its own, unless it is hidden and would be removed.
                if (target != "." && (target.startsWith('.') || target.contains("/.")))
                    return fail(place + u'/' + entry.name);
                continue;
            }
            // This may rename the entry on disk, so the paths below must be built from the
            // returned name and not from the listed one.
            const QString name = makeNameUtf8(entry);
            if (name.isEmpty())
                return fail(place + u'/' + entry.name);
            const QString inner = place + u'/' + name;
            // Files become pieces on any level that is reached, folders only on the last one. With
            // two levels, the folder a is entered, while a/b becomes one piece with everything in
            // it.
            if (!entry.isFolder() || level >= m_levels)
                m_pieces << Piece{m_job + inner, inner};
            else if (!collect(inner, level + 1))
                return false;
        }
        return true;
    }

    QList<Piece> pieces() const { return m_pieces; }
    QString failedPath() const { return m_failedPath; }

private:
    // Empty for what is no link.
    static QByteArray linkTargetOf(const FolderEntry &entry)
    {
        // The overload with an error code returns an empty path for what is no link, instead of
        // throwing. Normalizing turns "./a/../b" into "b", so that the tests for dots see only
        // those that matter.
        std::error_code noLink;
        return QByteArray::fromStdString(std::filesystem::read_symlink(entry.path, noLink).lexically_normal().string());
    }

    // A ticket can only hold a path that is text, so an entry whose name has another encoding is renamed where it lies. Returns
    // the name that it has then, or nothing when it cannot be renamed.
    static QString makeNameUtf8(const FolderEntry &entry)
    {
        constexpr int longestName = 240;
        const std::filesystem::path folder = entry.path.parent_path();
        // When the decoded name gives the same bytes again, a ticket can hold it and nothing has
        // to be renamed.
        if (entry.path.filename() == diskPath(entry.name))
            return entry.name;
        const QString wanted = shortenName(entry.name, longestName);
        QString name = wanted;
        std::error_code error;
        // symlink_status doesn't follow links, so a dangling link counts as a taken name, too; a
        // rename would silently replace it. Each number is put on the wanted name, not on the
        // previous try, so numbers don't pile up.
        for (int number = 2; std::filesystem::exists(std::filesystem::symlink_status(folder / diskPath(name), error)); ++number)
            name = numberedName(wanted, number);
        // Its companion goes first, so that a kill does not part the two.
        std::error_code noCompanion;
        // Having no companion is normal, so its error is dropped. Only the rename of the entry
        // itself, which overwrites what the lookups left in error, decides about the result.
        std::filesystem::rename(folder / ("._" + entry.path.filename().string()), folder / diskPath(u"._"_s + name), noCompanion);
        std::filesystem::rename(entry.path, folder / diskPath(name), error);
        return error ? QString() : name;
    }

    // Returns false so that callers can pass it straight on. They stop at once, so the path kept
    // is that of the first failure.
    bool fail(const QString &place)
    {
        m_failedPath = m_job + place;
        return false;
    }

    const QString m_job;
    const int m_levels;
    QList<Piece> m_pieces;
    QString m_failedPath;
};

// Built from the innermost part outwards, each enabled option putting its part in front. With all
// options on and every level taken, the place "/a/b/c.pdf" in job J, dismantler D and earlier
// location "/x" give "/x/D/J/a/b".
QString locationOf(const FlowObject &dismantler, const IJT &job, const QString &jobName, const QString &place)
{
    QString location = hierarchyOf(place, dismantler.getFieldAsInt(XMLKey::INCLUDESUBFOLDERSLEVEL),
                                   dismantler.getFieldAsBool(XMLKey::INCLUDETOPSUBFOLDERS));
    if (dismantler.getFieldAsBool(XMLKey::INCLUDEJOBNAME) && !jobName.isEmpty())
        location = u'/' + jobName + location;
    if (dismantler.getFieldAsBool(XMLKey::INCLUDEDISMANTLERNAME))
        location = u'/' + JobName::fixupUnallowedSymbols(dismantler.getName()) + location;
    if (dismantler.getFieldAsBool(XMLKey::KEEPEXISTINGINFO))
        location = job.getLocationPath() + location;
    return location;
}

} // namespace

// Works on the folders alone, after dropping the last part, which is the piece's own name. For
// "/a/b/c" and one level the result is "/a" from the top and "/b" otherwise. Zero levels, or a
// piece directly in the job, give an empty string.
QString hierarchyOf(const QString &relativePath, int levels, bool fromTop)
{
    QStringList folders = relativePath.split(u'/', Qt::SkipEmptyParts);
    if (!folders.isEmpty())
        folders.removeLast();
    // More levels than there are folders takes them all; without the lower bound of 0 the start
    // would turn negative.
    if (levels >= 0)
        folders = fromTop ? folders.mid(0, levels) : folders.mid(std::max<qsizetype>(0, folders.size() - levels));
    return folders.isEmpty() ? QString() : u'/' + folders.join(u'/');
}

ActionDismantleJob::ActionDismantleJob(const OstrelSettings &settings)
    : BuiltInTool("JobDismantler", "Job dismantler", TaskCategory::ShortProcess, fewAtOnce), m_settings(settings)
{
}

JobResult ActionDismantleJob::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Dismantling job..."_s);
    const FlowObject dismantler = run.element();
    const QString folder = internalFolderOf(dismantler, *m_settings.values());
    // Checked before anything in the job is touched, so a job that is held here still has its
    // entries and names unchanged.
    if (folder.isEmpty() || !QFileInfo(folder).isDir())
        return logAndHold(run, u"Failed to find Job dismantler backing folder"_s);

    const QFileInfo job(run.jobPath());
    // A link to a folder is moved as one piece and not walked, since its content lies elsewhere.
    const bool isFolder = job.isDir() && !job.isSymLink();
    const QString jobName = isFolder ? JobName::fileNameWithoutPrefix(job.fileName()) : QString();
    JobStep step = run.step();
    if (isFolder)
        step.keepLateAdditions();
    PieceCollector collector(run.jobPath(), dismantler.getFieldAsInt(XMLKey::SUBFOLDERLEVELS));
    // No ticket has been made yet when this fails, but entries that makeNameUtf8 renamed up to
    // then keep their new names.
    if (isFolder && !collector.collect()) {
        run.log().log(LogType::Error, u"Job can't be dismantled: no access to '%1'"_s, collector.failedPath(),
                      LogWeight::Decisive);
        return JobResult::Discard;
    }
    // The empty place of a plain file leads to an empty hierarchy. A folder with nothing but
    // skipped entries gives no pieces, and the loop below then adds no job.
    const QList<Piece> pieces = isFolder ? collector.pieces() : QList{Piece{run.jobPath(), {}}};
    const bool addsExtension = m_settings.values()->addExtension;

    const bool attaches = dismantler.getFieldAsBool(XMLKey::ATTACHHIERARCHYINFO);
    // Looked up once, as every piece gets the same addresses: those meant for all jobs and those
    // for this job's name.
    const QList<EmailInfo> emails = dismantler.getEmailInfoFromMap(u"<all>"_s, &run.ticket(), &run.log()) +
                                    dismantler.getEmailInfoFromMap(jobName, &run.ticket(), &run.log());
    for (const Piece &piece : pieces) {
        QString name = QFileInfo(piece.path).fileName();
        // Only the name in the backing folder changes; the place noted in the ticket still ends in
        // the name that the piece had in the job.
        if (addsExtension)
            name = FileExtensionManager::adjustNameWithExtension(piece.path, name);
        IJT &ticket = step.putNewJob(piece.path, folder, name);
        ticket.setState(IJTState::New);
        if (attaches)
            ticket.setLocationPath(locationOf(dismantler, run.ticket(), jobName, piece.place));
        // Unlike the location, this is noted whatever the options say, and it includes the piece's
        // own name.
        ticket.setOriginalPath(piece.place);
        ticket.addPartPlace(piece.place);
        ticket.addEmailInfo(emails);
        OccurrenceFullInfo processed;
        processed.type = u"Processed"_s;
        processed.module = getName();
        processed.flow = run.flow().getFlowName();
        processed.element = dismantler.getName();
        processed.elementId = dismantler.getId();
        ticket.addOccurrence(processed);
    }
    // One commit for all pieces: a failure concerns the job as a whole, and explainFailedMove
    // chooses the result from the step and the target folder.
    if (!step.commit(run.log())) {
        if (step.failure() != JobStep::Failure::SourceChanged) // Then nothing is wrong with it, and it is tried again.
            run.log().log(LogType::Error, u"Can't rename file %1 from the job"_s, run.jobPath(), LogWeight::Decisive);
        return explainFailedMove(run, step, folder);
    }
    run.log().log(LogType::Info, u"Job dismantler operation completed"_s);
    return JobResult::Finalize;
}

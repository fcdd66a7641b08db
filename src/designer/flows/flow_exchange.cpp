/*
 * Imports and exports flows as package files, and duplicates, deletes, locks and unlocks them. The
 * operations are coroutines that take ids or paths by value, since they suspend for dialogs,
 * background file work and the server. A flow is looked up again by its id after such a wait,
 * because it may have gone meanwhile. Where the server runs as another user, packages pass through
 * a folder shared with it: import puts a copy there first, and export fetches the result from it.
 * Failures are gathered per flow or file, and a missing answer is told apart from a refusal.
 */
#include "designer/flows/flow_exchange.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow_package.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/flow_changes.h"
#include "designer/canvas/flow_lock.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/widgets/background.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/exported_file.h"
#include "designer/widgets/new_password_dialog.h"
#include "designer/widgets/warning_message_dialog.h"
#include "designer/wizard/flow_package.h"
#include "env/env_manager.h"
#include "platform/folder_handle.h"

#include <QDir>
#include <QFileInfo>
#include <QUuid>

#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using GuiLib::Choose;
using GuiLib::choose;
using GuiLib::Question;
using GuiLib::tell;
using ZECore::EnvManager;
using ZECore::FlowObject;

namespace Pictora {

namespace {

constexpr int pauseBetweenLocks = 10;
// With eleven files in the way, the question names the first eight and ends in "...".
constexpr int mostNamesShown = 8;
constexpr QFile::Permissions readableByAll = QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther;
// Mode 0755: others may enter the folder and list it, but adding or removing entries is left to
// the owner.
constexpr mode_t openToAll = S_IRWXU | S_IRGRP | S_IXGRP | S_IROTH | S_IXOTH;

QString packageFilter()
{
    return FlowExchange::tr("%1 flows").arg(EnvManager::displayName()) + u" (*.sflow)"_s;
}

// A folder that this user and the server can reach.
struct SharedFolder
{
    QString path;
    // A default-made SharedFolder stands for "none": writableByServer() relies on isOpen() being
    // false for it.
    platform::FolderHandle folder;
};

QString serverTemporaryFolder()
{
    return serverDataRoot() + u"/temp"_s;
}

// A server that runs as a service cannot reach the folders of this user, so packages pass through its folder for temporary files,
// which is open to all who use the designer, and to nobody else. A script of the server can put something else there at any time.
SharedFolder makeSharedFolder(mode_t rights, ZECore::FileAutoCleaner &places)
{
    // A fresh random name for each package lets the file inside keep its own name without meeting
    // another package of the same name. Id128 gives 32 hex digits without braces or hyphens, so
    // the name is plain ASCII and fits both the handle and the path.
    const QByteArray name = QUuid::createUuid().toByteArray(QUuid::Id128);
    const platform::FolderHandle parent(QFile::encodeName(serverTemporaryFolder()));
    SharedFolder made{serverTemporaryFolder() + u'/' + QLatin1StringView(name), parent.makeInner(name, rights)};
    // Added without asking whether the folder could be made; the callers find that out through
    // isOpen().
    places.add(made.path);
    return made;
}

// The folder is closed until the copy is complete. A script of the server may still have put one of its own there, in which the
// name of the copy leads to a file of this user. So the copy gets its rights before it gets its name.
QString copyForServer(const QString &package, ZECore::FileAutoCleaner &places)
{
    // If the folder belongs to the user we run as, the server is taken to run as that user too,
    // and it can read the package where it lies.
    const bool isOurServer = QFileInfo(serverTemporaryFolder()).ownerId() == ::geteuid();
    if (isOurServer)
        return package;
    const SharedFolder shared = makeSharedFolder(S_IRWXU, places);
    const QString copy = shared.path + u'/' + QFileInfo(package).fileName();
    const auto content = ZECore::FileHandler::readFile(package);
    // The order matters: nothing is written unless the folder is open and the package was read,
    // and the folder is opened to others last. An empty text from writeExport() means success.
    const bool isReadable = shared.folder.isOpen() && content && GuiLib::writeExport(copy, *content, readableByAll).isEmpty() &&
                            shared.folder.setRights(openToAll);
    // After a failure the server gets the original path and may still be able to read it; if not,
    // the import reports the problem.
    return isReadable ? copy : package;
}

// Gives one path per package in the same order, because importFlows() matches answers to the
// user's files by index.
QStringList readableByServer(const QStringList &packages, const std::shared_ptr<ZECore::FileAutoCleaner> &places)
{
    QStringList readable;
    for (const QString &package : packages)
        readable << copyForServer(package, *places);
    return readable;
}

// The server writes there, and we bring the package to its place: so we know what fails. Only where this user may not write, the
// server tries it itself.
QString writableByServer(const QString &package, const std::shared_ptr<ZECore::FileAutoCleaner> &places)
{
    const auto target = ZECore::FileHandler::infoOf(ZECore::folderOf(package));
    // A folder about which nothing could be found out does not count as closed, so the shared
    // folder is still tried for it.
    const bool isClosed = target && !target->isWritable();
    // ACCESSPERMS is 0777: here the server, as another user, has to create the file itself. For
    // import it only reads, so copyForServer() gets by with fewer rights.
    const SharedFolder shared = isClosed ? SharedFolder() : makeSharedFolder(ACCESSPERMS, *places);
    return shared.folder.isOpen() ? shared.path + u'/' + ZECore::fileNameOf(package) : package;
}

// May wait for a share.
QStringList namesTaken(const QStringList &paths)
{
    QStringList names;
    for (const QString &path : paths)
        if (ZECore::FileHandler::exists(path) == true)
            names << ZECore::fileNameOf(path);
    return names;
}

} // namespace

FlowExchange::FlowExchange(FlowManager &flows, OstrelConnection &connection, RequestCollector &requests,
                           ServerOperationDialog &dialog)
    : m_flows(flows), m_connection(connection), m_requests(requests), m_dialog(dialog)
{
}

QFuture<void> FlowExchange::chooseAndImport()
{
    const auto paths = co_await choose(Choose::OpenFiles, tr("Import flows"), packageFilter(), lastImportKey);
    if (paths && !paths->isEmpty())
        co_await importFlows(*paths);
}

// Hands all packages over at once and then awaits the answers in the order of the paths. A file
// ends in one of four ways: no answer, taken over, refused with reasons, or failed without any.
QFuture<void> FlowExchange::importFlows(QStringList paths)
{
    // Lives in the coroutine until the last answer has been awaited, so it outlasts the server's
    // reading of the copies.
    const auto places = std::make_shared<ZECore::FileAutoCleaner>();
    const auto readable = co_await GuiLib::inBackground(readableByServer, paths, places);
    const QList<QFuture<SubmitAnswer>> answers = m_requests.importFlows(readable.value_or(paths));
    QStringList problems;
    QStringList unanswered;
    for (qsizetype i = 0; i < answers.size(); ++i) {
        const auto answer = co_await answers[i];
        // Named after the path the user chose, not after the copy that the server was given.
        const QString file = QFileInfo(paths[i]).fileName();
        // An answer without either text counts as no answer. These files are collected and told in
        // one message after the loop.
        if (!answer || (answer->outputFlowXml.isEmpty() && answer->resultXml.isEmpty())) {
            unanswered << file;
            continue;
        }
        const FlowValidator validator = FlowValidator::fromXml(answer->resultXml);
        // Only `messages` stand against the import. A flow that has just `fatalMessages` is taken
        // over all the same, and they are shown in the warning at the end.
        if (answer->flow && validator.messages.isEmpty()) {
            m_flows.takeOver(answer->flow)->applySubmissionResult({{}, answer->resultXml});
            if (!validator.fatalMessages.isEmpty())
                problems << file + u":\n\n- "_s + validator.fatalMessages.join(u"\n- "_s);
            continue;
        }
        // No flow and no reason: the only case in which the file itself is blamed.
        if (validator.messages.isEmpty() && validator.fatalMessages.isEmpty()) {
            tell(tr("Failed to load imported flow"), tr("Failed to imported flow from file %1: file access error").arg(file));
            continue;
        }
        tell(tr("Flow import failed"), tr("Flow import from file %1 failed due to the following reasons:").arg(file),
             validator.messages + validator.fatalMessages);
    }
    if (!unanswered.isEmpty() && !m_dialog.wasCancelled())
        tell(tr("Flow import failed"), silenceText(), unanswered);
    if (!problems.isEmpty())
        (new GuiLib::WarningMessageDialog(problems.join(u"\n\n"_s), GuiLib::mainWindow()))->open();
}

QFuture<void> FlowExchange::chooseAndExport(QStringList ids)
{
    // Decides what `target` means: for one flow the path of a file, otherwise a folder. A single
    // file goes straight to exportFlows(), as the dialog has already asked about replacing it.
    const bool isOne = ids.size() == 1;
    const QString title = isOne ? tr("Export flow") : tr("Export flows");
    const QString name = isOne ? packageFileOf(m_flows.flowNameById(ids.first())) : QString();
    const Choose what = isOne ? Choose::SaveFile : Choose::Folder;
    const auto target = co_await choose(what, title, packageFilter(), u"General/LastExportPath"_s, name);
    if (!target || target->isEmpty())
        co_return;
    if (isOne)
        co_await exportFlows(ids, target->first());
    else
        co_await exportInto(target->first(), ids);
}

QFuture<void> FlowExchange::chooseAndExportAll()
{
    const auto folder = co_await choose(Choose::Folder, tr("Export all flows"), {}, u"General/LastExportAllPath"_s);
    if (folder && !folder->isEmpty())
        co_await exportInto(folder->first(), m_flows.flowIds());
}

// The dialog asks before it replaces a file, but not about those in a folder. An old package may be all that is left of an
// earlier version.
QFuture<void> FlowExchange::exportInto(QString folder, QStringList ids)
{
    // Works out the paths in the same way as exportFlows() does later. The paths already given out
    // are passed along, so that two flows whose names lead to the same file get different ones.
    QStringList packages;
    for (const QString &id : std::as_const(ids))
        packages << unusedPackagePath(folder, m_flows.flowNameById(id), packages);
    const auto taken = co_await GuiLib::inBackground(namesTaken, packages);
    // If the check brought no result, the export goes on without a question.
    if (taken && !taken->isEmpty()) {
        QStringList shown = taken->mid(0, mostNamesShown);
        if (taken->size() > mostNamesShown)
            shown << u"..."_s;
        Question question;
        question.title = tr("Replace files?");
        question.text = tr("'%1' already contains: %2").arg(folder, shown.join(u", "_s));
        question.buttons << tr("Replace") << tr("Cancel");
        // The index of Cancel. Only answer 0, Replace, goes on; a dialog closed without an answer
        // stops the export too.
        question.standard = 1;
        if (const auto answer = co_await GuiLib::ask(question); answer != 0)
            co_return;
    }
    // exportFlows() takes the target of a single flow for a file, so the folder has to become a
    // full path. This happens when all flows are exported and there is just one.
    if (ids.size() == 1)
        folder = packages.first();
    co_await exportFlows(ids, folder);
}

QFuture<void> FlowExchange::exportFlows(QStringList ids, QString target)
{
    // Settled before the first wait, because the caller chose `target` by this count. If two ids
    // shrink to one below, `target` is still a folder.
    const bool isToFile = ids.size() == 1;
    const auto settled = co_await m_flows.settleVersions(ids);
    // Without a result the list becomes empty, and the function ends without exporting or telling
    // anything.
    ids = settled.value_or(QStringList());
    // Kept until the function returns, so the dialog covers the whole series and whenLockable()
    // holds back changes of locks meanwhile.
    const ZECore::Lease hold = m_dialog.hold(tr("exporting flow"));
    QStringList problems;
    bool hasFailed = false;
    QStringList written;
    for (qsizetype i = 0; i < ids.size() && !m_dialog.wasCancelled(); ++i) {
        const QString name = m_flows.flowNameById(ids[i]);
        m_dialog.setOperation(ids.size() > 1 ? tr("exporting flow %1 of %2").arg(i + 1).arg(ids.size()) : tr("exporting flow"));
        written << (isToFile ? target : unusedPackagePath(target, name, written));
        const auto exported = co_await exportOne(ids[i], written.last());
        // No answer ends the series. If the third of five flows gets none, `i` is 2 and the
        // message names the third to the fifth. Problems of the first two are still told below.
        if (!exported || !exported->isAnswered) {
            explainSilence(tr("Flow export failed"), ids.mid(i));
            break;
        }
        // A reason means that the export failed; a remark means that the package was written but
        // differs from what is shown here. Only a reason makes the single export a failure.
        hasFailed |= !exported->reason.isEmpty();
        if (const QString problem = exported->reason + exported->remark; !problem.isEmpty())
            problems << name + u": "_s + problem;
    }
    if (problems.isEmpty())
        co_return;
    if (isToFile && hasFailed)
        tell(tr("Flow export failed"),
             tr("%1 failed to export the flow to the given location").arg(EnvManager::displayServerName()), problems);
    else
        tell(tr("Flow export problems"), tr("Some problems occurred during the export of the following flows:"), problems);
}

// Says nothing when the user has pressed Cancel.
void FlowExchange::explainSilence(const QString &title, const QStringList &leftIds) const
{
    QStringList left;
    for (const QString &id : leftIds)
        left << m_flows.flowNameById(id);
    if (!m_dialog.wasCancelled())
        tell(title, silenceText(), left);
}

// What was edited here reaches the server first. Nothing else does, because another designer may have changed the flow since it
// was compared.
QFuture<FlowExchange::Exported> FlowExchange::exportOne(QString id, QString path)
{
    FlowView *view = m_flows.flow(id);
    // A running flow is not submitted, since the server takes no change of it; it is exported as
    // it runs and gets a remark further down.
    if (view && !view->isActive() && m_flows.isEdited(id)) {
        const auto ours = co_await m_flows.forSubmission(id);
        if (!ours || !*ours)
            co_return Exported();
        const auto submitted = co_await m_connection.submitFlow(*ours, false);
        if (!submitted)
            co_return Exported();
        // The view from before the wait may be gone by now.
        view = m_flows.flow(id);
        if (view)
            view->applySubmissionResult(*submitted);
        if (!submitted->resultXml.isEmpty()) { // refused: the server has the flow as it was before
            const FlowValidator refusal = FlowValidator::fromXml(submitted->resultXml);
            // A refusal is an answer, so the other flows are still exported. This one is not, as
            // the package would hold the server's older state.
            co_return Exported{true, (refusal.messages + refusal.fieldMessages.values()).join(u'\n')};
        }
    }
    // Has to outlive putPackage(), which fetches the package from the shared folder.
    const auto places = std::make_shared<ZECore::FileAutoCleaner>();
    const QString written = (co_await GuiLib::inBackground(writableByServer, path, places)).value_or(path);
    const auto refusal = co_await m_connection.exportFlow(id, written);
    // Three results are told apart: no value means no answer, an empty text success, and any other
    // text a refusal.
    if (!refusal)
        co_return Exported();
    QString problem;
    if (!refusal->isEmpty())
        problem = tr("the server's log says why");
    else if (written != path)
        problem = (co_await GuiLib::inBackground(ZECore::putPackage, written, path)).value_or(tr("unknown error"));
    Exported exported{true, {}, {}};
    view = m_flows.flow(id);
    if (!problem.isEmpty()) {
        exported.reason = tr("'%1' cannot be written: %2").arg(path, problem);
    } else if (view && view->isActive()) { // the server takes no change of a running flow, not even its lock
        // Read before the wait, after which the view may be gone or changed. This remark goes
        // before the one about the lock, because then more than the lock differs.
        const bool isOld = view->serverHasAnother();
        const auto hasOurLock = co_await GuiLib::inBackground(FlowLock::putIntoPackage, view->flow(), path);
        if (isOld)
            exported.remark =
                tr("'%1' was written as the flow runs, without what was changed here. Deactivate the flow and export "
                   "it again.")
                    .arg(path);
        else if (hasOurLock != Reply::Yes)
            exported.remark =
                tr("'%1' was written without the present lock of the flow. Deactivate the flow and export it again.").arg(path);
    }
    co_return exported;
}

QFuture<void> FlowExchange::duplicateFlows(QStringList ids)
{
    QStringList copies;
    for (const QString &id : ids) {
        const FlowView *view = m_flows.flow(id);
        if (!view)
            continue;
        const std::shared_ptr<ZECore::Flow> copy = view->flow()->clone();
        copy->removeFolderName();
        for (const FlowObject &object : copy->getFlowObjects())
            forgetPast(object);
        QString name;
        // A name is free when uniqueFlowName() gives it back unchanged. For "A" the loop tries "A
        // [Copy]", then "A [Copy1]", then "A [Copy2]".
        for (int number = 0; name.isEmpty() || m_flows.uniqueFlowName(name) != name; ++number)
            name = view->flowName() + u" ["_s + tr("Copy") + (number ? QString::number(number) : QString()) + u']';
        copy->setFlowName(name);
        m_flows.awaitSuccessor(id);
        const auto added = co_await m_flows.addFlow(copy);
        // A failed addition ends the series; the copies made so far are still shown.
        if (!added || !*added)
            break;
        copies << (*added)->flowId();
    }
    // Stands behind the loop so that it is also reset after a break.
    m_flows.awaitSuccessor({});
    m_flows.showFlows(copies);
}

QFuture<void> FlowExchange::deleteFlows(QStringList ids)
{
    // Active flows and those no longer known are left out without a message.
    ids.removeIf([this](const QString &id) { return !m_flows.flow(id) || m_flows.flow(id)->isActive(); });
    if (!ids.isEmpty()) {
        Question question;
        question.title = tr("Confirm flow removal");
        question.text = ids.size() == 1
                            ? tr("Are you sure you want to delete the '%1' flow?").arg(m_flows.flowNameById(ids.first()))
                            : tr("Are you sure you want to delete %1 flows?").arg(ids.size());
        QList<ZECore::FlowPtr> flows;
        for (const QString &id : ids)
            flows << m_flows.flow(id)->flow();
        // An empty result does not compare greater than 0, so a failed count just leaves the
        // sentence out.
        if (const auto files = co_await GuiLib::inBackground(countFilesOf, flows); files > 0)
            question.text += u"\n\n"_s + tr("Files in the folders that will be deleted, too: %1").arg(*files);
        question.buttons << tr("&Yes") << tr("&No");
        // The index of No, so that deleting needs a deliberate choice.
        question.standard = 1;
        if (const auto answer = co_await GuiLib::ask(question); answer != 0)
            co_return;
        ids.removeIf([this](const QString &id) { return !m_flows.flow(id); }); // Another designer may have deleted it.
    }
    // No return lies between here and flowsDeleted(), so both signals are sent even if no flow is
    // left to delete. A user who answers No gets neither.
    emit deletionBegins();
    const ZECore::Lease hold = m_dialog.hold(tr("deleting flow"));
    QStringList refused;
    QStringList removed;
    for (qsizetype i = 0; i < ids.size() && !m_dialog.wasCancelled(); ++i) {
        if (ids.size() > 1)
            m_dialog.setOperation(tr("deleting flow %1 of %2").arg(i + 1).arg(ids.size()));
        const auto gone = co_await m_connection.removeFlow(ids[i]);
        if (gone == Reply::None) { // cancelled or lost: the others stay
            explainSilence(tr("Flow removal failed"), ids.mid(i));
            break;
        }
        (gone == Reply::Yes ? removed : refused) << ids[i];
    }
    if (!refused.isEmpty()) {
        // A flow missing from the server's list counts as removed. If the list cannot be had, the
        // refusals stand.
        const auto there = co_await m_connection.getFlowList();
        refused.removeIf([&](const QString &id) {
            const bool isGone = there && !there->contains(id); // Another designer has been quicker.
            if (isGone)
                removed << id;
            return isGone;
        });
    }
    // Flows that were not reached after a cancel or a lost answer are in neither list and stay.
    m_flows.forget(removed);
    emit flowsDeleted();
    // The ids give way to names for the message. The names are still known, because only removed
    // flows were forgotten.
    std::ranges::transform(refused, refused.begin(), [this](const QString &id) { return m_flows.flowNameById(id); });
    if (!refused.isEmpty())
        tell(tr("Flow removal failed"), tr("Failed to remove some of the selected flows."), refused);
}

// Each password takes a tenth of a second, so the window answers between two flows. While the server works on a flow, its answer
// would take the change of the lock back.
QFuture<void> FlowExchange::whenLockable(QString id)
{
    // Pauses at least once, even if nothing stands in the way, which gives the window its turn. A
    // flow that has disappeared ends the wait, so callers must look it up again.
    do
        co_await GuiLib::pause(pauseBetweenLocks);
    while (m_dialog.isHeld() || (m_flows.flow(id) && m_flows.flow(id)->isHandedOver()));
}

QFuture<void> FlowExchange::lockFlows(QStringList ids)
{
    GuiLib::Shown<GuiLib::NewPasswordDialog> dialog(
        tr("Enter lock password"),
        tr("A locked flow can't be modified in any way (other than activating it). If you provide a password below, the flow can "
           "be unlocked only by providing the same password again (and there is no way to retrieve the password when it is lost "
           "or forgotten). If you leave the password field blank, the flow can be easily unlocked without providing a password."),
        true);
    if (const auto answer = co_await dialog.accepted(); answer != Reply::Yes)
        co_return;
    const QString password = dialog->password();
    for (const QString &id : ids) {
        co_await whenLockable(id);
        // A flow that is locked already keeps its lock and its password.
        if (FlowView *view = m_flows.flow(id); view && !view->isLocked())
            view->lock(password);
    }
}

QFuture<void> FlowExchange::unlockFlows(QStringList ids)
{
    // The password is asked for once and tried on all flows that have one. If none has, there is
    // no question.
    const bool needsPassword = std::any_of(ids.begin(), ids.end(), [this](const QString &id) {
        return m_flows.flow(id) && m_flows.flow(id)->isLockedWithPassword();
    });
    QString password;
    if (needsPassword) {
        const auto given =
            co_await GuiLib::askPassword(tr("Enter unlock password"), tr("Enter the password for unlocking selected flows."));
        // Cancelled: flows without a password stay locked as well.
        if (!given)
            co_return;
        password = *given;
    }
    QStringList refused;
    for (const QString &id : ids) {
        co_await whenLockable(id);
        // A lock without a password is opened with an empty text, even if a password was entered
        // for the others. A wrong password does not stop the loop; the flow is named at the end.
        if (FlowView *view = m_flows.flow(id);
            view && view->isLocked() && !view->unlock(view->isLockedWithPassword() ? password : QString()))
            refused << view->flowName();
    }
    if (!refused.isEmpty())
        tell(tr("Unlock failed"), tr("The password specified failed to unlock some of the selected flows."), refused);
}

} // namespace Pictora

/*
 * Lets script packages act as flow elements and lets running scripts reach the server's flows and
 * held jobs. createScriptedFlowElement() judges the declaration of a package first and builds an
 * element only when it finds no fault. What the script may answer then goes through the private
 * call() of that element, which runs the entry point in the package's script, or yields an empty
 * QVariant when the script has none of that name. In the other direction, scripts ask
 * ScriptEntriesManager, which claims waiting jobs for them and puts jobs back into the queue.
 */
#include "server/elements/scripted_flow_element.h"

#include "corekit/jobs/ijt_queue.h"
#include "env/xml_values.h"
#include "platform/paths.h"
#include "server/elements/element_thread.h"
#include "server/flows/flow_registry.h"
#include "server/processing/job_files.h"
#include "server/settings/ostrel_settings.h"
#include "supportkit/element/framework_constants.h"
#include "supportkit/objects/connection.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

#include <QDir>
#include <QFileInfo>
#include <QSet>

using namespace Qt::StringLiterals;
using namespace ZECore;

// What the server has for scripts

ScriptEntriesManager::ScriptEntriesManager(const OstrelSettings &settings, IJTQueue &queue, const FlowRegistry &flows)
    : BaseEntriesManager(settings.values()->temp, settings.values()->settings), m_settings(settings), m_queue(queue),
      m_flows(flows)
{
}

FlowPtr ScriptEntriesManager::getFlowByName(const QString &name)
{
    return m_flows.findFlowByName(name);
}

QString ScriptEntriesManager::getApplicationName()
{
    return QFileInfo(platform::applicationFilePath()).baseName();
}

// Jobs that the user holds back, and problems that are tried again at intervals, are not for scripts.
std::vector<JobClaim> ScriptEntriesManager::takeHeldJobs(const QString &flowId, const QString &elementId)
{
    // A job whose claim comes back false is left out here. What is claimed is then checked once
    // more, because the list of held jobs was read before the claims were made.
    std::vector<JobClaim> claims;
    for (const QString &jobId : m_queue.getHeldIJTs(flowId, elementId)) {
        if (JobClaim claim = FileManager::instance().claim(jobId))
            claims.push_back(std::move(claim));
    }
    // Another call of a concurrent script may have sent a job on just before, and somebody may have removed its file.
    const QStringList present = m_queue.getHeldIJTs(flowId, elementId);
    // This second look must come after the claiming. Say A, B and C are held, B can't be claimed
    // and C leaves the queue before its claim succeeds: B is missing from the claims, C is missing
    // from this set, and the script gets A alone.
    const QSet<QString> waiting(present.begin(), present.end());
    std::erase_if(claims, [&](const JobClaim &claim) {
        const IJT job = claim.ticket();
        return !waiting.contains(job.getJobId()) || FileManager::instance().presenceOf(job) != Presence::There;
    });
    return claims;
}

QString ScriptEntriesManager::getWaitingFolder(const Flow &flow)
{
    const QString folder = flow.getFlowBaseFolder(m_settings.values()->backing) + u"/internal/new jobs"_s;
    // When the folder cannot be made, the step into it fails and reports that.
    (void)QDir().mkpath(folder);
    return folder;
}

void ScriptEntriesManager::jobWaits(const IJT &ticket)
{
    m_queue.addNext(ticket);
}

void ScriptEntriesManager::heldJobMovedOn(const IJT &before)
{
    // The ID is used twice: to take the held entry out of the queue, and then as the prefix by
    // which a file of the job is looked up. The held entry goes first, so the ticket that is added
    // afterwards doesn't meet it.
    const QString jobId = before.getJobId();
    JobFiles::clearPlaceOf(before, Logging::instance());
    m_queue.removeHeldIJT(jobId);
    // Its result may wait where the job lay.
    if (const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId))
        m_queue.addNext(*ticket);
}

// A script package as an element

namespace {

QVariant pointerTo(QObject &object)
{
    // The explicit template argument makes the variant hold a QObject pointer whatever the derived
    // class is. It doesn't own the object, which must outlive the call into the script.
    return QVariant::fromValue<QObject *>(&object);
}

class ScriptedFlowElement : public virtual FlowElementBase
{
public:
    explicit ScriptedFlowElement(const QString &package)
        : m_declaration(ScriptPackageDeclaration::fromPackage(package)), m_functions(m_declaration.getFunctionsList()),
          m_icon(ScriptPackageManager::getIconByteArray(package))
    {
        m_code.text = ScriptPackageManager::getScriptText(package, m_code.isJavaScript);
    }

    // A package that only has a timer lets its jobs wait, for s.getJobs().
    void jobArrived(Tidewell &s, Job &job) override
    {
        if (hasEntryPoint(FrameworkConstants::JOBARRIVED))
            call(FrameworkConstants::JOBARRIVED, s, {pointerTo(s), pointerTo(job)});
        else
            job.setAutoComplete(false);
    }
    // A script without this entry point makes the timer do nothing, since call() checks for it.
    void timerFired(Tidewell &s) override { call(FrameworkConstants::TIMERFIRED, s, {pointerTo(s)}); }

    QByteArray getFlowElementIconByteArray() override { return m_icon; }
    QString getFlowElementDeclaration() override { return m_declaration.getText(); }
    // The comparison ignores case, like the one in faultOfPackage(). A script that spells its
    // function "JOBArrived" is therefore both accepted there and called here.
    bool hasEntryPoint(const QString &name) const override { return m_functions.contains(name, Qt::CaseInsensitive); }

    QStringList getLibraryForProperty(Tidewell &s, const QString &tag) override
    {
        return call(FrameworkConstants::GETLIBRARYFORPROPERTY, s, {pointerTo(s), tag}).toStringList();
    }
    QStringList getLibraryForConnectionProperty(Tidewell &s, Connection &connection, const QString &tag) override
    {
        return call(FrameworkConstants::GETLIBRARYFORCONNECTIONPROPERTY, s, {pointerTo(s), pointerTo(connection), tag})
            .toStringList();
    }
    bool isPropertyValid(Tidewell &s, const QString &tag, const QString &value) override
    {
        // An empty QVariant converts to false, so without this entry point no value counts as
        // valid.
        return call(FrameworkConstants::ISPROPERTYVALID, s, {pointerTo(s), tag, value}).toBool();
    }
    bool isConnectionPropertyValid(Tidewell &s, Connection &connection, const QString &tag, const QString &value) override
    {
        return call(FrameworkConstants::ISCONNECTIONPROPERTYVALID, s, {pointerTo(s), pointerTo(connection), tag, value}).toBool();
    }
    QString findApplicationPath(Environment &environment, bool atStartUp) override
    {
        return call(FrameworkConstants::FINDAPPLICATIONPATH, environment, {pointerTo(environment), atStartUp}).toString();
    }

    bool initializeProcessing(Environment &environment) override
    {
        // The missing entry point must be tested here. Left to call(), it would give an empty
        // QVariant, thus false, and a script that needs no preparation would seem to have failed
        // in it.
        return !hasEntryPoint(FrameworkConstants::INITIALIZEPROCESSING) ||
               call(FrameworkConstants::INITIALIZEPROCESSING, environment, {pointerTo(environment)}).toBool();
    }
    void finalizeProcessing(Environment &environment) override
    {
        call(FrameworkConstants::FINALIZEPROCESSING, environment, {pointerTo(environment)});
    }
    void cleanupAfterAbort(Environment &environment) override
    {
        call(FrameworkConstants::CLEANUPAFTERABORT, environment, {pointerTo(environment)});
    }

private:
    // `first` is the same object that the callers also put at the head of `arguments`, once as an
    // Environment and once as a script value. The two must stay in step.
    QVariant call(QLatin1StringView function, Environment &first, const QVariantList &arguments) const
    {
        return hasEntryPoint(function)
                   ? BaseEntriesManager::instanceSE()->callEntryPoint(m_code, function, first, arguments, ElementThread::state())
                   : QVariant();
    }

    // Must stay above m_functions, whose initializer reads it: members are initialized in the
    // order in which they are declared.
    const ScriptPackageDeclaration m_declaration;
    const QStringList m_functions;
    const QByteArray m_icon;
    ScriptCodeAndLangStruct m_code;
};

// Adds no behaviour of its own. The second base class is what tells callers that the element is
// persistent.
class PersistentScriptedFlowElement : public ScriptedFlowElement, public FlowElementPersistent
{
public:
    using ScriptedFlowElement::ScriptedFlowElement;
};

// Empty when the package can be used.
QString faultOfPackage(const ScriptPackageDeclaration &declaration)
{
    // Languages are bits, so one common bit is enough: a package that offers JavaScript along with
    // an unsupported language passes.
    constexpr int supportedLanguages = int(::ScriptLanguage::JavaScript) | int(::ScriptLanguage::VBScript);
    // Has to come before the test of the mask. Zero has no bit in common with it either, and an
    // unreadable package would be reported as one in AppleScript.
    if (declaration.getScriptLanguages() == 0)
        return u"plugin can't be opened"_s;
    if ((declaration.getScriptLanguages() & supportedLanguages) == 0)
        return u"AppleScript is not supported"_s;
    if (!declaration.getError().isEmpty())
        return declaration.getError();
    const QStringList functions = declaration.getFunctionsList();
    if (!functions.contains(FrameworkConstants::JOBARRIVED, Qt::CaseInsensitive) &&
        !functions.contains(FrameworkConstants::TIMERFIRED, Qt::CaseInsensitive))
        return u"neither jobArrived nor timerFired entrypoint can be found"_s;
    return {};
}

} // namespace

// `error` is overwritten in either case, so it is empty after success. The constructor of the
// element reads the declaration from the package again; the one here only serves the checks and
// the choice of class.
std::shared_ptr<FlowElementInterface> createScriptedFlowElement(const QString &package, QString &error)
{
    const ScriptPackageDeclaration declaration = ScriptPackageDeclaration::fromPackage(package);
    error = faultOfPackage(declaration);
    if (!error.isEmpty())
        return nullptr;
    if (declaration.getExecutionMode() == XMLValues::PERSISTENT)
        return std::make_shared<PersistentScriptedFlowElement>(package);
    return std::make_shared<ScriptedFlowElement>(package);
}

#include "corekit/element/dawnlit_plugin.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/problem_managers.h"
#include "corekit/xml/xml_node.h"

#include <exception>

namespace ZECore {

namespace {

const QString yes = QStringLiteral("Yes"), no = QStringLiteral("No");

std::optional<XmlNode> definitionOf(const QString &name)
{
    return XmlNode::load(QStringLiteral(":/elements/") + name + QStringLiteral(".xml"));
}

QString objectOf(const XmlNode &definition, const QString &kind)
{
    for (const XmlNode &object : definition.children)
        if (object.name == u"Object" && object.attribute(QStringLiteral("Class")) == kind)
            return QString::fromUtf8(object.toXml());
    return {};
}

// A built-in element has them beside its object, a configurator as one of its fields.
QString keywordsOf(const XmlNode &definition)
{
    const XmlNode *keywords = definition.child(QStringLiteral("Keywords"));
    const XmlNode *object = definition.child(QStringLiteral("Object"));
    const XmlNode *fields = object ? object->child(QStringLiteral("Fields")) : nullptr;
    if (!keywords && fields)
        keywords = fields->child(QStringLiteral("Keywords"));
    return keywords ? keywords->text : QString();
}

ProblemJobInfo problemOf(const JobRun &run, const IDawnlitPlugin &tool)
{
    ProblemJobInfo problem;
    problem.logMessage = run.log().lastRecord();
    problem.message = fillMessage(problem.logMessage);
    problem.reason = problem.message;
    problem.flowId = run.flow().getId();
    problem.elementId = run.elementId();
    problem.activeActionId = run.ticket().getActiveAction().getProperty(QStringLiteral("Id"));
    problem.jobPath = run.jobPath();
    problem.module = tool.getShortName();
    return problem;
}

} // namespace

QString IDawnlitPlugin::getFullName() const
{
    return getName();
}
QString IDawnlitPlugin::getExecutionGroup() const
{
    return getName();
}
ExecutionMode IDawnlitPlugin::getExecutionMode() const
{
    return ExecutionMode::Serialized;
}
TaskCategory IDawnlitPlugin::getTaskCategory() const
{
    return TaskCategory::Internal;
}
Lease IDawnlitPlugin::acquirePlugin(const QString &, const QString &, const IJT *)
{
    return acquirePlugin();
}

Lease IDawnlitPlugin::acquirePlugin()
{
    if (m_isInUse.exchange(true))
        return {};
    return Lease([this] { m_isInUse = false; });
}

QString IDawnlitPlugin::getUIXml() const
{
    const auto definition = definitionOf(getName());
    if (!definition)
        return {};
    QString defaults, injected;
    getPluginXml(defaults, injected);
    XmlNode object{QStringLiteral("Object")};
    object.setAttribute(QStringLiteral("Name"), definition->attribute(QStringLiteral("Name")));
    object.add(QStringLiteral("ObjectId"), getName());
    const auto addText = [&](const char *name, const QString &text, bool cdata = false) {
        object.add(QLatin1String(name), text).cdata = cdata;
    };
    const auto textOf = [&](const char *name) {
        const XmlNode *child = definition->child(QLatin1String(name));
        return child ? child->text : QString();
    };
    const auto picture =
        FileHandler::readFile(QStringLiteral(":/elements/") + definition->attribute(QStringLiteral("DefaultIcon")));
    addText("Keywords", keywordsOf(*definition));
    addText("LibraryRequiresAdditionalInfo", libraryRequiresAdditionalInfo() ? yes : no);
    addText("DefaultIconBody", QString::fromLatin1(picture.value_or(QByteArray()).toBase64()), true);
    addText("DefaultsFileBody", defaults, true);
    if (!injected.isEmpty())
        addText("DefaultsInjectedBody", injected, true);
    addText("Description", textOf("Description"));
    addText("Available", isReadyForUse() ? yes : no);
    const QString path = getApplicationPath();
    if (isSearchableAppPath())
        addText("ApplicationPath", path);
    if (isSettableAppPath())
        addText("PluginSettable", path.isEmpty() ? QStringLiteral("/:PathNotFound:/") : path);
    addText("PluginProcessing", yes);
    return QString::fromUtf8(object.toXml());
}

bool IDawnlitPlugin::getPluginXml(QString &defaults, QString &injected) const
{
    const auto definition = definitionOf(getName());
    if (!definition)
        return false;
    defaults = objectOf(*definition, QStringLiteral("object"));
    injected = objectOf(*definition, QStringLiteral("injected"));
    return !defaults.isEmpty();
}

QStringList IDawnlitPlugin::getData(const QString &, ILogInterface &, const QString &)
{
    return {};
}
QStringList IDawnlitPlugin::getData2(const QString &, ILogInterface &, const QString &)
{
    return {};
}
bool IDawnlitPlugin::isSettableAppPath() const
{
    return false;
}
bool IDawnlitPlugin::isSearchableAppPath() const
{
    return false;
}
bool IDawnlitPlugin::isReadyForUse() const
{
    return applicationFound;
}
bool IDawnlitPlugin::libraryRequiresAdditionalInfo() const
{
    return false;
}
QString IDawnlitPlugin::getApplicationPath() const
{
    return {};
}
QString IDawnlitPlugin::searchForApplication()
{
    return {};
}
QString IDawnlitPlugin::getElementsPaneSection(bool) const
{
    return QStringLiteral("Processing");
}
QString IDawnlitPlugin::getElementsPanePosition() const
{
    return getFullName().toLower();
}
void IDawnlitPlugin::setApplicationPath(const QString &) {}
void IDawnlitPlugin::stop(const QString &) {}
void IDawnlitPlugin::finalize() {}
void IDawnlitPlugin::rename(const QString &) {}
bool IDawnlitPlugin::needsOutgoingConnection(const FlowObject &) const
{
    return false;
}
bool IDawnlitPlugin::hasProperty(const QString &, const QString &) const
{
    return true;
}
bool IDawnlitPlugin::exportProperty(QString &, const QString &, QString &, bool &)
{
    return false;
}
bool IDawnlitPlugin::importProperty(const QString &, const QString &)
{
    return false;
}
bool IDawnlitPlugin::abortWork(const QString &)
{
    return false;
}

void IDawnlitPlugin::initBeforeStart() {}
void IDawnlitPlugin::cleanupBeforeExit() {}
void IDawnlitPlugin::cleanupAfterCrash() {}
void IDawnlitPlugin::cleanupAfterTermination() {}
bool IDawnlitPlugin::moveProblemJobOnLogError() const
{
    return false;
}

JobResult IDawnlitPlugin::executeJob(JobRun &run)
{
    try {
        initBeforeStart();
        const JobResult result = executeJobImpl(run);
        cleanupBeforeExit();
        return result;
    } catch (const std::exception &error) {
        run.log().log(LogType::Error, QString::fromUtf8(error.what()), LogWeight::Decisive);
        cleanupAfterCrash();
        return JobResult::Discard;
    }
}

bool IDawnlitPlugin::finalizeJobExecution(JobRun &run, JobResult result)
{
    const bool failed =
        result == JobResult::Finalize && moveProblemJobOnLogError() && run.log().lastRecord().type == LogType::Error;
    if (result != JobResult::Discard && !failed)
        return run.close(result);
    return run.close(JobResult::Discard, [&](JobClaim &claim) {
        return ProblemJobManager::instance().moveProblemFile(claim, problemOf(run, *this), run.flow(), run.log());
    });
}

void IDawnlitPlugin::terminatePlugin(JobRun &)
{
    cleanupAfterTermination();
}

} // namespace ZECore

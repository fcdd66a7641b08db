#include "corekit/element/dawnlit_plugin.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <exception>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

std::optional<XmlNode> definitionOf(const QString &name)
{
    return XmlNode::load(u":/elements/"_s + name + u".xml"_s);
}

QString objectOf(const XmlNode &definition, const QString &kind)
{
    for (const XmlNode &object : definition.children)
        if (object.name == u"Object" && object.attribute(XMLKey::CLASS) == kind)
            return QString::fromUtf8(object.toXml());
    return {};
}

// A built-in element has them beside its object, a configurator as one of its fields.
QString keywordsOf(const XmlNode &definition)
{
    const XmlNode *keywords = definition.child(XMLKey::KEYWORDS);
    const XmlNode *object = definition.child(u"Object"_s);
    const XmlNode *fields = object ? object->child(XMLKey::FIELDS) : nullptr;
    if (!keywords && fields)
        keywords = fields->child(XMLKey::KEYWORDS);
    return keywords ? keywords->text : QString();
}

ProblemJobInfo problemOf(const JobRun &run, const IDawnlitPlugin &tool)
{
    ProblemJobInfo problem;
    problem.logMessage = run.log().lastRecord();
    problem.message = fillMessage(problem.logMessage);
    problem.elementId = run.elementId();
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
    return {};
}

ExecutionMode IDawnlitPlugin::getExecutionMode() const
{
    return ExecutionMode::Serialized;
}

TaskCategory IDawnlitPlugin::getTaskCategory() const
{
    return TaskCategory::Internal;
}

QString IDawnlitPlugin::lockName() const
{
    if (getExecutionMode() == ExecutionMode::Concurrent)
        return {};
    const QString group = getExecutionMode() == ExecutionMode::Serialized ? getExecutionGroup() : QString();
    return group.isEmpty() ? "tool "_L1 + getName() : "group "_L1 + group;
}

Needs IDawnlitPlugin::needs(const FlowObject &, const IJT *) const
{
    const QString lock = lockName();
    return lock.isEmpty() ? Needs() : Needs{{lock}};
}

std::optional<qint64> IDawnlitPlugin::remoteSizeOf(const IJT &) const
{
    return std::nullopt;
}

QString IDawnlitPlugin::getUIXml() const
{
    const auto definition = definitionOf(getName());
    if (!definition)
        return {};
    QString defaults;
    QString injected;
    getPluginXml(defaults, injected);
    XmlNode object{u"Object"_s};
    object.setAttribute(u"Name"_s, definition->attribute(u"Name"_s));
    object.add(u"ObjectId"_s, getName());
    const auto addText = [&](const char *name, const QString &text, bool cdata = false) {
        object.add(QLatin1String(name), text).cdata = cdata;
    };
    const auto textOf = [&](const char *name) {
        const XmlNode *child = definition->child(QLatin1String(name));
        return child ? child->text : QString();
    };
    const auto picture = FileHandler::readFile(u":/elements/"_s + definition->attribute(u"DefaultIcon"_s));
    addText("Keywords", keywordsOf(*definition));
    addText("LibraryRequiresAdditionalInfo", libraryRequiresAdditionalInfo() ? XMLValues::YES : XMLValues::NO);
    addText("DefaultIconBody", QString::fromLatin1(picture.value_or(QByteArray()).toBase64()), true);
    addText("DefaultsFileBody", defaults, true);
    if (!injected.isEmpty())
        addText("DefaultsInjectedBody", injected, true);
    addText("Description", textOf("Description"));
    addText("Available", isReadyForUse() ? XMLValues::YES : XMLValues::NO);
    const QString path = getApplicationPath();
    if (isSearchableAppPath())
        addText("ApplicationPath", path);
    if (isSettableAppPath())
        addText("PluginSettable", path.isEmpty() ? XMLValues::PATHNOTFOUND : path);
    addText("PluginProcessing", XMLValues::YES);
    return QString::fromUtf8(object.toXml());
}

bool IDawnlitPlugin::getPluginXml(QString &defaults, QString &injected) const
{
    const auto definition = definitionOf(getName());
    if (!definition)
        return false;
    defaults = objectOf(*definition, u"object"_s);
    injected = objectOf(*definition, u"injected"_s);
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
    return u"Processing"_s;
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

bool IDawnlitPlugin::readsJob(const FlowObject &) const
{
    return true;
}

bool IDawnlitPlugin::abortWork(const QString &)
{
    return false;
}

void IDawnlitPlugin::initBeforeStart() {}
void IDawnlitPlugin::cleanupBeforeExit() {}
void IDawnlitPlugin::cleanupAfterCrash() {}
void IDawnlitPlugin::cleanupAfterTermination() {}
void IDawnlitPlugin::putBackFiles(const JobRun &) {}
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
        run.log().log(LogType::Error, u"%1"_s, QString::fromUtf8(error.what()), LogWeight::Decisive);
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
    return run.close(JobResult::Discard, [&](JobClaim &claim) { return makeProblemJob(run, claim); });
}

bool IDawnlitPlugin::makeProblemJob(JobRun &run, JobClaim &claim)
{
    putBackFiles(run);
    return ProblemJobManager::instance().moveProblemFile(claim, problemOf(run, *this), run.flow(), run.log());
}

void IDawnlitPlugin::terminatePlugin(JobRun &)
{
    cleanupAfterTermination();
}

} // namespace ZECore

#include "configurators/frame/configurator.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/path_field.h"
#include "corekit/xml/xml_node.h"
#include "platform/helper_process.h"
#include "platform/installed_programs.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

ConfiguratorNames namesOf(const QString &elementType)
{
    const XmlNode definition = XmlNode::load(u":/elements/"_s + elementType + u".xml"_s).value_or(XmlNode());
    const XmlNode *description = definition.child(u"Description"_s);
    return {.name = elementType,
            .shortName = definition.attribute(u"Name"_s),
            .fullName = description ? description->text : QString()};
}

JobResult IConfigurator::runJob(JobRun &run)
{
    CustomPartData data{.workFolder = run.workFolder(), .inputPath = run.jobPath(), .element = run.element()};
    const JobResult result = executeJobImplCustomPart(run, data);
    return result == JobResult::Finalize ? deliver(run, data) : result;
}

PathConfigurator::PathConfigurator(const QString &name) : IConfigurator(name)
{
    setApplicationPath(platform::installedPrograms(name).value(0).path);
}

QString PathConfigurator::getApplicationPath() const
{
    const std::lock_guard lock(m_mutex);
    return m_path;
}

// A program on a share that is silent for now counts as found.
void PathConfigurator::setApplicationPath(const QString &path)
{
    const bool isSilent = !FileHandler::exists(path).has_value();
    const std::optional<QFileInfo> program = FileHandler::infoOf(path);
    const std::lock_guard lock(m_mutex);
    m_path = path;
    applicationFound = isSilent || (program && program->isFile() && program->isExecutable());
}

QString propertyFor(JobRun &run, const QString &name)
{
    const FlowObjectField field = run.element().getField(name);
    const int lostAnswers = platform::lostAnswers();
    const QString value = run.element().getFieldAsString(name, &run.ticket(), &run.log());
    if (const auto held = ZECore::holdWithoutAnswer(run, lostAnswers))
        throw JobStopped{*held};
    if (ZECore::leadsOutOfFolder(field, value))
        failJob(QLatin1StringView(ZECore::leadsOutText), value);
    if (const auto held = field.isOpaque() ? holdWhileAway(run, value) : std::nullopt)
        throw JobStopped{*held};
    return value;
}

QString requiredProperty(JobRun &run, const QString &name, const QString &message)
{
    const QString value = propertyFor(run, name);
    if (value.isEmpty())
        failJob(message);
    return value;
}

} // namespace configurators

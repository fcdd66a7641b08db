#include "configurators/velmora_server/velmora_server_element.h"

#include "configurators/velmora_server/parameter_lines.h"
#include "configurators/velmora_server/preflight_job.h"
#include "corekit/files/file_handler.h"
#include "env/xml_key.h"
#include "platform/installed_programs.h"
#include "platform/paths.h"
#include "supportkit/element/framework_constants.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/tidewell.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::FileHandler;
using ZECore::XMLKey;

namespace configurators {

namespace {

// The helper's command that lists the choices of a property, and the key of the lines in its answer.
struct ListQuestion
{
    QString command;
    QString key;
};

std::optional<ListQuestion> listQuestionFor(const QString &tag)
{
    static const QMap<QString, QString> colourCommands{
        {"Gray", "ListGrayProfiles"}, {"RGB", "ListRGBProfiles"}, {"CMYK", "ListCMYKProfiles"}, {"LAB", "ListLabProfiles"}};
    if (tag == XMLKey::PDFPROFILE)
        return ListQuestion{u"ListProfiles"_s, u"Profile"_s};
    if (tag == XMLKey::ACTIONLIST)
        return ListQuestion{u"ListActions"_s, u"Action"_s};
    for (const auto &[space, command] : colourCommands.asKeyValueRange()) {
        if (tag.startsWith(space + "Source"_L1) || tag.startsWith(space + "Target"_L1))
            return ListQuestion{command, u"ICCProfile"_s};
    }
    return std::nullopt;
}

QStringList entriesOf(const QString &tag, const QString &value)
{
    if (tag == XMLKey::ACTIONLIST)
        return actionListsIn(value);
    return withoutNone(value).isEmpty() ? QStringList() : QStringList(value);
}

// It is requested when the call is aborted, and when a question of the designer has taken its 60 seconds.
std::stop_token stopTokenOf(const Environment &environment)
{
    return environment.environment()->stopToken();
}

} // namespace

VelmoraServerElement::VelmoraServerElement(const std::shared_ptr<std::atomic<HelperGeneration>> &lastStarted)
    : m_lastStarted(lastStarted), m_helper(lastStarted)
{
}

bool VelmoraServerElement::hasEntryPoint(const QString &name) const
{
    using namespace FrameworkConstants;
    static const QStringList entryPoints{GETLIBRARYFORPROPERTY, ISPROPERTYVALID, INITIALIZEPROCESSING, FINALIZEPROCESSING,
                                         CLEANUPAFTERABORT,     ABORT,           JOBARRIVED,           FINDAPPLICATIONPATH};
    return entryPoints.contains(name);
}

QString VelmoraServerElement::getFlowElementIconFile() const
{
    return u":/velmora_server/img_VelmoraServer_Large.png"_s;
}

QString VelmoraServerElement::getDeclarationName() const
{
    return u":/velmora_server/VelmoraServer.xml"_s;
}

QString VelmoraServerElement::findApplicationPath(Environment &, bool)
{
    const QString bundled = QFileInfo(platform::applicationFilePath()).path() + "/Customization/VelmoraLibrarySDK"_L1;
    if (QFileInfo(bundled).isDir())
        return bundled;
    const auto recorded = platform::installedPrograms(u"Velmora Server"_s) + platform::installedPrograms(u"VelmoraServer"_s);
    if (!recorded.isEmpty())
        return recorded.first().path;
    return platform::programForFileType(u"Corvane.cvh"_s).value_or(platform::InstalledProgram()).path;
}

bool VelmoraServerElement::startVelmoraHelper(Environment &environment)
{
    const HelperReply reply = m_helper.start(stopTokenOf(environment));
    if (!reply.isSuccess)
        m_helper.reportHelperError(reply, environment);
    return reply.isSuccess;
}

QStringList VelmoraServerElement::getLibraryForProperty(Tidewell &element, const QString &tag)
{
    const std::optional<ListQuestion> question = listQuestionFor(tag);
    if (!question || !startVelmoraHelper(element))
        return {};
    const HelperReply reply = m_helper.channel().execute(question->command, stopTokenOf(element));
    if (!reply.isSuccess)
        m_helper.reportHelperError(reply, element);
    return reply.valuesOf(question->key);
}

bool VelmoraServerElement::isPropertyValid(Tidewell &element, const QString &tag, const QString &value)
{
    if (tag != XMLKey::PDFPROFILE && tag != XMLKey::ACTIONLIST)
        return true;
    if (!startVelmoraHelper(element))
        return false;
    QStringList entries = entriesOf(tag, value);
    if (entries.isEmpty()) {
        const QString other = tag == XMLKey::PDFPROFILE ? XMLKey::ACTIONLIST : XMLKey::PDFPROFILE;
        // What the other property will be for a job can't be told beforehand.
        if (!element.isPropertyValueActual(other) || (!element.ticket() && !element.isPropertyValueStatic(other)))
            return true;
        return !entriesOf(other, element.getPropertyValue(other)).isEmpty();
    }
    // A file on a share that is silent for now is no fault of the flow.
    entries.removeIf([](const QString &entry) { return FileHandler::exists(entry) != false; });
    const QStringList known = entries.isEmpty() ? QStringList() : getLibraryForProperty(element, tag);
    return std::ranges::all_of(entries, [&](const QString &entry) { return known.contains(entry); });
}

bool VelmoraServerElement::initializeProcessing(Environment &environment)
{
    return startVelmoraHelper(environment);
}

void VelmoraServerElement::jobArrived(Tidewell &element, Job &job)
{
    PreflightJob(element, job, m_helper).run();
}

void VelmoraServerElement::abort(Environment *)
{
    m_helper.channel().kill();
}

void VelmoraServerElement::finalizeProcessing(Environment &environment)
{
    m_helper.channel().stop(stopTokenOf(environment));
}

void VelmoraServerElement::cleanupAfterAbort(Environment &environment)
{
    finalizeProcessing(environment);
}

bool VelmoraServerElement::allowsConcurrentRun() const
{
    return *m_lastStarted >= HelperGeneration::Velmora8;
}

} // namespace configurators

#include "configurators/frame/acrobat_session.h"

#include "configurators/frame/running_program.h"
#include "corekit/files/file_handler.h"
#include "corekit/text/encode.h"
#include "platform/automation.h"
#include "platform/file_replacement.h"

#include <QDeadlineTimer>
#include <QFileInfo>
#include <QXmlStreamReader>

using namespace std::chrono_literals;
using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

static constexpr int versionWithoutMenu = 7;
static constexpr int newestAcrobat = 9;
static constexpr QLatin1StringView acrobatLock("AcrobatLock");
static constexpr QLatin1StringView acrobatProcess("Acrobat.exe");
static constexpr QLatin1StringView readerProcess("AcroRd32.exe");

namespace {

struct UserTexts
{
    QString scriptName;
    QString menuItem;
    // The debug lines around the execution of the menu item.
    QString beforeMenu;
    QString afterMenu;
};

const UserTexts &textsOf(AcrobatUser user)
{
    static const UserTexts acrobat{u"AcrConfor.js"_s, u"Dawnlit"_s, u"Run menu script"_s, u"Execute menu  script finished"_s};
    static const UserTexts optimizer{u"helmfernPDFAO.js"_s, u"BrandexPDFAO"_s, u"Invoking menu script"_s,
                                     u"Menu script executed"_s};
    return user == AcrobatUser::Acrobat ? acrobat : optimizer;
}

} // namespace

static std::optional<platform::InstalledProgram> installedAcrobat(int oldestVersion)
{
    for (const platform::InstalledProgram &program : platform::installedPrograms(u"Acrobat"_s)) {
        if (program.version >= oldestVersion && program.version <= newestAcrobat)
            return program;
    }
    return std::nullopt;
}

AcrobatConfigurator::AcrobatConfigurator(const QString &name, int oldestVersion)
    : Named(name), m_acrobat(installedAcrobat(oldestVersion).value_or(platform::InstalledProgram()))
{
    applicationFound = !m_acrobat.path.isEmpty();
}

QString AcrobatConfigurator::getExecutionGroup() const
{
    return acrobatLock;
}

// The fields of an XFDF file that have a value. There are none when the file is not well-formed.
static QList<ScriptOutcome::Field> readXfdf(const QString &path)
{
    QXmlStreamReader reader(FileHandler::readFile(path).value_or(QByteArray()));
    QList<ScriptOutcome::Field> fields;
    std::optional<QString> name;
    while (!reader.atEnd()) {
        if (reader.readNext() != QXmlStreamReader::StartElement)
            continue;
        if (reader.name() == "field"_L1) {
            name = reader.attributes().value("name"_L1).toString();
        } else if (reader.name() == "value"_L1 && name) {
            fields.append({*name, reader.readElementText(QXmlStreamReader::IncludeChildElements)});
            name.reset();
        }
    }
    return reader.hasError() ? QList<ScriptOutcome::Field>() : fields;
}

AcrobatSession::AcrobatSession(platform::InstalledProgram acrobat, AcrobatUser user, std::stop_token stop)
    : m_acrobat(std::move(acrobat)), m_folder(QFileInfo(m_acrobat.path).path()), m_user(user), m_stop(std::move(stop))
{
}

QList<ScriptOutcome::Field> AcrobatSession::run(const QString &script, const QString &resultFile) const
{
    if (m_acrobat.path.isEmpty())
        failJob(u"Failed to start Acrobat"_s);
    const FileAutoCleaner scriptCleaner(scriptPath(m_user));
    installScript(script);
    // An Acrobat that runs already would not load the script.
    killAcrobat();
    checkStop(m_stop);
    // A bridge may start Acrobat outside its own process group.
    const Lease endAcrobat([this] { SystemProcess::killProcess(acrobatProcess, m_folder); });
    if (m_acrobat.version == versionWithoutMenu) {
        runByStarting(resultFile);
    } else {
        runByMenu();
        waitForResult(resultFile);
    }
    const QList<ScriptOutcome::Field> fields = readXfdf(resultFile);
    if (fields.isEmpty())
        failJob(u"Can't read the script execution result file '%1'"_s, resultFile);
    return fields;
}

QString AcrobatSession::scriptPath(AcrobatUser user) const
{
    return m_folder + "/Javascripts/"_L1 + textsOf(user).scriptName;
}

void AcrobatSession::installScript(const QString &script) const
{
    // A server that was killed may have left the other element's script, whose functions have the same names as ours.
    for (const AcrobatUser user : {AcrobatUser::Acrobat, AcrobatUser::AutoOptimizer}) {
        if (QFileInfo::exists(scriptPath(user)) && !FileHandler::remove(scriptPath(user)))
            failJob(u"Can't remove file '%1'"_s, scriptPath(user));
    }
    const bool readsUnicode = m_acrobat.version != versionWithoutMenu;
    const QByteArray bytes = readsUnicode ? Helmfern::Encode::encodeUtf16(script) : Helmfern::Encode::encodeLocal(script);
    if (!platform::replaceFile(scriptPath(m_user), bytes))
        failJob(u"Can't create script file '%1'"_s, scriptPath(m_user));
}

void AcrobatSession::killAcrobat() const
{
    const bool isAcrobatGone = SystemProcess::killProcess(acrobatProcess, m_folder);
    const bool isReaderGone = SystemProcess::killProcess(readerProcess, m_folder);
    if (!isAcrobatGone || !isReaderGone)
        failJob(u"Can't kill Acrobat process"_s);
}

bool AcrobatSession::isAcrobatRunning() const
{
    return !SystemProcess::find(acrobatProcess, m_folder).isEmpty();
}

void AcrobatSession::runByStarting(const QString &resultFile) const
{
    RunningProgram acrobat;
    if (!acrobat.start(m_acrobat.path, {}, m_folder))
        failJob(u"Failed to start Acrobat"_s);
    acrobat.waitUntil([&] { return QFileInfo(resultFile).size() > 0; }, m_stop);
    acrobat.letClose(m_stop);
}

// One automation object serves all calls, so that an Acrobat which is slow to start is not started again each second.
void AcrobatSession::runByMenu() const
{
    const UserTexts &texts = textsOf(m_user);
    const QVariantList menuItem{texts.menuItem};
    const platform::DispatchPtr acrobat = platform::createObject(u"AcroExch.App"_s, m_stop);
    if (!acrobat)
        failJob(u"Failed to start Acrobat"_s);
    bool hasExecuted = false;
    try {
        log_debug(u"Check menu script"_s, "AcrobatSession::runByMenu");
        while (!acrobat->invoke(u"MenuItemIsEnabled"_s, platform::Dispatch::Call, menuItem).toBool())
            pause(1s, m_stop);
        checkStop(m_stop);
        log_debug(texts.beforeMenu, "AcrobatSession::runByMenu");
        if (!acrobat->invoke(u"MenuItemExecute"_s, platform::Dispatch::Call, menuItem).toBool())
            failJob(u"Failed to run menu script"_s);
        log_debug(texts.afterMenu, "AcrobatSession::runByMenu");
        hasExecuted = true;
        acrobat->invoke(u"Exit"_s, platform::Dispatch::Call, {});
    } catch (const platform::AutomationError &error) {
        checkStop(m_stop);
        if (error.hasEndedWithUs)
            throw JobStopped();
        log_debug(error.description, "AcrobatSession::runByMenu");
        // An Acrobat that exits before it has answered "Exit" has done its work all the same.
        if (!hasExecuted)
            failJob(u"Failed to run menu script"_s);
    }
}

// The bridge has ended, but an Acrobat that it started as a program of its own may still be at work.
void AcrobatSession::waitForResult(const QString &resultFile) const
{
    while (QFileInfo(resultFile).size() == 0 && isAcrobatRunning())
        pause(500ms, m_stop);
    const QDeadlineTimer deadline(closingTime);
    while (isAcrobatRunning() && !deadline.hasExpired())
        pause(500ms, m_stop);
}

} // namespace configurators

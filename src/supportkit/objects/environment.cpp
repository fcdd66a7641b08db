/*
 * Carries out what a script can ask for without a job: shared texts, waiting, copying, downloads,
 * temporary paths and facts about the server and the machine. Many methods forward to the
 * environment of the call, which supplies the time left, the stop token, the jobs and the
 * preferences. Failures reach the script as false or an empty text; a temporary path that can't be
 * made also raises an exception through the environment.
 */
#include "supportkit/objects/environment.h"

#include "corekit/base/stoppable_sleep.h"
#include "corekit/files/known_mounts.h"
#include "corekit/text/name_text.h"
#include "platform/file_replacement.h"
#include "platform/installed_programs.h"
#include "platform/paths.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/environment/user_global_data.h"
#include "supportkit/network/web_request.h"

#include <QDir>
#include <QSysInfo>

using namespace Qt::StringLiterals;

namespace {

// The one place that sets what getServerVersion() tells scripts.
constexpr int serverVersion = 9;

// Null when there is no entries manager, so callers must check. The data belongs to the manager
// and must not be deleted here.
UserGlobalData *globalData()
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    return manager ? &manager->getUserGlobalData() : nullptr;
}

// An empty name gives an empty path without asking the platform, so findRegisteredApplication()
// can pass its optional second name unchecked. Of several matches the first one wins.
QString registeredPath(const QString &name)
{
    const auto programs = name.isEmpty() ? QList<platform::InstalledProgram>() : platform::installedPrograms(name);
    return programs.isEmpty() ? QString() : programs.first().path;
}

} // namespace

Environment::Environment(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &scriptName)
    : FrameworkObject(std::move(environment), scriptName)
{
}

void Environment::log(int level, const QString &message, const QVariant &extra) const
{
    logVariant(level, message, extra);
}

// Data that scripts share

void Environment::setGlobalData(const QString &scope, const QString &tag, const QString &value) const
{
    // Writing and locking go through the environment of the call, while getGlobalData() reads from
    // the entries manager directly.
    environment()->setGlobalData(scope, tag, value);
}

QString Environment::getGlobalData(const QString &scope, const QString &tag) const
{
    UserGlobalData *data = globalData();
    // A missing manager looks to the script just like a missing value: both give an empty text.
    return data ? data->value(scope, tag) : QString();
}

void Environment::lockGlobalData(const QString &scope) const
{
    environment()->lockGlobalData(scope);
}

void Environment::unlockGlobalData() const
{
    environment()->unlockGlobalData();
}

// Time and files

int Environment::getSecondsLeft() const
{
    return environment()->getSecondsLeft();
}

void Environment::sleep(double seconds) const
{
    // A negative time becomes 0. The upper bound of 1e8 seconds, about three years, keeps the
    // conversion below at no more than 1e11 milliseconds, which fits the type.
    const std::chrono::duration<double> time(qBound(0.0, seconds, 1e8));
    // Rounding up makes 0.0004 seconds wait one millisecond instead of none.
    ZECore::sleepUnlessStopped(std::chrono::ceil<std::chrono::milliseconds>(time), environment()->stopToken());
}

bool Environment::copy(const QString &source, const QString &destination) const
{
    return environment()->jobs().copyFile(source, destination);
}

bool Environment::download(const QString &url, const QString &path) const
{
    // Declared before the request, which only points to it, so the file outlives the transfer.
    platform::FileReplacement file(path);
    // The check of the mount comes first, so no file is opened where the path can't receive one.
    if (!ZECore::KnownMounts::canReceive(path) || !file.open(QIODevice::WriteOnly)) {
        logVariant(ZECore::LogType::Error, u"Can't write file '%1'"_s, path);
        return false;
    }
    WebRequest request;
    request.url = url;
    request.target = &file;
    request.mayUseFtp = true;
    // Ties the transfer to the call: without the token an abort would have to wait for the data to
    // end.
    request.stop = environment()->stopToken();
    const WebAnswer answer = sendWebRequest(request);
    // The order matters: flush() writes out buffered data before commit(), and a transfer that
    // reported an error reaches neither of them.
    const bool complete = answer.isSuccess() && file.flush() && file.commit();
    // An abort stops the transfer through the token, so that failure is expected and not logged.
    // Otherwise the reason comes from the answer when the transfer failed, and from the file when
    // flush() or commit() did. The address goes through withoutPassword() because it may carry
    // one.
    if (!complete && !environment()->isAborting())
        logVariant(ZECore::LogType::Warning, u"Can't download '%11': %12"_s,
                   QStringList{withoutPassword(url), answer.isSuccess() ? file.errorString() : answer.error});
    return complete;
}

QString Environment::createPathWithName(const QString &name, bool createFolder) const
{
    return temporaryPath(*environment(), nullptr, name, createFolder);
}

QString temporaryPath(BaseFrameworkEnvironment &environment, const ZECore::IJT *ticket, const QString &name, bool createFolder)
{
    const QString folder = environment.createTemporaryFolder(ticket);
    const QString path = folder + u'/' + ZECore::sanitizeNameKeepTail(name);
    // The folder must be checked before mkpath(): with an empty folder the path would begin at the
    // root of the file system, as in "/name". With createFolder the path itself becomes a folder;
    // without it only the temporary folder around it is made.
    if (!folder.isEmpty() && (!createFolder || QDir().mkpath(path)))
        return path;
    // The empty path is still returned after this, so C++ callers have a result to test.
    environment.throwException(u"Can't create a temporary folder"_s);
    return {};
}

// The machine and the server

QString Environment::findRegisteredApplication(const QString &name, const QString &otherName) const
{
    const QString path = registeredPath(name);
    return path.isEmpty() ? registeredPath(otherName) : path;
}

QString Environment::findApplicationOnDisk(const QString &name, const QString &otherName) const
{
    const QString path = platform::findProgram(name);
    // The second name is tried only when the first has found nothing and the second isn't empty.
    return path.isEmpty() && !otherName.isEmpty() ? platform::findProgram(otherName) : path;
}

QString Environment::getServerName() const
{
    return environment()->getGlobalUserPreferences().serverName;
}

int Environment::getServerVersion() const
{
    return serverVersion;
}

QString Environment::getLanguage() const
{
    return environment()->getGlobalUserPreferences().language;
}

QString Environment::getLanguageEnvironment() const
{
    return environment()->getGlobalUserPreferences().languageEnvironment;
}

QString Environment::getSystemInfo() const
{
    return QSysInfo::prettyProductName();
}

QString Environment::getApplicationPath() const
{
    return environment()->call().server.applicationPath;
}

QString Environment::getSpecialFolderPath(const QString &name) const
{
    using platform::SpecialFolder;
    // Built once, at the first call that gets here. The keys must be in lower case, because the
    // name is lowered before the lookup.
    static const QHash<QString, SpecialFolder> folders{{u"userdata"_s, SpecialFolder::UserData},
                                                       {u"machinedata"_s, SpecialFolder::MachineData},
                                                       {u"documents"_s, SpecialFolder::Documents},
                                                       {u"programs"_s, SpecialFolder::Programs}};
    const QString key = name.toLower();
    // This name and the next two are handled before the table, since their paths come from the
    // call or from a platform function of its own.
    if (key == "applicationdata"_L1)
        return environment()->call().server.applicationDataRoot;
    if (key == "resources"_L1)
        return environment()->call().server.resourceFolder;
    if (key == "temporary"_L1)
        return platform::temporaryFolder();
    // An unknown name gives an empty path and no error.
    return folders.contains(key) ? platform::specialFolderPath(folders.value(key)) : QString();
}

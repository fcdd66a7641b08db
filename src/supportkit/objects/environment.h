/*
 * Declares the object through which scripts reach the server, the machine and the call they run
 * in, and temporaryPath(), which C++ code can also use with a ticket. The class has no fields of
 * its own: the state that its methods read or change lies in the environment of the call and
 * behind it, so even the methods that write are const. The optional parameters have defaults that
 * scripts can leave out.
 */
#pragma once

#include "supportkit/base/framework_object.h"

// What every entry point can ask for, whether or not there is a job or a flow.
class Environment : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("log", "Writes to the log of the job or element. Levels: 1 info, 2 warning, 3 error, -1 debug. One extra value "
                       "takes the place of %1 in the message, a list those of %11, %12 and on.")
    Q_CLASSINFO("setGlobalData",
                "Keeps a text that all scripts of the server can read, also after a restart. An empty one removes it.")
    Q_CLASSINFO("getGlobalData", "A text that a script has kept; empty when there is none.")
    Q_CLASSINFO("lockGlobalData", "Waits until no other script has locked the scope, and keeps it until it is unlocked or the "
                                  "call ends. A script can lock one scope at a time.")
    Q_CLASSINFO("unlockGlobalData", "Lets other scripts lock the scope again.")
    Q_CLASSINFO("copy", "Copies a file or a folder; false when something else has the other path.")
    Q_CLASSINFO("getSecondsLeft", "How long this call may still take.")
    Q_CLASSINFO("sleep", "Waits; ends early when the call is aborted.")
    Q_CLASSINFO("isWindows", "Always false.")
    Q_CLASSINFO("isMac", "Always false.")
    Q_CLASSINFO("supports64bit", "Always true.")
    Q_CLASSINFO("findRegisteredApplication", "The path of an application that installed-programs.ini records under this name or "
                                             "the other one; empty when there is none.")
    Q_CLASSINFO("findApplicationOnDisk", "The path of a program of this name or the other one; empty when there is none.")
    Q_CLASSINFO("getServerName", "The name of the server.")
    Q_CLASSINFO("getServerVersion", "The version of the server.")
    Q_CLASSINFO("getLanguage", "The language of the server's texts.")
    Q_CLASSINFO("getLanguageEnvironment", "The language environment that the server was set up for.")
    Q_CLASSINFO("getSystemInfo", "The name of the operating system.")
    Q_CLASSINFO("getApplicationPath", "The path of the application that this element works with.")
    Q_CLASSINFO("getSpecialFolderPath", "The path of ApplicationData, UserData, MachineData, Documents, Programs, Temporary or "
                                        "Resources, which is the folder of the script package.")
    Q_CLASSINFO("download", "Fetches a file by http, https, ftp or ftps; true when it is complete.")
    Q_CLASSINFO("createPathWithName", "A path of that name in a new temporary folder, which is removed after the call.")
public:
    // The environment is shared with its other holders. The script name is passed on to
    // FrameworkObject, and a caller can replace the default.
    explicit Environment(std::shared_ptr<BaseFrameworkEnvironment> environment,
                         const QString &scriptName = QStringLiteral("environment"));

    Q_INVOKABLE void log(int level, const QString &message, const QVariant &extra = {}) const;
    Q_INVOKABLE void setGlobalData(const QString &scope, const QString &tag, const QString &value) const;
    // As storing an empty text removes the value, an empty result never stands for a stored one.
    Q_INVOKABLE QString getGlobalData(const QString &scope, const QString &tag) const;
    // Needed around reading a value and writing back one derived from it. Two scripts that both
    // read 5 and store 6 would otherwise lose one of the two steps.
    Q_INVOKABLE void lockGlobalData(const QString &scope) const;
    // Takes no scope, because a script holds at most one lock.
    Q_INVOKABLE void unlockGlobalData() const;
    Q_INVOKABLE bool copy(const QString &source, const QString &destination) const;
    Q_INVOKABLE int getSecondsLeft() const;
    // Fractions of a second count, to the millisecond. Times below 0 are taken as 0 and those
    // above 1e8 as 1e8.
    Q_INVOKABLE void sleep(double seconds) const;
    // This and the next two are fixed answers, given without asking the platform.
    Q_INVOKABLE bool isWindows() const { return false; }
    Q_INVOKABLE bool isMac() const { return false; }
    Q_INVOKABLE bool supports64bit() const { return true; }
    // The other name is a fallback: it is looked up only when the first one gives no path.
    // findApplicationOnDisk() treats its names in the same way.
    Q_INVOKABLE QString findRegisteredApplication(const QString &name, const QString &otherName = {}) const;
    Q_INVOKABLE QString findApplicationOnDisk(const QString &name, const QString &otherName = {}) const;
    Q_INVOKABLE QString getServerName() const;
    // A constant of the program, unlike the server's name and language, which come from the
    // preferences.
    Q_INVOKABLE int getServerVersion() const;
    Q_INVOKABLE QString getLanguage() const;
    Q_INVOKABLE QString getLanguageEnvironment() const;
    Q_INVOKABLE QString getSystemInfo() const;
    // Comes from the server data of the call, as do the special folders ApplicationData and
    // Resources; the platform isn't asked.
    Q_INVOKABLE QString getApplicationPath() const;
    // Letter case doesn't matter: Documents and documents give the same folder. A name that isn't
    // listed gives an empty text.
    Q_INVOKABLE QString getSpecialFolderPath(const QString &name) const;
    // Blocks the script until the transfer has ended. A path that can't be written is logged as an
    // error, a failed transfer as a warning unless the call is being aborted.
    Q_INVOKABLE bool download(const QString &url, const QString &path) const;
    // Uses temporaryPath() without a ticket. With createFolder a folder is made at the path;
    // without it the script has to create the file or folder there itself.
    Q_INVOKABLE QString createPathWithName(const QString &name, bool createFolder = false) const;
};

// A new path of that name in a temporary folder of the call; empty when it can't be made.
QString temporaryPath(BaseFrameworkEnvironment &environment, const ZECore::IJT *ticket, const QString &name, bool createFolder);

// script_app MODEL PROGRAM [PROGID]
//
// Takes the place of an application that runs JavaScript. MODEL is a script in "models" that defines the application's objects,
// and PROGRAM is the path under which the application counts as installed. With a ProgID this is the application's bridge;
// without one it is the application, started by itself.
#include "corekit/text/encode.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QJSEngine>
#include <QProcess>

#include <csignal>
#include <iostream>
#include <unistd.h>

// What the models can do outside JavaScript.
class Host : public QObject
{
    Q_OBJECT

public:
    Q_INVOKABLE bool exists(const QString &path) const { return QFileInfo::exists(path); }
    Q_INVOKABLE QStringList list(const QString &folder) const { return QDir(folder).entryList(QDir::Files); }

    Q_INVOKABLE QString read(const QString &path) const
    {
        QFile file(path);
        if (!file.open(QIODevice::ReadOnly))
            qjsEngine(this)->throwError("Cannot open " + path);
        return Helmfern::Encode::decode(file.readAll());
    }

    Q_INVOKABLE void write(const QString &path, const QString &text) const
    {
        QFile file(path);
        if (!file.open(QIODevice::WriteOnly) || file.write(text.toUtf8()) < 0)
            qjsEngine(this)->throwError("Cannot write " + path);
    }

    // Returns what the program printed, and throws when it fails.
    Q_INVOKABLE QString run(const QString &program, const QStringList &arguments) const
    {
        QProcess process;
        process.start(program, arguments);
        if (!process.waitForFinished() || process.exitCode() != 0)
            qjsEngine(this)->throwError(program + " failed: " + process.readAllStandardError());
        return process.readAllStandardOutput();
    }

    // Both leave a child behind, as real applications do.
    Q_INVOKABLE void hang() const
    {
        leaveChild();
        ::pause();
    }
    Q_INVOKABLE void crash() const
    {
        leaveChild();
        std::raise(SIGKILL);
    }

private:
    static void leaveChild()
    {
        if (::fork() == 0) {
            ::close(STDOUT_FILENO);
            ::close(STDERR_FILENO);
            ::execlp("sleep", "sleep", "600", nullptr);
            ::_exit(1);
        }
    }
};

static QJSValue checked(const QJSValue &value)
{
    if (value.isError())
        qFatal("%s, line %d", qPrintable(value.toString()), value.property("lineNumber").toInt());
    return value;
}

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    QJSEngine engine;
    const auto host = new Host;
    engine.globalObject().setProperty("host", engine.newQObject(host));
    engine.globalObject().setProperty("programFolder", QFileInfo(arguments.value(2)).path());
    engine.globalObject().setProperty("progId", arguments.value(3));
    for (const QString &name : {QString("bridge.js"), arguments.value(1)})
        checked(engine.evaluate(host->read(application.applicationDirPath() + "/models/" + name), name));
    if (arguments.value(3).isEmpty())
        return 0;
    for (std::string line; std::getline(std::cin, line);) {
        const QJSValue answer = checked(engine.evaluate("standIn.serve").call({QString::fromStdString(line)}));
        std::cout << answer.toString().toStdString() << std::endl;
    }
}

#include "main.moc"

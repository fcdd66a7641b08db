#include "designer/editors/external_editor.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/languages.h"
#include "designer/widgets/await.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/folder_handle.h"
#include "platform/settings_store.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QLocale>
#include <QProcess>
#include <QProgressDialog>
#include <QScopeGuard>
#include <QSettings>

using namespace Qt::StringLiterals;
using ZECore::XMLKey, ZECore::XMLValues;

namespace GuiLib {

namespace {

const QString trustedKey = u"Editors/TrustedPrograms"_s;

// Stands for the exit code of a program that has crashed or not started.
constexpr int failedCode = -1;

struct ProgramTexts
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::ExternalEditor)
};

// A program that is not where the definition says is searched below the programs folder, which can take a while.
QString programOf(const QString &named)
{
    const QString programs = platform::specialFolderPath(platform::SpecialFolder::Programs);
    QFileInfo program(QDir(programs).filePath(named));
    if (!program.isFile() && QFileInfo(named).isAbsolute())
        program.setFile(ZECore::FileHandler::findFileDepthFirst(programs, program.fileName()));
    return program.isFile() ? program.canonicalFilePath() : QString();
}

// The server's folder, where it can read the file, exports it with the flow, and removes it when no flow names it any more.
QString propertySetsFolder()
{
    const auto settings = platform::openSettings(platform::SettingsScope::Machine, ZECore::EnvManager::serverId());
    const QString settingsFolder = settings->value("SettingsFolder").toString();
    return settingsFolder.isEmpty() ? QString() : QFileInfo(settingsFolder).path() + u"/PropertySets"_s;
}

// A new folder for each run, so that nobody's copy is overwritten. Empty when it cannot be made.
QString newSetFolder()
{
    if (propertySetsFolder().isEmpty())
        return ZECore::FileHandler::createTempFolderForFile(u"tempPropertySet"_s);
    const QDir sets(propertySetsFolder());
    int number = 1;
    while (sets.exists(QString::number(number)))
        ++number;
    const QString folder = sets.filePath(QString::number(number));
    return platform::makeFolder(folder).isOpen() ? folder : QString();
}

// Empty when the copy cannot be made, also because the source's share does not answer. There is none of a missing source.
QString copyFor(const QString &source)
{
    const QString folder = ZECore::FileHandler::exists(source).has_value() ? newSetFolder() : QString();
    if (folder.isEmpty())
        return {};
    const QString name = QFileInfo(source).fileName();
    const QString copy = folder + u'/' + (name.isEmpty() ? u"PropertySet"_s : name);
    const QFileInfo original(source);
    const bool isReady = !original.isFile() || ZECore::FileHandler::copy(original.canonicalFilePath(), copy);
    return isReady ? copy : QString();
}

// The language of the interface and the country of the system, such as "enUSDE".
QString languageArgument()
{
    const QString language = readDesignerSetting(XMLValues::UP_UI_LANGUAGE, u"English"_s).toString();
    return ZECore::languageFolderForName(language) + QLocale::system().name().right(2);
}

QFuture<int> finished(QProcess &process, QProgressDialog &waiting)
{
    const Answer<int> answer;
    const auto end = [answer](int code) {
        if (!answer.future().isFinished())
            answer(code);
    };
    QObject::connect(&process, &QProcess::finished, &process,
                     [end](int code, QProcess::ExitStatus status) { end(status == QProcess::NormalExit ? code : failedCode); });
    QObject::connect(&process, &QProcess::errorOccurred, &process, [end](QProcess::ProcessError) { end(failedCode); });
    QObject::connect(&waiting, &QProgressDialog::canceled, &process, &QProcess::kill);
    return answer.future();
}

} // namespace

QFuture<QString> runExternalEditor(QWidget &parent, EditorRequest request)
{
    const auto attribute = [&request](const QString &name) {
        return request.owner ? request.owner->fieldAttribute(request.tag, name) : QString();
    };
    const QString named = attribute(XMLKey::EXTERNALAPPLICATION);
    const QString title = ProgramTexts::tr("External editor");
    if (named.isEmpty())
        co_return request.value;
    const auto found = co_await inBackground(programOf, named);
    const QString program = found.value_or(QString());
    if (program.isEmpty()) {
        tell(title, ProgramTexts::tr("Can not find application '%1'").arg(QFileInfo(named).fileName()));
        co_return request.value;
    }
    QStringList trusted = readDesignerSetting(trustedKey).toStringList();
    if (!trusted.contains(program)) {
        Question question;
        question.title = title;
        question.text = ProgramTexts::tr("This value is edited by the program '%1'. Start it?").arg(program);
        question.buttons << ProgramTexts::tr("Start") << ProgramTexts::tr("Cancel");
        const auto answer = co_await ask(question);
        if (answer != 0)
            co_return request.value;
        writeDesignerSetting(trustedKey, trusted << program);
    }
    const QString copy = (co_await inBackground(copyFor, request.value)).value_or(QString());
    if (copy.isEmpty()) {
        tell(title, ProgramTexts::tr("The file cannot be copied for editing."));
        co_return request.value;
    }
    const QString arguments = attribute(QFileInfo(copy).isFile() ? XMLKey::EXTERNALARGFOREDIT : XMLKey::EXTERNALARGFORNEW);
    QStringList given;
    if (arguments.contains("%1"_L1))
        given << copy;
    if (arguments.contains("%2"_L1))
        given << languageArgument();
    const QPointer<QProgressDialog> waiting(
        new QProgressDialog(ProgramTexts::tr("%1 is editing the value...").arg(QFileInfo(program).baseName()),
                            ProgramTexts::tr("Cancel"), 0, 0, &parent));
    // The dialog may have been deleted with its parent by then.
    const auto closing = qScopeGuard([waiting] { delete waiting.data(); });
    waiting->setWindowTitle(title);
    waiting->setWindowModality(Qt::WindowModal);
    waiting->show();
    QProcess process;
    const QFuture<int> end = finished(process, *waiting);
    process.start(program, given);
    const auto code = co_await end;
    if (process.error() == QProcess::FailedToStart)
        tell(title, ProgramTexts::tr("Failed to start '%1'").arg(program));
    co_return code == 0 && QFileInfo(copy).isFile() ? copy : request.value;
}

} // namespace GuiLib

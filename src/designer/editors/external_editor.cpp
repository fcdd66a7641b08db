#include "designer/editors/external_editor.h"

#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"

#include <QDir>
#include <QFileInfo>
#include <QLocale>
#include <QProcess>
#include <QProgressDialog>
#include <QScopeGuard>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

const QString trustedKey = u"Editors/TrustedPrograms"_s;

struct ProgramTexts
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::ExternalEditor)
};

QString programOf(const QString &named) // absolute, or below the folder of the programs
{
    const QFileInfo program(QDir(platform::specialFolderPath(platform::SpecialFolder::Programs)).filePath(named));
    return program.isFile() ? program.canonicalFilePath() : QString();
}

// A new folder for each run: nobody's copy is overwritten.
QString copyFor(const QString &source)
{
    const QDir sets(platform::programDataFolder(platform::SpecialFolder::UserData, ZECore::EnvManager::designerId()) +
                    u"/PropertySets"_s);
    int number = 1;
    while (sets.exists(QString::number(number)))
        ++number;
    const QString folder = sets.filePath(QString::number(number)), name = QFileInfo(source).fileName();
    if (!QDir().mkpath(folder))
        return {};
    const QString copy = folder + u'/' + (name.isEmpty() ? u"PropertySet"_s : name);
    return !QFileInfo(source).isFile() || QFile::copy(source, copy) ? copy : QString();
}

QFuture<int> finished(QProcess &process, QProgressDialog &waiting)
{
    const Answer<int> answer;
    const auto end = [answer](int code) {
        if (!answer.future().isFinished())
            answer(code);
    };
    QObject::connect(&process, &QProcess::finished, &process,
                     [end](int code, QProcess::ExitStatus status) { end(status == QProcess::NormalExit ? code : -1); });
    QObject::connect(&process, &QProcess::errorOccurred, &process, [end](QProcess::ProcessError) { end(-1); });
    QObject::connect(&waiting, &QProgressDialog::canceled, &process, &QProcess::kill);
    return answer.future();
}

} // namespace

QFuture<QString> runExternalEditor(QWidget &parent, EditorRequest request)
{
    const auto attribute = [&request](const char *name) {
        return request.owner ? request.owner->fieldAttribute(request.tag, QLatin1String(name)) : QString();
    };
    const QString named = attribute("ExternalApplication"), title = ProgramTexts::tr("External editor");
    if (named.isEmpty())
        co_return request.value;
    const QString program = programOf(named);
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
    const QString copy = copyFor(request.value);
    if (copy.isEmpty()) {
        tell(title, ProgramTexts::tr("The file cannot be copied for editing."));
        co_return request.value;
    }
    const QString arguments = attribute(QFileInfo(request.value).isFile() ? "ExternalArgForEdit" : "ExternalArgForNew");
    QStringList given;
    if (arguments.contains("%1"_L1))
        given << copy;
    if (arguments.contains("%2"_L1))
        given << QLocale().name().remove(u'_');
    const QPointer<QProgressDialog> waiting(
        new QProgressDialog(ProgramTexts::tr("%1 is editing the value...").arg(QFileInfo(program).baseName()),
                            ProgramTexts::tr("Cancel"), 0, 0, &parent));
    const auto closing = qScopeGuard([waiting] { delete waiting.data(); }); // unless the window took it along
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

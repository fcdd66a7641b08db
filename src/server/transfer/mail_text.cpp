#include "server/transfer/mail_text.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/log/localize_manager.h"
#include "corekit/mail/html_text.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/text/encode.h"
#include "corekit/variables/evaluators.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

QString contentsOf(const std::filesystem::path &folder, int level)
{
    constexpr int indent = 3;
    QString lines;
    for (const FolderEntry &entry : listFolder(folder).value_or(std::vector<FolderEntry>())) {
        lines += QString(indent * level, u' ') + entry.name + u'\n';
        if (entry.isFolder())
            lines += contentsOf(entry.path, level + 1);
    }
    return lines;
}

// Names the job, and what is in it.
QString describeJob(const JobRun &run)
{
    const bool isFolder = QFileInfo(run.jobPath()).isDir(),
               attaches = run.element().getFieldAsBool(QStringLiteral("AttachFiles"));
    const char *text = isFolder ? (attaches ? "\n\nAttached archive contains :\n" : "\n\nEmail was triggered by this folder :\n")
                                : (attaches ? "\n\nAttached file :\n" : "\n\nEmail was triggered by this file :\n");
    const QString title = LocalizeManager::instance().translate(QLatin1String(text), QStringLiteral("Mail"));
    return title + jobNameInMail(run) + (isFolder ? u'\n' + contentsOf(diskPath(run.jobPath()), 1) : QString());
}

QString inHtml(const QString &text)
{
    return text.toHtmlEscaped()
        .remove(u'\r')
        .replace(u'\n', QStringLiteral("<br>"))
        .replace(u'\t', QStringLiteral("&nbsp;&nbsp;&nbsp;"))
        .replace(QStringLiteral("  "), QStringLiteral("&nbsp; "));
}

void writeBuiltIn(const JobRun &run, FileMailerSendParams &mail)
{
    const FlowObject element = run.element();
    QStringList texts{element.getFieldAsString(QStringLiteral("BodyText"), &run.ticket(), &run.log())};
    if (element.getFieldAsBool(QStringLiteral("IncludeAttachedBodyText")))
        for (const EmailInfo &info : run.ticket().getEmailList())
            texts << info.bodyText;
    texts.removeAll(QString());
    const QString text = texts.isEmpty() ? QString() : texts.join(QStringLiteral("\r\n")) + QStringLiteral("\r\n");
    if (!mail.html) {
        mail.body = text + describeJob(run);
        return;
    }
    // One pass: a text that looks like the other placeholder stays what it is.
    const QString page = QString::fromUtf8(FileHandler::readFile(QStringLiteral(":/mail/message.html")).value());
    const qsizetype textAt = page.indexOf(u"%text%"), jobAt = page.indexOf(u"%job%");
    mail.body = page.left(textAt) + inHtml(text) + page.mid(textAt + 6, jobAt - textAt - 6) + inHtml(describeJob(run).trimmed()) +
                page.mid(jobAt + 5);
    mail.plainAlternative = text + describeJob(run);
}

bool fail(const JobRun &run, const char *text, const QString &argument)
{
    run.log().log(LogType::Error, QLatin1String(text), argument, LogWeight::Decisive);
    return false;
}

bool writeFromTemplate(const JobRun &run, const QByteArray &content, FileMailerSendParams &mail)
{
    const QString text = Helmfern::Encode::decode(content);
    const QString property =
        run.element().getField(QStringLiteral("TemplateFile")).getProperty(QStringLiteral("LocalizedTagName"));
    IVariableEvaluator *variables = IVariableEvaluator::instance();
    mail.body =
        variables ? variables->evaluateText(text, property, &run.flow(), run.elementId(), &run.ticket(), &run.log()) : text;
    if (mail.html)
        mail.plainAlternative = textOfHtml(mail.body);
    return true;
}

bool writeFromFile(const JobRun &run, FileMailerSendParams &mail)
{
    const QString path = run.element().getFieldAsString(QStringLiteral("TemplateFile"), &run.ticket(), &run.log());
    const auto content = QFileInfo(path).isFile() ? FileHandler::readFile(path) : std::nullopt;
    return content ? writeFromTemplate(run, *content, mail) : fail(run, "Can't find template file '%1'", path);
}

bool writeFromDataset(const JobRun &run, FileMailerSendParams &mail)
{
    const QString name = run.element().getFieldAsString(QStringLiteral("TemplateDataset"));
    const QString path = MetadataManager::instance().getDatasetPath(run.ticket(), name);
    if (path.isEmpty())
        return fail(run, "Can't find template dataset '%1'", name);
    if (!QFileInfo(path).isFile())
        return fail(run, "Can't find template dataset file '%1'", path);
    const auto content = FileHandler::readFile(path);
    return content ? writeFromTemplate(run, *content, mail) : fail(run, "Can't read template dataset file '%1'", path);
}

} // namespace

QString jobNameInMail(const JobRun &run)
{
    const QString name = QFileInfo(run.jobPath()).fileName();
    return run.element().getFieldAsBool(QStringLiteral("StripUnikName")) ? JobName::fileNameWithoutPrefix(name) : name;
}

bool writeMailText(const JobRun &run, FileMailerSendParams &mail)
{
    Q_INIT_RESOURCE(mail); // from a static library it is not there by itself
    mail.html = run.element().getFieldAsString(QStringLiteral("MessageFormat")) == u"HTML";
    const QString kind = run.element().getFieldAsString(QStringLiteral("BodyTemplate"));
    if (kind == u"Fixed file")
        return writeFromFile(run, mail);
    if (kind == u"Associated with job")
        return writeFromDataset(run, mail);
    if (kind == u"Built-in")
        writeBuiltIn(run, mail);
    return true;
}

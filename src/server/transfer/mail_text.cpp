#include "server/transfer/mail_text.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/flow/path_field.h"
#include "corekit/log/localize_manager.h"
#include "corekit/mail/html_text.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/text/encode.h"
#include "corekit/variables/evaluators.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/tools/move_failure.h"
#include "server/transfer/sent_job.h"

#include <QFileInfo>
#include <QRegularExpression>

#include <functional>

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

const char *triggerText(bool isFolder, bool isAttached)
{
    if (isFolder)
        return isAttached ? "\n\nAttached archive contains :\n" : "\n\nEmail was triggered by this folder :\n";
    return isAttached ? "\n\nAttached file :\n" : "\n\nEmail was triggered by this file :\n";
}

// Names the job and lists its content.
QString describeJob(const JobRun &run)
{
    const bool isFolder = QFileInfo(run.jobPath()).isDir();
    const char *text = triggerText(isFolder, run.element().getFieldAsBool(XMLKey::ATTACHFILES));
    const QString title = LocalizeManager::instance().translate(QLatin1String(text), u"Mail"_s);
    return title + jobNameInMail(run) + (isFolder ? u'\n' + contentsOf(diskPath(run.jobPath()), 1) : QString());
}

QString withHtmlBreaks(QString text)
{
    static const QRegularExpression lineEnd(u"\\r\\n?|\\n"_s);
    return text.replace(lineEnd, u"<br>"_s).replace(u'\t', u"&nbsp;&nbsp;&nbsp;"_s);
}

// A page shows several blanks as one, so only the last of them stays one.
QString inHtml(const QString &text)
{
    static const QRegularExpression blankBeforeBlank(u" (?= )"_s);
    return withHtmlBreaks(text.toHtmlEscaped()).replace(blankBeforeBlank, u"&nbsp;"_s);
}

// The author of a flow may format the text with markup. What variables and scripts put into it may come from a customer, so it is
// escaped, and so is an address in angle brackets.
std::optional<QString> bodyTextInHtml(const JobRun &run)
{
    static const QRegularExpression bracketedAddress(u"<([^<>\\s]+@[^<>\\s]+)>"_s);
    const FlowObjectField field = run.element().getField(XMLKey::BODYTEXT);
    const QString editor = field.getSubType();
    if (editor == XMLValues::EDITOR_SCRIPTEXP) {
        const std::optional<QString> result = workOut(run, field.getName());
        return result ? std::optional(inHtml(*result)) : std::nullopt;
    }
    const QString text = field.getValue().replace(bracketedAddress, u"&lt;\\1&gt;"_s);
    IVariableEvaluator *variables = IVariableEvaluator::instance();
    if (!variables || !editor.endsWith("textwithvar"_L1))
        return withHtmlBreaks(text);
    return withHtmlBreaks(variables->evaluateText(text, field.getName(), &run.flow(), run.elementId(), &run.ticket(), &run.log(),
                                                  ValueForm::HtmlEscaped));
}

// The texts of the element and of the job's e-mail information, one below the other.
QString joinTexts(const JobRun &run, QStringList texts, const std::function<QString(const QString &)> &form,
                  const QString &lineEnd)
{
    if (run.element().getFieldAsBool(XMLKey::INCLUDEATTACHEDBODYTEXT))
        for (const EmailInfo &info : run.ticket().getEmailList())
            texts << form(info.bodyText);
    texts.removeAll(QString());
    return texts.isEmpty() ? QString() : texts.join(lineEnd) + lineEnd;
}

void writeBuiltInPage(const JobRun &run, const QString &bodyText, FileMailerSendParams &mail)
{
    const QString text = joinTexts(run, {bodyText}, inHtml, u"<br>"_s);
    QString page = QString::fromUtf8(FileHandler::readFile(u":/htmlmailtemplate/index.html"_s).value());
    // The later placeholder is filled first, so that a text which looks like a placeholder stays what it is.
    const QString jobPlaceholder = u"%%z%Tidewell_HTML_Text_002%%z%"_s;
    const QString textPlaceholder = u"%%z%Tidewell_HTML_Text_001%%z%"_s;
    page.replace(page.indexOf(jobPlaceholder), jobPlaceholder.size(), inHtml(describeJob(run).trimmed()));
    page.replace(page.indexOf(textPlaceholder), textPlaceholder.size(), text);
    mail.body = page;
    for (const char *picture : {"bottom", "header", "image_1", "left", "line", "right"})
        mail.embeddedImages << u":/htmlmailtemplate/tidewell_html_img_%1.jpg"_s.arg(QLatin1StringView(picture));
    mail.plainAlternative = textOfHtml(text) + describeJob(run);
}

bool writeBuiltIn(const JobRun &run, FileMailerSendParams &mail)
{
    const std::optional<QString> text = mail.html ? bodyTextInHtml(run) : workOut(run, XMLKey::BODYTEXT);
    if (text && mail.html)
        writeBuiltInPage(run, *text, mail);
    else if (text)
        mail.body = joinTexts(run, {*text}, std::identity(), u"\r\n"_s) + describeJob(run);
    return text.has_value();
}

bool fail(const JobRun &run, const char *text, const QString &argument)
{
    run.log().log(LogType::Error, QLatin1String(text), argument, LogWeight::Decisive);
    return false;
}

bool writeFromTemplate(const JobRun &run, const QByteArray &content, FileMailerSendParams &mail)
{
    const QString text = Helmfern::Encode::decode(content);
    const QString property = run.element().getField(XMLKey::TEMPLATEFILE).getProperty(XMLKey::LOCALIZEDTAGNAME);
    IVariableEvaluator *variables = IVariableEvaluator::instance();
    const ValueForm form = mail.html ? ValueForm::HtmlEscaped : ValueForm::Plain;
    mail.body =
        variables ? variables->evaluateText(text, property, &run.flow(), run.elementId(), &run.ticket(), &run.log(), form) : text;
    if (mail.html)
        mail.plainAlternative = textOfHtml(mail.body);
    return true;
}

bool writeFromFile(const JobRun &run, const QString &path, FileMailerSendParams &mail)
{
    const auto content = FileHandler::readFile(path, &run.log());
    if (!content)
        return fail(run, "Can't find template file '%1'", path);
    return writeFromTemplate(run, *content, mail);
}

bool writeFromDataset(const JobRun &run, FileMailerSendParams &mail)
{
    const QString name = run.element().getFieldAsString(XMLKey::TEMPLATEDATASET);
    const QString path = MetadataManager::instance().getDatasetPath(run.ticket(), name);
    if (path.isEmpty())
        return fail(run, "Can't find template dataset '%1'", name);
    if (!QFileInfo(path).isFile())
        return fail(run, "Can't find template dataset file '%1'", path);
    const auto content = FileHandler::readFile(path);
    if (!content)
        return fail(run, "Can't read template dataset file '%1'", path);
    return writeFromTemplate(run, *content, mail);
}

} // namespace

QString jobNameInMail(const JobRun &run)
{
    const QString name = QFileInfo(run.jobPath()).fileName();
    return run.element().getFieldAsBool(XMLKey::STRIPUNIKNAME) ? JobName::fileNameWithoutPrefix(name) : name;
}

std::optional<JobResult> writeMailText(JobRun &run, FileMailerSendParams &mail)
{
    Q_INIT_RESOURCE(mail); // A resource in a static library does not register itself.
    mail.html = run.element().getFieldAsString(XMLKey::MESSAGEFORMAT) == XMLValues::HTML;
    const QString kind = run.element().getFieldAsString(XMLKey::BODYTEMPLATE);
    bool isWritten = true;
    if (kind == XMLValues::FIXEDFILE) {
        const auto path = pathForJob(run.element(), XMLKey::TEMPLATEFILE, run.ticket(), run.log());
        if (const auto held = path ? holdWhileAway(run, *path) : std::nullopt)
            return held;
        isWritten = path && writeFromFile(run, *path, mail);
    } else if (kind == XMLValues::ASSOCIATEDWITHJOB) {
        isWritten = writeFromDataset(run, mail);
    } else if (kind == XMLValues::BUILDIN) {
        isWritten = writeBuiltIn(run, mail);
    }
    return isWritten ? std::nullopt : std::optional(JobResult::Discard);
}

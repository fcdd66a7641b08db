#include "server/tools/xslt_transform.h"

#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QUrl>

#include <libxml/SAX2.h>
#include <libxml/parser.h>
#include <libxml/xmlerror.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

#include <memory>
#include <mutex>

using namespace ZECore;

namespace {

using Document = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;
using Stylesheet = std::unique_ptr<xsltStylesheet, decltype(&xsltFreeStylesheet)>;
using Context = std::unique_ptr<xsltTransformContext, decltype(&xsltFreeTransformContext)>;
using Rights = std::unique_ptr<xsltSecurityPrefs, decltype(&xsltFreeSecurityPrefs)>;

constexpr int parseOptions =
    XML_PARSE_DTDLOAD | XML_PARSE_DTDATTR | XML_PARSE_NOENT | XML_PARSE_NONET | XML_PARSE_NOCDATA | XML_PARSE_HUGE;

// Set while this thread transforms: the folder whose files may be read. Other users of the library are not concerned.
thread_local QString readableFolder;
thread_local bool lacksText = false; // an entity was not read; the parser goes on without it
xmlExternalEntityLoader usualLoader = nullptr;

QString localPath(const char *address)
{
    const QString text = QString::fromUtf8(address ? address : "");
    const QUrl url(text);
    return url.scheme().isEmpty() ? text : url.isLocalFile() ? url.toLocalFile() : QString();
}

bool mayBeRead(const char *address)
{
    const QFileInfo file(localPath(address));
    static const QStringList definitions{"dtd", "ent", "mod"};
    const QString path = file.canonicalFilePath();
    return file.isFile() && (definitions.contains(file.suffix().toLower()) || path.startsWith(readableFolder + u'/'));
}

xmlParserInputPtr loadGuarded(const char *address, const char *id, xmlParserCtxtPtr context)
{
    const xmlParserInputPtr input = readableFolder.isEmpty() || mayBeRead(address) ? usualLoader(address, id, context) : nullptr;
    lacksText |= !input && context && context->inSubset == 0; // a document can do without its DTD
    return input;
}

int checkRead(xsltSecurityPrefsPtr, xsltTransformContextPtr, const char *address)
{
    return mayBeRead(address);
}

Rights narrowRights()
{
    Rights rights(xsltNewSecurityPrefs(), xsltFreeSecurityPrefs);
    xsltSetSecurityPrefs(rights.get(), XSLT_SECPREF_READ_FILE, checkRead);
    for (const auto option :
         {XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY, XSLT_SECPREF_READ_NETWORK, XSLT_SECPREF_WRITE_NETWORK})
        xsltSetSecurityPrefs(rights.get(), option, xsltSecurityForbid);
    return rights;
}

void keepQuiet(void *, const char *, ...) {}

class Guard
{
public:
    explicit Guard(const QString &folder)
    {
        static std::once_flag once;
        std::call_once(once, [] {
            usualLoader = xmlGetExternalEntityLoader();
            xmlSetExternalEntityLoader(loadGuarded);
        });
        readableFolder = QFileInfo(folder).canonicalFilePath();
        xmlSetGenericErrorFunc(nullptr, keepQuiet);
        xsltSetGenericErrorFunc(nullptr, keepQuiet);
    }
    ~Guard() { readableFolder.clear(); }
};

// Large texts, such as pictures inside a job, are for documents that define no entities: these can't grow.
void beginDefinitions(void *parser, const xmlChar *name, const xmlChar *publicId, const xmlChar *address)
{
    static_cast<xmlParserCtxtPtr>(parser)->options &= ~XML_PARSE_HUGE;
    xmlSAX2InternalSubset(parser, name, publicId, address);
}

// The file itself is read here; the loader is asked only for what it refers to.
Document readDocument(const QString &path)
{
    const QByteArray text = FileHandler::readFile(path).value_or(QByteArray()), address = QUrl::fromLocalFile(path).toEncoded();
    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(xmlNewParserCtxt(), xmlFreeParserCtxt);
    parser->sax->internalSubset = beginDefinitions;
    lacksText = false;
    Document document(xmlCtxtReadMemory(parser.get(), text.constData(), int(text.size()), address, nullptr, parseOptions),
                      xmlFreeDoc);
    if (lacksText)
        document.reset();
    return document;
}

// By its handle: the library takes a name for an address, and "a%20b" for "a b".
bool save(xmlDoc *result, xsltStylesheet *stylesheet, const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::WriteOnly) && xsltSaveResultToFd(file.handle(), result, stylesheet) >= 0;
}

// The texts of the records are also what people look for in the log.
struct Failure
{
    QString text, argument;
};

std::optional<Failure> transform(const QString &job, const QString &stylesheetPath, const QString &output)
{
    const Guard guard(QFileInfo(stylesheetPath).path());
    Document stylesheetText = readDocument(stylesheetPath);
    const Stylesheet stylesheet(stylesheetText ? xsltParseStylesheetDoc(stylesheetText.get()) : nullptr, xsltFreeStylesheet);
    if (!stylesheet)
        return Failure{QStringLiteral("Can't parse XSLT stylesheet '%1'"), stylesheetPath};
    (void)stylesheetText.release(); // it belongs to the stylesheet now
    const Document document = readDocument(job);
    if (!document)
        return Failure{QStringLiteral("Can't parse input XML file '%1'"), job};
    const Rights rights = narrowRights();
    const Context context(xsltNewTransformContext(stylesheet.get(), document.get()), xsltFreeTransformContext);
    xsltSetCtxtSecurityPrefs(rights.get(), context.get());
    const Document result(xsltApplyStylesheetUser(stylesheet.get(), document.get(), nullptr, nullptr, nullptr, context.get()),
                          xmlFreeDoc);
    if (!result || context->state != XSLT_STATE_OK)
        return Failure{QStringLiteral("Error while applying stylesheet to file '%1'"), job};
    if (!save(result.get(), stylesheet.get(), output))
        return Failure{QStringLiteral("Can't save output file '%1'"), output};
    return std::nullopt;
}

} // namespace

XsltTransform::XsltTransform() : BuiltInTool("XSLTTransform", "XSLT transform", TaskCategory::ShortProcess, 2) {}

JobResult XsltTransform::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, QStringLiteral("Performing XSLT transformation..."));
    const FlowObject element = run.element();
    const QString stylesheet = element.getFieldAsString(QStringLiteral("XSLTStylesheet"), &run.ticket(), &run.log());
    const QString type = element.getFieldAsString(QStringLiteral("FileType"), &run.ticket(), &run.log());
    const QFileInfo job(run.jobPath());
    const QString output = run.workFolder() + QStringLiteral("/result");
    const auto failure = QFileInfo(stylesheet).isFile()
                             ? transform(run.jobPath(), stylesheet, output)
                             : Failure{QStringLiteral("XSLT stylesheet '%1' does not exist"), stylesheet};
    if (failure) {
        run.log().log(LogType::Error, failure->text, failure->argument, LogWeight::Decisive);
        return JobResult::Discard;
    }
    run.log().log(LogType::Info, QStringLiteral("XML file '%1' successfully transformed"), run.jobPath());
    CustomPartData result;
    result.workFolder = run.workFolder();
    result.inputPath = run.jobPath();
    result.element = element;
    result.dataPaths << output;
    result.dataNames << (type.isEmpty() ? job.fileName() : job.completeBaseName() + u'.' + type);
    return deliver(run, result);
}

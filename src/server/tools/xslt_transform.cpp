/*
 * Runs one XML job through libxslt and hands the result on as a new file. executeJobImpl() finds
 * the stylesheet, sets up the file access and the stop signal for this thread, and lets
 * transform() do the work: it parses the stylesheet, then the job under tighter limits, applies
 * the one to the other and saves the result. The libraries report some losses just through their
 * error callbacks, so two thread-local flags carry these back to transform(), which then fails
 * instead of delivering an incomplete result. Addresses are encoded on three ways into the
 * library: in the main stylesheet, in its parts and in document().
 */
#include "server/tools/xslt_transform.h"

#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"
#include "corekit/flow/path_field.h"
#include "corekit/xml/xml_reading.h"
#include "corekit/xml/xpath_stop.h"
#include "env/xml_key.h"
#include "platform/files.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/move_failure.h"
#include "server/tools/xslt_file_access.h"

#include <QFile>
#include <QFileInfo>
#include <QUrl>

#include <libxml/parser.h>
#include <libxml/xmlerror.h>
#include <libxml/xpathInternals.h>
#include <libxslt/documents.h>
#include <libxslt/functions.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

#include <atomic>
#include <limits>
#include <memory>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

using Document = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;
using Stylesheet = std::unique_ptr<xsltStylesheet, decltype(&xsltFreeStylesheet)>;
using Context = std::unique_ptr<xsltTransformContext, decltype(&xsltFreeTransformContext)>;
using Rights = std::unique_ptr<xsltSecurityPrefs, decltype(&xsltFreeSecurityPrefs)>;
using Text = std::unique_ptr<xmlChar, xmlFreeFunc>;
using Value = std::unique_ptr<xmlXPathObject, decltype(&xmlXPathFreeObject)>;

// Copied before the constructor of XsltTransform installs loadDocument() in the library's
// variable. If loadDocument() read that variable itself, it would call itself without end.
const xsltDocLoaderFunc usualLoader = xsltDocDefaultLoader;

// Entities are replaced by their text and CDATA sections become plain text, so that stylesheets
// see ordinary text nodes. NONET keeps the parser from fetching a DTD over the network.
constexpr int parseOptions = XML_PARSE_DTDLOAD | XML_PARSE_DTDATTR | XML_PARSE_NOENT | XML_PARSE_NONET | XML_PARSE_NOCDATA;

// The library calls this for a file that it is about to read, and any result but 0 allows it. An
// XsltFileAccess must exist on the calling thread, as current() is used without a check.
int checkRead(xsltSecurityPrefsPtr, xsltTransformContextPtr, const char *address)
{
    return XsltFileAccess::current()->mayRead(address);
}

// Reading asks checkRead() for each address, while writing files, creating folders and both
// network rights are forbidden outright.
Rights narrowRights()
{
    Rights rights(xsltNewSecurityPrefs(), xsltFreeSecurityPrefs);
    xsltSetSecurityPrefs(rights.get(), XSLT_SECPREF_READ_FILE, checkRead);
    for (const auto option :
         {XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY, XSLT_SECPREF_READ_NETWORK, XSLT_SECPREF_WRITE_NETWORK})
        xsltSetSecurityPrefs(rights.get(), option, xsltSecurityForbid);
    return rights;
}

// Without a handler of its own, libxml2 prints its messages to the standard error stream.
void keepQuiet(void *, const char *, ...) {}

// The library leaves out instructions of later versions, and says so only here.
thread_local bool hasSkippedInstruction = false;

void noteSkippedInstruction(void *, const char *message, ...)
{
    // The message is still the format with its placeholders, so the fixed end is compared. Once
    // set, the flag stays set until transform() clears it.
    hasSkippedInstruction = hasSkippedInstruction || std::string_view(message).ends_with("was not compiled\n");
}

// The library leaves out what is defined in a DTD that can't be read, such as the "ü" of "M&uuml;ller". It only warns of missing
// definitions, which the job may not need.
thread_local bool lacksText = false;

void noteMissingText(void *, xmlErrorPtr error)
{
    lacksText = lacksText || (error->code == XML_WAR_UNDECLARED_ENTITY && error->level != XML_ERR_WARNING);
}

// The file itself is read here; the loader is asked only for what it refers to. What is no XML leaves its reason in `error`.
Document readDocument(const QString &path, XsltFileAccess &access, QString &error)
{
    // The parser takes no longer one, and somebody's empty file of a terabyte would fill the memory before.
    if (QFileInfo(path).size() > std::numeric_limits<int>::max())
        return Document(nullptr, xmlFreeDoc);
    const QByteArray text = FileHandler::readFile(path, &access.log()).value_or(QByteArray());
    // The address is the base for relative references. Without it, a DTD named "order.dtd" would
    // not be looked for beside the file.
    const QByteArray address = QUrl::fromLocalFile(path).toEncoded();
    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(xmlNewParserCtxt(), xmlFreeParserCtxt);
    // Drops a failure left from an earlier read, which would otherwise be blamed on this file.
    access.takeEntityFailure();
    Document document(readXml(*parser, text, address, parseOptions, error), xmlFreeDoc);
    // The parser can return a document although text is missing from it. Such a document counts as
    // unreadable.
    if (access.takeEntityFailure() || lacksText)
        document.reset();
    return document;
}

// The library finds nothing under a name with a blank or a foreign letter.
QByteArray encodedAddress(const xmlChar *address)
{
    const QByteArray text(reinterpret_cast<const char *>(address));
    const QUrl url(QString::fromUtf8(text));
    // "my parts.xsl" becomes "my%20parts.xsl", and an address that is encoded already stays as it
    // is. What Qt can't parse goes to the library unchanged.
    return url.isValid() ? url.toEncoded() : text;
}

// Must run before the library compiles the stylesheet, because it loads the included and imported
// parts while compiling. Both elements may stand only at the top level, so the children of the
// root are enough.
void encodeAddressesOfParts(const xmlDoc &stylesheet)
{
    const xmlNode *root = xmlDocGetRootElement(&stylesheet);
    for (xmlNode *node = root ? root->children : nullptr; node; node = node->next) {
        if (!IS_XSLT_ELEM(node) || !(IS_XSLT_NAME(node, "include") || IS_XSLT_NAME(node, "import")))
            continue;
        if (const Text address{xmlGetNoNsProp(node, BAD_CAST "href"), xmlFree})
            xmlSetProp(node, BAD_CAST "href", BAD_CAST encodedAddress(address.get()).constData());
    }
}

xmlDocPtr loadDocument(const xmlChar *address, xmlDictPtr names, int options, void *user, xsltLoadType type)
{
    const xmlDocPtr document = usualLoader(address, names, options, user, type);
    // Each part can include further parts, so its addresses are encoded before the library follows
    // them. Documents that the transformation loads as data are left alone.
    if (document && type == XSLT_LOAD_STYLESHEET)
        encodeAddressesOfParts(*document);
    return document;
}

// Stands in for the function document() of the library, and hands it one encoded address at a time.
void findDocuments(xmlXPathParserContextPtr call, int count)
{
    // The library reports the wrong number of arguments itself.
    if (count != 1 && count != 2)
        return xsltDocumentFunction(call, count);
    // The last argument lies on top of the stack, so the base comes off before the addresses.
    const Value base(count == 2 ? valuePop(call) : nullptr, xmlXPathFreeObject);
    const Value addresses(valuePop(call), xmlXPathFreeObject);
    const bool areNodes = addresses->type == XPATH_NODESET;
    // In a node set, each node holds an address of its own: three nodes give three calls below,
    // and an empty set gives an empty result. Any other value is a single address.
    const int number = areNodes ? xmlXPathNodeSetGetLength(addresses->nodesetval) : 1;
    Value found(xmlXPathNewNodeSet(nullptr), xmlXPathFreeObject);
    for (int index = 0; index < number; ++index) {
        xmlNode *node = areNodes ? xmlXPathNodeSetItem(addresses->nodesetval, index) : nullptr;
        const Text address(node ? xmlXPathCastNodeToString(node) : xmlXPathCastToString(addresses.get()), xmlFree);
        valuePush(call, xmlXPathNewString(BAD_CAST encodedAddress(address.get()).constData()));
        // A relative address is resolved against the base if one is given, or else against the
        // node that it comes from. With neither, the library takes the stylesheet's own address.
        // It frees what it pops, so it gets a copy of the base for each address.
        if (base || node)
            valuePush(call, base ? xmlXPathObjectCopy(base.get()) : xmlXPathNewNodeSet(node));
        xsltDocumentFunction(call, base || node ? 2 : 1);
        // Merging leaves out nodes that are already there, so two equal addresses give their
        // document once.
        if (const Value documents{valuePop(call), xmlXPathFreeObject})
            found->nodesetval = xmlXPathNodeSetMerge(found->nodesetval, documents->nodesetval);
    }
    valuePush(call, found.release());
}

// The library would take a file name for a URL and turn "a%20b" into "a b", so it gets an open file.
bool save(xmlDoc *result, xsltStylesheet *stylesheet, const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::WriteOnly) && xsltSaveResultToFd(file.handle(), result, stylesheet) >= 0;
}

struct Failure
{
    // Holds %1, which `argument` fills when the failure is logged.
    QString text;
    QString argument;

    // Why the file is no XML, with the line.
    QString reason;

    // Makes executeJobImpl() hold the job until there is space, where other failures discard it.
    bool lacksSpace = false;
};

// Gives nothing on success. The order of the steps matters: the access is narrowed between the
// reading of the stylesheet and that of the job, and the callbacks must be set before anything is
// parsed.
std::optional<Failure> transform(const QString &job, const QString &stylesheetPath, const QString &output, XsltFileAccess &access)
{
    xmlSetGenericErrorFunc(nullptr, keepQuiet);
    xmlSetStructuredErrorFunc(nullptr, noteMissingText);
    lacksText = false;
    xsltSetGenericErrorFunc(nullptr, noteSkippedInstruction);
    QString error;
    Document stylesheetText = readDocument(stylesheetPath, access, error);
    if (stylesheetText)
        encodeAddressesOfParts(*stylesheetText);
    // The library takes over the document only if it succeeds. After a failure stylesheetText
    // still owns it and frees it.
    const Stylesheet stylesheet(stylesheetText ? xsltParseStylesheetDoc(stylesheetText.get()) : nullptr, xsltFreeStylesheet);
    if (!stylesheet)
        return Failure{u"Can't parse XSLT stylesheet '%1'"_s, stylesheetPath, error};
    (void)stylesheetText.release(); // The stylesheet owns the document now.
    // From here on the addresses can come from the job, beginning with its DTD.
    access.restrictToJob();
    const Document document = readDocument(job, access, error);
    if (!document)
        return Failure{u"Can't parse input XML file '%1'"_s, job, error};
    // Comes after the parsing of the job, so the job's own DTD gains nothing from these addresses.
    access.allowAddressesIn(*stylesheet);
    // The context keeps a mere pointer to the rights, so they are declared first and freed last.
    const Rights rights = narrowRights();
    const Context context(xsltNewTransformContext(stylesheet.get(), document.get()), xsltFreeTransformContext);
    xsltSetCtxtSecurityPrefs(rights.get(), context.get());
    xmlXPathRegisterFunc(context->xpathCtxt, BAD_CAST "document", nullptr); // A function that exists is not replaced.
    xmlXPathRegisterFunc(context->xpathCtxt, BAD_CAST "document", findDocuments);
    hasSkippedInstruction = false;
    // The callback may run on another thread, hence the atomic access. The state ends the
    // processing of templates, and the limit ends a long XPath expression; 0 would mean no limit.
    // Declared after the context, the callback is gone before the context is freed.
    const std::stop_callback stop(XPathStop::token(), [&context] {
        std::atomic_ref(context->state).store(XSLT_STATE_STOPPED);
        std::atomic_ref(context->xpathCtxt->opLimit).store(1);
    });
    const Document result(xsltApplyStylesheetUser(stylesheet.get(), document.get(), nullptr, nullptr, nullptr, context.get()),
                          xmlFreeDoc);
    // The library can return a partial tree after an error or a stop, so a result alone proves
    // nothing.
    if (!result || context->state != XSLT_STATE_OK || hasSkippedInstruction || lacksText)
        return Failure{u"Error while applying stylesheet to file '%1'"_s, job};
    // An old value could pass for a full disk.
    errno = 0;
    if (!save(result.get(), stylesheet.get(), output))
        return Failure{u"Can't save output file '%1'"_s, output, {}, platform::meansNoSpace(errno)};
    return std::nullopt;
}

} // namespace

XsltTransform::XsltTransform(const OstrelSettings &settings)
    : BuiltInTool("XSLTTransform", "XSLT transform", TaskCategory::LongProcess), m_settings(settings)
{
    // Replaces the loader for the whole process, not just for this tool.
    xsltSetLoaderFunc(loadDocument);
}

JobResult XsltTransform::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Performing XSLT transformation..."_s);
    const FlowObject element = run.element();
    const auto stylesheet = pathForJob(element, XMLKey::XSLTSTYLESHEET, run.ticket(), run.log());
    if (!stylesheet)
        return JobResult::Discard;
    if (const auto held = holdWhileAway(run, *stylesheet))
        return *held;
    const QString type = element.getFieldAsString(XMLKey::FILETYPE);
    if (type.isEmpty())
        log_debug(u"Missing XSLT output file type"_s, "XsltTransform::executeJobImpl");
    const QFileInfo job(run.jobPath());
    const QString output = run.workFolder() + u"/result"_s;
    // Must exist before transform() reads anything, because the library's callbacks find it
    // through the thread.
    XsltFileAccess access(*stylesheet, *m_settings.values(), run.log());
    const XPathStop stop(run.stopToken());
    const auto failure = QFileInfo(*stylesheet).isFile() ? transform(run.jobPath(), *stylesheet, output, access)
                                                         : Failure{u"XSLT stylesheet '%1' does not exist"_s, *stylesheet};
    // Asked before the failure is looked at: a stopped transformation fails too, but its job is to
    // run again and needs no error in the log.
    if (run.stopToken().stop_requested())
        return JobResult::Suspend;
    if (failure && failure->lacksSpace)
        return holdForShortage(run);
    if (failure) {
        for (const QString &address : access.refusedAddresses())
            run.log().log(LogType::Warning, u"File '%1' is missing, or the transformation is not allowed to read it"_s, address);
        if (!failure->reason.isEmpty())
            run.log().log(LogType::Warning, u"Failed to read %1"_s, u"'%1': %2"_s.arg(failure->argument, failure->reason));
        run.log().log(LogType::Error, failure->text, failure->argument, LogWeight::Decisive);
        return JobResult::Discard;
    }
    run.log().log(LogType::Info, u"XML file '%1' successfully transformed"_s, run.jobPath());
    CustomPartData result;
    result.workFolder = run.workFolder();
    result.inputPath = run.jobPath();
    result.element = element;
    result.dataPaths << output;
    // With the type "html", "order.v2.xml" becomes "order.v2.html". Without a type the job keeps
    // its name.
    result.dataNames << (type.isEmpty() ? job.fileName() : job.completeBaseName() + u'.' + type);
    return deliver(run, result);
}

/*
 * Opens files for an XSLT transformation and refuses those that it may not read. An object serves
 * the thread that made it until it is destroyed: libxml's process-wide entity loader is replaced
 * once by loadEntity(), which finds the thread's object through current(). After restrictToJob() a
 * file has to lie in the stylesheet's folder or be named in the stylesheet given to
 * allowAddressesIn(). Closed folders are refused with or without that restriction. Refused
 * addresses and entity failures are noted in the object.
 */
#include "server/tools/xslt_file_access.h"

#include "corekit/files/file_handler.h"
#include "platform/mounts.h"
#include "platform/paths.h"
#include "platform/regular_file.h"
#include "server/settings/settings_values.h"

#include <QDir>
#include <QRegularExpression>
#include <QUrl>

#include <libxml/catalog.h>
#include <libxml/parser.h>
#include <libxml/uri.h>

#include <mutex>

using namespace Qt::StringLiterals;

namespace {

thread_local XsltFileAccess *accessOfThread = nullptr;
xmlExternalEntityLoader usualEntityLoader = nullptr;

QString textOfXml(const xmlChar *text)
{
    return QString::fromUtf8(reinterpret_cast<const char *>(text));
}

// Empty for an address on the network.
QString localPathOf(const QString &address)
{
    const QUrl url(address);
    if (url.isLocalFile())
        return url.toLocalFile();
    if (!url.scheme().isEmpty())
        return {};
    // An existing name is taken literally, even with "%20" in it; otherwise "my%20file.xml"
    // becomes "my file.xml".
    return QFileInfo::exists(address) ? address : QUrl::fromPercentEncoding(address.toUtf8());
}

// An address can stand in a stylesheet as a string in an expression, as a whole attribute, or as the content of an element.
void collectLiterals(const xmlNode *first, QSet<QString> &literals)
{
    static const QRegularExpression quoted(uR"re('([^']*)'|"([^"]*)")re"_s);
    for (const xmlNode *node = first; node; node = node->next) {
        if (node->type == XML_TEXT_NODE || node->type == XML_CDATA_SECTION_NODE) {
            // From "document('a.xml')" both the whole text and "a.xml" are collected. Only one of
            // the expression's two groups matches, so joining them gives the quoted text.
            const QString text = textOfXml(node->content).trimmed();
            literals.insert(text);
            for (const QRegularExpressionMatch &match : quoted.globalMatch(text))
                literals.insert(match.captured(1) + match.captured(2));
        } else if (node->type == XML_ELEMENT_NODE) {
            // libxml keeps the value of an attribute as child nodes, so the same walk serves for
            // it.
            for (const xmlAttr *attribute = node->properties; attribute; attribute = attribute->next)
                collectLiterals(attribute->children, literals);
            collectLiterals(node->children, literals);
        }
    }
}

void collectDocuments(const xsltStylesheet &stylesheet, QList<const xmlDoc *> &documents)
{
    documents << stylesheet.doc;
    for (const xsltDocument *included = stylesheet.docList; included; included = included->next)
        documents << included->doc;
    for (const xsltStylesheet *imported = stylesheet.imports; imported; imported = imported->next)
        collectDocuments(*imported, documents);
}

// A parameter may be set in one part of the stylesheet and used in another, so each literal is resolved against each part.
QSet<QString> filesNamedIn(const xsltStylesheet &stylesheet)
{
    QList<const xmlDoc *> documents;
    collectDocuments(stylesheet, documents);
    QSet<QString> literals{QString()};
    for (const xmlDoc *document : std::as_const(documents))
        collectLiterals(document->children, literals);
    QSet<QString> files;
    for (const xmlDoc *document : std::as_const(documents)) {
        // Example: "codes.xml" in /x/main.xsl, which imports /x/lib/util.xsl, gives /x/codes.xml
        // and /x/lib/codes.xml.
        const QUrl base = QUrl::fromLocalFile(localPathOf(textOfXml(document->URL)));
        for (const QString &literal : std::as_const(literals))
            files.insert(QDir::cleanPath(base.resolved(QUrl(literal)).toLocalFile()));
    }
    return files;
}

} // namespace

XsltFileAccess::XsltFileAccess(const QString &stylesheetPath, const SettingsValues &settings, ZECore::ILogInterface &log)
    : m_stylesheetFolder(QFileInfo(stylesheetPath).dir().canonicalPath()),
      m_closedFolders{platform::specialFolderPath(platform::SpecialFolder::MachineData) + u"/secrets"_s, settings.flows,
                      settings.settings, settings.tickets},
      m_log(log)
{
    static std::once_flag once;
    // A second run would store loadEntity() itself as the usual loader, and it would then call
    // itself without end.
    std::call_once(once, [] {
        usualEntityLoader = xmlGetExternalEntityLoader();
        xmlSetExternalEntityLoader(loadEntity);
        // A job may name a catalog of its own, which would give the library another file than the one that was allowed.
        xmlCatalogSetDefaults(XML_CATA_ALLOW_NONE);
    });
    // The destructor sets this to null, so a thread can have just one object at a time.
    accessOfThread = this;
}

XsltFileAccess::~XsltFileAccess()
{
    accessOfThread = nullptr;
}

XsltFileAccess *XsltFileAccess::current()
{
    return accessOfThread;
}

void XsltFileAccess::restrictToJob()
{
    m_isRestricted = true;
}

void XsltFileAccess::allowAddressesIn(const xsltStylesheet &stylesheet)
{
    // Kept as a pointer, so the stylesheet has to live as long as files are opened. Between
    // restrictToJob() and this call, loadEntity() refuses whatever is not read for a DTD.
    m_stylesheet = &stylesheet;
}

// The file is judged when it is open, since somebody may put another one in its place at any time.
std::unique_ptr<platform::RegularFile> XsltFileAccess::open(const char *address)
{
    const QString text = QString::fromUtf8(address);
    const QString path = localPathOf(text);
    auto file = std::make_unique<platform::RegularFile>(path);
    if (ZECore::FileHandler::openToRead(*file, m_log)) {
        // The path for libraries is a link to the open file, and its target tells where that file
        // really lies, whatever links the address went through.
        const QString place = QFile::symLinkTarget(QString::fromLatin1(file->pathForLibraries()));
        // The slash keeps "/styles-old/a.xml" from passing as a file in "/styles".
        const bool isAllowed = !m_isRestricted || place.startsWith(m_stylesheetFolder + u'/') || isSpeltOut(path);
        if (isAllowed && !isInClosedFolder(place))
            return file;
    }
    noteRefused(path.isEmpty() ? text : path);
    return nullptr;
}

bool XsltFileAccess::isInClosedFolder(const QString &path) const
{
    return std::ranges::any_of(
        m_closedFolders, [&](const QString &folder) { return platform::isWithin(path, QFileInfo(folder).canonicalFilePath()); });
}

void XsltFileAccess::noteRefused(const QString &address)
{
    constexpr int mostNoted = 10;
    if (m_refused.size() < mostNoted && !m_refused.contains(address))
        m_refused << address;
}

bool XsltFileAccess::takeEntityFailure()
{
    return std::exchange(m_hasEntityFailed, false);
}

xmlParserInputPtr XsltFileAccess::loadEntity(const char *address, const char *id, xmlParserCtxtPtr parser)
{
    XsltFileAccess *access = current();
    if (!access)
        return usualEntityLoader(address, id, parser);
    const bool isDtd = !parser || parser->inSubset != 0; // A document can do without its DTD.
    const bool isTextOfJob = access->m_isRestricted && !access->m_stylesheet && !isDtd;
    if (isTextOfJob)
        access->noteRefused(textOfXml(BAD_CAST address));
    const std::unique_ptr<platform::RegularFile> file = isTextOfJob ? nullptr : access->open(address);
    // The library opens the judged file through this path and not by its address, so the file has
    // to stay open until the loader returns.
    const xmlParserInputPtr input = file ? usualEntityLoader(file->pathForLibraries(), nullptr, parser) : nullptr;
    if (input) { // Relative addresses in the file begin at its own.
        // The name belongs to the input, and libxml frees it later, so the new one comes from
        // libxml's allocator too.
        xmlFree(const_cast<char *>(input->filename));
        input->filename = reinterpret_cast<char *>(xmlCanonicPath(BAD_CAST address));
    }
    // An earlier failure stays noted until takeEntityFailure() reads and clears it.
    access->m_hasEntityFailed |= !input && !isDtd;
    return input;
}

bool XsltFileAccess::isSpeltOut(const QString &path)
{
    if (!m_stylesheet)
        return false;
    if (!m_speltOut)
        m_speltOut = filesNamedIn(*m_stylesheet);
    return m_speltOut->contains(QDir::cleanPath(path));
}

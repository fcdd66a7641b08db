/*
 * Works out which extension a file should carry, and keeps the list of known file types.
 * getExtension() weighs the Mac codes, the name and, last, the content; whether a name's ending is
 * known is looked up in the entries of PcExchange::instance() and in Qt's MIME database. That list
 * is the one createPcExchange() read last, or else a built-in one loaded on first need. The mutex
 * guards only the pointer: a list never changes once made, so it is read without the lock.
 */
#include "corekit/files/file_types.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/values/value_document.h"
#include "platform/regular_file.h"

#include <QFileInfo>
#include <QMimeDatabase>
#include <QRegularExpression>

#include <mutex>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

std::mutex mutex;

// Never deleted, because readers hold it without a lock.
const PcExchange *chosen = nullptr;

struct MacType
{
    const char *type;

    // Empty stands for any application.
    const char *creator;

    const char *extension;
};

// The first row that fits counts.
constexpr MacType macTypes[] = {
    {"PDF ", "ART5", ".ai"}, {"TEXT", "ART5", ".ai"}, {"TEXT", "vgrd", ".ps"}, {"PDF ", "", ".pdf"},  {"EPSF", "", ".eps"},
    {"EPSP", "", ".eps"},    {"TIFF", "", ".tif"},    {"JPEG", "", ".jpg"},    {"PNGf", "", ".png"},  {"GIFf", "", ".gif"},
    {"BMPf", "", ".bmp"},    {"PICT", "", ".pct"},    {"8BPS", "", ".psd"},    {"8BPB", "", ".psb"},  {"XDOC", "", ".qxd"},
    {"XPRJ", "", ".qxp"},    {"W8BN", "", ".doc"},    {"XLS8", "", ".xls"},    {"RTF ", "", ".rtf"},  {"ZIP ", "", ".zip"},
    {"IDd2", "", ".indd"},   {"IDd3", "", ".indd"},   {"IDd4", "", ".indd"},   {"IDd5", "", ".indd"}, {"IDd6", "", ".indd"},
};

QString extensionOfMacType(const QString &path)
{
    constexpr int bytesOfCodes = 8; // of the file's type and of its creator
    const QByteArray codes = AppleDouble::read(path, AppleDouble::FinderInfo, bytesOfCodes);
    for (const MacType &row : macTypes) {
        // The type's four bytes come first, then the creator's, so a row without a creator
        // compares the type alone: "TIFF" fits whatever follows it.
        if (codes.startsWith(QByteArray(row.type) + row.creator))
            return QLatin1StringView(row.extension);
    }
    return {};
}

// On a Mac a dot may stand anywhere in a name: "Flyer v1.2" and "Flyer.final" have no extension.
bool isKnownExtension(const QString &suffix)
{
    // The "2" of "Flyer v1.2" ends here, before any lookup.
    if (std::ranges::none_of(suffix, [](QChar c) { return c.isLetter(); }))
        return false;
    // For "tif" this finds "*.tif" only with ";" or ")" behind it, so "*.tiff" is no match. The
    // suffix is escaped because a file name may hold characters that mean something in a pattern.
    const QRegularExpression pattern(u"\\*\\.%1[;)]"_s.arg(QRegularExpression::escape(suffix)),
                                     QRegularExpression::CaseInsensitiveOption);
    return !PcExchange::instance()->getAllEntries().filter(pattern).isEmpty() ||
           !QMimeDatabase().mimeTypesForFileName(u"name."_s + suffix).isEmpty();
}

} // namespace

QString FileExtensionManager::getExtension(const QString &path)
{
    const QFileInfo file(path);
    if (!file.isFile())
        return {};
    // "Flyer.final" with the type "PDF " becomes ".pdf", while a known ending wins over the codes.
    if (const QString coded = extensionOfMacType(path); !coded.isEmpty() && !isKnownExtension(file.suffix()))
        return coded;
    if (!file.suffix().isEmpty())
        return u'.' + file.suffix();
    static const QMimeDatabase database;
    platform::RegularFile content(path);
    const QMimeType type = content.open(QIODevice::ReadOnly) ? database.mimeTypeForData(&content) : QMimeType();
    // The default type is Qt's answer for content it does not recognize.
    return type.isDefault() || type.preferredSuffix().isEmpty() ? QString() : u'.' + type.preferredSuffix();
}

QString FileExtensionManager::adjustNameWithExtension(const QString &source, const QString &target)
{
    const QString extension = getExtension(source).toLower();
    // With source "Scan.PDF", "Order" becomes "Order.pdf" and "Order.PDF" stays. An empty
    // extension changes nothing, since every text ends in it.
    return target.endsWith(extension, Qt::CaseInsensitive) ? target : target + extension;
}

PcExchange::PcExchange(const QStringList &entries) : m_entries(entries) {}

const PcExchange *PcExchange::createPcExchange(const QString &file)
{
    const auto text = FileHandler::readFile(file);
    const XMLValueProcessor document(text ? QString::fromUtf8(*text) : QString());
    // Returning before the lock leaves an earlier list in force.
    if (document.valueType() != u"types")
        return nullptr;
    const std::lock_guard lock(mutex);
    chosen = new PcExchange(document.values());
    return chosen;
}

const PcExchange *PcExchange::instance()
{
    {
        const std::lock_guard lock(mutex);
        if (chosen)
            return chosen;
    }
    // Initialized once, even when several threads arrive together.
    static const PcExchange *builtIn = [] {
        const auto text = FileHandler::readFile(u":/xml/xml_DefaultFileTypes.xml"_s);
        return new PcExchange(XMLValueProcessor(text ? QString::fromUtf8(*text) : QString()).values());
    }();
    return builtIn;
}

} // namespace ZECore

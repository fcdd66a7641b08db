#include "corekit/files/file_types.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/values/value_document.h"

#include <QDataStream>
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

// The Finder information in the file's AppleDouble companion (RFC 1740). It begins with the type code and the creator code.
QByteArray finderInfoOf(const QString &path)
{
    constexpr quint32 appleDoubleMagic = 0x00051607;
    constexpr int versionAndFillerBytes = 20;
    constexpr quint32 finderInfoId = 9;
    constexpr quint32 finderInfoBytes = 32;
    QFile companion(AppleDouble::companionOf(path));
    if (!QFileInfo(companion).isFile() || !companion.open(QIODevice::ReadOnly))
        return {};
    QDataStream header(&companion);
    quint32 magic = 0;
    quint16 entries = 0;
    header >> magic;
    header.skipRawData(versionAndFillerBytes);
    header >> entries;
    for (int entry = 0; magic == appleDoubleMagic && entry < entries && header.status() == QDataStream::Ok; ++entry) {
        quint32 id = 0;
        quint32 offset = 0;
        quint32 length = 0;
        header >> id >> offset >> length;
        if (id == finderInfoId && companion.seek(offset))
            return companion.read(std::min(length, finderInfoBytes));
    }
    return {};
}

QString extensionOfMacType(const QString &path)
{
    const QByteArray codes = finderInfoOf(path);
    for (const MacType &row : macTypes) {
        if (codes.startsWith(QByteArray(row.type) + row.creator))
            return QLatin1StringView(row.extension);
    }
    return {};
}

// On a Mac a dot may stand anywhere in a name: "Flyer v1.2" and "Flyer.final" have no extension.
bool isKnownExtension(const QString &suffix)
{
    if (std::ranges::none_of(suffix, [](QChar c) { return c.isLetter(); }))
        return false;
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
    if (const QString coded = extensionOfMacType(path); !coded.isEmpty() && !isKnownExtension(file.suffix()))
        return coded;
    if (!file.suffix().isEmpty())
        return u'.' + file.suffix();
    static const QMimeDatabase database;
    const QMimeType type = database.mimeTypeForFile(path, QMimeDatabase::MatchContent);
    return type.isDefault() || type.preferredSuffix().isEmpty() ? QString() : u'.' + type.preferredSuffix();
}

QString FileExtensionManager::adjustNameWithExtension(const QString &source, const QString &target)
{
    const QString extension = getExtension(source).toLower();
    return target.endsWith(extension, Qt::CaseInsensitive) ? target : target + extension;
}

PcExchange::PcExchange(const QStringList &entries) : m_entries(entries) {}

const PcExchange *PcExchange::createPcExchange(const QString &file)
{
    const auto text = FileHandler::readFile(file);
    const XMLValueProcessor document(text ? QString::fromUtf8(*text) : QString());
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
    static const PcExchange *builtIn = [] {
        const auto text = FileHandler::readFile(u":/xml/xml_DefaultFileTypes.xml"_s);
        return new PcExchange(XMLValueProcessor(text ? QString::fromUtf8(*text) : QString()).values());
    }();
    return builtIn;
}

} // namespace ZECore

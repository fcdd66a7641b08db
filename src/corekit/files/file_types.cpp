#include "corekit/files/file_types.h"

#include "corekit/files/file_handler.h"
#include "corekit/values/value_document.h"

#include <QFileInfo>
#include <QMimeDatabase>

#include <memory>
#include <mutex>

namespace ZECore {

namespace {

std::mutex mutex;
const PcExchange *chosen = nullptr; // never given back: readers hold it without a lock

} // namespace

// What the name says stays when it fits the content; otherwise the content decides.
QString FileExtensionManager::getExtension(const QString &path)
{
    static const QMimeDatabase database;
    const QMimeType type = database.mimeTypeForFile(path, QMimeDatabase::MatchContent);
    if (type.isDefault())
        return {};
    const QString suffix = QFileInfo(path).suffix();
    if (!suffix.isEmpty() && type.suffixes().contains(suffix, Qt::CaseInsensitive))
        return u'.' + suffix;
    return type.preferredSuffix().isEmpty() ? QString() : u'.' + type.preferredSuffix();
}

QString FileExtensionManager::adjustNameWithExtension(const QString &source, const QString &target)
{
    const QString extension = getExtension(source);
    return extension.isEmpty() || target.endsWith(extension, Qt::CaseInsensitive) ? target : target + extension;
}

PcExchange::PcExchange(const QStringList &entries) : entries_(entries) {}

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
        const auto text = FileHandler::readFile(QStringLiteral(":/xml/xml_DefaultFileTypes.xml"));
        return new PcExchange(XMLValueProcessor(text ? QString::fromUtf8(*text) : QString()).values());
    }();
    return builtIn;
}

} // namespace ZECore

#include "corekit/files/file_types.h"

#include "corekit/files/file_handler.h"
#include "corekit/values/value_document.h"

#include <QFileInfo>
#include <QMimeDatabase>

#include <memory>
#include <mutex>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

std::mutex mutex;
const PcExchange *chosen = nullptr; // never given back: readers hold it without a lock

} // namespace

QString FileExtensionManager::getExtension(const QString &path)
{
    const QFileInfo file(path);
    if (!file.isFile())
        return {};
    if (!file.suffix().isEmpty())
        return u'.' + file.suffix();
    static const QMimeDatabase database;
    const QMimeType type = database.mimeTypeForFile(path, QMimeDatabase::MatchContent);
    return type.isDefault() || type.preferredSuffix().isEmpty() ? QString() : u'.' + type.preferredSuffix();
}

QString FileExtensionManager::adjustNameWithExtension(const QString &source, const QString &target)
{
    return QFileInfo(target).suffix().isEmpty() ? target + getExtension(source).toLower() : target;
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

#include "supportkit/io/file_statistics.h"

#include "corekit/files/file_handler.h"
#include "corekit/metadata/job_measures.h"

#include <QFileInfo>
#include <QMimeDatabase>

using namespace Qt::StringLiterals;

FileStatistics::FileStatistics(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path)
    : FrameworkObject(std::move(environment))
{
    if (!QFileInfo::exists(path))
        return;
    m_values.insert(u"FileType"_s, QMimeDatabase().mimeTypeForFile(path).comment());
    m_values.insert(u"ByteCount"_s, double(ZECore::FileHandler::getByteCount(path)));
    if (const auto measured = ZECore::measureJob(path)) {
        m_values.insert(u"NumberOfPages"_s, double(measured->pages));
        m_values.insert(u"PageWidth"_s, double(measured->width));
        m_values.insert(u"PageHeight"_s, double(measured->height));
    }
}

std::unique_ptr<FrameworkObject> FileStatistics::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                        const QVariantList &arguments)
{
    return arguments.size() == 1 ? std::make_unique<FileStatistics>(environment, arguments[0].toString()) : nullptr;
}

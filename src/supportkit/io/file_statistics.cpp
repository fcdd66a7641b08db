#include "supportkit/io/file_statistics.h"

#include "corekit/files/file_handler.h"
#include "corekit/jobs/job_info_manager.h"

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
    const ZECore::HeavyInfoData measured = ZECore::JobInfoManager::measure(path);
    for (const auto &[tag, value] :
         {std::pair(u"NumberOfPages"_s, measured.pages), std::pair(u"PageWidth"_s, measured.horizontal),
          std::pair(u"PageHeight"_s, measured.vertical)})
        if (value >= 0)
            m_values.insert(tag, double(value));
}

std::unique_ptr<FrameworkObject> FileStatistics::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                        const QVariantList &arguments)
{
    return arguments.size() == 1 ? std::make_unique<FileStatistics>(environment, arguments[0].toString()) : nullptr;
}

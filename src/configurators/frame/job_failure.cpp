#include "configurators/frame/job_failure.h"

#include <QFileInfo>

using namespace ZECore;

namespace configurators {

void failJob(const QString &text, const QString &argument)
{
    throw JobFailure{{.type = LogType::Error, .text = text, .argument = argument}};
}

void failJobAboutFiles(const QString &text, const QString &source, const QString &target)
{
    throw JobFailure{messageAboutFiles(LogType::Error, text, source, target)};
}

void checkStop(const std::stop_token &stop)
{
    if (stop.stop_requested())
        throw JobStopped();
}

LogMessage messageAboutFiles(LogType type, const QString &text, const QString &source, const QString &target)
{
    return {.type = type,
            .text = text,
            .outfolder = QFileInfo(target).path(),
            .file = QFileInfo(source).fileName(),
            .outfile = QFileInfo(target).fileName()};
}

} // namespace configurators

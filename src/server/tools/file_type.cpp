/*
 * Gives a job the suffix of the file type chosen in the element, without converting its content.
 * nameForType works out the name, and executeJobImpl delivers the job's own path under it as the
 * only result.
 */
#include "server/tools/file_type.h"

#include "corekit/element/delivery.h"
#include "corekit/files/file_types.h"
#include "env/xml_key.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace Ostrel {

FileType::FileType() : BuiltInTool("FileType", "File type", TaskCategory::ShortProcess) {}

QStringList FileType::getData(const QString &, ILogInterface &, const QString &)
{
    return PcExchange::instance()->getAllEntries();
}

QString nameForType(const QString &fileName, bool isFolder, const QString &type)
{
    const QString base = fileName.section(u'.', 0, 0);
    if (isFolder)
        return base;
    const qsizetype from = type.indexOf(u'(');
    const qsizetype to = type.lastIndexOf(u')');
    // From "JPEG image (*.jpg;*.jpeg)" only "*.jpg" is used. Without brackets the pattern stays
    // empty and the job keeps its suffix.
    const QString pattern = (from >= 0 && from < to ? type.mid(from + 1, to - from - 1) : QString()).section(u';', 0, 0);
    const qsizetype point = pattern.indexOf(u'.');
    // A pattern such as "*.*" has a star behind the point, so it names no definite suffix.
    const bool hasSuffix = point >= 0 && !pattern.mid(point).contains(u'*');
    const QString own = fileName.mid(base.size());
    // Only the suffix is put in lower case; the base keeps its spelling.
    return base + (hasSuffix ? pattern.mid(point) : own).toLower();
}

JobResult FileType::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Changing file type..."_s);
    const QFileInfo job(run.jobPath());
    const QString type = run.element().getFieldAsString(XMLKey::FILETYPE);
    CustomPartData result;
    result.inputPath = run.jobPath();
    result.element = run.element();
    result.dataPaths << run.jobPath();
    result.dataNames << nameForType(job.fileName(), job.isDir(), type);
    return deliver(run, result);
}

} // namespace Ostrel

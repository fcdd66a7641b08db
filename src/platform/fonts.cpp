#include "platform/fonts.h"

#include "platform/process.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>

#include <atomic>

namespace platform {

namespace {

// A link's name goes on with the process id, its start time and a serial number.
const QString prefix = "nevaro-";

// The font system looks into every folder below this one when a program starts, links included. It knows nothing of NEVARO_ROOT.
QDir fontFolder()
{
    const QDir folder(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/fonts");
    folder.mkpath(".");
    return folder;
}

void removeLinksOfEndedProcesses(const QDir &folder)
{
    for (const QString &link : folder.entryList({prefix + '*'}, QDir::Dirs | QDir::System | QDir::Hidden)) {
        const QStringList parts = link.split('-');
        if (parts.size() == 4 && !SystemProcess::isAlive({parts[1].toLongLong(), parts[2].toULongLong()}))
            QFile::remove(folder.filePath(link));
    }
}

} // namespace

ActiveFonts::ActiveFonts(const QString &folder)
{
    static std::atomic<int> number = 0;
    const QDir fonts = fontFolder();
    removeLinksOfEndedProcesses(fonts);
    const ProcessRef self = SystemProcess::of(QCoreApplication::applicationPid());
    const QString name = QString("%1%2-%3-%4").arg(prefix).arg(self.pid).arg(self.startTime).arg(++number);
    if (QFile::link(QFileInfo(folder).absoluteFilePath(), fonts.filePath(name)))
        m_link = fonts.filePath(name);
}

ActiveFonts::~ActiveFonts()
{
    if (!m_link.isEmpty())
        QFile::remove(m_link);
}

} // namespace platform

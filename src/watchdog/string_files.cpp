#include "watchdog/string_files.h"

#include "foundation/settings/pref_module.h"
#include "foundation/settings/pref_text.h"
#include "foundation/text/messages.h"
#include "platform/file_replacement.h"
#include "platform/paths.h"
#include "watchdog/dump.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>

namespace {

std::string nativePath(const QString &path)
{
    return QFile::encodeName(path).toStdString();
}

QString outputFolder(const QString &prefsPath)
{
    GPrefModule prefs{GPathName(nativePath(prefsPath))};
    if (const std::string chosen = prefs.GetValue("General", "OutputFolder"); !chosen.empty())
        return QString::fromStdString(chosen);
    const QString folder = QFileInfo(prefsPath).path();
    prefs.SetValue("General", "OutputFolder", nativePath(folder));
    prefs.Flush();
    return folder;
}

std::string stringTable()
{
    std::string table = "StringTable enUS WinAnsiEncoding\r\n";
    for (const GMessage &message : GetMessages())
        table += "\tString\t" + std::to_string(message.code) + ",\t" + QuotePrefText(message.text) + "\r\n";
    std::string encoded;
    FromText(table + "EndStringTable\r\n", GEncoding::WinAnsi, encoded);
    return encoded;
}

} // namespace

void exportStringFiles(const QString &runName)
{
    const QString prefsPath = QFileInfo(platform::applicationFilePath()).path() + "/CorvaneStringFiles.prefs";
    if (!QFile::exists(prefsPath))
        return;
    try {
        const QString stamp = QDateTime::currentDateTimeUtc().toString("'UTC_'ddMMyyyy'_'hhmm'_'");
        const QString folder =
            QString("%1/StringFiles/strings from run %2 %3%4")
                .arg(outputFolder(prefsPath), runName, stamp, QString::number(QCoreApplication::applicationPid()));
        QDir().mkpath(folder);
        platform::FileReplacement file(folder + "/NWD__StringFile_enUS_0.lng");
        if (!file.open(QIODevice::WriteOnly) || file.write(QByteArray::fromStdString(stringTable())) < 0 || !file.flush() ||
            !file.commit())
            KRDDump::write(file.fileName() + ": " + file.errorString());
    } catch (const GException &error) {
        LogException(error, prefsPath);
    }
}

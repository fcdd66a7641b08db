/*
 * Sets up make-believe installed applications below a test's root folder and finds the processes
 * started from there. Each installation puts an executable into the record's folder and enters its
 * path in an INI file under the same record. Scripted applications are small shell scripts that
 * hand over to script_app with a model. Processes are recognised by the NEVARO_ROOT in their
 * environment. Separate helpers make and read PDF files with command-line tools.
 */
#include "support/stand_ins.h"

#include "support/files.h"

#include <QCoreApplication>
#include <QDir>
#include <QProcess>
#include <QSettings>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;

static QString standInsFolder()
{
    return QCoreApplication::applicationDirPath() + "/stand_ins";
}

QString StandIns::folderOf(const QString &record) const
{
    return m_root + "/apps/" + record;
}

void StandIns::setValue(const QString &record, const QString &key, const QString &value) const
{
    // The temporary QSettings writes its changes when it is destroyed, so the value is in the file
    // once this statement ends.
    QSettings(m_root + "/machine/installed-programs.ini", QSettings::IniFormat).setValue(record + '/' + key, value);
}

QString StandIns::installProgram(const QString &record, const QString &name, const QByteArray &content) const
{
    const QString path = folderOf(record) + '/' + name;
    writeFile(path, content);
    QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    setValue(record, "Path", path);
    return path;
}

void StandIns::installScripted(const QString &record, const QString &model, const QString &progId) const
{
    // "$0" passes the script's own path as the installed program, and "$@" adds what the caller
    // gave, such as a ProgID. With exec no shell stays behind as an extra process.
    const QString script = u"#!/bin/sh\nexec '%1/script_app' %2 \"$0\" \"$@\"\n"_s.arg(standInsFolder(), model);
    setValue(record, "Bridge", installProgram(record, record, script.toUtf8()));
    setValue(record, "ProgIDs", progId);
}

void StandIns::installAcrobat(int version) const
{
    installScripted("Acrobat", "acrobat.js", "AcroExch.App");
    setValue("Acrobat", "Version", QString::number(version));
    QDir(folderOf("Acrobat")).mkpath("Javascripts");
    QDir(folderOf("Acrobat")).mkpath("plug_ins/callas software/pdfAutoOptimizer");
}

void StandIns::installApplications() const
{
    installProgram("PDFEnhancer", "pdfE", contentOf(standInsFolder() + "/programs/pdfE"));
    installProgram("FlightCheck", "FLIGHTCHECK_Professional", contentOf(standInsFolder() + "/programs/flight_check.py"));
    installAcrobat(9);
    installScripted("Photoshop", "photoshop.js", "Photoshop.Application.11");
    installScripted("Illustrator", "illustrator.js", "Illustrator.Application.CS4");
    for (const QString &record : {u"InDesign"_s, u"InDesignServer"_s}) {
        installScripted(record, "indesign.js", record + ".Application.CS4");
        QDir(folderOf(record)).mkpath("Fonts");
    }
}

void StandIns::installEngine(int generation) const
{
    // Generations 3 and 4 go under the name without a space, 8 and 9 under the one with it.
    const QString record = generation >= 8 ? u"Velmora Server"_s : u"VelmoraServer"_s;
    const QString folder = folderOf(record);
    if (generation == 9) {
        installProgram(record, "VelmoraServerCLI", contentOf(standInsFolder() + "/programs/velmora_server_cli.py"));
        writeFile(folder + "/version.txt", "Corvane Velmora Server CLA 9 update 2 Build 100");
        for (const char *name : {"profiles/Newspaper", "profiles/Sheetfed", "actions/Add bleed", "actions/Black & white"})
            writeFile(folder + '/' + name);
    } else {
        // The same built library is installed under either name.
        const QString library = generation == 3 ? u"/CorvaneVelmoraLibraryAA.so"_s : u"/VelmoraLibraryAB.so"_s;
        writeFile(folder + library, contentOf(standInsFolder() + "/libvelmora_library.so"));
    }
    // Comes last, so "Path" ends up naming this program, which does nothing, even where the
    // command-line program was entered before.
    installProgram(record, record, "#!/bin/sh\n");
}

QList<qint64> StandIns::processIds(const QString &text) const
{
    QList<qint64> ids;
    for (const QString &id : QDir("/proc").entryList({"[1-9]*"}, QDir::Dirs)) {
        // Compares whole entries, so a root "/tmp/a" doesn't match "/tmp/ab". A process that has
        // ended or can't be read gives "missing" and is passed over.
        if (!contentOf("/proc/" + id + "/environ").split('\0').contains("NEVARO_ROOT=" + m_root.toUtf8()))
            continue;
        // Arguments are separated by nulls. As spaces they let a search text span several, such as
        // "sleep 600".
        const QString command = contentOf("/proc/" + id + "/cmdline").replace('\0', ' ');
        if (command.contains(text) && !command.contains("Nevaro_Service") && !command.contains("NevaroScriptRunner") &&
            id.toLongLong() != QCoreApplication::applicationPid())
            ids.append(id.toLongLong());
    }
    return ids;
}

QStringList StandIns::runningProcesses() const
{
    QStringList commands;
    // An empty text is contained in every command, so this takes all processes of this root.
    for (const qint64 id : processIds({}))
        commands.append(contentOf(u"/proc/%1/cmdline"_s.arg(id)).replace('\0', ' '));
    return commands;
}

static QByteArray outputOf(const QString &program, const QStringList &arguments, int *exitCode = nullptr)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    // Waits without a limit, where the default would give up after 30 seconds.
    process.waitForFinished(-1);
    if (exitCode)
        *exitCode = process.exitCode();
    return process.readAll();
}

// Makes one page per word. The words go into PostScript strings, so they must not hold backslashes
// or unpaired parentheses. The result is "missing" if no file was made.
QByteArray pdfWithWords(const QStringList &words, bool embedsFont)
{
    const QTemporaryDir folder;
    QString program = u"<< /NeverEmbed [%1] >> setdistillerparams /Courier 20 selectfont "_s.arg(embedsFont ? "" : "/Courier");
    for (const QString &word : words)
        program += u"72 72 moveto (%1) show showpage "_s.arg(word);
    outputOf("gs", {"-q", "-sDEVICE=pdfwrite", "-o", folder.filePath("a.pdf"), "-c", program});
    return contentOf(folder.filePath("a.pdf"));
}

QString wordsInPdf(const QString &path)
{
    int exitCode = 0;
    const QByteArray complaints = outputOf("qpdf", {"--check", path}, &exitCode);
    // simplified() turns line and page breaks into single spaces, so pages "one" and "two" give
    // "one two". If the check fails, its output comes back instead and shows up in the test's
    // comparison.
    return exitCode == 0 ? outputOf("pdftotext", {path, "-"}).simplified() : complaints;
}

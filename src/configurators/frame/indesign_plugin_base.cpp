#include "configurators/frame/indesign_plugin_base.h"

#include "configurators/frame/job_files.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QDir>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

// The subfolder of the application's fonts that holds those of the present job.
static constexpr QLatin1StringView lentFonts("/Helmfern");

static ScriptedApplication describeInDesign(const QString &name, const QString &suppressDialogs)
{
    QStringList progIds;
    for (const QString &version : {u"CS2"_s, u"CS3"_s, u"CS4"_s, u"CS2_J"_s, u"CS3_J"_s, u"CS4_J"_s})
        progIds.append(name + ".Application."_L1 + version);
    return {.name = name,
            .library = "ze"_L1 + name,
            .processName = name + ".exe"_L1,
            .progIds = progIds,
            .extensions = u"indd,inx,"_s,
            .starting = u"Initializing Adobe InDesign..."_s,
            .readError = u"Error reading script file %1"_s,
            .suppressDialogs = suppressDialogs,
            .openedDocument = u"documentBesides($othersOpen)"_s,
            .listedProperty = XMLKey::PRINTPRESET,
            .listScript = u"printPresetLister.js"_s,
            .isLayoutProgram = true};
}

InDesignPluginBase::InDesignPluginBase(const QString &name, const QString &suppressDialogs)
    : IAdobeConfigurator(describeInDesign(name, suppressDialogs))
{
}

// The number is InDesign's code for JavaScript, the four characters "JSLg".
QString InDesignPluginBase::getRunScriptTemplate() const
{
    return u"Function Execute(scriptFile)\nDim objApp\nSet objApp = CreateObject(\"%1\")\n"
           "Execute = objApp.DoScript(scriptFile, 1246973031) \nEnd Function\n"_s;
}

// The names that begin with "._" belong to resource forks.
static bool isDocumentName(const QString &name)
{
    return name.endsWith(".indd"_L1, Qt::CaseInsensitive) && !name.startsWith("._"_L1);
}

// The package's document, or else a link to one. Empty when there is neither.
static QString findDocumentInFolder(const QString &folder)
{
    QStringList names = namesIn(folder, Names::OfFilesAndFolders);
    names.sort(Qt::CaseInsensitive);
    QFileInfoList files;
    for (const QString &name : std::as_const(names))
        files << QFileInfo(folder + u'/' + name);
    files.removeIf([](const QFileInfo &file) { return !file.isFile() || !file.isReadable(); });
    for (const QFileInfo &file : files) {
        if (isDocumentName(file.fileName()))
            return file.filePath();
    }
    for (const QFileInfo &file : files) {
        if (file.isSymLink() && isDocumentName(QFileInfo(file.symLinkTarget()).fileName()))
            return file.filePath();
    }
    return {};
}

// Breadth first. Hidden entries are left out, and links to folders are not followed.
static std::vector<FolderEntry> collectFontFiles(const QString &package)
{
    static const QStringList suffixes = u"ttf,otf,fon,pfb,pfm,afm,pfa,bdf,dfont"_s.split(u',');
    std::vector<FolderEntry> fonts;
    QList<std::filesystem::path> folders{diskPath(package)};
    while (!folders.isEmpty()) {
        const auto entries = listFolder(folders.takeFirst());
        if (!entries)
            failJob(u"Can't read folder '%1'"_s, package);
        for (const FolderEntry &entry : *entries) {
            if (entry.name.startsWith(u'.'))
                continue;
            if (entry.isFolder())
                folders.append(entry.path);
            else if (suffixes.contains(QFileInfo(entry.name).suffix(), Qt::CaseInsensitive))
                fonts.push_back(entry);
        }
    }
    return fonts;
}

static void removeCopiedFonts(const QString &fontsFolder)
{
    for (const QFileInfo &font : QDir(fontsFolder + lentFonts).entryInfoList(QDir::Files | QDir::Hidden | QDir::System))
        FileHandler::remove(font.filePath());
}

// Empty when the application has none.
QString InDesignPluginBase::applicationFontsFolder() const
{
    const QFileInfo program(getApplicationPath());
    const QString folder = program.absolutePath() + "/Fonts"_L1;
    return program.exists() && QFileInfo(folder).isDir() ? folder : QString();
}

// Gives the application the package's fonts until the run closes.
void InDesignPluginBase::lendFonts(JobRun &run, const QString &package) const
{
    const QString fontsFolder = applicationFontsFolder();
    if (fontsFolder.isEmpty())
        failJob(u"InDesign's fonts folder was not found"_s);
    run.keep(Lease([fontsFolder] { removeCopiedFonts(fontsFolder); }));
    const QDir folder(fontsFolder + lentFonts);
    for (const FolderEntry &font : collectFontFiles(package)) {
        if (!folder.mkpath(u"."_s))
            failJob(u"Failed to create folder '%1'"_s, folder.path());
        const QString target = folder.filePath(font.name);
        if (QFileInfo::exists(target) && !FileHandler::remove(target))
            continue;
        std::error_code error;
        if (!std::filesystem::copy_file(font.path, diskPath(target), error))
            failJobAboutFiles(u"Can't copy file '%1' to file '%4' in folder '%3'"_s, font.name, target);
    }
}

void InDesignPluginBase::completeScript(JobRun &run, const JobScript &script, JobScriptParts &parts) const
{
    const FlowObject element = run.element();
    const QString source = followLink(run.jobPath());
    const bool isLink = QFileInfo(run.jobPath()).isSymLink();
    const bool isPackage = QFileInfo(source).isDir();
    const bool opensAutomatically = element.getFieldAsString(XMLKey::OPEN) == XMLValues::AUTOMATIC;

    // A server that was killed may have left the fonts of another job.
    if (const QString fontsFolder = applicationFontsFolder(); !fontsFolder.isEmpty())
        removeCopiedFonts(fontsFolder);
    if (isPackage && element.getFieldAsBool(XMLKey::USEFONTSINPACKAGE))
        lendFonts(run, source);

    if (isPackage && opensAutomatically)
        parts.inputPath = findDocumentInFolder(source);
    else if (isLink)
        parts.inputPath = source;
    if (parts.inputPath.isEmpty())
        failJob(u"Can't find a source file in the folder '%1'"_s, run.jobPath());
    if (!isLink)
        parts.namingPath = parts.inputPath;
    // An interchange file is not replaced by a document of another format.
    const bool keepsFormat =
        element.getFieldAsString(XMLKey::SAVEAS) == XMLValues::INDESIGN && (isPackage || isDocumentName(source));
    if ((isPackage || isLink) && opensAutomatically && keepsFormat)
        parts.nativeDocumentPath = parts.inputPath;

    parts.open.script.prepend("app.updateFonts();\nvar $othersOpen = idsOfDocuments();\n"_L1);
    if (isPackage && element.getFieldAsBool(XMLKey::RELINKGRAPHICS))
        parts.open.script += u'\n' + script.shippedScript(u"Open_RelinkGraphics.js"_s);
    if (element.getFieldAsBool(XMLKey::FAILWITHUNAVAILABLEFONTS))
        parts.open.script += u'\n' + script.shippedScript(u"Open_CheckFonts.js"_s);
    if (element.getFieldAsBool(XMLKey::FAILWITHUNAVAILABLEIMAGES))
        parts.open.script += u'\n' + script.shippedScript(u"Open_CheckImages.js"_s);
}

} // namespace configurators

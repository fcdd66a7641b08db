/*
 * Describes Illustrator to the shared Adobe configurator: its program IDs, the extensions it
 * accepts, its messages and the JavaScript lines it needs. Two overrides adapt the run, one for
 * the script that starts Illustrator and one for jobs that are links. The class holds no data of
 * its own.
 */
#include "configurators/frame/adobe_configurator.h"
#include "configurators/frame/job_files.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFileInfo>

using namespace configurators;
using namespace Qt::StringLiterals;
using namespace ZECore;

// Opens a drawing in Illustrator, may run a script on it, and saves it in the chosen format.
class IllustratorPlugin : public QObject, public IAdobeConfigurator
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    IllustratorPlugin();

private:
    QString getRunScriptTemplate() const override;
    void completeScript(JobRun &run, const JobScript &script, JobScriptParts &parts) const override;
};

// The extensions are one list with commas and without dots. The compiler joins its two literals,
// so the comma that ends the first must stay, or "jpx" and "jp2" would merge.
IllustratorPlugin::IllustratorPlugin()
    : IAdobeConfigurator(
          {.name = XMLValues::ILLUSTRATOR,
           .library = u"zeIllustrator"_s,
           .processName = u"Illustrator.exe"_s,
           .progIds = {u"Illustrator.Application.3"_s, u"Illustrator.Application.4"_s, u"Illustrator.Application.CS4"_s},
           .extensions = u"ai,ait,pdf,dwg,dxf,bmp,rle,dib,cgm,cdr,eps,epsf,ps,emf,fh4,fh5,fh7,fh8,fh9,gif,jpg,jpe,jpeg,jpf,jpx,"
                         "jp2,j2k,j2c,jpc,pic,pct,rtf,doc,pcx,pcd,psd,pdd,pxr,png,svg,svgz,tga,vda,icb,vst,txt,tif,tiff,wmf"_s,
           .starting = u"Initializing Adobe Illustrator..."_s,
           .readError = u"Error reading script file %1"_s,
           .suppressDialogs = u"app.userInteractionLevel = UserInteractionLevel.DONTDISPLAYALERTS;"_s,
           .openedDocument = u"app.activeDocument"_s,
           .isLayoutProgram = true})
{
}

// The newer versions first open and close an empty document.
QString IllustratorPlugin::getRunScriptTemplate() const
{
    if (!isNewerThanOldest())
        return IAdobeConfigurator::getRunScriptTemplate();
    // This is VBScript: Execute hands the JavaScript to Illustrator and returns its answer. The %1
    // is left open for the program ID that CreateObject needs.
    return u"Function Execute(scriptText)\nDim objApp\nSet objApp = CreateObject(\"%1\")\n"
           "Set doc = objApp.Documents.Add\ndoc.Close()\nExecute = objApp.DoJavaScript(scriptText)\nEnd Function"_s;
}

// A job that is a link stands for its target, which is saved back when the format stays.
void IllustratorPlugin::completeScript(JobRun &run, const JobScript &, JobScriptParts &parts) const
{
    const FlowObject element = run.element();
    // On Windows this is also true for shortcuts, the .lnk files.
    const bool isLink = QFileInfo(run.jobPath()).isSymLink();
    if (isLink)
        parts.inputPath = followLink(run.jobPath());
    const bool opensAutomatically = element.getFieldAsString(XMLKey::OPEN) == XMLValues::AUTOMATIC;
    // Since inputPath has been replaced by now, the target's ending counts and not the link's. A
    // link to "poster.AI" keeps its format when Illustrator is the chosen output.
    const bool keepsFormat = parts.inputPath.endsWith(".ai"_L1, Qt::CaseInsensitive) &&
                             element.getFieldAsString(XMLKey::SAVEAS) == XMLValues::ILLUSTRATOR;
    // A job that is no link, another way of opening or another format leaves nativeDocumentPath as
    // it came.
    if (isLink && opensAutomatically && keepsFormat)
        parts.nativeDocumentPath = parts.inputPath;
}

#include "illustrator_plugin.moc"

/*
 * Fits the shared scripting frame to one image editor. The constructor gives the base class the
 * fixed facts, such as file types and script fragments. Two overrides then change the script of a
 * job: commandStep() replaces the command when a stored action is to run, and completeScript()
 * adds to the opening step. Both are const and keep no state between jobs.
 */
#include "configurators/frame/adobe_configurator.h"
#include "corekit/text/encode.h"
#include "corekit/variables/evaluators.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFileInfo>

using namespace configurators;
using namespace Qt::StringLiterals;
using namespace ZECore;

// Opens an image in Photoshop, may run an action or a script on it, and saves it in the chosen format.
class PhotoshopPlugin : public QObject, public IAdobeConfigurator
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    PhotoshopPlugin();

private:
    ScriptStep commandStep(const JobRun &run, const JobScript &script) const override;
    void completeScript(JobRun &run, const JobScript &script, JobScriptParts &parts) const override;
};

PhotoshopPlugin::PhotoshopPlugin()
    : IAdobeConfigurator(
          {.name = XMLValues::PHOTOSHOP,
           .library = u"zePhotoshop"_s,
           .processName = u"Photoshop.exe"_s,
           .progIds = {u"Photoshop.Application.9"_s, u"Photoshop.Application.10"_s, u"Photoshop.Application.11"_s},
           .extensions = u"psd,pdd,bmp,rle,dib,tif,crw,nef,raf,orf,mrw,dcr,mos,pef,srf,dng,x3f,cr2,erf,cin,sdpx,dpx,fido,gif,eps,"
                         "flm,jpg,jpeg,jpe,psb,exr,ai3,ai4,ai5,ai6,ai7,ai8,ps,ai,epsf,epsp,pcx,pdf,pdp,pcd,pct,pict,pxr,png,pbm,"
                         "pgm,ppm,pnm,pfm,pam,hdr,rgbe,xyze,sct,tga,vda,icb,vst,tiff,wbm,wbmp,raw"_s,
           .starting = u"Initializing Adobe Photoshop..."_s,
           .readError = u"Error reading script file '%1'"_s,
           .suppressDialogs = u"app.displayDialogs = DialogModes.NO;"_s,
           .openedDocument = u"app.activeDocument"_s,
           .listedProperty = u"ActionForCommand"_s,
           .listScript = u"actionLister.js"_s})
{
}

// An action is stored as the name of its set, a backslash, and its own name.
ScriptStep PhotoshopPlugin::commandStep(const JobRun &run, const JobScript &script) const
{
    using Helmfern::Encode;
    // Only a stored action needs its name split and a script of its own. The base class handles
    // all other commands.
    if (run.element().getFieldAsString(XMLKey::COMMAND) != XMLValues::PHOTOSHOPACTION)
        return IAdobeConfigurator::commandStep(run, script);
    const QString action = run.element().getFieldAsString(u"ActionForCommand"_s);
    // The name is converted to the local encoding and back. If it changes, some character has no
    // local form, as with Japanese text on a Western code page, and the application would be asked
    // for a wrong name.
    if (!isNewerThanOldest() && Encode::decodeLocal(Encode::encodeLocal(action)) != action)
        failJob(u"Adobe Photoshop does not support non-local encoding for action names. Action: %1"_s, action);
    // The first backslash divides: "Set\Crop\Fast" gives the set "Set" and the action "Crop\Fast".
    // Without a backslash, indexOf() returns -1, mid() starts at 0, and both names are the whole
    // text.
    const QString setName = action.section(u'\\', 0, 0);
    const QString actionName = action.mid(action.indexOf(u'\\') + 1);
    // The order is the reverse of the stored one: the action goes first, then its set.
    return {.arguments = JobScript::assign(u"$arg1"_s, actionName) + JobScript::assign(u"$arg2"_s, setName),
            .script = script.shippedScript(u"Command_Action.js"_s)};
}

// True for a PDF, PostScript or EPS file whose metadata states a resolution: it holds pixels, and is not rasterized.
static bool statesOwnResolution(const JobRun &run)
{
    static const QStringList suffixes{u"pdf"_s, u"ps"_s, u"eps"_s};
    const QFileInfo job(run.jobPath());
    IScriptExpressionEvaluator *evaluator = IScriptExpressionEvaluator::instance();
    // The simple tests come before the evaluation, which needs an evaluator and a real file.
    // Without them the answer is false, and the opening step stays as it was.
    if (!evaluator || !job.isFile() || !suffixes.contains(job.suffix().toLower()))
        return false;
    const QString expression = u"job.getEmbeddedDataset( false ).getNumber( \"tiff:XResolution\" );"_s;
    // A missing or non-numeric value converts to 0 and so counts as no resolution.
    return evaluator->evaluate(expression, &run.flow(), run.elementId(), &run.ticket(), {}, &run.log()).toDouble() > 0;
}

void PhotoshopPlugin::completeScript(JobRun &run, const JobScript &, JobScriptParts &parts) const
{
    // The metadata is evaluated only for the automatic setting. The line is appended, so it
    // prevails over an earlier assignment to the same variable.
    if (run.element().getFieldAsString(XMLKey::OPEN) == XMLValues::AUTOMATIC && statesOwnResolution(run))
        parts.open.arguments += "$open_resolution = -1;\n"_L1;
}

#include "photoshop_plugin.moc"

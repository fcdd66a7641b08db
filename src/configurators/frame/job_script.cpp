/*
 * Turns the settings of a flow element into JavaScript source for one job. step() reads the choice
 * made for a property and pairs argument lines with a script text, taken either from the user's
 * own file or from the scripts folder. Text values pass through assign(), literal() and escape()
 * and arrive as quoted strings, while assignment() writes booleans and plain numbers bare. Script
 * files go through readScript(), which fails the job when it gets no content.
 */
#include "configurators/frame/job_script.h"

#include "configurators/frame/configurator.h"
#include "corekit/element/preset_names.h"
#include "corekit/files/file_handler.h"
#include "corekit/text/encode.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/paths.h"

#include <QFileInfo>
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

JobScript::JobScript(JobRun &run, QString scriptsFolder, QString readError)
    : m_run(run), m_folder(std::move(scriptsFolder)), m_readError(std::move(readError))
{
}

ScriptStep JobScript::step(const QString &property) const
{
    constexpr int argumentCount = 5;
    const FlowObject element = m_run.element();
    const QString choice = element.getFieldAsString(property);
    ScriptStep step;
    if (choice == XMLValues::USESCRIPT) {
        // The user's own script finds its values in $arg1 to $arg5. For the property "Open" they
        // come from Arg1ForOpen to Arg5ForOpen.
        for (int number = 1; number <= argumentCount; ++number)
            step.arguments += assign(u"$arg%1"_s.arg(number), propertyFor(m_run, u"Arg%1For"_s.arg(number) + property));
        step.script = readScript(propertyFor(m_run, "ScriptFileFor"_L1 + property), m_readError);
        return step;
    }
    // A dependent field either names the script file or sets a variable. If several name a file,
    // the last one wins.
    QString scriptName;
    for (const FlowObjectField &field : element.getFieldsDepended(property, choice)) {
        if (const QString name = field.getProperty(XMLKey::SCRIPTFILENAME); !name.isEmpty())
            scriptName = name;
        else
            step.arguments += assignment(field);
    }
    // Without a name the path ends in a slash and is no file, so the job fails.
    step.script = shippedScript(scriptName);
    return step;
}

QString JobScript::assignment(const FlowObjectField &field) const
{
    // The name is written unquoted, so a field without a plain identifier adds no line.
    static const QRegularExpression variableName(uR"(\A[$\w]+\z)"_s);
    // A leading zero could make JavaScript read 010 as octal 8. So 10 and -0.5 stay numbers, while
    // 010 and 1e3 become quoted strings.
    static const QRegularExpression number(uR"(\A-?(0|[1-9]\d*)(\.\d+)?\z)"_s);
    const QString variable = field.getProperty(XMLKey::NAMEINSCRIPT);
    if (!variableName.match(variable).hasMatch())
        return {};
    const QString type = field.getProperty(XMLKey::TYPE);
    const bool isPreset = field.getName() == XMLKey::ADOBEPDFPRESET;
    // Without a preset, an application saves with settings of its own.
    const QString value = isPreset ? requiredProperty(m_run, field.getName(), u"PDF settings not specified in properties"_s)
                                   : propertyFor(m_run, field.getName());
    // Anything but YES counts as false, an empty value too.
    if (type == XMLValues::BOOLEV)
        return u"%1 = %2;\n"_s.arg(variable, value == XMLValues::YES ? u"true"_s : u"false"_s);
    if (type == XMLValues::NUMBER && number.match(value).hasMatch())
        return u"%1 = %2;\n"_s.arg(variable, value);
    if (isPreset)
        return assign(variable, presetNameIn(m_run.element().getFieldAsString(XMLKey::ADOBEAPPLANG), value)) +
               assign(u"$english_preset"_s, value);
    return assign(variable, value);
}

QString JobScript::shippedScript(const QString &name) const
{
    // Only the last part of the name counts: "../other/a.js" reads a.js in the scripts folder.
    return readScript(m_folder + u'/' + QFileInfo(name).fileName(), m_readError);
}

QString JobScript::prologue(const QString &infile, const QString &outputFolder, const QString &baseName, const QString &suffix)
{
    // Quoting infile once more would put its quotes into the path itself.
    return "$infile = "_L1 + infile + ";\n"_L1 + assign(u"$outfolder"_s, outputFolder) + assign(u"$filename"_s, baseName) +
           assign(u"$extension"_s, suffix) +
           "$error = null;\n$outfile = null;\nvar $doc = null;\nvar $jobfolder = \"\";\nvar $outfiles = new Array();\n"_L1;
}

QString JobScript::escape(const QString &text)
{
    QString safe;
    for (const QChar character : text) {
        if (character == u'\\' || character == u'"')
            safe += u'\\' + QString(character);
        else if (character < u' ' || character > u'~')
            safe += u"\\u%1"_s.arg(character.unicode(), 4, 16, QChar(u'0'));
        else
            safe += character;
    }
    return safe;
}

QString JobScript::literal(const QString &text)
{
    return u'"' + escape(text) + u'"';
}

QString JobScript::assign(const QString &variable, const QString &text)
{
    return variable + " = "_L1 + literal(text) + ";\n"_L1;
}

QString readScript(const QString &path, const QString &message)
{
    // A folder or a missing path ends like a failed read.
    const std::optional<QByteArray> bytes =
        QFileInfo(path).isFile() ? FileHandler::readFile(path, &Logging::instance()) : std::nullopt;
    if (!bytes)
        failJob(message, path);
    return Helmfern::Encode::decode(*bytes);
}

QString scriptsFolderOf(const QString &library)
{
    return QFileInfo(platform::applicationFilePath()).path() + "/plugins/"_L1 + library + "/scripts"_L1;
}

} // namespace configurators

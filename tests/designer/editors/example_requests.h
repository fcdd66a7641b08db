/*
 * Supplies tests with one request for each of the listed editor ids. exampleRequests walks the ids
 * and asks exampleValue for a stored value that fits the editor, while GuiLib gives the title and
 * the help text. A test that needs a single editor can also call exampleValue directly and open
 * the dialog with the result.
 */
#pragma once

#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "designer/editors/sample_datasets.h"
#include "designer/properties/editor_table.h"

// The first match wins, so the order counts: "metadatafieldsedit" also ends with "datafieldsedit"
// and would get the wrong kind of entries if the first two branches changed places.
// "scriptermetadatafieldsedit" does not start with "metadatafields" and takes the second branch.
inline QString exampleValue(const QString &editor)
{
    using namespace Qt::StringLiterals;
    using ZECore::VariableOperation, ZECore::XMLValueProcessor;
    if (editor.startsWith("metadatafields"_L1))
        return XMLValueProcessor::generateXMLValue(
            editor, QList<ZECore::MetadataField>{
                        {{{u"Label"_s, u"Order number"_s}, {u"DataType"_s, u"string"_s}, {u"DefineVariables"_s, u"Yes"_s}},
                         u"[Job.NameProper]"_s},
                        {{{u"Label"_s, u"Client"_s}, {u"DataType"_s, u"enum:Ads\nBooks"_s}}, u"Ads"_s}});
    if (editor.endsWith("datafieldsedit"_L1))
        return XMLValueProcessor::generateXMLValue(editor,
                                                   QList<ZECore::UniversalData>{{u"Order"_s, u"XML"_s, u"/data/order.xml"_s}});
    if (editor.endsWith("einfoedit"_L1))
        return XMLValueProcessor::generateXMLValue(
            editor, QList<ZECore::EmailInfo>{{{u"anna@example.com"_s}, u"Your job has arrived."_s, false, u"<all>"_s}});
    if (editor == "accountsdef"_L1)
        return XMLValueProcessor::generateXMLValue(editor, QStringList(u"jobs;secret"_s));
    // Three terms take two combinations, one for each gap between neighbours.
    if (editor == "conditionwithvar"_L1)
        return ZECore::VariableManager::getXMLfromCondition(
            {.terms = {{{u"Job.Name"_s, {}}, VariableOperation::Matches, u"^cover"_s},
                       {{u"Job.Size"_s, {}}, VariableOperation::Equal, {}},
                       {{u"Job.IsFile"_s, {}}, VariableOperation::True, {}}},
             .combinations = {ZECore::Combination::Or, ZECore::Combination::And},
             .precedence = ZECore::Combination::Or});
    if (editor == "sltextwithvar"_L1)
        return uR"([Job.Name] by [Metadata.TextIndexed:Path="dc:creator",Separator=", "])"_s;
    // Ids without an example, such as "types" and "choosedir", get a null string.
    return editor == "mltextwithvar"_L1 ? u"Dear [Job.Client],\n\n[Job.Name] has arrived."_s : QString();
}

// One for each kind of editor dialog.
inline QList<GuiLib::EditorRequest> exampleRequests()
{
    using namespace Qt::StringLiterals;
    QList<GuiLib::EditorRequest> requests;
    for (const char *id :
         {"description", "folderpatterns", "scriptexp", "types", "askplugin2", "filetype", "einfoedit", "mapeinfoedit",
          "accountsdef", "metadatafieldsedit", "metadatafieldsread", "userdatafieldsedit", "globaldatafieldsedit",
          "scriptermetadatafieldsedit", "sltextwithvar", "mltextwithvar", "conditionwithvar", "choosedir"}) {
        const QString editor = QLatin1String(id);
        // Each request has an owner of its own, so nothing that a dialog does to it shows up in
        // the request of another editor.
        requests.append({.editorId = editor,
                         .value = exampleValue(editor),
                         .title = GuiLib::editorTitle(editor, u"string"_s),
                         .help = GuiLib::editorHelp(editor, u"string"_s, u"Folder"_s, u"Any"_s),
                         .propertyType = u"string"_s,
                         .owner = std::make_shared<SampleOwner>()});
    }
    return requests;
}

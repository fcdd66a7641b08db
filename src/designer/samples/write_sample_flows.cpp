// Writes the flows that the wizard offers under "Import sample flows". All their folders are auto-managed, so they run as they
// are. The build calls it with the folder for the packages.
#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "designer/wizard/flow_builder.h"
#include "designer/wizard/flow_package.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QCoreApplication>
#include <QDir>

using namespace Qt::StringLiterals;
using Pictora::FlowBuilder;
using ZECore::FlowObject, ZECore::XMLKey, ZECore::XMLValues;

namespace {

constexpr int margin = 100;
constexpr int columnStep = 175;
constexpr int rowStep = 50;

QPoint place(int column, int row)
{
    return {margin + column * columnStep, margin + row * rowStep};
}

FlowObject addFolder(FlowBuilder &builder, const QString &name, QPoint position)
{
    return builder.add(ZECore::ElementType::Folder, position,
                       {{XMLKey::NAME, name}, {XMLKey::DUPLICATELOGIC, XMLValues::ADDVERSIONNUM}});
}

void addBranch(FlowBuilder &builder, const FlowObject &from, const QString &name, int row, const QString &editor,
               const QString &mask)
{
    const FlowObject connection = builder.connect(from, addFolder(builder, name, place(1, row)), {{XMLKey::INCLUDEMASK, mask}});
    connection.getField(XMLKey::INCLUDEMASK).setProperty(XMLKey::SUBTYPE, editor);
}

void sortByName(FlowBuilder &builder)
{
    const auto patterns = [](const QString &list) {
        return ZECore::XMLValueProcessor::generateXMLValue(XMLValues::EDITOR_PATTERNS, list.split(u' '));
    };
    const FlowObject input = addFolder(builder, u"Drop files here"_s, place(0, 2));
    addBranch(builder, input, u"PDF files"_s, 0, XMLValues::EDITOR_FILEPATTERNS, patterns(u"*.pdf"_s));
    addBranch(builder, input, u"Images"_s, 2, XMLValues::EDITOR_FILEPATTERNS, patterns(u"*.jpg *.jpeg *.png *.tif *.tiff"_s));
    addBranch(builder, input, u"All other files"_s, 4, XMLValues::EDITOR_ALLOTHERFILES, XMLValues::ALLOTHERFILES);
}

void sortBySize(FlowBuilder &builder)
{
    const ZECore::ConditionTerm isLarge{.variable = {u"Job.Size"_s, {}},
                                        .operation = ZECore::VariableOperation::Greater,
                                        .value = u"10000000"_s,
                                        .valueType = ZECore::VariableType::Integer};
    const FlowObject input = addFolder(builder, u"Drop files here"_s, place(0, 1));
    addBranch(builder, input, u"Larger than 10 MB"_s, 0, XMLValues::EDITOR_CONDITIONWITHVAR,
              ZECore::VariableManager::getXMLfromCondition({.terms = {isLarge}}));
    addBranch(builder, input, u"All other files"_s, 2, XMLValues::EDITOR_ALLOTHERFILES, XMLValues::ALLOTHERFILES);
}

void archiveACopy(FlowBuilder &builder)
{
    const FlowObject input = addFolder(builder, u"Drop files here"_s, place(0, 1));
    const FlowObject compress = builder.add(ZECore::ElementType::Compress, place(1, 2));
    builder.connect(input, addFolder(builder, u"Production"_s, place(2, 0)));
    builder.connect(input, compress);
    builder.connect(compress, addFolder(builder, u"Archive"_s, place(2, 2)));
}

const struct
{
    const char *name;
    const char *description;
    void (*draw)(FlowBuilder &builder);
} samples[] = {
    {"Sort by file name", "Sorts files into folders for PDF files, images and all others, by patterns on the connections.",
     sortByName},
    {"Sort by size", "Sets large files apart with a condition on the variable Job.Size.", sortBySize},
    {"Archive a copy", "Passes each job on to production, and keeps a copy of it as a ZIP archive.", archiveACopy},
};

} // namespace

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    const QDir folder(application.arguments().value(1));
    for (const auto &sample : samples) {
        const QString name = QString::fromUtf8(sample.name);
        FlowBuilder builder(name);
        builder.flow()->getHeader().createField(XMLKey::DESCRIPTION).setValue(QString::fromUtf8(sample.description));
        sample.draw(builder);
        const QString package = folder.absoluteFilePath(name + u".sflow"_s);
        QFile::remove(package);
        if (!folder.mkpath(u"."_s) || !Pictora::writePackage(*builder.flow(), package)) {
            qCritical("%s cannot be written", qUtf8Printable(package));
            return EXIT_FAILURE;
        }
    }
    return EXIT_SUCCESS;
}

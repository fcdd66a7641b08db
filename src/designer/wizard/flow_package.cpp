/*
 * Writes a flow and the property sets it names into one archive, and opens the flow from such an
 * archive. Both ways go through a temporary folder that vanishes on return: writing fills it with
 * the files, the flow and the manifest and then compresses it, reading unpacks into it and opens
 * flow.xml. The naming functions derive a file name from the flow's name and number it if the
 * caller has already used it.
 */
#include "designer/wizard/flow_package.h"

#include "corekit/files/archive.h"
#include "corekit/flow/manifest.h"
#include "corekit/text/name_text.h"
#include "platform/regular_file.h"

#include <QDir>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

// The server removes a property set that no flow names any more, so the package brings it along, whatever field names it. An
// import takes only the files of opaque fields, and empties the others.
void addPropertySets(const ZECore::Flow &flow, const QDir &package, ZECore::Manifest &manifest)
{
    QList<ZECore::FlowObject> objects = flow.getFlowObjects();
    // The header has fields too, and they may name property sets.
    objects.append(flow.getHeader());
    QStringList added;
    for (const ZECore::FlowObject &object : objects)
        for (ZECore::FlowObjectField field : object.getFields()) {
            const QString file = field.getValue();
            if (!file.contains("/PropertySets/"_L1) || !QFileInfo(file).isFile())
                continue;
            // Comes before the check for duplicates, so that each field naming the file is marked,
            // though the file is packed once.
            field.setOpaque();
            if (added.contains(file))
                continue;
            added << file;
            // A numbered folder for each file keeps equal names apart: two files called set.xml
            // become "Property Sets/1/set.xml" and "Property Sets/2/set.xml". A file that cannot
            // be copied uses up its number, is reported, and does not stop the package.
            const QString place = u"Property Sets/"_s + QString::number(added.size());
            const QString inside = place + u'/' + QFileInfo(file).fileName();
            if (package.mkpath(place) && platform::RegularFile(file).copy(package.filePath(inside)))
                manifest.addPropertySet({.path = file, .value = file}, inside);
            else
                qWarning("A property set cannot be packed: %ls", qUtf16Printable(file));
        }
}

} // namespace

std::shared_ptr<ZECore::Flow> flowInPackage(const QString &path)
{
    const QTemporaryDir unpacked;
    if (!unpacked.isValid() || !ZipHelper::extractFiles(path, unpacked.path()))
        return nullptr;
    return ZECore::Flow::open(unpacked.filePath(u"flow.xml"_s));
}

QString packageNameOf(const QString &flowName)
{
    constexpr int longestName = 200; // in bytes; while a package is written its name is longer
    // Trimmed last, since shortening can leave a blank at an end.
    return ZECore::shortenName(ZECore::sanitizeNameKeepTail(flowName), longestName).trimmed();
}

QString packageFileOf(const QString &flowName)
{
    return packageNameOf(flowName) + u".sflow"_s;
}

QString unusedPackagePath(const QString &folder, const QString &flowName, const QStringList &used)
{
    QString path = QDir(folder).filePath(packageFileOf(flowName));
    // Cuts off only the last suffix, so dots in the flow's name stay.
    const QString stem = path.section(u'.', 0, -2);
    // With "Mail.sflow" in use the next tries are "Mail 1.sflow" and "Mail 2.sflow". Only the
    // given list counts, not what is on the disk. Both arguments go in with one call, so a "%2"
    // within the stem is not taken for a place to fill.
    for (int number = 1; used.contains(path, Qt::CaseInsensitive); ++number)
        path = u"%1 %2.sflow"_s.arg(stem, QString::number(number));
    return path;
}

bool writePackage(const ZECore::Flow &flow, const QString &path)
{
    const QTemporaryDir folder;
    if (!folder.isValid())
        return false;
    ZECore::Manifest manifest = ZECore::Manifest::ofThisRelease();
    // Packing marks fields as opaque, which must not show in the caller's flow.
    const auto copy = flow.clone();
    addPropertySets(*copy, QDir(folder.path()), manifest);
    // Compressing comes last, when the folder is complete; if either file cannot be saved, no
    // archive is begun.
    return copy->save(folder.filePath(u"flow.xml"_s)) && manifest.save(folder.filePath(u"manifest.xml"_s)) &&
           ZipHelper::compressFolderContents(folder.path(), path);
}

} // namespace Pictora

#include "designer/wizard/flow_package.h"

#include "corekit/files/archive.h"

#include <QTemporaryDir>

using namespace Qt::StringLiterals;

namespace Pictora {

std::shared_ptr<ZECore::Flow> flowInPackage(const QString &path)
{
    const QTemporaryDir unpacked;
    if (!unpacked.isValid() || !ZipHelper::extractFiles(path, unpacked.path()))
        return nullptr;
    return ZECore::Flow::open(unpacked.filePath(u"flow.xml"_s));
}

bool writePackage(const ZECore::Flow &flow, const QString &path)
{
    const QTemporaryDir folder;
    return folder.isValid() && flow.save(folder.filePath(u"flow.xml"_s)) &&
           ZipHelper::compressFolderContents(folder.path(), path);
}

} // namespace Pictora

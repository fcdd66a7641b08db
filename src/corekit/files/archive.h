#pragma once

#include <QString>

namespace ZECore {

// An entry with "..", an absolute name, a link or a device refuses the archive; a failure leaves nothing behind
struct ArchiveLimits { qint64 bytes = 100ll << 30; int entries = 1'000'000; };
struct ZipHelper {
    static bool compressItem(const QString &item, const QString &archive, const QString &password = {}, int level = -1, const QString &innerName = {});
    static bool compressFolderContents(const QString &folder, const QString &archive, const QString &password = {}, int level = -1);
    static bool extractFiles(const QString &archive, const QString &folder, const QString &password = {}, ArchiveLimits = {});
};
struct RarHelper { static bool extractFiles(const QString &archive, const QString &folder, const QString &password = {}, ArchiveLimits = {}); };
struct AppleDouble {  // "._name" companions
    static bool isDotUnderScore(const QString &fileName);
    static QString getDotUnderScore(const QString &path);  // the companion, empty when there is none
    static bool assemble__MACOSXFolder(const QString &job, const QString &folder), dismantle__MACOSXFolder(const QString &folder);
};

} // namespace ZECore

using ZECore::ZipHelper;

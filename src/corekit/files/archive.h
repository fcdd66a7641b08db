#pragma once

#include <QString>

#include <stop_token>

namespace ZECore {

struct ArchiveLimits
{
    qint64 bytes = 100ll << 30;
    int entries = 1'000'000;

    // The parts of an entry's name. A tree with more than 200 levels could not be copied on its way.
    int depth = 100;

    // Unpacking fails soon after a stop is requested.
    std::stop_token stop = {};
};

struct PackOptions
{
    // Without one, everybody can unpack the archive.
    QString password = {};

    bool compresses = true;

    // The item's name in the archive, when it isn't that on disk.
    QString innerName = {};

    // Packing fails soon after a stop is requested.
    std::stop_token stop = {};
};

// What has become of packing or unpacking: true when all of it is done.
struct ArchiveResult
{
    explicit operator bool() const { return isDone; }

    bool isDone = false;

    // The disk had no room for it. The partial result is gone by now, so the disk no longer looks full.
    bool lacksSpace = false;

    // Why unpacking was refused, for the log: a text and its argument. Empty when the archive itself is damaged.
    QString refusal;
    QString refusedEntry;
};

// An entry with "..", an absolute name, a link or a device refuses the archive. A failure leaves nothing behind.
struct ZipHelper
{
    [[nodiscard]] static ArchiveResult compressItem(const QString &item, const QString &archive, const PackOptions & = {});
    [[nodiscard]] static ArchiveResult compressFolderContents(const QString &folder, const QString &archive);
    [[nodiscard]] static ArchiveResult extractFiles(const QString &archive, const QString &folder, const QString &password = {},
                                                    ArchiveLimits = {});

    // True when the content needs a password.
    static bool isProtected(const QString &archive);
};

struct RarHelper
{
    [[nodiscard]] static ArchiveResult extractFiles(const QString &archive, const QString &folder, const QString &password = {},
                                                    ArchiveLimits = {});

    // True when the content needs a password.
    static bool isProtected(const QString &archive);
};

} // namespace ZECore

using ZECore::ZipHelper;

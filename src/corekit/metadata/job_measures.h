#pragma once

#include <QByteArray>
#include <QString>

#include <optional>
#include <stop_token>

class QIODevice;

namespace ZECore {

// What a PDF file or a picture tells about its pages.
struct JobMeasures
{
    qint64 pages = 0;

    // The size of the first page in points.
    qint64 width = 0;
    qint64 height = 0;

    // The first page as PNG. Empty unless it was asked for.
    QByteArray thumbnail;
};

// Reads the file, which may take seconds. `thumbnailSize` is the longer edge of the thumbnail in pixels; 0 makes none.
// Empty for a folder, and for a file that is neither a readable PDF nor a picture.
std::optional<JobMeasures> measureJob(const QString &path, int thumbnailSize = 0, std::stop_token = {});

// Tells a PDF by its first bytes, where other bytes may stand before its header.
bool beginsAsPdf(QIODevice &file);

} // namespace ZECore

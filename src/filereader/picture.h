#pragma once

#include <QString>

// Prints what a picture measures, as one line with its pages, width and height in points, and then its thumbnail as PNG.
// `thumbnailSize` is the longer edge of that in pixels; 0 makes none. False when this is no picture that we can read.
[[nodiscard]] bool printPicture(const QString &path, int thumbnailSize);

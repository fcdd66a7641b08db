#pragma once

#include "filereader/gmime_types.h"

#include <QByteArrayView>

#include <functional>

// At least as many bytes as the decoded content has.
qsizetype sizeOfContent(GMimePart *part);

// Hands over the decoded content of a part, piece by piece. False when it can't be read, or when `take` answers false.
[[nodiscard]] bool readContent(GMimePart *part, const std::function<bool(QByteArrayView piece)> &take);

// True when the content lacks its end, as far as its encoding tells.
bool breaksOff(GMimePart *part);

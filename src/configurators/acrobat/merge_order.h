#pragma once

#include <QStringList>

namespace configurators {

// The PDF files among these names, in the order in which they are merged. Numbers count as numbers, so page2 comes before
// page10: the largest number of each name decides when some name has exactly one, else the smallest. When some name has no
// number at all, the order is that of the names in small letters.
QStringList orderMergeInput(const QStringList &fileNames);

} // namespace configurators

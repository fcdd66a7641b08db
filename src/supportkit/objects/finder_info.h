#pragma once

#include <QString>

// What a Macintosh notes about a file in the companion "._name" beside it.
struct FinderInfo
{
    // Both codes have four characters, and are empty for a file without a companion.
    QString type;
    QString creator;

    static FinderInfo of(const QString &path);
};

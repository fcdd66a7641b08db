#pragma once

#include <QString>

// What a Macintosh notes about a file in the companion "._name" beside it.
struct FinderInfo
{
    QString type, creator; // four characters each; empty without a companion

    static FinderInfo of(const QString &path);
};

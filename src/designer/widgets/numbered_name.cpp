/*
 * Tries numbers upwards from 1; with "Flow1" and "Flow3" taken, "Flow" gives "Flow2".
 */
#include "designer/widgets/numbered_name.h"

#include <QStringList>

QString GuiLib::numberedName(const QString &stem, const QStringList &taken)
{
    int number = 1;
    while (taken.contains(stem + QString::number(number)))
        ++number;
    return stem + QString::number(number);
}

#pragma once

#include <QStringList>

#include <functional>

// Turns the properties of the preflight element into the parameter lines of its helper programs.
namespace configurators {

// Gives the value of one of the element's properties for the job.
using PropertyReader = std::function<QString(const QString &tag)>;

// The lines that every helper gets for every job, from "Language" to the last action list.
QStringList settingsLines(const PropertyReader &property, const QStringList &actionLists);

// "ReportType" and "Units", which the oldest helper does not get.
QStringList reportLines(const PropertyReader &property);

// The value itself, but empty for "None", which the editor "none" stores.
QString withoutNone(const QString &value);

// The entries in a value of the property "ActionList": a list in XML, the path of a file, or names separated by ";".
QStringList actionListsIn(const QString &value);

} // namespace configurators

#pragma once

#include <QByteArray>
#include <QStringList>

// The reports that the element writes itself, because the helpers can't.
namespace configurators {

// What a helper has listed for a job. Each text is "<action id>:<occurrences>:<message>"; others are left out of a summary.
struct Findings
{
    QStringList errors;
    QStringList warnings;
    QStringList fixes;
};

// One line for each finding, in UTF-8: 12,error,3,"The message"
QByteArray textSummary(const Findings &findings);

// One element "EFW_Item" for each finding.
QByteArray xmlSummary(const Findings &findings);

} // namespace configurators

#pragma once

#include "corekit/element/delivery.h"
#include "corekit/xml/xml_node.h"

#include <QStringList>

namespace configurators {

// What FlightCheck has found. Its result file holds section titles ("Fonts") and findings, one a line:
// "X Missing font  Error", "! Low resolution  Warning".
class ResultFile
{
public:
    // Fails the job when the file can't be opened.
    explicit ResultFile(const QString &path);

    // The level of the worst finding.
    ZECore::ResultLevel level() const;

    // Adds an element for each section to the summary: its warnings with the last one first, then its errors.
    void addSections(ZECore::XmlNode &summary) const;

private:
    QStringList m_lines;
};

} // namespace configurators

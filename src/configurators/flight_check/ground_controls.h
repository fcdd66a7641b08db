#pragma once

#include <QStringList>

namespace configurators {

// The value of the property "GroundControlsFile" that stands for the sets installed in FlightCheck.
constexpr QLatin1StringView installedGroundControls("Default");

// The names of the rule sets in the ground controls file that an element has chosen. The element comes as XML, as the designer
// sends it. Throws JobFailure with the reason when they can't be told.
QStringList groundControlsSetsOf(const QString &elementXml);

} // namespace configurators

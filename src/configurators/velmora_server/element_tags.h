#pragma once

#include <QString>

// The properties of the preflight element that ZECore::XMLKey has no names for. With the suffix "Other", those of the colour
// management are the settings for objects that are no images.
namespace configurators::ElementTag {

inline constexpr QLatin1StringView additionalXmlReport{"AdditionalXMLReport"};
inline constexpr QLatin1StringView allowRollback{"AllowRollback"};
inline constexpr QLatin1StringView cmmEngine{"CMMEngine"};
inline constexpr QLatin1StringView colorManagementOther{"ColorManagementOther"};
inline constexpr QLatin1StringView emailAddress{"EmailAddress"};
inline constexpr QLatin1StringView extraFontFolder{"ExtraFontFolder"};
inline constexpr QLatin1StringView hyperlinksIncludePrefix{"HyperlinksIncludePrefix"};
inline constexpr QLatin1StringView measurementUnits{"MeasurementUnits"};
inline constexpr QLatin1StringView optimization{"Optimization"};
inline constexpr QLatin1StringView outputIntentOverridesSource{"OutIntOverridesSource"};
inline constexpr QLatin1StringView outputIntentOverridesTarget{"OutIntOverridesTarget"};
inline constexpr QLatin1StringView renderingIntent{"RenderingIntent"};
inline constexpr QLatin1StringView setPersonalInfo{"SetPersonalInfo"};
inline constexpr QLatin1StringView targetNotAsSource{"TargetNotAsSource"};

} // namespace configurators::ElementTag

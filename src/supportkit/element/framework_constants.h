#pragma once

#include <QLatin1StringView>

// The functions of a script; also the names that FlowElementInterface::hasEntryPoint is asked for.
namespace FrameworkConstants {

inline constexpr QLatin1StringView JOBARRIVED{"jobArrived"};
inline constexpr QLatin1StringView TIMERFIRED{"timerFired"};
inline constexpr QLatin1StringView INITIALIZEPROCESSING{"initializeProcessing"};
inline constexpr QLatin1StringView FINALIZEPROCESSING{"finalizeProcessing"};
inline constexpr QLatin1StringView ISPROPERTYVALID{"isPropertyValid"};
inline constexpr QLatin1StringView ISCONNECTIONPROPERTYVALID{"isConnectionPropertyValid"};
inline constexpr QLatin1StringView GETLIBRARYFORPROPERTY{"getLibraryForProperty"};
inline constexpr QLatin1StringView GETLIBRARYFORCONNECTIONPROPERTY{"getLibraryForConnectionProperty"};
inline constexpr QLatin1StringView FINDAPPLICATIONPATH{"findApplicationPath"};
inline constexpr QLatin1StringView ABORT{"abort"};
inline constexpr QLatin1StringView CLEANUPAFTERABORT{"cleanupAfterAbort"};

// The variable whose value a persistent script keeps between calls.
inline constexpr QLatin1StringView PERSISTENT{"persistent"};

} // namespace FrameworkConstants

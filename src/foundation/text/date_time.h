#pragma once

#include <chrono>
#include <compare>
#include <optional>
#include <string>
#include <string_view>

// A moment in UTC and the zone in which it was given. Comparing compares the moments.
class GDateTime
{
public:
    // Takes the present moment in the zone of this computer.
    GDateTime();

    explicit GDateTime(std::chrono::sys_seconds utc, std::chrono::minutes zone = {}) : utc_(utc), zone_(zone) {}
    static std::optional<GDateTime> FromPDFString(std::string_view text);

    std::chrono::sys_seconds GetUTC() const { return utc_; }
    std::chrono::minutes GetZone() const { return zone_; }

    // Returns a text such as D:20240115103000+01'00' or D:20240115103000Z.
    std::string ToPDFString() const;

    enum class Shown { LocalTime, UTC };

    // Date: %1 day, %2 name of the month, %3 year. Time: %1 seconds, %2 minutes, %3 hours.
    std::string FormatDate(std::string_view pattern = "%2 %1, %3", Shown shown = Shown::LocalTime) const;
    std::string FormatTime(std::string_view pattern = "%3:%2:%1", Shown shown = Shown::LocalTime) const;

    std::strong_ordering operator<=>(const GDateTime &other) const { return utc_ <=> other.utc_; }
    bool operator==(const GDateTime &other) const { return utc_ == other.utc_; }

private:
    std::chrono::sys_seconds utc_;
    std::chrono::minutes zone_{};
};

/*
 * Reads and writes the date strings of PDF files and formats moments for people. A moment is held
 * as UTC seconds beside the offset it was given in: reading subtracts that offset from the written
 * clock time, and ToPDFString adds it again. FormatDate and FormatTime leave the offset aside and
 * use the zone of this computer or UTC, breaking the moment into calendar fields that Substitute
 * puts into the pattern.
 */
#include "foundation/text/date_time.h"

#include "foundation/text/messages.h"

#include <array>
#include <charconv>
#include <cstdio>
#include <ctime>

using namespace std::chrono;

static std::tm toLocal(sys_seconds moment)
{
    const std::time_t seconds = moment.time_since_epoch().count();
    std::tm local{};
    localtime_r(&seconds, &local);
    return local;
}

static std::tm toUTC(sys_seconds moment)
{
    const std::time_t seconds = moment.time_since_epoch().count();
    std::tm utc{};
    gmtime_r(&seconds, &utc);
    return utc;
}

GDateTime::GDateTime() : utc_(floor<seconds>(system_clock::now()))
{
    // The offset is the one in force at this very moment, daylight saving included, cut to whole
    // minutes.
    zone_ = minutes(toLocal(utc_).tm_gmtoff / 60);
}

// Reads a number of up to `width` digits. Without one it returns false, and the value stays as it is.
static bool takeNumber(std::string_view &text, std::size_t width, int &value)
{
    // The fields of a PDF date stand without separators, so the cut keeps from_chars from running
    // into the next one.
    const auto digits = text.substr(0, width);
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (error != std::errc())
        return false;
    text.remove_prefix(end - digits.data());
    return true;
}

// Reads a zone such as "+01'00'", "-0530" or "Z". An empty text stands for UTC.
static minutes readZone(std::string_view text)
{
    if (text.empty() || text[0] == 'Z')
        return {};
    const int sign = text[0] == '-' ? -1 : 1;
    text.remove_prefix(1);
    int hour = 0;
    int minute = 0;
    takeNumber(text, 2, hour);
    if (text.starts_with('\''))
        text.remove_prefix(1);
    takeNumber(text, 2, minute);
    // The sign holds for both parts: "-0530" gives -330 minutes. A part that is missing counts as
    // 0.
    return sign * (hours(hour) + minutes(minute));
}

std::optional<GDateTime> GDateTime::FromPDFString(std::string_view text)
{
    if (text.starts_with("D:"))
        text.remove_prefix(2);
    // Without a zone the search gives npos; the size then stands in for it and leaves the zone
    // text empty.
    const auto zoneAt = std::min(text.find_first_of("+-Z"), text.size());
    std::string_view digits = text.substr(0, zoneAt);
    if (digits.size() < 4)
        return std::nullopt;

    // Some programs wrote 2001 as "19101": then the digits are odd in number.
    const bool fiveDigits = digits.starts_with("191") && digits.size() % 2 == 1;
    int yearNumber = 2000;
    int monthNumber = 1;
    int dayNumber = 1;
    int hour = 0;
    int minute = 0;
    int second = 0;
    if (!takeNumber(digits, fiveDigits ? 5 : 4, yearNumber))
        return std::nullopt;
    // A date may stop after any field, and the others keep their defaults: "D:2024" is midnight of
    // 1 January.
    for (int *field : {&monthNumber, &dayNumber, &hour, &minute, &second})
        if (!takeNumber(digits, 2, *field))
            break;
    // 19101 - 17100 gives 2001. The calendar check covers year and month only, as the day is added
    // as a count below: "20230231" becomes 3 March 2023.
    const auto date = year(fiveDigits ? yearNumber - 17100 : yearNumber) / monthNumber / 1;
    if (!date.ok() || dayNumber < 1 || dayNumber > 31 || hour > 23 || minute > 59 || second > 59)
        return std::nullopt;

    const minutes zone = readZone(text.substr(zoneAt));
    return GDateTime(sys_days(date) + days(dayNumber - 1) + hours(hour) + minutes(minute) + seconds(second) - zone, zone);
}

std::string GDateTime::ToPDFString() const
{
    const auto local = utc_ + zone_;
    const auto day = floor<days>(local);
    const year_month_day date(day);
    const hh_mm_ss time(local - day);
    std::array<char, 64> text;
    int length =
        std::snprintf(text.data(), text.size(), "D:%04d%02u%02u%02d%02d%02d", int(date.year()), unsigned(date.month()),
                      unsigned(date.day()), int(time.hours().count()), int(time.minutes().count()), int(time.seconds().count()));
    std::string result(text.data(), length);
    if (zone_ == minutes(0))
        return result + 'Z';
    // The sign is written separately, so the absolute value is divided: -90 minutes gives
    // "-01'30'".
    const int offset = static_cast<int>(abs(zone_).count());
    length = std::snprintf(text.data(), text.size(), "%c%02d'%02d'", zone_ < minutes(0) ? '-' : '+', offset / 60, offset % 60);
    return result.append(text.data(), length);
}

std::string GDateTime::FormatDate(std::string_view pattern, Shown shown) const
{
    static constexpr int january = 2401;
    const std::tm date = shown == Shown::UTC ? toUTC(utc_) : toLocal(utc_);
    // The order is that of %1, %2 and %3. tm_mon counts from 0, so December takes message 2412.
    const std::array<std::string, 3> parts = {std::to_string(date.tm_mday), std::string(GetMessage(january + date.tm_mon)),
                                              std::to_string(date.tm_year + 1900)};
    return Substitute(pattern, parts);
}

static std::string twoDigits(int number)
{
    // Works for 0 to 99 only, which covers the clock fields of a tm: 7 gives "07".
    return {static_cast<char>('0' + number / 10), static_cast<char>('0' + number % 10)};
}

std::string GDateTime::FormatTime(std::string_view pattern, Shown shown) const
{
    const std::tm time = shown == Shown::UTC ? toUTC(utc_) : toLocal(utc_);
    const std::array<std::string, 3> parts = {twoDigits(time.tm_sec), twoDigits(time.tm_min), twoDigits(time.tm_hour)};
    return Substitute(pattern, parts);
}

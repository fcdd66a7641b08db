/*
 * Turns loosely written texts into numbers, truth values and dates, and numbers into fractions.
 * Numbers and dates that can't be read come back as nothing or as invalid, so the caller picks the
 * default. readDate() settles what a final Z means and leaves the rest to readForeignDate(), which
 * tries the local forms first and then those with a time zone.
 */
#include "supportkit/base/typed_text.h"

#include "platform/local_time.h"

#include <QLocale>
#include <QRegularExpression>

#include <cmath>
#include <iterator>

using namespace Qt::StringLiterals;

std::optional<double> readNumber(const QVariant &value)
{
    if (value.typeId() != QMetaType::QString) {
        bool isNumber = false;
        const double number = value.toDouble(&isNumber);
        return isNumber ? std::optional(number) : std::nullopt;
    }
    // "3/8" is split into 3 and 8 and gives 0.375. "1/2/3" fails because "2/3" is no divisor, and
    // "1/0" because the result isn't finite.
    const QString text = value.toString().trimmed();
    bool isNumber = false;
    bool isDivisor = true;
    const double number = text.section(u'/', 0, 0).toDouble(&isNumber);
    const double divisor = text.contains(u'/') ? text.section(u'/', 1).toDouble(&isDivisor) : 1;
    // An XPath that finds no number gives "NaN", which Qt takes for one.
    return isNumber && isDivisor && std::isfinite(number / divisor) ? std::optional(number / divisor) : std::nullopt;
}

bool hasAllDigits(double number)
{
    // This is 2 to the power of 53. The next whole number has no double of its own and would be
    // rounded to this one.
    constexpr double firstInexactNumber = 9007199254740992;
    return std::abs(number) < firstInexactNumber;
}

bool readTruth(const QVariant &value)
{
    const QString text = value.toString().trimmed().toLower();
    return text == "true"_L1 || text == "yes"_L1 || text == "1"_L1;
}

// The simplest fraction that is the number, as far as a double can tell.
QString fractionText(double number)
{
    constexpr double largestDivisor = 1e9;
    constexpr int mostSteps = 40;
    // The steps of a continued fraction: above / below is the best fraction so far.
    double above = 1;
    double below = 0;
    double formerAbove = 0;
    double formerBelow = 1;
    double rest = std::abs(number);
    // 0.375 goes through 0/1, 1/2 and 1/3 to 3/8. The first step gives a divisor of 1, so below is
    // no longer 0 when it is used to divide.
    for (int step = 0; step < mostSteps; ++step) {
        const double whole = std::floor(rest);
        const double nextAbove = whole * above + formerAbove;
        const double nextBelow = whole * below + formerBelow;
        if (nextBelow > largestDivisor)
            break;
        formerAbove = std::exchange(above, nextAbove);
        formerBelow = std::exchange(below, nextBelow);
        // Stops when nothing worth mentioning is left, as the next line would divide by almost
        // zero, or when the fraction already gives the same double.
        if (rest - whole < 1e-10 || above / below == std::abs(number))
            break;
        rest = 1 / (rest - whole);
    }
    const QString sign = number < 0 ? u"-"_s : QString();
    return sign + QString::number(above, 'f', 0) + (below == 1 ? QString() : u'/' + QString::number(below, 'f', 0));
}

// Dates

namespace {

struct DateForm
{
    const char *form;
    enum Unit { Milliseconds, Second, Minute, Day, Month, Year } unit;
};

constexpr DateForm dateForms[] = {{"yyyy-MM-ddThh:mm:ss.zzz", DateForm::Milliseconds},
                                  {"yyyy-MM-ddThh:mm:ss", DateForm::Second},
                                  {"yyyy-MM-ddThh:mm", DateForm::Minute},
                                  {"yyyy-MM-dd", DateForm::Day},
                                  {"yyyy-MM", DateForm::Month},
                                  {"yyyy", DateForm::Year}};

// Months and years follow the calendar: "2024-02" ends on 1 March, after 29 days.
QDateTime endOf(const QDateTime &time, DateForm::Unit unit)
{
    switch (unit) {
    case DateForm::Milliseconds:
        return time.addMSecs(1);
    case DateForm::Second:
        return time.addSecs(1);
    case DateForm::Minute:
        return time.addSecs(60);
    case DateForm::Day:
        return time.addDays(1);
    case DateForm::Month:
        return time.addMonths(1);
    case DateForm::Year:
        return time.addYears(1);
    }
    return time;
}

} // namespace

TypedDate readDate(const QVariant &value)
{
    if (value.typeId() == QMetaType::QDateTime)
        return {value.toDateTime(), value.toDateTime().addMSecs(1)};
    QString text = value.toString().trimmed();
    // The default date format of variables ends in a literal Z, although it shows local time. In any other form Z means UTC.
    if (QLocale::c().toDateTime(text, u"yyyy-MM-ddThh:mm:ss.zzz'Z'"_s).date().isValid())
        text.chop(1);
    return readForeignDate(text);
}

TypedDate readForeignDate(const QString &written)
{
    static const QRegularExpression dayWithZone(u"^(\\d{4}-\\d\\d-\\d\\d)(?:Z|[+-]\\d\\d:\\d\\d)$"_s);
    static const QRegularExpression commentOfMail(u"\\s*\\([^()]*\\)$"_s);
    QString text = written.trimmed();
    // A day with a zone, such as "2024-05-02Z", loses the zone and counts as that whole day in
    // local time. Converting it could move it to the day before or after.
    if (const auto day = dayWithZone.match(text); day.hasMatch())
        text = day.captured(1);
    // Lets "2024-05-02 10:30" match the forms with a T, since index 10 is the place right after
    // the day.
    if (text.size() > 10 && text[10] == u' ')
        text[10] = u'T';
    for (const DateForm &form : dateForms) {
        const QDateTime read = QLocale::c().toDateTime(text, QLatin1StringView(form.form));
        const QDateTime time = platform::localTime(read.date(), read.time());
        if (time.isValid())
            return {time, endOf(time, form.unit)};
    }
    QDateTime withZone = QDateTime::fromString(text, Qt::ISODateWithMs);
    // The mail form starts again from the text as written. In "Thu, 2 May 2024" index 10 is a
    // space too, which has become a T in the working copy.
    if (!withZone.isValid())
        withZone =
            QDateTime::fromString(written.trimmed().remove(commentOfMail).replace(u" GMT"_s, u" +0000"_s), Qt::RFC2822Date);
    withZone = withZone.toLocalTime();
    // A time with a zone counts as one second long, even when it was written with milliseconds.
    return withZone.isValid() ? TypedDate{withZone, withZone.addSecs(1)} : TypedDate();
}

QVariant dateOrNull(const QVariant &value)
{
    const QDateTime time = readDate(value).time;
    return time.isValid() ? QVariant(time) : QVariant::fromValue(nullptr);
}

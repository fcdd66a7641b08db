#include "preflight/protocol/job_settings.h"

#include "platform/paths.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace preflight {

QString listKeyOf(MutatorKind kind)
{
    return kind == MutatorKind::Profile ? u"Profile="_s : u"Action="_s;
}

Reference Reference::parse(const QString &value)
{
    const QString rest = value.section(u':', 1);
    if (value.startsWith("Path:"_L1))
        return {Path, rest};
    if (value.startsWith("Name:"_L1))
        return {Name, rest};
    return {};
}

QList<Reference> actionListsOf(Parameters &parameters)
{
    // A wrong count must not fill the memory with empty parameters.
    constexpr int mostActionLists = 10000;
    QList<Reference> lists;
    const int count = std::min(parameters.number(u"ActionCount"_s), mostActionLists);
    for (int number = 1; number <= count; ++number) {
        const Reference list = Reference::parse(parameters.text(u"Action%1"_s.arg(number)));
        if (list.kind != Reference::None)
            lists.append(list);
    }
    return lists;
}

QString languageCodeOf(const Parameters &parameters)
{
    static const QMap<QString, QString> codes{
        {"German", "deDE"}, {"French", "frFR"}, {"Spanish", "esES"}, {"Italian", "itIT"}, {"Japanese", "jaJA"}};
    return parameters.choice(u"Language"_s, codes, u"enUS"_s);
}

int unitCodeOf(const Parameters &parameters)
{
    constexpr int points = 1;
    static const QMap<QString, int> codes{{"Picas", 2}, {"Inches", 3}, {"Centimeters", 4}, {"Millimeters", 5}};
    return parameters.choice(u"Units"_s, codes, points);
}

int historyCodeOf(const Parameters &parameters)
{
    constexpr int keepHistory = 4000010;
    constexpr int removeHistory = 4000011;
    return parameters.flag(u"RemoveHistory"_s) ? removeHistory : keepHistory;
}

std::chrono::milliseconds waitingTimeOf(const Parameters &parameters)
{
    using namespace std::chrono_literals;
    constexpr int defaultMinutes = 20;
    constexpr std::chrono::milliseconds longest(std::numeric_limits<int>::max());
    const int given = parameters.number(u"Timeout"_s);
    const std::chrono::minutes timeout(given < 1 ? defaultMinutes : given);
    const std::chrono::seconds tenth = std::chrono::seconds(timeout) / 10;
    // Rounded up to a minute, the tenth would leave no time at all.
    if (timeout == 1min)
        return timeout - tenth;
    return std::min<std::chrono::milliseconds>(timeout - std::chrono::ceil<std::chrono::minutes>(tenth), longest);
}

bool wantsXmlReport(const Parameters &parameters)
{
    return parameters.all().value(u"ReportType"_s) == "XML"_L1;
}

QString reportStyleOf(const Parameters &parameters)
{
    static const QMap<QString, QString> styles{{"MinimumPDF", "Minimal"},
                                               {"ContinuousPDF", "Grayscale"},
                                               {"AnnotatedPDF", "Annotated"},
                                               {"LowResAnnotatedPDF", "AnnotatedLowRes"}};
    return parameters.choice(u"ReportType"_s, styles, u"Default"_s);
}

QString reportTemplatesFolder(int generation)
{
    return QFileInfo(platform::applicationFilePath()).path() + u"/Resources/Velmora%1/ReportTemplates"_s.arg(generation);
}

} // namespace preflight

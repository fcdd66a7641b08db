/*
 * Reduces a list of file names to the PDF files and puts them into merge order. The numbers in
 * each name are gathered once and kept by name, so the sorts needn't search the text again. A
 * plain sort settles ties, and one stable sort then applies the key that the counts of numbers
 * call for.
 */
#include "configurators/acrobat/merge_order.h"

#include "corekit/files/job_name.h"

#include <QFileInfo>
#include <QHash>
#include <QRegularExpression>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace configurators {

// In ascending order. A number that is too large counts as 0.
static QList<quint64> numbersInFileName(const QString &name)
{
    static const QRegularExpression digits(uR"(\p{Nd}+)"_s);
    // The prefix and the extension are cut off first, so digits in them can't change the order.
    const QString baseName = QFileInfo(ZECore::JobName::fileNameWithoutPrefix(name)).completeBaseName();
    QList<quint64> numbers;
    for (const QRegularExpressionMatch &match : digits.globalMatch(baseName))
        numbers.append(match.captured().toULongLong());
    std::ranges::sort(numbers);
    return numbers;
}

QStringList orderMergeInput(const QStringList &fileNames)
{
    QStringList names;
    QHash<QString, QList<quint64>> numbers;
    for (const QString &name : fileNames) {
        // macOS writes companion files that start with "._" beside the real ones. They can end in
        // .pdf without being PDF files.
        if (name.endsWith(".pdf"_L1, Qt::CaseInsensitive) && !name.startsWith("._"_L1)) {
            names.append(name);
            numbers.insert(name, numbersInFileName(name));
        }
    }
    const auto someNameHas = [&](qsizetype count) {
        return std::ranges::any_of(names, [&](const QString &name) { return numbers[name].size() == count; });
    };
    // The sorts below are stable, so names with equal keys stay in this order.
    names.sort();
    // Testing for names without numbers first also keeps last() and first() from meeting an empty
    // list. With a1b9 and a2, one name has a single number, so 9 stands against 2 and a2 comes
    // first. With a1b9 and a2b3, 1 stands against 2 and a1b9 comes first.
    if (someNameHas(0))
        std::ranges::stable_sort(names, {}, [](const QString &name) { return name.toLower(); });
    else if (someNameHas(1))
        std::ranges::stable_sort(names, {}, [&](const QString &name) { return numbers[name].last(); });
    else
        std::ranges::stable_sort(names, {}, [&](const QString &name) { return numbers[name].first(); });
    return names;
}

} // namespace configurators

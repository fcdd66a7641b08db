/*
 * Each overload of canTransmitFile() settles one question. For a job on a connection, the file and
 * folder masks must all agree, and a connection for the remaining jobs then also asks its
 * siblings. For a path below an element's folder, the element gives a starting value, and five
 * numbered rules are applied in turn, each able to overturn the result so far.
 */
#include "corekit/flow/file_filter.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"
#include "env/xml_key.h"

#include <QFileInfo>

#include <algorithm>

// Which jobs a connection lets through, and in which subfolders an element looks for jobs.
using namespace Qt::StringLiterals;

namespace ZECore {

// Connections

namespace {

// Holds references, so it must not outlive the call that made it. The log is null when a sibling
// is asked.
struct Item
{
    const QFileInfo &file;
    const IJT &ijt;
    ILogInterface *log;
};

bool isUsable(const FileFilter &filter, const FlowObject &object, const QString &field, ILogInterface *log)
{
    if (!filter.isValid() && log)
        log->log(LogType::Error, u"Property '%11' of '%12' holds a regular expression that cannot be read"_s,
                 conv(field) + u',' + conv(object.getName()));
    return filter.isValid();
}

// A mask that cannot be read or worked out lets nothing through, whether it includes or excludes.
bool maskPasses(const FlowObject &connection, const QString &field, bool includes, const QFileInfo &file, const Item &item)
{
    const std::shared_ptr<const FileFilter> filter = sharedFilter(connection, field);
    // A missing mask passes. An answer without a value equals neither true nor false, so the
    // comparison fails for both kinds of mask.
    return !filter || (isUsable(*filter, connection, field, item.log) && filter->decide(file, &item.ijt, item.log) == includes);
}

// The innermost subfolder in which the job was found; a job from the top level has none.
QString folderOf(const IJT &ijt)
{
    // "A/B/job.pdf" gives "B", while "job.pdf" has no second last part and gives an empty text.
    return ijt.getOriginalPath().section(u'/', -2, -2);
}

bool folderMasksPass(const FlowObject &connection, const Item &item)
{
    const QString folder = folderOf(item.ijt);
    if (folder.isEmpty())
        return !sharedFilter(connection, u"IncludeFolderMask"_s);
    return maskPasses(connection, u"IncludeFolderMask"_s, true, QFileInfo(folder), item) &&
           maskPasses(connection, u"ExcludeFolderMask"_s, false, QFileInfo(folder), item);
}

bool masksPass(const FlowObject &connection, const Item &item)
{
    return maskPasses(connection, u"IncludeMask"_s, true, item.file, item) &&
           maskPasses(connection, u"ExcludeMask"_s, false, item.file, item) && folderMasksPass(connection, item);
}

bool takesTheRest(const FlowObject &connection)
{
    return connection.getFieldAsString(XMLKey::INCLUDEMASK).compare("All Other Files"_L1, Qt::CaseInsensitive) == 0 ||
           connection.getFieldAsString(XMLKey::INCLUDEFOLDERMASK).compare("All Other Folders"_L1, Qt::CaseInsensitive) == 0;
}

} // namespace

bool FlowObject::canTransmitFile(const QFileInfo &job, const IJT &ijt, const QList<FlowObject> &siblings,
                                 ILogInterface *log) const
{
    if (!masksPass(*this, {job, ijt, log}))
        return false;
    // If one sibling takes PDF files and another TIFF files, a JPEG file goes here. Siblings that
    // also take the rest are not asked, so two of them can both receive the job.
    return !takesTheRest(*this) || std::ranges::none_of(siblings, [&](const FlowObject &other) {
        return !(other == *this) && !takesTheRest(other) && masksPass(other, {job, ijt, nullptr});
    });
}

// Subfolder rules

std::optional<QList<std::pair<int, int>>> parseLevels(const QString &text)
{
    QList<std::pair<int, int>> ranges;
    // "1,3-5" gives {1,1} and {3,5}, as without a hyphen both sections return the whole part.
    // "5-3", "3-" or "0" makes the whole text unreadable, while an empty text gives an empty list.
    for (const QString &part : text.split(u',', Qt::SkipEmptyParts)) {
        bool firstIsNumber = false;
        bool lastIsNumber = false;
        const int first = part.section(u'-', 0, 0).toInt(&firstIsNumber);
        const int last = part.section(u'-', -1).toInt(&lastIsNumber);
        if (!firstIsNumber || !lastIsNumber || first < 1 || last < first || part.count(u'-') > 1)
            return std::nullopt;
        ranges.append({first, last});
    }
    return ranges;
}

namespace {

// One of the five rules that change the set of subfolders in which an element looks for jobs. A folder about which a script
// expression has failed stays out: its jobs wait until the expression works.
class SubfolderRule
{
public:
    static constexpr int count = 5;

    SubfolderRule(const FlowObject &element, int number)
        : m_element(element), m_number(QString::number(number)), m_change(value(u"AdjustedByRule"_s)),
          m_includes(m_change.startsWith("Including"_L1))
    {
    }

    // Whether the last of these nested folders is in the set; none when the rule says nothing about it.
    std::optional<bool> decide(const QStringList &folders) const
    {
        const std::shared_ptr<const FileFilter> names =
            m_change.isEmpty() || m_change == "None"_L1 ? nullptr : filter(u"FolderNameRule"_s);
        if (!names)
            return std::nullopt;
        const bool wanted = !m_change.contains(" not "_L1);
        const bool nestedToo = !value(m_includes ? u"NestingIncludeRule"_s : u"NestingExcludeRule"_s).startsWith("Don't"_L1);
        // For A/B/C a nested rule tests A, B and C, each with its own level and ancestors, so a
        // match on A also settles C. Otherwise only C at level 3 is tested.
        for (qsizetype level = nestedToo ? 1 : folders.size(); level <= folders.size(); ++level) {
            const bool isMeant = applies(namesOneOf(*names, {folders[level - 1]}), wanted);
            if (isMeant && isOnLevel(int(level)) && isInPlace(folders.first(level - 1)))
                return m_includes;
        }
        return std::nullopt;
    }

private:
    QString value(const QString &field) const { return m_element.getFieldAsString(field + m_number); }
    std::shared_ptr<const FileFilter> filter(const QString &field) const { return sharedFilter(m_element, field + m_number); }

    // A missing answer makes an excluding rule apply and an including rule not, so neither lets
    // the folder in.
    bool applies(std::optional<bool> answer, bool wanted) const { return answer ? *answer == wanted : !m_includes; }

    // None when an expression has failed.
    static std::optional<bool> namesOneOf(const FileFilter &filter, const QStringList &folders)
    {
        static const IJT noJob = IJT::createEmptyIJT();
        for (const QString &folder : folders) {
            const std::optional<bool> answer = filter.decide(QFileInfo(folder), &noJob, nullptr);
            // Stops at a match and also at a failure, since an empty optional differs from false
            // as well.
            if (answer != false)
                return answer;
        }
        return false;
    }

    bool isOnLevel(int level) const
    {
        const auto ranges = parseLevels(value(u"OnLevelsRule"_s)).value_or(QList<std::pair<int, int>>());
        return ranges.isEmpty() ||
               std::ranges::any_of(ranges, [&](const auto &range) { return range.first <= level && level <= range.second; });
    }

    bool isInPlace(const QStringList &ancestors) const
    {
        const QString restriction = value(u"RestrictionRule"_s);
        if (restriction.isEmpty() || restriction == "None"_L1)
            return true;
        const bool parentOnly = restriction.contains("parent"_L1);
        const bool wanted = !restriction.startsWith("With no"_L1);
        const std::shared_ptr<const FileFilter> names = filter(parentOnly ? u"ParentNameRule"_s : u"AncestorNameRule"_s);
        // A folder at level 1 has no ancestors, and min() keeps last() within the list. The empty
        // list then gives false, which satisfies only a restriction that starts with "With no".
        const QStringList asked = parentOnly ? ancestors.last(std::min<qsizetype>(1, ancestors.size())) : ancestors;
        return applies(names ? namesOneOf(*names, asked) : false, wanted);
    }

    // The order of these members matters: value() reads m_element and m_number, and m_includes
    // reads m_change. The element must outlive the rule.
    const FlowObject &m_element;
    const QString m_number;
    const QString m_change;
    const bool m_includes;
};

} // namespace

bool FlowObject::canTransmitFile(const QString &relativePath, bool isFolder) const
{
    QStringList folders = relativePath.split(u'/', Qt::SkipEmptyParts);
    // For a file only the folders above it count: "A/B/job.pdf" is judged as A/B, and a file at
    // the top is in without asking a rule.
    if (!isFolder && !folders.isEmpty())
        folders.removeLast();
    if (folders.isEmpty())
        return true;
    bool isIn = getFieldAsString(XMLKey::PROCESSTHESEFOLDERS) != "No Folders"_L1;
    // The last rule with an opinion wins: if rule 1 excludes a folder and rule 3 includes it, it
    // is in.
    for (int number = 1; number <= SubfolderRule::count; ++number)
        isIn = SubfolderRule(*this, number).decide(folders).value_or(isIn);
    return isIn;
}

} // namespace ZECore

/*
 * Decides which files and folders a mask means, and counts the jobs in a folder hierarchy.
 * getMetadataFilter reads a field and picks the kind of filter: patterns, regular expressions, or
 * an expression that is evaluated for each job and whose answer may in turn be a pattern. Filters
 * don't change once they are made, and sharedFilter keeps those with a fixed mask in a cache
 * behind a mutex. countJobsOptimized goes its own way: it walks the folders on disk and asks the
 * element itself about each job.
 */
#include "corekit/flow/file_filter.h"

#include "corekit/files/folder_listing.h"
#include "corekit/files/ignored_names.h"
#include "corekit/files/job_name.h"
#include "env/xml_key.h"
#include "platform/files.h"
#include "platform/helper_process.h"

#include <QRegularExpression>

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// Composed, since a name may come decomposed from another system.
QString comparableName(const QFileInfo &file)
{
    return JobName::fileNameWithoutPrefix(file.fileName()).normalized(QString::NormalizationForm_C);
}

// Escapes the whole pattern first and then turns the escaped wildcards into expressions, so that
// other special characters stay literal: a*.t?f becomes a.*\.t.f in the end. "*.*" is handled
// apart, since it would otherwise demand a dot in the name.
QString expressionFor(const QString &pattern)
{
    if (pattern == "*.*"_L1)
        return u".*"_s;
    QString expression = QRegularExpression::escape(pattern.trimmed().normalized(QString::NormalizationForm_C));
    return expression.replace("\\*"_L1, ".*"_L1).replace("\\?"_L1, "."_L1);
}

class PatternsFilter : public FileFilter
{
public:
    explicit PatternsFilter(QStringList patterns, bool alsoByContent = false) : m_alsoByContent(alsoByContent)
    {
        // The folder mark has to go before the patterns become expressions, because it means a
        // kind of entry and not a name.
        m_allFolders = patterns.removeAll(u"*/"_s) > 0;
        patterns.removeAll(QString());
        std::ranges::transform(patterns, patterns.begin(), expressionFor);
        // The alternatives are put in a group between the anchors, so each of them has to match
        // the whole name.
        if (!patterns.isEmpty())
            m_names.setPattern(QRegularExpression::anchoredPattern(patterns.join(u'|')));
        m_names.setPatternOptions(QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
        m_matchesNoName = patterns.isEmpty();
    }

    bool matches(const QFileInfo &file, const IJT *, ILogInterface *) const override
    {
        if (matchesName(file))
            return true;
        // The disk is asked only when the name has failed and the mask can mean folders at all.
        // The cheaper test for all folders comes before the listing.
        return (m_allFolders || m_alsoByContent) && isFolder(file.filePath()) && (m_allFolders || holdsMatch(file.filePath()));
    }

private:
    bool matchesName(const QFileInfo &file) const { return !m_matchesNoName && m_names.match(comparableName(file)).hasMatch(); }

    // An error gives false, just as a plain file does. Errors that mean the system gave no answer
    // are counted as well, since the result doesn't show them.
    static bool isFolder(const QString &path)
    {
        std::error_code error;
        const bool isFolder = std::filesystem::is_directory(diskPath(path), error);
        if (platform::meansNoAnswer(error.value()))
            platform::countLostAnswer();
        return isFolder;
    }

    bool holdsMatch(const QString &folder) const
    {
        const auto entries = listFolder(diskPath(folder));
        // A folder that can't be listed although access allows it counts as a lost answer. If
        // access fails, errno tells why, so no other call may come between the two.
        if (!entries && (::access(diskPath(folder).c_str(), R_OK | X_OK) == 0 || platform::meansNoAnswer(errno)))
            platform::countLostAnswer();
        // Only the names are compared here, without going to the disk for each file. A folder
        // "Brochure" that holds page.pdf matches the type *.pdf; subfolders and names with a
        // leading dot don't count.
        return entries && std::ranges::any_of(*entries, [this](const FolderEntry &entry) {
                   return !entry.isFolder() && !entry.name.startsWith(u'.') && matchesName(QFileInfo(entry.name));
               });
    }

    QRegularExpression m_names;
    bool m_allFolders = false;
    bool m_matchesNoName = false;
    const bool m_alsoByContent; // A job folder has the type of the files directly in it.
};

class ExpressionsFilter : public FileFilter // the whole name must match, as the editor says
{
public:
    explicit ExpressionsFilter(const QStringList &patterns)
    {
        // Tests the patterns as they were written, each by itself. An empty list is valid, though
        // it matches nothing.
        m_isValid = std::ranges::all_of(patterns, [](const QString &pattern) { return QRegularExpression(pattern).isValid(); });
        // Unlike the patterns with wildcards, these expressions heed case unless they say
        // otherwise themselves.
        for (const QString &pattern : patterns)
            m_names.emplace_back(QRegularExpression::anchoredPattern(pattern.normalized(QString::NormalizationForm_C)),
                                 QRegularExpression::DotMatchesEverythingOption);
    }

    bool isValid() const override { return m_isValid; }

    bool matches(const QFileInfo &file, const IJT *, ILogInterface *) const override
    {
        const QString name = comparableName(file);
        return std::ranges::any_of(m_names, [&](const auto &expression) { return expression.match(name).hasMatch(); });
    }

private:
    QList<QRegularExpression> m_names;
    bool m_isValid = false;
};

class ComputedFilter : public FileFilter // a condition or a script decides for each job
{
public:
    ComputedFilter(FlowObject object, QString field) : m_object(std::move(object)), m_field(std::move(field)) {}

    // Takes an unknown answer as no. A caller that has to tell a failed expression from a refusal
    // must use decide.
    bool matches(const QFileInfo &file, const IJT *ijt, ILogInterface *log) const override
    {
        return decide(file, ijt, log).value_or(false);
    }

    std::optional<bool> decide(const QFileInfo &file, const IJT *ijt, ILogInterface *log) const override
    {
        // Without a job there is nothing to evaluate, so the answer stays null, the same as after
        // a failure. An empty answer that isn't null goes on to the tests below.
        const QString answer = ijt ? m_object.getFieldAsString(m_field, ijt, log) : QString();
        if (answer.isNull())
            return std::nullopt;
        for (const auto &[word, decision] :
             {std::pair(u"yes"_s, true), {u"true"_s, true}, {u"no"_s, false}, {u"false"_s, false}}) {
            // The whole answer has to be the word, in any case: "Yes" decides at once, while
            // "yes*.pdf" goes on as a pattern.
            if (answer.compare(word, Qt::CaseInsensitive) == 0)
                return decision;
        }
        return getPatternsFilter(splitPatterns(answer))->matches(file);
    }

private:
    const FlowObject m_object;
    const QString m_field;
};

// For these values getMetadataFilter returns null. "no files" and "all files" look alike then, so
// a caller that needs the difference has to read the field's value itself.
bool meansEverything(const QString &value)
{
    static const QStringList values = {
        u""_s, u"all files"_s, u"all other files"_s, u"all folders"_s, u"all other folders"_s, u"no files"_s, u"no folders"_s};
    return values.contains(value.toLower());
}

} // namespace

std::unique_ptr<FileFilter> FileFilter::getPatternsFilter(const QStringList &patterns)
{
    return std::make_unique<PatternsFilter>(patterns);
}

std::unique_ptr<FileFilter> FileFilter::getMetadataFilter(const FlowObjectField &field)
{
    const QString value = field.getValue();
    if (meansEverything(value))
        return nullptr;
    // The mask of such a field is known only for a given job, so this must come before the value
    // is read as a document.
    if (field.isDynamic())
        return std::make_unique<ComputedFilter>(field.getObject(), field.getName());
    const XMLValueProcessor document(value);
    if (document.valueType() == "regexp"_L1)
        return std::make_unique<ExpressionsFilter>(document.values());
    if (document.valueType() == "types"_L1)
        return std::make_unique<PatternsFilter>(patternsOfTypes(document.values()), true);
    // A value that is no document has an empty type and is split as plain text.
    return std::make_unique<PatternsFilter>(document.valueType().isEmpty() ? splitPatterns(value) : document.values());
}

std::unique_ptr<FileFilter> FileFilter::getSkipFoldersFilter(const FlowObject &object)
{
    return getMetadataFilter(object.getField(XMLKey::SKIPTHESEFOLDERS));
}

std::shared_ptr<const FileFilter> sharedFilter(const FlowObject &object, const QString &name)
{
    constexpr int mostCachedFilters = 1000;
    static std::mutex mutex;
    static QHash<QString, std::shared_ptr<const FileFilter>> filters;
    const FlowObjectField field = object.getField(name);
    // The editor is part of the key, because the same text can mean another filter under another
    // editor.
    const QString key = field.getSubType() + u'\n' + field.getValue();
    {
        std::lock_guard lock(mutex);
        // A stored null is a valid hit: it says that the mask filters nothing.
        if (const auto known = filters.constFind(key); known != filters.cend())
            return *known;
    }
    // Made outside the lock, so other threads needn't wait for it. Two threads may make the same
    // filter at once; the later one replaces the other in the cache, and both remain usable.
    const std::shared_ptr<const FileFilter> filter = FileFilter::getMetadataFilter(field);
    if (!field.isDynamic()) { // A computed filter refers to its object and cannot be shared.
        std::lock_guard lock(mutex);
        // The limit is tested before inserting, so the cache grows to 1001 entries and then starts
        // again with one. Filters still in use survive this through their shared pointers.
        if (filters.size() > mostCachedFilters)
            filters.clear();
        filters.insert(key, filter);
    }
    return filter;
}

QStringList fileTypePatterns(const QString &entry)
{
    const qsizetype open = entry.indexOf(u'(');
    const qsizetype close = entry.lastIndexOf(u')');
    // No complete pair of parentheses: the entry is itself the pattern, except that "folder"
    // becomes the mark for all folders.
    if (open < 0 || close < open)
        return {entry == "folder"_L1 ? u"*/"_s : entry};
    // In "TIFF (*.tif;*.tiff)" the parentheses stand at 5 and 18, so this takes 12 characters from
    // 6 on and splits them into two patterns.
    return entry.mid(open + 1, close - open - 1).split(u';', Qt::SkipEmptyParts);
}

QStringList patternsOfTypes(const QStringList &entries)
{
    QStringList patterns;
    for (const QString &entry : entries)
        patterns += fileTypePatterns(entry);
    return patterns;
}

// Counting

namespace {

class JobCounter
{
public:
    static constexpr int everyLevel = -1;

    JobCounter(const FlowObject &element, int limit) : m_element(element), m_limit(limit) {}

    // Subfolders down to `levels` only sort jobs. With everyLevel all of them do, and only files are jobs.
    int count(const std::filesystem::path &folder, const QString &relative, int levels)
    {
        std::error_code error;
        // m_found runs on through the subfolders, so the limit holds for the whole tree. A folder
        // that can't be read, or fails midway, ends its own loop without an exception, and what
        // was found so far still counts.
        for (std::filesystem::directory_iterator it(folder, error), end; !error && it != end && m_found < m_limit;
             it.increment(error)) {
            const QString name = QString::fromStdString(it->path().filename().string());
            if (isIgnoredName(name))
                continue;
            std::error_code gone;
            const bool isFolder = it->is_directory(gone);
            // A folder whose name has a unique prefix is a job at any level and is not entered.
            const bool isJob = !isFolder || levels == 0 || !JobName::getPrefix(name).isEmpty();
            // The levels count down to 0 and stop there: 2, 1, 0. everyLevel is -1 and stays as it
            // is, so it reaches any depth.
            if (!isJob)
                count(it->path(), relative + name + u'/', levels - (levels > 0));
            else if (m_element.canTransmitFile(relative + name, isFolder))
                ++m_found;
        }
        return m_found;
    }

private:
    // Only a reference, so the element must outlive the counter.
    const FlowObject &m_element;
    const int m_limit;
    int m_found = 0;
};

} // namespace

int countJobsOptimized(const FlowObject &hierarchy, int limit)
{
    const int levels = hierarchy.getFieldAsInt(XMLKey::SUBFOLDERLEVELS);
    // Only an archive hierarchy takes 0 or less as all levels. For others, a negative number is
    // raised to 0 below; otherwise -1 would pass as everyLevel.
    const bool allLevels = hierarchy.is(ElementType::ArchiveHierarchy) && levels <= 0;
    const QString folder = hierarchy.getFolderPath();
    if (folder.isEmpty())
        return 0;
    return JobCounter(hierarchy, limit).count(folder.toStdString(), {}, allLevels ? JobCounter::everyLevel : std::max(0, levels));
}

} // namespace ZECore

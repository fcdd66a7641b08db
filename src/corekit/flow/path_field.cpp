#include "corekit/flow/path_field.h"

#include "corekit/log/log_interface.h"
#include "corekit/variables/variable_manager.h"

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

bool holdsPath(const FlowObjectField &field)
{
    const QStringList editors = field.getProperty(u"Editor"_s).split(u';');
    return std::ranges::any_of(editors, [](const QString &editor) {
        return editor.startsWith("choosefile"_L1) || editor == "choosefolder"_L1 || editor == "choosedir"_L1;
    });
}

bool hasStepUp(const QString &path)
{
    return path.split(u'/').contains(".."_L1);
}

bool leadsUpwards(const QString &path)
{
    int level = 0;
    for (const QString &name : path.split(u'/', Qt::SkipEmptyParts)) {
        if (name != "."_L1)
            level += name == ".."_L1 ? -1 : 1;
        if (level < 0)
            return true;
    }
    return false;
}

} // namespace

bool leadsOutOfFolder(const FlowObjectField &field, const QString &value)
{
    if (!field.getSubType().endsWith("textwithvar"_L1) || !holdsPath(field))
        return false;
    ParsedTextProperty parsed;
    QList<VariableError> errors;
    const QString written = field.getValue();
    const bool isReadable = VariableManager::instance().getParsedTextProperty(written, parsed, errors);
    const bool isOneVariable = parsed.variables.size() == 1 && parsed.variables.first() == written;
    if (!isReadable || parsed.variables.isEmpty() || isOneVariable)
        return false;
    const qsizetype folderLength = parsed.pieces.first().lastIndexOf(u'/') + 1;
    return folderLength > 0 ? leadsUpwards(value.mid(folderLength)) : hasStepUp(value) && !hasStepUp(written);
}

std::optional<QString> pathForJob(const FlowObject &element, const QString &field, const IJT &job, ILogInterface &log)
{
    const QString value = element.getFieldAsString(field, &job, &log);
    if (value.isEmpty()) {
        log.log(LogType::Error, u"Property '%1' is empty for this job"_s, field, LogWeight::Decisive);
        return std::nullopt;
    }
    if (!leadsOutOfFolder(element.getField(field), value))
        return value;
    log.log(LogType::Error, QLatin1StringView(leadsOutText), value, LogWeight::Decisive);
    return std::nullopt;
}

} // namespace ZECore

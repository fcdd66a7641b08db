/*
 * Makes the readable text of each column from a raw log record, once for all eight when a LogLine
 * is built, or one at a time for a caller that needs only some.
 */
#include "designer/monitoring/log_line.h"

#include "corekit/files/job_name.h"
#include "corekit/log/localize_manager.h"

using ZECore::JobName;
using ZECore::LocalizeManager;

namespace GuiLib {

namespace {

QString inOneLine(QString text)
{
    // Goes first, or a Windows line end would become two spaces.
    text.replace(QLatin1String("\r\n"), QLatin1String(" "));
    return text.replace(u'\r', u' ').replace(u'\n', u' ');
}

} // namespace

QString logText(const LogRecord &record, LogColumn column)
{
    const LocalizeManager &texts = LocalizeManager::instance();
    switch (column) {
    case LogColumn::Time:
        return texts.getTimeText(record.itemtime);
    case LogColumn::Type:
        return texts.getTypeText(record.type);
    case LogColumn::Module:
        return texts.getModuleText(record.module);
    case LogColumn::Flow:
        return record.flow;
    case LogColumn::Element:
        return record.element;
    case LogColumn::Prefix:
        return JobName::getPrefix(record.file);
    case LogColumn::Job:
        return JobName::fileNameWithoutPrefix(record.file);
    case LogColumn::Message:
        // A row of the table has one line, so line breaks in the message become spaces.
        return inOneLine(texts.getMessage(record));
    }
    return {};
}

LogLine::LogLine(const LogRecord &from) : record(from)
{
    // The index serves as LogColumn, so logColumns has to match the number of its values.
    for (int column = 0; column < logColumns; ++column)
        texts[size_t(column)] = logText(record, LogColumn(column));
}

} // namespace GuiLib

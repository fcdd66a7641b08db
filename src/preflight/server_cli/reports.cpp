#include "preflight/server_cli/reports.h"

#include <QFile>
#include <QXmlStreamReader>

using namespace Qt::StringLiterals;

namespace preflight {

namespace {

struct ReportElement
{
    // With its prefix.
    QString name;
    QXmlStreamAttributes attributes;
    QString text;
    std::vector<ReportElement> children;

    // All elements of that name below this one, in the order of the document.
    QList<const ReportElement *> findAll(QLatin1StringView wanted) const
    {
        QList<const ReportElement *> found;
        for (const ReportElement &child : children) {
            if (child.name == wanted)
                found.append(&child);
            found += child.findAll(wanted);
        }
        return found;
    }

    QString textOfFirst(QLatin1StringView wanted) const
    {
        const ReportElement *first = findAll(wanted).value(0);
        return first ? first->text : QString();
    }
};

void readChildren(QXmlStreamReader &reader, ReportElement &element, int depth)
{
    constexpr int deepest = 200;
    if (depth > deepest)
        reader.raiseError();
    while (!reader.atEnd() && reader.readNext() != QXmlStreamReader::EndElement) {
        if (reader.isCharacters()) {
            element.text += reader.text();
        } else if (reader.isStartElement()) {
            element.children.push_back({.name = reader.qualifiedName().toString(), .attributes = reader.attributes()});
            readChildren(reader, element.children.back(), depth + 1);
        }
    }
}

// The document as an element whose child is the root. It has no child when the file is not well-formed.
ReportElement loadReport(const QString &path, const CommandError &cannotOpen)
{
    QFile file(path);
    if (path.isEmpty() || !file.open(QIODevice::ReadOnly))
        throw cannotOpen;
    QXmlStreamReader reader(&file);
    reader.setNamespaceProcessing(false);
    ReportElement document;
    readChildren(reader, document, 0);
    return reader.hasError() ? ReportElement() : document;
}

MessageKind kindOf(const ReportElement &entry)
{
    const QStringView type = entry.attributes.value("type"_L1);
    const QStringView level = entry.attributes.value("level"_L1);
    if (type == "Fix"_L1)
        return MessageKind::Fix;
    if (type == "Check"_L1 && level == "error"_L1)
        return MessageKind::Error;
    if (type == "Check"_L1 && level == "warning"_L1)
        return MessageKind::Warning;
    return MessageKind::Other;
}

// The "ConstantValue" that stands beside the "ConstantName" "ActionID".
QString actionIdIn(const ReportElement &element)
{
    for (const ReportElement &child : element.children) {
        if (child.name == "ConstantName"_L1 && child.text == "ActionID"_L1)
            return element.textOfFirst("ConstantValue"_L1);
        if (const QString id = actionIdIn(child); !id.isEmpty())
            return id;
    }
    return {};
}

} // namespace

FilesByName readMutators(const QString &taskReport)
{
    const ReportElement report = loadReport(taskReport, {unreadableReport, u"Cannot read profiles list"_s});
    FilesByName files;
    for (const ReportElement *info : report.findAll("tr:MutatorInfo"_L1)) {
        const QString name = info->textOfFirst("tr:Name"_L1);
        const QString path = info->textOfFirst("tr:MutatorPath"_L1);
        if (!name.isEmpty() && !path.isEmpty())
            files.insert(name, path);
    }
    return files;
}

QMap<QString, QString> readCounts(const QString &taskReport)
{
    const ReportElement report = loadReport(taskReport, {unreadableReport, u"Cannot open report file for statistics"_s});
    QMap<QString, QString> counts;
    for (const QLatin1StringView tag : {"tr:Warnings"_L1, "tr:Errors"_L1, "tr:Fixes"_L1}) {
        if (const ReportElement *count = report.findAll(tag).value(0))
            counts.insert(count->name.section(u':', 1), count->text);
    }
    return counts;
}

CommandError readError(const QString &taskReport, int exitCode)
{
    const CommandError unexplained{exitCode, u"Error occurred"_s};
    if (!QFile(taskReport).open(QIODevice::ReadOnly))
        return unexplained;
    const ReportElement report = loadReport(taskReport, unexplained);
    if (report.children.empty())
        return {noResults, u"Cannot get processing results"_s};
    CommandError error{report.textOfFirst("tr:ErrorCode"_L1).toInt(), report.textOfFirst("tr:ErrorMessage"_L1)};
    // The element would take the code 0 for success.
    if (error.code == 0)
        error.code = exitCode;
    if (error.text.isEmpty())
        error.text = unexplained.text;
    return error;
}

QList<ReportEntry> readEntries(const QString &xmlReport)
{
    const CommandError unreadable{unreadableReport, u"Cannot open report file for results"_s};
    const ReportElement report = loadReport(xmlReport, unreadable);
    if (report.children.empty())
        throw unreadable;
    QList<ReportEntry> entries;
    for (const ReportElement *entry : report.findAll("PreflightResultEntry"_L1)) {
        entries.append({.kind = kindOf(*entry),
                        .actionId = actionIdIn(*entry),
                        .occurrences = int(entry->findAll("Occurence"_L1).size()),
                        .message = entry->textOfFirst("Message"_L1)});
    }
    return entries;
}

} // namespace preflight

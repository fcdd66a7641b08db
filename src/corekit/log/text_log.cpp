/*
 * Formats records as plain or CSV lines, collects them in memory, and writes them in one go when
 * flush is called. The file is opened only by the first flush that has something to write, and
 * again after a rollover or when it is no longer in its place. Lines leave the buffer before they
 * are written, so a failing disk costs records but no growing memory.
 */
#include "corekit/log/text_log.h"

#include "corekit/base/time_text.h"
#include "corekit/log/message_text.h"

#include <QFileInfo>

#include <cstdio>
#include <sys/stat.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr qint64 largestFile = 20 * 1024 * 1024;

// Quotes within a field are doubled, so 5" disc becomes "5"" disc". Commas and line breaks may
// then stay as they are.
QString quotedField(QString text)
{
    return u'"' + text.replace(u'"', QLatin1String("\"\"")) + u'"';
}

QString place(const LogRecord &record)
{
    QString text = record.flow;
    if (!record.element.isEmpty())
        text += u'/' + record.element;
    if (!record.ticket.isEmpty())
        text += u" [%1]"_s.arg(record.ticket);
    // Without flow and element, the space before the ticket would come first.
    return text.trimmed();
}

QString lineOf(const LogRecord &record)
{
    const QStringList parts{place(record), record.module};
    // Seven columns fit "warning". The longer "progress" is not cut and moves the rest of its line
    // by one.
    QString line = ticketTime(fromStampTime(record.itemtime)) + u' ' + record.type.leftJustified(7) + u' ';
    for (const QString &part : parts)
        line += part.isEmpty() ? QString() : part + u' ';
    // Line breaks in the message become spaces, so that a record stays on one line.
    return line + u' ' + fillMessage(record.operation, record).replace(u'\n', u' ');
}

QString csvLineOf(const LogRecord &record)
{
    QStringList fields;
    for (const QString &text : {ticketTime(fromStampTime(record.itemtime)), record.type, record.flow, record.element,
                                record.ticket, record.module, fillMessage(record.operation, record)})
        fields.append(quotedField(text));
    return fields.join(u',');
}

} // namespace

void TextLog::open(const QString &path, bool asCsv, bool alsoToErrorOutput)
{
    // Comes before the new settings, so that waiting lines still go where they were meant to go.
    close();
    m_csv = asCsv;
    m_verbose = alsoToErrorOutput;
    m_file.setFileName(path);
}

void TextLog::close()
{
    flush();
    m_file.close();
    // Without a name, flush leaves the file alone until the next open.
    m_file.setFileName({});
}

void TextLog::add(const LogRecord &record)
{
    if (m_toFile || m_verbose)
        m_lines += (m_csv ? csvLineOf(record) : lineOf(record)).toUtf8() + '\n';
}

void TextLog::flush()
{
    const QByteArray text = std::exchange(m_lines, {});
    if (text.isEmpty())
        return;
    if (m_verbose)
        std::fwrite(text.constData(), 1, size_t(text.size()), stderr);
    if (!m_toFile || m_file.fileName().isEmpty())
        return;
    // An empty file takes even a batch above the limit, since rolling over would gain nothing.
    if (m_file.size() > 0 && m_file.size() + text.size() > largestFile)
        rollOver();
    // Its folder may be back.
    if (m_file.isOpen() && !isInPlace())
        m_file.close();
    // The database has the records, and a failure cannot be logged.
    if (!m_file.isOpen() && !m_file.open(QIODevice::Append | QIODevice::Unbuffered))
        return;
    m_file.write(text);
}

// False when somebody has removed or moved the file, also when there is another one in its place, as after a rotation of logs.
bool TextLog::isInPlace() const
{
    struct stat opened;
    struct stat named;
    // The handle follows the opened file even when it is moved, while the name leads to whatever
    // is there now. Only the same device and inode mean the same file.
    return ::fstat(m_file.handle(), &opened) == 0 && ::stat(QFile::encodeName(m_file.fileName()), &named) == 0 &&
           opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

void TextLog::rollOver()
{
    m_file.close();
    const QFileInfo current(m_file.fileName());
    const QString old = current.path() + u'/' + current.completeBaseName() + ".1." + current.suffix();
    // QFile::rename does not overwrite, so the previous old file has to go first. If renaming
    // fails, flush goes on appending to the current file.
    QFile::remove(old);
    QFile::rename(current.filePath(), old);
}

} // namespace ZECore

/*
 * Copies a text piece by piece and puts values of the record where placeholders stand; a list in
 * the argument is split into its items first. Cutting long messages is a separate step, which
 * ManagedLog takes before it stores them.
 */
#include "corekit/log/message_text.h"

#include <QStringList>

namespace ZECore {

namespace {

// The reverse of conv and joining.
QStringList argumentItems(const QString &argument)
{
    // There is one empty item from the start, so each comma just opens the next. The argument
    // a\,b,c gives "a,b" and "c"; a backslash at the very end stays.
    QStringList items{QString()};
    for (qsizetype i = 0; i < argument.size(); ++i) {
        if (argument[i] == u',')
            items.append(QString());
        else if (argument[i] == u'\\' && i + 1 < argument.size())
            items.back() += argument[++i];
        else
            items.back() += argument[i];
    }
    return items;
}

const QString &either(const QString &first, const QString &second)
{
    return first.isEmpty() ? second : first;
}

} // namespace

QString fillMessage(const QString &text, const LogRecord &record)
{
    qsizetype mark = text.indexOf(u'%');
    if (mark < 0)
        return text;
    const QStringList items = argumentItems(record.argument);
    QString filled;
    qsizetype done = 0;
    const auto digitAt = [&text](qsizetype at) { return at < text.size() ? text[at].unicode() - u'0' : -1; };
    // What lies before "done" has been dealt with. A "%" without a digit from 1 to 4 stays as it
    // is, so "%%1" gives "%" and then the argument.
    for (; mark >= 0; mark = text.indexOf(u'%', std::max(mark + 1, done))) {
        const int digit = digitAt(mark + 1);
        const int second = digitAt(mark + 2);
        if (digit < 1 || digit > 4)
            continue;
        filled += QStringView(text).mid(done, mark - done);
        done = mark + 2;
        // With the argument "a,b", "%12" gives "b", "%13" gives nothing, and "%10" gives the whole
        // argument followed by "0".
        if (digit == 1 && second >= 1 && second <= 9) {
            filled += items.value(second - 1);
            ++done;
        } else if (digit == 1) {
            filled += either(record.argument, record.file);
        } else if (digit == 2) {
            filled += record.folder;
        } else if (digit == 3) {
            filled += record.outfolder;
        } else {
            filled += either(record.outfile, record.file);
        }
    }
    return filled += QStringView(text).mid(done);
}

QString fillMessage(const LogMessage &message)
{
    LogRecord record;
    record.assignLogMessage(message, {});
    return fillMessage(message.text, record);
}

LogMessage shortened(LogMessage message)
{
    constexpr qsizetype longestText = 50'000;
    for (QString *text : {&message.text, &message.argument}) {
        // Shortening twice does no harm: 50,001 characters are cut to 50,000 and get the same
        // ellipsis again.
        if (text->size() > longestText)
            *text = text->first(longestText) + u'…';
    }
    return message;
}

} // namespace ZECore

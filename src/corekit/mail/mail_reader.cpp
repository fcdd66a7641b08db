/*
 * Has a mail taken apart by another process and saves its text as a file. The path of a temporary
 * file goes to that process, which leaves a serialized MailContent there. It is read only after
 * the process has finished with exit code 0; everything before that ends in a MailProblem.
 */
#include "corekit/mail/mail_reader.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/file_handler.h"
#include "corekit/text/encode.h"
#include "platform/process.h"

#include <QFileInfo>
#include <QTemporaryFile>

using namespace Qt::StringLiterals;

namespace ZECore {

constexpr std::chrono::minutes timeToReadMail{5};

// Finished gets here only with an exit code other than 0, so what the program wrote as its errors
// is the reason.
static QString describeFailure(const platform::RunResult &result)
{
    switch (result.end) {
    case platform::RunResult::Finished:
        return QString::fromUtf8(result.errors.trimmed());
    case platform::RunResult::TimedOut:
        return u"Reading the mail takes too long"_s;
    case platform::RunResult::Stopped:
        return u"The operation was aborted"_s;
    case platform::RunResult::Crashed:
        return u"The mail can't be read: it crashes its reader, or needs too much memory"_s;
    case platform::RunResult::NotStarted:
        break;
    }
    return u"The program that reads mails can't be started"_s;
}

std::optional<MailContent> readMail(const QString &path, const QString &folder, MailProblem &problem, std::stop_token stop)
{
    // The files in a mail hold less than the mail itself. But a small one may bring a hundred thousand of them, each with a
    // companion.
    DiskRoom room(folder);
    if (!room.reserve(QFileInfo(path).size())) {
        problem = {.text = u"There is not enough free disk space"_s, .lacksRoom = true};
        return std::nullopt;
    }
    // Each file counts as two entries, itself and its companion: room for 1000 entries allows 500
    // files.
    const qint64 mostFiles = DiskRoom::in(folder) / (2 * bytesOfEntry);
    QTemporaryFile answer(folder + u".XXXXXX"_s); // Beside the folder, where a killed server's files are removed.
    if (!answer.open()) {
        problem = {answer.errorString()};
        return std::nullopt;
    }
    // The program has to write into this very file. A new one put in its place would not be seen
    // through the handle that is already open.
    QStringList arguments{u"mail"_s, path, folder, answer.fileName(), QString::number(mostFiles)};
    if (EncodeEnvironment::runningInJapaneseEnvironment())
        arguments << u"japanese"_s;
    const platform::RunResult result =
        platform::runOwnProgram(u"NevaroFileReader"_s, arguments, {.timeout = timeToReadMail, .stop = stop});
    if (result.end != platform::RunResult::Finished || result.exitCode != 0) {
        // A stop request or a program that does not start says nothing about the mail, so neither
        // counts against it.
        const bool hasEndedReader = result.end == platform::RunResult::Crashed || result.end == platform::RunResult::TimedOut;
        problem = {describeFailure(result), hasEndedReader};
        return std::nullopt;
    }
    MailContent mail;
    QDataStream stream(&answer);
    stream >> mail;
    // An empty or truncated answer sets ReadPastEnd, even after exit code 0, and a half-filled
    // mail is not passed on.
    if (stream.status() == QDataStream::Ok)
        return mail;
    problem = {u"The program that reads mails has given no answer"_s};
    return std::nullopt;
}

std::optional<MailFile> saveMailText(const EmailData &mail, const QString &folder, QString &error)
{
    const QString name = nameFromSubject(mail.subject.isEmpty() ? u"No subject"_s : mail.subject, u".txt"_s);
    QFile file(folder + u'/' + name);
    const QByteArray text = Helmfern::Encode::encodeUtf8(mail.text, true);
    // The order matters: flush() hands Qt's buffer to the system before FileHandler::flush gets
    // the file by its name. WriteOnly empties an existing file of that name.
    if (file.open(QIODevice::WriteOnly) && file.write(text) == text.size() && file.flush() && FileHandler::flush(file.fileName()))
        return MailFile{file.fileName(), name};
    error = file.errorString();
    return std::nullopt;
}

} // namespace ZECore

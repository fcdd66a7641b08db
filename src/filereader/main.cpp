// Reads files that come from anybody, with libraries that such a file can crash or make use up the memory. Here that does not end
// the server.
#include "corekit/mail/mail_content.h"
#include "corekit/text/encode.h"
#include "filereader/mail_reading.h"
#include "filereader/picture.h"
#include "platform/program_help.h"
#include "platform/reader_limits.h"

#include <QCoreApplication>
#include <QFile>

#include <cstdio>

using namespace Qt::StringLiterals;

namespace {

constexpr char usage[] = R"(Reads files for the server.
  NevaroFileReader mail FILE FOLDER RESULT MOST [japanese]
      writes what the mail brings into the folder, no more than MOST files, and the rest to the file RESULT
  NevaroFileReader picture FILE EDGE
      prints what the picture measures and its thumbnail, whose longer edge has so many pixels
)";

// Libraries recurse as deeply as a file is nested. The system keeps at least this much free below the first thread's stack.
constexpr rlim_t stackSize = 100 << 20;

// Returns what went wrong.
QString readMail(const QStringList &arguments)
{
    enum Argument { Mail = 2, Folder, Result, MostFiles, Environment, Count };
    if (arguments.size() < Environment || arguments.size() > Count)
        return u"Wrong arguments"_s;
    ZECore::EncodeEnvironment::setRunningInJapaneseEnvironment(arguments.value(Environment) == u"japanese");
    ZECore::MailContent mail;
    const QString problem = takeMailApart(arguments[Mail], arguments[Folder], arguments[MostFiles].toLongLong(), mail);
    if (!problem.isEmpty())
        return problem;
    QFile file(arguments[Result]);
    if (!file.open(QIODevice::WriteOnly))
        return file.errorString();
    QDataStream stream(&file);
    stream << mail;
    return stream.status() == QDataStream::Ok && file.flush() ? QString() : file.errorString();
}

QString measurePicture(const QStringList &arguments)
{
    enum Argument { Picture = 2, Edge };
    return printPicture(arguments.value(Picture), arguments.value(Edge).toInt()) ? QString() : u"This is no picture"_s;
}

} // namespace

int main(int argc, char *argv[])
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    platform::limitReader(stackSize);
    const QCoreApplication application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments();
    const QString kind = arguments.value(1);
    if (kind != u"picture" && kind != u"mail") {
        std::fputs(usage, stderr);
        return EXIT_FAILURE;
    }
    const QString problem = kind == u"picture" ? measurePicture(arguments) : readMail(arguments);
    if (problem.isEmpty())
        return EXIT_SUCCESS;
    std::fputs(problem.toUtf8().constData(), stderr);
    return EXIT_FAILURE;
}

// Runs the server's JavaScript, one script at a time. Qt's engine does not survive every script: endless recursion through a
// built-in function overflows its stack, and it has no limit for memory. Here that ends one script, and not the server.
#include "platform/helper_process.h"
#include "platform/program_help.h"
#include "platform/program_locale.h"
#include "scriptrunner/session.h"

#include <QCoreApplication>

namespace {

constexpr char usage[] = "The server starts this program, and runs its JavaScript there.\n";

constexpr qint64 megabyte = 1024 * 1024;

// A runner that has kept more than this after a script ends, and the server starts another when it needs one.
constexpr qint64 memoryOfIdleRunner = 256 * megabyte;

// Qt gives up when its garbage collector follows a long chain of objects, or a large array is spread into arguments, and one
// of these stacks runs over. They only reserve addresses until they are used.
void enlargeEngineStacks()
{
    const QByteArray size = QByteArray::number(128 * megabyte);
    qputenv("QV4_GC_MAX_STACK_SIZE", size);
    qputenv("QV4_JS_MAX_STACK_SIZE", size);
}

} // namespace

int main(int argc, char *argv[])
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    if (argc > 1)
        return platform::refuseArgument(argv[1]);
    enlargeEngineStacks();
    const auto channel = platform::becomeHelper(Session::interrupt, memoryOfOneScript);
    const QCoreApplication application(argc, argv);
    platform::keepDecimalPoint();
    Server server(*channel);
    server.classes = server.receive().items.value(0).toMap();
    do
        Session(server).run();
    while (platform::residentMemory() < memoryOfIdleRunner);
    return EXIT_SUCCESS;
}

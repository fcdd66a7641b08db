#include "designer/shell/start_up.h"
#include "designer/shell/workspace_core.h"
#include "platform/installation.h"
#include "platform/program_help.h"
#include "platform/program_locale.h"

#include <QApplication>

#include <cstdio>
#include <malloc.h>
#include <unistd.h>

static constexpr char usage[] = R"(Nevaro [PACKAGE...]
The designer. It imports the flow packages that are named, also when it runs already.
)";

int main(int argc, char **argv)
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    // With a heap for each thread, what a worker frees goes back to the system, and the next large dataset or log takes twice as
    // long to read.
    mallopt(M_ARENA_MAX, 1);
    const bool wasRoot = ::geteuid() == 0;
    if (!platform::enterInstallation())
        return EXIT_FAILURE;
    if (wasRoot && ::geteuid() != 0) {
        std::fputs("Start the designer as yourself, without sudo.\n", stderr);
        return EXIT_FAILURE;
    }
    platform::chooseUtf8();
    // This takes Qt's own options out of the arguments.
    QApplication application(argc, argv);
    for (int i = 1; i < argc; ++i) {
        if (argv[i][0] == '-')
            return platform::refuseArgument(argv[i]);
    }
    platform::keepDecimalPoint();
    Pictora::StartUp start(application);
    if (start.handedOver())
        return EXIT_SUCCESS;
    Pictora::WorkspaceCore core(start.files());
    start.serve(core);
    return QApplication::exec();
}

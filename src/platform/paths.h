#pragma once

#include <QString>

// Where things lie on this machine. The environment variable NEVARO_ROOT puts all that is ours below one folder
// (machine/ config/ data/ run/ tmp/): a test or a second installation needs nothing else.
namespace platform {

enum class SpecialFolder { Documents = 5, UserData = 26, MachineData = 35, Programs = 38 };
[[nodiscard]] QString specialFolderPath(SpecialFolder folder); // absolute and existing; empty when it cannot be had
[[nodiscard]] QString applicationFilePath();                   // this program; works before any QCoreApplication
[[nodiscard]] QString configFolder();                          // the settings of this user, ~/.config
[[nodiscard]] QString runtimeFolder();   // locks and sockets of this user, mode 0700; empty when another user took its name
[[nodiscard]] QString temporaryFolder(); // $TMPDIR, else /tmp; names in it always through QTemporaryDir

// EnvManager::company(3, 1) with designerName, serverName or watchdogName (3, 1).
struct ProgramId
{
    QString company, program;
};

// With parents, nothing for others: 0700, or 2770 below the package's machine folder. An existing folder is closed too.
bool makeClosedFolder(const QString &path);
// base/company/program, made as closed folder when missing; empty when it cannot be had.
[[nodiscard]] QString programDataFolder(SpecialFolder base, const ProgramId &program);

} // namespace platform

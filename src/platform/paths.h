#pragma once

#include <QString>

// Where things lie on this machine. The environment variable NEVARO_ROOT puts all that is ours below one folder
// (machine/ config/ data/ run/ tmp/): a test or a second installation needs nothing else.
namespace platform {

// Installing the service makes this folder for the group "nevaro". It is the machine folder of all who may write to it.
inline constexpr char serviceMachineFolder[] = "/var/lib/nevaro";

enum class SpecialFolder { Documents = 5, UserData = 26, MachineData = 35, Programs = 38 };

// Where the installation's settings and secrets lie. The folder may not exist yet.
[[nodiscard]] QString machineFolder();

// An absolute path of a folder that exists; empty when the folder cannot be made.
[[nodiscard]] QString specialFolderPath(SpecialFolder folder);

// The path of this program. Works before a QCoreApplication exists.
[[nodiscard]] QString applicationFilePath();

// The folder for this user's settings, usually ~/.config.
[[nodiscard]] QString configFolder();

// The folder for this user's locks and sockets, with mode 0700. Empty when another user owns a folder of its name.
[[nodiscard]] QString runtimeFolder();

// $TMPDIR, else /tmp. Create names in it only through QTemporaryDir.
[[nodiscard]] QString temporaryFolder();

// The names under which a program stores its settings and data; they come from EnvManager.
struct ProgramId
{
    QString company;
    QString program;
};

// With parents, nothing for others: 0700, or 2770 below a folder that is open to the service's group. An existing folder is
// closed too.
bool makeClosedFolder(const QString &path);
// base/company/program, made as closed folder when missing; empty when it cannot be had.
[[nodiscard]] QString programDataFolder(SpecialFolder base, const ProgramId &program);

} // namespace platform

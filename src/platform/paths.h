#pragma once

#include <QString>

namespace platform {

enum class SpecialFolder { Documents = 5, UserData = 26, MachineData = 35, Programs = 38 };
QString specialFolderPath(SpecialFolder folder);  // absolute and existing; empty when it cannot be had
QString applicationFilePath();                    // this program, from /proc/self/exe; works before any QCoreApplication
QString runtimeFolder();                          // locks and sockets of this user, mode 0700
QString temporaryFolder();                        // $TMPDIR, else /tmp; names in it always through QTemporaryDir

struct ProgramId { QString company, program; };   // EnvManager::company(3, 1) with designerName, serverName or watchdogName (3, 1)
bool makeClosedFolder(const QString &path);       // with parents, nothing for others: 0700, or 2770 below the package's machine folder
QString programDataFolder(SpecialFolder base, const ProgramId &program); // base/company/program, made as closed folder when missing

} // namespace platform

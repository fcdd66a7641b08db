#include "server/elements/script_crash_record.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include <thread>

// After a power cut, one endless script would otherwise use up the time of all the others.
TEST(ScriptCrashRecord, AChargedCallDoesNotWaitForEver)
{
    const QTemporaryDir folder;
    for (const char *name : {"endless.charges", "good.charges"})
        writeFile(folder.filePath(name), "K");
    ScriptCrashRecord record(folder.path(), std::chrono::milliseconds(10));
    const ScriptCrashRecord::Call endless(record, "endless", {});
    std::thread([&] { const ScriptCrashRecord::Call good(record, "good", {}); }).join();
}

// Every test has an empty installation in a temporary folder, and an application object.
#include "platform/program_locale.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#ifdef QT_WIDGETS_LIB
#include <QApplication>
using TestApplication = QApplication;
#else
#include <QCoreApplication>
using TestApplication = QCoreApplication;
#endif

namespace {

// Empties the installation before each test, so that the tests of one process pass in any order. Its path stays the same, since
// the settings store notes it once.
class FreshRoot : public testing::EmptyTestEventListener
{
public:
    explicit FreshRoot(const QString &root) : m_root(root) {}

    void OnTestStart(const testing::TestInfo &) override
    {
        // Without this, a test that has pointed the variable elsewhere would move the next one there too.
        qputenv("NEVARO_ROOT", m_root.toUtf8());
        for (const QFileInfo &entry :
             QDir(m_root).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot)) {
            if (entry.isDir() && !entry.isSymLink())
                QDir(entry.filePath()).removeRecursively();
            else
                QFile::remove(entry.filePath());
        }
        QDir().mkpath(m_root);
    }

private:
    const QString m_root;
};

} // namespace

int main(int argc, char **argv)
{
    QTemporaryDir root;
    // This folder gets emptied, and an empty path would stand for the working folder.
    if (!root.isValid())
        return 1;
    qputenv("NEVARO_ROOT", root.path().toUtf8());
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    ::testing::InitGoogleTest(&argc, argv);
    ::testing::UnitTest::GetInstance()->listeners().Append(new FreshRoot(root.path()));
    TestApplication application(argc, argv);
    platform::keepDecimalPoint(); // as our programs do
    return RUN_ALL_TESTS();
}

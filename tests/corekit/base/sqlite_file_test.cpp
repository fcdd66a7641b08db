/*
 * Tries out a small wrapper around an SQLite database on real files in temporary folders. Values
 * go in as bound parameters and come back row by row through a callback, while failures show as
 * false and in lastError(). The tests also cover rollback, files that can't be opened, and one
 * connection shared by several threads while a second one reads.
 */
#include "corekit/base/sqlite_file.h"

#include "support/files.h"

#include <gtest/gtest.h>

#include <QFileInfo>
#include <QTemporaryDir>

#include <thread>

using namespace Qt::StringLiterals;

using namespace ZECore;
using Mode = SqliteFile::Mode;

namespace {

constexpr const char *itemsTable =
    "CREATE TABLE IF NOT EXISTS items(id INTEGER PRIMARY KEY, name TEXT UNIQUE, data BLOB, size REAL)";

int countItems(SqliteFile &file)
{
    // Stays -1 if the query fails, so that a failure isn't taken for an empty table.
    int count = -1;
    file.exec("SELECT count(*) FROM items", {}, [&](const QVariantList &row) { count = row[0].toInt(); });
    return count;
}

} // namespace

TEST(SqliteFile, GivesBackWhatItWasGiven)
{
    QTemporaryDir dir;
    SqliteFile file;
    ASSERT_TRUE(file.open(dir.filePath("ä.db"), Mode::Create, itemsTable));
    EXPECT_TRUE(QFileInfo(dir.filePath("ä.db")).permission(QFile::WriteGroup));
    // Quotes, a character outside the 16-bit range and a blob with a zero byte would all suffer if
    // values were pasted into the SQL or treated as C strings.
    const QVariantList values{1LL, u"it's \"Ünïcode\" 𝄞"_s, QByteArray("\0\xff", 2), 1.5};
    ASSERT_TRUE(file.exec("INSERT INTO items VALUES(?,?,?,?)", values));
    QVariantList read;
    ASSERT_TRUE(file.exec("SELECT * FROM items", {}, [&](const QVariantList &row) { read = row; }));
    EXPECT_EQ(read, values);
    EXPECT_FALSE(file.exec("INSERT INTO items(name) VALUES(?)", {values[1]}));
    EXPECT_TRUE(file.lastError().contains("UNIQUE")) << file.lastError();
}

TEST(SqliteFile, AFailedTransactionLeavesNothing)
{
    QTemporaryDir dir;
    SqliteFile file;
    ASSERT_TRUE(file.open(dir.filePath("a.db"), Mode::Create, itemsTable));
    // The insert comes first, so there is always something to undo when the end fails or throws.
    const auto insertThen = [&](auto end) {
        return [&file, end] { return file.exec("INSERT INTO items(name) VALUES('x')") && end(); };
    };
    EXPECT_FALSE(file.transaction(insertThen([] { return false; })));
    // The exception must reach the caller, and the row must still be rolled back, as the count
    // below shows.
    EXPECT_THROW(file.transaction(insertThen([]() -> bool { throw 1; })), int);
    EXPECT_EQ(countItems(file), 0);
    EXPECT_TRUE(file.transaction(insertThen([] { return true; })));
    EXPECT_EQ(countItems(file), 1);
}

TEST(SqliteFile, OpensOnlyWhatIsThereAndWhole)
{
    QTemporaryDir dir;
    SqliteFile file;
    EXPECT_FALSE(file.open(dir.filePath("missing.db"), Mode::ReadWrite));
    EXPECT_FALSE(QFileInfo::exists(dir.filePath("missing.db")));
    EXPECT_FALSE(file.exec("SELECT 1"));
    const QString text = dir.filePath("text.db");
    // Create makes a missing file but must not replace one that is no database.
    writeFile(text, QByteArray(5000, 'x'));
    EXPECT_FALSE(file.open(text, Mode::Create, itemsTable));
    EXPECT_FALSE(file.lastError().isEmpty());
    EXPECT_FALSE(file.isOpen());
}

TEST(SqliteFile, ServesManyThreadsAndASecondConnection)
{
    QTemporaryDir dir;
    SqliteFile file;
    SqliteFile reader;
    ASSERT_TRUE(file.open(dir.filePath("a.db"), Mode::Create, itemsTable));
    ASSERT_TRUE(reader.open(dir.filePath("a.db"), Mode::ReadOnly));
    {
        // The inner block joins all threads before the rows are counted.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 4; ++t) {
            // The names run from 0 to 49, 100 to 149 and so on, so UNIQUE refuses none and 4 * 50
            // rows must arrive.
            threads.emplace_back([&file, t] {
                for (int i = 0; i < 50; ++i)
                    file.exec("INSERT INTO items(name) VALUES(?)", {t * 100 + i});
            });
        }
    }
    EXPECT_EQ(countItems(reader), 200);
    EXPECT_FALSE(reader.exec("DELETE FROM items"));
}

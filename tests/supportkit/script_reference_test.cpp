/*
 * Writes the script reference into memory and compares it byte for byte with the page on disk.
 */
#include "support/files.h"
#include "supportkit/engine/class_table.h"

#include <gtest/gtest.h>

#include <QBuffer>

TEST(ScriptReference, IsUpToDate)
{
    QBuffer page;
    ASSERT_TRUE(page.open(QIODevice::WriteOnly));
    writeScriptReference(page);
    EXPECT_TRUE(page.data() == contentOf(SCRIPT_REFERENCE)) << "Build the target update_script_reference and commit the page.";
}

/*
 * Checks the settings store: values live in memory by section and key, Flush writes them to a
 * file, and Reload or a new object reads them back. The tests cover the written format, tolerant
 * reading, damaged files, transactions and a store without any file. The log settings are then
 * read from such a file.
 */
#include "foundation/settings/log_settings.h"
#include "foundation/settings/pref_module.h"
#include "foundation/temporary_folder.h"

#include <gtest/gtest.h>

// Quotes, a backslash, a tab and a line break need escaping in the file, and the emoji has no code
// in WinAnsi. The value must still come back unchanged in each encoding.
static const std::string kValue = "a \"quoted\" \\ path\tand\nlines é 😀";

TEST(PrefModule, KeepsItsSettingsInAFile)
{
    const TemporaryFolder folder;
    const GPathName file = folder / "a.prefs";
    for (const GEncoding encoding : {GEncoding::UTF16, GEncoding::WinAnsi, GEncoding::UTF8}) {
        GPrefModule module(file, encoding);
        // Nothing was set, so Flush creates no file.
        module.Flush();
        EXPECT_FALSE(file.IsFile());
        module.SetValue("Second", "key", kValue);
        module.SetValue("First", "a", "1");
        module.SetValue("Second", "other", "");
        module.Flush();
        EXPECT_FALSE(module.IsDirty());

        const GPrefModule read(file, encoding);
        // Sections keep the order in which they were first set, not that of the alphabet, and a
        // later key joins its existing section.
        EXPECT_EQ(read.GetSectionNames(), (std::vector<std::string>{"Second", "First"}));
        EXPECT_EQ(read.GetKeys("Second"), (std::vector<std::string>{"key", "other"}));
        EXPECT_EQ(read.GetValue("Second", "key"), kValue);
        // The next encoding must start without a file, or the first check of the loop would fail.
        file.DeleteFile();
    }
}

TEST(PrefModule, WritesItsFormat)
{
    const TemporaryFolder folder;
    GPrefModule module(folder / "a.prefs", GEncoding::ASCII);
    // The line break of two characters is stored as a single \n, while the backslash and the quote
    // are escaped. The lines of the file itself end with \r\n.
    module.SetValue("S", "k", "C:\\x\r\ny\"");
    module.SetValue("Empty", "k", "");
    // A section that has lost its last key is not written at all.
    module.RemoveKey("Empty", "k");
    module.Flush();
    EXPECT_EQ(readAll(folder / "a.prefs"), "#BEGINPREFS\r\n\r\n\"S\"\r\n#BEGINDICT\r\n\"k\" \"C:\\\\x\\ny\\\"\"\r\n#ENDDICT\r\n"
                                           "\r\n#ENDPREFS\r\n");
}

TEST(PrefModule, ReadsWhatAnEditorLeft)
{
    const TemporaryFolder folder;
    const char *const text = "#BEGINPREFS\n\n\n \"S\"\n#BEGINDICT\n  \"a\"   \"x\\qy\" comment\n\n\"caf\xE9\" \"1\"\n#ENDPREFS\n";
    // The reader accepts indentation, blank lines, words after a value and a missing #ENDDICT. An
    // unknown escape such as \q stays as it stands.
    EXPECT_EQ(GPrefModule(folder.Write("a", text)).GetValue("S", "a"), "x\\qy");
    // The byte E9 isn't valid UTF-8 here, so it is read as é in a one-byte encoding.
    EXPECT_EQ(GPrefModule(folder / "a").GetValue("S", "café"), "1");
    EXPECT_EQ(GPrefModule(folder.Write("marked", std::string("\xEF\xBB\xBF") + text)).GetValue("S", "a"), "x\\qy");
    // The mark FE FF announces UTF-16 with the high byte first: 2 bytes of mark and 11 characters
    // of 2 bytes make 24.
    const std::string bigEndian("\xFE\xFF\0#\0B\0E\0G\0I\0N\0P\0R\0E\0F\0S", 24);
    EXPECT_TRUE(GPrefModule(folder.Write("b", bigEndian)).Reload());
}

TEST(PrefModule, KeepsADamagedFileBesideTheNewOne)
{
    const TemporaryFolder folder;
    const std::string damaged =
        "#BEGINPREFS\n\"A\"\n#BEGINDICT\n\"k\" \"1\"\n#ENDDICT\n\"B\"\n#BEGINDICT\n\"k\" broken\n#ENDDICT\n";
    GPrefModule module(folder.Write("a.prefs", damaged));
    EXPECT_FALSE(module.Reload());
    // Section A was complete before the broken line and is kept; section B is not.
    EXPECT_EQ(module.GetSectionNames(), std::vector<std::string>{"A"});
    module.SetValue("A", "k", "2");
    module.Flush();
    // Flush puts the damaged file aside unchanged before it writes the new one, so nothing in it
    // is lost.
    EXPECT_EQ(readAll(folder / "a.prefs.damaged"), damaged);
    EXPECT_TRUE(module.Reload());
    EXPECT_EQ(module.GetValue("A", "k"), "2");
}

TEST(PrefModule, TakesATransactionBackUnlessOnePartKeepsIt)
{
    GPrefModule module;
    module.SetValue("S", "k", "1");
    // The round that takes back comes first, so the second one starts from "1" again.
    for (const bool keep : {false, true}) {
        module.BeginTransaction();
        module.BeginTransaction();
        module.SetValue("S", "k", "2");
        // Only the inner transaction asks to keep the change. That decides for the outer one too,
        // although it ends with false.
        module.EndTransaction(keep);
        module.EndTransaction(false);
        // Both transactions are over by now, so this extra end must change nothing.
        module.EndTransaction(false);
        EXPECT_EQ(module.GetValue("S", "k"), keep ? "2" : "1");
    }
}

TEST(PrefModule, WithoutAFileItGoesBackToWhatWasFlushed)
{
    GPrefModule module;
    module.SetValue("S", "k", "1");
    module.Flush();
    module.SetValue("S", "k", "2");
    module.SetValue("T", "k", "3");
    // With no file, Flush remembers the values in memory and Reload returns to them: the newer
    // value is undone and section T disappears.
    EXPECT_TRUE(module.Reload());
    EXPECT_EQ(module.GetSection("S"), (std::map<std::string, std::string>{{"k", "1"}}));
    EXPECT_EQ(module.GetSection("T"), std::nullopt);
}

TEST(PrefModule, APermanentValueOutlivesARollbackAndIsSavedElsewhere)
{
    GPrefModule module;
    module.BeginTransaction();
    module.SetValuePermanent("S", "k", "1");
    module.EndTransaction(false);
    // The permanent value survives the rollback and still counts as not saved.
    EXPECT_TRUE(module.IsDirty());

    const TemporaryFolder folder;
    GPrefModule copy;
    copy.CopyFrom(module);
    copy.SaveAs(folder / "copy.prefs");
    EXPECT_EQ(GPrefModule(folder / "copy.prefs").GetValue("S", "k"), "1");
}

TEST(LogSettings, ChannelsStartFromTheDefaultsOfTheirKind)
{
    const TemporaryFolder folder;
    GPrefModule prefs(folder / "program.tpr");
    prefs.SetValue("Defaults", "LogDetail", "true");
    prefs.SetValue("Defaults", "Log", "yes");
    prefs.SetValue("Defaults", "Prefix", "> ");
    prefs.SetValue("PDFDE", "Assert", "1");
    // The two names differ only in case but are separate channels: the first ends up with both
    // switches on, the second with both off.
    prefs.SetValue("PDFde", "Assert", "");
    prefs.Flush();
    const GLogSettings settings = GLogSettings::Load(folder / "program.tpr");
    EXPECT_EQ(settings.channels, (std::map<std::string, GLogSettings::Switches>{{"PDFDE", {true, true}}, {"PDFde", {}}}));
    // The indent was not set and comes out as one space; the prefix keeps its own trailing space.
    EXPECT_EQ(settings.indent + settings.prefix, " > ");
}

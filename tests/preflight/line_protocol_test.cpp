/*
 * Drives the line protocol with text streams in place of a real helper, and checks the ICC profile
 * lists and the private folder that helpers use. The lines go in as one string and all answers are
 * compared as another, so the order of answers counts as much as their content. Profiles are built
 * byte by byte, which allows damaged ones, and their lists are read through the same protocol.
 */
#include "preflight/protocol/helper_folder.h"
#include "preflight/protocol/icc_profiles.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>
#include <QtEndian>

#include <sstream>

using namespace preflight;

namespace {

std::string answersTo(const std::string &lines, const IccProfiles &profiles = {})
{
    std::istringstream input(lines);
    std::ostringstream output;
    LineProtocol protocol(input, output);
    // This command sends data that imitates its own closing answer and then fails with a line
    // break in the message. Each break must become a space, \r\n thus two, so that one answer
    // stays one line.
    protocol.addListCommand("Fail", [&] {
        protocol.writeLine("Profile=a\nFail=Done");
        throw CommandError{7, "one:\r\ntwo"};
    });
    profiles.addListCommands(protocol);
    protocol.run();
    return output.str();
}

QByteArray number(quint32 value)
{
    QByteArray bytes(4, 0);
    qToBigEndian(value, bytes.data());
    return bytes;
}

// The colour space belongs at byte 16 of the 128-byte header. The only tag starts at 144: the
// header, 4 bytes for the tag count and 12 for the table entry.
QByteArray iccProfile(const QByteArray &space, const QByteArray &tag)
{
    return (QByteArray(16, 0) + space).leftJustified(128, 0) + number(1) + "desc" + number(144) + number(tag.size()) + tag;
}

} // namespace

TEST(LineProtocol, EachLineGetsOneClosingAnswer)
{
    // Names end at the first equals sign, so b gets the value 1=2, and command names are
    // case-sensitive. A packet of 2 holds back the answers of a and b until both are there, while
    // ResetParams is answered at once and not counted. A new packet size inside an open packet is
    // an error that also closes the packet.
    const std::pair<std::string, std::string> sessions[] = {
        {"b=1=2\r\na=\nListParams\nResetParams\nListParams\nexit\n",
         "b=Done\na=Done\nListParams=Data\na=\nb=1=2\nListParams=Done\nResetParams=Done\nListParams=Data\nListParams=Done\n"
         "exit=Unknown\n"},
        {"CommandPacketSize=2\na=1\nResetParams\nb=2\nc=3\n",
         "ResetParams=Done\na=Done\nb=Done\nCommandPacketSize=Done\nc=Done\n"},
        {"CommandPacketSize=3\na=1\nCommandPacketSize=1\nb=2\n",
         "a=Done\nCommandPacketSize=Error:-2:Overlapped packets of commands\nb=Done\n"},
        {"CommandPacketSize=-1\na=1\n", "CommandPacketSize=Error:-2:Invalid integer value\na=Done\n"},
        {"Fail\n", "Fail=Data\nProfile=a Fail=Done\nFail=Error:7:one:  two\n"},
    };
    // ListParams after Exit must get no answer, which shows that reading has stopped.
    for (const auto &[lines, answers] : sessions)
        EXPECT_EQ(answersTo(lines + "Exit\nListParams\n"), answers + "Exit=Done\n");
}

TEST(LineProtocol, AHundredEmptyLinesOrTheEndOfTheInputEndIt)
{
    // After 99 empty lines Exit is still answered; the hundredth ends the session before Exit is
    // read.
    EXPECT_TRUE(answersTo(std::string(99, '\n') + "Exit\n").ends_with("=Unknown\nExit=Done\n"));
    EXPECT_TRUE(answersTo(std::string(100, '\n') + "Exit\n").ends_with("=Unknown\n"));
    // A last line without a line break counts, too.
    EXPECT_TRUE(answersTo("a=1").starts_with("a=Done\n"));
}

TEST(IccProfiles, ListsWhatIsReadableAndEachFolderOnce)
{
    const QTemporaryDir folder;
    // The length of 6 includes the terminating zero, which must not become part of the name.
    const QByteArray ascii = "desc" + number(0) + number(6) + QByteArray("Press", 6);
    // The text begins at byte 28 of the tag, after seven fields of 4 bytes, and its 4 bytes are
    // two UTF-16 characters, Ü and €.
    const QByteArray unicode = "mluc" + number(0) + number(1) + number(12) + "deDE" + number(4) + number(28) + number(0x00DC20AC);
    writeFile(folder.filePath("a.icc"), iccProfile("CMYK", ascii));
    writeFile(folder.filePath("b/b.icc"), iccProfile("CMYK", unicode));
    writeFile(folder.filePath("cut off.icc"), iccProfile("CMYK", ascii).chopped(3));
    // The tag count claims four billion entries where the file ends, so it may not be trusted for
    // a loop or an allocation.
    writeFile(folder.filePath("endless.icc"), QByteArray(128, 0) + number(0xFFFFFFFF));
    // This one is listed by its file name, although its description says Press.
    writeFile(folder.filePath("Generic Corvane v1.2.icc"), iccProfile("GRAY", ascii));
    ASSERT_TRUE(QFile::link(folder.path(), folder.filePath("b/circle")));
    IccProfiles profiles;
    profiles.scanIccFolder(folder.path());

    EXPECT_EQ(answersTo("ListCMYKProfiles\nListGrayProfiles\nExit\n", profiles),
              "ListCMYKProfiles=Data\nICCProfile=Press\nICCProfile=Ü€\nListCMYKProfiles=Done\n"
              "ListGrayProfiles=Data\nICCProfile=Generic Corvane v1.2\nListGrayProfiles=Done\nExit=Done\n");
    EXPECT_EQ(profiles.resolve("Name:Press"), folder.filePath("a.icc"));
    EXPECT_EQ(profiles.resolve("Name:press"), QString());
}

TEST(HelperFolder, IsClosedToOthersAndRefusesALinkInItsPlace)
{
    const QTemporaryDir elsewhere;
    writeFile(elsewhere.filePath("precious"));
    HelperFolder folder("TestHelper");
    // A link is waiting where the folder should be. Creating must fail instead of using its
    // target, and removing must not reach through it to the file behind.
    ASSERT_TRUE(QFile::link(elsewhere.path(), folder.path()));
    EXPECT_THROW(folder.make(), CommandError);
    folder.remove();
    EXPECT_EQ(contentOf(elsewhere.filePath("precious")), "content");

    // This succeeds only if the link is still there, so remove() has left alone what make() did
    // not create.
    ASSERT_TRUE(QFile::remove(folder.path()));
    folder.make();
    EXPECT_FALSE(QFile::permissions(folder.path()) & (QFile::ExeGroup | QFile::ExeOther));
}

/*
 * Builds mails as byte arrays, writes each to a file and has readMail take it apart into text,
 * sender and files in a folder. The helpers make single parts, and together joins them under a
 * fresh boundary, so nested calls mirror nested mails. Tests go through read in the fixture, which
 * empties the folder first and leaves the reason of a failure in m_problem. The last test runs the
 * reader as a separate program, to try its limit on files.
 */
#include "corekit/mail/mail_reader.h"
#include "corekit/text/name_text.h"
#include "platform/process.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Each line in headers must bring its own line break, for the one added after it makes the empty
// line that ends the headers.
QByteArray part(const QByteArray &type, const QByteArray &content, const QByteArray &headers = {})
{
    return "Content-Type: " + type + '\n' + headers + '\n' + content;
}

QByteArray plain(const QByteArray &text)
{
    return part("text/plain; charset=utf-8", text);
}

QByteArray html(const QByteArray &text)
{
    return part("text/html; charset=utf-8", "<style>x</style><p>" + text + "</p>");
}

QByteArray file(const QByteArray &name, const QByteArray &content = "content")
{
    return part("application/pdf", content, "Content-Disposition: attachment; filename=\"" + name + "\"\n");
}

// The id comes without angle brackets. A text shows the picture by a cid: link with the same id,
// as logo below does, with %40 for the @.
QByteArray picture(const QByteArray &name, const QByteArray &id, const QByteArray &content = "logo")
{
    return part("image/png; name=" + name, content, "Content-ID: <" + id + ">\nContent-Disposition: inline\n");
}

// The counter gives each call another boundary, so a multipart within another isn't cut at the
// wrong lines. kind may carry more parameters, as in the row of a signed mail.
QByteArray together(const QByteArray &kind, const QByteArrayList &parts)
{
    static int number = 0;
    const QByteArray boundary = "cut" + QByteArray::number(++number);
    QByteArray all = "Content-Type: multipart/" + kind + "; boundary=" + boundary + "\n\n";
    for (const QByteArray &each : parts)
        all += "--" + boundary + '\n' + each + '\n';
    return all + "--" + boundary + "--\n";
}

struct MailRow
{
    const char *name;
    QByteArray mail;
    QString text;
    QStringList files;
};

// GoogleTest finds this by its name and prints a row with it; otherwise a failure would show the
// raw bytes of the struct.
void PrintTo(const MailRow &row, std::ostream *out)
{
    *out << row.name;
}

class MailReader : public testing::Test
{
protected:
    std::optional<MailContent> read(const QByteArray &mail)
    {
        writeFile(m_folder.filePath(u"mail"_s), mail);
        // Files left by the last mail would take names away from this one, and equal names get a
        // number.
        EXPECT_TRUE(QDir(m_folder.filePath(u"files"_s)).removeRecursively() && QDir().mkpath(m_folder.filePath(u"files"_s)));
        return readMail(m_folder.filePath(u"mail"_s), m_folder.filePath(u"files"_s), m_problem);
    }

    QTemporaryDir m_folder;
    MailProblem m_problem;
};

class MailParts : public MailReader, public testing::WithParamInterface<MailRow>
{
};

const QByteArray order = "500 posters, A2, matt, folded, until Friday at noon, to the usual address";
const QByteArray logo = "<img src=\"cid:logo%40x\">";

} // namespace

TEST_P(MailParts, AreTextOrFiles)
{
    const auto mail = read("Subject: Job\n" + GetParam().mail);
    ASSERT_TRUE(mail) << m_problem.text;
    EXPECT_EQ(mail->data.text.trimmed(), GetParam().text);
    QStringList names;
    for (const MailFile &each : mail->files)
        names << each.name;
    // A signature and a small logo that the text links to are not listed. The logo without a link
    // is, and so is a photo of 120'000 bytes even with a link.
    EXPECT_EQ(names, GetParam().files);
}

// In flowed text a blank at the end joins a line to the next: '>> 500 ' and '>> more ' become one.
// An empty line, another depth of quotes as in '> yes' and the signature's '-- ' stay apart. One
// leading blank is taken off, and with delsp=yes the one at the end goes, too. Wrong charset names
// have to be seen through: byte 0x80 is the euro sign in Windows-1252, not in Latin-1 or UTF-8.
// The plain form of an alternative wins unless it is blank or just points to the HTML.
INSTANTIATE_TEST_SUITE_P(
    Mails, MailParts,
    testing::Values(
        MailRow{"TextAroundAFile",
                together("mixed", {plain("Here it is:"), file("a.pdf"), plain("Sent from a phone")}),
                "Here it is:\nSent from a phone",
                {"a.pdf"}},
        MailRow{"TextWithAFileName",
                together("mixed", {plain("Hello"), part("text/plain; name=notes.txt", "x")}),
                "Hello",
                {"notes.txt"}},
        MailRow{"LongLinesOfThunderbird",
                part("text/plain; charset=utf-8; format=flowed",
                     "Title: Summer \nGuide \n\n From here\n>> 500 \n>> more \n> yes\n-- \nAnna"),
                "Title: Summer Guide \n\nFrom here\n>> 500 more \n> yes\n-- \nAnna",
                {}},
        MailRow{"LongLinesOfAppleMail",
                part("text/plain; charset=utf-8; format=flowed; delsp=yes", "https://x.example/?order= \n500\nAnna"),
                "https://x.example/?order=500\nAnna",
                {}},
        MailRow{"BothForms", together("alternative", {plain("Hello"), html("<b>Hello</b>")}), "Hello", {}},
        MailRow{"BlankPlainForm", together("alternative", {plain(" \n"), html(order)}), order, {}},
        MailRow{"PlainFormAsksForAnotherReader", together("alternative", {plain("See HTML"), html(order)}), order, {}},
        MailRow{"EmptyElements", html("<script src='x'/>" + order + "<o:p id='1'>!</o:p>"), order + "!", {}},
        MailRow{"NoElements", html("<script>if(i<n)x()</script><!-- <b id=\"-->" + order + "<b id=\"1\">!</b>"), order + "!", {}},
        MailRow{"ConditionsOfWord", html("<![if !vml]>" + order + "<![endif]>"), order, {}},
        MailRow{"Less", html(order + " <12:00<br>matt"), order + " <12:00\nmatt", {}},
        MailRow{"Table",
                html("Flyer<table><tr><td>A4</td><td>500</td><td>2</td></tr><tr><td>A5</td></tr></table>"),
                "Flyer\nA4 500 2\nA5",
                {}},
        MailRow{"Indented",
                html("<table><tr>\r\n <td>500</td>\r\n</tr></table>\r\n<p>\r\n matt <br>\r\n A4\r\n</p><p>&nbsp;</p><p>Bea</p>"),
                "500\nmatt\nA4\n\nBea",
                {}},
        MailRow{"LinesOfTheirOwn", html("<pre>500 <b>Flyer\nA4</b></pre>matt\nfolded"), "500 Flyer\nA4\nmatt folded", {}},
        MailRow{"WindowsCalledGb2312", part("text/plain; charset=GB2312", "\xE9\x46"), u"镕"_qs, {}},
        MailRow{"WindowsCalledLatin1", part("text/plain; charset=iso-8859-1", "5 \x80"), u"5 €"_qs, {}},
        MailRow{"WindowsCalledUtf8", part("text/plain; charset=utf-8", "5 \x80"), u"5 €"_qs, {}},
        MailRow{"AnswerToManyAnswers", html(QByteArray("<div>").repeated(300) + order), order, {}},
        MailRow{"LineEndsOfMails", html("<pre>500\r\nFlyer</pre>"), "500\nFlyer", {}},
        MailRow{"ScannerAddsALine", together("mixed", {html(order), plain("No virus found")}), order + "\nNo virus found", {}},
        MailRow{"FilesWithinOneForm",
                together("alternative", {plain("Hello"), together("mixed", {html("Hello"), file("a.pdf"), html("Bea")})}),
                "Hello",
                {"a.pdf"}},
        MailRow{"Logo", together("related", {html(order + logo), picture("image001.png", "logo@x")}), order, {}},
        MailRow{"PictureThatNobodyShows",
                together("related", {html(order), picture("image001.png", "logo@x")}),
                order,
                {"image001.png"}},
        MailRow{"PhotoInTheText",
                together("related", {html(logo), picture("photo.png", "logo@x", QByteArray(120'000, 'x'))}),
                "",
                {"photo.png"}},
        MailRow{"Signed",
                together("signed; protocol=\"application/pkcs7-signature\"",
                         {plain("Hello"), part("application/pkcs7-signature; name=smime.p7s", "x")}),
                "Hello",
                {}},
        MailRow{"FileWithinTheText",
                plain("begin with this:\nbegin 644 old mailer.pdf\n#<&%G\n`\nend\nbegin 644 words\nthat go on\nend\n"),
                "begin with this:\nbegin 644 words\nthat go on\nend",
                {"old mailer.pdf"}},
        MailRow{
            "FileOfAMac",
            together("mixed", {together("appledouble", {part("application/applefile; name=mac.pdf", "fork"), file("mac.pdf")}),
                               file("._usb.pdf"), file("usb.pdf")}),
            "",
            {"mac.pdf", "usb.pdf"}},
        MailRow{
            "ForwardedMail", together("mixed", {part("message/rfc822", "Subject: Re: Job\n\n" + order)}), "", {"Re_ Job.eml"}},
        MailRow{"PartsRemovedOnTheWay", part("multipart/mixed; boundary=cut", "Hello\n-- \nBea"), "Hello\n-- \nBea", {}},
        MailRow{"JapaneseWithoutCharset", part("text/plain", "\x1b$B0u:~\x1b(B"), u"印刷"_qs, {}}),
    [](const auto &info) { return std::string(info.param.name); });

TEST_F(MailReader, FilesKeepTheirNames)
{
    const QString longName = u"株式会社山田印刷_名刺データ_最終版_2026年12月.pdf"_qs;
    // As many programs do it: the first word ends with padding, or within a letter.
    const QByteArray utf8 = longName.toUtf8();
    // Cuts the bytes and not the letters, so a letter may begin in one word and end in the next;
    // the bytes have to be joined before they become text.
    const auto inWords = [&](qsizetype cut) {
        return "=?utf-8?B?" + utf8.first(cut).toBase64() + "?=\n =?utf-8?B?" + utf8.mid(cut).toBase64() + "?=";
    };
    // Some entries name one charset and use another: %F6 is ö in Latin-1 but not valid as UTF-8
    // here. A Windows path is cut to its last part, and an empty name becomes attachment.pdf. The
    // name with ../ is given as it came; the count at the end shows that its file still lies in
    // the folder.
    const QList<std::pair<QByteArray, QString>> names{
        {"filename=\"" + inWords(46) + '"', longName},
        {"filename=\"" + inWords(43) + '"', longName},
        {"filename*0*=utf-8''" + utf8.first(40).toPercentEncoding() + ";\n filename*1*=" + utf8.mid(40).toPercentEncoding(),
         longName},
        {"filename=\"" + u"Größe; neu.pdf"_qs.toUtf8() + '"', u"Größe; neu.pdf"_qs},
        {"filename=\"Gr\xF6\xDF"
         "e.pdf\"",
         u"Größe.pdf"_qs},
        {"filename=\"=?utf-8?Q?M=FCnchen=2Epdf?=\"", u"München.pdf"_qs},
        {"filename*=utf-8''K%F6ln.pdf", u"Köln.pdf"_qs},
        {"filename=a b.pdf; size=7", "a b.pdf"},
        {R"(filename="C:\Users\Bea\order.pdf")", "order.pdf"},
        {"filename=\"../../evil.pdf\"", "../../evil.pdf"},
        {"filename=\"\"", "attachment.pdf"}};
    QByteArrayList parts;
    for (const auto &each : names)
        parts << part("application/pdf", "x", "Content-Disposition: attachment; " + each.first + '\n');
    const auto mail = read("Subject: Job\n" + together("mixed", parts));
    ASSERT_TRUE(mail) << m_problem.text;
    ASSERT_EQ(mail->files.size(), names.size());
    // Three entries lead to the same long name, so the second and third get -2 and -3 before the
    // ending; this is taken out again to compare.
    for (qsizetype i = 0; i < names.size(); ++i)
        EXPECT_EQ(QString(mail->files[i].name).replace("-2.", ".").replace("-3.", "."), names[i].second);
    EXPECT_EQ(QDir(m_folder.filePath("files")).entryList(QDir::Files | QDir::Hidden).size(), names.size())
        << "none lies elsewhere";
}

TEST_F(MailReader, FilesComeWhole)
{
    const QByteArray base64 = "Content-Transfer-Encoding: base64\nContent-Disposition: attachment; filename=a\n";
    // aGVs is 'hel' and bG8= is 'lo', so the first file is padded in its middle and still goes on
    // with ' there'. The second ends at its padding because a sentence follows and not more
    // base64.
    const auto mail =
        read("Subject: Job\n" +
             together("mixed", {part("application/pdf", "aGVs\nbG8=\nIHRoZXJl\n", base64),
                                part("application/pdf", "aGVsbG8=\nThis list is run by Bea\n", base64),
                                part("application/pdf", "aGVs\nbG8h\n____\nThis list is run by Bea\n", base64),
                                part("application/pdf", "aGVs bG8g\ndGhl cmU=\n", base64), file("._mac.pdf"),
                                together("appledouble", {part("application/applefile", "fork"), file("mac.pdf")})}));
    ASSERT_TRUE(mail) << m_problem.text;
    ASSERT_EQ(mail->files.size(), 6);
    EXPECT_EQ(contentOf(mail->files[0].path), "hello there");
    EXPECT_EQ(contentOf(mail->files[1].path), "hello") << "what a mailing list adds is no content";
    EXPECT_EQ(contentOf(mail->files[2].path), "hello!") << "nor is it when nothing was padded";
    EXPECT_EQ(contentOf(mail->files[3].path), "hello there") << "blanks don't count";
    // The companion of mac.pdf would be ._mac.pdf, a name that an attachment already has, so the
    // pair gets its number together.
    EXPECT_EQ(mail->files[5].name, "mac-2.pdf") << "another file has the name of its companion";
    EXPECT_EQ(contentOf(m_folder.filePath("files/._mac-2.pdf")), "fork");

    // Each '!' has to be dropped with the line break and the blank after it. Then aGVsbG8h gives
    // 'hello!', and each bG8h adds 'lo!'.
    const QByteArray parted = part("application/pdf", "aGVsbG8h!\n bG8h!\n bG8h!\n bG8h\n", base64);
    const QByteArray semicolon = QByteArray(base64).replace("base64", "base64;");
    const auto second = read("Subject: Job\n" + together("mixed", {parted, part("application/pdf", "aGVsbG8h\n", semicolon)}));
    ASSERT_TRUE(second && second->files.size() == 2) << m_problem.text;
    EXPECT_EQ(contentOf(second->files[0].path), "hello!lo!lo!lo!") << "a server has parted a long line";
    EXPECT_EQ(contentOf(second->files[1].path), "hello!") << "the encoding's name ends with a semicolon";

    const auto neverSent = read(part("application/pdf", "aGVsbG8h\n", base64));
    ASSERT_TRUE(neverSent && neverSent->files.size() == 1) << m_problem.text;
    EXPECT_EQ(contentOf(neverSent->files[0].path), "hello!");

    const QByteArray line = 'M' + QByteArray("!!!!").repeated(15) + "\r\n"; // 45 bytes.
    const auto uuencoded = read("Subject: Job\r\nContent-Type: application/pdf\r\nContent-Transfer-Encoding: x-uuencode\r\n\r\n"
                                "begin 644 a.pdf\r\n" +
                                line.repeated(2000) + "`\r\nend\r\n");
    ASSERT_TRUE(uuencoded && uuencoded->files.size() == 1) << m_problem.text;
    // A '!' stands for 1 in uuencode, and four of them make the 24 bits of 04 10 41. All lines
    // together are 90'000 bytes; EXPECT_TRUE keeps them out of the output of a failure.
    EXPECT_TRUE(contentOf(uuencoded->files[0].path) == QByteArray("\x04\x10\x41").repeated(15 * 2000)) << "a large one, too";

    const QByteArray inner = "Subject: List\r\nContent-Type: text/csv; name=a.csv\r\n\r\nBea;500\r\nAnna;200\r\n";
    const auto forwarded = read("Subject: Job\r\n" + together("mixed", {part("message/rfc822", inner)}));
    ASSERT_TRUE(forwarded && forwarded->files.size() == 1) << m_problem.text;
    EXPECT_EQ(contentOf(forwarded->files[0].path), inner) << "with the ends of its lines";

    const QByteArray form =
        "Subject: Job\n" + together("mixed", {plain("Name: Bea"), part("application/pdf", "aGVsbG8h\n", base64)});
    // Each line end is replaced, also that of the empty line, so no line is really empty any more.
    // One of blanks or carriage returns has to end the headers here, and 'Name: Bea' mustn't be
    // read as one more header.
    for (const QByteArray &lineEnd : {QByteArray("\r\r\n"), QByteArray(" \n")}) {
        const auto odd = read(QByteArray(form).replace("\n", lineEnd));
        ASSERT_TRUE(odd && odd->files.size() == 1) << m_problem.text;
        EXPECT_EQ(odd->data.text.trimmed(), "Name: Bea") << "this is no header";
        EXPECT_EQ(contentOf(odd->files[0].path), "hello!") << "no line is empty below the headers";
    }
    // 60 bytes make 80 characters of base64. The replacement takes out the empty line after the
    // headers, so the reader has to tell from the line itself that the content begins.
    const QByteArray code = QByteArray(60, 'x').toBase64() + '\n';
    const auto joined = read("Subject: Job\n" + part("application/pdf", code, base64).replace("\n\n", "\n"));
    ASSERT_TRUE(joined && joined->files.size() == 1) << m_problem.text;
    EXPECT_EQ(contentOf(joined->files[0].path), QByteArray(60, 'x')) << "nothing parts it from the headers";

    const QByteArray text = "--\n \nend";
    // The opposite of the loop above: a really empty line comes later, so the lines of blanks
    // before it, after a comma or a semicolon, belong to headers that go on.
    const auto folded = read("Subject: Job\nno header\nTo: a@x.example,\n \nCc: b@x.example,\n \nImportance: High\n" +
                             part("application/postscript;\n \n name=a.ps", text));
    ASSERT_TRUE(folded && folded->files.size() == 1) << m_problem.text;
    EXPECT_EQ(contentOf(folded->files[0].path), text) << "a line of blanks ends neither all headers nor a text";
}

TEST_F(MailReader, TellsWhomToAnswer)
{
    const QString company = u"株式会社山田印刷, 名刺データ最終版"_qs;
    const QByteArray utf8 = company.toUtf8();
    const QByteArray inWords = "=?utf-8?B?" + utf8.first(20).toBase64() + "?=\n =?utf-8?B?" + utf8.mid(20).toBase64() + "?=";
    struct
    {
        QByteArray headers;
        QString from;
        QString sender;
        bool isAutomatic = false;
    } const rows[] = {
        {"From: \"Stadtwerke GmbH & Co. KG, Abteilung\n Druck\" <druck@x.example>",
         "\"Stadtwerke GmbH & Co. KG, Abteilung Druck\" <druck@x.example>", "druck@x.example"},
        {"From: " + inWords + " <anna@x.example>", '"' + company + "\" <anna@x.example>", "anna@x.example"},
        {u"From: Müller, Anna <anna@x.example>"_qs.toUtf8(), {}, "anna@x.example"},
        {"From: anna@x.example\nAuto-Submitted: no", "anna@x.example", "anna@x.example"},
        {"From: anna@x.example\nAuto-Submitted: auto-replied", "anna@x.example", "anna@x.example", true},
        {"Return-Path: <>\nFrom: MAILER-DAEMON@x.example", "MAILER-DAEMON@x.example", "MAILER-DAEMON@x.example", true},
    };
    for (const auto &row : rows) {
        const auto mail = read(row.headers + "\nSubject: Job\n\nHello");
        ASSERT_TRUE(mail) << m_problem.text;
        // An empty from means that the row doesn't check it. A bare comma in a name parts the
        // header into two addresses, so that row asks only for the right sender.
        if (!row.from.isEmpty())
            EXPECT_EQ(mail->data.from, row.from);
        EXPECT_EQ(mail->senderAddress, row.sender);
        // Auto-Submitted makes a mail automatic unless it says no, and an empty Return-Path is the
        // mark of a report from a mail server.
        EXPECT_EQ(mail->isAutomatic, row.isAutomatic) << row.headers.constData();
    }
}

TEST_F(MailReader, HostileAndBrokenMailsDoNoHarm)
{
    // Each 'a:' opens a group of addresses within the last one, 45'000 deep; a parser that calls
    // itself for each could run out of stack.
    const auto nested = read("To: " + QByteArray("a:").repeated(45'000) + "\nSubject: Job\n\nHello");
    EXPECT_TRUE(nested) << m_problem.text;

    // Compared with each other, so many would take more time than a mail gets.
    QByteArray attributes;
    for (int i = 0; i < 400'000; ++i)
        attributes += " a" + QByteArray::number(i);
    const auto crowded = read(html("<a title='more > less'" + attributes + ">500</a> more"));
    ASSERT_TRUE(crowded) << m_problem.text;
    EXPECT_EQ(crowded->data.text, "500 more");

    // Five million lines of blanks, with a header after every 50'000. Looking ahead from each of
    // them to the next header would take 25'000 steps on average.
    const QByteArray blanks = QByteArray(" \n").repeated(50'000) + "X-Mailer: x\n";
    EXPECT_TRUE(read("Subject: Job\nno header\n" + blanks.repeated(100) + "\nHello")) << m_problem.text;

    constexpr int files = 1000;
    const auto equal = read("Subject: Job\n" + together("mixed", QByteArrayList(files, file("a.pdf"))));
    ASSERT_TRUE(equal) << m_problem.text;
    EXPECT_EQ(equal->files.last().name, "a-1000.pdf");

    QByteArray deep = "Subject: deep\n";
    // Nested 20'000 deep and cut off. Whether this can be read is left open; the call just has to
    // come back.
    for (int i = 0; i < 20000; ++i)
        deep += "Content-Type: multipart/mixed; boundary=b" + QByteArray::number(i) + "\n\n--b" + QByteArray::number(i) + '\n';
    (void)read(deep);

    const QByteArray cut = "Subject: Job\n" + together("mixed", {plain(order), file("a.pdf")});
    // No closing boundary follows, yet the mail counts as whole, for its base64 ends with a full
    // group of four.
    const QByteArray formOfSite = "Subject: Job\nContent-Type: multipart/mixed; boundary=cut\n\n--cut\n" +
                                  part("application/pdf", "aGVsbG8h\n", "Content-Transfer-Encoding: base64\n");
    EXPECT_TRUE(read(formOfSite)) << m_problem.text;
    // Without its last three characters the base64 ends in 'bG', half a group, so the file is cut.
    // In the last two mails the boundary is missing or fits no line, though lines that look like
    // boundaries are there; the row PartsRemovedOnTheWay has none and is read as text.
    const QByteArrayList unreadable{formOfSite.chopped(3), QByteArray("\x00\x01\x02 no mail \xFF", 14),
                                    QByteArray(cut).replace("; boundary=", "; limit="),
                                    QByteArray(cut).replace("boundary=", "boundary=another")};
    for (const QByteArray &mail : unreadable) {
        EXPECT_FALSE(read(mail)) << mail.constData();
        EXPECT_FALSE(m_problem.text.isEmpty());
    }
    EXPECT_FALSE(readMail("/no/such/mail", m_folder.path(), m_problem));
    // Written directly, as read would make its target folder; here the mail is fine and only the
    // folder is missing.
    writeFile(m_folder.filePath("mail"), cut);
    EXPECT_FALSE(readMail(m_folder.filePath("mail"), "/no/such/folder", m_problem));
}

TEST_F(MailReader, TakesNoMoreFilesThanTheDiskHasRoomFor)
{
    const QString mail = m_folder.filePath(u"mail"_s);
    writeFile(mail, "Subject: Job\n" + together("mixed", {file("a.pdf"), file("b.pdf")}));
    // Runs the reader on a mail with two files; the exit code tells whether it took them. A limit
    // of 1 must refuse the mail and leave not even the first file behind, while a limit of 2 is
    // just enough.
    const auto isTaken = [&](const QString &mostFiles) {
        const QStringList arguments{u"mail"_s, mail, m_folder.path(), m_folder.filePath(u"answer"_s), mostFiles};
        return platform::runOwnProgram(u"NevaroFileReader"_s, arguments).exitCode == 0;
    };
    EXPECT_FALSE(isTaken(u"1"_s));
    EXPECT_FALSE(QFile::exists(m_folder.filePath(u"a.pdf"_s)));
    EXPECT_TRUE(isTaken(u"2"_s));
}

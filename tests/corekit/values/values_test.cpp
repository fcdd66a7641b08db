/*
 * Checks that lists of values survive being written as XML and read back, and that the input
 * validators tell finished text from text that is unfinished or impossible. The first test hands
 * the output of generateXMLValue straight to a new XMLValueProcessor and compares what comes out
 * with what went in. The second sends a table of texts through QValidator::validate. The two tests
 * share no state.
 */
#include "corekit/values/validators.h"
#include "corekit/values/value_document.h"

#include <gtest/gtest.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

TEST(ValueDocument, KeepsOrderBlanksAndMarkup)
{
    // Leading blanks, an empty entry, markup and a line break are what reading XML loses most
    // easily. Four entries must come back, in this order.
    const QStringList texts = {u" b "_s, u""_s, u"a & <b>\n"_s, u" "_s};
    const XMLValueProcessor read(XMLValueProcessor::generateXMLValue(u"folderpatterns"_s, texts));
    // The type is not the editor name that was passed in: folderpatterns is read back as patterns.
    EXPECT_EQ(read.valueType(), u"patterns"_s);
    EXPECT_EQ(read.values(), texts);

    const QList<EmailInfo> infos =
        XMLValueProcessor(XMLValueProcessor::generateXMLValue(
                              u"mapeinfoedit"_s, QList<EmailInfo>{{{u"a@x"_s, u"b@x"_s}, u"Your\nfiles"_s, true, u"<all>"_s}}))
            .emailInfos();
    ASSERT_EQ(infos.size(), 1);
    EXPECT_EQ(infos[0].addresses, (QStringList{u"a@x"_s, u"b@x"_s}));
    EXPECT_EQ(infos[0].key, u"<all>"_s);
    EXPECT_TRUE(infos[0].useHtml);

    const QList<UniversalData> data =
        XMLValueProcessor(
            XMLValueProcessor::generateXMLValue(u"globaldatafieldsedit"_s, QList<UniversalData>{{u"Count"_s, u"Shop"_s, u"7"_s}}))
            .universaldataFields();
    ASSERT_EQ(data.size(), 1);
    EXPECT_EQ(data[0].scopeOrModel, u"Shop"_s);

    // Text that is no value document gives an empty type and an empty list, even when it is
    // well-formed XML like the third entry.
    for (const QString &other : {u""_s, u"*.pdf"_s, u"<Value/>"_s, u"a < b"_s})
        EXPECT_TRUE(XMLValueProcessor(other).valueType().isEmpty() && XMLValueProcessor(other).values().isEmpty());
}

TEST(Validators, AcceptWhatIsCompleteAndLetTheRestBeTyped)
{
    const TimeValidator time;
    const URLValidator host;
    const MailServerValidator mailServer;
    const FilePatternsValidator patterns;
    const EmailsValidator emails;
    // Rows refer to the validators above, which must therefore outlive the table. Intermediate
    // means that more typing can still complete the text: 2 can become 23:59, but 12:6 could only
    // grow into minutes from 60 to 69 and is Invalid.
    const struct
    {
        const QValidator &validator;
        QString text;
        QValidator::State state;
    } cases[] = {
        {time, u""_s, QValidator::Acceptable},
        {time, u"23:59"_s, QValidator::Acceptable},
        {time, u"9:05"_s, QValidator::Acceptable},
        {time, u"24:00"_s, QValidator::Invalid},
        {time, u"2"_s, QValidator::Intermediate},
        {time, u"12:6"_s, QValidator::Invalid},
        {host, u"ftp.x-y.com"_s, QValidator::Acceptable},
        {host, u"::1"_s, QValidator::Acceptable},
        {host, u"ftp."_s, QValidator::Acceptable},
        {host, u"ftp://x"_s, QValidator::Invalid},
        {host, u"a..b"_s, QValidator::Intermediate},
        {host, u"ftp.example:21"_s, QValidator::Intermediate},
        {mailServer, u"mail.example:1143"_s, QValidator::Acceptable},
        {mailServer, u"::1"_s, QValidator::Acceptable},
        {mailServer, u"mail.example:"_s, QValidator::Intermediate},
        {mailServer, u":143"_s, QValidator::Intermediate},
        {patterns, u"*.pdf\na?.ps"_s, QValidator::Acceptable},
        {patterns, u"a/b"_s, QValidator::Invalid},
        {emails, u"a@x; b@y"_s, QValidator::Acceptable},
        {emails, u"a@x, b@y"_s, QValidator::Acceptable},
        {emails, u"a@x; b"_s, QValidator::Intermediate},
    };
    for (const auto &[validator, text, state] : cases) {
        // validate takes its text by non-const reference and may change it, so it gets a copy.
        QString typed = text;
        int position = 0;
        EXPECT_EQ(validator.validate(typed, position), state) << text;
    }
}

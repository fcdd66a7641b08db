/*
 * Sends script data with awkward characters through a job ticket's XML and through a saved global
 * data file, and expects the same text back.
 */
#include "corekit/tickets/ijt.h"
#include "supportkit/environment/user_global_data.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

using namespace Qt::StringLiterals;

TEST(ScriptData, ComesBackAsItWas)
{
    const QTemporaryDir dir;
    const QString file = dir.filePath(u"data.xml"_s);
    // Control characters such as U+001F cannot stand in XML 1.0 as they are, and literal text like
    // \x0041 must not come back as an A.
    for (const QString &text : {u"500\u001fglossy\u001eC:\\new\\x0041"_s, u"C:\\x0041 <&> \"\r\n\t "_s, u"Grüße 😀"_s}) {
        ZECore::IJT ticket = ZECore::IJT::createIJT(u"/in/a.pdf"_s, u"1"_s, u"Jobs"_s);
        ticket.setPrivateData(u"order"_s, text);
        EXPECT_EQ(ZECore::IJT::fromXml(ticket.toXml()).value_or(ZECore::IJT()).getPrivateData(u"order"_s), text);
        UserGlobalData data(file);
        data.setValue(u"orders"_s, u"latest"_s, text);
        ASSERT_TRUE(data.save());
        EXPECT_EQ(UserGlobalData(file).value(u"orders"_s, u"latest"_s), text);
    }
}

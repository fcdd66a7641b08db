#include "designer/properties/properties_explorer.h"
#include "designer/shell/preferences_dialog.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QComboBox>
#include <QListWidget>

using namespace Qt::StringLiterals;
using namespace Pictora;
using ZECore::XmlNode;

namespace {

const QString serverDocument =
    u"<UserPreferences><Group Name=\"Mail send\" Affects=\"Ostrel\" Icon=\"mail-send\">"
    "<UserPreference QSettingsKey=\"MailSend/SMTPAuth\" Name=\"SMTP server requires authentication\" Type=\"bool\" "
    "Editor=\"inline\" "
    "RequiresOstrelRestart=\"No\">Yes</UserPreference>"
    "<UserPreference QSettingsKey=\"MailSend/SMTPPassword\" Name=\"Password\" Type=\"password\" Editor=\"inline\" "
    "RequiresOstrelRestart=\"No\" Dependency=\"MailSend/SMTPAuth\" Dependencyvalue=\"Yes\">a\\nb</UserPreference>"
    "</Group></UserPreferences>"_s;

} // namespace

TEST(Preferences, GoBackAsTheyCameButForWhatWasChanged)
{
    PreferencesDialog dialog(serverDocument);
    dialog.show();
    EXPECT_FALSE(dialog.changesServer());
    auto *groups = dialog.findChild<QListWidget *>(u"groups"_s);
    groups->setCurrentItem(groups->findItems(u"Mail send"_s, Qt::MatchExactly).value(0));
    auto *explorer = dialog.findChild<GuiLib::PropertiesExplorer *>();
    explorer->select(u"MailSend/SMTPAuth"_s);
    ASSERT_TRUE(waitFor([&] { return explorer->findChild<QComboBox *>(); }));
    auto *choices = explorer->findChild<QComboBox *>();
    choices->setCurrentIndex(choices->findData(u"No"_s));
    emit choices->activated(choices->currentIndex());
    EXPECT_TRUE(dialog.changesServer());
    EXPECT_FALSE(dialog.needsServerRestart());

    const XmlNode sent = XmlNode::parse(dialog.serverXml().toUtf8()).value(),
                  came = XmlNode::parse(serverDocument.toUtf8()).value();
    const XmlNode &group = sent.children.at(0);
    EXPECT_EQ(group.children.at(0).text, "No");
    EXPECT_EQ(group.children.at(1).text, "a\\nb"); // hidden now, and kept to the letter
    EXPECT_EQ(group.children.at(1).attributes, came.children.at(0).children.at(1).attributes);
}

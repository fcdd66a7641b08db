/*
 * Tests what the entries of the help menu open, what a customized edition changes in the menu, the
 * about dialog and the preferences, and how failures are told. The fixture holds a FakeDesktop,
 * which reports what a triggered action has opened. Tests that need a customization load it
 * through customize before they build a HelpMenuActions, and TearDown takes it back.
 */
#include "corekit/log/languages.h"
#include "designer/fake_desktop.h"
#include "designer/shell/about_dialog.h"
#include "designer/shell/help_menu.h"
#include "designer/shell/preferences.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/languages.h"
#include "env/env_manager.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDir>
#include <QLabel>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTabBar>
#include <QTabWidget>
#include <QTemporaryDir>
#include <QTest>

using namespace Qt::StringLiterals;
using ZECore::EnvManager;

namespace {

class Help : public testing::Test
{
protected:
    // The customization is held by EnvManager and not by the fixture, so it would otherwise last
    // into the next test.
    void TearDown() override { EnvManager::finalize(); }

    QString file(const char *name) const { return m_folder.filePath(QLatin1StringView(name)); }

    void customize(const QString &content)
    {
        // The file goes beside the program, since initialize is given only its name. The process
        // id keeps test processes that run side by side apart: process 4711 writes test-4711.xml.
        // It is removed as soon as initialize returns.
        const QDir beside(QCoreApplication::applicationDirPath() + u"/Customization"_s);
        const QString name = u"test-%1.xml"_s.arg(QCoreApplication::applicationPid());
        writeFile(beside.filePath(name), (u"<Customization>"_s + content + u"</Customization>"_s).toUtf8());
        EnvManager::initialize(name);
        QFile::remove(beside.filePath(name));
    }

    QString openedBy(QAction *action)
    {
        // A missing entry and a disabled one count alike, and tests compare with this word.
        if (!action || !action->isEnabled())
            return u"nothing"_s;
        action->trigger();
        return m_desktop.opened();
    }

    // Members are destroyed in reverse order, so the window goes first and the fake desktop last.
    const FakeDesktop m_desktop;
    const QTemporaryDir m_folder;
    QWidget m_window;
};

// Only the title of the given window is taken, but labels, fields and actions are found at any
// depth, and so in its child dialogs too. Hidden labels are left out.
QString textsIn(const QWidget &window)
{
    QStringList texts{window.windowTitle()};
    for (const QLabel *label : window.findChildren<QLabel *>())
        if (!label->isHidden())
            texts << label->text();
    for (const QPlainTextEdit *field : window.findChildren<QPlainTextEdit *>())
        texts << field->toPlainText();
    for (const QAction *action : window.findChildren<QAction *>())
        texts << action->text();
    return texts.join(u'\n');
}

} // namespace

TEST_F(Help, OpensWhatWeShipAndPagesOnlyOfANamedSite)
{
    const QString docs = QCoreApplication::applicationDirPath() + u"/Docs/"_s;
    const GuiLib::HelpMenuActions plain(&m_window);
    EXPECT_EQ(openedBy(plain.findChild<QAction *>(u"helpAction"_s)), docs + u"home.htm"_s);
    EXPECT_EQ(openedBy(plain.findChild<QAction *>(u"readMeAction"_s)), docs + u"Tidewell Read Me.pdf"_s);
    EXPECT_EQ(openedBy(plain.findChild<QAction *>(u"supportAction"_s)), "nothing");

    GuiLib::writeDesignerSetting(u"Help/WebSite"_s, u"www.example.com"_s);
    // The menu is made anew after the setting is written. The site is named without a scheme, and
    // the address that opens has one in front.
    const GuiLib::HelpMenuActions withSite(&m_window);
    EXPECT_EQ(openedBy(withSite.findChild<QAction *>(u"supportAction"_s)), "https://www.example.com/contentpage.php?id=901");
    // A named site does not give every entry a page.
    EXPECT_EQ(openedBy(withSite.findChild<QAction *>(u"automatingAction"_s)), "nothing");

    // The file is written only to a language folder, and documentFile has to find it there.
    writeFile(ZECore::languagesFolder() + u"/frFR/Docs/notes.htm"_s);
    EXPECT_EQ(GuiLib::documentFile(u"notes.htm"_s), ZECore::languagesFolder() + u"/frFR/Docs/notes.htm"_s);
}

TEST_F(Help, ACustomizedEditionShowsAndOpensItsOwn)
{
    QString content = u"<ProductIdentity><CompanyName>Acme</CompanyName><ProductName>Inkwell</ProductName>"
                      "<ReleaseVersionNumber>10</ReleaseVersionNumber></ProductIdentity>"_s;
    // The key serves both as part of the element's name and as the caption: KB becomes an element
    // HelpKB with the name KB, and its content is the target.
    QMap<QString, QString> targets; // by caption
    for (const char *page : {"CompanyHomePage", "BuyNow", "CheckForUpdates", "ManageLanguages", "AutomApp", "OnlineDoc",
                             "Library", "KB", "GetSupport"})
        targets[QLatin1StringView(page)] = u"https://example.com/"_s + QLatin1StringView(page);
    // The assignment stores the path as the wanted target and passes it on to be written.
    for (const char *document : {"ProductHelp", "ReadMe", "LicenseAgreement"})
        writeFile(targets[QLatin1StringView(document)] = file(document));
    for (const auto &[item, target] : targets.asKeyValueRange())
        content += u"<Help%1 Name='%1'>%2</Help%1>"_s.arg(item, target);
    const QStringList aboutItems{u"LinkText"_s,      u"CopyrightTextShort"_s,  u"CopyrightTextLong"_s,
                                 u"BuyNowURL"_s,     u"ContactInfoTextLeft"_s, u"ContactInfoTextRight"_s,
                                 u"AdditionalInfo"_s};
    for (const QString &item : aboutItems)
        content += u"<About%1>our %1</About%1>"_s.arg(item);
    customize(content);

    const GuiLib::HelpMenuActions menu(&m_window);
    for (QAction *action : menu.findChildren<QAction *>())
        if (targets.contains(action->text())) {
            // take removes each entry that was met, so the check after the loop lists the captions
            // for which the menu had no action.
            EXPECT_EQ(openedBy(action), targets.take(action->text()));
        }
    EXPECT_EQ(targets.keys(), QStringList());

    menu.findChild<QAction *>(u"aboutAction"_s)->trigger();
    // Pressed before the texts are gathered, so that what it brings up is searched too. The dialog
    // is a child of m_window, where textsIn finds it.
    m_window.findChild<QPushButton *>(u"viewCopyrights"_s)->click();
    EXPECT_EQ(m_window.findChild<QDialog *>(u"about"_s)->windowTitle(), "About Acme Inkwell 10");
    QString shown = textsIn(m_window);
    for (const QString &item : aboutItems)
        EXPECT_TRUE(shown.contains(u"our "_s + item)) << item;

    // The preferences are read while the customization is in force, so their texts must follow it
    // as well. They are joined without separators, which is enough for a search.
    const Pictora::Preferences preferences(
        QString::fromUtf8(contentOf(QStringLiteral(SOURCES "/resources/preferences/server.xml"))));
    for (const Pictora::PreferenceGroup &group : preferences.groups()) {
        shown += group.toolTip;
        for (const Pictora::Preference &preference : group.preferences)
            shown += preference.definition.name + preference.definition.toolTip;
    }
    // Besides the built-in names, a leftover %1 or %2 would show that a placeholder was never
    // filled.
    for (const char *builtIn : {"Nevaro", "Corvane", "Tidewell", "Helmfern", "%1", "%2"})
        EXPECT_FALSE(shown.contains(QLatin1StringView(builtIn))) << builtIn;
}

TEST_F(Help, TheAboutDialogOpensAtTheWantedPage)
{
    // The titles are compared and not the tab indexes: 0 and 1 both lead to About, and 2 to
    // Support info.
    for (const auto &[startPage, title] : {std::pair(0, u"About"_s), std::pair(1, u"About"_s), std::pair(2, u"Support info"_s)}) {
        const AboutLayer::TobAboutDialog dialog(&m_window, startPage);
        const auto *pages = dialog.findChild<QTabWidget *>();
        EXPECT_EQ(pages->tabText(pages->currentIndex()), title) << startPage;
    }
}

TEST_F(Help, ReturnClosesTheAboutDialogFromItsTabsToo)
{
    // The dialog may delete itself on closing. QPointer then turns null, and the last check
    // accepts that as well as a hidden dialog.
    const QPointer<QDialog> dialog = new AboutLayer::TobAboutDialog(nullptr, 0);
    dialog->show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(dialog));
    // The key must start from the tab bar, so the focus is moved there once the window is active.
    dialog->findChild<QTabBar *>()->setFocus();
    QTest::keyClick(dialog->focusWidget(), Qt::Key_Return);
    EXPECT_FALSE(dialog && dialog->isVisible());
}

TEST_F(Help, TheLanguageToolGetsItsArgumentsAndAFailedStartIsTold)
{
    // The fake desktop's own program is named as the language tool, so opened() gives the
    // arguments it was started with.
    customize(u"<HelpManageLanguages>%1</HelpManageLanguages>"_s.arg(m_desktop.program()));
    const GuiLib::HelpMenuActions menu(&m_window);
    auto *action = menu.findChild<QAction *>(u"languagesAction"_s);
    EXPECT_EQ(openedBy(action), "--app=Nevaro --appversion=09 --lang=enUS");
    // With the program gone, the start itself fails, and the message is expected as soon as
    // trigger returns.
    QFile::remove(m_desktop.program());
    action->trigger();
    const auto *message = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
    ASSERT_TRUE(message);
    EXPECT_TRUE(message->text().contains(m_desktop.program()));
}

TEST_F(Help, SaysWhenNoBrowserIsInstalled)
{
    // This program does start, and fails only by its exit code. The message therefore comes later
    // and has to be waited for.
    writeFile(m_desktop.program(), "#!/bin/sh\nexit 3\n");
    const GuiLib::HelpMenuActions menu(&m_window);
    menu.findChild<QAction *>(u"helpAction"_s)->trigger();
    EXPECT_TRUE(waitFor([] {
        const auto *message = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
        return message && message->text().contains(u"home.htm' cannot be opened. No program"_s);
    }));
}

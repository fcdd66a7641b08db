/*
 * Checks the search field's menu, with its options and stored earlier words, and how a search text
 * is split into terms. The words are entered with Return, and the menu is used by real mouse
 * clicks.
 */
#include "designer/widgets/search_field.h"

#include "designer/widgets/designer_settings.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QMenu>
#include <QTest>

using namespace Qt::StringLiterals;

TEST(SearchField, TheMenuOffersOptionsAndEarlierWords)
{
    GuiLib::SearchWidgetBase field(u"Search"_s, u"Test/SearchHistory"_s);
    const QAction *names = field.addOption(u"Names"_s, true);
    const QAction *values = field.addOption(u"Values"_s, false);
    field.show();
    for (const QString &words : {u"Invoice"_s, u"cover"_s, u"INVOICE"_s}) {
        field.setText(words);
        QTest::keyClick(&field, Qt::Key_Return);
    }
    // The latest word comes first, and "INVOICE" takes the place of "Invoice", because words that
    // differ only in case count as one.
    EXPECT_EQ(GuiLib::readDesignerSetting(u"Test/SearchHistory"_s).toStringList(), (QStringList{u"INVOICE"_s, u"cover"_s}));

    // A menu ignores clicks where the mouse was when it opened, so the mouse must have been somewhere.
    QTest::mouseMove(&field, QPoint(1, 1));
    field.actions().first()->trigger();
    auto *menu = field.findChild<QMenu *>();
    ASSERT_TRUE(menu->isVisible());
    const auto click = [menu](const QString &text, Qt::KeyboardModifiers modifiers) {
        // The ampersand that marks a shortcut key is removed from a copy of the text, so the entry
        // itself stays unchanged.
        for (QAction *entry : menu->actions())
            if (entry->text().remove(u'&') == text)
                return QTest::mouseClick(menu, Qt::LeftButton, modifiers, menu->actionGeometry(entry).center());
    };
    // With Ctrl held, a click switches an option and leaves the menu open. The plain click further
    // down takes a word and closes it.
    click(u"Names"_s, Qt::ControlModifier);
    click(u"Values"_s, Qt::ControlModifier);
    EXPECT_TRUE(menu->isVisible() && values->isChecked() && !names->isChecked());
    click(u"cover"_s, {});
    EXPECT_EQ(field.text(), "cover");
    EXPECT_FALSE(menu->isVisible());
}

TEST(SearchField, QuotesKeepWordsTogether)
{
    // Spaces, commas and semicolons separate terms unless they are quoted. An apostrophe within a
    // word is part of it, a quote left open reaches to the end, and empty quotes give no term.
    const std::pair<QString, QStringList> searches[] = {
        {u"invoice \"blue cover\", draft"_s, {u"invoice"_s, u"blue cover"_s, u"draft"_s}},
        {u"'blue cover';don't"_s, {u"blue cover"_s, u"don't"_s}},
        {u"\"half a"_s, {u"half a"_s}},
        {u"\"\" , "_s, {}},
    };
    for (const auto &[text, terms] : searches)
        EXPECT_EQ(SearchWidgetBase::splitSearchString(text), terms) << text;
}

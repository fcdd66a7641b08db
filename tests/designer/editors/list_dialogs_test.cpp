/*
 * Drives the two list dialogs through their search line, without the Editing helper. Words are
 * typed as key events, and the outcome is read from value, directly or after a wait where the list
 * reacts later. One test uses an owner that holds back its answer, to fix the order in which
 * typing and loading happen.
 */
#include "designer/editors/list_dialogs.h"

#include "corekit/values/value_document.h"
#include "designer/widgets/await.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QLineEdit>
#include <QTest>

using namespace Qt::StringLiterals;

TEST(ListDialogs, ReturnInTheSearchTakesTheFirstFoundInsteadOfClosing)
{
    GuiLib::EditorRequest request;
    request.editorId = u"types"_s;
    GuiLib::SelectFromListDialog dialog(request);
    dialog.show();
    auto *search = dialog.findChild<QLineEdit *>();
    // The second word is typed without clearing the line, so Return must also leave it ready for a
    // new search.
    for (const QString &words : {u"pdf"_s, u"jpeg"_s}) {
        QTest::keyClicks(search, words);
        QTest::keyClick(search, Qt::Key_Return);
    }
    EXPECT_TRUE(dialog.isVisible());
    const QStringList types = ZECore::XMLValueProcessor(dialog.value()).values();
    ASSERT_EQ(types.size(), 2);
    EXPECT_TRUE(types[0].startsWith(u"PDF"_s) && types[1].startsWith(u"JPEG"_s)) << types.join(u'|');
}

TEST(ListDialogs, OkTakesNoRowThatTheSearchHides)
{
    GuiLib::EditorRequest request;
    request.editorId = u"filetype"_s;
    GuiLib::SelectFromLibraryDialog dialog(request);
    dialog.show();
    auto *search = dialog.findChild<QLineEdit *>();
    QTest::keyClicks(search, u"jpeg"_s);
    EXPECT_TRUE(waitFor([&dialog] { return dialog.value().startsWith(u"JPEG"_s); })) << dialog.value();
    // The line now reads "jpeg?", which no row matches. The row chosen before must not survive as
    // the value.
    QTest::keyClicks(search, u"?"_s);
    EXPECT_TRUE(waitFor([&dialog] { return dialog.value().isEmpty(); })) << dialog.value();
}

TEST(ListDialogs, WordsThatAreTypedBeforeAPluginHasAnsweredChooseInItsList)
{
    struct SlowLibrary : IPropertyParent
    {
        // Stays unfinished until the test calls answer.
        QFuture<QStringList> configuratorData(QString) override { return answer.future(); }
        const GuiLib::Answer<QStringList> answer;
    };
    const auto library = std::make_shared<SlowLibrary>();
    GuiLib::SelectFromLibraryDialog dialog({.editorId = u"askplugin"_s, .owner = library});
    dialog.show();
    auto *search = dialog.findChild<QLineEdit *>();
    QTest::keyClicks(search, u"coated"_s);
    QTest::keyClick(search, Qt::Key_Return);
    // The match comes second, so taking simply the first row would fail, and the case differs from
    // what was typed.
    library->answer({u"Newsprint"_s, u"Coated"_s});
    EXPECT_TRUE(waitFor([&dialog] { return dialog.value() == "Coated"_L1; })) << dialog.value();
}

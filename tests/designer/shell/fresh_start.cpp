// Every test of the designer begins with an empty clipboard, no windows, no key held and no edits of another server's flows, so
// that they pass in any order.
#include "designer/widgets/designer_settings.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <QPointer>
#include <QTest>
#include <QWindow>

namespace {

class FreshStart : public testing::EmptyTestEventListener
{
    void OnTestEnd(const testing::TestInfo &) override
    {
        deleteDialogs();
        releaseModifiers();
        QGuiApplication::clipboard()->clear();
        GuiLib::writeDesignerSetting(QStringLiteral("General/EditedFlows"), {});
    }

    // After a simulated shortcut Qt takes Ctrl for held until the next input, and a list then toggles the row made current.
    static void releaseModifiers()
    {
        QWindow window;
        QTest::keyRelease(&window, Qt::Key_Control);
    }

    // Messages that a test has left open would block the next one's window.
    static void deleteDialogs()
    {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        QList<QPointer<QDialog>> dialogs;
        for (QWidget *window : QApplication::topLevelWidgets())
            dialogs << qobject_cast<QDialog *>(window);
        for (const QPointer<QDialog> &dialog : dialogs)
            delete dialog;
    }
};

[[maybe_unused]] const bool isRegistered = (testing::UnitTest::GetInstance()->listeners().Append(new FreshStart), true);

} // namespace

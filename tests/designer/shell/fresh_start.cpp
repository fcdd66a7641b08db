// Every test of the designer begins with an empty clipboard and without windows, so that they pass in any order.
#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <QPointer>

namespace {

class FreshStart : public testing::EmptyTestEventListener
{
    void OnTestEnd(const testing::TestInfo &) override
    {
        deleteDialogs();
        QGuiApplication::clipboard()->clear();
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

/*
 * Checks coroutines that await a QFuture inside a QObject. The tests keep the promises themselves,
 * so they decide when sum() or leave() may go on, and waitFor() gives the coroutine time to do so.
 */
#include "designer/widgets/await.h"
#include "support/wait.h"

#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

namespace {

struct Asker : QObject
{
    QStringList seen;

    QFuture<int> sum(QFuture<int> one, QFuture<int> other)
    {
        const auto first = co_await one;
        seen << u"first"_s;
        const auto second = co_await other;
        co_return first.value_or(-100) + second.value_or(-100);
    }
    QFuture<void> leave(QFuture<int> until)
    {
        co_await until;
        // The object dies while its own coroutine still runs. No member may be touched after this,
        // and the returned future must finish all the same.
        delete this;
    }
};

QPromise<int> begun()
{
    QPromise<int> promise;
    promise.start();
    return promise;
}

} // namespace

TEST(Await, GoesOnAfterEachAnswerAndSeesCancelledOnes)
{
    Asker asker;
    QPromise<int> one = begun();
    QFuture<int> result;
    {
        // Destroyed without finish(), this promise cancels its future. The second await then
        // yields an empty value, and the sum is 3 + -100 = -97.
        const QPromise<int> other = begun();
        result = asker.sum(one.future(), other.future());
    }
    EXPECT_TRUE(asker.seen.isEmpty());
    one.addResult(3);
    one.finish();
    EXPECT_TRUE(waitFor([&] { return result.isFinished(); }));
    EXPECT_EQ(result.result(), -97);
}

TEST(Await, EndsWithItsObject)
{
    QPromise<int> one = begun();
    QPromise<int> other = begun();
    auto asker = std::make_unique<Asker>();
    const QFuture<int> result = asker->sum(one.future(), other.future());
    asker.reset();
    one.addResult(1);
    one.finish();
    EXPECT_TRUE(waitFor([&] { return result.isFinished(); }));
    EXPECT_TRUE(result.isCanceled());

    auto *leaving = new Asker;
    QPointer<Asker> left = leaving;
    const QFuture<void> gone = leaving->leave(other.future());
    other.finish();
    EXPECT_TRUE(waitFor([&] { return !left && gone.isFinished(); }));
}

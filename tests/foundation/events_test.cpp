/*
 * Checks signals, nested progress steps, the stopwatch and the file-backed message channel through
 * their public calls. Each test builds its own objects, and the channel test gets its own folder,
 * so none depends on another. Two objects opened on one channel file stand for the two sides that
 * exchange messages.
 */
#include "foundation/errors/exception.h"
#include "foundation/events/progress.h"
#include "foundation/events/shared_channel.h"
#include "foundation/events/signal.h"
#include "foundation/events/stopwatch.h"
#include "temporary_folder.h"

#include <gtest/gtest.h>

TEST(Signal, ReachesWhoeverIsConnected)
{
    GSignal<int> signal;
    std::vector<int> got;
    std::shared_ptr<void> second;
    const auto first = signal.Connect([&](int value) {
        got.push_back(value);
        // The first handler ends the second connection while the signal is being sent. The second
        // handler must not run even for that first value, or -1 would show up in the list.
        second.reset();
    });
    second = signal.Connect([&](int) { got.push_back(-1); });
    signal.Send(1);
    signal.Send(2);
    EXPECT_EQ(got, (std::vector<int>{1, 2}));
}

TEST(ProgressCenter, FoldsNestedStepsIntoOneFraction)
{
    GProgressCenter center;
    std::vector<double> shown;
    center.onChanged = [&](double done) { shown.push_back(done); };
    // Ending a step when none is open must do no harm and report nothing, as the expected list
    // shows.
    center.EndStep();
    center.BeginStep(1);
    // The weights add up to 1.45, so the last step gets only what is left: 0.5, 0.75, then 1
    // instead of 1.45. Ending the outer step adds no second report of 1.
    for (const double weight : {0.5, 0.25, 0.7}) {
        center.BeginStep(weight);
        center.EndStep();
    }
    center.EndStep();
    EXPECT_EQ(shown, (std::vector<double>{0.5, 0.75, 1}));
    center.Abort();
    // The abort surfaces at the next BeginStep and is used up by it, so the call after that works
    // again.
    EXPECT_THROW(center.BeginStep(1), GAbortException);
    EXPECT_NO_THROW(center.BeginStep(1));
}

TEST(Stopwatch, CountsOnlyWhileItRuns)
{
    GStopwatch watch;
    watch.Start();
    // The loop waits until the clock has visibly moved, since two readings taken close together
    // may be equal.
    while (watch.Elapsed() == 0) {
    }
    watch.Stop();
    const double first = watch.Elapsed();
    watch.Stop();
    EXPECT_EQ(watch.Elapsed(), first);
    watch.Resume();
    while (watch.Elapsed() == first) {
    }
    EXPECT_GT(watch.Elapsed(), first);
    watch.Reset();
    EXPECT_EQ(watch.Elapsed(), 0);
}

TEST(SharedChannel, HoldsMessagesUntilTheyAreDrained)
{
    const TemporaryFolder folder;
    GSharedChannel::Create(folder / "channel", 50);
    GSharedChannel sender(folder / "channel");
    EXPECT_TRUE(sender.Append({7, 1, "hello"}));
    // The same text is already waiting, so PostOnce succeeds without adding a message; Drain later
    // finds just the one.
    EXPECT_TRUE(sender.PostOnce({8, 1, "hello"}));
    EXPECT_FALSE(sender.Append({7, 2, "too long"}));
    // The file begins with two little-endian 32-bit numbers, 1 and 33. The length is given because
    // the literal contains zero bytes.
    EXPECT_EQ(readAll(folder / "channel").substr(0, 8), std::string("\1\0\0\0\x21\0\0\0", 8));
    GSharedChannel owner(folder / "channel");
    EXPECT_EQ(owner.Drain(), (std::vector<GSharedChannel::Message>{{7, 1, "hello"}}));
    EXPECT_FALSE(sender.Contains(1, "hello"));
    EXPECT_THROW(GSharedChannel(folder.Write("other", "another format")), GSimpleException);
    EXPECT_THROW(GSharedChannel::GetPath("../a"), GSimpleException);
}

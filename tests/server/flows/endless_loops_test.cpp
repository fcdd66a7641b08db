/*
 * Builds small flows with FlowMaker and counts the loops that findEndlessLoops reports. The
 * expected bool is compared with a size, so a flow that loops must give exactly one finding, and
 * the others none.
 */
#include "server/flows/endless_loops.h"
#include "server/support/flow_maker.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

using namespace Qt::StringLiterals;

TEST(EndlessLoops, AreFoundWhereNothingCanEndThem)
{
    const QTemporaryDir place;
    struct Case
    {
        const char *lastFolder;
        const char *mask;
        bool leadsBack;
        bool isEndless;
    };
    // First and Last are separate elements, but with "in" they share one path, so the loop closes
    // through the disk without a connection. The mask *.pdf breaks it, because a zip file does not
    // match.
    for (const Case &each : {Case{"in", "All Files", false, true}, Case{"in", "*.pdf", false, false},
                             Case{"out", "All Files", false, false}, Case{"out", "All Files", true, true}}) {
        FlowMaker maker(u"1"_s, u"Jobs"_s);
        const auto first = maker.folder(u"First"_s, place.filePath(u"in"_s));
        const auto zip = maker.element(u"Compress"_s, u"Zip"_s);
        const auto last = maker.folder(u"Last"_s, place.filePath(QLatin1StringView(each.lastFolder)));
        setFields(maker.connect(first, zip), {{u"IncludeMask"_s, QLatin1StringView(each.mask)}});
        maker.connect(zip, last, u"Move"_s);
        if (each.leadsBack)
            maker.connect(last, first);
        EXPECT_EQ(findEndlessLoops(maker.flow()).size(), each.isEndless) << each.lastFolder << each.mask;
    }
}

TEST(EndlessLoops, FailedUploadsMayComeBack)
{
    for (const bool areSentOnesBack : {false, true}) {
        FlowMaker maker(u"1"_s, u"Jobs"_s);
        const auto in = maker.element(u"Folder"_s, u"In"_s);
        const auto sender = maker.element(u"FTPSend"_s, u"Upload"_s);
        maker.connect(in, sender);
        // The connections form a circle in both rounds; only with Success on Yes can a job that
        // was sent go round again.
        setFields(maker.connect(sender, in, u"TrafficLight"_s), {{u"Success"_s, areSentOnesBack ? u"Yes"_s : u"No"_s}});
        EXPECT_EQ(findEndlessLoops(maker.flow()).size(), areSentOnesBack);
    }
}

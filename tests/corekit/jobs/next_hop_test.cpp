/*
 * Checks which step a job takes next, given the folder it lies in, the way it has chosen and the
 * element that reports it. One small flow is built and frozen, and all the cases share it. Each
 * case turns its job into a ticket, passes that with the flow and the finder to withNextAction,
 * and compares a short text made from the result with the expected one. The counts file has to be
 * set before the first ticket is made.
 */
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/tickets/count_manager.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

// The ids of the elements are their names, and those of connections the names of both ends. "Shared", "Hot" and "Last" have
// one folder.
class JobFlow
{
public:
    JobFlow()
    {
        // Tickets with the flowId "1" belong to this flow, and the cases with "2" stand for jobs
        // of another one.
        m_flow->setId(u"1"_s);
        for (const QString &name : {u"In"_s, u"Out"_s, u"Shared"_s, u"Hot"_s, u"Last"_s, u"Put off"_s})
            addElement(u"Folder"_s, name);
        for (const QString &type : {u"Checkpoint"_s, u"Compress"_s, u"Uncompress"_s, u"ProblemFilesFolder"_s, u"Application"_s})
            addElement(type, type);
        // addElement has given these two folders of their own, "/jobs/Hot" and "/jobs/Last", which
        // are replaced here. "Hot" has a connection onward and "Last" has none, and the cases that
        // send a job to either of them expect different arrivals.
        m_flow->getFlowObject(u"Hot"_s).getField(u"Path"_s).setValue(u"/jobs/Shared"_s);
        m_flow->getFlowObject(u"Last"_s).getField(u"Path"_s).setValue(u"/jobs/Shared"_s);
        // "In>Gone" leads to an element that is never added. "In>Last" and "Compress>Last" are
        // left out on purpose: cases choose them as ways that the flow doesn't have, so adding
        // them here would change what those cases test.
        for (const QString &name : {u"In>Out"_s, u"In>Put off"_s, u"In>Gone"_s, u"In>Uncompress"_s, u"Uncompress>Out"_s,
                                    u"Out>Last"_s, u"Shared>Last"_s, u"Hot>Last"_s, u"Compress>Out"_s, u"Put off>Last"_s})
            connect(name);
        // The first is held itself. The second is the only way out of "Uncompress", so a job going
        // over "In>Uncompress" is expected to be held although that connection is not.
        for (const QString &held : {u"In>Put off"_s, u"Uncompress>Out"_s})
            m_flow->getFlowObject(held).getField(u"Hold"_s).setValue(u"Yes"_s);
        // Comes after all changes, as the cases are given this result and not m_flow.
        frozen = m_flow->freeze();
    }

    FlowPtr frozen;

private:
    void addElement(const QString &type, const QString &name)
    {
        FlowObject element = FlowStaticInfoManager::instance().getStaticObject(type).copy();
        element.setProperty(u"Id"_s, name);
        // Not every type needs to have a folder, so the path is set only where the field exists.
        if (element.hasField(u"Path"_s))
            element.getField(u"Path"_s).setValue(u"/jobs/"_s + name);
        m_flow->createFlowObject(element);
    }

    void connect(const QString &name)
    {
        FlowObject connection = FlowStaticInfoManager::instance().getStaticConnection(u"Folder"_s, u"Filter"_s).copy();
        connection.setProperty(u"Id"_s, name);
        // The name is split at ">": "In>Put off" gives the source "In" and the destination "Put
        // off".
        connection.setSourceId(name.section(u'>', 0, 0));
        connection.setDestinationId(name.section(u'>', 1));
        m_flow->createFlowObject(connection);
    }

    std::shared_ptr<Flow> m_flow = Flow::createEmptyFlow(u"Jobs"_s);
};

// A job that waits in "In" for "Out". Each case says what is different.
struct Job
{
    IJTState state = IJTState::Waiting;
    QString folder = u"/jobs/In"_s;
    QString way = u"In>Out"_s;

    // Where it lay when it chose that way.
    QString decidedIn = u"/jobs/In"_s;
    // Follows the way unless a case sets it: with only .way = "In>Last" this is "In>Last" too. It
    // must stay declared after way, since defaults are filled in by order of declaration. The
    // folders don't follow each other like this.
    QString connection = way;
    QString flowId = u"1"_s;
    bool hasLeft = false;
    // Changes the outcome when the chosen connection is missing: for "In>Last" the job arrives at
    // "In" either way, but with siblings the action also carries "RemovedConnection".
    bool hasSiblings = false;
    bool isTakenIn = false;

    IJT ticket() const
    {
        // The ticket starts in decidedIn and gets its way there. Only then is the file name
        // changed to the one in folder, so a job can lie elsewhere than where it decided, as in
        // the case of the one moved by hand.
        IJT ticket = IJT::createIJT(decidedIn + u"/a.pdf"_s, flowId, u"Jobs"_s);
        ticket.setNextAction(way.section(u'>', 0, 0), way.section(u'>', 1), u"Folder"_s);
        ticket.setCopiedForConnection(connection);
        // Every job has this entry. The case with an empty way expects an arrival at "Compress",
        // which nothing else in that job names.
        ticket.addOccurrence({.type = u"Produced"_s, .elementId = u"Compress"_s});
        ticket.setActiveFileName(folder + u"/a.pdf"_s);
        if (isTakenIn) {
            // The copy must be made before the name changes, as it still has the file in its
            // former folder when keepHomeOf gets it.
            const IJT before = ticket;
            ticket.setActiveFileName(u"/taken/a.pdf"_s);
            ticket.keepHomeOf(before);
        }
        ticket.setState(state);
        ticket.setLeftFlow(hasLeft);
        ticket.setHasSiblings(hasSiblings);
        return ticket;
    }
};

// Puts the result into one line, so that a case can expect target, kind, hold and info at once.
// The parts have a fixed order, as in "Uncompress as decided, held", and the comparison is exact.
QString describe(const IJT &next)
{
    if (next.isNull())
        return u"nothing"_s;
    const IJTAction action = next.getActiveAction();
    // The number 1 tells a decision the ticket brought along from a newly made one. The plain job
    // gives "Out as decided", but with the connection "Former" it gives just "Out", though both go
    // to the same element. Arrivals never get this addition.
    QString text = action.elementId();
    if (next.getActiveActionType() == IJTAction::arrivalType)
        text.prepend(u"arrives at "_s);
    else if (action.number() == 1)
        text += u" as decided"_s;
    if (next.isHeld())
        text += u", held"_s;
    const QString info = action.getProperty(u"Info"_s);
    return info.isEmpty() ? text : text + u", "_s + info;
}

} // namespace

TEST(NextHop, FollowsFromWhereTheJobLiesAndWhatItHasChosen)
{
    using enum IJTState;
    const QTemporaryDir root;
    // The folder is declared first and so lasts until the test ends, since QTemporaryDir deletes
    // it when destroyed. If the file can't be set, the test stops here.
    ASSERT_TRUE(CountManager::instance().setFileName(root.filePath(u"CountSettings.xml"_s)));
    const JobFlow flow;
    const struct
    {
        const char *name;
        // Empty braces give the default job. Named fields must be in the order in which Job
        // declares them, or the case doesn't compile.
        Job job;

        // The element whose folder reports the job, if one does.
        QString finder;
        QString next;
    } cases[] = {
        {"it goes over the connection that it has chosen", {}, {}, u"Out as decided"_s},
        {"its connection was put on hold", {.way = u"In>Put off"_s}, {}, u"Put off as decided, held"_s},
        {"all that leaves the element is on hold", {.way = u"In>Uncompress"_s}, {}, u"Uncompress as decided, held"_s},
        {"its connection was drawn anew", {.connection = u"Former"_s}, {}, u"Out"_s},
        {"its connection leads elsewhere now", {.way = u"In>Last"_s, .connection = u"In>Out"_s}, {}, u"Out"_s},
        {"its connection was removed", {.way = u"In>Last"_s}, {}, u"arrives at In"_s},
        {"the element behind it was removed", {.way = u"In>Gone"_s}, {}, u"arrives at In"_s},
        {"copies of it went over the others",
         {.way = u"In>Last"_s, .hasSiblings = true},
         {},
         u"arrives at In, RemovedConnection"_s},
        {"a tool has made it, and is connected no more", {.way = u"Compress>Last"_s}, {}, u"arrives at In, RemovedConnection"_s},
        {"the like, but of another flow", {.way = u"Compress>Last"_s, .flowId = u"2"_s}, u"In"_s, u"arrives at In"_s},
        {"it had chosen in another flow", {.flowId = u"2"_s}, u"In"_s, u"arrives at In"_s},
        {"its finder shares the folder",
         {.folder = u"/jobs/Shared"_s, .way = u"Shared>Out"_s, .decidedIn = u"/jobs/Shared"_s},
         u"Hot"_s,
         u"arrives at Hot"_s},
        {"people decide at a checkpoint",
         {.folder = u"/jobs/Checkpoint"_s, .way = u"Checkpoint>Out"_s, .decidedIn = u"/jobs/Checkpoint"_s},
         {},
         u"nothing"_s},
        {"somebody has moved it by hand", {.folder = u"/jobs/Out"_s}, u"Out"_s, u"arrives at Out"_s},
        {"it was over, and somebody has put it back", {.hasLeft = true}, u"In"_s, u"arrives at In"_s},
        {"it is over", {.state = New, .folder = u"/archive"_s, .hasLeft = true}, {}, u"nothing"_s},
        {"it was sent to one of two elements with one folder",
         {.state = New, .folder = u"/jobs/Shared"_s, .way = u"In>Hot"_s},
         u"Shared"_s,
         u"arrives at Hot"_s},
        {"it was delivered to a last folder that others watch",
         {.state = New, .folder = u"/jobs/Shared"_s, .way = u"In>Last"_s},
         u"Shared"_s,
         u"arrives at Shared"_s},
        {"another flow has sent it to an element of that number",
         {.state = New, .folder = u"/jobs/Shared"_s, .way = u"In>Hot"_s, .flowId = u"2"_s},
         u"Shared"_s,
         u"arrives at Shared"_s},
        {"it failed there and was put back",
         {.state = EndedBadly, .folder = u"/jobs/Shared"_s, .way = u"In>Hot"_s},
         u"Shared"_s,
         u"arrives at Shared"_s},
        {"it was sent elsewhere", {.state = New, .way = u"In>Out"_s}, u"In"_s, u"arrives at In"_s},
        {"a tool hands it to an application",
         {.state = New, .way = u"In>Compress"_s},
         u"Application"_s,
         u"arrives at Application"_s},
        {"it is a problem job",
         {.state = EndedBadly, .folder = u"/jobs/Problems"_s},
         u"ProblemFilesFolder"_s,
         u"arrives at ProblemFilesFolder, ProblemFilesFolder"_s},
        {"no folder will report it", {.state = New, .folder = u"/tool"_s}, {}, u"arrives at Out"_s},
        {"the same, and it was sent nowhere yet", {.state = New, .folder = u"/tool"_s, .way = {}}, {}, u"arrives at Compress"_s},
        {"its file was taken in", {.state = New, .isTakenIn = true}, {}, u"arrives at Out"_s},
        {"its folder will report it", {.state = New}, {}, u"nothing"_s},
        {"it has failed", {.state = EndedBadly, .folder = u"/tool"_s}, {}, u"nothing"_s},
    };
    // The finder is looked up even when its name is empty, so getFlowObject has to cope with an id
    // that no element has. The case's name is printed on failure, and the remaining cases still
    // run.
    for (const auto &[name, job, finder, next] : cases)
        EXPECT_EQ(describe(withNextAction(job.ticket(), *flow.frozen, flow.frozen->getFlowObject(finder))), next) << name;
}

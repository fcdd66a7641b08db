/*
 * Builds sample flows in code. In each function a FlowBuilder takes the elements with their
 * positions and fields, the objects it returns are then joined by connections, and the finished
 * flow is handed out. Two flows resemble real work in a print shop, one is the smallest useful
 * pair of folders, and one is a grid whose size the caller chooses.
 */
#include "designer/stand_in/example_flows.h"

#include "designer/wizard/flow_builder.h"

using namespace Qt::StringLiterals;

using Pictora::FlowBuilder;
using ZECore::Flow;
using ZECore::FlowObject;

namespace {

std::shared_ptr<Flow> proofing()
{
    FlowBuilder flow(u"Proofing"_s);
    const auto folder = [&](const char *name, QPoint at) {
        return flow.add(u"Folder"_s, at, {{u"Name"_s, QLatin1String(name)}});
    };
    const FlowObject submit = flow.add(u"SubmitPoint"_s, {48, 64}, {{u"Name"_s, u"Web to print"_s}});
    const FlowObject mail = flow.add(u"MailReceive"_s, {48, 224}, {{u"Name"_s, u"jobs@printshop"_s}});
    const FlowObject incoming = folder("Incoming", {208, 144});
    const FlowObject unpack = flow.add(u"Uncompress"_s, {336, 144});
    const FlowObject sorted = folder("Unpacked", {464, 144});
    const FlowObject check = flow.add(u"Checkpoint"_s, {624, 64}, {{u"Name"_s, u"Approve proof"_s}});
    const FlowObject approved = folder("Approved", {784, 64});
    const FlowObject corrections = folder("Corrections", {784, 176});
    const FlowObject office = folder("Office files", {624, 256});
    const FlowObject send = flow.add(u"FTPSend"_s, {944, 64}, {{u"Name"_s, u"Plate setter"_s}});
    const FlowObject done = folder("Sent", {1104, 32});
    const FlowObject failed = folder("Not sent", {1104, 128});
    const FlowObject notify = flow.add(u"MailSend"_s, {944, 176}, {{u"Name"_s, u"Ask customer"_s}});
    const FlowObject archive = flow.add(u"ArchiveHierarchy"_s, {784, 304}, {{u"Name"_s, u"Archive"_s}});
    // Serves the connections that need a curve and nothing else; those with further fields spell
    // out the whole set.
    const auto bend = [](int factor) { return FlowBuilder::Fields{{u"CorneringFactor"_s, QString::number(factor)}}; };
    flow.connect(submit, incoming, bend(90));
    flow.connect(mail, incoming, bend(90));
    flow.connect(incoming, unpack);
    flow.connect(unpack, sorted);
    // Two connections leave "Unpacked": this one has a mask for PDF documents, while the one to
    // "Office files" is on hold from the start.
    flow.connect(
        sorted, check,
        {{u"CorneringFactor"_s, u"-90"_s},
         {u"Name"_s, u"PDF"_s},
         {u"IncludeMask"_s, u"<ValueDescription Type=\"types\"><Value>PDF document (*.pdf)</Value></ValueDescription>"_s}});
    flow.connect(sorted, office, {{u"CorneringFactor"_s, u"-90"_s}, {u"Hold"_s, u"Yes"_s}});
    flow.connect(check, approved, {{u"Name"_s, u"OK"_s}});
    flow.connect(check, corrections, bend(-90));
    flow.connect(approved, send);
    // Each of the two ways out of the sender switches off one outcome, so "Sent" is left with the
    // successes and "Not sent" with the errors.
    flow.connect(send, done, {{u"CorneringFactor"_s, u"40"_s}, {u"Error"_s, u"No"_s}});
    flow.connect(send, failed, {{u"CorneringFactor"_s, u"-40"_s}, {u"Success"_s, u"No"_s}});
    flow.connect(corrections, notify);
    flow.connect(office, archive, bend(60));
    return flow.flow();
}

std::shared_ptr<Flow> archiving()
{
    // The flow consists of two chains that don't touch: one from the hot folder through
    // compression to the archive, the other from the problem files to a folder.
    FlowBuilder flow(u"Archive old jobs"_s);
    const FlowObject hot = flow.add(u"SubmitHierarchy"_s, {64, 96}, {{u"Name"_s, u"Finished work"_s}});
    const FlowObject zip = flow.add(u"Compress"_s, {208, 96});
    const FlowObject archive = flow.add(u"Folder"_s, {352, 96}, {{u"Name"_s, u"Archive"_s}});
    const FlowObject problems = flow.add(u"ProblemFilesFolder"_s, {64, 224});
    const FlowObject look = flow.add(u"Folder"_s, {208, 224}, {{u"Name"_s, u"To look at"_s}});
    flow.connect(hot, zip);
    flow.connect(zip, archive);
    flow.connect(problems, look);
    return flow.flow();
}

} // namespace

std::shared_ptr<Flow> twoFolders(const QString &name)
{
    FlowBuilder flow(name);
    const FlowObject in = flow.add(u"Folder"_s, {64, 96}, {{u"Name"_s, u"In"_s}});
    const FlowObject out = flow.add(u"Folder"_s, {256, 96}, {{u"Name"_s, u"Out"_s}});
    flow.connect(in, out);
    return flow.flow();
}

std::shared_ptr<Flow> largeFlow(const QString &name, int elements)
{
    FlowBuilder flow(name);
    const int columns = 50;
    // Holds all elements added so far, not just those of the current row, so that an index less 50
    // finds the element directly above.
    QList<FlowObject> row;
    for (int i = 0; i < elements; ++i) {
        // Element 53 stands in column 3 of the second row, at 32 + 3 * 112 = 368 and 32 + 96 =
        // 128, and is called "Folder 54".
        const FlowObject one =
            flow.add(u"Folder"_s, {32 + i % columns * 112, 32 + i / columns * 96}, {{u"Name"_s, u"Folder %1"_s.arg(i + 1)}});
        // The first element of a row has no left neighbour to connect. This also keeps last() away
        // from the empty list at element 0.
        if (i % columns)
            flow.connect(row.last(), one, {{u"CorneringFactor"_s, QString::number(i % 3 * 45)}});
        // From the second row on, every index divisible by 3 is also reached from above: 51 is
        // connected from 1.
        if (i >= columns && i % 3 == 0)
            flow.connect(row[i - columns], one);
        row << one;
    }
    return flow.flow();
}

QList<std::shared_ptr<Flow>> exampleFlows()
{
    return {proofing(), archiving(), twoFolders(u"Two folders"_s)};
}

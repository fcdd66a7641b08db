#include "designer/stand_in/example_flows.h"

#include "designer/wizard/flow_builder.h"

using Pictora::FlowBuilder;
using ZECore::Flow;
using ZECore::FlowObject;

namespace {

std::shared_ptr<Flow> proofing()
{
    FlowBuilder flow(QStringLiteral("Proofing"));
    const auto folder = [&](const char *name, QPoint at) {
        return flow.add(QStringLiteral("Folder"), at, {{QStringLiteral("Name"), QLatin1String(name)}});
    };
    const FlowObject submit =
        flow.add(QStringLiteral("SubmitPoint"), {48, 64}, {{QStringLiteral("Name"), QStringLiteral("Web to print")}});
    const FlowObject mail =
        flow.add(QStringLiteral("MailReceive"), {48, 224}, {{QStringLiteral("Name"), QStringLiteral("jobs@printshop")}});
    const FlowObject incoming = folder("Incoming", {208, 144});
    const FlowObject unpack = flow.add(QStringLiteral("Uncompress"), {336, 144});
    const FlowObject sorted = folder("Unpacked", {464, 144});
    const FlowObject check =
        flow.add(QStringLiteral("Checkpoint"), {624, 64}, {{QStringLiteral("Name"), QStringLiteral("Approve proof")}});
    const FlowObject approved = folder("Approved", {784, 64});
    const FlowObject corrections = folder("Corrections", {784, 176});
    const FlowObject office = folder("Office files", {624, 256});
    const FlowObject send =
        flow.add(QStringLiteral("FTPSend"), {944, 64}, {{QStringLiteral("Name"), QStringLiteral("Plate setter")}});
    const FlowObject done = folder("Sent", {1104, 32});
    const FlowObject failed = folder("Not sent", {1104, 128});
    const FlowObject notify =
        flow.add(QStringLiteral("MailSend"), {944, 176}, {{QStringLiteral("Name"), QStringLiteral("Ask customer")}});
    const FlowObject archive =
        flow.add(QStringLiteral("ArchiveHierarchy"), {784, 304}, {{QStringLiteral("Name"), QStringLiteral("Archive")}});
    const auto bend = [](int factor) {
        return FlowBuilder::Fields{{QStringLiteral("CorneringFactor"), QString::number(factor)}};
    };
    flow.connect(submit, incoming, bend(90));
    flow.connect(mail, incoming, bend(90));
    flow.connect(incoming, unpack);
    flow.connect(unpack, sorted);
    flow.connect(sorted, check,
                 {{QStringLiteral("CorneringFactor"), QStringLiteral("-90")},
                  {QStringLiteral("Name"), QStringLiteral("PDF")},
                  {QStringLiteral("IncludeMask"),
                   QStringLiteral("<ValueDescription Type=\"types\"><Value>PDF document (*.pdf)</Value></ValueDescription>")}});
    flow.connect(sorted, office,
                 {{QStringLiteral("CorneringFactor"), QStringLiteral("-90")}, {QStringLiteral("Hold"), QStringLiteral("Yes")}});
    flow.connect(check, approved, {{QStringLiteral("Name"), QStringLiteral("OK")}});
    flow.connect(check, corrections, bend(-90));
    flow.connect(approved, send);
    flow.connect(send, done,
                 {{QStringLiteral("CorneringFactor"), QStringLiteral("40")}, {QStringLiteral("Error"), QStringLiteral("No")}});
    flow.connect(send, failed,
                 {{QStringLiteral("CorneringFactor"), QStringLiteral("-40")}, {QStringLiteral("Success"), QStringLiteral("No")}});
    flow.connect(corrections, notify);
    flow.connect(office, archive, bend(60));
    return flow.flow();
}

std::shared_ptr<Flow> archiving()
{
    FlowBuilder flow(QStringLiteral("Archive old jobs"));
    const FlowObject hot =
        flow.add(QStringLiteral("SubmitHierarchy"), {64, 96}, {{QStringLiteral("Name"), QStringLiteral("Finished work")}});
    const FlowObject zip = flow.add(QStringLiteral("Compress"), {208, 96});
    const FlowObject archive =
        flow.add(QStringLiteral("Folder"), {352, 96}, {{QStringLiteral("Name"), QStringLiteral("Archive")}});
    const FlowObject problems = flow.add(QStringLiteral("ProblemFilesFolder"), {64, 224});
    const FlowObject look =
        flow.add(QStringLiteral("Folder"), {208, 224}, {{QStringLiteral("Name"), QStringLiteral("To look at")}});
    flow.connect(hot, zip);
    flow.connect(zip, archive);
    flow.connect(problems, look);
    return flow.flow();
}

} // namespace

std::shared_ptr<Flow> twoFolders(const QString &name)
{
    FlowBuilder flow(name);
    const FlowObject in = flow.add(QStringLiteral("Folder"), {64, 96}, {{QStringLiteral("Name"), QStringLiteral("In")}});
    const FlowObject out = flow.add(QStringLiteral("Folder"), {256, 96}, {{QStringLiteral("Name"), QStringLiteral("Out")}});
    flow.connect(in, out);
    return flow.flow();
}

std::shared_ptr<Flow> largeFlow(const QString &name, int elements)
{
    FlowBuilder flow(name);
    const int columns = 50;
    QList<FlowObject> row;
    for (int i = 0; i < elements; ++i) {
        const FlowObject one = flow.add(QStringLiteral("Folder"), {32 + i % columns * 112, 32 + i / columns * 96},
                                        {{QStringLiteral("Name"), QStringLiteral("Folder %1").arg(i + 1)}});
        if (i % columns)
            flow.connect(row.last(), one, {{QStringLiteral("CorneringFactor"), QString::number(i % 3 * 45)}});
        if (i >= columns && i % 3 == 0)
            flow.connect(row[i - columns], one);
        row << one;
    }
    return flow.flow();
}

QList<std::shared_ptr<Flow>> exampleFlows()
{
    return {proofing(), archiving(), twoFolders(QStringLiteral("Two folders"))};
}

/*
 * Builds lists of designer requests from flows, files and jobs, hands them to the base collector
 * and gives the caller futures for the answers; saveMessage alone gives none. A request carries
 * its data as XML and, where an answer is wanted, a callback that picks the texts out of that
 * answer and completes the future. The overrides that send, check and abort wait for the
 * connection's futures, so they block the thread they run on. Progress goes to the dialog, and its
 * Cancel comes back through the abortRequest signal.
 */
#include "designer/connection/request_collector.h"

#include "corekit/text/cdata_fixer.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/widgets/background.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

using ZECore::BasicRequest;
using ZECore::JobInfoRecord;
using ZECore::RequestType;
using ZECore::XmlNode;

namespace {

// A request of the designer: what it sends, and whom it answers. One that is dropped unanswered cancels its future.
class DesignerRequest : public BasicRequest
{
public:
    DesignerRequest(RequestType type, const QString &caption, XmlNode data, BasicRequest *parent = nullptr)
        : BasicRequest(type, parent), caption(caption), m_data(std::move(data))
    {
    }

    void fillRequestData(XmlNode &request) const override { request.children.push_back(m_data); }
    void processRelults(const XmlNode &answer) override
    {
        // Stays empty for submit, validate and message requests, and calling an empty
        // std::function would throw.
        if (answered)
            answered(answer);
    }

    const QString caption;
    std::function<void(const XmlNode &answer)> answered;

private:
    const XmlNode m_data;
};

XmlNode dataNode()
{
    return {u"Data"_s};
}

// Writes both elements even for a default FlowText; an empty text is then left a plain element
// instead of a CDATA section.
void addFlow(XmlNode &data, const FlowText &flow)
{
    data.add(u"FlowId"_s, flow.id);
    data.add(u"FlowXml"_s, flow.xml).cdata = !flow.xml.isEmpty();
}

// Gives a null string when either the Result element or the named child is absent, so callers need
// no check of their own.
QString resultText(const XmlNode &answer, const char *name)
{
    const XmlNode *result = answer.child(u"Result"_s);
    const XmlNode *text = result ? result->child(QLatin1String(name)) : nullptr;
    return text ? text->text : QString();
}

// Takes long for large flows.
SubmitAnswer decoded(const SubmitAnswer &answer)
{
    // Decoded once and used twice: as the text that is handed on and as the source of the parsed
    // flow.
    const QString flow = ZECore::CDATAFixer::decodeCDATASection(answer.outputFlowXml);
    return {flow, ZECore::CDATAFixer::decodeCDATASection(answer.resultXml), ZECore::Flow::openFromString(flow)};
}

QString quoted(const QString &name)
{
    return u'\'' + name + u'\'';
}

// The parent owns the request to submit, and that one the request to validate.
void addSubmission(const FlowText &flow, const QString &caption, BasicRequest *parent)
{
    XmlNode data = dataNode();
    addFlow(data, flow);
    auto *submit = new DesignerRequest(RequestType::SubmitFlow, caption, data, parent);
    XmlNode nothing = dataNode();
    // The validate request gets empty flow fields; the id and the text travel only in the submit
    // request above it.
    addFlow(nothing, {});
    new DesignerRequest(RequestType::ValidateFlow, caption, nothing, submit);
}

SubmitAnswer submitAnswer(const XmlNode &answer)
{
    return {resultText(answer, "OutputFlowXml"), resultText(answer, "SubmitResultXml")};
}

// An empty text means that the type is not announced: showRequestProgress then leaves the dialog
// as it is, as for JobsInfo and SaveMessage.
QString actionOf(RequestType type)
{
    switch (type) {
    case RequestType::ValidateFlow:
        return RequestCollector::tr("validating flow");
    case RequestType::SubmitFlow:
        return RequestCollector::tr("submitting flow");
    case RequestType::StartFlow:
        return RequestCollector::tr("activating flow");
    case RequestType::ImportFlow:
        return RequestCollector::tr("importing flow");
    default:
        return {};
    }
}

} // namespace

RequestCollector::RequestCollector(OstrelConnection &connection, ServerOperationDialog &dialog)
    : m_connection(connection), m_dialog(dialog)
{
    connect(&dialog, &ServerOperationDialog::abortRequest, this, &BasicRequestCollector::abortRequest);
}

RequestCollector::~RequestCollector()
{
    m_connection.abort(); // the thread may wait for an answer that never comes
    // Called here because the overrides of this class can no longer be reached once the base
    // destructor runs.
    shutDown();
}

QList<QFuture<StartAnswer>> RequestCollector::startFlows(const QList<FlowText> &flows)
{
    QList<QFuture<StartAnswer>> answers;
    std::vector<std::unique_ptr<BasicRequest>> requests;
    for (const FlowText &flow : flows) {
        XmlNode data = dataNode();
        data.add(u"FlowId"_s, flow.id);
        QString caption = quoted(flow.name);
        // The answer of this flow is appended further down, hence the + 1: the second of three
        // flows named A gets "'A', 2 of 3". A single flow gets no count.
        if (flows.size() > 1)
            caption += tr(", %1 of %2").arg(answers.size() + 1).arg(flows.size());
        auto start = std::make_unique<DesignerRequest>(RequestType::StartFlow, caption, data);
        addSubmission(flow, caption, start.get());
        const GuiLib::Answer<StartAnswer> done;
        // The raw pointer cannot dangle, since the request owns the callback that holds it. A
        // shared owner in there would keep the request alive for ever, and its future would never
        // be cancelled.
        start->answered = [done, request = start.get()](const XmlNode &answer) {
            // The submit request is the child of the start request, so its answer is nested in
            // this one. When it is absent, the caller still learns whether the start succeeded,
            // with empty texts beside it.
            const XmlNode *submit = answer.child(u"Request"_s);
            done({request->getState() == ZECore::RequestState::Finished, submit ? submitAnswer(*submit) : SubmitAnswer()});
        };
        // The continuation is skipped when the request was dropped unanswered, and the future
        // returned here is then cancelled too.
        answers << done.future().then(GuiLib::backgroundThreads(), [](const StartAnswer &answer) {
            return StartAnswer{answer.started, decoded(answer.submitted)};
        });
        requests.push_back(std::move(start));
    }
    // Callbacks and futures have to be set up before this, since the requests are given away here.
    // All flows go in one call, and the answers keep the order of the flows.
    addRequests(std::move(requests));
    return answers;
}

QList<QFuture<SubmitAnswer>> RequestCollector::importFlows(const QStringList &paths)
{
    QList<QFuture<SubmitAnswer>> answers;
    std::vector<std::unique_ptr<BasicRequest>> requests;
    for (const QString &path : paths) {
        XmlNode data = dataNode();
        data.add(u"FlowPath"_s, path);
        // Only the file name is shown: "/in/a.xml" becomes "'a.xml'".
        auto request = std::make_unique<DesignerRequest>(RequestType::ImportFlow, quoted(QFileInfo(path).fileName()), data);
        const GuiLib::Answer<SubmitAnswer> done;
        request->answered = [done](const XmlNode &answer) {
            // The parsed flow stays null here; decoded() fills it in.
            done({resultText(answer, "ImportedFlowXml"), resultText(answer, "ImportResultXml")});
        };
        answers << done.future().then(GuiLib::backgroundThreads(), decoded);
        requests.push_back(std::move(request));
    }
    addRequests(std::move(requests));
    return answers;
}

QFuture<QList<JobInfoRecord>> RequestCollector::jobsInfo(const QStringList &jobPaths,
                                                         const QList<ZECore::JobInfoPair> &customColumns)
{
    XmlNode data = dataNode();
    XmlNode jobs{u"JobPrefixList"_s};
    XmlNode columns{u"CustomDataList"_s};
    for (const QString &path : jobPaths)
        jobs.add(u"JobPath"_s, path);
    for (const ZECore::JobInfoPair &column : customColumns) {
        // The entry is filled before the next one is added to the same list.
        XmlNode &entry = columns.add(u"CustomData"_s);
        entry.add(u"EditorType"_s, column.editorType);
        entry.add(u"Expression"_s, column.expression);
    }
    // Copies both lists, so they have to be complete by now.
    data.children = {jobs, columns};

    auto request = std::make_unique<DesignerRequest>(RequestType::JobsInfo, QString(), data);
    const GuiLib::Answer<QList<JobInfoRecord>> done;
    request->answered = [done](const XmlNode &answer) {
        const XmlNode *result = answer.child(u"Result"_s);
        const XmlNode *list = result ? result->child(u"JobInfoList"_s) : nullptr;
        // Without a list the request stays unanswered, which cancels the future once the request
        // is destroyed. A list without records is a valid answer and gives an empty result.
        if (!list)
            return;
        QList<JobInfoRecord> records;
        for (const XmlNode &record : list->children)
            records << JobInfoRecord::fromXml(record);
        done(records);
    };
    std::vector<std::unique_ptr<BasicRequest>> requests;
    requests.push_back(std::move(request));
    addRequests(std::move(requests));
    return done.future();
}

void RequestCollector::saveMessage(const QString &text, const QStringList &arguments)
{
    XmlNode data = dataNode();
    data.add(u"MessageStr"_s, text);
    // Filled in place, before the data is copied into the request.
    XmlNode &list = data.add(u"ArgumentList"_s);
    for (const QString &argument : arguments)
        list.add(u"ArgumentStr"_s, argument);
    std::vector<std::unique_ptr<BasicRequest>> requests;
    requests.push_back(std::make_unique<DesignerRequest>(RequestType::SaveMessage, QString(), data));
    addRequests(std::move(requests));
}

namespace {

// The collector's own thread may wait for the answer.
bool waitFor(const QFuture<QString> &future, QString &answer)
{
    // waitForFinished() is not const, so it needs a copy, which shares the state of the original.
    QFuture<QString> waiting = future;
    waiting.waitForFinished();
    // A failed call leaves the caller's answer untouched.
    if (waiting.isCanceled() || !waiting.resultCount())
        return false;
    answer = waiting.result();
    return true;
}

} // namespace

bool RequestCollector::sendRequestXml(const QString &xml, QString &answer)
{
    return waitFor(m_connection.sendDesignerRequest(xml), answer);
}

bool RequestCollector::checkRequestsStatus(const QList<int> &ids, QString &answer)
{
    return waitFor(m_connection.checkRequestStatus(ids), answer);
}

bool RequestCollector::abortRequests(const QList<int> &ids, QString &answer)
{
    return waitFor(m_connection.abortDesignerRequest(ids), answer);
}

void RequestCollector::showProgress()
{
    showProgressMessage(tr("waiting for the server"), {}, false);
}

// Names the request that the server is working on, not those that still wait behind it. Cancel stays in reach until the last one
// is complete.
void RequestCollector::showRequestProgress(const BasicRequest &request, const QString &status, bool /*hide*/)
{
    // The caption exists only in our own class, so a request of another class is passed over.
    const auto *ours = dynamic_cast<const DesignerRequest *>(&request);
    const bool isInWork = request.getState() == ZECore::RequestState::Running;
    // Gives a line such as "activating flow 'A', 2 of 3".
    if (ours && isInWork && !actionOf(request.getType()).isEmpty())
        showProgressMessage(actionOf(request.getType()) + u' ' + ours->caption, status, false);
}

void RequestCollector::showProgressMessage(const QString &action, const QString &status, bool hide)
{
    m_dialog.showRequestProgress(action, status, hide);
}

void RequestCollector::hideProgress()
{
    m_dialog.showRequestProgress({}, {}, true);
}

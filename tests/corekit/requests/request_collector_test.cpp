/*
 * Drives the request collector against a pretend server in the same process. ask() hands over a
 * batch, sendRequestXml() keeps its XML, and status polls are answered from that XML until the
 * states are final. Question notes its outcome as a state and a result text, such as "4 done", and
 * the tests compare the list of these. The atomics let a test steer the pretend server while the
 * collector polls it.
 */
#include "corekit/requests/basic_request_collector.h"
#include "corekit/requests/job_info_record.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QCoreApplication>

using namespace ZECore;

namespace {

struct Question : BasicRequest
{
    Question(RequestType type, QStringList &answers) : BasicRequest(type), answers(answers) {}
    void fillRequestData(XmlNode &request) const override { request.add("Data").add("FlowId", "12"); }
    void processRelults(const XmlNode &answer) override
    {
        const XmlNode *result = answer.child("Result");
        answers.append(QString::number(int(getState())) + ' ' + (result ? result->text : QString("none")));
    }
    QStringList &answers;
};

// Answers each request at the second question; ids that it is told to forget are missing in its answers.
struct Collector : BasicRequestCollector
{
    // This has to happen here: once this destructor is through, the overrides and members that
    // polling uses are gone, and the base class can no longer reach them.
    ~Collector() override { shutDown(); }
    bool sendRequestXml(const QString &xml, QString &) override
    {
        list = *XmlNode::parse(xml.toUtf8());
        return isThere;
    }
    bool checkRequestsStatus(const QList<int> &ids, QString &answer) override
    {
        ++polls;
        XmlNode status{"StatusList"};
        for (const XmlNode &request : list.children) {
            if (ids.contains(request.attribute("Id").toInt()) && request.attribute("Type") != forgottenType)
                status.children.push_back(answered(request));
        }
        answer = status.toXml(0);
        return true;
    }
    XmlNode answered(const XmlNode &request) const
    {
        XmlNode answer{"Request"};
        answer.attributes = request.attributes;
        // The first poll reports "3" and later ones "4", unless isSlow holds the state at "3". An
        // abort puts "5" in place of both.
        const char *state = polls > 1 && !isSlow ? "4" : "3";
        answer.add("Status", "working").setAttribute("State", isAborted ? "5" : state);
        for (const XmlNode &child : request.children) {
            if (child.name == u"Request")
                answer.children.push_back(answered(child));
        }
        answer.add("Result", "done");
        return answer;
    }
    // An assignment, not a comparison: it notes the abort for the next poll and returns true as
    // success.
    bool abortRequests(const QList<int> &, QString &) override { return isAborted = true; }
    void showProgress() override { isShown = true; }
    void showRequestProgress(const BasicRequest &, const QString &, bool) override {}
    void showProgressMessage(const QString &, const QString &, bool) override {}
    void hideProgress() override { isShown = false; }

    template<typename... Requests>
    void ask(Requests... requests)
    {
        std::vector<std::unique_ptr<BasicRequest>> batch;
        (batch.emplace_back(requests), ...);
        addRequests(std::move(batch));
    }

    XmlNode list;
    QString forgottenType;
    std::atomic<int> polls = 0;
    std::atomic<bool> isThere = true;
    std::atomic<bool> isSlow = false;
    std::atomic<bool> isAborted = false;
    bool isShown = false;
};

bool waitForAnswers(const QStringList &answers, int count)
{
    return waitFor([&] {
        QCoreApplication::processEvents();
        return answers.size() >= count;
    });
}

} // namespace

TEST(RequestCollector, EachRequestGetsItsAnswer)
{
    Collector collector;
    QStringList answers;
    auto *group = new RequestGroup;
    group->appendRequest(new Question(RequestType::ImportFlow, answers));
    group->appendRequest(new Question(RequestType::ImportFlow, answers));
    int finished = 0;
    QObject::connect(group, &RequestGroup::performGroupFinished, [&] { ++finished; });
    // Requests of this type are left out of the status answers. Here that is the StartFlow
    // request, whose outcome is therefore "5 none".
    collector.forgottenType = "52";
    collector.ask(group, new Question(RequestType::StartFlow, answers));
    EXPECT_TRUE(collector.isShown);
    ASSERT_TRUE(waitForAnswers(answers, 3));
    EXPECT_EQ(answers, (QStringList{"4 done", "4 done", "5 none"}));
    EXPECT_EQ(finished, 1);
    EXPECT_TRUE(waitFor([&] { return !collector.isShown; }));
    EXPECT_EQ(collector.list.children[0].children[0].child("Data")->child("FlowId")->text, "12");
}

TEST(RequestCollector, RequestsFailWhenTheServerIsAwayOrTheyAreAborted)
{
    Collector collector;
    QStringList answers;
    collector.isThere = false;
    collector.ask(new Question(RequestType::JobsInfo, answers));
    ASSERT_TRUE(waitForAnswers(answers, 1));
    // Slowness keeps the state at "3", so the abort meets a request that is still running. Its
    // outcome is "5 done", because the server does answer this time.
    collector.isThere = collector.isSlow = true;
    collector.ask(new Question(RequestType::SubmitFlow, answers));
    ASSERT_TRUE(waitFor([&] { return collector.polls > 0; }));
    collector.abortRequest();
    ASSERT_TRUE(waitForAnswers(answers, 2));
    EXPECT_EQ(answers, (QStringList{"5 none", "5 done"}));
    // Both have to be reset: a leftover abort would end the next request at its first poll, and an
    // old poll count would let the wait below pass too early.
    collector.isAborted = false;
    collector.polls = 0;
    collector.ask(new Question(RequestType::JobsInfo, answers));
    ASSERT_TRUE(waitFor([&] { return collector.polls > 0; }));
    // The JobsInfo request is still being polled, so this one waits its turn. The abort ends the
    // waiting one first with "5 none", then the running one with "5 done".
    collector.ask(new Question(RequestType::SubmitFlow, answers));
    collector.abortRequest();
    ASSERT_TRUE(waitForAnswers(answers, 4));
    EXPECT_EQ(answers.mid(2), (QStringList{"5 none", "5 done"})) << "what waits is not even sent";
    collector.isAborted = false;
    collector.ask(new Question(RequestType::JobsInfo, answers));
    // Shutting down drops the unfinished request without reporting an outcome, so the list stays
    // at 4.
    collector.shutDown();
    QCoreApplication::processEvents();
    EXPECT_EQ(answers.size(), 4);
}

TEST(JobInfoRecord, TravelsAsXml)
{
    JobInfoRecord record;
    // Angle brackets need escaping in XML, and the spaces around "five" would be lost if the
    // reader trimmed its text.
    record.jobPath = "/in/<a>.pdf";
    record.jobTicketIsValid = true;
    record.custom[4] = " five ";
    const JobInfoRecord read = JobInfoRecord::fromXml(*XmlNode::parse(record.toXml().toXml()));
    EXPECT_EQ(read.jobPath, record.jobPath);
    EXPECT_TRUE(read.jobTicketIsValid);
    EXPECT_EQ(read.custom, record.custom);
    EXPECT_EQ(formatSendResult(SendResult::Error, "<x>"), "<SendResult><Error>&lt;x&gt;</Error></SendResult>");
}

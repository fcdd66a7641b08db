#include "server/designer_service/designer_service.h"
#include "server/exchange/flow_export.h"
#include "server/support/flow_maker.h"
#include "server/support/idle_server.h"

#include <gtest/gtest.h>

#include <QTcpSocket>
#include <QTemporaryDir>

#include <random>

using namespace ZECore;

namespace {

// More of it, best with the asan preset: NEVARO_MUTATIONS=100000 server_tests --gtest_filter=HostileInput.*
int rounds()
{
    const int wanted = qEnvironmentVariableIntValue("NEVARO_MUTATIONS");
    return wanted > 0 ? wanted : 200;
}

// Spoils a valid input here and there, the same way in each run.
class Mutations
{
public:
    QByteArray operator()(QByteArray bytes)
    {
        for (int changes = below(4); changes >= 0 && !bytes.isEmpty(); --changes) {
            const int place = below(bytes.size());
            const int length = below(std::min<int>(bytes.size() - place, 40)) + 1;
            switch (below(4)) {
            case 0:
                bytes[place] = char(below(256));
                break;
            case 1:
                bytes.remove(place, length);
                break;
            case 2:
                bytes.insert(place, bytes.mid(below(bytes.size()), length));
                break;
            case 3:
                bytes.insert(place, QByteArray(length, "<>&\"'/.\0"[below(8)]));
                break;
            }
        }
        return bytes;
    }

private:
    int below(qsizetype limit) { return int(m_numbers() % std::max<qsizetype>(limit, 1)); }
    std::mt19937 m_numbers{42};
};

QByteArray answerTo(int port, const QByteArray &body)
{
    QTcpSocket socket;
    socket.connectToHost("127.0.0.1", port);
    socket.write("POST / HTTP/1.1\r\nHost: 127.0.0.1\r\nContent-Type: text/xml\r\nAuthorization: Basic " +
                 QByteArray("RootDesigner;Nevaro:secret").toBase64() + "\r\nContent-Length: " + QByteArray::number(body.size()) +
                 "\r\n\r\n" + body);
    QByteArray answer;
    while (socket.waitForReadyRead(10'000))
        answer += socket.readAll();
    return answer;
}

QByteArray envelope(const QByteArray &body)
{
    return "<e:Envelope xmlns:e=\"http://schemas.xmlsoap.org/soap/envelope/\" "
           "xmlns:o=\"http://tempuri.org/ostrelservice.xsd\"><e:Body>" +
           body + "</e:Body></e:Envelope>";
}

QByteArray usualFlow()
{
    FlowMaker maker("1", "Jobs");
    const FlowObject in = maker.element("SubmitHierarchy", "In");
    const FlowObject out = maker.element("Folder", "Out");
    maker.connect(in, out);
    return maker.flow().toXmlString().toUtf8();
}

class HostileInput : public testing::Test, protected IdleServer
{
protected:
    void TearDown() override
    {
        EXPECT_EQ(QDir(qEnvironmentVariable("NEVARO_ROOT")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), m_before);
    }
    Mutations mutate;

private:
    const QStringList m_before = QDir(qEnvironmentVariable("NEVARO_ROOT")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot);
};

} // namespace

TEST_F(HostileInput, SpoiledFlowsAndPackagesAreRefusedOrHarmless)
{
    QTemporaryDir place;
    const QByteArray flowXml = usualFlow();
    ASSERT_TRUE(submission.submitFlow(flowXml, true).done);
    const QString package = place.path() + "/flow.sflow";
    ASSERT_TRUE(FlowExport::exportFlow(flows.getFlow("1"), package, tools, *settings.values()));
    const QByteArray good = FileHandler::readFile(package).value_or(QByteArray());
    for (int i = 0; i < rounds(); ++i) {
        submission.submitFlow(QString::fromUtf8(mutate(flowXml)), i % 2);
        QFile file(package);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(mutate(good));
        file.close();
        importer.importFlow(package);
    }
    EXPECT_TRUE(submission.submitFlow(flowXml, true).done);
}

TEST_F(HostileInput, SpoiledCallsDisturbNobody)
{
    ASSERT_TRUE(
        settings.submit("<UserPreferences><Group><UserPreference QSettingsKey=\"InternalCommunication/DesignerPassword\">secret"
                        "</UserPreference></Group></UserPreferences>"));
    DesignerService service(parts);
    ASSERT_TRUE(service.start(0));

    const QByteArray flow = QString::fromUtf8(usualFlow()).toHtmlEscaped().toUtf8();
    const QByteArray calls[] = {
        envelope("<o:SubmitFlow><flowXml>" + flow + "</flowXml><validate>true</validate></o:SubmitFlow>"),
        envelope("<o:GetJobsInfo><jobsPath>/a</jobsPath><jobsPath>/b</jobsPath><customCols><editorType>scriptexp</editorType>"
                 "</customCols></o:GetJobsInfo>"),
        envelope("<o:SendDesignerRequest><requestStr>&lt;RequestList>&lt;Request Type=\"30\" Id=\"1\">&lt;Request Type=\"54\" "
                 "Id=\"2\"/>"
                 "&lt;/Request>&lt;/RequestList></requestStr></o:SendDesignerRequest>"),
        envelope("<o:CheckRequestStatus><inRequestInfoList><requestId>1</requestId></inRequestInfoList></o:CheckRequestStatus>"),
    };
    const QByteArray question = envelope("<o:GetServerStatus/>");
    for (int i = 0; i < rounds(); ++i) {
        EXPECT_TRUE(answerTo(service.port(), mutate(calls[i % 4])).startsWith("HTTP/1.1 "));
        if (i % 50 == 0) {
            ASSERT_TRUE(answerTo(service.port(), question).contains("<result>Server is Running</result>"));
        }
    }
    service.stop();
}

// A job's path comes back as it was understood.
TEST_F(HostileInput, TextsAndValuesOfOtherClientsAreUnderstood)
{
    ASSERT_TRUE(
        settings.submit("<UserPreferences><Group><UserPreference QSettingsKey=\"InternalCommunication/DesignerPassword\">secret"
                        "</UserPreference></Group></UserPreferences>"));
    DesignerService service(parts);
    ASSERT_TRUE(service.start(0));
    const std::pair<QByteArray, QByteArray> texts[] = {
        {"/\xF0\x9F\x98\x80/a", "/\xF0\x9F\x98\x80/a"},
        {"/\xED\xA0\xBD\xED\xB8\x80/\xED\x95\x9C", "/\xF0\x9F\x98\x80/\xED\x95\x9C"},
        {"/&#128512;/&#x1F600;/&#xE4;", "/\xF0\x9F\x98\x80/\xF0\x9F\x98\x80/\xC3\xA4"},
        {"/&#xD83D;&#xDE00;/a", "/\xF0\x9F\x98\x80/a"},
        {"<![CDATA[/&#128512;]]>&#128512;", "/&amp;#128512;\xF0\x9F\x98\x80"},
    };
    for (const auto &[sent, understood] : texts) {
        const QByteArray answer =
            answerTo(service.port(), envelope("<o:GetJobInfo><jobPath>" + sent + "</jobPath></o:GetJobInfo>"));
        EXPECT_TRUE(answer.contains("<jobPath>" + understood + "</jobPath>")) << answer.constData();
    }
    const QByteArray prefixed = envelope("<o:GetJobsInfo><o:jobsPath>/a</o:jobsPath><o:jobsPath>/b</o:jobsPath></o:GetJobsInfo>");
    EXPECT_EQ(answerTo(service.port(), prefixed).count("<jobsInfo>"), 2);
    for (const char *value :
         {"<isCondition/>", "<isCondition x:nil=\"true\"/>", "<isCondition x:type=\"d:bool\">true</isCondition>"}) {
        const QByteArray call = "<o:GetVariableValue xmlns:x=\"http://www.w3.org/2001/XMLSchema-instance\" "
                                "xmlns:d=\"http://www.w3.org/2001/XMLSchema\"><varInfo>" +
                                QByteArray(value) + "</varInfo></o:GetVariableValue>";
        EXPECT_TRUE(answerTo(service.port(), envelope(call)).contains("GetVariableValueResponse")) << value;
    }
    service.stop();
}

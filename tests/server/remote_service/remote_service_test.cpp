// The real server, called by a client that shares no code with it (remote_client.py) and by curl.
#include "corekit/users/user_db.h"
#include "server/remote_service/tls_keys.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "support/files.h"
#include "support/sample_pdf.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QRandomGenerator>
#include <QSslCertificate>
#include <QTcpSocket>

using namespace ZECore;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

const QString flowId = u"7"_s;

// The flow has two lines: from "Ads" to the checkpoint "Proof", which allows everything, and from "Plain" to "Strict", which
// allows nothing. Both lead to "Approved" and "Rejected", and over a held connection to "Later". anna and ben may use all four
// points, carl none. A mailbox can't be read.
class Installation
{
public:
    // The order matters: makeFlow() saves the flow before the server starts and fills points,
    // which the loop over the permissions needs. The users are created while the server is already
    // running, in the same database file that it uses.
    explicit Installation(const QMap<QString, QString> &preferences = {}) : server(ServerProcess::Pace::Quick, preferences)
    {
        makeFlow();
        writeFile(path(u"sample.pdf"_s), twoPagePdf);
        start();
        EXPECT_TRUE(users.openDatabase(server.dataFolder(u"settings"_s) + u"/users.db"_s));
        customers = users.createGroup(u"Customers"_s);
        for (const QuillonPoint &point : std::as_const(points))
            EXPECT_TRUE(customers->setPermissionPoint(point));
        // The test of changed passwords takes the first user in the list to be anna.
        addUser(u"anna"_s, *customers);
        addUser(u"ben"_s, *customers);
        // This group gets no permission for a point, so carl has none.
        addUser(u"carl"_s, users.createGroup(u"Visitors"_s).value());
    }

    QString path(const QString &name) const { return server.root() + u'/' + name; }
    // Both schemes lead to the same port; whether it speaks TLS depends on the preferences.
    QString url(const QString &scheme) const { return u"%1://127.0.0.1:%2"_s.arg(scheme).arg(server.clientPort()); }

    void start()
    {
        // Repeated at each start, so also after a kill or a stop.
        server.reactivate(flowId);
        ASSERT_TRUE(server.start());
        // A server that can't set up TLS doesn't listen, so the message in its log ends the wait
        // as well. That is why callers who expect such a failure can use start() too.
        ASSERT_TRUE(waitFor([this] { return listens() || server.logHolds("Failed to initialize SSL"); }));
    }

    // Makes a real connection, which closes again when the socket goes out of scope.
    bool listens() const
    {
        QTcpSocket socket;
        socket.connectToHost(QHostAddress::LocalHost, quint16(server.clientPort()));
        return socket.waitForConnected();
    }

    // Returns as soon as the client is launched, so that a test can act on the server meanwhile;
    // succeeds() waits for the result. The scenario learns of the port, the folders and the
    // process through its environment.
    void startScenario(QProcess &client, const QString &name) const
    {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert(u"CLIENT_PORT"_s, QString::number(server.clientPort()));
        environment.insert(u"TEST_ROOT"_s, server.root());
        environment.insert(u"SERVER_DATA"_s, server.dataFolder(u"."_s));
        environment.insert(u"SERVER_PID"_s, QString::number(server.processId()));
        environment.insert(u"QUILLON_WSDL"_s, QStringLiteral(QUILLON_WSDL));
        client.setProcessEnvironment(environment);
        // The client's output appears in that of the test, where a failed scenario can be read.
        client.setProcessChannelMode(QProcess::ForwardedChannels);
        client.start(u"/usr/bin/python3"_s, {u"-B"_s, u"-Wignore"_s, QStringLiteral(REMOTE_SCENARIOS), name});
    }

    // Declared first and so destroyed last: the user database, whose file lies in the server's
    // data folder, goes before it.
    ServerProcess server;
    ClientUserDBManager users;
    std::optional<QuillonGroup> customers;
    // Filled by makeFlow() in the order Ads, Proof, Plain, Strict. The test of changed rights
    // relies on the first one being "Ads".
    QList<QuillonPoint> points;

private:
    void makeFlow()
    {
        FlowMaker maker(flowId, u"Prepress"_s);
        const FlowObject approved = maker.folder(u"Approved"_s, path(u"Approved"_s));
        const FlowObject rejected = maker.folder(u"Rejected"_s, path(u"Rejected"_s));
        const FlowObject delivered = maker.folder(u"Delivered"_s, path(u"Delivered"_s));
        const FlowObject later = maker.folder(u"Later"_s, path(u"Later"_s));
        // Without the id in their names, two jobs can arrive under the same file name; the later
        // one then replaces the earlier.
        setFields(delivered, {{"StripUnikName", "Yes"}, {"DuplicateLogic", "Overwrite"}});
        // Builds a submit point and a checkpoint and connects them to the folders above, which
        // must exist by then. It returns both elements, since just the first line gets further
        // settings below.
        const auto addLine = [&](const QString &entrance, const QString &name) {
            const FlowObject submitPoint = maker.element(u"SubmitPoint"_s, entrance, path(entrance));
            const FlowObject checkpoint = maker.element(u"Checkpoint"_s, name, path(name));
            maker.connect(submitPoint, checkpoint);
            maker.connect(checkpoint, approved, u"Move"_s);
            maker.connect(checkpoint, rejected, u"Move"_s);
            maker.connect(checkpoint, delivered, u"Move"_s);
            setFields(maker.connect(checkpoint, later, u"Move"_s), {{"Hold", "Yes"}});
            // Each line adds two points, so the two calls give the four that the customers may
            // use.
            points << QuillonPoint(flowId, submitPoint.getId(), QuillonPoint::SubmitPoint)
                   << QuillonPoint(flowId, checkpoint.getId(), QuillonPoint::Checkpoint);
            setFields(checkpoint, {{"ReportDatasetName", "Submit"}});
            return std::pair(submitPoint, checkpoint);
        };
        // Has the same name as the submit point "Plain", so a search by name alone couldn't tell
        // the two apart.
        maker.connect(maker.element(u"MailReceive"_s, u"Plain"_s), approved);
        const auto [ads, proof] = addLine(u"Ads"_s, u"Proof"_s);
        addLine(u"Plain"_s, u"Strict"_s);
        // One number field that starts with 100, for the scenarios to read and fill in.
        setFields(ads, {{"Metadata", "Yes"},
                        {"MetadataFields",
                         R"(<ValueDescription Type="metadatafieldsedit">)"
                         R"(<MetadataField Label="Copies" DataType="number">100</MetadataField></ValueDescription>)"}});
        // Nothing like this is set for "Strict", which keeps the defaults. The two fields shown to
        // the user are made from variables of the job, its name and its size.
        setFields(proof,
                  {{"MultipleOutputs", "Yes"},
                   {"AllowReplacingJob", "Yes"},
                   {"EnableReportViewing", "Yes"},
                   {"DisplayMetadata", "Yes"},
                   {"DisplayMetadataFields", R"(<ValueDescription Type="metadatafieldsread">)"
                                             R"(<MetadataField Label="Job" DefineVariables="Yes">[Job.Name]</MetadataField>)"
                                             R"(<MetadataField Label="Size" DefineVariables="Yes">[Job.Size]</MetadataField>)"
                                             R"(</ValueDescription>)"}});
        EXPECT_TRUE(maker.save(server.dataFolder(u"flows"_s)));
    }

    // value() throws if the user can't be created. The name and the password are set on the object
    // in memory and reach the database with submit().
    void addUser(const QString &name, const QuillonGroup &group)
    {
        QuillonUser user = users.createUser(name, group).value();
        user.fullName = u"Full "_s + name;
        // The apostrophe and the é make the password a test of quoting and encoding as well.
        // submitPointsByCurl() has to send the same text.
        user.setPassword(name + u"'s sécret"_s);
        EXPECT_TRUE(user.submit());
    }
};

bool succeeds(QProcess &client)
{
    // Waits without a time limit. The exit code has a meaning only after a normal exit, so a crash
    // is ruled out first.
    return client.waitForFinished(-1) && client.exitStatus() == QProcess::NormalExit && client.exitCode() == 0;
}

// The answer to anna's question for her submit points. It is empty when the connection is refused or closed.
QByteArray submitPointsByCurl(const QString &url, const QStringList &options = {})
{
    QProcess curl;
    // The arguments go to curl without a shell, so the apostrophe needs no escape. "--noproxy *"
    // keeps the proxy settings of the machine from diverting the call, and -d makes it a POST.
    curl.start(u"curl"_s,
               options + QStringList{"-s", "--noproxy", "*", "-u", u"anna:anna's sécret"_s, "-H", "Content-Type: text/xml", url,
                                     "-d",
                                     R"(<e:Envelope xmlns:e="http://schemas.xmlsoap.org/soap/envelope/"><e:Body>)"
                                     R"(<q:GetSubmitPoints xmlns:q="http://tempuri.org/quillon.xsd"><flowId>7</flowId>)"
                                     R"(</q:GetSubmitPoints></e:Body></e:Envelope>)"});
    // The exit code isn't looked at, because some tests expect a refusal and recognise it by the
    // empty output.
    EXPECT_TRUE(curl.waitForFinished(-1));
    return curl.readAllStandardOutput();
}

class RemoteClient : public testing::TestWithParam<const char *>
{
};

} // namespace

TEST_P(RemoteClient, Scenario)
{
    // Each scenario gets its own server, users and folders, so none depends on what another has
    // left.
    Installation installation;
    QProcess client;
    installation.startScenario(client, QString::fromLatin1(GetParam()));
    EXPECT_TRUE(succeeds(client));
    // The client may be content although the server went down after its last call, so this is
    // asked separately.
    EXPECT_TRUE(installation.server.isRunning());
}

// With the empty prefix a test is called RemoteClient.Scenario/TheWholeWay, for example, and can
// be picked by that name. googletest requires these names to be unique and to hold just letters,
// digits and underscores.
INSTANTIATE_TEST_SUITE_P(, RemoteClient,
                         testing::Values("TheWholeWay", "FoldersAndArchives", "DetailsOfJobs", "RightsAreChecked",
                                         "BadUploadsLeaveNothing", "ValuesAndEnvelopes", "NobodyFillsTheMemory",
                                         "OfTwoUsersOneWins", "MutatedRequests", "TheWsdlIsUnderstood"),
                         [](const auto &scenario) { return std::string(scenario.param); });

// A benchmark: run it with --gtest_also_run_disabled_tests.
TEST(RemoteService, DISABLED_Speed)
{
    Installation installation;
    QProcess client;
    installation.startScenario(client, u"Speed"_s);
    EXPECT_TRUE(succeeds(client));
}

TEST(RemoteService, KillsNeitherLoseNorDoubleAJob)
{
    Installation installation;
    QProcess client;
    installation.startScenario(client, u"WhileTheServerIsKilled"_s);
    // The file is the scenario's signal that it is under way; no kill comes before it.
    ASSERT_TRUE(waitFor([&] { return QFile::exists(installation.path(u"ready"_s)); }));
    // Makes a new QDir for each count, so that no earlier listing is reused. count() includes "."
    // and "..", so just differences between two counts mean anything.
    const auto approvedJobs = [&] { return QDir(installation.path(u"Approved"_s)).count(); };
    // KILLS can raise the number but not lower it below 8. When it is unset or no number, Qt
    // returns 0 and 8 applies.
    const int kills = std::max(8, qEnvironmentVariableIntValue("KILLS"));
    for (int i = 0; i < kills; ++i) {
        const auto before = approvedJobs();
        // Demands at least three more jobs since the last start: from a count of 5 it waits for 8.
        // So the server has to get on with its work after each kill.
        ASSERT_TRUE(waitFor([&] { return approvedJobs() > before + 2; }));
        std::this_thread::sleep_for(QRandomGenerator::global()->bounded(50) * 1ms); // so that the kill hits any step
        installation.server.kill();
        // Starts on the same data folder, with whatever the kill has left there.
        installation.start();
    }
    // Tells the scenario to come to its end, after which its exit code gives the verdict.
    writeFile(installation.path(u"enough"_s));
    EXPECT_TRUE(succeeds(client));
}

TEST(RemoteService, ChangesOfRightsAndPasswordsHoldAtOnce)
{
    Installation installation;
    const QString url = installation.url(u"http"_s);
    // anna may use the submit points "Ads" and "Plain", hence two.
    EXPECT_EQ(submitPointsByCurl(url).count("<submitPoints>"), 2);
    // Takes away "Ads" through the database while the server keeps running. The next call has to
    // see it without a restart.
    ASSERT_TRUE(installation.customers->unsetPermissionPoint(installation.points.first()));
    EXPECT_EQ(submitPointsByCurl(url).count("<submitPoints>"), 1);

    QuillonUser anna = installation.users.getUsers()->first();
    anna.setPassword(u"another"_s);
    ASSERT_TRUE(anna.submit());
    // curl still sends the old password. The test knows the refusal by this text in the answer.
    EXPECT_TRUE(submitPointsByCurl(url).contains("prohibited attribute present"));
}

TEST(RemoteService, SlowConnectionsDelayNeitherCallsNorTheStop)
{
    Installation installation;
    // QTcpSocket can't be copied, so the vector is made at its full size at once.
    std::vector<QTcpSocket> slow(480);
    for (QTcpSocket &socket : slow) {
        socket.connectToHost(QHostAddress::LocalHost, quint16(installation.server.clientPort()));
        ASSERT_TRUE(socket.waitForConnected());
        // The first letter of "POST", and nothing after it: the server is left with 480 requests
        // that have begun and don't go on. flush() sends it now, since no event loop runs here.
        socket.write("P");
        socket.flush();
    }
    // curl gives up after 8 seconds. A delayed call would then print nothing and the count would
    // be 0.
    EXPECT_EQ(submitPointsByCurl(installation.url(u"http"_s), {"-m", "8"}).count("<submitPoints>"), 2);
    // The sockets are still open here, since slow lives until the end of the test.
    EXPECT_TRUE(installation.server.stop());
}

TEST(RemoteService, WithTlsOnlyTheHoldersOfItsCertificateAreServed)
{
    const QMap<QString, QString> secure{{"InternalCommunication/SecureCommunication", "Yes"}};
    Installation installation(secure);
    // A second server with its own authority and keys, whose certificates serve as the wrong ones
    // below.
    const Installation foreign(secure);
    const auto keysOf = [](const Installation &owner) { return owner.server.dataFolder(u"settings"_s) + u"/ssl_server/"_s; };
    const auto certificateOf = [&](const Installation &owner) {
        const QString password = QString::fromLatin1(contentOf(keysOf(owner) + u"client-password.txt"_s).trimmed());
        // The authority is that of the installation in either case, and just the client's
        // certificate comes from the owner. With a foreign certificate curl therefore still
        // accepts the server, and the refusal comes from the other side.
        return QStringList{"--cacert", keysOf(installation) + "cacert.pem", "--cert", keysOf(owner) + "client.pem:" + password};
    };
    const QString url = installation.url(u"https"_s);
    EXPECT_EQ(submitPointsByCurl(url, certificateOf(installation)).count("<submitPoints>"), 2);
    EXPECT_EQ(submitPointsByCurl(url, certificateOf(foreign)), "");
    // curl doesn't check the server here and shows no certificate of its own, which the server
    // must not accept.
    EXPECT_EQ(submitPointsByCurl(url, {"--insecure"}), "");
    // An unencrypted call to the port that expects TLS.
    EXPECT_EQ(submitPointsByCurl(installation.url(u"http"_s)), "");
    for (const QFileInfo &key : QDir(keysOf(installation)).entryInfoList(QDir::Files))
        EXPECT_FALSE(key.permissions() & (QFile::ReadGroup | QFile::ReadOther)) << key.fileName();
    const QSslCertificate authority(contentOf(keysOf(installation) + u"cacert.pem"_s));
    EXPECT_EQ(authority.effectiveDate().date(), QDate(1970, 1, 1)) << "the clock may have been ahead when it was made";

    EXPECT_TRUE(waitFor([&] { return installation.server.logHolds("A client was refused for its certificate"); }));

    const QString serverFile = keysOf(installation) + u"server.pem"_s;
    // The names listed in this file go into the server's certificate. The first call makes a new
    // one for them, and the second finds nothing to change.
    writeFile(keysOf(installation) + u"names.txt"_s, "print.example.com\n");
    EXPECT_EQ(renewOwnCertificate(keysOf(installation), {}), Renewal::Done);
    EXPECT_EQ(renewOwnCertificate(keysOf(installation), {}), Renewal::NotNeeded);
    // The certificate is new but the authority is the same, so a client with the old cacert.pem
    // still accepts it.
    EXPECT_EQ(submitPointsByCurl(url, certificateOf(installation)).count("<submitPoints>"), 2);
    const auto names = QSslCertificate(contentOf(serverFile)).subjectAlternativeNames();
    EXPECT_TRUE(names.contains(QSsl::DnsEntry, "print.example.com") && names.contains(QSsl::IpAddressEntry, "::1"));
    // Another name makes a new certificate necessary, which can't be signed once the authority's
    // key is gone. Without the new name the answer would be NotNeeded.
    writeFile(keysOf(installation) + u"names.txt"_s, "another.example.com\n");
    ASSERT_TRUE(QFile::remove(keysOf(installation) + u"cakey.pem"_s));
    EXPECT_EQ(renewOwnCertificate(keysOf(installation), {}), Renewal::Failed);
    // The server is running and goes on with the certificate it has already loaded.
    writeFile(serverFile, "damaged");
    EXPECT_EQ(submitPointsByCurl(url, certificateOf(installation)).count("<submitPoints>"), 2) << "the former one counts";
    // A readable file is taken over without a restart, as curl's refusal shows.
    writeFile(serverFile, contentOf(keysOf(foreign) + u"server.pem"_s));
    EXPECT_EQ(submitPointsByCurl(url, certificateOf(installation)), "") << "curl doesn't know the new authority";
    // The file now holds a client's certificate where the authority's was, and its holder is let
    // in. curl reads the same file as its --cacert and couldn't check the server with it, hence
    // --insecure.
    writeFile(keysOf(installation) + u"cacert.pem"_s, contentOf(keysOf(foreign) + u"client.pem"_s));
    EXPECT_EQ(submitPointsByCurl(url, certificateOf(foreign) + QStringList{"--insecure"}).count("<submitPoints>"), 2)
        << "what the file holds counts without its root";

    // Stopped first, because a running server would keep its former certificate, while a new start
    // has none to fall back on.
    ASSERT_TRUE(installation.server.stop());
    // This file holds a key with a password of its own, from client-password.txt, so the server
    // can't open it as its own key.
    writeFile(serverFile, contentOf(keysOf(installation) + u"client.pem"_s));
    installation.start();
    // It must not fall back to unencrypted service, so nothing may listen on the port.
    EXPECT_FALSE(installation.listens());
    EXPECT_TRUE(installation.server.logHolds("the password of the key in"));
}

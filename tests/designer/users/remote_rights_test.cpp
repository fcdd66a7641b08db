// The rights of remote users while the designer replaces flows, with the real server and its service for clients.
#include "corekit/users/user_db.h"
#include "designer/shell/designer.h"
#include "designer/shell/road.h"
#include "designer/wizard/flow_builder.h"
#include "designer/wizard/flow_package.h"
#include "platform/settings_store.h"
#include "support/wait.h"

#include <QSettings>
#include <QTemporaryDir>

using namespace Pictora;
using ZECore::FlowObject;

namespace {

// The answer of the service when anna asks for her submit points in the flow.
QString submitPointsOfAnna(const QString &flowId)
{
    // Read anew at each call. The fallback 0 gives no usable port, so the setting must be there
    // before the question is asked.
    const QString port = GuiLib::readDesignerSetting(u"InternalCommunication/PortForListeningToQuillon"_s, 0).toString();
    const QString question = uR"(<e:Envelope xmlns:e="http://schemas.xmlsoap.org/soap/envelope/"><e:Body>)"
                             R"(<q:GetSubmitPoints07 xmlns:q="http://tempuri.org/quillon.xsd"><flowIds>%1</flowIds>)"
                             R"(</q:GetSubmitPoints07></e:Body></e:Envelope>)"_s;
    // Refused connections are retried up to 30 times, a second apart, so the service may still be
    // starting. The login must match the user that the test stores.
    QProcess curl;
    curl.start(u"curl"_s, {"-s", "--retry", "30", "--retry-delay", "1", "--retry-connrefused", "--noproxy", "*", "-u",
                           "anna:secret", "-H", "Content-Type: text/xml", "127.0.0.1:" + port, "-d", question.arg(flowId)});
    // Blocks without running this thread's event loop, so the designer handles no events until
    // curl ends.
    EXPECT_TRUE(curl.waitForFinished(-1));
    const QString answer = QString::fromUtf8(curl.readAllStandardOutput());
    // Makes sure that a real response came, as an error text would also lack the points that a
    // caller expects to be absent.
    EXPECT_TRUE(answer.contains(u"GetSubmitPoints07Response")) << answer;
    return answer;
}

} // namespace

// A permission is stored with a flow id, and both renewal and a new import can change that id. The
// test asks the service after each: the right must move along with the renewed flow, but must not
// return with a flow that was deleted and imported again.
TEST_F(Road, RightsFollowARenewedFlowAndEndWithADeletedOne)
{
    FlowBuilder builder(u"Prepress"_s);
    const FlowObject out = builder.add(u"Folder"_s, {300, 100});
    // The id of this object goes into the permission later, so it has to survive the package and
    // the import.
    const FlowObject ads = builder.add(u"SubmitPoint"_s, {100, 100}, {{u"Name"_s, u"Ads"_s}});
    builder.connect(ads, out);
    builder.connect(builder.add(u"SubmitPoint"_s, {100, 200}, {{u"Name"_s, u"Internal"_s}}), out);
    const QTemporaryDir place;
    const QString package = place.filePath(u"flow.sflow"_s);
    ASSERT_TRUE(writePackage(*builder.flow(), package));

    Designer designer;
    ASSERT_TRUE(designer.start());
    FlowExchange &exchange = designer.core().workspace().exchange;
    const auto finishes = [](const auto &work) { return waitFor([&] { return work.isFinished(); }); };
    // Looks the flow up by name each time, because its id changes during the test. Empty while
    // there is no such flow.
    const auto flowId = [&] { return designer.flow(u"Prepress"_s) ? designer.flow(u"Prepress"_s)->flowId() : QString(); };
    ASSERT_TRUE(finishes(exchange.importFlows({package})));

    // The path comes from the server's own settings, so the users created here land in the
    // database that the server reads.
    const auto serverSettings = platform::openSettings(platform::SettingsScope::Machine, ZECore::EnvManager::serverId());
    ZECore::ClientUserDBManager users;
    ASSERT_TRUE(users.openDatabase(serverSettings->value("SettingsFolder").toString() + u"/users.db"_s));
    ZECore::QuillonGroup customers = users.createGroup(u"Customers"_s).value();
    ZECore::QuillonUser anna = users.createUser(u"anna"_s, customers).value();
    anna.setPassword(u"secret"_s);
    // Only "Ads" is permitted. "Internal" stays without permission, to show that the answer is
    // filtered.
    ASSERT_TRUE(anna.submit() && customers.setPermissionPoint({flowId(), ads.getId(), ZECore::QuillonPoint::SubmitPoint}));

    const QString idBefore = flowId();
    serverSettings->setValue("VersionChanged", u"Yes"_s);
    // Writes the flag out at once, so that other settings objects and processes can read it before
    // the renewal starts.
    serverSettings->sync();
    const QFuture<bool> renewal = designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    // The renewal is started first and waited for last, since its question has to be answered in
    // between.
    designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(finishes(renewal));
    EXPECT_NE(flowId(), idBefore);
    const QString allowed = submitPointsOfAnna(flowId());
    EXPECT_TRUE(allowed.contains(u"<name>Ads</name>") && !allowed.contains(u"Internal")) << allowed;

    // Exported before the deletion, so the same flow can come back and reveal any right that was
    // left behind.
    ASSERT_TRUE(finishes(exchange.exportFlows({flowId()}, package)));
    const QFuture<void> deletion = exchange.deleteFlows({flowId()});
    designer.answer(u"Confirm flow removal"_s, u"Yes"_s);
    ASSERT_TRUE(finishes(deletion) && finishes(exchange.importFlows({package})));
    // With an empty id the service would be asked about no flow, and the missing points would
    // prove nothing.
    ASSERT_NE(flowId(), "");
    EXPECT_FALSE(submitPointsOfAnna(flowId()).contains(u"<spId>"));
}

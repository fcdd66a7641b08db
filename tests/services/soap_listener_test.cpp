#include "services/krpH.h"
#include "services/local_socket.h"
#include "services/namespaces.h"
#include "services/service_port.h"
#include "services/soap_context.h"
#include "services/soap_listener.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

// A watched program that answers at once, and refuses to quit.
namespace krp {
int KRP__Ping(soap *, int &outNoReturnValue)
{
    outNoReturnValue = 0;
    return SOAP_OK;
}
int KRP__Quit(soap *context, int &)
{
    return soap_receiver_fault(context, "Not now", nullptr);
}
} // namespace krp

namespace {

struct Service
{
    std::vector<std::string> reports;
    std::atomic<bool> isOpen = false;
    SoapListener listener;

    explicit Service(int port = 0)
        : listener({.address = "127.0.0.1",
                    .port = port,
                    .namespaces = krp::namespaces,
                    .serve = krp::soap_serve,
                    .opened =
                        [this](bool isOpenNow) {
                            isOpen = isOpenNow;
                            isOpen.notify_all();
                        },
                    .report = [this](const std::string &text) { reports.push_back(text); }})
    {
    }
    std::string url() const { return "http://127.0.0.1:" + std::to_string(listener.port()); }
};

std::string envelope(const std::string &body)
{
    return "<e:Envelope xmlns:e=\"http://schemas.xmlsoap.org/soap/envelope/\" xmlns:k=\"http://tempuri.org/KRP.xsd\"><e:Body>" +
           body + "</e:Body></e:Envelope>";
}

std::string outputOf(const std::string &command)
{
    std::string output;
    FILE *pipe = popen(command.c_str(), "r");
    for (char buffer[4096]; size_t size = fread(buffer, 1, sizeof buffer, pipe);)
        output.append(buffer, size);
    pclose(pipe);
    return output;
}

// The status, a blank and the answer.
std::string curl(const std::string &url, const std::string &body, const std::string &options = "-H 'Content-Type: text/xml'")
{
    const std::string output = outputOf("curl -s -m 10 -w '\\n%{http_code}' " + options + " --data-binary '" + body + "' " + url);
    const size_t line = output.rfind('\n');
    return output.substr(line + 1) + " " + output.substr(0, line);
}

int ping(const Service &service)
{
    int answer = -1;
    const SoapContext client = newSoapClient(krp::namespaces, 5);
    return krp::soap_call_KRP__Ping(client.get(), service.url().c_str(), nullptr, answer) ? client->error : answer;
}

// The client binds its port, so that no other connection has it, not even one that has ended a minute ago.
int connectSilently(int port, int ownPort = 0)
{
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in own{AF_INET, htons(ownPort), {htonl(INADDR_LOOPBACK)}, {}};
    sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    if (bind(client, reinterpret_cast<sockaddr *>(&own), sizeof own))
        return -1;
    return connect(client, reinterpret_cast<sockaddr *>(&address), sizeof address) ? -1 : client;
}

} // namespace

TEST(SoapListener, AnswersAnyClient)
{
    Service service;
    ASSERT_TRUE(service.listener.start());
    EXPECT_EQ(ping(service), 0);
    const std::pair<const char *, const char *> answers[] = {
        {"<k:Ping/>", "<KRP:PingResponse><outNoReturnValue>0</outNoReturnValue></KRP:PingResponse>"},
        {"<k:Quit/>", "Not now"},
        {"<k:Fly/>", "Method 'k:Fly' not implemented"},
        {"<k:Ping>", "End of file"},
    };
    for (const auto &[call, answer] : answers)
        EXPECT_NE(curl(service.url(), envelope(call)).find(answer), std::string::npos) << curl(service.url(), envelope(call));
    EXPECT_NE(curl(service.url(), "<hello/>").find("Method 'hello' not implemented"), std::string::npos);
    EXPECT_NE(curl(service.url(), "", "-G").find("GET method not implemented"), std::string::npos);
}

TEST(SoapListener, RefusesWhatAWebPageCouldSendAndAttachments)
{
    Service service;
    ASSERT_TRUE(service.listener.start());
    const std::pair<const char *, const char *> requests[] = {
        {"-H 'Content-Type: text/xml; charset=utf-8'", "200"},
        {"-H 'Content-Type: application/soap+xml; charset=utf-8'", "200"},
        {"-H 'Content-Type: text/xml' -H 'Origin: http://example.org'", "403"},
        {"-H 'Content-Type: text/xml' -H 'Host: example.org'", "403"},
        {"-H 'Content-Type: text/plain'", "403"},
    };
    for (const auto &[options, status] : requests)
        EXPECT_EQ(curl(service.url(), envelope("<k:Ping/>"), options).substr(0, 3), status) << options;

    SoapListener open({.namespaces = krp::namespaces, .serve = krp::soap_serve});
    ASSERT_TRUE(open.start());
    for (const char *type : {"application/dime", "multipart/related"})
        EXPECT_EQ(curl("http://127.0.0.1:" + std::to_string(open.port()), "x", "-H 'Content-Type: " + std::string(type) + "'")
                      .substr(0, 3),
                  "415");
}

TEST(SoapListener, OnASocketServesWhoeverMayEnterTheFolder)
{
    std::string folder = std::filesystem::temp_directory_path() / "socket-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    // Longer than the address of a socket can be.
    const std::filesystem::path deep = folder + '/' + std::string(120, 'd');
    ASSERT_TRUE(std::filesystem::create_directory(deep));
    static std::string path;
    path = deep / "sockets/krp";
    const auto ask = [](uid_t user) {
        int answer = -1;
        const SoapContext client = newSoapClient(krp::namespaces, 5);
        client->fopen = [](soap *context, const char *, const char *, int) { return localSocket::connect(context, path); };
        EXPECT_EQ(seteuid(user), 0);
        const int error = krp::soap_call_KRP__Ping(client.get(), "http://localhost", nullptr, answer);
        EXPECT_EQ(seteuid(getuid()), 0);
        return error ? client->errnum : answer;
    };
    EXPECT_EQ(ask(getuid()), ENOENT);
    bool isKnown = false;
    const auto listen = [&] {
        auto listener = std::make_unique<SoapListener>(
            SoapService{.socket = path, .namespaces = krp::namespaces, .serve = krp::soap_serve, .prepare = [&](soap *context) {
                            isKnown = localSocket::isOne(context->socket);
                            return true;
                        }});
        EXPECT_TRUE(listener->start());
        return listener;
    };
    auto listener = listen();
    EXPECT_EQ(ask(getuid()), 0);
    EXPECT_TRUE(isKnown);
    listener.reset();
    EXPECT_EQ(ask(getuid()), ECONNREFUSED);
    listener = listen();
    EXPECT_EQ(ask(getuid()), 0) << "the next one takes the place of the last";
    if (getuid() == 0) {
        constexpr uid_t stranger = 65534;
        EXPECT_NE(ask(stranger), 0);
    }
    std::filesystem::remove_all(folder);
}

TEST(SoapListener, OpensItsPortAsSoonAsAConnectionThatUsesItHasEnded)
{
    Service other;
    ASSERT_TRUE(other.listener.start());
    // The system gives such a port to nobody else once it is free.
    const int port = 20'000 + getpid() % 10'000;
    const int connection = connectSilently(other.listener.port(), port);
    ASSERT_GE(connection, 0);
    Service service(port);
    EXPECT_FALSE(service.listener.start());
    EXPECT_EQ(service.listener.port(), 0);
    const linger atOnce{.l_onoff = 1, .l_linger = 0};
    ASSERT_EQ(setsockopt(connection, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce), 0);
    close(connection);
    for (int tries = 0; tries < 100 && service.listener.port() == 0; ++tries)
        std::this_thread::sleep_for(100ms);
    EXPECT_EQ(ping(service), 0);
}

TEST(SoapListener, TheAnswerReachesWhoIsStillSending)
{
    SoapListener service({.namespaces = krp::namespaces, .serve = krp::soap_serve});
    ASSERT_TRUE(service.start());
    const std::string large = testing::TempDir() + "large attachment";
    std::ofstream(large).close();
    std::filesystem::resize_file(large, 50'000'000);
    const std::string options = "-H 'Content-Type: application/dime' -H 'Expect:' --data-binary '@" + large + "'";
    EXPECT_EQ(curl("http://127.0.0.1:" + std::to_string(service.port()), "", options).substr(0, 3), "415");
    std::filesystem::remove(large);
}

TEST(SoapListener, SilentConnectionsDelayNeitherCallsNorTheEnd)
{
    Service service;
    ASSERT_TRUE(service.listener.start());
    std::vector<int> silent;
    for (int i = 0; i < 60; ++i) // more than it serves side by side
        silent.push_back(connectSilently(service.listener.port()));
    EXPECT_EQ(ping(service), 0);
    const auto start = std::chrono::steady_clock::now();
    service.listener.stop();
    EXPECT_LT(std::chrono::steady_clock::now() - start, SoapService().loginDeadline / 2);
    for (const int client : silent)
        close(client);
}

TEST(SoapListener, CallersWhoSendOneByteLockNobodyOut)
{
    Service service;
    ASSERT_TRUE(service.listener.start());
    std::vector<int> slow;
    for (int i = 0; i < 60; ++i) {
        slow.push_back(connectSilently(service.listener.port()));
        send(slow.back(), "P", 1, MSG_NOSIGNAL);
    }
    EXPECT_EQ(ping(service), 0);
    for (const int client : slow)
        close(client);
}

TEST(SoapListener, AHeadThatIsNotCompleteInTimeIsClosed)
{
    SoapListener listener({.address = "127.0.0.1",
                           .namespaces = krp::namespaces,
                           .serve = krp::soap_serve,
                           .seconds = 600,
                           .loginDeadline = 100ms});
    ASSERT_TRUE(listener.start());
    const int client = connectSilently(listener.port());
    send(client, "P", 1, MSG_NOSIGNAL);
    pollfd closed{client, POLLIN, 0};
    EXPECT_EQ(poll(&closed, 1, 60'000), 1);
    close(client);
}

TEST(SoapListener, OneAddressGetsOnlyItsShareOfThePlaces)
{
    SoapListener listener(
        {.address = "127.0.0.1", .namespaces = krp::namespaces, .serve = krp::soap_serve, .connectionsPerCaller = 1});
    ASSERT_TRUE(listener.start());
    const std::string url = "http://127.0.0.1:" + std::to_string(listener.port());
    const std::string head = "POST / HTTP/1.1\r\nContent-Type: text/xml\r\nContent-Length: 100\r\n\r\n";
    std::string status;
    for (int attempt = 0; attempt < 100 && status != "503"; ++attempt) { // on a busy machine the first may be evicted unread
        const int first = connectSilently(listener.port());
        send(first, head.data(), head.size(), MSG_NOSIGNAL);
        status = curl(url, envelope("<k:Ping/>")).substr(0, 3);
        if (status == "503") {
            EXPECT_EQ(curl(url, envelope("<k:Ping/>"), "-H 'Content-Type: text/xml' --interface 127.0.0.2").substr(0, 3), "200");
        }
        close(first);
    }
    EXPECT_EQ(status, "503");
}

TEST(SoapListener, OneUserGetsOnlyHisShareFromAllAddresses)
{
    const auto userOf = [](const soap *context, std::stop_token) { return std::optional<std::string>(context->userid); };
    SoapListener listener({.address = "127.0.0.1",
                           .namespaces = krp::namespaces,
                           .serve = krp::soap_serve,
                           .connectionsPerCaller = 1,
                           .checkLogin = userOf});
    ASSERT_TRUE(listener.start());
    const std::string url = "http://127.0.0.1:" + std::to_string(listener.port());
    const std::string head = "POST / HTTP/1.1\r\nContent-Type: text/xml\r\nAuthorization: Basic YW5uYTp4\r\n" // anna:x
                             "Content-Length: 100\r\n\r\n";
    const auto statusFor = [&](const std::string &user, const std::string &address) {
        return curl(url, envelope("<k:Ping/>"), "-H 'Content-Type: text/xml' --interface " + address + " -u " + user + ":x")
            .substr(0, 3);
    };
    std::string status;
    for (int attempt = 0; attempt < 100 && status != "503"; ++attempt) { // anna's first call may not have been read yet
        const int first = connectSilently(listener.port());
        send(first, head.data(), head.size(), MSG_NOSIGNAL);
        status = statusFor("anna", "127.0.0.2");
        if (status == "503") {
            EXPECT_EQ(statusFor("ben", "127.0.0.1"), "200") << "he sits beside her";
        }
        close(first);
    }
    EXPECT_EQ(status, "503");
}

// Clients try the IPv6 address of a name first.
TEST(SoapListener, NobodyElseCanTakeItsPort)
{
    for (const char *address : {"", "127.0.0.1"}) {
        SoapListener listener({.address = address, .namespaces = krp::namespaces, .serve = krp::soap_serve});
        ASSERT_TRUE(listener.start());
        const int stranger = socket(AF_INET6, SOCK_STREAM, 0);
        const int yes = 1;
        ASSERT_EQ(setsockopt(stranger, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes), 0);
        const sockaddr_in6 place{AF_INET6, htons(uint16_t(listener.port())), 0, in6addr_loopback, 0};
        EXPECT_NE(bind(stranger, reinterpret_cast<const sockaddr *>(&place), sizeof place), 0) << address;
        close(stranger);
        const std::string port = std::to_string(listener.port());
        EXPECT_EQ(curl("http://localhost:" + port, envelope("<k:Ping/>")).substr(0, 3), "200") << address;
    }
}

TEST(SoapListener, ServesEverybodyWhereTheSystemHasNoIpv6)
{
    std::thread([] {
        refuseIpv6();
        const SoapContext context(soap_new());
        ServicePort port;
        EXPECT_EQ(port.open(context.get(), {}, 0), 0);
    }).join();
}

TEST(SoapListener, ReportsATakenPortUntilItIsFree)
{
    Service first;
    ASSERT_TRUE(first.listener.start());
    Service second(first.listener.port());
    EXPECT_FALSE(second.listener.start());
    EXPECT_EQ(second.reports.size(), 1u);
    EXPECT_EQ(ping(first), 0);
    EXPECT_TRUE(first.isOpen && !second.isOpen);
    first.listener.stop();
    second.isOpen.wait(false);
    EXPECT_EQ(ping(second), 0);
}

// Some answers are a record alone. A client that expects it in the service's namespace can't read it.
TEST(DesignerServiceDescription, GeneratedClientsExpectWhatTheServerSends)
{
    const std::string client = outputOf("wsdl2h -o /dev/stdout '" WSDL_FOLDER "/ostrelservice.wsdl' 2>/dev/null");
    for (const char *answer : {"&SubmitResult\n", "&FilesPaneJobInfo\n"})
        EXPECT_NE(client.find(answer), std::string::npos) << answer;
}

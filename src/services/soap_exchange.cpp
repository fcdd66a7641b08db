#include "services/soap_exchange.h"

#include "services/soap_context.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include <poll.h>
#include <sys/socket.h>

namespace {

enum HttpStatus { Forbidden = 403, PayloadTooLarge = 413, UnsupportedMediaType = 415, ServiceUnavailable = 503 };

constexpr size_t bytesWithoutLogin = 64 << 10;

// The chunk headers of HTTP and DIME may add this fraction to an attachment.
constexpr size_t attachmentBytesPerFramingByte = 32;

// gSOAP searches its lists of attributes and namespaces from the front, so the time to parse grows with the square of their
// length. XML is therefore read in small pieces, and the lists are measured in between.
constexpr size_t xmlBytesPerRead = 2 << 10;
constexpr int mostAttributeNames = 100;
constexpr int mostNamespaces = 100;

// The state of the request that this thread serves. gSOAP's hooks get only the context, whose user pointer is the service's.
struct Exchange
{
    const SoapService &service;
    const std::stop_token stop;
    const std::function<bool(const std::string &)> &admit;
    size_t limitAfterLogin = 0;
    decltype(soap::fdimewrite) writeAttachment = nullptr;
    size_t limit = bytesWithoutLogin;
    size_t received = 0;
    bool beginsWithMethod = false;
    bool isLoggedIn = false;
    bool isOverLimit = false;

    // After a failed write gSOAP goes on to the next DIME record from the wrong place, and forgets the error.
    int attachmentError = SOAP_OK;

    // The newest of gSOAP's allocations when the content of the attachment began.
    std::optional<const void *> allocationBeforeContent = {};

    // gSOAP reads on until the XML is complete. If a body breaks off, the client would wait for our answer while we wait for
    // the rest, so reading ends where the body does.
    std::optional<size_t> bodyLeft = {};

    // Once the service has seen the XML, gSOAP reads it from here and not from the connection.
    std::optional<std::string> editedXml = {};
};
thread_local Exchange *currentExchange = nullptr;

// A context with gSOAP's own hooks, which ours call.
const soap &defaultHooks()
{
    static const soap *const context = soap_new();
    return *context;
}

// A browser names the page's origin, or sends a foreign host name or a simple content type. None of our callers does.
int refuseBrowsers(soap *context, const char *key, const char *value)
{
    const std::string_view text = value;
    const std::string_view host = text.substr(0, text.find(':'));
    if (!soap_tag_cmp(key, "Origin") || (!soap_tag_cmp(key, "Host") && host != "127.0.0.1" && host != "localhost") ||
        (!soap_tag_cmp(key, "Content-Type") && !text.starts_with("text/xml")))
        return Forbidden;
    return defaultHooks().fparsehdr(context, key, value);
}

// gSOAP would keep MIME parts and inflated bodies in memory, and DIME attachments too unless the service has hooks for them.
int checkBody(soap *context, const Exchange &exchange)
{
    const int mode = context->mode | context->imode;
    const bool hasAttachments = mode & SOAP_ENC_DIME;
    const bool isUnsupported = (mode & SOAP_ENC_MIME) || context->zlib_in != SOAP_ZLIB_NONE;
    const bool isTooLarge = !hasAttachments && context->length > exchange.limit;
    if (!exchange.isLoggedIn && (hasAttachments || isUnsupported || isTooLarge))
        return SOAP_PROHIBITED;
    if (isUnsupported || (hasAttachments && !context->fdimewriteopen))
        return UnsupportedMediaType;
    return isTooLarge ? int(PayloadTooLarge) : SOAP_OK;
}

// Reads a body at once and without the framing of HTTP.
class BodyReader
{
public:
    explicit BodyReader(soap *context) : m_context(context) {}

    // None when the body breaks off or is over the limit.
    std::optional<std::string> read()
    {
        std::string body;
        if ((m_context->imode & SOAP_IO) != SOAP_IO_CHUNK)
            return append(m_context->length, body) ? std::optional(body) : std::nullopt;
        std::optional<size_t> size = chunkSize();
        while (size && *size > 0)
            size = append(*size, body) && readLine() == std::string() ? chunkSize() : std::nullopt;
        return size && readLine() ? std::optional(body) : std::nullopt;
    }

private:
    int next()
    {
        if (m_context->bufidx >= m_context->buflen) {
            m_context->bufidx = 0;
            m_context->buflen = m_context->frecv(m_context, m_context->buf, sizeof m_context->buf);
        }
        return m_context->buflen ? static_cast<unsigned char>(m_context->buf[m_context->bufidx++]) : EOF;
    }

    bool append(size_t size, std::string &body)
    {
        for (int byte = 0; size > 0 && (byte = next()) != EOF; --size)
            body += char(byte);
        return size == 0;
    }

    std::optional<std::string> readLine()
    {
        constexpr size_t longestLine = 1000;
        std::string line;
        for (int byte = next(); byte != '\n'; byte = next()) {
            if (byte == EOF || line.size() == longestLine)
                return std::nullopt;
            line += char(byte);
        }
        if (line.ends_with('\r'))
            line.pop_back();
        return line;
    }

    std::optional<size_t> chunkSize()
    {
        constexpr int hexadecimal = 16;
        const std::string line = readLine().value_or(std::string());
        size_t size = 0;
        const auto result = std::from_chars(line.data(), line.data() + line.size(), size, hexadecimal);
        return result.ec == std::errc() ? std::optional(size) : std::nullopt;
    }

    soap *const m_context;
};

int editXml(soap *context, Exchange &exchange)
{
    std::optional<std::string> xml = BodyReader(context).read();
    if (!xml) {
        soap_set_version(context, 1);
        return SOAP_EOF;
    }
    if (const int error = exchange.service.editXml(context, *xml))
        return error;
    context->imode &= ~SOAP_IO;
    context->bufidx = context->buflen = 0;
    exchange.received = 0;
    exchange.bodyLeft = xml->size();
    exchange.editedXml = std::move(xml);
    return SOAP_OK;
}

int parseHead(soap *context)
{
    Exchange &exchange = *currentExchange;
    if (const int error = defaultHooks().fparse(context))
        return error;
    const size_t buffered = context->buflen - context->bufidx;
    if ((context->imode & SOAP_IO) != SOAP_IO_CHUNK && context->length >= buffered)
        exchange.bodyLeft = context->length - buffered;
    const bool asksForPage = context->status == SOAP_GET;
    // Otherwise gSOAP closes the connection without an answer when the body is no SOAP.
    context->status = 0;
    if (asksForPage)
        return SOAP_GET_METHOD;

    const std::optional<std::string> user =
        exchange.service.checkLogin ? exchange.service.checkLogin(context, exchange.stop) : std::string();
    exchange.isLoggedIn = user.has_value();
    if (user && !exchange.admit(*user))
        return ServiceUnavailable;
    exchange.received = buffered;
    if (exchange.isLoggedIn)
        exchange.limit = exchange.limitAfterLogin;
    const int refusal = checkBody(context, exchange);
    // The fault needs an envelope, and none has been read.
    if (refusal == SOAP_PROHIBITED)
        soap_set_version(context, 1);
    const bool hasXml = context->length > 0 || (context->imode & SOAP_IO) == SOAP_IO_CHUNK;
    const bool isForService = exchange.isLoggedIn && hasXml && !((context->mode | context->imode) & SOAP_ENC_DIME);
    return !refusal && exchange.service.editXml && isForService ? editXml(context, exchange) : refusal;
}

// gSOAP answers after an end of input only when no timeout is set.
size_t endOfInput(soap *context)
{
    context->recv_timeout = 0;
    context->send_timeout = 0;
    return 0;
}

template<typename Node>
bool isLongerThan(int length, const Node *list)
{
    for (; list && length > 0; list = list->next)
        --length;
    return list != nullptr;
}

bool isOverLimit(const soap *context, const Exchange &exchange)
{
    return exchange.received >= exchange.limit || isLongerThan(mostAttributeNames, context->attributes) ||
           isLongerThan(mostNamespaces, context->nlist);
}

size_t receive(soap *context, char *buffer, size_t size)
{
    Exchange &exchange = *currentExchange;
    if (exchange.bodyLeft == 0u || exchange.attachmentError)
        return endOfInput(context);
    exchange.isOverLimit = isOverLimit(context, exchange);
    if (exchange.isOverLimit)
        return endOfInput(context);
    const size_t piece = exchange.allocationBeforeContent ? size : xmlBytesPerRead;
    const size_t wanted = std::min({size, piece, exchange.limit - exchange.received, exchange.bodyLeft.value_or(size)});
    const size_t received = exchange.editedXml
                                ? exchange.editedXml->copy(buffer, wanted, exchange.editedXml->size() - *exchange.bodyLeft)
                                : defaultHooks().frecv(context, buffer, wanted);

    // Without an HTTP method in front, gSOAP would take the stream for a bare message, and none of the checks above would run.
    if (!exchange.beginsWithMethod && (received == 0 || buffer[0] < 'A' || buffer[0] > 'Z'))
        return 0;
    exchange.beginsWithMethod = true;
    exchange.received += received;
    if (exchange.bodyLeft)
        *exchange.bodyLeft -= received;
    return received;
}

// The content of an attachment goes to disk, so it does not count against the limit.
int writeAttachment(soap *context, void *handle, const char *data, size_t size)
{
    Exchange &exchange = *currentExchange;
    exchange.limit =
        std::min(exchange.limit + size + size / attachmentBytesPerFramingByte, exchange.received + exchange.limitAfterLogin);
    if (!exchange.allocationBeforeContent)
        exchange.allocationBeforeContent = context->alist;

    // gSOAP keeps the ids, types and options of continuation records in memory. They must have none.
    if (context->alist != *exchange.allocationBeforeContent)
        exchange.attachmentError = SOAP_DIME_ERROR;
    else
        exchange.attachmentError = exchange.writeAttachment(context, handle, data, size);
    return exchange.attachmentError;
}

void prepareFault(soap *context, const char **, const char **)
{
    // Otherwise the fault would be framed like the request.
    context->mode &= ~(SOAP_ENC_DIME | SOAP_ENC_MIME);
    // gSOAP takes an envelope of another namespace for a message without one.
    const bool isForeignEnvelope = context->error == SOAP_NO_METHOD && std::string_view(context->tag).ends_with("Envelope");
    if (currentExchange->attachmentError)
        context->error = currentExchange->attachmentError;
    else if (currentExchange->isOverLimit)
        context->error = currentExchange->isLoggedIn ? SOAP_LENGTH : SOAP_PROHIBITED;
    else if (isForeignEnvelope)
        context->error = SOAP_VERSIONMISMATCH;
}

// The other direction stays open: a caller who is still sending would otherwise lose our answer.
int endAnswer(soap *, SOAP_SOCKET socket, int)
{
    return ::shutdown(socket, SHUT_WR);
}

// Reads and discards what a refused caller goes on sending, for a while.
void discardRest(int socket, const std::stop_token &stop)
{
    constexpr int silenceMilliseconds = 2000;
    constexpr auto patience = std::chrono::seconds(10);
    const auto end = std::chrono::steady_clock::now() + patience;
    std::vector<char> discarded(SOAP_BUFLEN);
    pollfd more{socket, POLLIN, 0};
    while (std::chrono::steady_clock::now() < end && !stop.stop_requested() && ::poll(&more, 1, silenceMilliseconds) > 0 &&
           ::recv(socket, discarded.data(), discarded.size(), 0) > 0) {
    }
}

void installHooks(soap *context, Exchange &exchange)
{
    exchange.limitAfterLogin = context->recv_maxlength ? context->recv_maxlength : std::numeric_limits<int>::max();
    context->recv_maxlength = 0;
    context->fparse = parseHead;
    context->frecv = receive;
    context->fseterror = prepareFault;
    context->fshutdownsocket = endAnswer;
    if (exchange.service.address == "127.0.0.1")
        context->fparsehdr = refuseBrowsers;
    if (context->fdimewrite)
        exchange.writeAttachment = std::exchange(context->fdimewrite, writeAttachment);
}

} // namespace

void serveSoapExchange(soap *context, int socket, const SoapService &service, std::stop_token stop,
                       const std::function<bool(const std::string &)> &admit)
{
    Exchange exchange{.service = service, .stop = stop, .admit = admit};
    currentExchange = &exchange;
    if (!service.prepare || service.prepare(context)) {
        installHooks(context, exchange);
        if (service.serve(context) && context->error != SOAP_EOF && service.report)
            service.report(faultOf(context));
        soap_closesock(context);
        if (exchange.bodyLeft != 0u)
            discardRest(socket, stop);
    }
    soap_closesock(context);
    currentExchange = nullptr;
}

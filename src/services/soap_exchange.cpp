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
    size_t limit = bytesWithoutLogin;
    size_t received = 0;
    bool beginsWithMethod = false;
    bool isLoggedIn = false;
    bool isOverLimit = false;

    // While we read the body, and not gSOAP.
    bool isReadingBody = false;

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

// A browser names the page's origin, or sends a foreign host name or a simple content type. None of our callers does. Those of
// SOAP are not simple: before them, a browser asks for permission.
int refuseBrowsers(soap *context, const char *key, const char *value)
{
    const std::string_view text = value;
    const std::string_view host = text.substr(0, text.find(':'));
    const bool isSoap = !soap_tag_cmp(value, "text/xml*") || !soap_tag_cmp(value, "application/soap+xml*");
    if (!soap_tag_cmp(key, "Origin") || (!soap_tag_cmp(key, "Host") && host != "127.0.0.1" && host != "localhost") ||
        (!soap_tag_cmp(key, "Content-Type") && !isSoap))
        return Forbidden;
    return defaultHooks().fparsehdr(context, key, value);
}

// gSOAP would keep MIME parts and inflated bodies in memory.
int checkBody(soap *context, const Exchange &exchange)
{
    const int mode = context->mode | context->imode;
    const bool hasAttachments = mode & SOAP_ENC_DIME;
    const bool isUnsupported = (mode & SOAP_ENC_MIME) || context->zlib_in != SOAP_ZLIB_NONE;
    const bool isTooLarge = !hasAttachments && context->length > exchange.limit;
    if (!exchange.isLoggedIn && (hasAttachments || isUnsupported || isTooLarge))
        return SOAP_PROHIBITED;
    if (isUnsupported || (hasAttachments && !exchange.service.beginAttachment))
        return UnsupportedMediaType;
    return isTooLarge ? int(PayloadTooLarge) : SOAP_OK;
}

// Reads a body without the framing of HTTP.
class BodyReader
{
public:
    explicit BodyReader(soap *context)
        : m_context(context), m_isChunked((context->imode & SOAP_IO) == SOAP_IO_CHUNK), m_left(m_isChunked ? 0 : context->length)
    {
    }

    // The next piece, at most so long. Empty at the end of the body, and when it breaks off or is over the limit.
    std::string_view next(size_t size)
    {
        const bool hasMore = m_left > 0 || (m_isChunked && !m_isAtEnd && beginChunk());
        if (!hasMore || !fillBuffer())
            return {};
        const size_t length = std::min({size, m_left, m_context->buflen - m_context->bufidx});
        const std::string_view piece(m_context->buf + m_context->bufidx, length);
        m_context->bufidx += length;
        m_left -= length;
        m_hasBegun = true;
        return piece;
    }

    // Answers whether there were so many bytes.
    bool append(size_t size, std::string &text)
    {
        while (size > 0) {
            const std::string_view piece = next(size);
            if (piece.empty())
                return false;
            text += piece;
            size -= piece.size();
        }
        return true;
    }

    // Call it when next() has returned nothing.
    bool isWhole() const { return m_left == 0 && (m_isAtEnd || !m_isChunked); }

private:
    bool fillBuffer()
    {
        if (m_context->bufidx >= m_context->buflen) {
            m_context->bufidx = 0;
            m_context->buflen = m_context->frecv(m_context, m_context->buf, sizeof m_context->buf);
        }
        return m_context->buflen > 0;
    }

    std::optional<std::string> readLine()
    {
        constexpr size_t longestLine = 1000;
        std::string line;
        while (fillBuffer() && line.size() < longestLine) {
            const char byte = m_context->buf[m_context->bufidx++];
            if (byte != '\n') {
                line += byte;
                continue;
            }
            if (line.ends_with('\r'))
                line.pop_back();
            return line;
        }
        return std::nullopt;
    }

    // False behind the last chunk, too.
    bool beginChunk()
    {
        constexpr int hexadecimal = 16;
        if (m_hasBegun && readLine() != std::string())
            return false;
        const std::string line = readLine().value_or(std::string());
        const auto result = std::from_chars(line.data(), line.data() + line.size(), m_left, hexadecimal);
        if (result.ec != std::errc())
            return false;
        m_isAtEnd = m_left == 0 && readLine();
        return m_left > 0;
    }

    soap *const m_context;
    const bool m_isChunked;

    // Of the body, or of the present chunk.
    size_t m_left;
    bool m_hasBegun = false;
    bool m_isAtEnd = false;
};

// A message with attachments consists of DIME records. The first one is the XML.
class DimeReader
{
public:
    DimeReader(soap *context, const Exchange &exchange) : m_context(context), m_service(exchange.service), m_body(context) {}

    bool read(std::string &xml)
    {
        Record record;
        bool isGood = begin(record) && m_body.append(record.size, xml) && skipPadding(record.size);
        while (isGood && record.continues)
            isGood = goOn(record) && m_body.append(record.size, xml) && skipPadding(record.size);
        while (isGood && !record.isLast)
            isGood = begin(record) && readAttachment(record);
        return isGood && m_body.next(1).empty() && m_body.isWhole();
    }

private:
    struct Record
    {
        bool isLast = false;

        // The next record has more of the same content.
        bool continues = false;
        std::string id;
        std::string type;
        size_t size = 0;
    };

    static size_t paddingOf(size_t size) { return -size % 4; }

    bool readText(size_t size, std::string &text)
    {
        text.clear();
        return m_body.append(size, text) && skipPadding(size);
    }

    bool skipPadding(size_t size)
    {
        std::string padding;
        return m_body.append(paddingOf(size), padding);
    }

    bool begin(Record &record)
    {
        constexpr size_t headSize = 12;
        constexpr int version = 1;
        std::string head;
        if (!m_body.append(headSize, head))
            return false;
        const auto number = [&](size_t from, size_t bytes) {
            size_t value = 0;
            for (const char byte : head.substr(from, bytes))
                value = value << 8 | static_cast<unsigned char>(byte);
            return value;
        };
        const int flags = head[0];
        record.isLast = flags & 2;
        record.continues = flags & 1;
        record.size = number(8, 4);
        std::string options;
        return (flags >> 3 & 0x1F) == version && readText(number(2, 2), options) && readText(number(4, 2), record.id) &&
               readText(number(6, 2), record.type);
    }

    // Only the first record of a content tells what it is.
    bool goOn(Record &record) { return begin(record) && record.id.empty() && record.type.empty(); }

    bool readAttachment(Record &record)
    {
        if (!m_service.beginAttachment(m_context, {record.id, record.type, record.size}))
            return false;
        bool isGood = readContent(record.size);
        while (isGood && record.continues)
            isGood = goOn(record) && readContent(record.size);
        m_service.endAttachment(m_context, isGood);
        return isGood;
    }

    // What goes to disk does not count against the limit.
    bool readContent(size_t size)
    {
        Exchange &exchange = *currentExchange;
        for (size_t left = size; left > 0;) {
            const std::string_view piece = m_body.next(left);
            if (piece.empty() || !m_service.writeAttachment(m_context, piece))
                return false;
            left -= piece.size();
            exchange.limit = std::min(exchange.limit + piece.size() + piece.size() / attachmentBytesPerFramingByte,
                                      exchange.received + exchange.limitAfterLogin);
        }
        return skipPadding(size);
    }

    soap *const m_context;
    const SoapService &m_service;
    BodyReader m_body;
};

// Reads the whole request, so that gSOAP gets nothing but XML, which the service may have changed.
int readBody(soap *context, Exchange &exchange)
{
    const bool hasAttachments = (context->mode | context->imode) & SOAP_ENC_DIME;
    std::string xml;
    int error = SOAP_OK;
    exchange.isReadingBody = true;
    if (hasAttachments) {
        error = DimeReader(context, exchange).read(xml) ? SOAP_OK : SOAP_DIME_ERROR;
    } else {
        BodyReader body(context);
        body.append(std::numeric_limits<size_t>::max(), xml);
        error = body.isWhole() ? SOAP_OK : SOAP_EOF;
    }
    exchange.isReadingBody = false;
    context->imode &= ~(SOAP_IO | SOAP_ENC_DIME);
    context->mode &= ~SOAP_ENC_DIME;
    if (error) {
        soap_set_version(context, 1); // The fault needs an envelope, and none has been read.
        return error;
    }
    if (const int refusal = exchange.service.editXml(context, xml))
        return refusal;
    context->bufidx = context->buflen = 0;
    exchange.received = 0;
    exchange.bodyLeft = xml.size();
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
    return !refusal && exchange.service.editXml && exchange.isLoggedIn && hasXml ? readBody(context, exchange) : refusal;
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
    if (exchange.bodyLeft == 0u)
        return endOfInput(context);
    exchange.isOverLimit = isOverLimit(context, exchange);
    if (exchange.isOverLimit)
        return endOfInput(context);
    const size_t piece = exchange.isReadingBody ? size : xmlBytesPerRead;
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

void prepareFault(soap *context, const char **, const char **)
{
    // Otherwise the fault would be framed like the request.
    context->mode &= ~(SOAP_ENC_DIME | SOAP_ENC_MIME);
    // gSOAP takes an envelope of another namespace for a message without one.
    const bool isForeignEnvelope = context->error == SOAP_NO_METHOD && std::string_view(context->tag).ends_with("Envelope");
    if (currentExchange->isOverLimit)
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

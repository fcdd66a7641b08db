#include "supportkit/network/soap.h"

#include "corekit/xml/sdocument.h"
#include "corekit/xml/xml_node.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/io/text_coding.h"
#include "supportkit/network/web_request.h"
#include "supportkit/xml/node.h"

using namespace Qt::StringLiterals;

namespace {

constexpr char emptyEnvelope[] = "<Envelope><Body/></Envelope>";

QByteArray envelopeFor(const QString &nameSpace, const QString &operation, const Map *values)
{
    ZECore::XmlNode envelope{.name = u"soap:Envelope"_s};
    envelope.setAttribute(u"xmlns:soap"_s, u"http://schemas.xmlsoap.org/soap/envelope/"_s);
    ZECore::XmlNode &call = envelope.add(u"soap:Body"_s).add(operation);
    const QString prefix = operation.contains(u':') ? u':' + operation.section(u':', 0, 0) : QString();
    if (!nameSpace.isEmpty())
        call.setAttribute(u"xmlns"_s + prefix, nameSpace);
    if (values)
        for (const auto &[name, value] : values->entries())
            call.add(name, value);
    return envelope.toXml(0, true);
}

WebAnswer post(const FrameworkObject &caller, WebRequest request, const QByteArray &envelope, const QString &action)
{
    request.body = envelope;
    request.headers = {"Content-Type: text/xml; charset=utf-8", "SOAPAction: \"" + action.toUtf8() + '"', "Expect:"};
    request.stop = caller.runningCall()->stopToken();
    const WebAnswer answer = sendWebRequest(request);
    if (!answer.isSuccess() && !caller.runningCall()->isAborting())
        caller.logVariant(ZECore::LogType::Error, u"SOAP service '%11' can't be reached: %12"_s,
                          QStringList{withoutPassword(request.url), answer.error});
    return answer;
}

} // namespace

Soap::Soap(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &endpoint)
    : FrameworkObject(std::move(environment)), m_endpoint(endpoint)
{
}

std::unique_ptr<FrameworkObject> Soap::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                              const QVariantList &arguments)
{
    return std::make_unique<Soap>(environment, arguments.value(0).toString());
}

void Soap::setLogin(const QString &user, const QString &password)
{
    m_user = user;
    m_password = password;
}

QObject *Soap::call(const QString &nameSpace, const QString &operation, Map *values, const QString &action) const
{
    WebRequest request;
    request.url = m_endpoint;
    request.user = m_user;
    request.password = m_password;
    const WebAnswer answer = post(*this, request, envelopeFor(nameSpace, operation, values), action);
    if (!answer.isSuccess())
        return nullptr;
    // An operation without a result answers an empty Body, or nothing at all.
    const bool isAccepted = answer.status / 100 == 2;
    ZECore::SDocument document;
    if (!document.setContent(isAccepted && answer.body.isEmpty() ? emptyEnvelope : answer.body))
        logVariant(ZECore::LogType::Warning, u"The answer of SOAP service '%1' is no XML"_s, withoutPassword(m_endpoint));
    const QString body = u"/*[local-name()='Envelope']/*[local-name()='Body']"_s;
    auto content = document.evalToNodes(body + "/*"_L1);
    if (content.isEmpty() && isAccepted)
        content = document.evalToNodes(body);
    const bool isFault = !content.isEmpty() && content.first().getQualifiedName().section(u':', -1) == "Fault"_L1;
    if (!content.isEmpty() && !isFault)
        return newNodeObject(environment(), content.first());
    const QString reason = isFault ? document.evalToString(u"//*[local-name()='faultstring' or local-name()='Text']"_s)
                                   : u"status %1"_s.arg(answer.status);
    logVariant(ZECore::LogType::Error, u"SOAP operation '%11' failed: %12"_s, QStringList{operation, reason});
    return nullptr;
}

QString SoapFunctions::request(const QString &url, const QString &envelope, const QString &action) const
{
    WebRequest request;
    request.url = url;
    const WebAnswer answer = post(*this, request, envelope.toUtf8(), action);
    return answer.isSuccess() ? decodeText(answer.body, {}) : QString();
}

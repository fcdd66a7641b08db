/*
 * Tells which connections leave an element for a given outcome, and writes the summary of a sent
 * or failed job as an XML file. The questions about traffic and outcome all go through
 * hasConnection() and differ only in the traffic types and the level they hand to it. The summary
 * comes from the filled info struct alone. Nothing is kept between calls, so they may come in any
 * order.
 */
#include "corekit/element/network_tools_traffic_light_helper.h"

#include "corekit/base/time_text.h"
#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

// One and the same connection must meet both conditions: one that takes logs on success and
// another that takes data on error don't add up to data on success. An element without connections
// gives false.
static bool hasConnection(const Flow &flow, const QString &elementId, const QStringList &traffic, ResultLevel level)
{
    return std::ranges::any_of(flow.getOutgoingConnections(elementId), [&](const FlowObject &connection) {
        return traffic.contains(connection.getFieldAsString(XMLKey::TRAFFICTYPE)) && takesLevel(connection, level);
    });
}

// Counts connections of whatever traffic type and level, so true here promises nothing about the
// narrower questions below.
bool NetworkToolsTrafficLightHelper::hasOutgoingConnections(const Flow &flow, const QString &elementId)
{
    return !flow.getOutgoingConnections(elementId).isEmpty();
}

bool NetworkToolsTrafficLightHelper::hasDataErrorConnection(const Flow &flow, const QString &elementId)
{
    // Either type will do, because a connection for data with log brings the data as well.
    return hasConnection(flow, elementId, {XMLValues::DATA, XMLValues::DATAWITHLOG}, ResultLevel::Error);
}

bool NetworkToolsTrafficLightHelper::hasLogSuccessConnection(const Flow &flow, const QString &elementId)
{
    // A connection for data with log doesn't count here. Whoever wants to know of both asks
    // hasDataWithLogSuccessConnection(), too.
    return hasConnection(flow, elementId, {XMLValues::LOG}, ResultLevel::Success);
}

bool NetworkToolsTrafficLightHelper::hasDataWithLogSuccessConnection(const Flow &flow, const QString &elementId)
{
    return hasConnection(flow, elementId, {XMLValues::DATAWITHLOG}, ResultLevel::Success);
}

QString NetworkToolsTrafficLightHelper::getMostRecentOccurrence(const IJT &ijt)
{
    const QList<OccurrenceFullInfo> occurrences = ijt.getOccurrences();
    // Relies on the history being in order of time, with the newest step at the end. The check
    // comes first because last() must not be called on an empty list.
    return occurrences.isEmpty() ? QString() : occurrences.last().type + u' ' + occurrences.last().time;
}

QString NetworkToolsTrafficLightHelper::generateXmlResult(const NetworkToolsTrafficLightLogInfo &info, const QString &folder)
{
    XmlNode summary{.name = info.kind};
    for (const auto &[name, value] :
         std::initializer_list<std::pair<QString, QString>>{{u"FileName"_s, info.fileName},
                                                            {u"Prefix"_s, info.prefix},
                                                            {u"Flow"_s, info.flow},
                                                            {u"Element"_s, info.element},
                                                            {u"User"_s, info.user},
                                                            {u"Submitter"_s, info.submitter},
                                                            {u"Server"_s, info.server},
                                                            {u"Port"_s, QString::number(info.port)},
                                                            {u"Started"_s, stampTime(info.started)},
                                                            {u"Finished"_s, stampTime(info.finished)},
                                                            {u"Bytes"_s, QString::number(info.bytes)},
                                                            {u"Files"_s, QString::number(info.files)},
                                                            {u"IsFile"_s, info.isFile ? XMLValues::YES : XMLValues::NO},
                                                            {u"Priority"_s, QString::number(info.priority)},
                                                            {u"ArrivalStamp"_s, QString::number(info.arrivalStamp)},
                                                            {u"LastStep"_s, info.occurrence}}) {
        // Only empty texts are left out. Without a user there is no "User" attribute, but a port
        // of 0 still appears as "0".
        if (!value.isEmpty())
            summary.setAttribute(name, value);
    }
    // Every kind other than "FtpSend" gets "Recipients". Unlike the attributes, the target is
    // added even when it is empty.
    summary.add(info.kind == "FtpSend"_L1 ? u"RemotePath"_s : u"Recipients"_s, info.target);
    for (const QString &file : info.fileList)
        summary.add(u"File"_s, file);
    const QString path = FileHandler::getTempFilePath(info.baseName + ".xml"_L1, folder);
    // The path is handed out only after saving has succeeded, so callers can take an empty one as
    // the failure.
    return summary.save(path) ? path : QString();
}

} // namespace ZECore

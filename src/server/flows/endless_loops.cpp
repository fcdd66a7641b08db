/*
 * Draws a map of places from the connections that let every successful job through, then walks it
 * from each folder element to see whether the way returns to its start. Elements that share a
 * folder path are one node, so a loop can close without a connection between them. The search ends
 * with the first loop, so the list holds one finding at most.
 */
#include "server/flows/endless_loops.h"

#include "corekit/element/delivery.h"
#include "corekit/flow/element_type.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QSet>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

bool passesAllJobsOn(const FlowObject &element)
{
    constexpr ElementType types[] = {ElementType::Folder, ElementType::Compress, ElementType::Uncompress, ElementType::FileType,
                                     ElementType::FTPSend};
    return std::ranges::any_of(types, [&](ElementType type) { return element.is(type); });
}

bool takesAllJobs(const FlowObject &connection)
{
    // A connection that lacks the field counts as unfiltered, like one that holds the given value
    // in upper or lower case.
    const auto isSetTo = [&](const QString &field, const QString &value) {
        return !connection.hasField(field) || connection.getFieldAsString(field).compare(value, Qt::CaseInsensitive) == 0;
    };
    return connection.acceptFile() && isSetTo(XMLKey::INCLUDEMASK, u"All Files"_s) &&
           isSetTo(XMLKey::EXCLUDEMASK, u"No Files"_s) && isSetTo(XMLKey::TRAFFICTYPE, XMLValues::DATA) &&
           takesLevel(connection, ResultLevel::Success);
}

// Elements with the same folder are one place: what one delivers there the other takes.
QString placeOf(const FlowObject &element)
{
    const QString folder = element.getFolderPath();
    return folder.isEmpty() ? element.getId() : folder;
}

} // namespace

QList<Finding> findEndlessLoops(const Flow &flow)
{
    QMultiMap<QString, QString> next;
    for (const FlowObject &element : flow.getFlowObjects())
        if (!element.isConnection() && passesAllJobsOn(element))
            for (const FlowObject &connection : flow.getOutgoingConnections(element.getId()))
                if (takesAllJobs(connection))
                    next.insert(placeOf(element), placeOf(flow.getFlowObject(connection.destinationId())));
    for (const FlowObject &element : flow.getFlowObjects(ElementType::Folder)) {
        const QString start = placeOf(element);
        // The start is left out at first. It enters the set when some way leads back to it, and
        // that is the loop.
        QSet<QString> seen;
        QStringList ahead = next.values(start);
        while (!ahead.isEmpty() && !seen.contains(start)) {
            const QString place = ahead.takeLast();
            // A place met before is not followed again, so the walk also ends in a loop that
            // leaves out the start.
            if (!seen.contains(place))
                ahead += next.values(place);
            seen.insert(place);
        }
        if (seen.contains(start))
            return {
                {.text =
                     u"Jobs would come back to this folder again and again; end in another folder, or set a filter on their way"_s,
                 .objectId = element.getId(),
                 .fieldName = XMLKey::PATH}};
    }
    return {};
}

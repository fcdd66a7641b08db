/*
 * Converts a JobInfoRecord to a JobInfo node and back. Two tables pair tags with member pointers,
 * and both directions loop over them, so a text field added to a table is written and read alike.
 * The flag and the custom columns have code of their own in each direction.
 */
#include "corekit/requests/job_info_record.h"

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

struct Field
{
    const char *tag;
    QString JobInfoRecord::*text;
};

// The flag of the ticket stands between these two groups.
constexpr Field namingFields[] = {{"JobPath", &JobInfoRecord::jobPath}, {"JobPrefix", &JobInfoRecord::jobPrefix}};
// The order here is the order of the written nodes. Reading goes by tag and does not depend on it.
constexpr Field ticketFields[] = {{"WaitingSince", &JobInfoRecord::waitingSince}, {"JobState", &JobInfoRecord::jobState},
                                  {"EnteredState", &JobInfoRecord::enteredState}, {"SubmitPoint", &JobInfoRecord::submitPoint},
                                  {"Submitted", &JobInfoRecord::submitted},       {"UserName", &JobInfoRecord::userName}};

const QString validTag = u"JobTicketIsValid"_s;

QString customTag(size_t column)
{
    // Columns count from 0 and tags from 1, so five columns give Custom1 to Custom5.
    return u"Custom%1"_s.arg(column + 1);
}

} // namespace

XmlNode JobInfoRecord::toXml() const
{
    XmlNode node{u"JobInfo"_s};
    for (const Field &field : namingFields)
        node.add(QLatin1String(field.tag), this->*field.text);
    node.add(validTag, jobTicketIsValid ? u"true"_s : u"false"_s);
    for (const Field &field : ticketFields)
        node.add(QLatin1String(field.tag), this->*field.text);
    for (size_t column = 0; column < custom.size(); ++column)
        node.add(customTag(column), custom[column]);
    return node;
}

JobInfoRecord JobInfoRecord::fromXml(const XmlNode &node)
{
    JobInfoRecord record;
    // A missing tag leaves the member at its default, an empty text.
    const auto read = [&](const QString &tag, QString &text) {
        if (const XmlNode *child = node.child(tag))
            text = child->text;
    };
    for (const Field &field : namingFields)
        read(QLatin1String(field.tag), record.*field.text);
    for (const Field &field : ticketFields)
        read(QLatin1String(field.tag), record.*field.text);
    QString valid;
    read(validTag, valid);
    // Only the exact text "true" sets the flag; "True", "1" or a missing tag give false.
    record.jobTicketIsValid = valid == u"true";
    for (size_t column = 0; column < record.custom.size(); ++column)
        read(customTag(column), record.custom[column]);
    return record;
}

} // namespace ZECore

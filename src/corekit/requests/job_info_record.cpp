#include "corekit/requests/job_info_record.h"

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

struct Field
{
    const char *tag;
    QString JobInfoRecord::*text;
};

constexpr Field fields[] = {{"JobPath", &JobInfoRecord::jobPath},           {"JobPrefix", &JobInfoRecord::jobPrefix},
                            {"WaitingSince", &JobInfoRecord::waitingSince}, {"JobState", &JobInfoRecord::jobState},
                            {"EnteredState", &JobInfoRecord::enteredState}, {"SubmitPoint", &JobInfoRecord::submitPoint},
                            {"Submitted", &JobInfoRecord::submitted},       {"UserName", &JobInfoRecord::userName}};

const QString validTag = u"JobTicketIsValid"_s;

QString customTag(size_t column)
{
    return u"Custom%1"_s.arg(column + 1);
}

} // namespace

XmlNode JobInfoRecord::toXml() const
{
    XmlNode node{u"JobInfo"_s};
    for (const Field &field : fields)
        node.add(QLatin1String(field.tag), this->*field.text);
    node.add(validTag, jobTicketIsValid ? u"true"_s : u"false"_s);
    for (size_t column = 0; column < custom.size(); ++column)
        node.add(customTag(column), custom[column]);
    return node;
}

JobInfoRecord JobInfoRecord::fromXml(const XmlNode &node)
{
    JobInfoRecord record;
    const auto read = [&](const QString &tag, QString &text) {
        if (const XmlNode *child = node.child(tag))
            text = child->text;
    };
    for (const Field &field : fields)
        read(QLatin1String(field.tag), record.*field.text);
    QString valid;
    read(validTag, valid);
    record.jobTicketIsValid = valid == u"true";
    for (size_t column = 0; column < record.custom.size(); ++column)
        read(customTag(column), record.custom[column]);
    return record;
}

} // namespace ZECore

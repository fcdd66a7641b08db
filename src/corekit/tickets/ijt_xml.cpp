// The file format of a ticket.
#include "corekit/tickets/ijt_data.h"

#include "corekit/base/time_text.h"
#include "corekit/text/cdata_fixer.h"
#include "corekit/text/name_text.h"
#include "corekit/xml/xml_node.h"

#include <QTimeZone>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// Ties an attribute's name in the file to a member of a record. Writer and reader go through the
// same tables, so a text added to a table is both saved and loaded. A changed name loses the value
// in tickets already on disk.
template<class Record, class Value = QString>
struct Attribute
{
    const char *name;
    Value Record::*value;
};

// fromXml() assigns every one of these, so an attribute that is missing replaces even a default
// such as that of hiddenMark. An entry for a new member is enough to store it.
constexpr Attribute<IJTData> ticketTexts[] = {
    {"Id", &IJTData::id},
    {"FamilyID", &IJTData::familyId},
    {"MakerId", &IJTData::makerId},
    {"FlowId", &IJTData::flowId},
    {"FlowName", &IJTData::flowName},
    {"ActiveFileName", &IJTData::activeFileName},
    {"ActiveFileNameTime", &IJTData::activeFileNameTime},
    {"HomeFolder", &IJTData::homeFolder},
    {"FileIdentity", &IJTData::fileIdentity},
    {"FileOwner", &IJTData::fileOwner},
    {"Owner", &IJTData::owner},
    {"CopiedForConnection", &IJTData::copiedForConnection},
    {"DeletionCheckTime", &IJTData::deletionCheckTime},
    {"HiddenFromClient", &IJTData::hiddenMark},
    {"LocationPath", &IJTData::locationPath},
    {"OriginalPath", &IJTData::originalPath},
    {"OriginalName", &IJTData::originalName},
    {"CheckpointEnterTime", &IJTData::checkpointEnterTime},
    {"CheckpointLockData", &IJTData::checkpointLock},
};

// Written as "Yes" when set and left out otherwise; any other text is read as false.
constexpr Attribute<IJTData, bool> ticketFlags[] = {
    {"FailedOnce", &IJTData::failedOnce},
    {"LeftFlow", &IJTData::leftFlow},
    {"NeedsFlush", &IJTData::needsFlush},
    {"HasSiblings", &IJTData::hasSiblings},
};

constexpr Attribute<IJFSubmitInfo> submitTexts[] = {
    {"Name", &IJFSubmitInfo::jobName},
    {"Time", &IJFSubmitInfo::submitTime},
    {"SubmitPoint", &IJFSubmitInfo::submitPoint},
    {"User", &IJFSubmitInfo::userName},
};

constexpr Attribute<DatasetEntry> datasetTexts[] = {
    {"Name", &DatasetEntry::name},
    {"Model", &DatasetEntry::model},
    {"File", &DatasetEntry::file},
};

constexpr Attribute<OccurrenceFullInfo> occurrenceTexts[] = {
    {"Type", &OccurrenceFullInfo::type},
    {"Time", &OccurrenceFullInfo::time},
    {"Module", &OccurrenceFullInfo::module},
    {"Flow", &OccurrenceFullInfo::flow},
    {"Element", &OccurrenceFullInfo::element},
    {"ElementId", &OccurrenceFullInfo::elementId},
    {"OutElement", &OccurrenceFullInfo::outElement},
    {"ConnectionType", &OccurrenceFullInfo::connectionType},
    {"Origin", &OccurrenceFullInfo::origin},
    {"User", &OccurrenceFullInfo::user},
};

// The log message isn't a text and has no entry here. It becomes the child "Log", see
// writeProblem().
constexpr Attribute<ProblemJobInfo> problemTexts[] = {
    {"Message", &ProblemJobInfo::message},
    {"Reason", &ProblemJobInfo::reason},
    {"FlowId", &ProblemJobInfo::flowId},
    {"ElementId", &ProblemJobInfo::elementId},
    {"ActiveActionId", &ProblemJobInfo::activeActionId},
    {"Time", &ProblemJobInfo::time},
    {"JobPath", &ProblemJobInfo::jobPath},
    {"ConnectionId", &ProblemJobInfo::connectionId},
    {"Module", &ProblemJobInfo::module},
};

// The message's type is missing here because it is a number; writeProblem() and readProblem()
// handle it themselves.
constexpr Attribute<LogMessage> logTexts[] = {
    {"Text", &LogMessage::text},     {"Argument", &LogMessage::argument}, {"Module", &LogMessage::module},
    {"Ticket", &LogMessage::ticket}, {"Flow", &LogMessage::flow},         {"Element", &LogMessage::element},
    {"User", &LogMessage::user},     {"Folder", &LogMessage::folder},     {"OutFolder", &LogMessage::outfolder},
    {"File", &LogMessage::file},     {"OutFile", &LogMessage::outfile},
};

constexpr Attribute<OpenStep::Put> putTexts[] = {
    {"From", &OpenStep::Put::from},
    {"To", &OpenStep::Put::to},
    {"Duplicates", &OpenStep::Put::duplicates},
    {"Delivered", &OpenStep::Put::delivered},
    {"Identity", &OpenStep::Put::identity},
};

// The modification time and the size are no texts, so writeStep() and readOriginal() add them.
constexpr Attribute<OpenStep::Original> originalTexts[] = {
    {"List", &OpenStep::Original::list},
    {"Backing", &OpenStep::Original::backing},
    {"Path", &OpenStep::Original::entry},
    {"Fingerprint", &OpenStep::Original::fingerprint},
};

// All three are written for a drop with a known extent, zeros included. readDrop() takes their
// presence as the sign that there is one.
constexpr Attribute<Extent, qint64> extentNumbers[] = {
    {"Bytes", &Extent::content},
    {"Entries", &Extent::entries},
    {"Written", &Extent::written},
};

// Writes XML straight into one buffer. Every hop of a job writes its ticket, and building a tree of nodes first would cost as
// much as writing the file.
class TicketWriter
{
public:
    TicketWriter() { m_xml.reserve(usualSize); }

    // Copies the buffer. The text is complete only after each open() has had its close() or
    // closeWithText().
    QByteArray take() { return QByteArray::fromStdString(m_xml); }

    // Begins an element inside the one that is open.
    TicketWriter &open(const char *name)
    {
        // A start tag stays unfinished so that attributes can follow. A child finishes its
        // parent's tag: open("IJT") and open("Action") give "<IJT>", a line break and " <Action".
        if (std::exchange(m_isInTag, true))
            m_xml += ">\n";
        // The indentation is the number of elements around this one, so it is taken before the
        // name is pushed.
        m_xml.append(m_open.size(), ' ').append("<").append(name);
        // Only the pointer is kept, so the name must live until the element is closed. String
        // literals do.
        m_open.push_back(name);
        return *this;
    }

    // An empty value is left out.
    TicketWriter &attribute(std::string_view name, const QString &value)
    {
        if (!value.isEmpty()) {
            m_xml.append(" ").append(name).append("=\"");
            escape(value);
            m_xml += '"';
        }
        return *this;
    }

    // Unlike attribute(), this writes a 0 too. Callers that want it left out check first.
    TicketWriter &number(const char *name, auto value)
    {
        m_xml.append(" ").append(name).append("=\"").append(std::to_string(value)).append("\"");
        return *this;
    }

    // Writes the texts in the order of the table. Its length is deduced from the array.
    template<class Record, size_t count>
    TicketWriter &attributes(const Record &record, const Attribute<Record> (&texts)[count])
    {
        for (const auto &text : texts)
            attribute(text.name, record.*text.value);
        return *this;
    }

    void close()
    {
        const char *name = m_open.back();
        m_open.pop_back();
        // If the tag is still unfinished, the element has no children and ends with "/>".
        // Otherwise it gets an end tag on its own line. Either way the flag ends up false, so the
        // parent knows that it has content.
        if (std::exchange(m_isInTag, false))
            m_xml += "/>\n";
        else
            m_xml.append(m_open.size(), ' ').append("</").append(name).append(">\n");
    }

    // For an element that has attributes but no children. The text stands directly between the
    // tags, without indentation or line breaks, since those would be read back as part of it.
    void closeWithText(const QString &text)
    {
        m_xml += '>';
        escape(text);
        m_xml.append("</").append(m_open.back()).append(">\n");
        m_open.pop_back();
        m_isInTag = false;
    }

private:
    // Room reserved at the start so that the buffer seldom has to grow; a longer ticket still
    // fits.
    static constexpr size_t usualSize = 2048;

    void escape(const QString &text)
    {
        const auto isPrintableAscii = [](QChar letter) { return letter.unicode() >= ' ' && letter.unicode() <= '~'; };
        // Most texts take the short way, letter by letter. One with any other character, even a
        // tab or line break, is sanitized and encoded as UTF-8 first.
        if (std::ranges::all_of(text, isPrintableAscii))
            std::ranges::for_each(text, [this](QChar letter) { escape(letter.toLatin1()); });
        else
            std::ranges::for_each(toSanitizedUtf8(text).toUtf8(), [this](char byte) { escape(byte); });
    }

    void escape(char byte)
    {
        // Control characters become references too, as a parser would turn a plain line break in
        // an attribute into a space: it is written as "&#10;", and "<" as "&#60;". The cast
        // matters where char is signed, because the bytes of a UTF-8 sequence would be negative
        // there and count as control characters.
        const bool isSpecial = byte == '&' || byte == '<' || byte == '>' || byte == '"' || uchar(byte) < ' ';
        if (isSpecial)
            m_xml.append("&#").append(std::to_string(byte)).append(";");
        else
            m_xml += byte;
    }

    std::string m_xml;
    // The elements not yet closed, outermost first.
    std::vector<const char *> m_open;
    // True while the start tag of the innermost element lacks its ">". Attributes may be written
    // only then.
    bool m_isInTag = false;
};

// Members that are not in the table keep the defaults of the record, so callers set those
// afterwards.
template<class Record, size_t count>
Record readTexts(const XmlNode &node, const Attribute<Record> (&texts)[count])
{
    Record record;
    for (const auto &text : texts)
        record.*text.value = node.attribute(QLatin1StringView(text.name));
    return record;
}

// An empty list leaves no trace in the file, and the reader then leaves its list empty.
template<class Item>
void writeList(TicketWriter &xml, const char *name, const QList<Item> &items, const auto &writeItem)
{
    if (items.isEmpty())
        return;
    xml.open(name);
    for (const Item &item : items)
        writeItem(item);
    xml.close();
}

// The names of the properties become names of attributes, so they must be valid as such and within
// Latin-1. An empty value is left out, which getProperty() can't tell from one that was set.
void writeAction(TicketWriter &xml, const IJTAction &action)
{
    xml.open("Action");
    for (const auto &[name, value] : action.properties())
        xml.attribute(name.toLatin1().constData(), value);
    xml.close();
}

void writeJobData(TicketWriter &xml, const IJTData &data)
{
    // The time goes with the state: without a state, it isn't written either.
    if (!data.jobState.isEmpty())
        xml.open("JobState").attribute("Time", data.jobStateTime).closeWithText(data.jobState);
    if (!data.stamp.isEmpty())
        xml.open("TimeStamp").attribute("Folder", data.stampFolder).closeWithText(data.stamp);
    // The element is written even if all its texts are empty, because its presence alone tells the
    // reader that the information is known.
    if (data.submitInfo)
        xml.open("SubmitInfo").attributes(*data.submitInfo, submitTexts).close();
    writeList(xml, "EmailInfo", data.emails, [&](const EmailInfo &email) {
        // The semicolon parts the addresses, and readEmail() splits at it again.
        xml.open("Value").attribute("SendTo", email.addresses.join(u';'));
        xml.attribute("UseHtml", email.useHtml ? u"Yes"_s : u"No"_s).closeWithText(email.bodyText);
    });
    // Scripts may part the items of a list by a character that XML can't hold.
    writeList(xml, "UserData", data.privateData, [&](const std::pair<QString, QString> &entry) {
        // Only such values are encoded, and the mark "Escaped" tells readPrivateData() to decode
        // them. The key is written as it is.
        const bool isEscaped = CDATAFixer::isNeededFor(entry.second);
        xml.open("UserDataElem").attribute("UserDataKey", entry.first).attribute("Escaped", isEscaped ? u"Yes"_s : QString());
        xml.closeWithText(isEscaped ? CDATAFixer::encodeCDATASection(entry.second) : entry.second);
    });
    writeList(xml, "Datasets", data.datasets,
              [&](const DatasetEntry &entry) { xml.open("DatasetEntry").attributes(entry, datasetTexts).close(); });
    writeList(xml, "OccurrenceList", data.occurrences,
              [&](const OccurrenceFullInfo &entry) { xml.open("Occurrence").attributes(entry, occurrenceTexts).close(); });
}

void writeProblem(TicketWriter &xml, const ProblemJobInfo &problem)
{
    xml.open("Problem").attributes(problem, problemTexts);
    // The type is stored as its number, so the numbers of LogType are part of the file format.
    xml.open("Log").number("Type", int(problem.logMessage.type)).attributes(problem.logMessage, logTexts).close();
    xml.close();
}

void writeStep(TicketWriter &xml, const OpenStep &step)
{
    xml.open("Step");
    for (const OpenStep::Put &put : step.puts)
        xml.open("Put").attributes(put, putTexts).close();
    for (const OpenStep::Original &original : step.originals) {
        xml.open("Original").attributes(original, originalTexts);
        xml.attribute("FileDate", stampTime(original.modified)).number("FileSize", original.size).close();
    }
    for (const QString &drop : step.drops) {
        xml.open("Drop").attribute("Path", drop);
        // A drop without an entry gets no numbers, which keeps an unknown extent apart from one of
        // zero.
        if (const auto copied = step.copied.constFind(drop); copied != step.copied.cend()) {
            for (const auto &number : extentNumbers)
                xml.number(number.name, (*copied).*number.value);
        }
        xml.close();
    }
    // A whole ticket goes into one attribute, escaped like any text. A ticket within a ticket is
    // escaped again: "<" becomes "&#60;" and then "&#38;#60;". Each parse takes off one layer.
    for (const QString &ticket : step.tickets)
        xml.open("Ticket").attribute("Content", ticket).close();
    xml.close();
}

OpenStep::Original readOriginal(const XmlNode &node)
{
    OpenStep::Original original = readTexts(node, originalTexts);
    original.modified = fromStampTime(node.attribute(u"FileDate"_s));
    original.size = node.attribute(u"FileSize"_s).toLongLong();
    return original;
}

// The entry in copied is made only when a number is found, as the operator [] inserts it on first
// use. It has the same key as the path in drops.
void readDrop(OpenStep &step, const XmlNode &node)
{
    const QString path = node.attribute(u"Path"_s);
    step.drops << path;
    for (const auto &number : extentNumbers) {
        if (const QString text = node.attribute(QLatin1StringView(number.name)); !text.isEmpty())
            step.copied[path].*number.value = text.toLongLong();
    }
}

// Keeps the order within each kind, but not between kinds; writeStep() groups them anyway. Entries
// with other names are skipped.
OpenStep readStep(const XmlNode &node)
{
    OpenStep step;
    for (const XmlNode &entry : node.children) {
        if (entry.name == u"Put")
            step.puts << readTexts(entry, putTexts);
        else if (entry.name == u"Original")
            step.originals << readOriginal(entry);
        else if (entry.name == u"Drop")
            readDrop(step, entry);
        else if (entry.name == u"Ticket")
            step.tickets << entry.attribute(u"Content"_s);
    }
    return step;
}

ProblemJobInfo readProblem(const XmlNode &node)
{
    ProblemJobInfo problem = readTexts(node, problemTexts);
    if (const XmlNode *log = node.child(u"Log"_s)) {
        // This replaces the whole message, so the type can only be set after it.
        problem.logMessage = readTexts(*log, logTexts);
        problem.logMessage.type = LogType(log->attribute(u"Type"_s).toInt());
    }
    return problem;
}

std::pair<QString, QString> readPrivateData(const XmlNode &node)
{
    const bool isEscaped = node.attribute(u"Escaped"_s) == u"Yes";
    // Decodes only what writeJobData() has marked; other values are taken as they stand.
    return {node.attribute(u"UserDataKey"_s), isEscaped ? CDATAFixer::decodeCDATASection(node.text) : node.text};
}

EmailInfo readEmail(const XmlNode &node)
{
    EmailInfo email;
    // Skipping empty parts gives no address for an empty text, where a plain split would give one
    // empty address.
    email.addresses = node.attribute(u"SendTo"_s).split(u';', Qt::SkipEmptyParts);
    email.bodyText = node.text;
    email.useHtml = node.attribute(u"UseHtml"_s) == u"Yes";
    return email;
}

// Fills the part of the ticket that the element's name stands for. An unknown element is ignored,
// and so is gone when the ticket is written again. Entries of lists are appended in the order of
// the file, whatever their own names are.
void readTicketChild(IJTData &data, const XmlNode &node)
{
    if (node.name == u"Action") {
        for (const auto &[name, value] : node.attributes)
            data.action.setProperty(name, value);
    } else if (node.name == u"JobState") {
        data.jobState = node.text;
        data.jobStateTime = node.attribute(u"Time"_s);
    } else if (node.name == u"TimeStamp") {
        data.stamp = node.text;
        data.stampFolder = node.attribute(u"Folder"_s);
    } else if (node.name == u"SubmitInfo") {
        data.submitInfo = readTexts(node, submitTexts);
    } else if (node.name == u"EmailInfo") {
        for (const XmlNode &value : node.children)
            data.emails << readEmail(value);
    } else if (node.name == u"UserData") {
        for (const XmlNode &value : node.children)
            data.privateData.push_back(readPrivateData(value));
    } else if (node.name == u"Datasets") {
        for (const XmlNode &value : node.children)
            data.datasets << readTexts(value, datasetTexts);
    } else if (node.name == u"OccurrenceList") {
        for (const XmlNode &value : node.children)
            data.occurrences << readTexts(value, occurrenceTexts);
    } else if (node.name == u"Problem") {
        data.problem = readProblem(node);
    } else if (node.name == u"Step") {
        data.step = readStep(node);
    }
}

// Asking for it reads files.
const QByteArray &ourZone()
{
    // Asked once per process. A change of the machine's zone therefore takes effect at the next
    // start.
    static const QByteArray zone = QTimeZone::systemTimeZoneId();
    return zone;
}

// A ticket holds local times. When the machine has another time zone by now, they become those of the same moments there; jobs
// that wait would otherwise be hours older or younger.
void takeOverTimes(IJTData &data, const QByteArray &zoneName)
{
    const QTimeZone zone(zoneName);
    // Nothing to do in the same zone. With an unknown zone name the times can't be converted and
    // stay as they are.
    if (zoneName == ourZone() || !zone.isValid())
        return;
    // The text is first read as a time of this machine, which is wrong by the difference of the
    // zones. So only its date and clock time are used, and placed in the old zone: 12:00 in a zone
    // two hours ahead of UTC becomes 10:00 on a machine that runs in UTC. Empty or unreadable
    // texts are left alone.
    const auto takeOver = [&](QString &text) {
        if (const QDateTime shown = fromTicketTime(text); shown.isValid())
            text = ticketTime(QDateTime(shown.date(), shown.time(), zone).toLocalTime());
    };
    // A new member that holds such a time has to be added here. Tickets inside the open step name
    // their own zone and are converted when they are parsed themselves.
    for (QString IJTData::*time :
         {&IJTData::activeFileNameTime, &IJTData::checkpointEnterTime, &IJTData::jobStateTime, &IJTData::deletionCheckTime})
        takeOver(data.*time);
    if (data.submitInfo)
        takeOver(data.submitInfo->submitTime);
    for (OccurrenceFullInfo &occurrence : data.occurrences)
        takeOver(occurrence.time);
    takeOver(data.problem.time);
}

} // namespace

std::optional<IJT> IJT::fromXml(const QByteArray &text)
{
    const auto node = XmlNode::parse(text);
    // Without an id the result would be a null ticket, so such a text counts as no ticket.
    if (!node || node->name != u"IJT" || node->attribute(u"Id"_s).isEmpty())
        return std::nullopt;
    IJT ticket;
    // The ticket is not shared before it is returned, so its block isn't replaced and this
    // reference stays good, also across addPartPlace().
    IJTData &data = *ticket.m_data;
    for (const auto &field : ticketTexts)
        data.*field.value = node->attribute(QLatin1StringView(field.name));
    for (const auto &flag : ticketFlags)
        data.*flag.value = node->attribute(QLatin1StringView(flag.name)) == u"Yes";
    // A missing or unreadable state is 0 and becomes New; a number above 4 becomes EndedBadly.
    data.state = std::clamp(IJTState(node->attribute(u"IJTState"_s).toInt()), IJTState::New, IJTState::EndedBadly);
    // Earlier versions marked a problem job on its way back to its connection.
    if (const QString chosen = node->attribute(u"RetryConnection"_s); !chosen.isEmpty()) {
        // Stands after the reading of the connection and the state, since it overrides both.
        data.copiedForConnection = chosen;
        data.state = IJTState::Waiting;
    }
    data.priority = node->attribute(u"Priority"_s).toInt();
    data.arrivalStamp = node->attribute(u"ArrivalStamp"_s).toULongLong();
    data.resultCount = node->attribute(u"ResultCount"_s).toInt();
    const QString part = node->attribute(u"PartPath"_s);
    // A stored checksum is taken as it is. A path such as "front/print.pdf" is no number, gives 0
    // and is turned into its checksum below. Without the attribute the text is empty, and the part
    // stays 0.
    data.part = part.toUInt();
    if (data.part == 0) // Earlier versions kept the path itself.
        ticket.addPartPlace(part);
    // The children must be read before the times are converted, as the submit info, the history
    // and the problem hold times too.
    for (const XmlNode &child : node->children)
        readTicketChild(data, child);
    // Tickets of earlier versions don't name their zone.
    takeOverTimes(data, node->attribute(u"TimeZone"_s, QString::fromLatin1(ourZone())).toLatin1());
    return ticket;
}

// Writes what fromXml() reads. All attributes of the root have to come before its first child,
// because opening a child finishes the root's start tag.
QByteArray IJT::toXml() const
{
    const IJTData &data = *m_data;
    TicketWriter xml;
    // Names the present zone and not the one the ticket came with, because fromXml() has already
    // converted the times.
    xml.open("IJT").attributes(data, ticketTexts).attribute("TimeZone", QString::fromLatin1(ourZone()));
    xml.number("IJTState", int(data.state)).number("Priority", data.priority).number("ArrivalStamp", data.arrivalStamp);
    // Zero is left out here and for the part; the reader gets 0 from a missing attribute.
    if (data.resultCount > 0)
        xml.number("ResultCount", data.resultCount);
    if (data.part > 0)
        xml.number("PartPath", data.part);
    for (const auto &flag : ticketFlags) {
        if (data.*flag.value)
            xml.attribute(flag.name, u"Yes"_s);
    }
    if (!data.action.isNull())
        writeAction(xml, data.action);
    writeJobData(xml, data);
    // A tool may fail without a message.
    if (!data.problem.message.isEmpty() || !data.problem.jobPath.isEmpty())
        writeProblem(xml, data.problem);
    // A finished step leaves no element, so the ticket is read back with an empty one, as
    // isFinished() needs it.
    if (!data.step.isEmpty())
        writeStep(xml, data.step);
    xml.close();
    return xml.take();
}

} // namespace ZECore

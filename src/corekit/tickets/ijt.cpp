#include "corekit/tickets/ijt.h"

#include "corekit/base/time_text.h"
#include "corekit/tickets/count_manager.h"
#include "corekit/xml/xml_node.h"

#include <QSharedData>

namespace ZECore {

namespace {

constexpr int historyLength = 200;

const QString yes = QStringLiteral("Yes"), no = QStringLiteral("No");

template<class Record>
struct TextField
{
    const char *name;
    QString Record::*value;
};

constexpr TextField<OccurrenceFullInfo> occurrenceFields[] = {{"Type", &OccurrenceFullInfo::type},
                                                              {"Time", &OccurrenceFullInfo::time},
                                                              {"Module", &OccurrenceFullInfo::module},
                                                              {"Flow", &OccurrenceFullInfo::flow},
                                                              {"Element", &OccurrenceFullInfo::element},
                                                              {"ElementId", &OccurrenceFullInfo::elementId},
                                                              {"OutElement", &OccurrenceFullInfo::outElement},
                                                              {"ConnectionType", &OccurrenceFullInfo::connectionType},
                                                              {"Origin", &OccurrenceFullInfo::origin},
                                                              {"User", &OccurrenceFullInfo::user}};

constexpr TextField<ProblemJobInfo> problemFields[] = {{"Message", &ProblemJobInfo::message},
                                                       {"Reason", &ProblemJobInfo::reason},
                                                       {"FlowId", &ProblemJobInfo::flowId},
                                                       {"ElementId", &ProblemJobInfo::elementId},
                                                       {"ActiveActionId", &ProblemJobInfo::activeActionId},
                                                       {"Time", &ProblemJobInfo::time},
                                                       {"JobPath", &ProblemJobInfo::jobPath},
                                                       {"Module", &ProblemJobInfo::module}};

constexpr TextField<LogMessage> logFields[] = {
    {"Text", &LogMessage::text},     {"Argument", &LogMessage::argument}, {"Module", &LogMessage::module},
    {"Ticket", &LogMessage::ticket}, {"Flow", &LogMessage::flow},         {"Element", &LogMessage::element},
    {"User", &LogMessage::user},     {"Folder", &LogMessage::folder},     {"OutFolder", &LogMessage::outfolder},
    {"File", &LogMessage::file},     {"OutFile", &LogMessage::outfile}};

template<class Record, size_t count>
void writeFields(XmlNode &node, const Record &record, const TextField<Record> (&fields)[count])
{
    for (const auto &field : fields) {
        if (!(record.*field.value).isEmpty())
            node.setAttribute(QLatin1String(field.name), record.*field.value);
    }
}

template<class Record, size_t count>
void readFields(const XmlNode &node, Record &record, const TextField<Record> (&fields)[count])
{
    for (const auto &field : fields)
        record.*field.value = node.attribute(QLatin1String(field.name));
}

QString movedPath(const QString &path, const QString &from, const QString &to)
{
    if (path == from)
        return to;
    return path.startsWith(from + u'/') ? to + path.mid(from.size()) : path;
}

} // namespace

struct IJTData : QSharedData
{
    QString id, familyId, flowId, flowName, activeFileName, activeFileNameTime, copiedForConnection, hiddenMark{no};
    QString locationPath, originalPath, checkpointEnterTime, checkpointLock, checkTime;
    IJTState state = IJTState::New;
    int priority = 0;
    quint64 arrivalStamp = 0;
    bool failedOnce = false, leftFlow = false;
    IJTAction action;
    QString jobState, jobStateTime, stamp, stampFolder;
    std::optional<IJFSubmitInfo> submitInfo;
    QList<EmailInfo> emails;
    QList<std::pair<QString, QString>> privateData;
    QList<DatasetEntry> datasets;
    QList<OccurrenceFullInfo> occurrences;
    ProblemJobInfo problem;
    OpenStep step;
};

namespace {

struct TicketText
{
    const char *name;
    QString IJTData::*value;
};

constexpr TicketText ticketTexts[] = {{"Id", &IJTData::id},
                                      {"FamilyID", &IJTData::familyId},
                                      {"FlowId", &IJTData::flowId},
                                      {"FlowName", &IJTData::flowName},
                                      {"ActiveFileName", &IJTData::activeFileName},
                                      {"ActiveFileNameTime", &IJTData::activeFileNameTime},
                                      {"CopiedForConnection", &IJTData::copiedForConnection},
                                      {"HiddenFromClient", &IJTData::hiddenMark},
                                      {"LocationPath", &IJTData::locationPath},
                                      {"OriginalPath", &IJTData::originalPath},
                                      {"CheckpointEnterTime", &IJTData::checkpointEnterTime},
                                      {"CheckpointLockData", &IJTData::checkpointLock},
                                      {"DeletionCheckTime", &IJTData::checkTime}};

void writeEmails(XmlNode &ticket, const QList<EmailInfo> &emails)
{
    XmlNode &list = ticket.add(QStringLiteral("EmailInfo"));
    for (const EmailInfo &email : emails) {
        XmlNode &value = list.add(QStringLiteral("Value"), email.bodyText);
        value.setAttribute(QStringLiteral("SendTo"), email.addresses.join(u';'));
        value.setAttribute(QStringLiteral("UseHtml"), email.useHtml ? yes : no);
    }
}

void writeStep(XmlNode &ticket, const OpenStep &open)
{
    XmlNode &step = ticket.add(QStringLiteral("Step"));
    for (const OpenStep::Put &put : open.puts) {
        XmlNode &node = step.add(QStringLiteral("Put"));
        node.setAttribute(QStringLiteral("From"), put.from).setAttribute(QStringLiteral("To"), put.to);
        if (!put.duplicates.isEmpty())
            node.setAttribute(QStringLiteral("Duplicates"), put.duplicates);
    }
    for (const OpenStep::Original &original : open.originals) {
        step.add(QStringLiteral("Original"))
            .setAttribute(QStringLiteral("List"), original.list)
            .setAttribute(QStringLiteral("Backing"), original.backing)
            .setAttribute(QStringLiteral("Path"), original.entry)
            .setAttribute(QStringLiteral("FileDate"), stampTime(original.modified))
            .setAttribute(QStringLiteral("FileSize"), QString::number(original.size));
    }
    for (const QString &drop : open.drops)
        step.add(QStringLiteral("Drop")).setAttribute(QStringLiteral("Path"), drop);
}

OpenStep readStep(const XmlNode &node)
{
    OpenStep step;
    for (const XmlNode &entry : node.children) {
        if (entry.name == u"Put") {
            step.puts << OpenStep::Put{entry.attribute(QStringLiteral("From")), entry.attribute(QStringLiteral("To")),
                                       entry.attribute(QStringLiteral("Duplicates"))};
        } else if (entry.name == u"Original") {
            step.originals << OpenStep::Original{
                entry.attribute(QStringLiteral("List")), entry.attribute(QStringLiteral("Backing")),
                entry.attribute(QStringLiteral("Path")), fromStampTime(entry.attribute(QStringLiteral("FileDate"))),
                entry.attribute(QStringLiteral("FileSize")).toLongLong()};
        } else if (entry.name == u"Drop") {
            step.drops << entry.attribute(QStringLiteral("Path"));
        }
    }
    return step;
}

void readChild(IJTData &data, const XmlNode &node)
{
    if (node.name == u"Action") {
        for (const auto &[name, value] : node.attributes)
            data.action.setProperty(name, value);
    } else if (node.name == u"JobState") {
        data.jobState = node.text;
        data.jobStateTime = node.attribute(QStringLiteral("Time"));
    } else if (node.name == u"TimeStamp") {
        data.stamp = node.text;
        data.stampFolder = node.attribute(QStringLiteral("Folder"));
    } else if (node.name == u"SubmitInfo") {
        data.submitInfo = IJFSubmitInfo{node.attribute(QStringLiteral("Name")), node.attribute(QStringLiteral("Time")),
                                        node.attribute(QStringLiteral("SubmitPoint")), node.attribute(QStringLiteral("User"))};
    } else if (node.name == u"EmailInfo") {
        for (const XmlNode &value : node.children) {
            data.emails << EmailInfo{value.attribute(QStringLiteral("SendTo")).split(u';', Qt::SkipEmptyParts),
                                     value.text,
                                     value.attribute(QStringLiteral("UseHtml")) == yes,
                                     {}};
        }
    } else if (node.name == u"UserData") {
        for (const XmlNode &value : node.children)
            data.privateData.emplace_back(value.attribute(QStringLiteral("UserDataKey")), value.text);
    } else if (node.name == u"Datasets") {
        for (const XmlNode &value : node.children)
            data.datasets << DatasetEntry{value.attribute(QStringLiteral("Name")), value.attribute(QStringLiteral("Model")),
                                          value.attribute(QStringLiteral("File"))};
    } else if (node.name == u"OccurrenceList") {
        for (const XmlNode &value : node.children)
            readFields(value, data.occurrences.emplaceBack(), occurrenceFields);
    } else if (node.name == u"Problem") {
        readFields(node, data.problem, problemFields);
        if (const XmlNode *log = node.child(QStringLiteral("Log"))) {
            readFields(*log, data.problem.logMessage, logFields);
            data.problem.logMessage.type = LogType(log->attribute(QStringLiteral("Type")).toInt());
        }
    } else if (node.name == u"Step") {
        data.step = readStep(node);
    }
}

} // namespace

QString IJTAction::getProperty(const QString &name) const
{
    for (const auto &[key, value] : properties_) {
        if (key == name)
            return value;
    }
    return {};
}

void IJTAction::setProperty(const QString &name, const QString &value)
{
    for (auto &[key, old] : properties_) {
        if (key == name) {
            old = value;
            return;
        }
    }
    properties_.emplace_back(name, value);
}

IJT::IJT() : d_(new IJTData) {}
IJT::IJT(const IJT &) = default;
IJT::IJT(IJT &&) noexcept = default;
IJT &IJT::operator=(const IJT &) = default;
IJT &IJT::operator=(IJT &&) noexcept = default;
IJT::~IJT() = default;

IJT IJT::createEmptyIJT()
{
    return {};
}

IJT IJT::createIJT(const QString &path, const QString &flowId, const QString &flowName)
{
    IJT ticket;
    ticket.d_->id = CountManager::instance().getNextPrefix();
    ticket.d_->familyId = ticket.d_->id;
    ticket.d_->arrivalStamp = CountManager::instance().getNextArrivalStamp();
    ticket.setFlowInfo(flowId, flowName);
    ticket.setActiveFileName(path);
    return ticket;
}

IJT IJT::createRelated() const
{
    IJT ticket = *this;
    ticket.d_->id = CountManager::instance().getNextPrefix();
    ticket.d_->step = {};
    ticket.d_->leftFlow = false;
    return ticket;
}

std::optional<IJT> IJT::fromXml(const QByteArray &text)
{
    const auto node = XmlNode::parse(text);
    if (!node || node->name != u"IJT" || node->attribute(QStringLiteral("Id")).isEmpty())
        return std::nullopt;
    IJT ticket;
    IJTData &data = *ticket.d_;
    for (const TicketText &field : ticketTexts)
        data.*field.value = node->attribute(QLatin1String(field.name));
    data.state = IJTState(qBound(1, node->attribute(QStringLiteral("IJTState")).toInt(), 4));
    data.priority = node->attribute(QStringLiteral("Priority")).toInt();
    data.arrivalStamp = node->attribute(QStringLiteral("ArrivalStamp")).toULongLong();
    data.failedOnce = node->attribute(QStringLiteral("FailedOnce")) == yes;
    data.leftFlow = node->attribute(QStringLiteral("LeftFlow")) == yes;
    for (const XmlNode &child : node->children)
        readChild(data, child);
    return ticket;
}

QByteArray IJT::toXml() const
{
    const IJTData &data = *d_;
    XmlNode ticket{QStringLiteral("IJT")};
    for (const TicketText &field : ticketTexts) {
        if (!(data.*field.value).isEmpty())
            ticket.attributes.emplace_back(QLatin1String(field.name), data.*field.value);
    }
    ticket.attributes.emplace_back(QStringLiteral("IJTState"), QString::number(int(data.state)));
    ticket.attributes.emplace_back(QStringLiteral("Priority"), QString::number(data.priority));
    ticket.attributes.emplace_back(QStringLiteral("ArrivalStamp"), QString::number(data.arrivalStamp));
    if (data.failedOnce)
        ticket.attributes.emplace_back(QStringLiteral("FailedOnce"), yes);
    if (data.leftFlow)
        ticket.attributes.emplace_back(QStringLiteral("LeftFlow"), yes);
    if (!data.action.isNull()) {
        XmlNode &action = ticket.add(QStringLiteral("Action"));
        action.attributes.assign(data.action.properties().begin(), data.action.properties().end());
    }
    if (!data.jobState.isEmpty())
        ticket.add(QStringLiteral("JobState"), data.jobState).setAttribute(QStringLiteral("Time"), data.jobStateTime);
    if (!data.stamp.isEmpty())
        ticket.add(QStringLiteral("TimeStamp"), data.stamp).setAttribute(QStringLiteral("Folder"), data.stampFolder);
    if (data.submitInfo) {
        ticket.add(QStringLiteral("SubmitInfo"))
            .setAttribute(QStringLiteral("Name"), data.submitInfo->jobName)
            .setAttribute(QStringLiteral("Time"), data.submitInfo->submitTime)
            .setAttribute(QStringLiteral("SubmitPoint"), data.submitInfo->submitPoint)
            .setAttribute(QStringLiteral("User"), data.submitInfo->userName);
    }
    if (!data.emails.isEmpty())
        writeEmails(ticket, data.emails);
    if (!data.privateData.isEmpty()) {
        XmlNode &list = ticket.add(QStringLiteral("UserData"));
        for (const auto &[tag, value] : data.privateData)
            list.add(QStringLiteral("UserDataElem"), value).setAttribute(QStringLiteral("UserDataKey"), tag);
    }
    if (!data.datasets.isEmpty()) {
        XmlNode &list = ticket.add(QStringLiteral("Datasets"));
        for (const DatasetEntry &entry : data.datasets) {
            list.add(QStringLiteral("DatasetEntry"))
                .setAttribute(QStringLiteral("Name"), entry.name)
                .setAttribute(QStringLiteral("Model"), entry.model)
                .setAttribute(QStringLiteral("File"), entry.file);
        }
    }
    if (!data.occurrences.isEmpty()) {
        XmlNode &list = ticket.add(QStringLiteral("OccurrenceList"));
        for (const OccurrenceFullInfo &occurrence : data.occurrences)
            writeFields(list.add(QStringLiteral("Occurrence")), occurrence, occurrenceFields);
    }
    if (!data.problem.message.isEmpty()) {
        XmlNode &problem = ticket.add(QStringLiteral("Problem"));
        writeFields(problem, data.problem, problemFields);
        XmlNode &log = problem.add(QStringLiteral("Log"));
        log.setAttribute(QStringLiteral("Type"), QString::number(int(data.problem.logMessage.type)));
        writeFields(log, data.problem.logMessage, logFields);
    }
    if (!data.step.isEmpty())
        writeStep(ticket, data.step);
    return ticket.toXml();
}

bool IJT::isNull() const
{
    return d_->id.isEmpty();
}
QString IJT::getJobId() const
{
    return d_->id;
}
QString IJT::getFamilyID() const
{
    return d_->familyId;
}
IJTState IJT::getState() const
{
    return d_->state;
}
void IJT::setFamilyID(const QString &id)
{
    d_->familyId = id;
}
void IJT::setState(IJTState state)
{
    d_->state = state;
}
QString IJT::getFlowId() const
{
    return d_->flowId;
}
QString IJT::getFlowName() const
{
    return d_->flowName;
}
QString IJT::getActiveFileName() const
{
    return d_->activeFileName;
}
QString IJT::getActiveFileNameTime() const
{
    return d_->activeFileNameTime;
}

void IJT::setFlowInfo(const QString &id, const QString &name)
{
    d_->flowId = id;
    d_->flowName = name;
}

void IJT::setActiveFileName(const QString &path)
{
    d_->activeFileName = path;
    d_->activeFileNameTime = ticketTime();
}

IJTAction IJT::getActiveAction() const
{
    return d_->action;
}
void IJT::setActiveAction(const IJTAction &action)
{
    d_->action = action;
}
QString IJT::getActiveActionType() const
{
    return d_->action.getProperty(QStringLiteral("Type"));
}

void IJT::setNextAction(const QString &sourceId, const QString &destinationId, const QString &type, const QString &threadPriority)
{
    const int last = d_->action.getProperty(QStringLiteral("Id")).toInt();
    IJTAction action;
    action.setProperty(QStringLiteral("Id"), QString::number(last + 1));
    action.setProperty(QStringLiteral("Type"), type);
    action.setProperty(QStringLiteral("Sourceobject"), sourceId);
    action.setProperty(QStringLiteral("ObjectId"), destinationId);
    action.setProperty(QStringLiteral("SourceFileName"), d_->activeFileName);
    action.setProperty(QStringLiteral("Hold"), no);
    action.setProperty(QStringLiteral("Priority"), threadPriority);
    d_->action = action;
}

void IJT::setHold(bool hold)
{
    d_->action.setProperty(QStringLiteral("Hold"), hold ? yes : no);
}
bool IJT::isHeld() const
{
    return d_->action.getProperty(QStringLiteral("Hold")) == yes;
}
QString IJT::getCopiedForConnection() const
{
    return d_->copiedForConnection;
}
QString IJT::getHiddenMark() const
{
    return d_->hiddenMark;
}
QString IJT::getLocationPath() const
{
    return d_->locationPath;
}
QString IJT::getOriginalPath() const
{
    return d_->originalPath;
}
void IJT::setCopiedForConnection(const QString &id)
{
    d_->copiedForConnection = id;
}
void IJT::setHiddenMark(const QString &mark)
{
    d_->hiddenMark = mark;
}

void IJT::setLocationPath(const QString &path)
{
    QStringList components = path.split(u'/', Qt::SkipEmptyParts);
    components.removeIf([](const QString &name) { return name == u"." || name == u".."; });
    d_->locationPath = path.isEmpty() ? QString() : u'/' + components.join(u'/');
}

void IJT::setOriginalPath(const QString &path)
{
    d_->originalPath = path;
}
QString IJT::getJobState() const
{
    return d_->jobState;
}
QString IJT::getCheckpointEnterTime() const
{
    return d_->checkpointEnterTime;
}
QString IJT::getCheckpointLock() const
{
    return d_->checkpointLock;
}
QString IJT::getCheckTime() const
{
    return d_->checkTime;
}
QDateTime IJT::getJobStateTime() const
{
    return fromTicketTime(d_->jobStateTime);
}

void IJT::setJobState(const QString &state)
{
    d_->jobState = state;
    d_->jobStateTime = ticketTime();
}

void IJT::setCheckpointEnterTime()
{
    d_->checkpointEnterTime = ticketTime();
}
void IJT::setCheckpointLock(const QString &lock)
{
    d_->checkpointLock = lock;
}
void IJT::setCheckTime(const QString &time)
{
    d_->checkTime = time;
}
void IJT::clearCheckTime()
{
    d_->checkTime.clear();
}
std::pair<QString, QString> IJT::getTimeStamp() const
{
    return {d_->stamp, d_->stampFolder};
}
int IJT::getPriority() const
{
    return d_->priority;
}
quint64 IJT::getArrivalStamp() const
{
    return d_->arrivalStamp;
}

void IJT::setTimeStamp(const QString &stamp, const QString &folder)
{
    d_->stamp = stamp;
    d_->stampFolder = folder;
}

void IJT::setPriority(int priority)
{
    d_->priority = priority;
}
void IJT::setArrivalStamp(quint64 stamp)
{
    d_->arrivalStamp = stamp;
}

bool IJT::getSubmitInfo(IJFSubmitInfo &info) const
{
    if (d_->submitInfo)
        info = *d_->submitInfo;
    return d_->submitInfo.has_value();
}

bool IJT::failedOnce() const
{
    return d_->failedOnce;
}
void IJT::setSubmitInfo(const IJFSubmitInfo &info)
{
    d_->submitInfo = info;
}
void IJT::setFailedOnce(bool failed)
{
    d_->failedOnce = failed;
}
QList<EmailInfo> IJT::getEmailList() const
{
    return d_->emails;
}
void IJT::addEmailInfo(const QList<EmailInfo> &emails)
{
    d_->emails += emails;
}
void IJT::setEmailList(const QList<EmailInfo> &emails)
{
    d_->emails = emails;
}

QString IJT::getPrivateData(const QString &tag) const
{
    for (const auto &[key, value] : d_->privateData) {
        if (key == tag)
            return value;
    }
    return {};
}

QStringList IJT::getPrivateDataTags() const
{
    QStringList tags;
    for (const auto &entry : d_->privateData)
        tags << entry.first;
    return tags;
}

void IJT::setPrivateData(const QString &tag, const QString &value)
{
    for (auto &[key, old] : d_->privateData) {
        if (key == tag) {
            old = value;
            return;
        }
    }
    d_->privateData.emplace_back(tag, value);
}

QList<DatasetEntry> IJT::getDatasets() const
{
    return d_->datasets;
}

void IJT::setDataset(const DatasetEntry &entry)
{
    d_->datasets.removeIf([&](const DatasetEntry &old) { return old.name == entry.name; });
    d_->datasets << entry;
}

void IJT::addOccurrence(const OccurrenceFullInfo &occurrence)
{
    d_->occurrences << occurrence;
    if (d_->occurrences.last().time.isEmpty())
        d_->occurrences.last().time = ticketTime();
    if (d_->occurrences.size() > historyLength)
        d_->occurrences.removeFirst();
}

OccurrenceFullInfo IJT::takeLastOccurrence()
{
    return d_->occurrences.isEmpty() ? OccurrenceFullInfo() : d_->occurrences.takeLast();
}

QList<OccurrenceFullInfo> IJT::getOccurrences() const
{
    return d_->occurrences;
}
ProblemJobInfo IJT::getProblem() const
{
    return d_->problem;
}
void IJT::setProblem(const ProblemJobInfo &problem)
{
    d_->problem = problem;
}

void IJT::updatePath(const QString &from, const QString &to)
{
    d_->activeFileName = movedPath(d_->activeFileName, from, to);
    d_->problem.jobPath = movedPath(d_->problem.jobPath, from, to);
    const QString source = QStringLiteral("SourceFileName");
    if (!d_->action.isNull())
        d_->action.setProperty(source, movedPath(d_->action.getProperty(source), from, to));
    for (OpenStep::Put &put : d_->step.puts) {
        put.from = movedPath(put.from, from, to);
        put.to = movedPath(put.to, from, to);
    }
    for (QString &drop : d_->step.drops)
        drop = movedPath(drop, from, to);
    for (OpenStep::Original &original : d_->step.originals)
        original.list = movedPath(original.list, from, to);
}

bool IJT::hasLeftFlow() const
{
    return d_->leftFlow;
}
void IJT::setLeftFlow(bool left)
{
    d_->leftFlow = left;
}
const OpenStep &IJT::openStep() const
{
    return d_->step;
}
void IJT::setOpenStep(const OpenStep &step)
{
    d_->step = step;
}

} // namespace ZECore

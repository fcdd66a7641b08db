/*
 * Keeps the datasets of jobs as files in one folder, while the ticket holds just their names,
 * models and file names. Creating a dataset claims a file name, fills the file and enters it in
 * the ticket last; readers go from the ticket's entry back to the folder. The clean-up goes the
 * other way, from the files to the tickets. The folder's path is the state that threads share,
 * guarded by a mutex that isn't held during file work. Apart from that, mails and filled-in fields
 * become XML, and the fields of a flow element are evaluated for one job.
 */
#include "corekit/metadata/metadata_manager.h"

#include "corekit/flow/flow.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/mail/mail_content.h"
#include "corekit/metadata/embedded_xmp.h"
#include "corekit/variables/evaluators.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/file_replacement.h"
#include "platform/regular_file.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

MetadataManager &MetadataManager::instance()
{
    // Nothing deletes the object, so code that runs while the process ends can still call it. Two
    // threads that ask first at the same time get the same one, as the language initializes a
    // local static once.
    static MetadataManager *manager = new MetadataManager;
    return *manager;
}

void MetadataManager::finalize()
{
    // No file is touched here. The empty path makes newFile give no name and removeUnreferenced
    // return at once.
    instance().setDatasetsFolder({});
}

void MetadataManager::setDatasetsFolder(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    m_folder = path;
}

QString MetadataManager::datasetsFolder() const
{
    // newFile and removeUnreferenced go on with the copy they got here, even when another folder
    // is set meanwhile.
    const std::lock_guard lock(m_mutex);
    return m_folder;
}

// Documents

XmlNode MetadataManager::createEmailMetadata(const EmailData &mail)
{
    XmlNode document{.name = u"Email"_s};
    // Empty values aren't filtered out: a mail without CC still passes an empty CC to the
    // document.
    for (const auto &[name, value] : {std::pair(u"Subject"_s, mail.subject),
                                      {u"Date"_s, mail.date},
                                      {u"From"_s, mail.from},
                                      {u"Sender"_s, mail.sender},
                                      {u"ReplyTo"_s, mail.replyTo},
                                      {u"To"_s, mail.to},
                                      {u"CC"_s, mail.cc},
                                      {u"MessageId"_s, mail.messageId},
                                      {u"Text"_s, mail.text}})
        document.add(name, value);
    return document;
}

XmlNode MetadataManager::createQuillonMetadata(const QList<MetadataToFill> &fields)
{
    XmlNode document{.name = u"Metadata"_s};
    // The value becomes the content of a Field, label and data type its attributes. Description,
    // format and the two flags don't get into the document.
    for (const MetadataToFill &field : fields)
        document.add(u"Field"_s, field.value)
            .setAttribute(XMLKey::MD_LABEL, field.label)
            .setAttribute(XMLKey::MD_DATATYPE, field.dataType);
    return document;
}

// Datasets

constexpr int mostDatasetsOfJob = 100'000;

// People open reports, so a PDF among them is to say that it is one.
static QString suffixFor(const QString &model, const QString &source = {})
{
    // The model goes before the source's own suffix: "XMP" gives "xmp" whatever the source is
    // called. "Opaque" with "report.pdf" gives "pdf", and without any suffix "dat". A longer
    // suffix is cut to ten characters.
    constexpr qsizetype longestSuffix = 10;
    static const QStringList textModels = {u"XML"_s, u"XMP"_s, u"JDF"_s};
    if (textModels.contains(model))
        return model.toLower();
    const QString suffix = QFileInfo(source).suffix().left(longestSuffix);
    return suffix.isEmpty() ? u"dat"_s : suffix;
}

// A name that nobody has; taken at once, since jobs of one family may get datasets side by side.
QString MetadataManager::newFile(const IJT &ijt, const QString &suffix) const
{
    const QString place = datasetsFolder();
    if (place.isEmpty() || ijt.isNull() || !QDir().mkpath(place))
        return {};
    // The number is the first free one for this job and suffix: beside 42-1.xml and 42-2.xml, job
    // 42 gets 42-3.xml, but its first PDF is 42-1.pdf. NewOnly lets the open fail when the file
    // exists, so looking and taking are one step. The caller gets an empty file that it must fill
    // or remove.
    for (int number = 1; number < mostDatasetsOfJob; ++number) {
        const QString path = "%1/%2-%3.%4"_L1.arg(place, ijt.getJobId(), QString::number(number), suffix);
        QFile file(path);
        if (file.open(QIODevice::WriteOnly | QIODevice::NewOnly))
            return path;
        // The folder cannot be written.
        if (!file.exists())
            return {};
    }
    return {};
}

bool MetadataManager::createDataset(IJT &ijt, const QString &name, const QString &model, const QByteArray &body)
{
    const QString path = newFile(ijt, suffixFor(model));
    // The empty file from newFile is replaced by the body. On failure it is removed again, or it
    // would keep its number taken.
    if (path.isEmpty() || !platform::replaceFile(path, body)) {
        QFile::remove(path);
        return false;
    }
    // The ticket learns of the file only once that is complete. It gets the bare file name, so the
    // datasets folder can move without a change to the tickets.
    ijt.setDataset({name, model, QFileInfo(path).fileName()});
    return true;
}

bool MetadataManager::createDataset(IJT &ijt, const QString &name, const QString &model, const QString &source)
{
    const QString path = newFile(ijt, suffixFor(model, source));
    if (path.isEmpty())
        return false;
    QFile::remove(path);
    // A copy that fails may leave a part of the file behind, hence the removal. The ticket is
    // still unchanged then.
    if (!platform::RegularFile(source).copy(path)) {
        QFile::remove(path);
        return false;
    }
    ijt.setDataset({name, model, QFileInfo(path).fileName()});
    return true;
}

QString MetadataManager::getDatasetPath(const IJT &ijt, const QString &name) const
{
    for (const DatasetEntry &entry : ijt.getDatasets()) {
        // The first entry of that name counts. Only the last part of its file name is used, so the
        // path stays directly inside the datasets folder. Whether the file exists isn't checked.
        if (entry.name == name)
            return datasetsFolder() + u'/' + QFileInfo(entry.file).fileName();
    }
    return {};
}

QList<JobDataset> MetadataManager::getJobDatasets(const IJT &ijt, bool withBody) const
{
    // Whoever asks gets all of them at once, and a script may have attached a film.
    constexpr qint64 mostBytes = 100 << 20;
    qint64 bytes = 0;
    QList<JobDataset> datasets;
    // The packet is read even without withBody, since only reading tells whether there is one. Its
    // entry has an empty name, and its size doesn't count towards the limit below.
    if (const QByteArray packet = readXmpPacket(ijt.getActiveFileName()); !packet.isEmpty())
        datasets.append({{}, u"Embedded"_s, withBody ? packet : QByteArray(), {}});
    for (const DatasetEntry &entry : ijt.getDatasets()) {
        // The file is opened even when no body is wanted, so that a missing one still gets its
        // error.
        QFile file(getDatasetPath(ijt, entry.name));
        JobDataset dataset{entry.name, entry.model, {}, {}};
        if (!file.open(QIODevice::ReadOnly))
            dataset.error = file.errorString();
        else if (withBody && bytes + file.size() > mostBytes)
            dataset.error = u"The dataset is too large to be shown"_s;
        else if (withBody)
            dataset.body = file.readAll();
        // Only bodies that were read count, so one large dataset doesn't shut out the smaller ones
        // after it. Of 60, 50 and 30 MiB, the second would make 110 and gets the error, while the
        // third makes 90 and is read.
        bytes += dataset.body.size();
        datasets.append(dataset);
    }
    return datasets;
}

void MetadataManager::removeUnreferenced()
{
    const QString place = datasetsFolder();
    const TicketStore &tickets = TicketStore::instance();
    if (place.isEmpty() || !tickets.isComplete())
        return;
    // A new dataset has its file before its ticket is saved. The day's grace keeps such a file
    // from being taken for a leftover.
    const QDateTime yesterday = QDateTime::currentDateTime().addDays(-1);
    QSet<QString> unreferenced;
    for (const QFileInfo &file : QDir(place).entryInfoList(QDir::Files | QDir::Hidden)) {
        if (file.lastModified() < yesterday)
            unreferenced.insert(file.fileName());
    }
    // Takes the files that a ticket names off the list. What is still on it after all passes gets
    // deleted.
    const auto spareThoseOf = [&](const IJT &ijt) {
        for (const DatasetEntry &entry : ijt.getDatasets())
            unreferenced.remove(entry.file);
    };
    // The tickets at hand come first; if they name all the old files, the finished jobs needn't be
    // visited.
    std::ranges::for_each(tickets.all(), spareThoseOf);
    if (unreferenced.isEmpty())
        return;
    // Without a result, or with anything listed in it, some finished ticket may name a file
    // unnoticed, so nothing is removed at all.
    const auto unread = tickets.visit(TicketStore::Shelf::Finished, spareThoseOf);
    if (!unread || !unread->isEmpty())
        return;
    // Finished jobs may have come back meanwhile.
    std::ranges::for_each(tickets.all(), spareThoseOf);
    for (const QString &name : std::as_const(unreferenced))
        QFile::remove(place + u'/' + name);
}

// Fields that an element shows or asks for

namespace {

// Holds references to the element and the job, so it must not outlive the call that makes it.
struct Evaluation
{
    const FlowObject &element;
    const IJT &ijt;
    ILogInterface *log;
    QString property;

    QString text(const QString &value) const
    {
        IVariableEvaluator *variables = IVariableEvaluator::instance();
        // Without an evaluator the text stays as written, variables included. Conditions and
        // expressions give an empty string instead, as their source is nothing to show.
        return variables ? variables->evaluateText(value, property, element.getFlow().get(), element.getId(), &ijt, log) : value;
    }

    QString condition(const QString &xml) const
    {
        IVariableEvaluator *variables = IVariableEvaluator::instance();
        return variables ? variables->evaluateCondition(xml, property, element.getFlow().get(), element.getId(), &ijt, log)
                         : QString();
    }

    QString expression(const QString &script) const
    {
        IScriptExpressionEvaluator *scripts = IScriptExpressionEvaluator::instance();
        return scripts ? expressionText(scripts->evaluate(script, element.getFlow().get(), element.getId(), &ijt, property, log))
                       : QString();
    }

    QString byKind(const QString &kind, const QString &value) const
    {
        if (kind == "yes"_L1 || kind == XMLValues::EDITOR_SLTEXTWITHVAR)
            return text(value);
        if (kind == XMLValues::EDITOR_CONDITIONWITHVAR)
            return condition(value);
        // Whatever is neither text nor condition runs as a script, also when the kind is empty.
        return expression(value);
    }
};

// Parses the description once more, just to find out why it gave no fields. A sound
// ValueDescription that merely has none is not reported.
void reportUnreadableFields(const QString &description)
{
    QString error;
    const std::optional<XmlNode> document = XmlNode::parse(description.toUtf8(), &error);
    if (!document)
        log_assert(u"Parse error: "_s + error, "MetadataManager::fieldsOf");
    else if (document->name != "ValueDescription"_L1)
        log_assert(u"The XML string does not represent metadata info"_s, "MetadataManager::fieldsOf");
}

QList<MetadataField> fieldsOf(const FlowObject &element, const QString &name)
{
    const FlowObjectField field = element.getField(name);
    // A field that is absent, doesn't apply or is empty is a normal case and gives no fields
    // without a report.
    if (field.isNull() || !element.applies(field) || field.getValue().isEmpty())
        return {};
    const QList<MetadataField> fields = XMLValueProcessor(field.getValue()).metadataFields();
    if (fields.isEmpty())
        reportUnreadableFields(field.getValue());
    return fields;
}

} // namespace

QList<MetadataToDisplay> MetadataManager::getMetadataToDisplay(const FlowObject &element, const IJT &ijt, ILogInterface *log)
{
    const QString name = XMLKey::DISPLAYMETADATAFIELDS;
    const Evaluation evaluation{element, ijt, log, element.getField(name).getProperty(XMLKey::LOCALIZEDTAGNAME)};
    QList<MetadataToDisplay> result;
    for (const MetadataField &field : fieldsOf(element, name)) {
        // The kind is compared in lower case, so "Yes" counts as "yes".
        const QString value = evaluation.byKind(field.attributes[XMLKey::MD_DEFINEVARIABLES].toLower(), field.value);
        result.append({field.attributes[XMLKey::MD_LABEL], field.attributes[XMLKey::MD_DESCRIPTION],
                       field.attributes[XMLKey::MD_DATATYPE], value});
    }
    return result;
}

QList<MetadataToFill> MetadataManager::getMetadataToFill(const FlowObject &element, const IJT &ijt, ILogInterface *log)
{
    const QString name = XMLKey::METADATAFIELDS;
    const Evaluation evaluation{element, ijt, log, element.getField(name).getProperty(XMLKey::LOCALIZEDTAGNAME)};
    QList<MetadataToFill> result;
    for (const MetadataField &field : fieldsOf(element, name)) {
        // Here a field without the script mark is text with variables, whereas byKind takes an
        // unknown kind for a script.
        const bool isScript = field.attributes[XMLKey::MD_DEFINEASSCRIPTEXP] == XMLValues::YES;
        result.append({.label = field.attributes[XMLKey::MD_LABEL],
                       .description = field.attributes[XMLKey::MD_DESCRIPTION],
                       .dataType = field.attributes[XMLKey::MD_DATATYPE],
                       .dataFormat = field.attributes[XMLKey::MD_DATAFORMAT],
                       .valueIsRequired = field.attributes[XMLKey::MD_VALUEISREQUIRED] == XMLValues::YES,
                       .rememberLastValue = field.attributes[XMLKey::MD_REMEMBERLASTVALUE] == XMLValues::YES,
                       .value = isScript ? evaluation.expression(field.value) : evaluation.text(field.value)});
    }
    return result;
}

} // namespace ZECore

/*
 * Finds the value of a variable for one job. variableValue() fetches the definition from the
 * variable manager and picks a getter: a definition with a path is read from the metadata embedded
 * in the job's file, any other is looked up in a table by name. Getters receive a Lookup with all
 * they need. Those that read metadata pass their texts through typed(), which converts them with
 * readAs() to the type in the definition; the others wrap what the job, ticket or environment
 * returns.
 */
#include "supportkit/objects/job_variables.h"

#include "corekit/base/time_text.h"
#include "supportkit/base/typed_text.h"
#include "supportkit/datasets/dataset.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

#include <QHash>

#include <cmath>

using namespace Qt::StringLiterals;
using ZECore::Variable;
using ZECore::VariableDefinition;
using ZECore::VariableType;

namespace {

// Holds references and a bare pointer, so it must not outlive the call of variableValue() that
// builds it. The root may be null, which the getters for flow and element names check.
struct Lookup
{
    const Variable &variable;
    const VariableDefinition &definition;
    const JobBasic &job;
    const TidewellBasic *root;

    const ZECore::IJT &ticket() const { return *job.ticket(); }
    // A missing argument reads as an empty text, so the getters can't tell the two apart.
    QString argument(const QString &name) const { return variableArgument(variable, name).value_or(QString()); }
};

ZECore::IJFSubmitInfo submitInfo(const Lookup &lookup)
{
    return lookup.ticket().getSubmitInfo().value_or(ZECore::IJFSubmitInfo());
}

// What metadata holds as text becomes what the variable promises; what can't be read is not there.
QVariant readAs(const VariableDefinition &definition, const QStringList &texts)
{
    // Lists stay texts whatever the type, and an empty list stays a list instead of becoming null.
    if (definition.isList)
        return texts;
    const QString text = texts.value(0);
    switch (definition.type) {
    case VariableType::Boolean:
        // Empty text gives a null that still carries the type bool, so that "no value" differs
        // from false.
        return text.isEmpty() ? QVariant(QMetaType::fromType<bool>()) : QVariant(readTruth(text));
    case VariableType::Integer:
    case VariableType::Rational: {
        const auto number = readNumber(text);
        // A number that would lose digits as a double is passed on as its text. It counts as
        // present, so typed() gives no warning.
        if (number && !hasAllDigits(*number))
            return text.trimmed();
        if (!number)
            return QVariant(QMetaType::fromType<double>());
        // Both types yield a double; Integer merely rounds, halves away from zero: 2.5 becomes 3
        // and -2.5 becomes -3.
        return definition.type == VariableType::Integer ? std::round(*number) : *number;
    }
    case VariableType::Date:
        return readForeignDate(text).time;
    default:
        return text;
    }
}

// A condition takes an unreadable number, such as "2,5", for a missing one, and sends the job another way than one would expect.
QVariant typed(const QStringList &texts, const Lookup &lookup)
{
    const QVariant value = readAs(lookup.definition, texts);
    // In Qt 6 a QVariant that holds an invalid QDateTime is not null, so dates need a test of
    // their own.
    const bool isMissing = value.isNull() || (value.typeId() == QMetaType::QDateTime && !value.toDateTime().isValid());
    // Warns when there was text that could not be read, such as "abc" for an Integer. An absent or
    // blank value is normal and stays silent; the returned value is the same null either way.
    if (const QString text = texts.value(0).trimmed(); isMissing && !text.isEmpty())
        lookup.job.environment()->log().log(ZECore::LogType::Warning,
                                            u"The value '%1' can't be read as a number or date and counts as missing"_s, text);
    return value;
}

QVariant metadataValue(const Lookup &lookup)
{
    const QString name = lookup.argument("Dataset"_L1);
    const QString model = lookup.argument("Model"_L1);
    const auto &environment = lookup.job.environment();
    // Without a dataset name the metadata embedded in the job's own file is read, otherwise the
    // dataset of that name on the ticket.
    auto dataset = name.isEmpty() ? openEmbeddedDataset(environment, lookup.job.getPath(), false)
                                  : openDataset(environment, lookup.ticket(), name);
    // The same file is opened again under the model the variable asks for, if that differs from
    // the stored one. This applies to named datasets, not to embedded metadata.
    if (dataset && !name.isEmpty() && !model.isEmpty() && model != dataset->getModel())
        dataset = newDataset(environment, model, dataset->getPath());
    // An empty list of texts still goes through typed(), so the caller gets a null of the promised
    // type, or an empty list, and no warning.
    if (!dataset)
        return typed({}, lookup);
    const QString path = lookup.argument("Path"_L1);
    // For a variable that is no list, the first of the values found counts, as readAs() takes no
    // other.
    return typed(lookup.definition.isList ? dataset->itemsAt(path) : dataset->valuesAt(path), lookup);
}

// The value of a variable whose XMP path stands in the catalogue.
QVariant embeddedValue(const Lookup &lookup)
{
    const auto dataset = openEmbeddedDataset(lookup.job.environment(), lookup.job.getPath(), false);
    return typed(dataset->valuesAt(lookup.definition.path), lookup);
}

using Getter = QVariant (*)(const Lookup &);

// The key is the name in small letters. Variables with a path in the catalogue need no entry.
const QHash<QString, Getter> &getters()
{
    using In = const Lookup &;
    // Built once, at the first call. An entry with a capital letter would never be found. The
    // metadata entries can share one getter because the type comes from the definition, not from
    // the name.
    static const QHash<QString, Getter> table{
        {u"job.name"_s, [](In in) { return QVariant(in.job.getName()); }},
        {u"job.nameproper"_s, [](In in) { return QVariant(in.job.getNameProper()); }},
        {u"job.extension"_s, [](In in) { return QVariant(in.job.getExtension()); }},
        {u"job.prefix"_s, [](In in) { return QVariant(in.job.getUniqueNamePrefix()); }},
        {u"job.path"_s, [](In in) { return QVariant(in.job.getPath()); }},
        {u"job.size"_s, [](In in) { return QVariant(in.job.getByteCount()); }},
        {u"job.filecount"_s, [](In in) { return QVariant(in.job.getFileCount()); }},
        {u"job.isfile"_s, [](In in) { return QVariant(in.job.isFile()); }},
        {u"job.isfolder"_s, [](In in) { return QVariant(in.job.isFolder()); }},
        {u"job.state"_s, [](In in) { return QVariant(in.job.getJobState()); }},
        {u"job.statesince"_s, [](In in) { return QVariant(in.ticket().getJobStateTime()); }},
        {u"job.priority"_s, [](In in) { return QVariant(in.job.getPriority()); }},
        {u"job.arrived"_s, [](In in) { return QVariant(ZECore::fromTicketTime(in.ticket().getActiveFileNameTime())); }},
        {u"job.arrivalstamp"_s, [](In in) { return QVariant(in.job.getArrivalStamp()); }},
        {u"job.username"_s, [](In in) { return QVariant(in.job.getUserName()); }},
        {u"job.submitpoint"_s, [](In in) { return QVariant(submitInfo(in).submitPoint); }},
        {u"job.submitted"_s, [](In in) { return QVariant(ZECore::fromTicketTime(submitInfo(in).submitTime)); }},
        {u"job.hierarchy"_s, [](In in) { return QVariant(in.job.getHierarchyPath()); }},
        {u"job.origin"_s, [](In in) { return QVariant(in.ticket().getOriginalPath()); }},
        {u"job.emailaddresses"_s, [](In in) { return QVariant(in.job.getEmailAddresses()); }},
        {u"job.emailbody"_s, [](In in) { return QVariant(in.job.getEmailBody()); }},
        {u"job.privatedata"_s, [](In in) { return QVariant(in.job.getPrivateData(in.argument("Tag"_L1))); }},
        {u"metadata.text"_s, metadataValue},
        {u"metadata.textindexed"_s, metadataValue},
        {u"metadata.boolean"_s, metadataValue},
        {u"metadata.integer"_s, metadataValue},
        {u"metadata.rational"_s, metadataValue},
        {u"metadata.date"_s, metadataValue},
        {u"flow.name"_s, [](In in) { return QVariant(in.root ? in.root->getFlowName() : in.ticket().getFlowName()); }},
        {u"element.name"_s, [](In in) { return QVariant(in.root ? in.root->getElementName() : QString()); }},
        {u"server.name"_s, [](In in) { return QVariant(in.job.environment()->getGlobalUserPreferences().serverName); }},
        {u"server.now"_s, [](In) { return QVariant(QDateTime::currentDateTime()); }},
        {u"global.data"_s,
         [](In in) {
             // A short-lived Environment around the job's own environment, made for this one
             // reading.
             const Environment server(in.job.environment());
             return QVariant(server.getGlobalData(in.argument("Scope"_L1), in.argument("Tag"_L1)));
         }},
    };
    return table;
}

} // namespace

QVariant variableValue(const Variable &variable, const JobBasic &job, const TidewellBasic *root)
{
    VariableDefinition definition;
    if (!ZECore::VariableManager::instance().getVariableDefinition(variable.name, definition))
        return {};
    // "Job.Name" without a path is looked up as "job.name". For a name that has neither path nor
    // entry, value() returns a null function pointer, which the next line turns into an invalid
    // QVariant.
    const Getter getter = definition.path.isEmpty() ? getters().value(variable.name.toLower()) : embeddedValue;
    return getter ? getter({variable, definition, job, root}) : QVariant();
}

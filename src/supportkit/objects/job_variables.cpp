#include "supportkit/objects/job_variables.h"

#include "corekit/base/time_text.h"
#include "supportkit/base/typed_text.h"
#include "supportkit/datasets/dataset.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

#include <QHash>

using namespace Qt::StringLiterals;
using ZECore::Variable;
using ZECore::VariableDefinition;
using ZECore::VariableType;

namespace {

struct Question
{
    const Variable &variable;
    const VariableDefinition &definition;
    const JobBasic &job;
    const TidewellBasic *root;

    const ZECore::IJT &ticket() const { return *job.ticket(); }
    QString argument(QLatin1StringView name) const
    {
        for (const auto &[key, value] : variable.arguments)
            if (key.compare(name, Qt::CaseInsensitive) == 0)
                return value;
        return {};
    }
};

ZECore::IJFSubmitInfo submitInfo(const Question &question)
{
    return question.ticket().getSubmitInfo().value_or(ZECore::IJFSubmitInfo());
}

// What metadata holds as text becomes what the variable promises; what can't be read is not there.
QVariant typed(const QStringList &texts, const VariableDefinition &definition)
{
    if (definition.isList)
        return texts;
    const QString text = texts.value(0);
    switch (definition.type) {
    case VariableType::Boolean:
        return text.isEmpty() ? QVariant(QMetaType::fromType<bool>()) : QVariant(readTruth(text));
    case VariableType::Integer:
    case VariableType::Rational: {
        const auto number = readNumber(text);
        return number ? QVariant(*number) : QVariant(QMetaType::fromType<double>());
    }
    case VariableType::Date:
        return readDate(text).time;
    default:
        return text;
    }
}

QVariant metadataValue(const Question &question)
{
    const QString name = question.argument("Dataset"_L1), model = question.argument("Model"_L1);
    const auto &environment = question.job.environment();
    auto dataset = name.isEmpty() ? openEmbeddedDataset(environment, question.job.getPath(), false)
                                  : openDataset(environment, question.ticket(), name);
    if (dataset && !name.isEmpty() && !model.isEmpty() && model != dataset->getModel())
        dataset = newDataset(environment, model, dataset->getPath());
    if (!dataset)
        return typed({}, question.definition);
    const QString path = question.argument("Path"_L1);
    return typed(question.definition.isList ? dataset->itemsAt(path) : dataset->valuesAt(path), question.definition);
}

// The value of a variable whose XMP path stands in the catalogue.
QVariant embeddedValue(const Question &question)
{
    const auto dataset = openEmbeddedDataset(question.job.environment(), question.job.getPath(), false);
    return typed(dataset->valuesAt(question.definition.path), question.definition);
}

using Answer = QVariant (*)(const Question &);

// The key is the name in small letters. Variables with a path in the catalogue need no entry.
const QHash<QString, Answer> &answers()
{
    using Q = const Question &;
    static const QHash<QString, Answer> table{
        {u"job.name"_s, [](Q q) { return QVariant(q.job.getName()); }},
        {u"job.nameproper"_s, [](Q q) { return QVariant(q.job.getNameProper()); }},
        {u"job.extension"_s, [](Q q) { return QVariant(q.job.getExtension()); }},
        {u"job.prefix"_s, [](Q q) { return QVariant(q.job.getUniqueNamePrefix()); }},
        {u"job.path"_s, [](Q q) { return QVariant(q.job.getPath()); }},
        {u"job.size"_s, [](Q q) { return QVariant(q.job.getByteCount()); }},
        {u"job.filecount"_s, [](Q q) { return QVariant(q.job.getFileCount()); }},
        {u"job.isfile"_s, [](Q q) { return QVariant(q.job.isFile()); }},
        {u"job.isfolder"_s, [](Q q) { return QVariant(q.job.isFolder()); }},
        {u"job.state"_s, [](Q q) { return QVariant(q.job.getJobState()); }},
        {u"job.statesince"_s, [](Q q) { return QVariant(q.ticket().getJobStateTime()); }},
        {u"job.priority"_s, [](Q q) { return QVariant(q.job.getPriority()); }},
        {u"job.arrived"_s, [](Q q) { return QVariant(ZECore::fromTicketTime(q.ticket().getActiveFileNameTime())); }},
        {u"job.arrivalstamp"_s, [](Q q) { return QVariant(q.job.getArrivalStamp()); }},
        {u"job.username"_s, [](Q q) { return QVariant(q.job.getUserName()); }},
        {u"job.submitpoint"_s, [](Q q) { return QVariant(submitInfo(q).submitPoint); }},
        {u"job.submitted"_s, [](Q q) { return QVariant(ZECore::fromTicketTime(submitInfo(q).submitTime)); }},
        {u"job.hierarchy"_s, [](Q q) { return QVariant(q.job.getHierarchyPath()); }},
        {u"job.origin"_s, [](Q q) { return QVariant(q.ticket().getOriginalPath()); }},
        {u"job.emailaddresses"_s, [](Q q) { return QVariant(q.job.getEmailAddresses()); }},
        {u"job.emailbody"_s, [](Q q) { return QVariant(q.job.getEmailBody()); }},
        {u"job.privatedata"_s, [](Q q) { return QVariant(q.job.getPrivateData(q.argument("Tag"_L1))); }},
        {u"metadata.text"_s, metadataValue},
        {u"metadata.textindexed"_s, metadataValue},
        {u"metadata.boolean"_s, metadataValue},
        {u"metadata.integer"_s, metadataValue},
        {u"metadata.rational"_s, metadataValue},
        {u"metadata.date"_s, metadataValue},
        {u"flow.name"_s, [](Q q) { return QVariant(q.root ? q.root->getFlowName() : q.ticket().getFlowName()); }},
        {u"element.name"_s, [](Q q) { return QVariant(q.root ? q.root->getElementName() : QString()); }},
        {u"server.name"_s, [](Q q) { return QVariant(q.job.environment()->getGlobalUserPreferences().serverName); }},
        {u"server.now"_s, [](Q) { return QVariant(QDateTime::currentDateTime()); }},
        {u"global.data"_s,
         [](Q q) {
             const Environment server(q.job.environment());
             return QVariant(server.getGlobalData(q.argument("Scope"_L1), q.argument("Tag"_L1)));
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
    const Answer answer = definition.path.isEmpty() ? answers().value(variable.name.toLower()) : embeddedValue;
    return answer ? answer({variable, definition, job, root}) : QVariant();
}

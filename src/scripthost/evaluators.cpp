/*
 * Works out the values of element properties that depend on a job: texts with variables,
 * conditions, and JavaScript expressions. Each evaluation builds a Subject, which wraps the job
 * and, if known, the flow element as script objects in an environment of their own. Texts and
 * conditions read variables through these objects, while expressions get them as `job` and `s` in
 * a fresh script engine. Problems end up in the log, and the caller gets a fallback: the unchanged
 * text, "false" or an empty value. The first evaluator of each kind registers itself as the
 * instance.
 */
#include "scripthost/evaluators.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow.h"
#include "corekit/log/log_manager.h"
#include "corekit/variables/variable_manager.h"
#include "platform/helper_process.h"
#include "supportkit/engine/script_engine.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/job_variables.h"
#include "supportkit/objects/tidewell.h"

#include <QScopedValueRollback>

using namespace Qt::StringLiterals;
using ZECore::Condition;
using ZECore::Flow;
using ZECore::IJT;
using ZECore::ILogInterface;
using ZECore::LogType;
using ZECore::VariableManager;

namespace {

constexpr int secondsForExpression = 10;

// An expression may ask for a property that is an expression too, even for its own.
constexpr int deepestExpression = 8;
// Counted for each thread, since nested evaluations run on the thread of the outer one.
// Expressions on other threads don't use up the depth.
thread_local int runningExpressions = 0;

// The job and the element that a value is wanted for, as script objects.
class Subject
{
public:
    Subject(const Flow *flow, const QString &elementId, const IJT *job, ILogInterface *log,
            const GlobalUserPreferences &preferences, const QString &applicationDataRoot = {},
            std::shared_ptr<TimeoutController> timeout = {})
    {
        FrameworkCall call;
        call.mode = FrameworkRunMode::Processing;
        call.preferences = preferences;
        call.server.applicationDataRoot = applicationDataRoot;
        // A shared pointer with an empty owner: it points to the caller's log but doesn't delete
        // it. The caller's log must therefore outlive the environment.
        call.log = log ? std::shared_ptr<ILogInterface>(std::shared_ptr<void>(), log)
                       : ZECore::LogManager::instance().createLogInterface({}, job, flow);
        call.timeout = std::move(timeout);
        environment = std::make_shared<BaseFrameworkEnvironment>(std::move(call));
        // Scripts work on a copy of the ticket, or on an empty one when there is no job.
        const auto ticket = std::make_shared<IJT>(job ? *job : IJT::createEmptyIJT());
        // shared_from_this() requires that the flow is already held by a shared pointer. Without a
        // flow or an element id there is no root object, and rootObject() gives null.
        if (flow && !elementId.isEmpty())
            root.emplace(flow->shared_from_this(), elementId, environment, ticket);
        this->job.emplace(ticket, environment);
    }

    const TidewellBasic *rootObject() const { return root ? &*root : nullptr; }
    ILogInterface &log() const { return environment->log(); }

    // Declared before the two script objects that are built with it, and so destroyed after them.
    std::shared_ptr<BaseFrameworkEnvironment> environment;
    std::optional<TidewellBasic> root;
    std::optional<JobBasic> job;
};

void reportErrors(const QList<ZECore::VariableError> &errors, const QString &property, ILogInterface &log)
{
    for (const ZECore::VariableError &error : errors)
        log.log(scriptMessage(LogType::Warning, error.message, QStringList{property, error.variable, error.argument}));
}

// One after the other from the left; the operator that binds first goes first.
bool combined(QList<bool> answers, QList<ZECore::Combination> operators, ZECore::Combination first)
{
    // Merges answer i with its right neighbour and removes the operator between them. There is
    // thus one answer more than operators at every step.
    const auto combine = [&](qsizetype i) {
        answers[i] = operators[i] == ZECore::Combination::Or ? answers[i] || answers[i + 1] : answers[i] && answers[i + 1];
        answers.removeAt(i + 1);
        operators.removeAt(i);
    };
    // After a merge the index stays, because the next operator has moved into its place. Example:
    // true Or false And false. With And first this becomes true Or false, which is true; with Or
    // first it becomes true And false, which is false.
    for (qsizetype i = 0; i < operators.size();) {
        if (operators[i] == first)
            combine(i);
        else
            ++i;
    }
    // What is left is of the other kind, so going from the left is enough.
    while (!operators.isEmpty())
        combine(0);
    return answers.first();
}

// Returns the beginning of the message for a condition that can't be used; empty for a good one.
QString readCondition(const QString &xml, Condition &condition)
{
    if (!VariableManager::getConditionFromXML(xml, condition))
        return u"Can't parse property: "_s;
    if (condition.terms.isEmpty())
        return u"Empty conditions list: "_s;
    // combined() relies on this: three terms need two operators. With the check for an empty list
    // above, it also has a first answer to return.
    if (condition.terms.size() != condition.combinations.size() + 1)
        return u"Inconsistent conditions list: "_s;
    return {};
}

bool meets(const Subject &subject, const ZECore::ConditionTerm &term, const QString &property)
{
    const QVariant value = variableValue(term.variable, *subject.job, subject.rootObject());
    const auto answer = value.isValid() ? compare(value, term) : std::nullopt;
    // A missing variable and a value that can't be compared both count as false, with a warning.
    // The rest of the condition is still evaluated, so an Or may yet make it true.
    if (!answer)
        subject.log().log(
            scriptMessage(LogType::Warning, u"Error while evaluating property %12: %11"_s,
                          QStringList{value.isValid() ? u"'%1' can't be compared with %2"_s.arg(term.value, term.variable.name)
                                                      : u"There is no variable %1"_s.arg(term.variable.name),
                                      property}));
    return answer.value_or(false);
}

} // namespace

// Variables

VariableEvaluator::VariableEvaluator(std::function<GlobalUserPreferences()> preferences) : m_preferences(std::move(preferences))
{
    // A second evaluator doesn't push out the first. The destructor matches this: it clears the
    // instance only if that is the object itself.
    if (!instance())
        setInstance(this);
}

VariableEvaluator::~VariableEvaluator()
{
    if (instance() == this)
        setInstance(nullptr);
}

QString VariableEvaluator::evaluateText(const QString &text, const QString &property, const Flow *flow, const QString &elementId,
                                        const IJT *job, ILogInterface *log, ZECore::ValueForm form)
{
    // Without a bracket there can be no variable. This spares plain texts the parsing and the
    // building of script objects.
    if (!text.contains(u'['))
        return text;
    ZECore::ParsedTextProperty parsed;
    QList<ZECore::VariableError> errors;
    const bool isReadable = VariableManager::instance().getParsedTextProperty(text, parsed, errors);
    if (isReadable && parsed.variables.isEmpty())
        return text;
    const Subject subject(flow, elementId, job, log, m_preferences());
    // The subject is built before this check because its log is needed for the errors.
    if (!isReadable) {
        reportErrors(errors, property, subject.log());
        return text;
    }
    // Pieces and variables alternate, beginning with a piece. The pieces "No ", " of " and "" with
    // the values 7 and 9 give "No 7 of 9". value() yields an empty text for a piece that isn't
    // there. A variable without a value stays in the text as written, and HTML escaping applies to
    // the values alone.
    QString result = parsed.pieces.value(0);
    for (qsizetype i = 0; i < parsed.variables.size(); ++i) {
        const QVariant value = subject.job->getTextForVariable(parsed.variables[i], subject.rootObject());
        if (!value.isValid())
            result += parsed.variables[i];
        else
            result += form == ZECore::ValueForm::HtmlEscaped ? value.toString().toHtmlEscaped() : value.toString();
        result += parsed.pieces.value(i + 1);
    }
    return result;
}

QString VariableEvaluator::evaluateCondition(const QString &xml, const QString &property, const Flow *flow,
                                             const QString &elementId, const IJT *job, ILogInterface *log)
{
    Condition condition;
    // An empty condition is simply false and isn't reported, unlike one that can't be read.
    if (xml.isEmpty())
        return u"false"_s;
    if (const QString fault = readCondition(xml, condition); !fault.isEmpty()) {
        ZECore::log_assert(fault + property, "VariableEvaluator::evaluateCondition");
        return u"false"_s;
    }
    const Subject subject(flow, elementId, job, log, m_preferences());
    QList<bool> answers;
    // Every term is evaluated, even if an earlier one has settled the result, so each faulty term
    // gets its warning.
    for (const ZECore::ConditionTerm &term : condition.terms)
        answers.append(meets(subject, term, property));
    return combined(answers, condition.combinations, condition.precedence) ? u"true"_s : u"false"_s;
}

// Expressions

ScriptExpressionEvaluator::ScriptExpressionEvaluator(std::function<GlobalUserPreferences()> preferences,
                                                     const QString &applicationDataRoot)
    : m_preferences(std::move(preferences)), m_applicationDataRoot(applicationDataRoot)
{
    if (!instance())
        setInstance(this);
}

ScriptExpressionEvaluator::~ScriptExpressionEvaluator()
{
    if (instance() == this)
        setInstance(nullptr);
}

QVariant ScriptExpressionEvaluator::evaluate(const QString &expression, const Flow *flow, const QString &elementId,
                                             const IJT *job, const QString &property, ILogInterface *log)
{
    // Shared with the environment, so that the clock can be started later, when the engine exists.
    const auto timeout = std::make_shared<TimeoutController>();
    Subject subject(flow, elementId, job, log, m_preferences(), m_applicationDataRoot, timeout);
    // What it has moved comes back.
    const auto fail = [&subject](const QString &reason) {
        subject.environment->jobs().abandon({LogType::Warning, u"Error while evaluating script expression: %1"_s, reason});
    };

    // Sets the raised depth and puts the old one back on every return. The outermost expression
    // counts as 1, so eight may be nested and the ninth fails.
    const QScopedValueRollback depth(runningExpressions, runningExpressions + 1);
    if (runningExpressions > deepestExpression) {
        fail(u"Properties refer to each other without end"_s);
        return QString();
    }

    // Each evaluation has an engine of its own, so that no job sees what the expression of another has left behind.
    const auto engine = ScriptEngine::create(ScriptLanguage::JavaScript, subject.environment);
    // On a busy machine the engine alone may take that long to start.
    timeout->initTimeOut(secondsForExpression);
    // Script errors arrive through the handler during evaluate(), so this flag carries them past
    // the clean-up to the return below.
    bool hasFailed = false;
    engine->onError = [&](const ScriptError &error) {
        hasFailed = true;
        fail(error.message);
    };
    if (subject.root)
        engine->setObject(u"s"_s, *subject.root);
    engine->setObject(u"job"_s, *subject.job);
    const QVariant result = engine->evaluate(expression, property);
    if (subject.environment->isAborting()) {
        hasFailed = true;
        fail(u"It takes too long"_s);
        platform::countLostAnswer();
    } else {
        // Otherwise the next start would undo what it has moved.
        (void)subject.environment->copyGeneratedJobs();
    }
    // The value may name a file that the expression has just made. That stays until the next start.
    const QString names = result.toStringList().join(u'\n');
    for (const QString &made : subject.environment->getRemovedFiles())
        if (!names.contains(made))
            (void)ZECore::FileHandler::remove(made);
    // Comes after the clean-up, so that a failed expression leaves no files either.
    if (hasFailed)
        return {};
    // A list with one item stays a list. An empty list falls through and becomes an empty text.
    const bool isList = result.typeId() == QMetaType::QStringList || result.typeId() == QMetaType::QVariantList;
    if (const QStringList items = result.toStringList(); isList && !items.isEmpty())
        return items;
    const QString value = result.toString();
    // A null string is replaced by an empty one that isn't null, so success without a value
    // differs from the invalid result of a failure.
    return value.isNull() ? u""_s : value;
}

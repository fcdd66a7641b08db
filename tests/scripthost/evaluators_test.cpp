#include "supportkit/script_bench.h"

#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "platform/helper_process.h"
#include "scripthost/evaluators.h"
#include "supportkit/objects/job_variables.h"

#include <QElapsedTimer>

using namespace ZECore;

namespace {

struct Records : ILogInterface
{
    QString moduleName() const override { return {}; }
    LogMessage lastRecord() const override { return {}; }
    void attach(std::shared_ptr<ILogInterface>) override {}
    void write(const LogMessage &record, LogWeight) override { arguments << record.argument; }

    QStringList arguments;
};

class Evaluators : public ScriptBench
{
protected:
    Evaluators()
    {
        IJT ticket = enter("Day.One.txt", "0123456789");
        ticket.setLocationPath("/ads/small");
        ticket.setPrivateData("ratio", "0.375");
        ticket.setPrivateData("order", "4500123457");
        EXPECT_TRUE(MetadataManager::instance().createDataset(ticket, "Parcel", "XML",
                                                              QByteArray("<parcel id='340434161094012345' width='2,5'/>")));
        ticket.setPrivateData("quote", "a/\"b\\\n");
        ticket.setPrivateData("fromMac", QString("Köln").normalized(QString::NormalizationForm_D));
        job = ticket;
    }

    QString text(const QString &value)
    {
        return variables.evaluateText(value, "Name", flow.get(), scriptId, &job, &Logging::instance());
    }

    bool meets(const char *variable, VariableOperation operation, const QString &value, VariableType type = VariableType::Text)
    {
        Condition condition;
        condition.terms = {{*readVariable(variable), operation, value, type}};
        return meets(condition);
    }
    bool meets(const Condition &condition)
    {
        return variables.evaluateCondition(VariableManager::getXMLfromCondition(condition), "Mask", flow.get(), scriptId, &job,
                                           &Logging::instance()) == "true";
    }

    VariableEvaluator variables{[] { return GlobalUserPreferences{.serverName = "Press"}; }};
    ScriptExpressionEvaluator expressions{[] { return GlobalUserPreferences{}; }, "/data"};
    IJT job;
};

} // namespace

TEST_F(Evaluators, PutValuesInThePlacesOfVariables)
{
    for (const auto &[value, expected] : std::initializer_list<std::pair<const char *, const char *>>{
             {"plain [text", "plain [text"},
             {"<[Job.Name]> [Flow.Name]/[Element.Name]/[Server.Name]", "<Day.One.txt> Jobs/Script/Press"},
             {"[No.Such]", "[No.Such]"},
             {"[Job.Size][Job.IsFile]", "10true"},
             {"[Job.Hierarchy] [Job.Hierarchy:Index=\"2\"] [Job.Hierarchy:Separator=\"-\"]", "ads;small small ads-small"},
             {"[Job.Name:Case=\"upper\",After=\"y\",Before=\".t\"]", ".ONE"},
             {"[Job.Name:Segment=\"1-3\"][Job.Name:Search=\"O..\"]", "DayOne"},
             {"[Job.State]|[Job.PrivateData:Tag=\"ratio\"]", "|0.375"},
             {"[Metadata.Integer:Dataset=\"Parcel\",Path=\"/parcel/@id\"]", "340434161094012345"},
             {"[Metadata.Integer:Dataset=\"Parcel\",Path=\"595.276\"]", "595"},
             {"[Metadata.Integer:Dataset=\"Parcel\",Path=\"number('wide')\"]", ""},
             {"[Iptc.Title]|[Metadata.Rational:Dataset=\"\",Path=\"dc:title\"]", "|"}})
        EXPECT_EQ(text(value), expected) << value;
    EXPECT_EQ(variables.evaluateText("<b>[Job.PrivateData:Tag=\"quote\"]</b>", "Name", flow.get(), scriptId, &job,
                                     &Logging::instance(), ValueForm::HtmlEscaped),
              "<b>a/&quot;b\\\n</b>");
}

TEST_F(Evaluators, CompareByTheKindOfTheValue)
{
    using Op = VariableOperation;
    EXPECT_TRUE(meets("Job.Name", Op::StartsWith, "Day"));
    EXPECT_FALSE(meets("Job.Name", Op::Contains, "day"));
    EXPECT_TRUE(meets("Job.Path", Op::Matches, "/in/_.*txt$"));
    EXPECT_TRUE(meets("Job.PrivateData:Tag=\"quote\"", Op::Equal, "a/\"b\\\n"));
    EXPECT_TRUE(meets("Job.PrivateData:Tag=\"fromMac\"", Op::Equal, "Köln"));
    EXPECT_TRUE(meets("Job.PrivateData:Tag=\"fromMac\"", Op::Matches, "^K.ln$"));
    EXPECT_FALSE(meets("Job.Name", Op::Matches, "("));
    EXPECT_FALSE(meets("Job.Name", Op::NotMatches, "("));
    EXPECT_TRUE(meets("Job.Size", Op::Greater, "9", VariableType::Integer));
    EXPECT_TRUE(meets("Job.Size", Op::Equal, "20/2", VariableType::Integer));
    EXPECT_FALSE(meets("Job.PrivateData:Tag=\"order\"", Op::Equal, "4500123456", VariableType::Integer));
    EXPECT_TRUE(meets("Job.PrivateData:Tag=\"order\"", Op::Greater, "4500123456", VariableType::Integer));
    const char *parcel = "Metadata.Integer:Dataset=\"Parcel\",Path=\"/parcel/@id\"";
    EXPECT_TRUE(meets(parcel, Op::Equal, "340434161094012345", VariableType::Integer));
    EXPECT_TRUE(meets(parcel, Op::Equal, "00340434161094012345", VariableType::Integer)) << "with leading zeros";
    EXPECT_FALSE(meets(parcel, Op::Equal, "340434161094012346", VariableType::Integer));
    EXPECT_FALSE(meets("Job.Size", Op::Less, "many", VariableType::Integer));
    EXPECT_TRUE(meets("Job.IsFolder", Op::False, {}, VariableType::Boolean));
    const QString today = QDate::currentDate().toString(Qt::ISODate);
    EXPECT_TRUE(meets("Server.Now", Op::Equal, today, VariableType::Date));
    EXPECT_FALSE(meets("Server.Now", Op::Later, today, VariableType::Date));
    EXPECT_TRUE(meets("Server.Now:Format=\"hh:mm\"", Op::EarlierOrSame, "23:59", VariableType::Date));
    EXPECT_FALSE(meets("Server.Now:Format=\"dddd\"", Op::NotEqual, QDate::currentDate().toString("dddd"), VariableType::Date));
    EXPECT_TRUE(meets("Server.Now:Format=\"dd.MM.yyyy\"", Op::Later, "31.01.2024", VariableType::Date));
    EXPECT_TRUE(meets("Server.Now:Format=\"dd.MM.yyyy\"", Op::Equal, today, VariableType::Date));
    EXPECT_FALSE(meets("Job.Submitted", Op::Earlier, today, VariableType::Date));
    EXPECT_TRUE(meets("Job.Submitted", Op::Equal, {}, VariableType::Date));
    EXPECT_FALSE(meets("Job.Submitted", Op::NotEqual, {}, VariableType::Date));
    EXPECT_TRUE(meets("Server.Now", Op::NotEqual, {}, VariableType::Date));
}

TEST_F(Evaluators, ReportAValueThatCannotBeCompared)
{
    Condition condition;
    condition.terms = {{*readVariable("Metadata.Rational:Dataset=\"Parcel\",Path=\"/parcel/@width\""), VariableOperation::Greater,
                        "2", VariableType::Rational}};
    Records log;
    variables.evaluateCondition(VariableManager::getXMLfromCondition(condition), "Mask", flow.get(), scriptId, &job, &log);
    EXPECT_EQ(log.arguments, QStringList("2,5"));
}

TEST_F(Evaluators, JoinAnswersByPrecedence)
{
    const auto term = [](bool answer) {
        return ConditionTerm{
            *readVariable("Job.IsFile"), answer ? VariableOperation::True : VariableOperation::False, {}, VariableType::Boolean};
    };
    constexpr auto both = ZECore::Combination::And;
    constexpr auto either = ZECore::Combination::Or;
    for (const auto &[answers, operators, precedence, expected] :
         std::initializer_list<std::tuple<QList<bool>, QList<ZECore::Combination>, ZECore::Combination, bool>>{
             {{true, false, false}, {either, both}, both, true},
             {{true, false, false}, {either, both}, either, false},
             {{true, true, true, false}, {both, either, both}, both, true},
             {{true, true, true, false}, {both, either, both}, either, false}}) {
        Condition condition;
        for (const bool answer : answers)
            condition.terms.append(term(answer));
        condition.combinations = operators;
        condition.precedence = precedence;
        EXPECT_EQ(meets(condition), expected);
    }
    EXPECT_EQ(variables.evaluateCondition({}, {}, nullptr, {}, nullptr, nullptr), "false");
}

TEST_F(Evaluators, ExpressionsKnowJobAndElement)
{
    const auto evaluate = [&](const QString &expression) {
        return expressionText(expressions.evaluate(expression, flow.get(), scriptId, &job, "Name", &Logging::instance()));
    };
    EXPECT_EQ(evaluate("job.getNameProper() + '-' + s.getElementName()"), "Day.One-Script");
    EXPECT_EQ(evaluate("6 * 7"), "42");
    EXPECT_EQ(evaluate("job.getDatasetTags()"), "Parcel") << "a list is its items";
    EXPECT_EQ(evaluate("['a', 'b']"), "a,b");
    EXPECT_EQ(evaluate("nonsense"), "");
    EXPECT_EQ(evaluate("'a' + {toString: String.prototype.trim}"), "") << "it overflows the stack of Qt's engine";
    EXPECT_EQ(expressions.evaluate("typeof s + job.getName()", nullptr, {}, nullptr, {}, nullptr).toString(), "undefined");
}

TEST_F(Evaluators, APropertyThatAsksForItselfComesToAnEnd)
{
    const auto changed = flow->clone();
    FlowObjectField field = changed->getFlowObject(scriptId).createField("Loop");
    field.setProperty("Subtype", "scriptexp");
    field.setValue(XMLValueProcessor::generateXMLValue("scriptexp", {"s.getPropertyValue('Loop') + 'x'"}));
    flow = changed->freeze();
    EXPECT_EQ(flow->getFlowObject(scriptId).getFieldAsString("Loop", &job, &Logging::instance()), "xxxxxxxx");
}

TEST_F(Evaluators, ExpressionsFindNothingOfOthers)
{
    const auto evaluate = [&](const QString &expression, const IJT *of) {
        return expressions.evaluate(expression, flow.get(), scriptId, of, "Name", &Logging::instance()).toString();
    };
    const IJT other = enter("Other.txt", "1");
    const QString look = "job.getName() + typeof found + ' b '.trim() + Math.max(1, 2) + (Math[0] || '')";
    for (const char *traces :
         {"new File(job.getPath())", "found = 1", "var found = 1", "String.prototype.trim = () => 'x'", "Math['max'] = () => 'x'",
          "[found, Math.max] = [1, 2]", "found \u003d 1", "throw new Error('x')", "[].push.call(Math, job.getName())"}) {
        evaluate(traces, &job);
        EXPECT_EQ(evaluate(look, &other), "Other.txtundefinedb2") << traces;
        EXPECT_EQ(evaluate(look, &job), "Day.One.txtundefinedb2") << traces;
    }
}

TEST_F(Evaluators, AFailedExpressionHasNoValue)
{
    for (const auto &[expression, fails] :
         {std::pair("job.nothing.there", true), {"persistent", true}, {"undefined", false}, {"''", false}}) {
        const QVariant value = expressions.evaluate(expression, flow.get(), scriptId, &job, "Name", &Logging::instance());
        EXPECT_EQ(value.toString().isNull(), fails) << expression;
    }
}

TEST_F(Evaluators, AnExpressionLeavesOnlyWhatItHasMadeForOthers)
{
    const QString expression = "const list = s.createPathWithName('list'); File.write(list, job.getName());"
                               "File.write('%1.part', File.read(list)); File.move('%1.part', '%1')";
    expressions.evaluate(expression.arg(path("list.txt")), flow.get(), scriptId, &job, "Name", &Logging::instance());
    EXPECT_EQ(contentOf(path("list.txt")), "Day.One.txt");
    EXPECT_TRUE(QDir(manager->getMovedFilesFolder()).isEmpty()) << "the next start undoes nothing";
    EXPECT_TRUE(QDir(path("temp/script")).isEmpty());

    const QString failing = "File.move('%1', '%1.old'); nonsense";
    expressions.evaluate(failing.arg(path("list.txt")), flow.get(), scriptId, &job, "Name", &Logging::instance());
    EXPECT_EQ(contentOf(path("list.txt")), "Day.One.txt") << "the next try finds it again";
}

// It is tried again every few minutes.
TEST_F(Evaluators, AnExpressionThatTakesTooLongLeavesNothing)
{
    const QVariant value = expressions.evaluate("s.createPathWithName('list', true); s.sleep(3600)", flow.get(), scriptId, &job,
                                                "Name", &Logging::instance());
    EXPECT_TRUE(value.isNull());
    EXPECT_TRUE(QDir(path("temp/script")).isEmpty());
}

TEST_F(Evaluators, AnExpressionMayMakeTheFileThatItNames)
{
    const QString expression = "const path = s.createPathWithName('a.xsl'); File.write(path, 'A'); path";
    const QVariant file = expressions.evaluate(expression, flow.get(), scriptId, &job, "Name", &Logging::instance());
    EXPECT_EQ(contentOf(file.toString()), "A");
}

TEST_F(Evaluators, AJobIsTriedAgainWhenAMaskGetsNoAnswer)
{
    struct Killed : IScriptExpressionEvaluator
    {
        QVariant evaluate(const QString &, const Flow *, const QString &, const IJT *, const QString &, ILogInterface *) override
        {
            platform::countLostAnswer();
            return {};
        }
    } killed;
    IScriptExpressionEvaluator::setInstance(nullptr);
    IScriptExpressionEvaluator::setInstance(&killed);
    const auto changed = flow->clone();
    FlowObjectField mask = changed->getOutgoingConnections(scriptId).first().createField("IncludeMask");
    mask.setProperty("Subtype", "scriptexp");
    mask.setValue(XMLValueProcessor::generateXMLValue("scriptexp", {"true"}));
    flow = changed->freeze();
    run(javaScript("job.sendToFilter(job.getPath())"), job);
    EXPECT_EQ(result, JobResult::Hold) << "it neither goes the way of all other files nor fails for good";
    IScriptExpressionEvaluator::setInstance(nullptr);
}

// An element in C++ would go on with an empty value, and check a file against no profile.
TEST_F(Evaluators, AJobWhoseValueLeadsOutOfItsFolderFailsInAnyElement)
{
    const auto changed = flow->clone();
    FlowObjectField profile = changed->getFlowObject(scriptId).createField("Profile");
    profile.setValue("/profiles/[Job.PrivateData:Tag=\"quality\"]");
    profile.setProperty("Editor", "choosefile;sltextwithvar");
    profile.setProperty("Subtype", "sltextwithvar");
    flow = changed->freeze();
    job.setPrivateData("quality", "../other");

    const auto jobRun = begin(job);
    const auto environment = environmentFor(jobRun);
    const auto ticket = std::make_shared<IJT>(jobRun->ticket());
    Tidewell s(flow, scriptId, environment, ticket);
    Job arrived(ticket, environment);
    EXPECT_EQ(s.getPropertyValue("Profile"), "");
    arrived.sendToSingle(arrived.getPath());
    EXPECT_EQ(manager->finishEntryPoint(*environment), JobResult::Discard);
    EXPECT_TRUE(log->lastRecord().text.contains("/profiles/../other"));
}

// Whoever adds a variable to the catalogue gives it a value here.
TEST_F(Evaluators, EveryVariableOfTheCatalogueHasAValue)
{
    const auto environment = std::make_shared<BaseFrameworkEnvironment>(FrameworkCall{});
    const JobBasic object(std::make_shared<IJT>(job), environment);
    EXPECT_FALSE(VariableManager::instance().getVariables().isEmpty());
    for (const VariableDefinition &definition : VariableManager::instance().getVariables())
        EXPECT_TRUE(variableValue({definition.name, {}}, object, nullptr).isValid()) << definition.name;
}

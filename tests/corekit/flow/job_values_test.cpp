/*
 * Checks how field values become the values a job works with, and which values count as valid. The
 * stub evaluators are installed by elementOf, which the tests call to get an element, so expected
 * results can be read off their fixed answers. Values are worked out only when a job is passed,
 * and the editor in Subtype or the document in the value decides how. The later tests cover mail
 * texts looked up by key, validation by editor, and paths that climb out of their folder.
 */
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/path_field.h"
#include "corekit/flow/validation.h"
#include "corekit/tickets/ijt.h"
#include "corekit/variables/evaluators.h"

#include <gtest/gtest.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// Stands for the scripting host: each answer tells who was asked for what.
struct Evaluators : IVariableEvaluator, IScriptExpressionEvaluator
{
    QString evaluateText(const QString &text, const QString &property, const Flow *, const QString &, const IJT *,
                         ILogInterface *, ValueForm) override
    {
        // The property name in front shows that a text went through the evaluator: "[Job.Name]" in
        // JobState comes back as "JobState=[Job.Name]", while a text left alone stays as it was.
        return property + u'=' + text;
    }
    QString evaluateCondition(const QString &, const QString &, const Flow *, const QString &, const IJT *,
                              ILogInterface *) override
    {
        return u"true"_s;
    }
    QVariant evaluate(const QString &expression, const Flow *, const QString &, const IJT *, const QString &,
                      ILogInterface *) override
    {
        // The expression is not calculated. "list" gives two strings for the tests of multiple
        // values, and anything else gives 7.6, which shows whether a number is rounded or cut.
        return expression == "list"_L1 ? QVariant(QStringList{u"a"_s, u"b"_s}) : QVariant(7.6);
    }
};

FlowObject elementOf(const QString &type)
{
    // One object serves both interfaces and is never deleted, so the instances set here stay valid
    // for the whole run. A test that evaluates values has to get an element through this function
    // first.
    static Evaluators *evaluators = new Evaluators;
    IVariableEvaluator::setInstance(evaluators);
    IScriptExpressionEvaluator::setInstance(evaluators);
    return FlowStaticInfoManager::instance().getStaticObject(type);
}

void set(const FlowObject &object, const QString &field, const QString &value, const QString &editor)
{
    // Value and editor are set separately, so a test can pair a document with an editor that does
    // not match it. The object may be const because getField returns a handle to the field.
    object.getField(field).setValue(value);
    object.getField(field).setProperty(u"Subtype"_s, editor);
}

QString expression(const QString &text)
{
    return XMLValueProcessor::generateXMLValue(u"scriptexp"_s, QStringList(text));
}

} // namespace

TEST(JobValues, AreWorkedOutOnlyForAJob)
{
    const FlowObject folder = elementOf(u"Folder"_s);
    const IJT job = IJT::createEmptyIJT();
    set(folder, u"JobState"_s, u"[Job.Name]"_s, u"sltextwithvar"_s);
    // Without a job the text is returned as written. With one it is evaluated, but only under an
    // editor that allows variables, so the inline case below gives the plain text again.
    EXPECT_EQ(folder.getFieldAsString(u"JobState"_s), u"[Job.Name]"_s);
    EXPECT_EQ(folder.getFieldAsString(u"JobState"_s, &job), u"JobState=[Job.Name]"_s);
    set(folder, u"JobState"_s, u"[Job.Name]"_s, u"inline"_s);
    EXPECT_EQ(folder.getFieldAsString(u"JobState"_s, &job), u"[Job.Name]"_s);

    set(folder, u"SetJobPriority"_s, expression(u"3.8 * 2"_s), u"inline"_s);
    // The stub's 7.6 is rounded to 8. Without a job the expression is not evaluated, and the
    // number is 0, as it is for a missing field.
    EXPECT_EQ(folder.getFieldAsInt(u"SetJobPriority"_s, &job), 8) << "a document is known whatever Subtype says";
    EXPECT_EQ(folder.getFieldAsInt(u"SetJobPriority"_s), 0);
    EXPECT_EQ(folder.getFieldAsInt(u"Missing"_s, &job), 0);

    const FlowObject uncompress = elementOf(u"Uncompress"_s);
    set(uncompress, u"Passwords"_s, expression(u"list"_s), u"scriptexp"_s);
    // A script may return a list, and each of its entries becomes a value of its own.
    EXPECT_EQ(uncompress.getFieldAsValues(u"Passwords"_s, &job).values, (QStringList{u"a"_s, u"b"_s}));

    const FlowObject filter = elementOf(u"Filter"_s);
    // Passing true sets the editor to match the Condition, and the stub's answer "true" then
    // becomes the bool.
    filter.getField(u"IncludeMask"_s).setValue(u"<Condition/>"_s, true);
    EXPECT_TRUE(filter.getFieldAsBool(u"IncludeMask"_s, &job));
}

TEST(JobValues, MailTextsAreFoundByTheirKey)
{
    const FlowObject hierarchy = elementOf(u"SubmitHierarchy"_s);
    // The keys "Ads" and "ads" differ only in case, which lets the checks below tell an exact
    // match from a loose one.
    hierarchy.getField(u"EmailInfo"_s)
        .setValue(
            XMLValueProcessor::generateXMLValue(u"mapeinfoedit"_s, QList<EmailInfo>{{{u"all@x"_s}, u"A"_s, false, u"<all>"_s},
                                                                                    {{u"ads@x"_s}, u"B"_s, false, u"Ads"_s},
                                                                                    {{u"low@x"_s}, u"C"_s, false, u"ads"_s},
                                                                                    {{u"mac@x"_s}, u"D"_s, false, u"Köln"_s}}));
    const auto addresses = [&](const QString &key) {
        QStringList found;
        for (const EmailInfo &info : hierarchy.getEmailInfoFromMap(key))
            found += info.addresses;
        return found;
    };
    // An exact match wins alone, so "ads" finds one entry. "ADS" has no exact match and gets both
    // entries that are equal apart from case.
    EXPECT_EQ(addresses(u"ads"_s), QStringList(u"low@x"_s));
    EXPECT_EQ(addresses(u"ADS"_s), (QStringList{u"ads@x"_s, u"low@x"_s}));
    EXPECT_EQ(addresses(u"<all>"_s), QStringList(u"all@x"_s));
    // The key is split into o and a combining mark here, while the stored one uses a single
    // character. Both forms must count as equal.
    EXPECT_EQ(addresses(u"Köln"_s.normalized(QString::NormalizationForm_D)), QStringList(u"mac@x"_s)) << "from a Mac";
    // An unknown key gives nothing and does not fall back to the entry for "<all>".
    EXPECT_TRUE(addresses(u"x"_s).isEmpty());
}

TEST(Validation, NewElementsLackOnlyWhatTheUserKnows)
{
    // Lists the fields that are invalid in a new element, in the order of its fields, since the
    // names are joined and compared as one text. A type that is not listed must have none.
    const QMap<QString, QStringList> unknown = {{u"FTPSend"_s, {u"FTPServer"_s, u"FTPLogin"_s}},
                                                {u"FTPReceive"_s, {u"FTPServer"_s, u"FTPLogin"_s}},
                                                {u"MailReceive"_s, {u"POP3Server"_s, u"POP3Accounts"_s}},
                                                {u"FileType"_s, {u"FileType"_s}},
                                                {u"XSLTTransform"_s, {u"XSLTStylesheet"_s}},
                                                {u"ScriptElement"_s, {u"ScriptPackage"_s}},
                                                {u"CheckpointViaMail"_s, {u"POP3Server"_s, u"POP3Accounts"_s}}};
    for (const QString &type : FlowStaticInfoManager::instance().getTypes()) {
        const FlowObject object = elementOf(type);
        QStringList invalid;
        for (const FlowObjectField &field : object.getFields()) {
            // Fields that are hidden, do not apply because of their masters, or do not ask for
            // Standard validation are left out.
            const bool isChecked = field.getProperty(u"Editor"_s) != "hide"_L1 && object.applies(field) &&
                                   field.getProperty(u"Validation"_s).contains("Standard"_L1);
            if (isChecked && !Validation::isValid(field, field.getValue()))
                invalid.append(field.getName());
        }
        EXPECT_EQ(invalid.join(u' ').toStdString(), unknown.value(type).join(u' ').toStdString()) << type;
    }
}

TEST(Validation, GoesByTheEditorInForce)
{
    // Pairs of rows differ in the value only, so a failure points at the rule of one editor. With
    // an empty editor the field still has its own rules: 31 passes as a Day, 3x does not, and
    // 25:00 is no hour.
    const struct
    {
        QString type;
        QString field;
        QString editor;
        QString value;
        bool valid;
    } cases[] = {
        {u"Folder"_s, u"Day"_s, u""_s, u"31"_s, true},
        {u"Folder"_s, u"Day"_s, u""_s, u"3x"_s, false},
        {u"Folder"_s, u"AllowFromHour"_s, u""_s, u"25:00"_s, false},
        {u"Folder"_s, u"MiniStat"_s, u"inline"_s, u"yes"_s, false},
        {u"Folder"_s, u"DuplicateLogic"_s, u"inline"_s, u"Fail"_s, true},
        {u"Folder"_s, u"DuplicateLogic"_s, u"inline"_s, u"Perhaps"_s, false},
        {u"Folder"_s, u"Path"_s, u"choosefolder"_s, u"/nowhere/at/all"_s, false},
        {u"Folder"_s, u"JobState"_s, u"sltextwithvar"_s, u"[Job.Name:Case=\"upper\"]"_s, true},
        {u"Folder"_s, u"JobState"_s, u"sltextwithvar"_s, u"[Job.Nickname]"_s, false},
        {u"FTPSend"_s, u"FTPServer"_s, u"inline"_s, u"ftp.example.com"_s, true},
        {u"FTPSend"_s, u"FTPServer"_s, u"inline"_s, u"ftp://example.com"_s, false},
        {u"MailSend"_s, u"ToAddresses"_s, u"inline"_s, u"a@x.com, b@x.com"_s, true},
        {u"MailSend"_s, u"ToAddresses"_s, u"inline"_s, u"a@x.com, b"_s, false},
        {u"SubmitHierarchy"_s, u"OnLevelsRule1"_s, u"inline"_s, u"2-5"_s, true},
        {u"SubmitHierarchy"_s, u"OnLevelsRule1"_s, u"inline"_s, u"5-2"_s, false},
        {u"Filter"_s, u"IncludeMask"_s, u"regexp"_s, XMLValueProcessor::generateXMLValue(u"regexp"_s, {u"("_s}), false},
        {u"Filter"_s, u"IncludeMask"_s, u"conditionwithvar"_s, u"<Condition><Items/></Condition>"_s, false},
    };
    for (const auto &[type, name, editor, value, valid] : cases) {
        const FlowObject object = elementOf(type);
        object.getField(name).setProperty(u"Subtype"_s, editor);
        // The value is passed in and not stored, so the field supplies just the rules.
        EXPECT_EQ(Validation::isValid(object.getField(name), value), valid) << name << ' ' << value;
    }
}

TEST(JobValues, StayInTheFolderThatTheAuthorHasNamed)
{
    struct Case
    {
        // The text as the author wrote it, with its variables; value is the same text after they
        // were filled in.
        QString written;
        QString value;
        bool leadsOut;
    };
    // What counts is whether the filled-in part climbs above the folder written before it.
    // "/styles/for x/../../y/a.xsl" goes up twice and ends in "/y", so it leads out, whereas
    // "a..b" is an ordinary name. The author's own ".." is fine after "x", but with an empty
    // state, "/styles//../a.xsl" ends above "/styles".
    const Case cases[] = {
        {u"/styles/[Job.State].xsl"_s, u"/styles/sub/a..b/../red.xsl"_s, false},
        {u"/styles/[Job.State].xsl"_s, u"/styles/../flows/1.xsl"_s, true},
        {u"/styles/for [Job.State]/a.xsl"_s, u"/styles/for x/../../y/a.xsl"_s, true},
        {u"/styles/[Job.State]/../a.xsl"_s, u"/styles/x/../a.xsl"_s, false},
        {u"/styles/[Job.State]/../a.xsl"_s, u"/styles//../a.xsl"_s, true},
        {u"[Job.State]"_s, u"/anywhere/../a.xsl"_s, false},
        {u"[Job.State]/[Job.Name].xsl"_s, u"/styles/../a.xsl"_s, true},
        {u"/styles/../a.xsl"_s, u"/styles/../a.xsl"_s, false},
    };
    const FlowObject transform = elementOf(u"XSLTTransform"_s);
    // The last three rows mark the limits: a path that is one variable names no folder to stay in,
    // a second variable may not climb out of what the first one gave, and a path without variables
    // is the author's own choice.
    for (const Case &row : cases) {
        set(transform, u"XSLTStylesheet"_s, row.written, u"sltextwithvar"_s);
        EXPECT_EQ(leadsOutOfFolder(transform.getField(u"XSLTStylesheet"_s), row.value), row.leadsOut) << row.written << row.value;
    }
    const FlowObject folder = elementOf(u"Folder"_s);
    set(folder, u"JobState"_s, u"a/[Job.Name]"_s, u"sltextwithvar"_s);
    // "a/../.." would lead out if JobState were a path, but for other fields the answer is false.
    EXPECT_FALSE(leadsOutOfFolder(folder.getField(u"JobState"_s), u"a/../.."_s)) << "it is no path";
}

/*
 * Checks which jobs a connection or a submit hierarchy lets through. The fixture keeps one flow
 * with one hierarchy and ties connections from that hierarchy back to itself, so a mask can be
 * judged without a second element. Masks go into the fields of a connection, either as plain
 * keywords or as XML values, and passes() then asks the connection about a job. Rules for
 * subfolders are put to a hierarchy directly, with relative paths. The evaluator of script
 * expressions is shared by the whole process, so the fixture clears it before and after each test.
 */
#include "corekit/files/job_name.h"
#include "corekit/flow/file_filter.h"
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/tickets/ijt.h"
#include "corekit/variables/evaluators.h"
#include "platform/helper_process.h"
#include "support/files.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <thread>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// A mask that is more than a keyword is stored as XML: a kind such as patterns, types, regexp or
// scriptexp, and its values.
QString document(const QString &type, const QStringList &values)
{
    return XMLValueProcessor::generateXMLValue(type, values);
}

// A submit hierarchy with its connections.
class Masks : public testing::Test
{
protected:
    // Tests of other things may have left one.
    Masks() { IScriptExpressionEvaluator::setInstance(nullptr); }
    // A test may have set an evaluator that lives on its own stack, and the shared pointer would
    // outlive it.
    ~Masks() override { IScriptExpressionEvaluator::setInstance(nullptr); }

    FlowObject add(const QString &type)
    {
        return flow->createFlowObject(FlowStaticInfoManager::instance().getStaticObject(type));
    }

    // The new connection stays in the flow until it is removed, and passes() hands over all
    // connections that leave the hierarchy. An earlier one can therefore take part in a later
    // question.
    FlowObject connect(const QMap<QString, QString> &masks)
    {
        FlowObject connection =
            flow->createFlowObject(FlowStaticInfoManager::instance().getStaticConnection(u"SubmitHierarchy"_s, u"Filter"_s));
        connection.getField(u"Sourceobject"_s).setValue(hierarchy.getId());
        connection.getField(u"Destobject"_s).setValue(hierarchy.getId());
        for (auto mask = masks.cbegin(); mask != masks.cend(); ++mask)
            connection.getField(mask.key()).setValue(mask.value(), true);
        return connection;
    }

    // Without an original path the job counts as lying at the top: "a.pdf" gets "/a.pdf", which
    // has no folder that a folder mask could judge.
    bool passes(const FlowObject &connection, const QString &job, const QString &originalPath = {})
    {
        IJT ijt = IJT::createEmptyIJT();
        ijt.setOriginalPath(originalPath.isEmpty() ? u'/' + job : originalPath);
        return connection.canTransmitFile(QFileInfo(job), ijt, flow->getOutgoingConnections(hierarchy.getId()), nullptr);
    }

    // Has to be declared before the hierarchy, because members are initialized in this order and
    // add() already uses the flow.
    const std::shared_ptr<Flow> flow = Flow::createEmptyFlow(u"Jobs"_s);
    FlowObject hierarchy = add(u"SubmitHierarchy"_s);
};

} // namespace

TEST_F(Masks, JudgeTheNameWithoutItsPrefix)
{
    // Patterns ignore case and have to fit the whole name: a*.pdf takes A1.PDF but not ba.pdf, and
    // ? stands for one character, so xy.ps stays. Brackets are ordinary characters, so [1]* keeps
    // out "[1] b" and not "1". *.* also takes a name without a dot. A regular expression must fit
    // the whole name too, which is why "ax" stays under x.*, and a broken one lets nothing
    // through, whichever mask holds it. An u with a combining diaeresis equals the single letter
    // ü.
    const struct
    {
        QString include;
        QString exclude;
        QStringList pass;
        QStringList stay;
    } cases[] = {
        {u"All Files"_s, u"No Files"_s, {u"a"_s, u"_1234"_s}, {}},
        {document(u"patterns"_s, {u"a*.pdf"_s, u"?.ps"_s}),
         u"No Files"_s,
         {u"A1.PDF"_s, u"x.ps"_s, u"a\n.pdf"_s},
         {u"ba.pdf"_s, u"xy.ps"_s}},
        {document(u"patterns"_s, {u"*.*"_s}), document(u"patterns"_s, {u"[1]*"_s}), {u"a"_s, u"1"_s}, {u"[1] b"_s}},
        {u"*.pdf; *.*"_s, u""_s, {u"a"_s}, {}},
        {document(u"types"_s, {u"TIFF (*.tif;*.tiff)"_s, u"*.abc"_s}), u""_s, {u"a.TIFF"_s, u"b.abc"_s}, {u"a.pdf"_s}},
        {document(u"regexp"_s, {u"\\d+\\.pdf|x.*"_s}),
         document(u"regexp"_s, {u".*7.*"_s}),
         {u"12.pdf"_s, u"x\n.ps"_s},
         {u"a12.pdf"_s, u"12.pdf.tmp"_s, u"17.pdf"_s, u"ax"_s}},
        {document(u"regexp"_s, {u"("_s}), u""_s, {}, {u"a"_s}},
        {u"All Files"_s, document(u"regexp"_s, {u"("_s}), {}, {u"a"_s}},
        {document(u"patterns"_s, {u"u\u0308*"_s}), u""_s, {u"\u00fcber.pdf"_s}, {}},
        {document(u"regexp"_s, {u"u\u0308.*"_s}), u""_s, {u"\u00fcber.pdf"_s}, {}},
    };
    for (const auto &[include, exclude, pass, stay] : cases) {
        const FlowObject connection = connect({{u"IncludeMask"_s, include}, {u"ExcludeMask"_s, exclude}});
        for (const QString &job : pass)
            EXPECT_TRUE(passes(connection, job)) << include << ' ' << job;
        for (const QString &job : stay)
            EXPECT_FALSE(passes(connection, job)) << include << ' ' << job;
        // Leaves the next row's connection as the only one that goes out of the hierarchy.
        flow->removeFlowObject(connection.getId());
    }
}

TEST_F(Masks, AFailedExpressionLetsNothingThrough)
{
    // Gives each expression back as its own result, so that a test chooses the result by the text
    // of the mask. An invalid QVariant stands for an expression that could not be worked out.
    struct Scripts : IScriptExpressionEvaluator
    {
        QVariant evaluate(const QString &expression, const Flow *, const QString &, const IJT *, const QString &,
                          ILogInterface *) override
        {
            return expression == "fails"_L1 ? QVariant() : QVariant(expression);
        }
    } scripts;
    IScriptExpressionEvaluator::setInstance(&scripts);
    for (const QString &mask : {u"IncludeMask"_s, u"ExcludeMask"_s}) {
        // For the exclude mask this is the case that matters: a failure read as "excludes nothing"
        // would let the job pass.
        EXPECT_FALSE(passes(connect({{mask, document(u"scriptexp"_s, {u"fails"_s})}}), u"a"_s)) << mask;
        const bool includes = mask == "IncludeMask"_L1;
        // The same result has opposite effects in the two fields. What fits the include mask
        // passes, what fits the exclude mask stays, so the expected answer equals includes.
        EXPECT_EQ(passes(connect({{mask, document(u"scriptexp"_s, {u"true"_s})}}), u"a"_s), includes);
        // A result may also be a list of patterns, separated by semicolons.
        EXPECT_EQ(passes(connect({{mask, document(u"scriptexp"_s, {u"*.ps;*.pdf"_s})}}), u"a.pdf"_s), includes);
    }
}

TEST_F(Masks, JobFoldersHaveTheTypeOfTheirFiles)
{
    const QTemporaryDir folder;
    ASSERT_TRUE(QDir(folder.path()).mkpath(u"job/sub"_s));
    // The files stay empty, so nothing but their names can tell their type.
    for (const QString &name : {u"job/a.pdf"_s, u"job/sub/b.tif"_s}) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    }
    const QString job = folder.filePath(u"job"_s);
    EXPECT_TRUE(passes(connect({{u"IncludeMask"_s, document(u"types"_s, {u"PDF document (*.pdf)"_s})}}), job));
    // The TIFF file lies one level further down, in job/sub, and does not make the job a TIFF job.
    EXPECT_FALSE(passes(connect({{u"IncludeMask"_s, document(u"types"_s, {u"TIFF (*.tif)"_s})}}), job));
    const FlowObject folders = connect({{u"IncludeMask"_s, document(u"types"_s, {u"folder"_s})}});
    EXPECT_TRUE(passes(folders, job));
    EXPECT_FALSE(passes(folders, job + u"/a.pdf"_s));
    EXPECT_EQ(folders.getFieldAsValues(u"IncludeMask"_s).values, QStringList(u"*/"_s));
}

// The job would go the way of all other files.
TEST_F(Masks, CountTheAnswersThatAShareOwesThem)
{
    const QTemporaryDir folder;
    writeFile(folder.filePath(u"a.pdf"_s));
    const FlowObject pdf = connect({{u"IncludeMask"_s, document(u"types"_s, {u"PDF document (*.pdf)"_s})}});
    // One call asks for the status of a file, the other reads the entries of a folder. The folder
    // holds a PDF file and would pass if both were answered.
    for (const int call : {SYS_newfstatat, SYS_getdents64}) {
        std::thread([&] {
            refuseCalls({{call, EIO}});
            // The counter is compared with its value just before the question, so answers lost in
            // an earlier round do not count.
            const int lost = platform::lostAnswers();
            EXPECT_FALSE(passes(pdf, folder.path()));
            EXPECT_GT(platform::lostAnswers(), lost) << call;
        }).join();
    }
}

TEST_F(Masks, FolderMasksJudgeTheInnermostFolder)
{
    const FlowObject ads = connect({{u"IncludeFolderMask"_s, document(u"folderpatterns"_s, {u"ad*"_s})}});
    // This mask takes what the other connections refuse, so both connections must exist before the
    // first question is asked.
    const FlowObject rest = connect({{u"IncludeFolderMask"_s, u"All Other Folders"_s}});
    const struct
    {
        // Only the last folder of the path counts, in any case of letters: /x/Ads/a.pdf fits ad*,
        // but /ads/x/a.pdf lies in x and goes to the rest.
        QString path;
        bool toAds;
    } cases[] = {{u"/ads/a.pdf"_s, true}, {u"/x/Ads/a.pdf"_s, true}, {u"/ads/x/a.pdf"_s, false}, {u"/a.pdf"_s, false}};
    for (const auto &[path, toAds] : cases) {
        EXPECT_EQ(passes(ads, u"a.pdf"_s, path), toAds) << path;
        EXPECT_EQ(passes(rest, u"a.pdf"_s, path), !toAds) << path;
    }
}

TEST_F(Masks, RulesChooseTheSubfoldersInWhichJobsAreFound)
{
    using Rule = QMap<QString, QString>;
    const QString ads = document(u"folderpatterns"_s, {u"ads"_s});
    const QString old = document(u"folderpatterns"_s, {u"old"_s});
    // No evaluator is set here, so this expression can never be worked out.
    const QString failing = document(u"scriptexp"_s, {u"There is nobody here to work it out"_s});
    // A file at the top is found even with "No Folders". An included folder brings its subfolders
    // along unless the nesting rule forbids it. An excluded folder takes everything below it away:
    // with the rule on level 2, x/y/ads/a is out because y already is. If a name cannot be worked
    // out, the folder in question stays out, whether the rule includes or excludes. In the last
    // row ads/a is still in, because ads has no ancestor to ask about.
    const struct
    {
        QString first;
        Rule rule;
        QStringList in;
        QStringList out;
    } cases[] = {
        {u"All Folders"_s, {}, {u"a.pdf"_s, u"x/a.pdf"_s}, {}},
        {u"No Folders"_s, {}, {u"a.pdf"_s}, {u"x/a.pdf"_s}},
        {u"No Folders"_s,
         {{u"AdjustedByRule"_s, u"Including folders named"_s}, {u"FolderNameRule"_s, ads}},
         {u"ads/a"_s, u"x/ads/y/a"_s},
         {u"x/a"_s}},
        {u"No Folders"_s,
         {{u"AdjustedByRule"_s, u"Including folders named"_s},
          {u"FolderNameRule"_s, ads},
          {u"NestingIncludeRule"_s, u"Don't include nested subfolders"_s}},
         {u"ads/a"_s},
         {u"ads/y/a"_s}},
        {u"All Folders"_s,
         {{u"AdjustedByRule"_s, u"Excluding folders not named"_s}, {u"FolderNameRule"_s, ads}, {u"OnLevelsRule"_s, u"2"_s}},
         {u"x/a"_s, u"x/ads/a"_s},
         {u"x/y/a"_s, u"x/y/ads/a"_s}},
        {u"All Folders"_s,
         {{u"AdjustedByRule"_s, u"Excluding folders named"_s},
          {u"FolderNameRule"_s, ads},
          {u"RestrictionRule"_s, u"With immediate parent named"_s},
          {u"ParentNameRule"_s, old}},
         {u"ads/a"_s, u"old/x/ads/a"_s},
         {u"old/ads/a"_s}},
        {u"All Folders"_s,
         {{u"AdjustedByRule"_s, u"Excluding folders named"_s},
          {u"FolderNameRule"_s, ads},
          {u"RestrictionRule"_s, u"With no ancestor named"_s},
          {u"AncestorNameRule"_s, old}},
         {u"old/x/ads/a"_s},
         {u"ads/a"_s, u"x/ads/a"_s}},
        {u"All Folders"_s,
         {{u"AdjustedByRule"_s, u"Excluding folders named"_s}, {u"FolderNameRule"_s, failing}},
         {u"a"_s},
         {u"x/a"_s}},
        {u"No Folders"_s,
         {{u"AdjustedByRule"_s, u"Including folders not named"_s}, {u"FolderNameRule"_s, failing}},
         {u"a"_s},
         {u"x/a"_s}},
        {u"All Folders"_s,
         {{u"AdjustedByRule"_s, u"Excluding folders named"_s},
          {u"FolderNameRule"_s, ads},
          {u"RestrictionRule"_s, u"With any ancestor named"_s},
          {u"AncestorNameRule"_s, failing}},
         {u"ads/a"_s, u"x/a"_s},
         {u"x/ads/a"_s}},
    };
    for (const auto &[first, rule, in, out] : cases) {
        // A new element for each row, so that no rule of an earlier row is left in its fields.
        FlowObject element = add(u"SubmitHierarchy"_s);
        element.getField(u"ProcessTheseFolders"_s).setValue(first);
        // The names of these fields end in 2, which the table leaves out: FolderNameRule becomes
        // FolderNameRule2.
        for (auto field = rule.cbegin(); field != rule.cend(); ++field)
            element.getField(field.key() + u'2').setValue(field.value());
        for (const QString &path : in)
            EXPECT_TRUE(element.canTransmitFile(path, false)) << rule.value(u"AdjustedByRule"_s) << ' ' << path;
        for (const QString &path : out)
            EXPECT_FALSE(element.canTransmitFile(path, false)) << rule.value(u"AdjustedByRule"_s) << ' ' << path;
    }
}

TEST_F(Masks, AHierarchyCountsWhatTheServerTakesForJobs)
{
    const QTemporaryDir folder;
    hierarchy.getField(u"Path"_s).setValue(folder.path());
    hierarchy.getField(u"SubfolderLevels"_s).setValue(u"2"_s);
    // A folder with a job prefix in its name is a job itself, and its files are not counted one by
    // one.
    const QString set = u"Meier/_"_s + JobName::prefixFor(5) + u"_Set"_s;
    for (const QString &name : {u"Meier/a.pdf"_s, u"Meier/Thumbs.db"_s, set + u"/1.tif"_s, set + u"/2.tif"_s})
        writeFile(folder.filePath(name));
    // The two are Meier/a.pdf and the set. Thumbs.db is no job.
    EXPECT_EQ(countJobsOptimized(hierarchy, 100), 2);
}

#include "server/remote_service/job_info_manager.h"

#include "corekit/jobs/job_step.h"
#include "server/support/idle_server.h"
#include "support/files.h"
#include "support/sample_pdf.h"
#include "support/wait.h"

#include <gtest/gtest.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

TEST(JobInfoManager, AnswersAtOnceAndWorksInTheBackground)
{
    IdleServer server;
    const QString folder = server.settings.values()->root;
    writeFile(folder + u"/a.pdf"_s, twoPagePdf);
    JobStep step(u"1"_s, u"Jobs"_s);
    step.putNewJob(folder + u"/a.pdf"_s, folder, {});
    ASSERT_TRUE(step.commit(Logging::instance()));
    const QString jobId = step.tickets().first().getJobId();

    JobInfoManager &manager = server.jobInfo;
    const QList<HeavyInfoConfig> question = {{.jobId = jobId, .pages = true}, {.jobId = u"0000000"_s}};
    EXPECT_EQ(manager.getJobsHeavyInfo(question)[0].status, InfoStatus::Pending);
    EXPECT_TRUE(
        waitFor([&] { return manager.getJobsHeavyInfo(question)[0].status == InfoStatus::Ready; }, std::chrono::minutes(1)));
    EXPECT_EQ(manager.getJobsHeavyInfo(question)[0].pages, 2);
    EXPECT_EQ(manager.getJobsHeavyInfo(question)[1].status, InfoStatus::UnknownJob);

    const AdditionalInfoData file = manager.getJobsAdditionalInfo({jobId}).at(0);
    EXPECT_EQ(file.fileType, u"PDF document"_s);
    EXPECT_EQ(file.size, twoPagePdf.size());
}

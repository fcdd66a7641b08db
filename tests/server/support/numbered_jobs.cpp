/*
 * Makes jobs whose content follows from their number, and later compares a folder with the numbers
 * that it should hold. Names don't matter in that comparison, so a job may be renamed on its way.
 */
#include "server/support/numbered_jobs.h"

#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>

using namespace Qt::StringLiterals;

QByteArray contentOfJob(int number)
{
    // Job 3 is "3" and 111 times "x". The digits end where the "x" begin, so no two numbers give
    // the same content, even where the lengths repeat after 5000 jobs.
    return QByteArray::number(number) + QByteArray(number * 37 % 5000, 'x');
}

void dropJobs(const QString &folder, int first, int last)
{
    for (int number = first; number < last; ++number)
        writeFile(folder + u"/job %1.txt"_s.arg(number), contentOfJob(number));
}

QStringList filesIn(const QString &folder)
{
    return QDir(folder).entryList(QDir::Files | QDir::Hidden);
}

void expectEachJobOnce(const QString &folder, int count)
{
    QMap<QByteArray, QStringList> namesByContent;
    for (const QString &name : filesIn(folder))
        namesByContent[contentOf(folder + '/' + name)] << name;
    for (int number = 0; number < count; ++number) {
        // take() removes what was expected, so whatever is left after the loop is damaged or
        // foreign.
        const QStringList names = namesByContent.take(contentOfJob(number));
        EXPECT_EQ(names.size(), 1) << "job " << number << " in " << folder << ": " << names.join(", ");
    }
    for (const QStringList &names : namesByContent)
        ADD_FAILURE() << "damaged or foreign in " << folder << ": " << names.join(", ");
}

int numberFromEnvironment(const char *variable, int usual)
{
    // A variable that is unset or no number gives 0 here, and so the usual number.
    const int value = qEnvironmentVariableIntValue(variable);
    return value > 0 ? value : usual;
}

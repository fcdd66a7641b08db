#pragma once

#include <QString>
#include <QStringList>

#include <functional>
#include <vector>

// Something that a job goes through, and that may be cut short at any call.
struct Scenario
{
    QString name;

    // Makes the job in empty folders, in the process that is going to be killed, and does with it what the scenario is about.
    std::function<void()> prepare;
    std::function<void()> act;

    // Does what the next start of a server does, in another process.
    std::function<void()> restart;

    // The contents of all files that lie in the folders afterwards, sorted: one of these lists must fit.
    std::vector<QStringList> outcomes;
};

// The folders in which the scenarios work. They may lie on two disks. What lies in "settings" and "new" doesn't count.
struct Places
{
    QString root;
    QString elsewhere;
};

std::vector<Scenario> stepScenarios(const Places &);
std::vector<Scenario> scriptScenarios(const Places &);

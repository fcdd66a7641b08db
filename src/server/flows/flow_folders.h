#pragma once

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow.h"
#include "server/flows/finding.h"

#include <QHash>
#include <QSet>

#include <functional>

struct SettingsValues;

// What one flow needs on disk: computed, checked, carried out, or taken back.
//
//   backing/<flow>/automanaged/<element>    in which an element keeps its jobs, when the server chooses the place
//   backing/<flow>/internal/<element>       in which jobs arrive from outside
//   ProblemFiles/<flow>
//   PropertySets/<n>/leaveOriginalsList.xml
class FlowFolders
{
public:
    // `stored` is the server's present definition of the flow, or null for a new flow. A folder that other flows use, too, is
    // shared: it keeps its name and stays, since they would not follow. Later it is renamed only together with its owner.
    FlowFolders(
        ZECore::Flow &, const ZECore::Flow *stored, const SettingsValues &,
        std::function<bool(const QString &folder)> isShared = [](const QString &) { return false; });

    // Writes the paths into the flow and touches nothing on disk. "Abort" findings concern the whole flow.
    QList<Finding> plan();

    // Renames and creates the folders; tickets follow their folders. After a failure everything is as before.
    [[nodiscard]] bool carryOut();

    // Why carryOut failed.
    Finding failure() const;

    // Rolls carryOut back when the definition cannot be stored.
    void takeBack();

    // Removes the folders that no element uses any more, unless they hold files. Call it after the definition is stored.
    void removeUnused();

    // Names in the log the hot folders that users have chosen, that no element watches any more, and that still hold files.
    void reportAbandonedFiles() const;

private:
    // Renames a folder, or creates one when `from` is empty.
    struct Step
    {
        QString from;
        QString to;
        Finding failure;
    };
    struct Kind;
    static const Kind kinds[2];

    std::optional<Finding> faultOfBase(const QString &name) const;
    bool planBase();
    void planElement(const Kind &, const ZECore::FlowObject &);
    void planHierarchy(const ZECore::FlowObject &, const QString &folder);
    void planList(const ZECore::FlowObject &);
    void resetUnplannedPaths(const ZECore::FlowObject &);
    QString recordedFolder(const Kind &, const ZECore::FlowObject &) const;
    QString freeFolder(const QString &root, const QString &name);
    void create(const QString &folder, const Finding &failure);
    void rename(const QString &from, const QString &to, const Finding &failure);
    bool noteRenames(const QList<Step> &) const;
    QString base() const;
    void reportFilesLeftBy(const ZECore::FlowObject &before) const;
    void reportJobsIn(const QString &folder, const ZECore::FlowObject &owner) const;

    ZECore::Flow &m_flow;
    const ZECore::Flow *const m_stored;
    const SettingsValues &m_settings;
    const std::function<bool(const QString &)> m_isShared;
    QString m_oldBase;

    // The folders that elements have or will have.
    QSet<QString> m_used;

    QHash<QString, int> m_namesakes;
    QList<Step> m_steps;
    QList<Step> m_done;

    // True when the flow's stored file lists the renames, so that they can be undone after a kill.
    bool m_isNoted = false;

    QList<Finding> m_found;
    Finding m_failed;
};

// Puts back folders whose renaming a kill cut short, and removes the note of it. False when nothing was noted, and when a folder
// can't be put back yet; then the note stays.
bool undoRenames(ZECore::Flow &);

// Takes the folders of a flow that is gone out of their place; their files go with the cleaner. What can't be removed now is
// marked: it counts as absent, and goes when it can.
void removeFoldersOfFlow(const QStringList &folders, ZECore::FileAutoCleaner &);

// Removes the folder with its subfolders, unless there is a job or another file in them. It deletes no file, not even one that
// comes meanwhile or that can't be seen, and follows no link.
void removeEmptyTree(const QString &folder);

bool isMarkedForDeletion(const QString &folder);

// What cannot be removed of it stays marked.
void removeMarkedFolder(const QString &folder);

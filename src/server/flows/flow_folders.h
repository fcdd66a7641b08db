#pragma once

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow.h"
#include "server/flows/finding.h"

#include <QHash>
#include <QSet>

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
    FlowFolders(ZECore::Flow &, const ZECore::Flow *stored,
                const SettingsValues &); // stored: the server's own definition of that flow

    QList<Finding> plan(); // writes the paths into the flow; touches nothing on disk. "Abort" findings concern the whole flow
    [[nodiscard]] bool carryOut(); // renames (tickets follow) and creates; false: everything is as before
    Finding failure() const;       // why not
    void takeBack();               // after carryOut, when the definition can't be stored
    void removeUnused();           // after the definition is stored; what holds files stays

private:
    struct Step // renames, or creates when `from` is empty
    {
        QString from, to;
        Finding failure;
    };
    struct Kind;
    static const Kind kinds[2];

    bool planBase();
    void planElement(const Kind &, const ZECore::FlowObject &);
    void planHierarchy(const ZECore::FlowObject &, const QString &folder);
    void planList(const ZECore::FlowObject &);
    QString recordedFolder(const Kind &, const ZECore::FlowObject &) const;
    QString freeFolder(const QString &root, const QString &name);
    void create(const QString &folder, const Finding &failure);
    void rename(const QString &from, const QString &to, const Finding &failure);
    bool noteRenames(const QList<Step> &) const;
    QString base() const;

    ZECore::Flow &flow_;
    const ZECore::Flow *const stored_;
    const SettingsValues &settings_;
    QString oldBase_;
    QSet<QString> used_; // folders that elements have, or will have
    QHash<QString, int> namesakes_;
    QList<Step> steps_, done_;
    bool isNoted_ = false; // the flow's present file names the renames
    QList<Finding> found_;
    Finding failed_;
};

// Folders that the user has chosen for elements and that don't exist, or don't answer.
QList<Finding> findUnreachableFolders(const ZECore::Flow &);

// Puts back folders whose renaming a kill cut short, and removes the note of it. False: nothing was noted.
bool undoRenames(ZECore::Flow &);

// Takes the folders of a flow that is gone out of their place; their files go with the cleaner. What can't be removed now is
// marked: it counts as absent, and goes when it can.
void removeFoldersOfFlow(const QStringList &folders, ZECore::FileAutoCleaner &);
bool isMarkedForDeletion(const QString &folder);

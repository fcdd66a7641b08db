#pragma once

#include "corekit/base/lease.h"
#include "designer/canvas/flow_checks.h"
#include "designer/connection/ostrel_connection.h"
#include "designer/properties/property.h"

#include <QObject>
#include <QUndoStack>

#include <functional>

namespace Pictora {

// The flow without connections that have lost an end; null when there are none. Whoever opens a flow file sets the file aside
// and says so ("Corrupt flow definition").
ZECore::FlowPtr repaired(const ZECore::FlowPtr &flow);

struct BackingFolderInfo
{
    QString folderPath, flowId, elementId, elementName; // no path: the folder doesn't exist

    bool operator==(const BackingFolderInfo &) const = default;
};

class FlowEdit;
class FlowScene;

// One flow as the designer holds it: a frozen snapshot, its state on the server, what is selected, and the undo stack. Every
// edit is a FlowEdit, which puts a new snapshot in the place of the old one. GUI thread.
class FlowView : public QObject
{
    Q_OBJECT

public:
    FlowView(ZECore::FlowPtr flow, const QString &path, OstrelConnection &connection);
    ~FlowView() override;

    ZECore::FlowPtr flow() const { return m_flow; } // as shown now
    QString flowId() const;
    QString flowName() const;
    QString flowPath() const { return m_path; }

    // CheckedOut, Ready, Starting, Running, Stopping, Undefined: as the server says it.
    QString state() const { return m_state; }
    QString stateText() const; // as shown: "Invalid" and "Locked" besides
    void setState(const QString &state);
    bool isEditable() const;
    bool isActive() const;        // Starting, Running, Stopping
    bool hasSubmitPoints() const; // checkpoints count

    bool isLocked() const;
    bool isLockedWithPassword() const;
    void lock(const QString &password);
    bool unlock(const QString &password); // false: the wrong one

    // The server works on the flow: not editable until its answer is in.
    [[nodiscard]] ZECore::Lease handOver();
    void replaceFlow(ZECore::FlowPtr flow, bool isNews = false); // no undo step; news: the server does not have it
    const FlowValidator &applySubmissionResult(const SubmitAnswer &answer);
    const FlowValidator &validator() const { return m_validator; }

    QStringList selectedIds() const { return m_selected; } // in the order of selecting
    void select(const QStringList &ids);                   // elements, or connections, never both
    void reveal();                                         // what is selected, after undo, redo and paste
    QStringList searchHits() const { return m_searchHits; }
    void setSearchHits(const QStringList &ids);
    QList<BackingFolderInfo> backingFolders(bool forSamples = false) const;
    QList<BackingFolderInfo> selectedBackingFolders() const;
    void folderAppeared(const QString &element);

    std::unique_ptr<GuiLib::PropertyCollection> properties(); // of the selection, else of the flow; edits come back here
    bool canHold(const QString &connectionId) const;
    QFuture<void> holdRelease(QString connectionId); // with those that can only be held together

    QUndoStack &undoStack() { return m_undoStack; }
    FlowScene &scene(); // made at the first call

signals:
    void edited(ZECore::FlowPtr flow, bool renewTimeStamp); // to be saved
    void nameEntered(const QString &name);                  // in the properties; the flow manager renames
    void renamed(const QString &before);                    // by an edit, undo or redo: the server has to agree
    void externalEditorUsed();                              // the server may have changed what belongs to the flow
    void flowChanged();
    void stateChanged();
    void selectionChanged();
    void selectedBackingFoldersChanged(const QString &flowId, const QList<BackingFolderInfo> &folders);

private:
    friend class FlowEdit;
    friend class FlowStep;
    void show(ZECore::FlowPtr flow, const QStringList &selection);
    void announceFolders();
    void changeWithoutStep(const std::function<void(ZECore::Flow &)> &change);
    void applyProperty(const QStringList &ids, const GuiLib::IProperty &property); // none: of the flow

    ZECore::FlowPtr m_flow;
    const QString m_path;
    OstrelConnection &m_connection;
    QString m_state = QStringLiteral("CheckedOut");
    int m_handedOver = 0;
    FlowValidator m_validator;
    QList<BackingFolderInfo> m_shownFolders; // as last announced
    QStringList m_selected, m_searchHits;
    QUndoStack m_undoStack;
    std::unique_ptr<FlowScene> m_scene;
};

} // namespace Pictora

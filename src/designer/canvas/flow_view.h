#pragma once

#include "corekit/base/lease.h"
#include "corekit/flow/flow_state.h"
#include "designer/canvas/flow_checks.h"
#include "designer/canvas/shown_state.h"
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
    // The path is empty when the folder does not exist.
    QString folderPath;
    QString flowId;
    QString elementId;
    QString elementName;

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

    // The snapshot that is shown now.
    ZECore::FlowPtr flow() const { return m_flow; }

    QString flowId() const;
    QString flowName() const;
    QString flowPath() const { return m_path; }

    // As the server last reported it.
    ZECore::FlowState state() const { return m_state; }

    ShownState shownState() const;

    // Why the flow cannot be changed, and what to do about it. Empty when it can.
    QString whyNotEditable() const;

    void setState(ZECore::FlowState state);

    // Tells that the server has other elements or connections than are shown here, which matters while the flow runs.
    void setServerHasAnother(bool hasAnother);
    bool serverHasAnother() const { return m_serverHasAnother; }

    // While the server does not answer, the state is shown as undefined.
    void setInDoubt(bool isInDoubt);

    bool isEditable() const;

    // True while the flow is waiting to start, starting, running or stopping.
    bool isActive() const;

    // Checkpoints count as submit points.
    bool hasSubmitPoints() const;

    bool isLocked() const;
    bool isLockedWithPassword() const;
    void lock(const QString &password);

    // False when the password is wrong.
    bool unlock(const QString &password);

    // The server works on the flow: not editable until its answer is in.
    [[nodiscard]] ZECore::Lease handOver();
    bool isHandedOver() const { return m_handedOver > 0; }

    // Replaces the snapshot without an undo step. `isNews` says that the server does not have this version.
    void replaceFlow(ZECore::FlowPtr flow, bool isNews = false);

    const FlowValidator &applySubmissionResult(const SubmitAnswer &answer);
    const FlowValidator &validator() const { return m_validator; }

    // Notes which values of an object its script or plug-in refuses, in place of those that it refused before.
    void setRefusedFields(const QString &objectId, const QStringList &fields);

    // In the order in which they were selected.
    QStringList selectedIds() const { return m_selected; }

    // A selection holds either elements or connections.
    void select(const QStringList &ids);

    // Scrolls to the selection, or to the flow when nothing is selected, as after undo, redo and paste.
    void reveal();

    // True while a name is typed on the canvas, or something there follows the pointer. Another version would end that.
    bool isInHand() const;

    QStringList searchHits() const { return m_searchHits; }
    void setSearchHits(const QStringList &ids);
    QList<BackingFolderInfo> backingFolders(bool forSamples = false) const;
    QList<BackingFolderInfo> selectedBackingFolders() const;
    void folderAppeared(const QString &element);

    // The properties of the selection, or of the flow when nothing is selected. Editing them edits this flow.
    std::unique_ptr<GuiLib::PropertyCollection> properties();

    bool canHold(const QString &connectionId) const;

    // Holds or releases the connection and those that can only be held together with it.
    QFuture<void> holdRelease(QString connectionId);

    QUndoStack &undoStack() { return m_undoStack; }

    // The scene is made at the first call.
    FlowScene &scene();

signals:
    // The flow has changed and has to be saved.
    void edited(ZECore::FlowPtr flow, bool renewTimeStamp);

    // The user has typed a name in the properties. The flow manager does the renaming.
    void nameEntered(const QString &name);

    // An edit, undo or redo has changed the name, and the server has to agree.
    void renamed(const QString &before);

    // The server may have changed data that belongs to the flow.
    void externalEditorUsed();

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

    // Without ids the property belongs to the flow itself.
    void applyProperty(const QStringList &ids, const GuiLib::IProperty &property);

    ZECore::FlowPtr m_flow;
    const QString m_path;
    OstrelConnection &m_connection;
    ZECore::FlowState m_state = ZECore::FlowState::CheckedOut;
    bool m_isInDoubt = false;
    bool m_serverHasAnother = false;
    int m_handedOver = 0;
    FlowValidator m_validator;

    // The folders that were last announced.
    QList<BackingFolderInfo> m_shownFolders;

    QStringList m_selected;
    QStringList m_searchHits;
    QUndoStack m_undoStack;
    std::unique_ptr<FlowScene> m_scene;
};

} // namespace Pictora

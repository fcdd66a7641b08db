#pragma once

#include "designer/canvas/flow_view.h"
#include "designer/canvas/shown_flows.h"
#include "designer/flows/flow_store.h"

#include <map>

#include <QSet>

class OstrelConnection;
class QTimer;
class ServerOperationDialog;

namespace Pictora {

// A submit point or checkpoint, which remote users can be given access to.
struct QuillonPoint
{
    QString flowId;
    QString elementId;
    QString flowName;
    QString elementName;
    bool isCheckpoint = false;
};

// The setting with the ids of the flows that run again when processing starts.
inline const QString lastActiveFlowsKey = QStringLiteral("General/LastActiveFlows");

// The setting with the path at which the dialog for an import opens.
inline const QString lastImportKey = QStringLiteral("General/LastImportPath");

enum class FlowMaker { ThisDesigner, AnotherDesigner };

// All flows: what is stored of them, their names, and how they come and go.
class FlowManager : public QObject
{
    Q_OBJECT

public:
    FlowManager(FlowStore &store, OstrelConnection &connection, ServerOperationDialog &dialog, ShownFlows &shown);
    ~FlowManager() override;

    QFuture<bool> loadFlows(QStringList fromServer);

    // Sorted by id.
    QList<FlowView *> flows() const;

    QStringList flowIds() const;
    FlowView *flow(const QString &id) const;
    QString flowNameById(const QString &id) const;
    QString elementName(const QString &flowId, const QString &elementId) const;

    // The name itself when it is free, else with a number added.
    QString uniqueFlowName(const QString &name, const QString &exceptId = {}) const;

    QList<QuillonPoint> collectSubmitPoints() const;

    // Gets an id from the server, then submits, saves and shows the flow. Null on failure.
    QFuture<FlowView *> addFlow(std::shared_ptr<ZECore::Flow> flow);

    // Adds a flow that the server has already.
    FlowView *takeOver(std::shared_ptr<ZECore::Flow> flow);

    // The names of the flows whose changes could not be written to disk.
    QStringList unsavedFlows() const;

    QFuture<bool> synchronizeFlow(QString id);
    QFuture<bool> renameFlow(QString id, QString name);

    // After a reconnect the server may have other flows and states than we show.
    QFuture<void> resynchronize();

    // Shows the flows that other designers have made on the server, and drops those that they have deleted there, which are kept
    // as packages. Those that they have changed are shown as they are there, unless they were changed here, too.
    QFuture<void> followOthers();

    enum class Comparison {
        NoAnswer,
        // The server has nothing that is not in ours.
        Agreed,
        // Both have changed since they were the same.
        Disputed,
    };
    // Shows the version that the server has, unless ours has changes that the server does not know. The flow then tells its users
    // that another version may run.
    QFuture<Comparison> showServerVersion(QString id);

    // True when ours has changes that the server does not know.
    bool isEdited(const QString &id) const { return m_edited.contains(id); }

    // To be called before flows are submitted. Where another designer has changed a flow that was changed here too, the user
    // decides which version is kept. Gives the flows that may be submitted: none after Cancel.
    QFuture<QStringList> settleVersions(QStringList ids);

    // Ours, for a submission after that. It names the server's version with which it was compared, and the server refuses it when
    // another designer has been quicker. Null when the flow is gone.
    QFuture<ZECore::FlowPtr> forSubmission(QString id);

    // The next flow that is added replaces or copies this one, and takes its place in the list. An empty id withdraws that.
    void awaitSuccessor(const QString &id) { emit successorComes(id); }

    // To be called when the rights of remote users on submit points have moved to another flow.
    void announcePoints() { emit pointsChanged(); }

    // Drops flows that the server has removed.
    void forget(const QStringList &ids);

    void showFlows(const QStringList &ids);

    // True for the flow that the user works on: the one on the canvas, or the selected tile.
    bool isShown(const QString &id) const;

public slots:
    void showFlowElement(const QString &flowId, const QString &elementId);

    // Shows where a failed job waits: at the flow's problem jobs element where there is one, else at the given element.
    void showProblemJob(const QString &flowId, const QString &elementId);

signals:
    // Anything about the flows has changed. The states and contents of many flows are announced in batches.
    void flowsChanged();

    void flowAdded(Pictora::FlowView *flow, Pictora::FlowMaker maker);

    // At once and for each flow, before the flowsChanged() that may stand for many changes.
    void flowTouched(const QString &id);

    void flowRemoved(const QString &id);
    void successorComes(const QString &id);

    // The server may have other states for these flows than we show.
    void statesInDoubt(const QStringList &ids);

    // Submit points or checkpoints have changed, so the users pane has to reload.
    void pointsChanged();

private:
    // `edited` is what rememberedEdits() has answered before the flows were read.
    void replaceFlows(const QList<StoredFlow> &flows, const QVariantMap &edited);
    void reportMerge(const MergeResult &merged);
    FlowView &add(const StoredFlow &stored);
    FlowView &take(const std::shared_ptr<ZECore::Flow> &flow, FlowMaker maker);

    // The server and we have the same now.
    void agreeOn(const QString &id, const ZECore::FlowPtr &flow);
    void noteEdit(const QString &id);

    // The flows with changes that the server does not know, and the versions from which they come, outlast the session.
    static QVariantMap rememberedEdits();
    QFuture<void> rememberEdits();

    QFuture<void> followRegularly();
    QFuture<void> compareOpened();
    QFuture<void> dropDeleted(QStringList ids);
    void replaceVersion(FlowView &view, const std::shared_ptr<ZECore::Flow> &theirs);
    QFuture<void> save(QPointer<FlowView> view, ZECore::FlowPtr flow, bool renewTimeStamp);
    void saveAgain();
    QFuture<void> giveUp(ZECore::FlowPtr flow, QString title, QString why);
    void announceChange();

    // For whoever reads next that a flow is kept as a package: that folder is hard to find by hand.
    void beginImportAtKeptFlows() const;

    QFuture<void> followDataRoot();
    QFuture<void> agreeOnName(QString id, QString before, QFuture<void> earlier);
    QFuture<QStringList> settle(QStringList ids);

    // Stores the other version for an import. False when both stay.
    QFuture<bool> keepVersion(QString id, bool isOurs);
    QFuture<void> restoreName(QString id, QString name);

    FlowStore &m_store;
    OstrelConnection &m_connection;
    ServerOperationDialog &m_dialog;
    ShownFlows &m_shown;
    std::map<QString, std::unique_ptr<FlowView>> m_flows;
    QStringList m_unsaved;

    // The ids of flows with changes that the server does not know.
    QSet<QString> m_edited;

    // By flow id, the last version that the server and we had in common. For a large flow it takes a moment to be worked out.
    QHash<QString, QFuture<QByteArray>> m_agreed;

    // By flow id, the last change of its name. It ends when the server has answered.
    QHash<QString, QFuture<void>> m_renames;

    QTimer *m_follow;

    // Runs after an announcement. Changes that come meanwhile are announced together when it ends.
    QTimer *m_batch;
    bool m_hasBatchedChange = false;
};

} // namespace Pictora

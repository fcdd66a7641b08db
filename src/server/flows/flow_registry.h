#pragma once

#include "corekit/base/lease.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/flow/flow_state.h"

#include <QHash>
#include <QStringList>

#include <condition_variable>
#include <map>
#include <optional>
#include <shared_mutex>

using ZECore::FlowState;

// The flows that the server knows, and their states. One short shared lock guards the map; definitions are snapshots that stay
// readable when a flow is replaced or removed. Any thread.
class FlowRegistry : public ZECore::IFlowManager
{
public:
    struct Loaded
    {
        QStringList names;
        QStringList duplicates;
        QStringList unreadable;
    };

    // Parses the files in parallel. Nothing is returned when the folder is missing.
    [[nodiscard]] std::optional<Loaded> loadFlows(const QString &folder);

    // The flows that loadFlows() could not read. The reason may pass: the system has no file handle to spare, or the disk fails.
    QStringList unreadFiles() const;

    // Tries again to read them, and returns whether a flow has been added. Damaged files are not tried once more.
    bool readAgain();

    ZECore::FlowPtr getFlow(const QString &id) const override;
    bool isFlowRunning(const QString &id) const override;
    bool isFolderOfElement(const QString &folder) const override;
    bool takesJobsFrom(const QString &folder) const override;

    // True when an element of another flow has its jobs in the folder or below it.
    bool isFolderOfOtherFlow(const QString &folder, const QString &flowId) const;

    ZECore::FlowPtr findFlowByName(const QString &name) const;

    // The ids are sorted as texts: "10" comes before "2".
    QStringList getFlowIdList() const;

    QString getFlowXml(const QString &id) const;
    QString getFlowName(const QString &id) const;

    // An unknown id gives Ready and a log_assert.
    FlowState getFlowState(const QString &id) const;

    // The only way a state changes; false when the flow is in another state than `from`.
    [[nodiscard]] bool changeState(const QString &id, FlowState from, FlowState to);

    // Keeps others from changing the flow's definition or folders, and waits for whoever does so now. False unless the flow is
    // Ready then. It may be started meanwhile: the schedule leaves it in Starting until it is no longer reserved.
    [[nodiscard]] ZECore::Lease reserve(const QString &id);

    bool isReserved(const QString &id) const;

    // Adds the flow, or replaces the definition that has its id. Only FlowSubmission calls this and forget.
    void put(ZECore::FlowPtr flow);

    void forget(const QString &id);

private:
    // The folders out of which elements take their jobs, with the number of levels below that are searched, too.
    using Sources = QHash<QString, int>;

    static Sources sourcesOf(const ZECore::Flow &);

    struct Record
    {
        Record() = default;
        explicit Record(ZECore::FlowPtr definition);

        ZECore::FlowPtr flow;

        // Where its elements keep their jobs, sorted.
        QStringList folders;

        Sources sources;
        FlowState state = FlowState::Ready;
        bool reserved = false;
    };

    // To be called after each change of the flows, under the same lock.
    void collectSources();

    // The folder from which the flows were loaded.
    QString m_folder;

    mutable std::shared_mutex m_mutex;
    std::condition_variable_any m_reservationEnded;
    std::map<QString, Record> m_flows;

    // Those of all flows: each finished job asks for its folder.
    Sources m_sources;
    QStringList m_unreadFiles;
};

#pragma once

#include "corekit/flow/flow.h"
#include "server/flows/finding.h"
#include "server/flows/flow_validator.h"

#include <QSet>

#include <mutex>

class ElementQuestions;
class FlowFolders;
class FlowRegistry;
class OstrelSettings;
class ToolRegistry;

namespace ZECore {
class IJTQueue;
}

struct SubmitAnswer
{
    bool done = false;

    // The flow as the server keeps it.
    QString outputFlowXml;

    // The findings. There are none after a successful submission.
    QString resultXml;
};

// The only way in which the server's flows change. One lock for changes: submit, rename, remove, hold and import never overlap;
// none waits for the checks of another. A refusal changes nothing, on disk neither.
class FlowSubmission
{
public:
    FlowSubmission(FlowRegistry &, const ToolRegistry &, const ElementQuestions &, const OstrelSettings &, ZECore::IJTQueue &);

    SubmitAnswer submitFlow(const QString &flowXml, bool validate, const Progress & = {});
    SubmitAnswer renameFlow(const QString &flowXml);

    // Chooses a free id and name for the flow, and stores it.
    SubmitAnswer addImported(std::shared_ptr<ZECore::Flow>, QList<Finding> &);

    // All files in its folders go with it.
    [[nodiscard]] bool removeFlow(const QString &id);

    // A file in one of its folders keeps it, also one that comes at this moment. False then.
    [[nodiscard]] bool removeFlowWithoutFiles(const QString &id);

    [[nodiscard]] bool setHoldProperty(const QString &holdXml);

    // Checks the folders of a stored flow before it is reactivated, and creates those of the server's own that are missing. The
    // fields are not validated again. After a failure the log says why.
    [[nodiscard]] bool restoreFolders(const QString &id);

    // Waits while a flow is being stored. Its folders may be getting other names then, and the jobs in them with it.
    void waitForChange() const;

    // An id for a new flow. Until that flow is submitted, no imported one gets it.
    quint64 getUniqueId();

    // At start-up, after the flows have been loaded: their paths after a move of the data, and renames that a kill cut short.
    // False when a flow could not be saved, now or earlier; then the next start has to repair it again.
    bool repairPaths(const QString &oldRoot = {}, const QString &newRoot = {});

    // At start-up, too: an updated script package may declare further properties. The elements that flows have of it get them,
    // with their first values.
    void addDeclaredProperties();

    // When the server ends. It waits for a change that is being made, since that may still rename folders with jobs in them. Any
    // later one is refused.
    void closeTickets();

private:
    struct Call;

    QList<Finding> check(const ZECore::Flow &, const Progress &) const;
    std::optional<Finding> findObstacle(const Call &) const;
    bool store(Call &);
    static SubmitAnswer answer(const Call &, bool isDone);
    bool save(const ZECore::Flow &, const ZECore::Flow *stored);
    void separateLists(ZECore::Flow &) const;

    // What their script packages declare and the elements lack. True when there was anything.
    bool addMissingProperties(ZECore::Flow &) const;

    ZECore::FlowPtr findNamesake(const QString &id, const QString &name) const;
    bool makeRoomFor(const QString &flowName) const;
    void chooseIdAndName(ZECore::Flow &, QList<Finding> &) const;

    FlowRegistry &m_flows;
    const ToolRegistry &m_tools;
    const ElementQuestions &m_questions;
    const OstrelSettings &m_settings;
    ZECore::IJTQueue &m_queue;
    mutable std::mutex m_changes;

    // False when a flow has its repaired paths only in memory.
    bool m_areRepairsSaved = true;

    // Those of new flows that have not been submitted yet.
    QSet<QString> m_promisedIds;
};

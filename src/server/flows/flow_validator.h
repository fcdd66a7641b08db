#pragma once

#include "corekit/flow/flow.h"
#include "corekit/problems/alert_manager.h"
#include "server/flows/finding.h"

#include <functional>

class ElementQuestions;
class ToolRegistry;

namespace ZECore {
class IDawnlitPlugin;
}

using Progress = std::function<void(const QString &)>;

// Checks one flow before it is stored or started. One object per check: findings belong to the caller.
class FlowValidator
{
public:
    FlowValidator(const ZECore::Flow &, const ToolRegistry &, const ElementQuestions &, const ZECore::AlertSettings &mail,
                  Progress = {});

    bool hasDuplicateIds() const;

    // Checks fields, connections, tools and applications. It visits every object, also after a finding.
    [[nodiscard]] bool validate();

    QList<Finding> findings() const;

private:
    void checkElement(const ZECore::FlowObject &);
    void checkConnections(const ZECore::FlowObject &);
    void checkMailSettings(const ZECore::FlowObject &);
    void checkTool(const ZECore::FlowObject &);
    void checkPlugin(const ZECore::FlowObject &, const ZECore::IDawnlitPlugin &);
    void checkPluginConnections(const ZECore::FlowObject &, const ZECore::IDawnlitPlugin &);
    void checkApplicationFields(const ZECore::FlowObject &);
    void add(const ZECore::FlowObject &, const QString &text, const QString &fieldName = "Type");

    const ZECore::Flow &m_flow;
    const ToolRegistry &m_tools;
    const ElementQuestions &m_questions;
    const ZECore::AlertSettings &m_mail;
    const Progress m_progress;
    QList<Finding> m_found;
    int m_problemFolders = 0;
};

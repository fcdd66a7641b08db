#pragma once

#include "server/flows/flow_submission.h"

// Turns a flow package into a flow of this server. Only an "Abort" among its findings stores nothing.
class FlowImport
{
public:
    FlowImport(FlowSubmission &, const ToolRegistry &, const OstrelSettings &);
    SubmitAnswer importFlow(const QString &package);

private:
    FlowSubmission &m_submission;
    const ToolRegistry &m_tools;
    const OstrelSettings &m_settings;
};

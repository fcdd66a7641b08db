/*
 * Sets up what is needed to store flows, without a server process. The constructor empties the
 * installation named by NEVARO_ROOT, loads the settings and opens the stores for counters and
 * tickets in the folders that these name. Counters, tickets and the temporary folder belong to the
 * whole process, so objects of this type can't be used side by side.
 */
#pragma once

#include "corekit/files/file_handler.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/tickets/count_manager.h"
#include "server/elements/element_questions.h"
#include "server/flows/flow_folders.h"
#include "server/flows/flow_registry.h"
#include "server/flows/flow_submission.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/move.h"
#include "server/tools/tool_registry.h"

#include <QDir>

#include <stdexcept>

// What stores flows, in an installation that was never started.
struct SubmissionParts
{
    OstrelSettings settings;
    FlowRegistry flows;
    ToolRegistry tools;
    // It is given the tools and therefore follows them, as the submission follows all that it is
    // given.
    ElementQuestions questions{tools};
    ZECore::IJTQueue queue;
    FlowSubmission submission{flows, tools, questions, settings, queue};

    SubmissionParts()
    {
        QDir(qEnvironmentVariable("NEVARO_ROOT")).removeRecursively();
        // The settings come first, because the other two need their folders; the || stops at the
        // first failure.
        if (settings.load() == OstrelSettings::Loaded::Failed ||
            !ZECore::CountManager::instance().setFileName(settings.values()->settings + "/CountSettings.xml") ||
            !ZECore::FileManager::instance().open(settings.values()->tickets))
            throw std::runtime_error("no installation");
        ZECore::FileHandler::setTempFolder(settings.values()->temp);
        tools.addBuiltIn("Folder", std::make_shared<ActionMove>());
    }
};

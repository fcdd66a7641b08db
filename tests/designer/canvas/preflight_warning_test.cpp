/*
 * Checks the warning shown for an element whose profile and action list are refused by the
 * validator. A definition made up here supplies the two fields, and the messages are put into the
 * validator by hand, so no real validation runs.
 */
#include "corekit/flow/flow_static_info_manager.h"
#include "designer/canvas/flow_checks.h"

#include <gtest/gtest.h>

using namespace Pictora;

TEST(PreflightWarning, AsksForOneOfProfileAndActionListsWhenBothAreRefused)
{
    auto &definitions = ZECore::FlowStaticInfoManager::instance();
    ASSERT_TRUE(
        definitions.setStaticPlugin("<Object Class='object'><Fields><Type Editor='hide'>Corvane~Velmora Server</Type>"
                                    "<PDFprofile LocalizedTagName='Preflight Profile' Validation='Custom'/>"
                                    "<ActionList LocalizedTagName='Action List(s)' Validation='Custom'/></Fields></Object>",
                                    {}));
    const auto flow = ZECore::Flow::createEmptyFlow("Preflight");
    const ZECore::FlowObject element = flow->createFlowObject(definitions.getStaticObject("Corvane~Velmora Server"));
    FlowValidator validator;
    // Messages are found by the element's id, an underscore and the tag of the field; the warning
    // shows its LocalizedTagName instead.
    validator.fieldMessages.insert(element.getId() + "_PDFprofile", "Required field is not valid");
    EXPECT_EQ(warningText(element, validator), "WARNING: \n - required fields are not valid:\n     Preflight Profile");

    // With both refused, one sentence replaces the list of fields.
    validator.fieldMessages.insert(element.getId() + "_ActionList", "Required field is not valid");
    EXPECT_EQ(warningText(element, validator),
              "WARNING: \n - At least one of the following fields shouldn't be empty: PDF Profile, Action List(s)");
}

// Each test begins with an empty installation. The designer's settings must not go on from the test before, neither in memory nor
// on the thread that stores them.
#include "designer/widgets/designer_settings.h"

#include <gtest/gtest.h>

namespace {

class StoredSettings : public testing::EmptyTestEventListener
{
    void OnTestEnd(const testing::TestInfo &) override { GuiLib::closeDesignerSettings(); }
};

const bool isListening = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new StoredSettings);
    return true;
}();

} // namespace

// Each test begins with an empty installation. The thread that stores the designer's settings must not write there any more.
#include "designer/widgets/designer_settings.h"

#include <gtest/gtest.h>

namespace {

class StoredSettings : public testing::EmptyTestEventListener
{
    void OnTestEnd(const testing::TestInfo &) override { GuiLib::storeDesignerSettings(); }
};

const bool isListening = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new StoredSettings);
    return true;
}();

} // namespace

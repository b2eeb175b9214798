#include <gtest/gtest.h>

#include "testing/family_fixture.h"

namespace {

TEST(BrenqRegistration, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("brenq device=0x1581", 5, 0x50001, "Tavro(R) Ethernet Adapter R862-Q2",
                     VEK_SUCCESS);
    ExpectRecognised("brenq device=0x37D2", 5, 0x50003, "Tavro(R) Ethernet Connection R863-T2",
                     VEK_SUCCESS);
    EXPECT_EQ(CountAcceptedIds(5, 0x5456), 26u);
    EXPECT_EQ(CountAcceptedIds(5, 0x5457), 0u);
}

}  // namespace

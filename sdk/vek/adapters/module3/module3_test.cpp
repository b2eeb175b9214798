#include <gtest/gtest.h>

#include "testing/family_fixture.h"

namespace {

TEST(LorvexRecognition, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("lorvex device=0x155D", 3, 0x30003, "Tavro(R) Ethernet Adapter V344-T4",
                     VEK_SUCCESS);
    ExpectRecognised("lorvex device=0x15C8", 3, 0x30006, "Tavro(R) Ethernet Connection V345A-T1",
                     VEK_SUCCESS);
    ExpectRecognised("lorvex device=0x7240", 3, 0x30064,
                     "Tavro(R) Ethernet Virtual Function V345-V1", VEK_SUCCESS);
    EXPECT_EQ(CountAcceptedIds(3, 0x5456), 72u);
    EXPECT_EQ(CountAcceptedIds(3, 0x5457), 0u);
}

}  // namespace

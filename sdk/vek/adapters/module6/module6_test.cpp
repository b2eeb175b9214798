#include "module6/module6.h"

#include <gtest/gtest.h>

#include "testing/family_fixture.h"

namespace {

TEST(JorskRecognition, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("jorsk device=0xA002", 6, 0x60001,
                     "Tavro(R) Ethernet Switch Interface JOR64-H3", VEK_SUCCESS);
    ExpectRecognised("jorsk device=0xA003", 6, 0x60002,
                     "Tavro(R) Ethernet Virtual Function JOR64-V1", VEK_SUCCESS);
    EXPECT_EQ(CountAcceptedIds(6, 0x5456), 4u);
    EXPECT_EQ(CountAcceptedIds(6, 0x5457), 0u);
}

TEST(JorskRecognition, AnAdapterKeepsItsType) {
    EXPECT_EQ(StoredMacType(_VekJorskSetMacTypeFromDeviceIds, 0x5456, 0xA003), 0x60002u);
    EXPECT_EQ(StoredMacType(_VekJorskSetMacTypeFromDeviceIds, 0x5457, 0xA003), 0u);
}

}  // namespace

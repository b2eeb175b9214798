/*
 * Checks the name and MAC type of a recognised device, and that IDs are accepted under 0x5457 but
 * not under 0x5456.
 */
#include <gtest/gtest.h>

#include "testing/family_fixture.h"

namespace {

TEST(MoxelRecognition, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("moxel device=0x8001", 4, 0x40001,
                     "Tavro(R) Ethernet Cluster Adapter MOX10-P1", VEK_SUCCESS);
    EXPECT_EQ(CountAcceptedIds(4, 0x5456), 0u);
    EXPECT_EQ(CountAcceptedIds(4, 0x5457), 2u);
}

}  // namespace

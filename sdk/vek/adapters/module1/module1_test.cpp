/*
 * Checks what two K20x devices are recognised as, and that 0x5456 gets 41 ids accepted while its
 * neighbour 0x5457 gets none.
 */
#include <gtest/gtest.h>

#include "testing/family_fixture.h"

namespace {

TEST(K20xRecognition, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("k20x device=0x1209 revision=5", 1, 0x10005,
                     "Tavro(R) Fast Ethernet Adapter K200-T1", VEK_SUCCESS);
    ExpectRecognised("k20x device=0x2459 revision=5", 1, 0x10011,
                     "Tavro(R) Fast Ethernet Connection K202-T1", VEK_SUCCESS);
    EXPECT_EQ(CountAcceptedIds(1, 0x5456), 41u);
    EXPECT_EQ(CountAcceptedIds(1, 0x5457), 0u);
}

}  // namespace

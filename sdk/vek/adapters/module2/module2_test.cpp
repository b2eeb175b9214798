/*
 * Checks that the module recognises and names device 0x6003, and accepts exactly four IDs under
 * 0x5456 and none under 0x5457.
 */
#include <gtest/gtest.h>

#include "testing/family_fixture.h"

namespace {

TEST(V12xRecognition, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("v12x device=0x6003", 2, 0x20001, "Tavro(R) Ethernet Adapter V120-F4",
                     VEK_SUCCESS);
    EXPECT_EQ(CountAcceptedIds(2, 0x5456), 4u);
    EXPECT_EQ(CountAcceptedIds(2, 0x5457), 0u);
}

}  // namespace

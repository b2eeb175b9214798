#include "module0/module0.h"

#include <gtest/gtest.h>

#include "module0/hardware/dovra_hw.h"
#include "testing/family_fixture.h"

namespace {

TEST(K30xRecognition, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("dovra device=0x4040", 0, 1, "Tavro(R) Ethernet Adapter K302-F1", VEK_SUCCESS);
    ExpectRecognised("dovra device=0x4840", 0, 63, "Tavro(R) Ethernet Virtual Function K366-V1",
                     VEK_SUCCESS);
    EXPECT_EQ(CountAcceptedIds(0, 0x5456), 173u);
    EXPECT_EQ(CountAcceptedIds(0, 0x5457), 0u);
}

TEST(K30xRecognition, AnAdapterKeepsIndexAndType) {
    dovra_hw hw = {};
    EXPECT_EQ(StoredMacType(_VekK30xFillMacIndex, 0x5456, 0x4881, &hw), 66u);
    EXPECT_EQ(hw.mac.type, 34u);
    EXPECT_EQ(StoredMacType(_VekK30xFillMacIndex, 0x5456, 0x1580, &hw), 0u);
    EXPECT_TRUE(_VekK30xIsVirtualFunctionDeviceId(0x4881));
    EXPECT_FALSE(_VekK30xIsVirtualFunctionDeviceId(0x4740));
}

}  // namespace

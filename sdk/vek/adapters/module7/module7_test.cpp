#include "module7/module7.h"

#include <gtest/gtest.h>

#include "testing/family_fixture.h"

namespace {

TEST(QeltRecognition, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("qelt device=0xB000", 7, 0x70001, "Tavro(R) Ethernet Adapter QLT100-P1",
                     VEK_SUCCESS);
    EXPECT_EQ(CountAcceptedIds(7, 0x5456), 1u);
    EXPECT_EQ(CountAcceptedIds(7, 0x5457), 1u);
}

TEST(QeltRecognition, AnAdapterKeepsItsType) {
    EXPECT_EQ(StoredMacType(_VekQeltSetMacTypeFromDeviceIds, 0x1234, 0xB000), 0x70001u);
    EXPECT_EQ(StoredMacType(_VekQeltSetMacTypeFromDeviceIds, 0x5456, 0xB001), 0u);
}

}  // namespace

#include <gtest/gtest.h>

#include "family_fixture.h"

namespace {

TEST(K30xRecognition, TakesItsOwnDevicesAndNoOthers) {
    ExpectRecognised("dovra device=0x4040", 0, 1, "Tavro(R) Ethernet Adapter K302-F1");
    ExpectRecognised("dovra device=0x4840", 0, 63, "Tavro(R) Ethernet Virtual Function K366-V1");
    EXPECT_EQ(CountAcceptedIds(0, 0x5456), 173u);
    EXPECT_EQ(CountAcceptedIds(0, 0x5457), 0u);
}

}  // namespace

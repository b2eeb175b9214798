#include "identity.h"

#include <gtest/gtest.h>

#include <array>
#include <tuple>

#include "device_names.h"
#include "vek/device.h"
#include "vek/pci.h"

namespace {

TEST(DerivedMacAddress, CountsInTheThirdByteWithoutCarry) {
    using ADDRESS = std::array<uint8_t, 6>;
    const ADDRESS address = {1, 2, 0xFF, 4, 5, 6};
    ADDRESS derived = {};
    EXPECT_EQ(_VekDeriveMacAddress(address.data(), 255, derived.data()), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekDeriveMacAddress(address.data(), 1, derived.data()), VEK_SUCCESS);
    EXPECT_EQ(derived, ADDRESS({1, 2, 0, 4, 5, 6}));
}

TEST(QuirkDevice, IsKnownByItsDeviceIdAlone) {
    for (const uint16_t device : {0x1014, 0x1078, 0x1209, 0x2459, 0x245D, 0x1580}) {
        const PCI_DEVICE header = _VekHeaderFromIds({0x1014, device, 0, 0, 0});
        EXPECT_EQ(VekIsQuirkDeviceId(&header), device != 0x1580) << device;
    }
    EXPECT_FALSE(VekIsQuirkDeviceId(nullptr));
}

TEST(DeviceIdOverride, LeavesOutWhatIsAllOnes) {
    PCI_DEVICE header = _VekHeaderFromIds({1, 2, 3, 4, 5});
    const VEK_DEVICE_IDS ids = {0xFFFF, 20, 30, 0xFFFF, 0xFF};
    EXPECT_EQ(VekApplyDeviceIdOverride(&header, &ids), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(header.VendorId, header.DeviceId, header.SubsystemVendorId,
                         header.SubsystemId, header.RevisionId),
              std::tuple(1, 20, 30, 4, 5));
}

}  // namespace

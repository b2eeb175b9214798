#include <gtest/gtest.h>

#include <cstring>

#include "machine/system/plug_and_play.h"
#include "machine/system/registry.h"
#include "platform/handles.h"
#include "testing/computer_fixture.h"
#include "vek/pci.h"
#include "vek/pci_express.h"
#include "vek/pci_ids.h"

namespace {

constexpr char kFunctions[] =
    "adapter 2:7:1.0 plain device=1\n"
    "adapter 0:7:1.0 plain device=2\n"
    "adapter 0:7:1.5 plain device=3 revision=9\n"
    "adapter 0:255:31.0 plain device=3 revision=4\n";

VEK_DEVICE_LOCATION Listed(const VEK_DEVICE_LOCATION& bare) {
    VEK_DEVICE_LOCATION full = {};
    EXPECT_EQ(VekFindFullDeviceLocation(&bare, &full), VEK_SUCCESS);
    return full;
}

TEST(DeviceList, FillsWhatFitsAndLeavesOutWhatHasNoLocation) {
    COMPUTER computer(kFunctions);
    const size_t handles = PlatformHandleCount();
    VEK_DEVICE_LOCATION list[4] = {};
    uint32_t count = 2;
    EXPECT_EQ(_VekScanForDevices(list, &count), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(VekGetDeviceLocationList(list, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(+list[0].Slot, 0x0200'0107u);
    EXPECT_EQ(+list[0].Marker, 0xA55A'5AA5);
    EXPECT_EQ(std::string("PCI\\") + list[0].InstanceId,
              MachineInstanceId(MachineDevice("2:7:1.0")));
    EXPECT_EQ(+list[2].Marker, 0u);

    MachineDeleteRegistryValue(MachineDeviceKey(MachineDevice("0:7:1.0")), "LocationInformation");
    count = VekGetDeviceCount();
    ASSERT_EQ(count, 4u);
    EXPECT_EQ(_VekScanForDevices(list, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 3u);
    EXPECT_EQ(+list[1].Slot, 0xA107u);
    EXPECT_EQ(PlatformHandleCount(), handles);
}

TEST(DeviceList, TellsAnEmptyComputerFromAnUnreadableList) {
    COMPUTER computer;
    VEK_DEVICE_LOCATION location;
    for (const VEK_STATUS expected : {VEK_INVALID_PARAMETER, VEK_DEVICE_LIST_UNREADABLE}) {
        uint32_t count = 1;
        EXPECT_EQ(VekGetDeviceLocationList(&location, &count), expected);
        EXPECT_EQ(count, 0u);
        EXPECT_EQ(VekGetDeviceCount(), 0u);
        MachineFailService("SetupDiGetClassDevsA");
    }
}

TEST(DeviceList, ReadsTheNumbersOfAnyLocationText) {
    struct {
        const char* text;
        uint32_t count, slot;
    } const cases[] = {
        {"PCI-Bus 5, Gerät 0, Funktion 1", 1, 0x0000'2005},
        {"3:200:31.7 and 99999", 1, 0x0300'FFC8},
        {"bus 258, device 33, function 9", 1, 0x0000'2102},
        {"bus 4", 1, 4},
        {"bus 1005, device 0, function 0", 0, 0},
    };
    COMPUTER computer("adapter 0:1:0.0 plain");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        MachineSetRegistryText(MachineDeviceKey(MachineDevices()[0]), "LocationInformation",
                               c.text);
        VEK_DEVICE_LOCATION location = {};
        uint32_t count = 1;
        (void)VekGetDeviceLocationList(&location, &count);
        EXPECT_EQ(count, c.count);
        EXPECT_EQ(+location.Slot, c.slot);
    }
}

TEST(DeviceSearch, ComparesWhatEachSearchPromises) {
    COMPUTER computer(kFunctions);
    EXPECT_EQ(Listed(BareLocation(7, 1)).InstanceId[16], '2');
    VEK_DEVICE_LOCATION found = {};
    EXPECT_EQ(VekGetDeviceLocationFromPciExpressSlot(0x0107, &found), VEK_SUCCESS);
    EXPECT_EQ(PciSegment(found.Slot), 2u);

    PCI_DEVICE ids = {};
    ASSERT_EQ(VekReadPciConfigSpace(BareLocation(255, 31), &ids, 16), VEK_SUCCESS);
    EXPECT_EQ(VekFindDeviceLocationByIds(&ids, &found), VEK_SUCCESS);
    EXPECT_EQ(PciBus(found.Slot), 255u);

    const VEK_DEVICE_LOCATION absent = BareLocation(7, 1, 0, 1);
    EXPECT_EQ(VekFindFullDeviceLocation(&absent, &found), VEK_NOT_A_PCI_SLOT);
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(VekGetDeviceLocationFromPciExpressSlot(0x0107, &found), VEK_ALLOCATION_FAILED);
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(VekFindDeviceLocationByIds(&ids, &found), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(PciBus(found.Slot), 255u);
    EXPECT_EQ(MachineAllocations(), 0u);

    MachineFailService("RegOpenKeyExA");
    EXPECT_EQ(VekFindDeviceLocationByIds(&ids, &found), VEK_NOT_A_PCI_SLOT) << "unreadable devices";
    MachineFailService("RegOpenKeyExA", 0);
}

TEST(BusScan, FindsSegmentZeroInOrder) {
    COMPUTER computer(std::string(kFunctions) +
                      "adapter 0:9:0.0 plain vendor=0 device=0\n"  // absent to the second scan
                      "adapter 0:8:0.1 plain\n");                  // hidden without a function 0
    uint32_t count = 0;
    EXPECT_EQ(VekScanPciBus(nullptr, &count), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(count, 4u);
    VEK_DEVICE_LOCATION list[4] = {};
    EXPECT_EQ(VekScanPciExpressBus(list, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 4u);
    const uint32_t expected[] = {0x0107, 0xA107, 0x1FFF, 0};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(+list[i].Slot, expected[i]);

    VEK_DEVICE_LOCATION only = {};
    count = 1;
    EXPECT_EQ(VekScanPciBus(&only, &count), VEK_SUCCESS);
    uint32_t last = 0;
    EXPECT_EQ(VekGetLastFunctionNumber(&only, &last), VEK_SUCCESS);
    EXPECT_EQ(last, 5u);
}

TEST(SubstituteId, ShowsInRecordsAndCopiesOfThatVeryLocation) {
    COMPUTER computer("adapter 0:1:0.0 plain device=1\nadapter 0:2:0.0 plain vendor=0x5457");
    const VEK_DEVICE_LOCATION location = Listed(BareLocation(1));
    PCI_DEVICE header = {};
    ASSERT_EQ(VekSetSubstituteDeviceId(&location, 0x1111, &header), VEK_SUCCESS);
    EXPECT_EQ(header.DeviceId, 0x1111);
    ASSERT_EQ(VekSetSubstituteDeviceId(&location, 0x2222, nullptr), VEK_SUCCESS);

    uint32_t ids[4] = {};
    EXPECT_EQ(VekReadPciConfigSpace(location, &ids[0], 1), VEK_SUCCESS);
    EXPECT_EQ(VekReadPciExpressConfigSpace(location, &ids[1], 1), VEK_SUCCESS);
    EXPECT_EQ(VekReadPciConfig32(location, 0, &ids[2]), VEK_SUCCESS);
    EXPECT_EQ(VekReadPciConfigSpace(BareLocation(1), &ids[3], 1), VEK_SUCCESS);
    const uint32_t expected[] = {0x2222'5456, 0x2222'5456, 0x0001'7A7A, 0x0001'7A7A};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(ids[i], expected[i]);

    const VEK_DEVICE_LOCATION second = Listed(BareLocation(2));
    ASSERT_EQ(VekSetSubstituteDeviceId(&second, 0x3333, nullptr), VEK_SUCCESS);
    VEK_DEVICE device = {};
    EXPECT_EQ(VekGetDeviceInformation(&second, &device), VEK_SUCCESS);
    EXPECT_EQ(+device.VendorId, VEK_SECOND_VENDOR_ID);
    MachineDeleteRegistryKey(MachineDeviceKey(MachineDevices()[0]));
    EXPECT_EQ(VekGetDeviceInformation(&location, &device), VEK_IO_FAILURE);
    EXPECT_EQ(+device.VendorId, VEK_VENDOR_ID);
    EXPECT_EQ(+device.DeviceId, 0x2222);
    header = {};
    header.VendorId = 0x5457;
    header.DeviceId = 0x3333;
    header.SubsystemVendorId = 0x7A7A;
    VEK_DEVICE_LOCATION found;
    EXPECT_EQ(VekFindDeviceLocationByIds(&header, &found), VEK_SUCCESS);

    for (uint32_t bus = 3; bus <= 129; ++bus) {
        const VEK_DEVICE_LOCATION other = BareLocation(bus);
        EXPECT_EQ(VekSetSubstituteDeviceId(&other, 1, nullptr),
                  bus == 129 ? VEK_NOT_ENOUGH_SPACE : VEK_SUCCESS);
    }
}

}  // namespace

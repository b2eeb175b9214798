#include "vek/pci_slots.h"

#include <gtest/gtest.h>

#include <vector>

#include "machine/model.h"
#include "testing/computer_fixture.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kDeviceControl = 0xA8;
constexpr uint32_t kSlotControl = 0xB8;
constexpr VEK_DEVICE_LOCATION kAdapter = BareLocation(1);

std::string InSlot(const std::string& settings) {
    return "adapter 0:0:2.3 bridge " + settings + "\nadapter 0:1:0.0 plain\n";
}

uint32_t Peek16(const char* place, uint32_t offset) {
    return MachinePeekConfig(MachineDevice(place), offset, 2);
}

std::vector<uint32_t> AllHeaders() {
    std::vector<uint32_t> dwords;
    for (MACHINE_DEVICE* device : MachineDevices()) {
        for (uint32_t i = 0; i < 256; i += 4) dwords.push_back(MachineReadConfig(device, i, 4));
    }
    return dwords;
}

// A card with a bridge of its own and two functions behind that.
constexpr char kCardWithBridge[] =
    "adapter 0:0:1.0 bridge subordinate=2 hotplug=1 power=1\n"
    "adapter 0:1:0.0 bridge\n"
    "adapter 0:2:0.0 plain\n"
    "adapter 0:2:0.2 plain\n";

TEST(PciSlot, TellsWhatItsBridgeSays) {
    COMPUTER computer(InSlot("slot=25 hotplug=1") + "adapter 0:0:3.0 bridge secondary=2 card=0\n" +
                      "adapter 0:0:4.0 bridge secondary=3\n");
    uint32_t slot = 0xFFFF'FFFF;
    EXPECT_EQ(VekFindVirtualBridgeAssociatedWithTheSlot(kAdapter, &slot), VEK_SUCCESS);
    EXPECT_EQ(slot, 0xFFFF'6200);
    EXPECT_EQ(VekGetPhysicalSlotNumber(kAdapter), 25u);
    VEK_DEVICE_LOCATION bridge = {};
    EXPECT_TRUE(VekIsHotplugCapable(kAdapter, &bridge));
    EXPECT_EQ(+bridge.Slot, 0x6200u);
    for (const uint32_t bus : {1, 2, 3, 4}) {
        const VEK_DEVICE_LOCATION location = BareLocation(bus);
        EXPECT_EQ(VekIsCardPresent(&location), bus == 1 || bus == 3) << bus;
    }
    EXPECT_FALSE(VekIsHotplugCapable(BareLocation(2), nullptr));
    EXPECT_EQ(VekGetPhysicalSlotNumber(BareLocation(4)), UINT32_MAX);
}

TEST(PciSlot, BlinksForTenSeconds) {
    COMPUTER computer(InSlot("indicator=1"));
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekFlashSlotLeds(kAdapter), VEK_SUCCESS);
    EXPECT_EQ((MachineTime() - start) / 1'000'000, 10u);
    EXPECT_EQ(Peek16("0:0:2.3", kSlotControl), 0x0300u);
}

TEST(PciSlot, ASlotThatCannotDoItIsLeftAsItWas) {
    struct {
        const char* settings;
        VEK_STATUS blink, power_off;
    } const cases[] = {
        {"hotplug=1", VEK_NOT_IMPLEMENTED, VEK_NOT_IMPLEMENTED},
        {"hotplug=1 power=1 stuck=1", VEK_NOT_IMPLEMENTED, VEK_NOT_IMPLEMENTED},
        {"power=1", VEK_NOT_IMPLEMENTED, VEK_INVALID_PCI_SLOT},
        {"express=0", VEK_PCI_CAPABILITY_NOT_FOUND, VEK_INVALID_PCI_SLOT},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        COMPUTER computer(InSlot(c.settings));
        const auto before = AllHeaders();
        EXPECT_EQ(VekFlashSlotLeds(kAdapter), c.blink);
        EXPECT_EQ(VekPowerOffSlot(kAdapter, true), c.power_off);
        EXPECT_EQ(AllHeaders(), before);
    }
}

TEST(PciSlot, APowerCycleBringsEveryConfigurationBack) {
    COMPUTER computer(kCardWithBridge);
    const VEK_DEVICE_LOCATION adapter = BareLocation(2);
    MachineWriteConfig(MachineDevice("0:2:0.2"), kDeviceControl, 2, 0x0040);
    const auto before = AllHeaders();
    EXPECT_TRUE(VekIsHotplugCapable(adapter, nullptr));

    ASSERT_EQ(VekPowerOffSlot(adapter, true), VEK_SUCCESS);
    EXPECT_FALSE(MachineHasPower(MachineDevice("0:2:0.2")));
    EXPECT_EQ(Peek16("0:0:1.0", kSlotControl), 0x0420u);

    ASSERT_EQ(VekPowerOnSlot(adapter, true), VEK_SUCCESS);
    EXPECT_EQ(AllHeaders(), before);

    MachinePlug({0, 2, 0, 1}, &kPlainModel, "");
    EXPECT_EQ(_VekRestoreConfigSpace(&adapter), VEK_SUCCESS);
    EXPECT_NE(Peek16("0:2:0.1", 0x04), 0u) << "never saved, so never written";

    ASSERT_EQ(VekPowerOffSlot(BareLocation(1), false), VEK_SUCCESS);
    ASSERT_EQ(VekPowerOnSlot(BareLocation(1), true), VEK_SUCCESS);
    EXPECT_EQ(Peek16("0:1:0.0", 0x04), 0u) << "the list was used up";
    EXPECT_EQ(MachineAllocations(), 0u);
    EXPECT_EQ(MachineMappings(), 0u);
}

TEST(PciSlot, AnAdapterWhoseBridgeIsGoneDoesNotPowerAnotherSlot) {
    COMPUTER computer(InSlot("hotplug=1 power=1") +
                      "adapter 0:0:3.0 bridge secondary=2 hotplug=1 power=1\n"
                      "adapter 0:2:0.0 plain\n");
    ASSERT_EQ(VekPowerOffSlot(kAdapter, true), VEK_SUCCESS);
    ASSERT_EQ(VekPowerOffSlot(BareLocation(2), true), VEK_SUCCESS);
    MachineSetPower(MachineDevice("0:0:2.3"), false);
    EXPECT_EQ(VekPowerOnSlot(kAdapter, true), VEK_INVALID_PCI_SLOT);
    EXPECT_FALSE(MachineHasPower(MachineDevice("0:2:0.0")));
}

TEST(PciSlot, SwitchingTheInterruptOffTakesHalfASecond) {
    COMPUTER computer(InSlot("hotplug=1"));
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekInitHotPlug(BareLocation(0, 2, 3)), VEK_SUCCESS);
    EXPECT_EQ((MachineTime() - start) / 100'000, 5u);
    EXPECT_EQ(Peek16("0:0:2.3", kSlotControl), 0u);
}

TEST(PciSlot, WhatCannotBeSavedKeepsItsPower) {
    std::string text = InSlot("hotplug=1 power=1") + "adapter 0:1:0.1 plain\n";
    for (int i = 0; i < 31; ++i) text += "adapter 0:9:" + std::to_string(i) + ".0 plain\n";
    COMPUTER computer(text);
    EXPECT_EQ(_VekRestoreConfigSpace(&kAdapter), VEK_INVALID_HANDLE);
    for (uint32_t i = 0; i < 31; ++i) {
        const VEK_DEVICE_LOCATION other = BareLocation(9, i);
        ASSERT_EQ(_VekStoreConfigSpace(&other), VEK_SUCCESS);
    }
    EXPECT_EQ(VekPowerOffSlot(kAdapter, true), VEK_NOT_ENOUGH_SPACE);  // room for one of two
    EXPECT_TRUE(MachineHasPower(MachineDevice("0:1:0.1")));
    const VEK_DEVICE_LOCATION second = BareLocation(1, 0, 1);
    EXPECT_EQ(VekFindStorageForConfigSpace(&second, nullptr), -1);
}

TEST(PciSlot, TheThirtyThirdSavedLocationStopsThePowerOff) {
    COMPUTER computer(InSlot("hotplug=1 power=1"));
    VEK_DEVICE_LOCATION bridge;
    VEK_SLOT_REGISTERS registers;
    uint32_t offset;
    for (int i = 0; i < 32; ++i) {
        ASSERT_EQ(VekFindHotplugBridge(kAdapter, &bridge, &registers, &offset, true), VEK_SUCCESS);
    }
    EXPECT_EQ(VekPowerOffSlot(kAdapter, true), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(Peek16("0:0:2.3", kSlotControl), 0x0020u);
}

TEST(PciSlot, ABridgeToItsOwnBusEndsTheWalks) {
    COMPUTER computer("adapter 0:1:5.0 bridge secondary=1\nadapter 0:1:0.0 plain");
    EXPECT_FALSE(VekIsHotplugCapable(kAdapter, nullptr));
    EXPECT_EQ(VekPowerOffSlot(kAdapter, true), VEK_PCI_CAPABILITY_NOT_FOUND);
}

TEST(PciSlot, TheLargerPayloadSizeIsLowered) {
    COMPUTER computer(InSlot(""));
    for (const auto& [bridge, adapter] : {std::pair{0x2830, 0x1051}, {0x2850, 0x1031}}) {
        MachinePokeConfig(MachineDevice("0:0:2.3"), kDeviceControl, 2, bridge);
        MachinePokeConfig(MachineDevice("0:1:0.0"), kDeviceControl, 2, adapter);
        EXPECT_EQ(VekAlignMaxPayloadSize(kAdapter), VEK_SUCCESS);
        EXPECT_EQ(Peek16("0:0:2.3", kDeviceControl), 0x2830u);
        EXPECT_EQ(Peek16("0:1:0.0", kDeviceControl), 0x1031u);
    }
    MachinePokeConfig(MachineDevice("0:1:0.0"), 0x34, 1, 0xFC);  // would end beyond the copy
    MachinePokeConfig(MachineDevice("0:1:0.0"), 0xFC, 1, PCI_CAPABILITY_PCI_EXPRESS);
    EXPECT_EQ(VekAlignMaxPayloadSize(kAdapter), VEK_PCI_CAPABILITY_NOT_FOUND);
}

}  // namespace

#include <gtest/gtest.h>

#include <vector>

#include "machine/system/plug_and_play.h"
#include "machine/system/registry.h"
#include "pci/pci_support.h"
#include "platform/handles.h"
#include "testing/computer_fixture.h"
#include "vek/device.h"
#include "winnt_wdm/library/device_registry.h"

namespace {

using RESOURCES = std::vector<std::pair<uint32_t, uint64_t>>;
constexpr uint32_t kIo = VEK_RESOURCE_IO;
constexpr uint32_t kMemory = VEK_RESOURCE_MEMORY;

std::string MemoryList(uint64_t first, uint32_t count, uint32_t vector = 0) {
    std::vector<MACHINE_RESOURCE> ranges;
    for (uint32_t i = 0; i < count; ++i) {
        ranges.push_back({MACHINE_RESOURCE_KIND::MEMORY32, first + i, 1});
    }
    return MachineResourceList(ranges, vector);
}

struct DeviceRecord : testing::Test {
    void TearDown() override {
        EXPECT_EQ(MachineAllocations(), 0u);
        EXPECT_EQ(PlatformHandleCount(), handles);
    }

    void SetList(const std::string& path, const std::string& name, const std::string& list) {
        MachineSetRegistryValue(path, {name, MACHINE_REGISTRY_RESOURCE_LIST, list});
    }

    RESOURCES ReadResources() {
        VEK_DEVICE_LOCATION location = {};
        EXPECT_EQ(VekGetDeviceLocationFromPciExpressSlot(3, &location), VEK_SUCCESS);
        EXPECT_EQ(VekGetDeviceInformation(&location, &record), VEK_SUCCESS);
        RESOURCES found;
        for (uint32_t i = 0; i < record.ResourceCount; ++i) {
            found.emplace_back(+record.Resources[i].Kind, +record.Resources[i].Base);
        }
        return found;
    }

    COMPUTER computer{
        "adapter 0:2:0.0 plain\n"
        "adapter 0:3:0.0 plain vendor=0xA1B2 device=0xC3D4 subvendor=0xE5F6 subsystem=0x0718 "
        "revision=0x2A class=0x0C8000 ports=32"};
    const size_t handles = PlatformHandleCount();
    MACHINE_DEVICE* function = MachineDevices()[1];
    const std::string key = MachineDeviceKey(function);
    const RESOURCES own = {{kMemory, function->Resources[0].Base},
                           {kIo, function->Resources[2].Base}};
    VEK_DEVICE record = {};
};

TEST_F(DeviceRecord, IsTheSameFromEachOfItsThreeSources) {
    for (const char* source : {"\\Control", "\\LogConf", "\\configuration space"}) {
        SCOPED_TRACE(source);
        EXPECT_EQ(ReadResources(), own);
        EXPECT_EQ(+record.VendorId, 0xA1B2);
        EXPECT_EQ(+record.DeviceId, 0xC3D4);
        EXPECT_EQ(+record.SubsystemVendorId, 0xE5F6);
        EXPECT_EQ(+record.SubsystemId, 0x0718);
        EXPECT_EQ(record.RevisionId, 0x2A);
        EXPECT_EQ(+record.Class, 0x0Cu);
        EXPECT_EQ(record.Subclass, 0x80);
        EXPECT_EQ(+record.InterruptLine, source[1] == 'c' ? 0x110u : 0x51u);
        EXPECT_EQ(record.Allocated, source[1] == 'C');
        VEK_DEVICE_LOCATION location = {};
        EXPECT_EQ(VekGetDeviceLocationFromRecord(&record, &location), VEK_SUCCESS);
        EXPECT_EQ("PCI\\" + std::string(location.InstanceId), MachineInstanceId(function));
        MachineDeleteRegistryKey(key + source);
    }
}

TEST_F(DeviceRecord, OfABareLocationNeedsTheConfigurationSpace) {
    const VEK_DEVICE_LOCATION bare = BareLocation(3);
    ASSERT_EQ(VekGetDeviceInformation(&bare, &record), VEK_SUCCESS);
    EXPECT_EQ(+record.DeviceId, 0xC3D4);
    EXPECT_EQ(VekGetDeviceResourceAddress(&record, 0, kMemory), own[0].second);
    MachineFail(MACHINE_REQUEST, 1);
    EXPECT_EQ(VekGetDeviceInformation(&bare, &record), VEK_IO_FAILURE);

    MachineDeleteRegistryKey(key + "\\Control");
    MachineDeleteRegistryKey(key + "\\LogConf");
    MachineFail(MACHINE_REQUEST, 1);
    EXPECT_EQ(ReadResources(), RESOURCES{}) << "a listed one can do without";
    EXPECT_EQ(+record.DeviceId, 0xC3D4);
}

TEST_F(DeviceRecord, GivesSixteenBitsOfItsFirstPortRangeAsTheIoBase) {
    const MACHINE_RESOURCE memory = {MACHINE_RESOURCE_KIND::MEMORY32, 0x9000'1000, 0x20};
    const std::pair<std::vector<MACHINE_RESOURCE>, uint16_t> cases[] = {
        {{memory, {MACHINE_RESOURCE_KIND::PORTS, 0x1'E020, 0x20}}, 0xE020},
        {{memory}, 0},
    };
    for (const auto& [ranges, port] : cases) {
        SetList(key + "\\Control", "AllocConfig", MachineResourceList(ranges, 0));
        ASSERT_EQ(ReadResources().size(), ranges.size());
        uint64_t base = UINT64_MAX;
        EXPECT_EQ(VekGetPciVendorId(nullptr, &record, &base), port);
        EXPECT_EQ(base, port);
    }
}

TEST_F(DeviceRecord, TakesBaseAddressRegistersInPairsOnlyAtEvenPlaces) {
    MachineDeleteRegistryKey(key + "\\Control");
    MachineDeleteRegistryKey(key + "\\LogConf");
    const uint32_t registers[] = {0, 0x9000'000C, 0x20, 0, 0xA000'000C, 0x7};
    for (int i = 0; i < 6; ++i) MachinePokeConfig(function, 0x10 + 4 * i, 4, registers[i]);
    EXPECT_EQ(
        ReadResources(),
        (RESOURCES{
            {kMemory, 0}, {kMemory, 0x9000'0000}, {kMemory, 0x20}, {kMemory, 0x7'A000'0000}}));
}

TEST_F(DeviceRecord, BelievesAListOnlyAsFarAsItGoes) {
    std::string overstated = MemoryList(100, 2);
    overstated.replace(0, 4, 4, '\xFF').replace(16, 4, 4, '\xFF').pop_back();
    std::string two_parts = MemoryList(100, 1) + MemoryList(101, 2, 9).substr(4);
    two_parts[0] = 2;
    struct {
        const char* what;
        std::string list;
        uint32_t count, vector;
    } const cases[] = {
        {"longer than the first buffer", MemoryList(100, 60, 7), 6, 7},
        {"counts beyond its end", overstated, 1, 0},
        {"two full descriptors", two_parts, 3, 9},
        {"no whole count", "\1", 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        SetList(key + "\\Control", "AllocConfig", c.list);
        RESOURCES expected;
        for (uint32_t i = 0; i < c.count; ++i) expected.emplace_back(kMemory, 100 + i);
        EXPECT_EQ(ReadResources(), expected);
        EXPECT_EQ(+record.InterruptVector, c.vector);
        EXPECT_EQ(record.Allocated, 1);
    }
}

TEST_F(DeviceRecord, IsTranslatedOnASystemThatWasFoundToTranslate) {
    const std::string map = "Hardware\\ResourceMap\\PnP Manager\\PnpManager";
    SetList(map, "\\Device\\Other.Raw", MemoryList(1, 1));
    SetList(map, "\\Device\\Other.Translated", MemoryList(2, 1));
    EXPECT_FALSE(VekSystemUsesTranslatedResources());

    SetList(map, "\\Device\\NTPNP_PCI0768.Translated", MemoryList(500, 2, 3));
    EXPECT_EQ(ReadResources(), own);
    _VekDetectTranslatedResources();
    EXPECT_EQ(ReadResources(), (RESOURCES{{kMemory, 500}, {kMemory, 501}}));
    EXPECT_EQ(+record.InterruptVector, 3u);

    MachineDeleteRegistryValue(map, "\\Device\\NTPNP_PCI0768.Translated");
    EXPECT_EQ(ReadResources(), own);
}

TEST_F(DeviceRecord, IsLeftAloneForAVirtualFunctionOfAModuleWithoutAny) {
    VEK_DEVICE_LOCATION location = BareLocation(3);
    location.InstanceId[8] = 5;
    location.InstanceId[10] = 1;
    EXPECT_EQ(VekGetDeviceInformation(&location, &record), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetDeviceInformation(nullptr, &record), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetDeviceLocationFromRecord(&record, &location), VEK_NOT_A_PCI_SLOT);
}

TEST(DeviceHeader, TakesRegisterPairsAsSoonAsOneBaseIsHigh) {
    struct {
        RESOURCES resources;
        std::vector<uint32_t> registers;
        uint16_t command;
        uint64_t second_memory;
    } const cases[] = {
        {{{kMemory, 0x1000}, {kMemory, 0x2000}}, {0x1000, 0x2000, 0, 0, 0, 0}, 6, 0x2000},
        {{{kMemory, 0x5'0000'1000}, {kIo, 0x40}, {kMemory, 0x2000}, {kMemory, 0x3000}},
         {0x1004, 5, 0x41, 0, 0x2004, 0},
         7,
         0x2000},
        {{{0, 0}, {kMemory, 0x5'0000'1000}, {kMemory, 0x10}, {kMemory, 0x6'0000'0020}, {kIo, 4}},
         {0, 0x1004, 5, 0x14, 0, 0x24},
         6,
         0x10},
    };
    for (const auto& c : cases) {
        VEK_DEVICE device = {};
        PCI_DEVICE header;
        EXPECT_EQ(VekConvertVekDeviceToPciDevice(&device, &header), VEK_INVALID_PARAMETER);
        device.Marker = VEK_DEVICE_MARKER;
        for (const auto& [kind, base] : c.resources) _VekAppendDeviceResource(&device, kind, base);
        ASSERT_EQ(VekConvertVekDeviceToPciDevice(&device, &header), VEK_SUCCESS);
        EXPECT_EQ(std::vector(header.BaseAddresses, header.BaseAddresses + 6), c.registers);
        EXPECT_EQ(header.Command, c.command);
        device.ResourceCount = 1000;
        EXPECT_EQ(VekGetDeviceResourceAddress(&device, 1, kMemory), c.second_memory);
        EXPECT_EQ(VekGetDeviceResourceAddress(&device, 1, kIo), 0u);
    }
}

TEST(RegistryTexts, KeepThePlaceOfWhatIsNoDigit) {
    EXPECT_EQ(_VekParseHexadecimalDigits("a-F9!", 4), 0xA0F9u);
    EXPECT_EQ(_VekParseDecimalDigitsAsNibbles("1A39", 3), 0x103u);
    const uint16_t units[] = {0x4100, 0x42FF, 0x4300, 0};
    char text[4];
    EXPECT_EQ(_VekCopyHighBytes(text, units, 9), 3u);
    EXPECT_EQ(_VekCopyHighBytes(text, units, 2), 2u);
    EXPECT_STREQ(text, "AB");
}

}  // namespace

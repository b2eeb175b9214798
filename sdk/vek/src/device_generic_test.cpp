
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <vector>

#include "device_names.h"
#include "identity.h"
#include "machine/model.h"
#include "pci/pci_services.h"
#include "registers/register_paths.h"
#include "storage/eeprom_generic.h"
#include "testing/empty_adapter_fixture.h"
#include "traffic/descriptors.h"
#include "vek/pci.h"

namespace {

constexpr char kPlainDevice[] = "adapter 0:3:0.0 plain\n";
constexpr uint32_t kWindowAddressByte = 38 * 4;
constexpr uint32_t kCommandByte = 4;

struct PLAIN_ADAPTER : EMPTY_ADAPTER {
    explicit PLAIN_ADAPTER(const std::string& more = "") : EMPTY_ADAPTER(kPlainDevice + more) {}

    std::atomic<uint32_t>& Register(uint32_t offset) {
        return MachineCell(static_cast<MACHINE_REGISTERS*>(Device->Data), offset);
    }

    MACHINE_DEVICE* Device = MachineDevice("0:3:0.0");
};

struct WINDOW_ADAPTER : PLAIN_ADAPTER {
    WINDOW_ADAPTER() {
        Handle->ConfigWindow = {38, 39, 0x8000'0000, {}};
        VekInitializeSpinLock(&Handle->ConfigWindow.Lock);
    }
};

TEST(ConfigWindow, ReachesRegistersAndIsClosedAfterwards) {
    WINDOW_ADAPTER adapter;
    adapter.Register(0x120) = 0xCAFE;
    uint32_t value = 0;
    EXPECT_EQ(_VekReadMacRegister32ThroughConfig(adapter.Handle, 0x120, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0xCAFEu);
    EXPECT_EQ(_VekWriteMacRegister32ThroughConfig(adapter.Handle, 0x124, 0xF00D), VEK_SUCCESS);
    EXPECT_EQ(adapter.Register(0x124), 0xF00Du);
    EXPECT_EQ(MachinePeekConfig(adapter.Device, kWindowAddressByte, 4), 0x124u);
}

TEST(ConfigWindow, AFailureIsReportedAndLeavesItClosedAndUnlocked) {
    constexpr uint32_t kBeyondTheSpace = 1024;
    const struct {
        uint32_t address_dword, data_dword;
        const char* trace;
    } cases[] = {
        {0, 39, "Improper PCI I/O registers configuration\n"},
        {kBeyondTheSpace, 39,
         "Setting address for the CSR register #00000124 failed (#00000001)\n"},
        {38, kBeyondTheSpace,
         "Setting new value for the CSR register #00000124 failed (#00000001)\n"},
    };
    for (const auto& c : cases) {
        WINDOW_ADAPTER adapter;
        adapter.Handle->ConfigWindow.AddressDword = c.address_dword;
        adapter.Handle->ConfigWindow.DataDword = c.data_dword;
        const TRACE_RECORDER trace(VEK_TRACE_MAC_WRITE);
        EXPECT_EQ(_VekWriteMacRegister32ThroughConfig(adapter.Handle, 0x124, 1),
                  VEK_INVALID_PARAMETER);
        EXPECT_EQ(trace.Count(c.trace), 1u);
        EXPECT_EQ(MachinePeekConfig(adapter.Device, kWindowAddressByte, 4) >> 31, 0u);
        EXPECT_EQ(adapter.Handle->ConfigWindow.Lock.Word, 0u);
    }
}

TEST(AuxiliaryRegion, IsReachedByDwordIndexInBothModes) {
    for (const char* mode : {"", kDriverMode}) {
        PLAIN_ADAPTER adapter(mode);
        uint32_t value = 0;
        EXPECT_EQ(_VekReadAuxiliaryRegister32(adapter.Handle, 0, &value), VEK_NOT_ENABLED);
        EXPECT_EQ(_VekWriteAuxiliaryRegister32(adapter.Handle, 0, 1), VEK_NOT_ENABLED);

        VEK_MAPPED_REGION& region = adapter.Handle->Auxiliary;
        const uint32_t length = 0x1000;
        region.PhysicalAddress = adapter.Device->Resources[0].Base;
        ASSERT_EQ(VekMapPhysicalAddress(&region.Address, region.PhysicalAddress, &length),
                  VEK_SUCCESS);
        adapter.Register(0x10) = 44;
        EXPECT_EQ(_VekWriteAuxiliaryRegister32(adapter.Handle, 3, 33), VEK_SUCCESS);
        EXPECT_EQ(_VekReadAuxiliaryRegister32(adapter.Handle, 4, &value), VEK_SUCCESS);
        EXPECT_EQ(adapter.Register(0xC), 33u);
        EXPECT_EQ(value, 44u);
        EXPECT_EQ(VekUnmapPhysicalAddress(region.Address, region.PhysicalAddress, length),
                  VEK_SUCCESS);
    }
}

TEST(MsiX, TheTableIsFoundBehindAnyOfTheSixBaseAddresses) {
    constexpr uint32_t kCapability = 0x70;
    const struct {
        uint32_t table;
        uint64_t address;
    } cases[] = {{0x2000 | 3, 0x77'A000'000C}, {0x2000 | 5, 0xB000'0000}};
    for (const auto& c : cases) {
        PLAIN_ADAPTER adapter;
        adapter.Table.GetOffloadCapabilities = [](VEK_ADAPTER_HANDLE) { return 0xFFu; };
        MachinePokeConfig(adapter.Device, 0x1C, 4, 0xA000'000C);
        MachinePokeConfig(adapter.Device, 0x20, 4, 0x77);
        MachinePokeConfig(adapter.Device, 0x24, 4, 0xB000'0000);
        MachinePokeConfig(adapter.Device, kCapability + 4, 4, c.table);
        uint32_t vectors = 0, offset = 0, capability = 0;
        uint64_t address = 0;
        uint8_t found = 0;
        const auto ask = [&] {
            EXPECT_EQ(_VekGenericGetMsixInformation(adapter.Handle, &vectors, &address, &offset,
                                                    &capability, &found),
                      VEK_SUCCESS);
            return std::tuple(found, vectors, address, offset, capability);
        };
        EXPECT_EQ(ask(), std::tuple(1, 0xFFu, c.address, 0x2000u, kCapability));
        MachinePokeConfig(adapter.Device, kCapability, 1, PCI_CAPABILITY_VPD);
        EXPECT_EQ(ask(), std::tuple(0, 0u, 0u, 0u, 0u));
        EXPECT_EQ(_VekGenericGetMsiCapability(adapter.Handle, &capability, &found), VEK_SUCCESS);
        EXPECT_EQ(std::tuple(found, capability), std::tuple(1, 0x50u));
    }
}

TEST(PciCommandRegister, GainsItsBitsAndLosesNoneNorAnyStatus) {
    const struct {
        uint32_t before;
        uint8_t enable_io;
        uint32_t after;
    } cases[] = {{0x0400, 0, 0x0406}, {0x0402, 1, 0x0407}, {0x0006, 0, 0x0006}};
    for (const auto& c : cases) {
        PLAIN_ADAPTER adapter;
        MachineDefineConfig(adapter.Device, kCommandByte, 4, 0x2000'0000 | c.before, 0xFFFF,
                            0x2000'0000);
        const TRACE_RECORDER trace(VEK_TRACE_INIT);
        EXPECT_EQ(VekUpdatePciCommandRegister(&adapter.Handle->Location, c.enable_io), VEK_SUCCESS);
        EXPECT_EQ(_VekReadPciConfig16(adapter.Handle, kCommandByte), c.after);
        EXPECT_EQ(_VekReadPciConfig16(adapter.Handle, kCommandByte + 2), 0x2000);
        EXPECT_EQ(trace.Count("Updating PCI command register"), c.before != c.after);
        EXPECT_EQ(_VekWritePciConfig16(adapter.Handle, kCommandByte + 2, 0x2000), VEK_SUCCESS);
        EXPECT_EQ(MachinePeekConfig(adapter.Device, kCommandByte, 4), c.after);
    }
}

TEST(PciCommandRegister, LosesNoBitWithALostRequest) {
    for (const uint32_t lost : {1, 2, 3, 4}) {  // address and data of the read, then of the write
        SCOPED_TRACE(lost);
        PLAIN_ADAPTER adapter;
        MachineDefineConfig(adapter.Device, kCommandByte, 2, 0x0400, 0xFFFF);
        MachineFail(MACHINE_REQUEST, lost);
        const VEK_STATUS status = VekUpdatePciCommandRegister(&adapter.Handle->Location, 0);
        EXPECT_TRUE(MachineFailed());
        EXPECT_EQ(MachinePeekConfig(adapter.Device, kCommandByte, 2),
                  status == VEK_SUCCESS ? 0x0406u : 0x0400u);
    }
}

TEST(PciCommandRegister, AFailedAccessIsReportedAndChangesNothing) {
    for (uint32_t n = 1;; ++n) {
        SCOPED_TRACE(n);
        PLAIN_ADAPTER adapter;
        MachineDefineConfig(adapter.Device, kCommandByte, 2, 0x0400, 0xFFFF, 0);
        MachineFail(MACHINE_REQUEST, n);
        const VEK_STATUS status = VekUpdatePciCommandRegister(&adapter.Handle->Location, 0);
        const bool failed = MachineFailed();
        MachineFail(MACHINE_REQUEST, 0);
        EXPECT_EQ(MachinePeekConfig(adapter.Device, kCommandByte, 2),
                  status == VEK_SUCCESS ? 0x0406u : 0x0400u);
        if (failed) continue;
        EXPECT_EQ(status, VEK_SUCCESS);
        EXPECT_GT(n, 2u);
        break;
    }
}

TEST(DmaMemory, ALoopOfAllocationsNamesItsPlaceOnce) {
    EMPTY_ADAPTER adapter;
    const TRACE_RECORDER trace(VEK_TRACE_MEMORY);
    for (const uint32_t line : {11, 11, 12}) {
        void* memory = VekAllocateDeviceDmaMemory(adapter.Handle, 64, 16, nullptr, "here", line);
        ASSERT_NE(memory, nullptr);
        VekFreeDeviceDmaMemory(adapter.Handle, memory);
    }
    EXPECT_EQ(trace.Count("allocation called from file here line"), 2u);
    ASSERT_EQ(VekReleaseAdapter(adapter.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekAllocateDeviceDmaMemory(adapter.Handle, 64, 16, nullptr), nullptr);
}

TEST(Descriptors, AreCopiedUnlessTheProcessMayWorkInPlace) {
    using DESCRIPTOR = std::array<uint8_t, 32>;
    const struct {
        const char* mode;
        uint32_t type;
        uint8_t direct;
        int copied;
    } cases[] = {{"", 3, 1, 0}, {"", 3, 0, 16}, {"", 4, 0, 32}, {kDriverMode, 0, 1, 16}};
    for (const auto& c : cases) {
        EMPTY_ADAPTER adapter(c.mode);
        void* ring = VekAllocateDeviceDmaMemory(adapter.Handle, 32, 16, nullptr);
        DESCRIPTOR written, read = {}, in_ring;
        written.fill(0xAB);
        _VekWriteDescriptor(ring, written.data(), c.type, c.direct);
        VekKernelToUserMemcpy(in_ring.data(), ring, in_ring.size());
        EXPECT_EQ(std::ranges::count(in_ring, 0xAB), c.copied);
        VekKernelMemset(ring, 0xCD, 32);
        EXPECT_EQ(_VekReadDescriptor(ring, read.data(), c.type, c.direct),
                  c.copied != 0 ? read.data() : ring);
        EXPECT_EQ(std::ranges::count(read, 0xCD), c.copied);
        VekFreeDeviceDmaMemory(adapter.Handle, ring);
    }
}

TEST(Descriptors, AreDumpedInFullAndNoFurther) {
    const COMPUTER computer("");
    const uint32_t short_one[4] = {0, 1, 2, 3}, long_one[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    const TRACE_RECORDER trace(VEK_TRACE_DESCRIPTORS);
    _VekDumpDescriptor(short_one, 3);
    _VekDumpDescriptor(long_one, 4);
    EXPECT_EQ(trace.Count(".LowDword:"), 6u);
    EXPECT_EQ(trace.Count(" HighPart.LowDword:\t00000002 HighPart.HighDword:\t00000003\n"), 1u);
    EXPECT_EQ(trace.Count(" PartTwo.LowDword:\t00000002 HighPart.HighDword:\t00000003\n"), 1u);
    EXPECT_EQ(trace.Count(" PartFour.LowDword:\t00000006 PartFour.HighDword:\t00000007\n"), 1u);
}

TEST(EepromImageToBuffer, KeepsTheAddressUnlessToldAndStopsAtTheShorter) {
    EMPTY_ADAPTER adapter;
    adapter.Table.UpdateEepromSizeWord = [](VEK_ADAPTER_HANDLE, uint16_t* image, uint32_t count,
                                            uint8_t*) {
        image[4] = static_cast<uint16_t>(100 + count);
        return VEK_SUCCESS;
    };
    using WORDS = std::vector<uint16_t>;
    WORDS image = {1, 2, 3, 4, 5, 6, 7}, buffer(6, 9);
    EXPECT_EQ(
        _VekGenericWriteEepromImageToBuffer(adapter.Handle, image.data(), 7, 0, buffer.data(), 6),
        VEK_SUCCESS);
    EXPECT_EQ(buffer, WORDS({9, 9, 9, 4, 106, 6}));
    image[5] = 0;
    EXPECT_EQ(
        _VekGenericWriteEepromImageToBuffer(adapter.Handle, image.data(), 5, 1, buffer.data(), 6),
        VEK_SUCCESS);
    EXPECT_EQ(buffer, WORDS({1, 2, 3, 4, 105, 6}));
}

TEST(PagedPhyRegister, HasItsPageAboveTheLowFiveBits) {
    EMPTY_ADAPTER adapter;
    adapter.Table.ReadPhyRegister16 = [](VEK_ADAPTER_HANDLE, uint32_t reg, uint16_t* value) {
        *value = static_cast<uint16_t>(reg);
        return VEK_SUCCESS;
    };
    uint16_t reg = 0;
    EXPECT_EQ(_VekGenericReadPhyRegister16Ex(adapter.Handle, 2, 0x25, &reg), VEK_SUCCESS);
    EXPECT_EQ(reg, 0x45);
    adapter.Table.WritePhyRegister16 = [](VEK_ADAPTER_HANDLE, uint32_t number, uint16_t value) {
        return number == 0x45 && value == 7 ? VEK_SUCCESS : VEK_INVALID_PHY_REGISTER;
    };
    EXPECT_EQ(_VekGenericWritePhyRegister16Ex(adapter.Handle, 2, 0x25, 7), VEK_SUCCESS);
}

TEST(DerivedMacAddress, CountsInTheThirdByteWithoutCarry) {
    using ADDRESS = std::array<uint8_t, 6>;
    const ADDRESS address = {1, 2, 0xFF, 4, 5, 6};
    ADDRESS derived = {};
    EXPECT_EQ(_VekDeriveMacAddress(address.data(), 255, derived.data()), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekDeriveMacAddress(address.data(), 1, derived.data()), VEK_SUCCESS);
    EXPECT_EQ(derived, ADDRESS({1, 2, 0, 4, 5, 6}));
}

TEST(StringToUpper, ChangesOnlyTheSmallLetters) {
    char text[] = "`az{AZ 9\xE4";
    _VekStringToUpper(text);
    EXPECT_STREQ(text, "`AZ{AZ 9\xE4");
    _VekStringToUpper(nullptr);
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

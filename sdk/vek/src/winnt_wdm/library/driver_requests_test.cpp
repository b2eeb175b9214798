#include "winnt_wdm/library/driver_requests.h"

#include <gtest/gtest.h>

#include <cstring>

#include "machine/machine.h"
#include "testing/computer_fixture.h"
#include "vek/os.h"

namespace {

constexpr VEK_DEVICE_LOCATION kPlace = BareLocation(3);
constexpr char kOneDevice[] = "adapter 0:3:0.0 plain vendor=0x1234 device=0x5678\n";

TEST(DriverRequests, GoOutInTheFormThatTheDriverKnows) {
    static uint8_t bytes[264];
    const struct {
        void (*send)();
        uint32_t function, number, block_size, length;
    } cases[] = {
        {[] { VekReadPort8(0xCFC); }, 0x801, 1, 16, 32},
        {[] { VekReadPort16(0xCFC); }, 0x801, 2, 16, 32},
        {[] { VekWritePort32(0xCF8, 0); }, 0x801, 9, 24, 40},
        {[] { VekReadMappedRegister8(bytes); }, 0x801, 13, 16, 32},
        {[] { VekWriteMappedRegister16(bytes, 0); }, 0x801, 20, 24, 40},
        {[] { (void)VekUnmapPhysicalAddress(bytes, 0, 4); }, 0x801, 26, 40, 40},
        {[] { _VekIoctlOsCall27(); }, 0x801, 27, 8, 8},
        {[] { VekDelayMilliseconds(5); }, 0x801, 36, 4, 4},
        {[] { VekGetPhysicalAddress(bytes); }, 0x801, 37, 24, 24},
        {[] { VekFreeContiguousMemory(VekAllocateContiguousMemory(8, 8, nullptr)); }, 0x801, 39, 16,
         16},
        {[] { _VekIoctlOsCall40(0); }, 0x801, 40, 16, 16},
        {[] { _VekIoctlOsCall41(0); }, 0x801, 41, 16, 16},
        {[] { _VekIoctlOsCall42(0, 0, 0); }, 0x801, 42, 24, 24},
        {[] { (void)_VekIoctlDriverDebugPrint(std::string(300, 'x').c_str()); }, 0x801, 47, 204,
         220},
        {[] { VekKernelToKernelMemcpy(bytes, bytes + 8, 0); }, 0x801, 50, 24, 24},
        {[] { VekSetDebugPrintMask(VEK_TRACE_DRIVER); }, 0x801, 54, 1, 17},
        {[] { _VekIoctlGetPciDeviceCount(); }, 0x802, 1, 2, 18},
        {[] { (void)_VekIoctlGetPciDeviceLocations(nullptr, 0); }, 0x802, 2, 272, 288},
        {[] { (void)_VekIoctlReadPciConfigBlock(kPlace, 0, bytes); }, 0x802, 3, 536, 552},
        {[] { (void)_VekIoctlWritePciConfig32(kPlace, 0, 0); }, 0x802, 5, 280, 296},
        {[] { (void)_VekIoctlWritePciConfig32Masked(kPlace, 0, 0, 0); }, 0x802, 6, 288, 304},
        {[] { _VekIoctlHasInterruptOccurred(0); }, 0x803, 2, 16, 16},
        {[] { _VekIoctlSetAdapterLocation(0, 0); }, 0x804, 1, 272, 288},
        {[] { _VekIoctlReleaseAdapterContext(_VekIoctlCreateAdapterContext()); }, 0x804, 4, 8, 24},
        {[] { VekGetDriverUseCount(); }, 0x804, 6, 4, 4},
        {[] { VekIsAdapterInUse(kPlace); }, 0x804, 8, 272, 272},
    };
    COMPUTER computer(std::string(kOneDevice) + kDriverMode);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MachineClearLog();
        c.send();
        const MACHINE_SENT_REQUEST& sent = MachineLastRequest();
        EXPECT_EQ(sent.ControlCode, 0x5456'0003 | c.function << 2);
        EXPECT_EQ(sent.Number, c.number);
        EXPECT_EQ(sent.BlockSize, c.block_size);
        EXPECT_EQ(sent.LengthSent, c.length);
    }
}

TEST(DriverRequests, FindAndReadPciFunctions) {
    COMPUTER computer(kOneDevice);
    std::vector<VEK_DEVICE_LOCATION> locations(_VekIoctlGetPciDeviceCount());
    ASSERT_FALSE(locations.empty());
    EXPECT_EQ(_VekIoctlGetPciDeviceLocations(locations.data(), locations.size()), VEK_SUCCESS);
    EXPECT_EQ(locations.back().Slot, kPlace.Slot);
    uint32_t block[64] = {};
    EXPECT_EQ(_VekIoctlReadPciConfigBlock(kPlace, 0, block), VEK_SUCCESS);
    EXPECT_EQ(block[0], 0x5678'1234u);

    uint32_t value = 0;
    MachineSystem().ConfigRequestStatus = VEK_DRIVER_CALL_FAILED;
    EXPECT_EQ(_VekIoctlReadPciConfig32(kPlace, 0, &value), VEK_DRIVER_CALL_FAILED);
    EXPECT_EQ(value, 0xFFFF'FFFFu);
}

TEST(HardwareAccess, ReachesRegistersAndDmaMemoryInBothModes) {
    for (const char* mode : {"", kDriverMode}) {
        SCOPED_TRACE(mode);
        COMPUTER computer(std::string(kOneDevice) + mode);
        VekWritePort32(0xCF8, 0x8003'0010);
        const uint64_t base = VekReadPort32(0xCFC) & ~0xFu;
        const uint32_t length = 0x1000;
        void* mapped = nullptr;
        ASSERT_EQ(VekMapPhysicalAddress(&mapped, base, &length), VEK_SUCCESS);
        auto* registers = static_cast<uint8_t*>(mapped);
        EXPECT_EQ(VekWriteMappedRegister32(registers + 8, 0x1122'3344), 1);
        EXPECT_EQ(VekWriteMappedRegister8(registers + 9, 0xAA), 1);
        EXPECT_EQ(VekReadMappedRegister16(registers + 10), 0x1122);
        EXPECT_EQ(VekReadMappedRegister32(registers + 8), 0x1122'AA44u);
        EXPECT_EQ(VekReadMappedRegister32(nullptr), 0u);
        EXPECT_EQ(VekUnmapPhysicalAddress(mapped, base, length), VEK_SUCCESS);

        uint64_t physical = 0;
        auto* dma = static_cast<char*>(VekAllocateContiguousMemory(16, 64, &physical));
        ASSERT_NE(dma, nullptr);
        EXPECT_EQ(VekGetPhysicalAddress(dma), physical);
        VekKernelMemset(dma, '-', 16);
        VekUserToKernelMemcpy(dma + 1, "abc", 3);
        VekKernelToKernelMemcpy(dma + 5, dma + 2, 2);
        char text[9] = {};
        EXPECT_EQ(VekKernelToUserMemcpy(text, dma, 8), text);
        EXPECT_STREQ(text, "-abc-bc-");
        VekFreeContiguousMemory(dma);
        EXPECT_EQ(MachineAllocations() + MachineMappings(), 0u);

        MachineFail(MACHINE_REQUEST, 1);
        EXPECT_EQ(VekMapPhysicalAddress(&mapped, base, &length), VEK_INVALID_PARAMETER);
        EXPECT_EQ(mapped, nullptr);

        VekDisableMapToUser();
        MachineClearLog();
        VekReadMappedRegister8(text);
        EXPECT_EQ(MachineLastRequest().Number, 13u);
    }
}

TEST(TranslateStateCode, AdjustsThePairFirst) {
    const struct {
        uint32_t state;
        uint8_t toggle;
        uint32_t code;
        uint8_t toggle_after;
    } cases[] = {
        {0, 0, 0x100, 1}, {0, 1, 0, 1},     {1, 0, 0x100, 1}, {2, 0, 0x300, 0}, {2, 1, 0x200, 0},
        {3, 1, ~0u, 1},   {4, 1, 0xA00, 0}, {5, 0, 0x400, 0}, {6, 1, 0xF00, 1}, {7, 0, ~0u, 0},
    };
    for (const auto& c : cases) {
        uint8_t toggle = c.toggle;
        EXPECT_EQ(_VekTranslateStateCode(c.state, &toggle), c.code) << &c - cases;
        EXPECT_EQ(toggle, c.toggle_after) << &c - cases;
    }
}

}  // namespace

/*
 * Checks the shared register paths on a plain simulated adapter: the configuration window, the
 * mapped auxiliary region and paged PHY numbers. The first two are compared with the device's own
 * register cells, which Register reaches without the library. The paged paths need no device, as
 * the tests put their own functions into the adapter's slots.
 */
#include "registers/register_paths.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "testing/empty_adapter_fixture.h"
#include "testing/trace_fixture.h"

namespace {

// The window is described in dwords but the model is asked in bytes: dword 38 is byte 152.
constexpr uint32_t kWindowAddressByte = 38 * 4;

struct PLAIN_ADAPTER : EMPTY_ADAPTER {
    explicit PLAIN_ADAPTER(const std::string& more = "")
        : EMPTY_ADAPTER("adapter 0:3:0.0 plain\n" + more) {}

    // Gives the live cell, so a test can set a register or look at it without using the path under
    // test.
    std::atomic<uint32_t>& Register(uint32_t offset) {
        return MachineCell(static_cast<MACHINE_REGISTERS*>(Device->Data), offset);
    }

    MACHINE_DEVICE* Device = MachineDevice("0:3:0.0");
};

struct WINDOW_ADAPTER : PLAIN_ADAPTER {
    WINDOW_ADAPTER() {
        // Address dword 38, data dword 39, and bit 31 as the enable bit. The lock is set up
        // afterwards, since this assignment overwrites it too.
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
    // The offset of the last access remains, but without bit 31: the window is closed.
    EXPECT_EQ(MachinePeekConfig(adapter.Device, kWindowAddressByte, 4), 0x124u);
}

// Each case stops at a later stage: before any configuration access, at the opening write, and at
// the data write after the window was opened. In the last one the closing write still has to be
// made.
TEST(ConfigWindow, AFailureIsReportedAndLeavesItClosedAndUnlocked) {
    // Configuration space has 4096 bytes, so dwords 0 to 1023 exist and 1024 is the first beyond.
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
        // Maps the region onto resource 0, where Register looks too, so both ways lead to the same
        // cells: index 3 is offset 0xC and index 4 is 0x10.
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

TEST(PagedPhyRegister, HasItsPageAboveTheLowFiveBits) {
    EMPTY_ADAPTER adapter;
    // Returns the register number as the value, so the read shows which number was formed.
    adapter.Table.ReadPhyRegister16 = [](VEK_ADAPTER_HANDLE, uint32_t reg, uint16_t* value) {
        *value = static_cast<uint16_t>(reg);
        return VEK_SUCCESS;
    };
    uint16_t reg = 0;
    // 0x25 is above 31 on purpose: its low five bits are 5, and page 2 adds 64, which makes 0x45.
    EXPECT_EQ(_VekGenericReadPhyRegister16Ex(adapter.Handle, 2, 0x25, &reg), VEK_SUCCESS);
    EXPECT_EQ(reg, 0x45);
    adapter.Table.WritePhyRegister16 = [](VEK_ADAPTER_HANDLE, uint32_t number, uint16_t value) {
        return number == 0x45 && value == 7 ? VEK_SUCCESS : VEK_INVALID_PHY_REGISTER;
    };
    EXPECT_EQ(_VekGenericWritePhyRegister16Ex(adapter.Handle, 2, 0x25, 7), VEK_SUCCESS);
}

}  // namespace

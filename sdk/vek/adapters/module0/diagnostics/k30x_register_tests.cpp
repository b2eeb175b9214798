#include "module0/diagnostics/k30x_register_tests.h"

#include <array>
#include <span>

#include "engine/hardware_tests.h"
#include "entry/test_frame.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/k30x_register_access.h"
#include "module0/phy/k30x_phy.h"
#include "tulm/k30x_status.h"

namespace {

constexpr uint32_t VET = 0x0038;
constexpr uint32_t TXCW = 0x0178;
constexpr uint32_t MTA = 0x5200;
constexpr uint32_t kChipsetTableEntries = 32;

constexpr uint32_t MII_CONTROL = 0;
constexpr uint16_t MII_RESET = 0x8000;
constexpr uint32_t MII_ADVERTISEMENT = 4;
constexpr uint16_t ADVERTISED_SPEEDS = 0x01E0;
constexpr uint16_t ADVERTISED_SPEEDS_AND_PAUSE = 0x0DE1;
constexpr uint16_t kPhyPattern = 0x0C61;

constexpr uint32_t kAttempts = 3;
constexpr uint32_t kResetMs = 100;
constexpr uint32_t kQxv8ResetMs = 500;
constexpr uint32_t kPhyResetMs = 1000;
constexpr uint16_t kNoFlash = 0xFFFF;

struct PATTERN_ROW {
    uint32_t Register;
    uint32_t ReadMask;
    uint32_t WriteMask;
    uint32_t Count = 1;
};

// clang-format off
constexpr PATTERN_ROW kK302Rows[] = {
    {0x0038, 0x0000'FFFF, 0xFFFF'FFFF},
    {0x2800, 0xFFFF'F000, 0xFFFF'FFFF},
    {0x2900, 0xFFFF'F000, 0xFFFF'FFFF},
    {0x2804, 0xFFFF'FFFF, 0xFFFF'FFFF},
    {0x2904, 0xFFFF'FFFF, 0xFFFF'F000},
    {0x2808, 0x000F'FF80, 0x000F'FFFF},
    {0x2908, 0x000F'FF80, 0x000F'FFFF},
    {0x2810, 0x0000'FFFF, 0x0000'FFFF},
    {0x2910, 0x0000'FFFF, 0x0000'FFFF},
    {0x2818, 0x0000'FFFF, 0x0000'FFFF},
    {0x2918, 0x0000'FFFF, 0x0000'FFFF},
    {0x5200, 0xFFFF'FFFF, 0xFFFF'FFFF, 128},
    {0x2168, 0x0000'FFF8, 0x0000'0FFF},
    {0x2160, 0x8000'FFF8, 0x8000'FFF8},
    {0x0170, 0x0000'FFFF, 0x0000'FFFF},
    {0x0178, 0xC000'FFFF, 0xC000'FFFF},
    {0x0408, 0xFFFF'FFC0, 0x0FFF'FFFF},
    {0x040C, 0xFFFF'FFFF, 0x0FFF'FFFF},
    {0x0410, 0x3FFF'FFFF, 0x3FFF'FFFF},
    {0x3800, 0xFFFF'F000, 0x0FFF'FFFF},
    {0x3804, 0xFFFF'FFFF, 0x0FFF'FFFF},
    {0x3808, 0x000F'FF80, 0x000F'FFFF},
    {0x3810, 0x0000'FFFF, 0x0000'FFFF},
    {0x3818, 0x0000'FFFF, 0x0000'FFFF},
    {0x3820, 0x0000'FFFF, 0x0000'FFFF},
};

constexpr PATTERN_ROW kRows[] = {
    {0x0038, 0x0000'FFFF, 0xFFFF'FFFF},
    {0x2820, 0x0000'FFFF, 0xFFFF'FFFF},
    {0x2800, 0xFFFF'FFF0, 0xFFFF'FFFF},
    {0x2804, 0xFFFF'FFFF, 0xFFFF'FFFF},
    {0x2808, 0x000F'FF80, 0x000F'FFFF},
    {0x2810, 0x0000'FFFF, 0x0000'FFFF},
    {0x2818, 0x0000'FFFF, 0x0000'FFFF},
    {0x5200, 0xFFFF'FFFF, 0xFFFF'FFFF, 128},
    {0x2168, 0x0000'FFF8, 0x0000'FFF8},
    {0x2160, 0x8000'FFF8, 0x8000'FFF8},
    {0x0170, 0x0000'FFFF, 0x0000'FFFF},
    {0x0178, 0xC000'FFFF, 0xC000'FFFF},
    {0x0410, 0x3FFF'FFFF, 0x3FFF'FFFF},
    {0x3800, 0xFFFF'FFF0, 0xFFFF'FFFF},
    {0x3804, 0xFFFF'FFFF, 0xFFFF'FFFF},
    {0x3808, 0x000F'FF80, 0x000F'FFFF},
    {0x3810, 0x0000'FFFF, 0x0000'FFFF},
    {0x3818, 0x0000'FFFF, 0x0000'FFFF},
    {0x3820, 0x0000'FFFF, 0x0000'FFFF},
};
// clang-format on

bool KeepsPatterns(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register, TULM_STOP_WORD* stop) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    using ROWS = std::span<const PATTERN_ROW>;
    for (PATTERN_ROW row : index < K30X_K303 ? ROWS(kK302Rows) : ROWS(kRows)) {
        if (K30xIsChipset(index)) {
            if (row.Register == VET || row.Register == TXCW) continue;
            if (row.Register == MTA) row.Count = kChipsetTableEntries;
        }
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing register %08x\n", row.Register);
        const uint32_t errors = _TulmBlockPatternTest(adapter, row.Register, row.ReadMask,
                                                      row.WriteMask, row.Count, stop);
        if (errors == 0) continue;
        *failing_register = row.Register;
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "MAC register test failed with %d errors\n", errors);
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Last register tested CSR offset %08x\n",
                      row.Register);
        return false;
    }
    return true;
}

bool ControlAnswers(VEK_ADAPTER_HANDLE handle, uint32_t* failing_register) {
    for (uint32_t attempt = 0; attempt < kAttempts; ++attempt) {
        const uint32_t control = _VekReadMacRegister32Value(handle, K30X_CTRL);
        if (control != 0 && control != UINT32_MAX) return true;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "CTRL Reg read: 0x%08x\n", control);
    }
    *failing_register = K30X_CTRL;
    return false;
}

void ResetAndStop(VEK_ADAPTER_HANDLE handle) {
    (void)VekResetAdapter(handle);
    (void)VekStopAdapter(handle);
}

// A row that has passed is not read.
constexpr TULM_REGISTER_TEST_ROW ResetValue(uint32_t offset, uint32_t mask, uint32_t expected,
                                            bool checked = true) {
    TULM_REGISTER_TEST_ROW row{};
    row.Register = offset;
    row.ReadMask = mask;
    row.Expected = expected;
    row.Passed = !checked;
    return row;
}

std::array<TULM_REGISTER_TEST_ROW, 12> ResetValues(const TULM_ADAPTER_NODE* adapter) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    const bool k461 = index >= K30X_K461;
    const bool k476 = index == K30X_K476;
    VEK_FLASH_INFO flash{};
    if (k461) (void)VekGetFlashInformation(adapter->VekHandle, &flash);
    const bool has_nvm = index != K30X_K462 && flash.FlashId != kNoFlash;
    return {
        ResetValue(0x0000, 0xE403'F706, 0x0000'0200),
        ResetValue(0x0018, index >= K30X_K475 ? 0xE823'B03F : 0xE923'B03F, 0),
        ResetValue(0x0010, 0xFFFF'80F0, index == K30X_K475 || k476 ? 0x0008'0010 : 0x10, !k461),
        ResetValue(0x0014, k461 ? 3 : 1, k461 ? 3 : 0, has_nvm),
        ResetValue(0x001C, k461 ? 0 : 0xFFFF'FFB0, 0, !k476),
        ResetValue(0x0028, 0xFFFF'FFFF, 0x00C2'8001),
        ResetValue(0x002C, 0xFFFF'FFFF, 0x0000'0100),
        ResetValue(0x0030, 0xFFFF'FFFF, 0x0000'8808),
        ResetValue(0x0038, 0xFFFF'FFFF, 0x8100'8100),
        ResetValue(0x0170, 0xFFFF'FFFF, 0),
        ResetValue(0x0178, 0x7FFF'0000, 0),
        ResetValue(0x103C, 0xFFFF'0000, 0, !k476 && !k461),
    };
}

// Whether only the PHY was reset, which then no longer advertises what the adapter has set.
bool ResetPhy(const TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const dovra_phy_type type = K30xPhyTypeOf(adapter);
    if (type != dovra_phy_ovq && type != dovra_phy_ovq2 && type != dovra_phy_ovq3 &&
        type != dovra_phy_qnl) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Perform full adapter RESET to reset PHY\n");
        ResetAndStop(handle);
        return false;
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Soft reset the PHY\n");
    uint16_t control = 0;
    if (VekReadPhyRegister16(handle, MII_CONTROL, &control) == VEK_SUCCESS) {
        (void)VekWritePhyRegister16(handle, MII_CONTROL, control | MII_RESET);
    }
    return true;
}

uint16_t ReadAdvertisement(VEK_ADAPTER_HANDLE handle) {
    uint16_t value = 0;
    return VekReadPhyRegister16(handle, MII_ADVERTISEMENT, &value) == VEK_SUCCESS ? value : 0;
}

VEK_STATUS TryPhy(const TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const bool phy_alone = ResetPhy(adapter);
    VekDelayMilliseconds(kPhyResetMs);
    (void)_VekK30xInitPhyParamsIfNeeded(handle);
    const uint16_t advertised = ReadAdvertisement(handle);
    if ((advertised & ADVERTISED_SPEEDS) != ADVERTISED_SPEEDS) {
        return VekTraceFailure(_TulmMakeStatus(TULM_PHY_REGISTER_TEST_FAILED),
                               TULM_TRACE_TEST_ERROR,
                               "PHY Reset Test FAILED - PHY reg %d read 0x%04x after reset\n",
                               MII_ADVERTISEMENT, advertised);
    }
    (void)VekWritePhyRegister16(handle, MII_ADVERTISEMENT, kPhyPattern);
    const uint16_t value = ReadAdvertisement(handle);
    if (value != kPhyPattern) {
        return VekTraceFailure(
            _TulmMakeStatus(TULM_PHY_WRITE_FAILED), TULM_TRACE_TEST_ERROR,
            "PHY Read/Write Test FAILED - PHY reg %d wrote 0x%04x but read 0x%04x\n",
            MII_ADVERTISEMENT, kPhyPattern, value);
    }
    (void)VekWritePhyRegister16(handle, MII_ADVERTISEMENT,
                                phy_alone ? ADVERTISED_SPEEDS_AND_PAUSE : advertised);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmK30xTestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                  TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering Gigabit K30x register test\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Stopping the adapter\n");
    (void)VekStopAdapter(handle);
    const bool passed = K30xIsOneOf(index, K30X_ZWB1, K30X_ZWB2)
                            ? ControlAnswers(handle, failing_register)
                            : KeepsPatterns(adapter, failing_register, stop);
    if (passed) *failing_register = UINT32_MAX;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Resetting the adapter to clear bad values in registers\n");
    ResetAndStop(handle);
    if (!passed) return _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
    return index >= K30X_K304 && K30xIsCopper(adapter) ? _TulmK30xTestPhyRegisters(adapter)
                                                       : VEK_SUCCESS;
}

VEK_STATUS _TulmK365TestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                  TULM_STOP_WORD* stop) {
    auto rows = ResetValues(adapter);
    const uint32_t count = rows.size();
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering Gigabit K365 register test rows = %d\n", count);
    const K30X_EXTRA_TRACE trace(VEK_TRACE_DIAGNOSTICS, VEK_TRACE_MAC_READ | VEK_TRACE_MAC_WRITE);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Issuing a ctrl.reset to reset the register set\n");
    _VekK30xSetBits(adapter->VekHandle, K30X_CTRL, K30X_CTRL_RESET);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Checking register set after reset for expected values\n");
    VekDelayMilliseconds(kResetMs);
    const VEK_STATUS status = _TulmTestRegistersFromTable(adapter, rows.data(), count, stop);
    // Also after a failure: the library does not know of the reset above, and a start alone would
    // bring back neither queues nor filters.
    ResetAndStop(adapter->VekHandle);
    if (status != VEK_SUCCESS) return status;
    return K30xIsCopper(adapter) ? _TulmK30xTestPhyRegisters(adapter) : VEK_SUCCESS;
}

VEK_STATUS _TulmK30xTestPhyRegisters(TULM_ADAPTER_NODE* adapter) {
    VEK_STATUS status = _TulmMakeStatus(TULM_PHY_NOT_DETECTED);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing PHY registers\n");
    if (K30xIndexOf(adapter) == K30X_QXV8) {
        ResetAndStop(adapter->VekHandle);
        VekDelayMilliseconds(kQxv8ResetMs);
    }
    for (uint32_t attempt = 0; attempt < kAttempts && status != VEK_SUCCESS; ++attempt) {
        status = TryPhy(adapter);
    }
    return status;
}

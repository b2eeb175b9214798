/*
 * Tests the registers of the controller in three passes: through the mapped BAR, through firmware
 * commands, and then those of the external PHY. The full test stops the adapter first and goes on
 * after a failed mapped pass, but a failure in the firmware or PHY pass ends it. The PHY pass
 * builds a table of rows from the device id and needs the PHY's debug mode around it. The firmware
 * pass saves each register, writes patterns and puts the value back.
 */
#include "module5/diagnostics/brenq_register_tests.h"

#include "adapter.h"
#include "engine/hardware_tests.h"
#include "entry/test_frame.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_self_checks.h"
#include "module5/phy/brenq_phy.h"
#include "vek/pci_ids.h"

namespace {

// Room to spare: the copper adapters need 1 + 6 * 2 = 13 rows. Adding a register takes two more.
constexpr uint32_t kMostPhyRows = 20;
constexpr uint32_t PHY_ID_DEVICE = 1, PHY_ID_HIGH = 0x0002;

constexpr struct {
    uint32_t Device;
    uint32_t Register;
    // Only the bits set here are compared after a write.
    uint16_t Mask;
} kCopperRegisters[] = {
    {1, 0x0009, 0x001F}, {3, 0x0022, 0xFFFF},  {3, 0x0023, 0xFFFF},
    {4, 0xD401, 0x2FFF}, {30, 0x0103, 0xFFFF}, {30, 0x0105, 0xFFFF},
};
// The two are complements, so each tested bit has to hold both a 1 and a 0.
constexpr uint16_t kPhyPatterns[] = {0xAAAA, 0x5555};

// Returns 0 for a device with neither PHY, which the caller counts as a pass. The first row only
// reads the high half of the PHY id; a Qlx PHY gets no other row, so nothing is written to it.
uint32_t BuildPhyRows(uint16_t device_id, TULM_REGISTER_TEST_ROW* rows) {
    const bool qlx = device_id == VEK_DEVICE_R864_P1 || device_id == VEK_DEVICE_R864_P2;
    const bool copper = device_id == VEK_DEVICE_R862_T1 || device_id == VEK_DEVICE_R862_T2 ||
                        device_id == VEK_DEVICE_R863_T2;
    if (!qlx && !copper) return 0;
    uint32_t count = 0;
    _TulmBrenqSetPhyRegisterTestRow(PHY_ID_DEVICE, PHY_ID_HIGH,
                                    qlx ? VEK_PHY_VENDOR_QLX : VEK_PHY_VENDOR_OWN_SECOND, 0xFFFF, 0,
                                    false, &rows[count++]);
    if (qlx) return count;
    for (const auto& [device, reg, mask] : kCopperRegisters) {
        for (const uint16_t pattern : kPhyPatterns) {
            // Register 0x0009 with mask 0x001F expects 0x000A for 0xAAAA and 0x0015 for 0x5555.
            // The full pattern is written, and the mask applies to the comparison.
            _TulmBrenqSetPhyRegisterTestRow(device, reg, pattern & mask, mask, pattern, true,
                                            &rows[count++]);
        }
    }
    return count;
}

VEK_STATUS RunPhyRows(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    TULM_REGISTER_TEST_ROW rows[kMostPhyRows] = {};
    const uint32_t count = BuildPhyRows(adapter->VekHandle->Ids.DeviceId, rows);
    if (count == 0) return VEK_SUCCESS;
    // Has to come before the rows, so that link management doesn't work on the PHY while they run.
    // If it fails, no row is tried.
    if (_VekBrenqSetPhyDebugMode(adapter->VekHandle, 1, 1) != VEK_SUCCESS) {
        return VekTraceFailure(_TulmMakeStatus(TULM_REGISTER_TEST_FAILED), TULM_TRACE_TEST_ERROR,
                               "Can't disable link manageability for PHY registers test.\n");
    }
    return VekTraceFailure(_TulmTestPhyRegistersFromTable(adapter, rows, count, stop),
                           TULM_TRACE_TEST_ERROR, "PHY registers test failed.\n");
}

// The firmware finds a port's copy of these registers 4 bytes behind that of the port before.
bool KeepsPatterns(brenq_hw* hw, uint32_t offset, uint32_t mask) {
    const uint32_t address = offset + 4 * hw->port;
    for (const uint32_t pattern : BRENQ_TEST_PATTERNS) {
        uint64_t value = 0;
        if (brenq_aq_debug_write_register(hw, address, pattern & mask) != BRENQ_SUCCESS ||
            brenq_aq_debug_read_register(hw, address, &value) != BRENQ_SUCCESS ||
            ((value ^ pattern) & mask) != 0) {
            return false;
        }
    }
    return true;
}

// Called back for a register by the walk through the firmware. The old value is read first, and
// without it nothing is written, since it couldn't be put back. The restore also runs when a
// pattern failed.
brenq_status TestThroughFirmware(brenq_hw* hw, uint32_t offset, uint32_t mask) {
    uint32_t kept = 0;
    if (VekReadMacRegister32(hw->adapter, offset, &kept) != VEK_SUCCESS) {
        return BRENQ_SELF_TEST_FAILED;
    }
    const bool passed = KeepsPatterns(hw, offset, mask);
    (void)VekWriteMacRegister32(hw->adapter, offset, kept);
    return passed ? BRENQ_SUCCESS : BRENQ_SELF_TEST_FAILED;
}

void StopAdapter(const TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Stopping the adapter\n");
    (void)VekStopAdapter(adapter->VekHandle);
}

}  // namespace

void _TulmBrenqSetPhyRegisterTestRow(uint32_t device, uint32_t reg, uint16_t expected,
                                     uint16_t mask, uint16_t value, bool write,
                                     TULM_REGISTER_TEST_ROW* row) {
    // The device goes into the upper half: device 3 with register 0x0022 becomes 0x00030022.
    // WriteMask receives the value to write.
    row->Register = device << 16 | reg;
    row->ReadMask = mask;
    row->Expected = expected;
    row->WriteMask = value;
    row->Write = write;
}

// Debug mode is switched off on every path, so the early returns of RunPhyRows need no clean-up.
VEK_STATUS _TulmBrenqTestPhyRegisters(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    VekTraceEntry(TULM_TRACE_TEST_ENTRY);
    const VEK_STATUS status = RunPhyRows(adapter, stop);
    (void)_VekBrenqSetPhyDebugMode(adapter->VekHandle, 0, 0);
    return status;
}

VEK_STATUS _TulmBrenqTestRegistersViaAdminQ(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering brenq register test via AQ command\n");
    // Stops the adapter itself, so that it can also be called outside the full test.
    StopAdapter(adapter);
    const brenq_status result = _VekBrenqFirmwareResult(adapter->VekHandle, [&] {
        return brenq_diag_walk_registers(_VekBrenqHw(adapter->VekHandle), TestThroughFirmware);
    });
    return result == BRENQ_SUCCESS ? VEK_SUCCESS : _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
}

VEK_STATUS _TulmBrenqTestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                   TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering brenq register test\n");
    StopAdapter(adapter);
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(adapter->VekHandle);
    // Kept for later instead of returned, so that the other passes still run. If one of them fails
    // too, its status is the one the caller sees.
    const bool mapped_passed = brenq_diag_test_registers(&brenq->Hw) == BRENQ_SUCCESS;
    if (!mapped_passed) VekDebugPrint(VEK_TRACE_ERROR, "Registers test via mapped BAR failed.\n");

    // Without an admin queue there is no way to send the commands, and the pass is skipped as a
    // success.
    VEK_STATUS status =
        brenq->AdminQInitialized ? _TulmBrenqTestRegistersViaAdminQ(adapter) : VEK_SUCCESS;
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_ERROR, "Registers test via AQ failed.\n");
    }
    status = _TulmBrenqTestPhyRegisters(adapter, stop);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_ERROR, "PHY registers test failed.\n");
    }
    if (!mapped_passed) return _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
    *failing_register = UINT32_MAX;
    return VEK_SUCCESS;
}

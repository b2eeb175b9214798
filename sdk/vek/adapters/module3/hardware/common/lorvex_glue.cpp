/*
 * Passes the hardware code's register, PCI configuration and message traffic on to the adapter's
 * services. The plain register calls hand back no error, while the try forms report one, so a
 * caller picks by whether it can act on a loss. Bits shared with others are changed through the
 * try forms, which keeps a failed reading from becoming the basis of a write.
 */
#include "module3/hardware/common/lorvex_glue.h"

#include "adapter.h"
#include "pci/pci_services.h"
#include "registers/confirmed_read.h"
#include "registers/repeated_write.h"
#include "vek/device.h"
#include "vek/flags.h"
#include "vek/operations.h"

namespace {

// What is lost is tried once more.
void ChangeSharedBits(lorvex_hw* hw, uint32_t reg, uint32_t clear, uint32_t set) {
    // The second try reads the register anew, so it builds on the current value and not on the
    // first reading. With clear 0x1 and set 0x4 a register at 0x3 becomes 0x6. A failed read ends
    // the attempt before its write.
    const auto change = [&] {
        uint32_t value = 0;
        return lorvex_try_read_reg(hw, reg, &value) &&
               lorvex_try_write_reg(hw, reg, (value & ~clear) | set);
    };
    if (!change()) (void)change();
}

}  // namespace

void lorvex_trace(const char* text, const char* function) {
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: %s\n", function, text);
}

lorvex_status lorvex_fail(lorvex_status status, const char* text, const char* function) {
    return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE, "%s: %s\n", function, text);
}

uint32_t lorvex_read_reg(lorvex_hw* hw, uint32_t reg) {
    return _VekReadMacRegister32Value(hw->adapter, reg);
}

void lorvex_write_reg(lorvex_hw* hw, uint32_t reg, uint32_t value) {
    (void)_VekWriteRepeatedMacRegister32(hw->adapter, reg, value);
}

bool lorvex_read_data(lorvex_hw* hw, uint32_t reg, uint32_t* value) {
    return _VekReadConfirmedMacRegister32(hw->adapter, reg, value) == VEK_SUCCESS;
}

uint32_t lorvex_read_confirmed_reg(lorvex_hw* hw, uint32_t reg) {
    uint32_t value = 0;
    (void)lorvex_read_data(hw, reg, &value);
    return value;
}

bool lorvex_try_read_reg(lorvex_hw* hw, uint32_t reg, uint32_t* value) {
    uint32_t found = UINT32_MAX;
    // All ones fails here even when the read itself reported success, and *value then keeps what
    // the caller put there.
    if (!lorvex_read_data(hw, reg, &found) || found == UINT32_MAX) return false;
    *value = found;
    return true;
}

bool lorvex_try_write_reg(lorvex_hw* hw, uint32_t reg, uint32_t value) {
    return VekWriteMacRegister32(hw->adapter, reg, value) == VEK_SUCCESS;
}

void lorvex_set_reg_bits(lorvex_hw* hw, uint32_t reg, uint32_t bits) {
    // The other bits are written back as they were read, so nobody else may change the register
    // between the two accesses.
    lorvex_write_reg(hw, reg, lorvex_read_reg(hw, reg) | bits);
}

void lorvex_clear_reg_bits(lorvex_hw* hw, uint32_t reg, uint32_t bits) {
    lorvex_write_reg(hw, reg, lorvex_read_reg(hw, reg) & ~bits);
}

void lorvex_free_lock_bits(lorvex_hw* hw, uint32_t reg, uint32_t bits) {
    ChangeSharedBits(hw, reg, bits, 0);
}

void lorvex_change_pins(lorvex_hw* hw, uint32_t clear, uint32_t set) {
    ChangeSharedBits(hw, LORVEX_PINS, clear, set);
    lorvex_flush(hw);
}

void lorvex_flush(lorvex_hw* hw) { lorvex_read_reg(hw, LORVEX_STATUS); }

uint16_t lorvex_read_pci_cfg(lorvex_hw* hw, uint32_t offset) {
    return _VekReadPciConfig16(hw->adapter, offset);
}

void lorvex_write_pci_cfg(lorvex_hw* hw, uint32_t offset, uint16_t value) {
    (void)_VekWritePciConfig16(hw->adapter, offset, value);
}

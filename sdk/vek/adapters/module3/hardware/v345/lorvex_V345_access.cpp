#include "module3/hardware/v345/lorvex_V345_access.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/phy/lorvex_i2c.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"
#include "module3/hardware/v345/lorvex_V345_firmware.h"

namespace {

constexpr uint32_t SIDEBAND_CONTROL = 0x11144;
constexpr BIT_FIELD SIDEBAND_DEVICE = Bits(31, 28);  // as written
constexpr uint32_t SIDEBAND_BUSY = 1u << 31;         // as read
constexpr BIT_FIELD SIDEBAND_ERROR_CODE = Bits(27, 20);
constexpr BIT_FIELD SIDEBAND_FAILED = Bits(19, 18);
constexpr uint32_t SIDEBAND_DATA = 0x11148;

constexpr uint32_t MDIO_DATA = 0x4260;
constexpr BIT_FIELD MDIO_DATA_READ = Bits(31, 16);
constexpr uint32_t MDIO_READ_22 = 0x5800'0000;  // these two with the start bit
constexpr uint32_t MDIO_WRITE_22 = 0x5400'0000;
constexpr BIT_FIELD MDIO_PHY = Bits(25, 21);
constexpr BIT_FIELD MDIO_REGISTER_22 = Bits(20, 16);

// Of LORVEX_PINS. Pin 0 tells of a module in the cage, pin 1 switches the I2C lines.
constexpr uint32_t PIN1_NATIVE = 1u << 17;
constexpr uint32_t PIN0_NATIVE = 1u << 16;
constexpr uint32_t PIN1_OUTPUT = 1u << 9;
constexpr uint32_t PIN0_OUTPUT = 1u << 8;
constexpr uint32_t PIN1_HIGH = 1u << 1;

constexpr uint32_t BOTH_PHYS = LORVEX_RESOURCE_PHY1 | LORVEX_RESOURCE_PHY0;
constexpr uint32_t kTokenTries = 999;

// `written` is null for a read.
lorvex_status RunSidebandAccess(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                const uint32_t* written, const char* function) {
    lorvex_status status = lorvex_mvrx_wait(hw, nullptr);
    if (status != LORVEX_SUCCESS) return status;
    if (!lorvex_try_write_reg(hw, SIDEBAND_CONTROL, PutBits(reg, SIDEBAND_DEVICE, device)) ||
        (written != nullptr && !lorvex_try_write_reg(hw, SIDEBAND_DATA, *written))) {
        return LORVEX_FAIL_PHY;
    }
    uint32_t control = 0;
    status = lorvex_mvrx_wait(hw, &control);
    if (GetBits(control, SIDEBAND_FAILED) == 0) return status;
    return VekTraceFailure(
        LORVEX_FAIL_PHY, VEK_TRACE_HARDWARE_CODE, "%s: Failed to %s, error %x\n\n", function,
        written != nullptr ? "write" : "read", GetBits(control, SIDEBAND_ERROR_CODE));
}

bool RunClause22Cycle(lorvex_hw* hw, uint32_t operation, uint32_t reg) {
    const uint32_t command = PutBits(operation, MDIO_PHY, hw->phy.mdio_addr);
    return lorvex_run_mdio_cycle(hw, PutBits(command, MDIO_REGISTER_22, reg));
}

// Whatever the reason for a refusal, it is reported as that of the semaphore.
template <typename Access>
lorvex_status WithPhyAndToken(lorvex_hw* hw, Access access) {
    const uint32_t resources = hw->phy.phy_sync_mask | LORVEX_RESOURCE_PHY_TOKEN;
    if (hw->mac.ops.acquire_swfw_sync(hw, resources) != LORVEX_SUCCESS)
        return LORVEX_FAIL_SEMAPHORE;
    const lorvex_status status = access();
    hw->mac.ops.release_swfw_sync(hw, resources);
    return status;
}

}  // namespace

lorvex_status lorvex_mvrx_wait(lorvex_hw* hw, uint32_t* control) {
    uint32_t value = 0;
    const bool idle = VekPoll(POLL_ORDER::READ_THEN_PAUSE, 100, 10, [&] {
        return lorvex_try_read_reg(hw, SIDEBAND_CONTROL, &value) && (value & SIDEBAND_BUSY) == 0;
    });
    if (control != nullptr) *control = value;
    return idle ? LORVEX_SUCCESS : lorvex_fail(LORVEX_FAIL_PHY, "Wait timed out\n");
}

lorvex_status lorvex_read_mvrx_sb_reg_v345(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                           uint32_t* value) {
    const char* const function = __func__;
    return lorvex_with_resources(hw, BOTH_PHYS, [&] {
        const lorvex_status status = RunSidebandAccess(hw, reg, device, nullptr, function);
        if (status != LORVEX_SUCCESS) return status;
        return lorvex_read_data(hw, SIDEBAND_DATA, value) ? LORVEX_SUCCESS : LORVEX_FAIL_PHY;
    });
}

lorvex_status lorvex_write_mvrx_sb_reg_v345(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                            uint32_t value) {
    const char* const function = __func__;
    return lorvex_with_resources(
        hw, BOTH_PHYS, [&] { return RunSidebandAccess(hw, reg, device, &value, function); });
}

lorvex_status lorvex_acquire_swfw_sync_V345a(lorvex_hw* hw, uint32_t resources) {
    VekTraceEntry();
    const uint32_t bits = resources & ~LORVEX_RESOURCE_PHY_TOKEN;
    for (uint32_t i = 0; i < kTokenTries; i++) {
        lorvex_status status = bits != 0 ? lorvex_acquire_swfw_sync_V344(hw, bits) : LORVEX_SUCCESS;
        if (status != LORVEX_SUCCESS || bits == resources) return status;
        status = lorvex_get_phy_token(hw);
        if (status == LORVEX_SUCCESS) return status;
        // The token's owner may need these bits before it can give it up.
        if (bits != 0) lorvex_release_swfw_sync_V344(hw, bits);
        if (status != LORVEX_FAIL_TOKEN_BUSY) return status;
    }
    return LORVEX_FAIL_TOKEN_BUSY;
}

void lorvex_release_swfw_sync_V345a(lorvex_hw* hw, uint32_t resources) {
    VekTraceEntry();
    if (resources & LORVEX_RESOURCE_PHY_TOKEN) {
        // Once more after a failure, or the other port would find the token busy.
        if (lorvex_put_phy_token(hw) != LORVEX_SUCCESS) (void)lorvex_put_phy_token(hw);
    }
    const uint32_t bits = resources & ~LORVEX_RESOURCE_PHY_TOKEN;
    if (bits != 0) lorvex_release_swfw_sync_V344(hw, bits);
}

lorvex_status lorvex_acquire_swfw_sync_V345em(lorvex_hw* hw, uint32_t resources) {
    VekTraceEntry();
    const lorvex_status status = lorvex_acquire_swfw_sync_V344(hw, resources);
    if (status != LORVEX_SUCCESS) return status;
    if (resources & LORVEX_RESOURCE_I2C) lorvex_set_i2c_mux_v345em(hw, true);
    return LORVEX_SUCCESS;
}

void lorvex_release_swfw_sync_V345em(lorvex_hw* hw, uint32_t resources) {
    VekTraceEntry();
    if (resources & LORVEX_RESOURCE_I2C) lorvex_set_i2c_mux_v345em(hw, false);
    lorvex_release_swfw_sync_V344(hw, resources);
}

void lorvex_set_i2c_mux_v345em(lorvex_hw* hw, bool on) {
    if (hw->bus.lan_id == 0) return;
    lorvex_change_pins(hw, PIN1_HIGH, on ? PIN1_HIGH : 0);
}

void lorvex_init_sdp_pins_v345em(lorvex_hw* hw) {
    const bool has_switch = hw->bus.lan_id != 0;
    lorvex_change_pins(hw, PIN0_NATIVE | PIN0_OUTPUT | (has_switch ? PIN1_NATIVE | PIN1_HIGH : 0),
                       has_switch ? PIN1_OUTPUT : 0);
}

lorvex_status lorvex_read_phy_reg_v345a(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                        uint16_t* value) {
    VekTraceEntry();
    return WithPhyAndToken(hw,
                           [&] { return hw->phy.ops.read_phy_reg_mdi(hw, reg, device, value); });
}

lorvex_status lorvex_write_phy_reg_v345a(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                         uint16_t value) {
    VekTraceEntry();
    return WithPhyAndToken(hw,
                           [&] { return hw->phy.ops.write_phy_reg_mdi(hw, reg, device, value); });
}

lorvex_status lorvex_read_phy_reg_mdi_22(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                         uint16_t* value) {
    if (!RunClause22Cycle(hw, MDIO_READ_22, reg)) {
        return lorvex_fail(LORVEX_FAIL_PHY, "PHY read command did not complete.\n");
    }
    uint32_t data = 0;
    if (!lorvex_read_data(hw, MDIO_DATA, &data)) return LORVEX_FAIL_PHY;
    *value = static_cast<uint16_t>(GetBits(data, MDIO_DATA_READ));
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_phy_reg_mdi_22(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                          uint16_t value) {
    if (!lorvex_try_write_reg(hw, MDIO_DATA, value)) return LORVEX_FAIL_PHY;
    if (RunClause22Cycle(hw, MDIO_WRITE_22, reg)) return LORVEX_SUCCESS;
    return lorvex_fail(LORVEX_FAIL_PHY, "PHY write cmd didn't complete\n");
}

lorvex_status lorvex_read_phy_reg_v345em(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                         uint16_t* value) {
    return LORVEX_NOT_IMPLEMENTED;
}

lorvex_status lorvex_write_phy_reg_v345em(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                          uint16_t value) {
    return LORVEX_NOT_IMPLEMENTED;
}

lorvex_status lorvex_update_phy_reg(lorvex_hw* hw, uint32_t reg, uint32_t device, uint16_t clear,
                                    uint16_t set) {
    uint16_t value = 0;
    const lorvex_status status = hw->phy.ops.read_phy_reg(hw, reg, device, &value);
    if (status != LORVEX_SUCCESS) return status;
    return hw->phy.ops.write_phy_reg(hw, reg, device, (value & ~clear) | set);
}

lorvex_status lorvex_read_i2c_combined_v345em(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                              uint16_t* value) {
    return lorvex_read_i2c_combined_generic_int(hw, device, reg, value, true);
}

lorvex_status lorvex_read_i2c_combined_unlocked_v345em(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                                       uint16_t* value) {
    return lorvex_read_i2c_combined_generic_int(hw, device, reg, value, false);
}

lorvex_status lorvex_write_i2c_combined_v345em(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                               uint16_t value) {
    return lorvex_write_i2c_combined_generic_int(hw, device, reg, value, true);
}

lorvex_status lorvex_write_i2c_combined_unlocked_v345em(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                                        uint16_t value) {
    return lorvex_write_i2c_combined_generic_int(hw, device, reg, value, false);
}

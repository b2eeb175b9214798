/*
 * Finds out what kind of link a V128 board has, sets it up, checks it and reads bytes from a
 * pluggable module. The device ID, the type of PHY and the link mode in LORVEX_AUTONEG_CONTROL
 * together decide the media, speeds and physical layer. Setup narrows the advertised speeds and
 * then restarts the link, and a later check polls the PHY, where it is an nl one, before the MAC.
 * Module reads go through the nl PHY's own I2C registers while the semaphore of that port is held.
 */
#include "module3/hardware/v128/lorvex_V128_link.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "vek/pci_ids.h"

namespace {

// In LORVEX_AUTONEG_CONTROL.
constexpr BIT_FIELD ADVERTISE_10G = Bits(31, 31);
constexpr BIT_FIELD ADVERTISE_1G = Bits(30, 30);
// Three bits, so 3, 5 and 7 can turn up too. They count as having no known speed or layer.
constexpr BIT_FIELD LINK_MODE = Bits(15, 13);
constexpr uint32_t LINK_MODE_1G = 0;
constexpr uint32_t LINK_MODE_10G = 1;
constexpr uint32_t LINK_MODE_1G_NEGOTIATED = 2;
constexpr uint32_t LINK_MODE_BACKPLANE = 4;
constexpr uint32_t LINK_MODE_BACKPLANE_AND_1G = 6;
constexpr BIT_FIELD PMA_1G_IS_KX = Bits(9, 9);
constexpr BIT_FIELD PMA_10G = Bits(8, 7);
constexpr uint32_t PMA_10G_KX4 = 1;
constexpr uint32_t PMA_10G_CX4 = 2;

constexpr uint32_t LINKS_AT_10G = 1u << 29;  // in LORVEX_LINKS

// In the nl PHY's PMA/PMD.
constexpr uint32_t NL_ADAPTATION = 0xC00C;
constexpr uint16_t NL_ADAPTATION_RUNNING = 1u << 0;
constexpr uint32_t NL_I2C_COMMAND = 0xC30A;  // the device's address above the offset
// This is the lowest bit of the address byte, as on the I2C bus, so device addresses have to be
// even. Reading offset 0x14 of device 0xA0 sends 0xA114.
constexpr uint16_t NL_I2C_COMMAND_READ = 1u << 8;
constexpr uint32_t NL_I2C_DATA = 0xC30B;  // in the high byte
constexpr uint32_t NL_I2C_STATUS = 0xC30C;
constexpr BIT_FIELD NL_I2C_STATUS_STATE = Bits(1, 0);
constexpr uint16_t NL_I2C_PASSED = 1;
constexpr uint16_t NL_I2C_BUSY = 3;
constexpr uint32_t NL_LINK = 0xC79F;  // latched: the second read counts
constexpr uint16_t NL_LINK_UP = 1u << 0;

constexpr uint32_t AUTONEG_STATUS = 1;
constexpr uint16_t AUTONEG_STATUS_READY = 1u << 5 | 1u << 2;  // complete, link

// SFP modules answer here with their identification data, and at 0xA2 with the SFF-8472 monitoring
// data.
constexpr uint8_t MODULE_EEPROM = 0xA0;
constexpr uint8_t MODULE_MONITOR = 0xA2;

// At 100 ms a poll, negotiation gets about 4.5 s and the ready check about 5 s. Module reads keep
// their own pace: 100 polls of 10 ms, about 1 s.
constexpr uint32_t kLinkPollUs = 100'000;
constexpr uint32_t kNegotiationPolls = 45;
constexpr uint32_t kReadyPolls = 50;
constexpr uint32_t kSettleMs = 50;
constexpr uint32_t kI2cPolls = 100;
constexpr uint32_t kI2cPollUs = 10'000;

struct ROLE {
    uint16_t DeviceId;
    uint32_t Media;
    uint32_t Layer;  // none: by the link mode or the module
};

constexpr ROLE kRoles[] = {
    {VEK_DEVICE_V128_K1, LORVEX_MEDIA_BACKPLANE, LORVEX_LAYER_NONE},
    {VEK_DEVICE_V128_K2, LORVEX_MEDIA_BACKPLANE, LORVEX_LAYER_NONE},
    {VEK_DEVICE_V128_F1, LORVEX_MEDIA_FIBER, LORVEX_LAYER_10GBASE_SR},
    {VEK_DEVICE_V128_F2, LORVEX_MEDIA_FIBER, LORVEX_LAYER_10GBASE_SR},
    {VEK_DEVICE_V128_F3, LORVEX_MEDIA_FIBER, LORVEX_LAYER_10GBASE_SR},
    {VEK_DEVICE_V128_P1, LORVEX_MEDIA_FIBER, LORVEX_LAYER_NONE},
    {VEK_DEVICE_V128_D1, LORVEX_MEDIA_FIBER, LORVEX_LAYER_PASSIVE_CABLE},
    {VEK_DEVICE_V128_F4, LORVEX_MEDIA_FIBER, LORVEX_LAYER_10GBASE_LR},
    {VEK_DEVICE_V128_T1, LORVEX_MEDIA_COPPER, LORVEX_LAYER_NONE},
    {VEK_DEVICE_V128_T2, LORVEX_MEDIA_COPPER, LORVEX_LAYER_NONE},
    {VEK_DEVICE_V128_C1, LORVEX_MEDIA_CX4, LORVEX_LAYER_NONE},
    {VEK_DEVICE_V128_C2, LORVEX_MEDIA_CX4, LORVEX_LAYER_NONE},
};

ROLE RoleOf(const lorvex_hw* hw) {
    for (const ROLE& role : kRoles) {
        if (role.DeviceId == hw->device_id) return role;
    }
    // An unlisted device is no error here. It gets unknown media and no fixed layer, which leaves
    // the layer to the link mode or the module.
    return {hw->device_id, LORVEX_MEDIA_UNKNOWN, LORVEX_LAYER_NONE};
}

bool HasCopperPhy(const lorvex_hw* hw) {
    return hw->phy.type == LORVEX_PHY_TNX || hw->phy.type == LORVEX_PHY_OTHER_COPPER;
}

bool NegotiatesOnBackplane(uint32_t control) {
    const uint32_t mode = GetBits(control, LINK_MODE);
    return mode == LINK_MODE_BACKPLANE || mode == LINK_MODE_BACKPLANE_AND_1G;
}

uint32_t LayerOfLinkMode(uint32_t control) {
    if (NegotiatesOnBackplane(control)) {
        // Each advertised speed adds its layer, so the result can hold both, or be 0 when neither
        // bit is set.
        return (GetBits(control, ADVERTISE_1G) ? LORVEX_LAYER_1000BASE_KX : 0) |
               (GetBits(control, ADVERTISE_10G) ? LORVEX_LAYER_10GBASE_KX4 : 0);
    }
    const uint32_t mode = GetBits(control, LINK_MODE);
    if (mode == LINK_MODE_1G || mode == LINK_MODE_1G_NEGOTIATED) {
        return GetBits(control, PMA_1G_IS_KX) ? LORVEX_LAYER_1000BASE_KX : LORVEX_LAYER_1000BASE_BX;
    }
    if (mode != LINK_MODE_10G) return LORVEX_LAYER_NONE;
    // The PMA field counts only in the fixed 10G mode. A value other than CX4 or KX4 gives no
    // layer.
    if (GetBits(control, PMA_10G) == PMA_10G_CX4) return LORVEX_LAYER_10GBASE_CX4;
    return GetBits(control, PMA_10G) == PMA_10G_KX4 ? LORVEX_LAYER_10GBASE_KX4 : LORVEX_LAYER_NONE;
}

uint32_t LayerOfModule(uint32_t module_type) {
    if (module_type == LORVEX_MODULE_V128_PASSIVE) return LORVEX_LAYER_PASSIVE_CABLE;
    if (module_type == LORVEX_MODULE_V128_SR) return LORVEX_LAYER_10GBASE_SR;
    return module_type == LORVEX_MODULE_V128_LR ? LORVEX_LAYER_10GBASE_LR : LORVEX_LAYER_NONE;
}

// 0 when it cannot be read.
uint16_t PhyRegister(lorvex_hw* hw, uint32_t reg, uint32_t device) {
    uint16_t value = 0;
    (void)hw->phy.ops.read_phy_reg(hw, reg, device, &value);
    return value;
}

bool IsNlLinkUp(lorvex_hw* hw) {
    const uint16_t link = PhyRegister(hw, NL_LINK, LORVEX_MMD_PMA_PMD);
    const uint16_t adaptation = PhyRegister(hw, NL_ADAPTATION, LORVEX_MMD_PMA_PMD);
    // The link bit alone is not enough: while adaptation is still running the link counts as down.
    // A link register that cannot be read gives 0 and counts as down too.
    return (link & NL_LINK_UP) && !(adaptation & NL_ADAPTATION_RUNNING);
}

// Asks once, and with `wait` again after each pause. An answer after the last pause comes too late.
template <typename Ask>
bool AwaitLink(const lorvex_hw* hw, bool wait, Ask is_up) {
    bool up = is_up();
    if (!wait) return up;
    // With link_up_polls at 3 it asks up to four times over 300 ms, but only the first three
    // answers can give true. With 0 the result is false even if the link is up.
    for (uint32_t polls = 0; polls < hw->mac.link_up_polls; ++polls) {
        if (up) return true;
        VekDelayMicroseconds(kLinkPollUs);
        up = is_up();
    }
    return false;
}

// Under the PHY's semaphore. The message carries the name of `function`.
lorvex_status FetchModuleByte(lorvex_hw* hw, uint8_t device_address, uint8_t offset, uint8_t* value,
                              const char* function = __builtin_FUNCTION()) {
    // The registers used below belong to the nl PHY, so another type is turned away before any
    // access.
    if (hw->phy.type != LORVEX_PHY_NL) return LORVEX_FAIL_PHY;
    const lorvex_phy_ops& ops = hw->phy.ops;
    // Without the command, status and data would be those of the byte before.
    if (ops.write_phy_reg_mdi(hw, NL_I2C_COMMAND, LORVEX_MMD_PMA_PMD,
                              device_address << 8 | offset | NL_I2C_COMMAND_READ) !=
        LORVEX_SUCCESS) {
        return LORVEX_FAIL_PHY;
    }
    // Only a state of passed leads on to the data. A timeout leaves it at busy, and a status read
    // that stores nothing gives 0, which ends the polling at once; both are reported as an absent
    // module.
    uint16_t state = 0;
    (void)VekPoll(POLL_ORDER::READ_THEN_PAUSE, kI2cPolls, kI2cPollUs, [&] {
        uint16_t status = 0;
        (void)ops.read_phy_reg_mdi(hw, NL_I2C_STATUS, LORVEX_MMD_PMA_PMD, &status);
        state = GetBits(status, NL_I2C_STATUS_STATE);
        return state != NL_I2C_BUSY;
    });
    if (state != NL_I2C_PASSED)
        return lorvex_fail(LORVEX_FAIL_MODULE_ABSENT, "EEPROM read did not pass.", function);
    // The byte is in the upper half: 0x4B00 gives 0x4B. *value is written only once this read has
    // succeeded.
    uint16_t data = 0;
    if (ops.read_phy_reg_mdi(hw, NL_I2C_DATA, LORVEX_MMD_PMA_PMD, &data) != LORVEX_SUCCESS)
        return LORVEX_FAIL_PHY;
    *value = data >> 8;
    return LORVEX_SUCCESS;
}

}  // namespace

uint32_t lorvex_get_media_type_V128(lorvex_hw* hw) {
    VekTraceEntry();
    // A copper PHY that was found outranks the device table, so the answer can change once
    // identify_phy has run.
    return HasCopperPhy(hw) ? LORVEX_MEDIA_COPPER : RoleOf(hw).Media;
}

uint32_t lorvex_get_supported_physical_layer_V128(lorvex_hw* hw) {
    VekTraceEntry();
    uint32_t layer = LayerOfLinkMode(lorvex_read_reg(hw, LORVEX_AUTONEG_CONTROL));
    (void)hw->phy.ops.identify_phy(hw);
    // identify_phy has just run, so the type is current. For copper the PHY decides alone, and
    // neither the link mode nor the device table counts.
    if (HasCopperPhy(hw)) return lorvex_get_copper_physical_layer(hw);
    if (hw->phy.type == LORVEX_PHY_NL) {
        (void)hw->phy.ops.identify_sfp(hw);
        layer = LayerOfModule(hw->phy.module_type);
    }
    // A layer fixed for the device outranks both the module and the link mode. VEK_DEVICE_V128_F4
    // reports LR whatever is plugged in, while VEK_DEVICE_V128_P1 has no fixed layer and goes by
    // its module.
    const uint32_t fixed = RoleOf(hw).Layer;
    return fixed != LORVEX_LAYER_NONE ? fixed : layer;
}

lorvex_status lorvex_get_link_capabilities_V128(lorvex_hw* hw, uint32_t* speeds, bool* autoneg) {
    VekTraceEntry();
    // The saved value is preferred because lorvex_setup_mac_link_V128 narrows the register itself.
    // After a setup for 10G only, the register no longer shows that the backplane can do 1G.
    const uint32_t control = hw->mac.saved_autoneg_control_valid
                                 ? hw->mac.saved_autoneg_control
                                 : lorvex_read_reg(hw, LORVEX_AUTONEG_CONTROL);
    const uint32_t mode = GetBits(control, LINK_MODE);
    *autoneg = NegotiatesOnBackplane(control) || mode == LINK_MODE_1G_NEGOTIATED;
    if (NegotiatesOnBackplane(control)) {
        *speeds = (GetBits(control, ADVERTISE_10G) ? LORVEX_SPEED_10G : 0) |
                  (GetBits(control, ADVERTISE_1G) ? LORVEX_SPEED_1G : 0);
    } else if (mode == LINK_MODE_1G || mode == LINK_MODE_1G_NEGOTIATED) {
        *speeds = LORVEX_SPEED_1G;
    } else if (mode == LINK_MODE_10G) {
        *speeds = LORVEX_SPEED_10G;
    } else {
        *speeds = LORVEX_SPEED_UNKNOWN;
        // Both outputs are already set at this point, so a caller that ignores the status finds an
        // unknown speed.
        return LORVEX_FAIL_LINK_SETUP;
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_setup_mac_link_V128(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    const uint32_t control = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    uint32_t capabilities = LORVEX_SPEED_UNKNOWN;
    bool autoneg = false;
    (void)lorvex_get_link_capabilities(hw, &capabilities, &autoneg);
    // Only speeds that were asked for and are possible remain. With none left, or with
    // capabilities that could not be read, the call fails before the link is disturbed.
    speeds &= capabilities;
    if (speeds == LORVEX_SPEED_UNKNOWN) return LORVEX_FAIL_LINK_SETUP;
    if (NegotiatesOnBackplane(control)) {
        // Asking for 1G where both are possible clears the 10G bit and sets the 1G bit. Outside
        // the backplane modes nothing is advertised here, and the link is just restarted as it is
        // configured.
        uint32_t wanted = PutBits(control, ADVERTISE_10G, (speeds & LORVEX_SPEED_10G) != 0);
        wanted = PutBits(wanted, ADVERTISE_1G, (speeds & LORVEX_SPEED_1G) != 0);
        if (wanted != control) {
            // Given the value from before the change, so this has to come ahead of the write.
            lorvex_keep_autoneg_control(hw, control, 0);
            lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL, wanted);
        }
    }
    return lorvex_start_mac_link_V128(hw, wait);
}

lorvex_status lorvex_setup_copper_link_V128(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    // The PHY is set up before the MAC link restarts. The PHY's status is the one returned, and a
    // MAC failure is dropped.
    const lorvex_status status = hw->phy.ops.setup_phy_link_speed(hw, speeds, wait);
    (void)lorvex_start_mac_link_V128(hw, wait);
    return status;
}

lorvex_status lorvex_start_mac_link_V128(lorvex_hw* hw, bool wait) {
    VekTraceEntry();
    const uint32_t control = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL, control | LORVEX_AUTONEG_CONTROL_RESTART);
    lorvex_status status = LORVEX_SUCCESS;
    // Only the backplane modes are waited for. In the other modes `wait` makes no difference here.
    if (wait && NegotiatesOnBackplane(control) &&
        !VekPoll(POLL_ORDER::READ_THEN_PAUSE, kNegotiationPolls, kLinkPollUs, [&] {
            return lorvex_read_reg(hw, LORVEX_LINKS) & LORVEX_LINKS_AUTONEG_COMPLETE;
        })) {
        status = lorvex_fail(LORVEX_FAIL_AUTONEG, "Autonegotiation did not complete.");
    }
    // The pause applies after a timeout as well, so each call takes at least 50 ms, with or
    // without `wait`.
    VekDelayMilliseconds(kSettleMs);
    return status;
}

lorvex_status lorvex_check_mac_link_V128(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait) {
    VekTraceEntry();
    // The read just below is thrown away to clear the latch, so the first answer that counts shows
    // the link as it is now.
    if (hw->phy.type == LORVEX_PHY_NL) {
        (void)PhyRegister(hw, NL_LINK, LORVEX_MMD_PMA_PMD);
        *link_up = AwaitLink(hw, wait, [&] { return IsNlLinkUp(hw); });
        // With the PHY's link down the MAC is not asked and *speed is left untouched, so the
        // caller has to give it a value beforehand or look at *link_up first.
        if (!*link_up) return LORVEX_SUCCESS;
    }
    uint32_t links = 0;
    *link_up = AwaitLink(hw, wait, [&] {
        // The last value read is kept for the speed below. With the link down that speed means
        // nothing, as a clear 10G bit reads as 1G.
        links = lorvex_read_reg(hw, LORVEX_LINKS);
        return (links & LORVEX_LINKS_UP) != 0;
    });
    *speed = links & LINKS_AT_10G ? LORVEX_SPEED_10G : LORVEX_SPEED_1G;
    // On this device the MAC's word is not enough and the PHY has to confirm it. That can add
    // about 5 s, even when `wait` is false.
    if (hw->device_id == VEK_DEVICE_V128_T2 && *link_up)
        *link_up = lorvex_validate_link_ready(hw) == LORVEX_SUCCESS;
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_validate_link_ready(lorvex_hw* hw) {
    VekTraceEntry();
    // Other devices pass at once, without touching the PHY.
    if (hw->device_id != VEK_DEVICE_V128_T2 ||
        VekPoll(POLL_ORDER::READ_THEN_PAUSE, kReadyPolls, kLinkPollUs, [&] {
            // Both bits are needed, 0x24 in all. A link without finished negotiation, 0x04, keeps
            // the polling going.
            return (PhyRegister(hw, AUTONEG_STATUS, LORVEX_MMD_AUTONEG) & AUTONEG_STATUS_READY) ==
                   AUTONEG_STATUS_READY;
        })) {
        return LORVEX_SUCCESS;
    }
    return lorvex_fail(LORVEX_FAIL_LINK_SETUP, "Link was indicated but link is down");
}

lorvex_status lorvex_read_i2c_phy_V128(lorvex_hw* hw, uint8_t device_address, uint8_t offset,
                                       uint8_t* value) {
    VekTraceEntry();
    // An odd LAN ID means the second port, whose PHY has a semaphore of its own.
    const bool second_port =
        GetBits(lorvex_read_reg(hw, LORVEX_STATUS), LORVEX_STATUS_LAN_ID) % 2 != 0;
    const uint32_t resource = second_port ? LORVEX_RESOURCE_PHY1 : LORVEX_RESOURCE_PHY0;
    if (hw->mac.ops.acquire_swfw_sync(hw, resource) != LORVEX_SUCCESS) return LORVEX_FAIL_SEMAPHORE;
    // The result is held until the semaphore has been released, so every way out of
    // FetchModuleByte, failures included, gives it back.
    const lorvex_status status = FetchModuleByte(hw, device_address, offset, value);
    hw->mac.ops.release_swfw_sync(hw, resource);
    return status;
}

lorvex_status lorvex_read_i2c_eeprom_V128(lorvex_hw* hw, uint8_t offset, uint8_t* value) {
    return lorvex_read_i2c_phy_V128(hw, MODULE_EEPROM, offset, value);
}

lorvex_status lorvex_read_i2c_sff8472_V128(lorvex_hw* hw, uint8_t offset, uint8_t* value) {
    return lorvex_read_i2c_phy_V128(hw, MODULE_MONITOR, offset, value);
}

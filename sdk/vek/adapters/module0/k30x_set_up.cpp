#include "module0/k30x_set_up.h"

#include "module0/eeprom/k30x_eeprom_detection.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac_defaults.h"
#include "module0/hardware/common/dovra_mailbox.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/k365/dovra_K365.h"
#include "module0/hardware/k365/dovra_K365_i2c.h"
#include "module0/hardware/k365/dovra_K365_phy.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "module0/hardware/k365/dovra_K365_sync.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_status.h"
#include "module0/k30x_adapter.h"
#include "module0/traffic/k30x_security.h"
#include "module0/traffic/k30x_steering.h"
#include "module0/traffic/k30x_time_sync.h"
#include "traffic/offload_defaults.h"
#include "vek/pci.h"

namespace {

// What the PHY of a QXV8 or QXV9 shows there when the chipset has a second pair of queues.
constexpr uint32_t PHY_FEATURE_PAGE = 0x308;
constexpr uint32_t PHY_FEATURES = 19;
constexpr uint16_t kFeaturesWithTwoQueues[] = {0x3C7, 0x1FF};

constexpr VEK_CAPABILITY_MASK kSecondReceiveChecksum = 0x40;
constexpr VEK_CAPABILITY_MASK kBasicCapabilities =
    VEK_CAPABILITY_TSO | kSecondReceiveChecksum | VEK_CAPABILITY_RX_CHECKSUM |
    VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_IPV4_CHECKSUM;

// Without mapped registers the hardware code sets no operation up, and its workarounds call those
// of the PHY without a look.
void InstallUnreachablePhy(dovra_hw* hw) {
    dovra_init_phy_ops_generic(hw);
    dovra_phy_ops& ops = hw->phy.ops;
    ops.read_reg = ops.read_reg_locked =
        ops.read_reg_page = [](dovra_hw*, uint32_t, uint16_t*) { return DOVRA_FAIL_CONFIG; };
    ops.write_reg = ops.write_reg_locked =
        ops.write_reg_page = [](dovra_hw*, uint32_t, uint16_t) { return DOVRA_FAIL_CONFIG; };
}

void InitWithoutPhy(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    dovra_hw* hw = _VekK30xHw(handle);
    (void)dovra_setup_init_funcs(hw, false);
    (void)dovra_init_mac_params(hw);
    // The NVM tells the size of a flash. In a chipset the flash is looked for first.
    const bool needs_nvm = (flags & VEK_INIT_SHADOW_RAM) != 0 ||
                           ((flags & VEK_INIT_FLASH) != 0 && !K30xIsChipset(handle->MacType));
    if (needs_nvm) _VekK30xRefreshNvmParameters(handle);
}

// The board has an M88 in place of the K364's own PHY, and no semaphore for it.
void InitK364Board(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    dovra_hw* hw = _VekK30xHw(handle);
    InitWithoutPhy(handle, flags);
    if ((flags & VEK_INIT_TRANSMIT_RECEIVE) == 0) return;
    (void)dovra_init_phy_params(hw);
    hw->phy.ops.acquire = nullptr;
    hw->phy.ops.release = nullptr;
    (void)dovra_get_phy_id(hw);
    if (hw->phy.id == VEK_PHY_ID_M88_CD0) hw->phy.ops.check_polarity = dovra_check_polarity_m88;
}

// The hardware code's own set-up refuses an adapter without mapped registers.
void InitThroughConfigSpace(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    (void)dovra_setup_init_funcs(hw, true);
    dovra_init_mac_ops_generic(hw);
    dovra_init_phy_ops_generic(hw);
    dovra_init_nvm_ops_generic(hw);
    dovra_init_mbx_ops_generic(hw);
    if (handle->MacType >= K30X_K461) {
        dovra_init_function_pointers_k461(hw);
    } else {
        dovra_init_function_pointers_K365(hw);
    }
    (void)dovra_init_mac_params(hw);
    (void)dovra_init_nvm_params(hw);
    (void)dovra_init_phy_params(hw);
    (void)dovra_init_mbx_params(hw);
}

void InitProduct(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    dovra_hw* hw = _VekK30xHw(handle);
    if ((flags & VEK_INIT_EXCLUSIVE) == 0) {
        VekDebugPrint(VEK_TRACE_INIT, "Disabling phy reset due to no unload driver init flag\n");
        hw->phy.link_setup_disabled = true;
    }
    if ((flags & VEK_INIT_TRANSMIT_RECEIVE) == 0) {
        InitWithoutPhy(handle, flags);
        if (!K30xIsChipset(handle->MacType)) _VekK30xInstallPhyOverrides(handle);
    } else if ((flags & VEK_INIT_REGISTERS_BY_CONFIG_SPACE) != 0 && handle->MacType >= K30X_K330) {
        InitThroughConfigSpace(handle);
    } else {
        (void)dovra_setup_init_funcs(hw, true);
    }
}

// The older controllers keep something else in that byte.
bool UsesSgmii(dovra_hw* hw) { return hw->mac.type >= dovra_K365 && dovra_sgmii_active_K365(hw); }

void InstallPhyRegisterAccess(dovra_hw* hw) {
    dovra_phy_ops& ops = hw->phy.ops;
    if (UsesSgmii(hw) && !dovra_sgmii_uses_mdio_K365(hw)) {
        ops.read_reg = dovra_read_phy_reg_sgmii_K365;
        ops.write_reg = dovra_write_phy_reg_sgmii_K365;
    } else if ((hw->mac.type == dovra_K461 || hw->mac.type == dovra_K462) && !UsesSgmii(hw)) {
        ops.read_reg = dovra_read_phy_reg_nz52t;
        ops.write_reg = dovra_write_phy_reg_nz52t;
    } else if (hw->mac.type >= dovra_K330 && hw->mac.type <= dovra_K462) {
        ops.read_reg = dovra_read_phy_reg_K330;
        ops.write_reg = dovra_write_phy_reg_K330;
    } else {
        ops.read_reg = dovra_read_phy_reg_ovq;
        ops.write_reg = dovra_write_phy_reg_ovq;
    }
}

struct QUEUE_COUNTS {
    uint32_t Transmit;
    uint32_t Receive;
};

bool ChipsetHasSecondQueues(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    if ((flags & VEK_INIT_TRANSMIT_RECEIVE) == 0) return false;
    if (_VekK30xHw(handle)->phy.type == dovra_phy_yal) return false;
    uint16_t features = 0;
    (void)VekReadPhyRegister16Ex(handle, PHY_FEATURE_PAGE, PHY_FEATURES, &features);
    return features == kFeaturesWithTwoQueues[0] || features == kFeaturesWithTwoQueues[1];
}

QUEUE_COUNTS CountQueues(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    const VEK_MAC_TYPE index = handle->MacType;
    const uint16_t id = handle->Ids.DeviceId;
    if (id == VEK_DEVICE_QXV10_T2 || id == VEK_DEVICE_QXV10_T3 || id == VEK_DEVICE_ZWB1_T5 ||
        id == VEK_DEVICE_ZWB1_T6) {
        return {1, 1};
    }
    if (K30xIsOneOf(index, K30X_QXV8, K30X_QXV9)) {
        return ChipsetHasSecondQueues(handle, flags) ? QUEUE_COUNTS{2, 2} : QUEUE_COUNTS{1, 1};
    }
    if (index == K30X_K364 || K30xIsChipset(index) || index == K30X_K462) return {2, 2};
    if (index >= K30X_K361 && index < K30X_K365) return {2, 1};
    if (K30xIsOneOf(index, K30X_K365, K30X_K461)) return {4, 4};
    if (K30xIsOneOf(index, K30X_K330, K30X_K475, K30X_K476)) return {8, 8};
    if (index == K30X_K366) return {16, 16};
    return {1, 1};
}

}  // namespace

VEK_STATUS _VekK30xInitSharedCode(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    dovra_hw* hw = _VekK30xHw(handle);
    if (hw->hw_addr == nullptr) InstallUnreachablePhy(hw);
    if (hw->device_id == VEK_DEVICE_K364_B1) {
        InitK364Board(handle, flags);
    } else {
        InitProduct(handle, flags);
    }
    if (K30xIsChipset(handle->MacType)) {
        hw->phy.ops.acquire = dovra_acquire_swflag_qxv8lan_zr;
        hw->phy.ops.release = dovra_release_swflag_qxv8lan_zr;
    }
    return VEK_SUCCESS;
}

void _VekK30xInstallPhyOverrides(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    (void)dovra_get_phy_id(hw);
    dovra_phy_ops& ops = hw->phy.ops;
    ops.read_i2c_byte = dovra_read_i2c_byte_generic;
    ops.write_i2c_byte = dovra_write_i2c_byte_generic;
    ops.acquire = dovra_acquire_phy_K365;
    ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    ops.release = dovra_release_phy_K365;

    uint32_t control = dovra_read_reg(hw, DOVRA_CTRL_EXT);
    if (UsesSgmii(hw)) {
        ops.phy_hw_reset = dovra_phy_hw_reset_sgmii_K365;
        control |= DOVRA_CTRL_EXT_I2C_ENABLE;
    } else {
        ops.phy_hw_reset = dovra_phy_hw_reset_generic;
        control &= ~DOVRA_CTRL_EXT_I2C_ENABLE;
    }
    dovra_write_reg(hw, DOVRA_CTRL_EXT, control);
    InstallPhyRegisterAccess(hw);
}

void _VekK30xEnablePciCommand(VEK_ADAPTER_HANDLE handle) {
    const bool with_ports = VekIsPortIoAllowed() && handle->MacType >= K30X_K304;
    (void)VekUpdatePciCommandRegister(&handle->Location, with_ports);
}

VEK_STATUS _VekK30xGetBusInfo(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    (void)dovra_get_bus_info(hw);
    if (handle->MacType < K30X_K365) {
        hw->bus.func = static_cast<uint16_t>(PciFunction(handle->Location.Slot));
    }
    return VEK_SUCCESS;
}

void _VekK30xSetQueueCounts(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    const QUEUE_COUNTS counts = CountQueues(handle, flags);
    _VekK30xInterface(handle)->TxQueueCount = counts.Transmit;
    _VekK30xInterface(handle)->RxQueueCount = counts.Receive;
}

VEK_STATUS _VekK30xInitializeCapabilities(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = VekGetMacType(handle);
    if (index < K30X_K361) return VEK_NOT_IMPLEMENTED;
    VEK_CAPABILITY_MASK mask = kBasicCapabilities;
    if (K30xIsOneOf(index, K30X_QXV10, K30X_ZWB1, K30X_ZWB2, K30X_K366)) {
        mask |= VEK_CAPABILITY_LINKSEC;
    }
    if (index == K30X_K366) mask |= VEK_CAPABILITY_IPSEC | VEK_CAPABILITY_BCN;
    if (K30xIsOneOf(index, K30X_K364, K30X_QXV10)) mask |= VEK_CAPABILITY_TIME_SYNC;
    if (index == K30X_K366 || index >= K30X_K330) {
        mask |= VEK_CAPABILITY_TIME_SYNC | VEK_CAPABILITY_TIME_SYNC_ROLES;
    }
    if (index >= K30X_K330) {
        mask |= VEK_CAPABILITY_RSS | VEK_CAPABILITY_FIVE_TUPLE | VEK_CAPABILITY_SCTP_RX_CRC |
                VEK_CAPABILITY_SCTP_TX_CRC;
    }
    if (K30xIsOneOf(index, K30X_K330, K30X_K475, K30X_K476)) mask |= VEK_CAPABILITY_FIVE_TUPLE_OLD;
    handle->Capabilities = mask;
    return VEK_SUCCESS;
}

void _VekK30xInitDefaultOffloads(VEK_ADAPTER_HANDLE handle) {
    const auto has = [&](VEK_CAPABILITY_MASK bit) { return VekIsCapabilitySupported(handle, bit); };
    if (has(VEK_CAPABILITY_TSO)) (void)_VekInitializeTsoConfiguration(handle);
    if (has(VEK_CAPABILITY_LINKSEC)) (void)_VekK30xSetDefaultLinkSecConfiguration(handle);
    if (has(VEK_CAPABILITY_IPSEC)) (void)_VekInitializeIpSecConfiguration(handle);
    if (has(VEK_CAPABILITY_FIVE_TUPLE)) (void)_VekK30xSetDefaultTupleFilterConfiguration(handle);
    if (has(VEK_CAPABILITY_TIME_SYNC)) (void)_VekK30xSetDefaultTimeSyncConfiguration(handle);
}

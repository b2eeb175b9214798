#include "module5/phy/brenq_phy.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_link_commands.h"
#include "module5/hardware/brenq_mdio.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_phy_registers.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/phy/brenq_i2c.h"
#include "vek/os.h"
#include "vek/pci_ids.h"

namespace {

// PHY types, numbered as the firmware does.
constexpr uint32_t kType1GbCopper = 18;
constexpr uint32_t kType10GbCopper = 19;
constexpr uint32_t kType25GbBackplane = 31;

constexpr uint32_t kLibraryPhyType = 5;  // the same for the whole family
constexpr uint32_t kMdioModeWithoutPhy = 2;

constexpr uint32_t kBasicDevice = 1;
constexpr uint32_t kIdHighRegister = 2;
constexpr uint32_t kIdLowRegister = 3;

constexpr uint8_t kDebugMode = 0x10;
constexpr uint8_t kDebugModeWithoutLinkManagement = 0x30;

template <typename Value>
struct TYPE_RANGE {
    uint32_t First;
    uint32_t Last;
    Value Answer;
};

constexpr TYPE_RANGE<BRENQ_PHY_ACCESS_MODE> kAccessModes[] = {
    {0, 1, BRENQ_PHY_CLAUSE_22},   {2, 11, BRENQ_PHY_CLAUSE_45},  {17, 18, BRENQ_PHY_CLAUSE_22},
    {19, 26, BRENQ_PHY_CLAUSE_45}, {30, 34, BRENQ_PHY_CLAUSE_45},
};

constexpr uint32_t kSfpCopper = 0;
constexpr uint32_t kSfpOther = 1;
constexpr uint32_t kSfpUnknown = 3;

constexpr TYPE_RANGE<uint32_t> kSfpTypes[] = {
    {1, 4, kSfpOther},   {10, 11, kSfpCopper}, {12, 13, kSfpOther}, {17, 19, kSfpCopper},
    {20, 21, kSfpOther}, {22, 24, kSfpCopper}, {25, 30, kSfpOther},
};

template <typename Value, size_t N>
Value ByPhyType(VEK_ADAPTER_HANDLE handle, const TYPE_RANGE<Value> (&ranges)[N], Value otherwise) {
    const uint32_t type = _VekBrenqInterface(handle)->ExternalPhyType;
    for (const TYPE_RANGE<Value>& range : ranges) {
        if (type >= range.First && type <= range.Last) return range.Answer;
    }
    return otherwise;
}

VEK_STATUS SetUpPinsWithoutPhy(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t port = 0; port < BRENQ_MDIO_PORTS; port++) {
        (void)_VekBrenqSetI2CPins(handle, port, BRENQ_I2C_PINS_MODE_2_SETUP,
                                  MaxBits(BRENQ_I2C_PINS_MODE_2_SETUP));
    }
    return VEK_SUCCESS;
}

VEK_STATUS StorePhyAddresses(VEK_ADAPTER_HANDLE handle) {
    const uint8_t mdio_port = brenq_mdio_port(_VekBrenqHw(handle));
    for (uint8_t port = 0; port < BRENQ_MAX_PORTS; port++) {
        const VEK_STATUS status = VekTraceFailure(
            _VekBrenqGetExternalPhyAddress(handle, mdio_port, port,
                                           &handle->ExternalPhyAddresses[port]),
            VEK_TRACE_INIT, "ERROR: Get external PHY address failed for port %d\n", port);
        if (status == VEK_REGISTERS_UNREACHABLE) return status;
    }
    return VEK_SUCCESS;
}

// Cut to the size of its field, a number would name another register.
bool FitsIntoFrame(BRENQ_PHY_ACCESS_MODE mode, uint32_t device, uint32_t reg) {
    if (mode == BRENQ_PHY_CLAUSE_22) return reg <= MaxBits(BRENQ_MDIO_COMMAND_TARGET);
    return device <= MaxBits(BRENQ_MDIO_COMMAND_TARGET) &&
           reg <= MaxBits(BRENQ_MDIO_COMMAND_ADDRESS);
}

// `access` gets whether the PHY speaks clause 22, and its address.
template <typename Access>
VEK_STATUS AccessRegister(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                          VEK_DEBUG_MASK category, Access access) {
    BRENQ_PHY_ACCESS_MODE mode = BRENQ_PHY_ACCESS_UNKNOWN;
    const VEK_STATUS status = _VekBrenqGetPhyAccessMode(handle, &mode);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, category, "ERROR: unidentified phy access mode.\n");
    }
    if (!FitsIntoFrame(mode, device, reg)) return VEK_INVALID_PHY_REGISTER;
    const uint8_t phy = handle->ExternalPhyAddresses[handle->ExternalPhyIndex];
    const brenq_status result = access(mode == BRENQ_PHY_CLAUSE_22, phy);
    return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_INVALID_PHY_REGISTER;
}

}  // namespace

void _VekBrenqTracePhyEntry(const char* function) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", function);
}

VEK_STATUS _VekBrenqFillExternalPhyInfo(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    handle->ExternalPhyInfoValid = 0;
    if (brenq->Hw.function_capabilities.mdio_port_mode == kMdioModeWithoutPhy) {
        return SetUpPinsWithoutPhy(handle);
    }
    VEK_STATUS status = _VekBrenqGetExternalPhyType(handle, &brenq->ExternalPhyType);
    if (status == VEK_SUCCESS) status = StorePhyAddresses(handle);
    if (status != VEK_SUCCESS) return status;
    handle->ExternalPhyIndex = _VekBrenqGetPortNumber(handle);
    (void)_VekBrenqGetPhyId(handle, &brenq->ExternalPhyId);
    handle->ExternalPhyInfoValid = 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetExternalPhyType(VEK_ADAPTER_HANDLE handle, uint32_t* type) {
    _VekBrenqTracePhyEntry();
    switch (handle->Ids.DeviceId) {
        case VEK_DEVICE_R862_T1:
        case VEK_DEVICE_R862_T2:
        case VEK_DEVICE_R863_T2:
            *type = kType10GbCopper;
            return VEK_SUCCESS;
        case VEK_DEVICE_R863_T1:
            *type = kType1GbCopper;
            return VEK_SUCCESS;
    }
    if (!_VekBrenqHasQlxPhy(handle)) return VEK_INVALID_PARAMETER;
    *type = kType25GbBackplane;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetExternalPhyAddress(VEK_ADAPTER_HANDLE handle, uint8_t mdio_port,
                                          uint8_t port, uint32_t* address) {
    _VekBrenqTracePhyEntry();
    if (mdio_port >= BRENQ_MDIO_PORTS || port >= BRENQ_MAX_PORTS) return VEK_INVALID_PARAMETER;
    uint32_t addresses = 0;
    if (brenq_read_confirmed(_VekBrenqHw(handle), BRENQ_PHY_ADDRESSES(mdio_port), &addresses) !=
        BRENQ_SUCCESS) {
        return VEK_REGISTERS_UNREACHABLE;
    }
    *address = BRENQ_PHY_ADDRESS_OF(addresses, port);
    return VEK_SUCCESS;
}

bool _VekBrenqHasQlxPhy(VEK_ADAPTER_HANDLE handle) {
    return handle->Ids.DeviceId == VEK_DEVICE_R864_P1 || handle->Ids.DeviceId == VEK_DEVICE_R864_P2;
}

VEK_STATUS _VekBrenqGetPhyAccessMode(VEK_ADAPTER_HANDLE handle, BRENQ_PHY_ACCESS_MODE* mode) {
    _VekBrenqTracePhyEntry();
    *mode = ByPhyType(handle, kAccessModes, BRENQ_PHY_ACCESS_UNKNOWN);
    if (*mode != BRENQ_PHY_ACCESS_UNKNOWN) return VEK_SUCCESS;
    return VekTraceFailure(VEK_NOT_SUPPORTED_IN_MODE, BRENQ_TRACE_PHY,
                           "ERROR: unidentified phy type.\n");
}

uint32_t _VekBrenqGetPortNumber(VEK_ADAPTER_HANDLE handle) { return _VekBrenqHw(handle)->port; }

uint32_t _VekBrenqGetPhyType(VEK_ADAPTER_HANDLE handle) { return kLibraryPhyType; }

uint32_t _VekBrenqGetSfpType(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    return ByPhyType(handle, kSfpTypes, kSfpUnknown);
}

uint32_t _VekBrenqGetPhyAddress(VEK_ADAPTER_HANDLE handle) {
    for (const uint32_t known : handle->ExternalPhyAddresses) {
        if (known != 0) return handle->ExternalPhyAddresses[handle->ExternalPhyIndex];
    }
    uint32_t address = 0;
    (void)_VekBrenqGetExternalPhyAddress(handle, brenq_mdio_port(_VekBrenqHw(handle)),
                                         handle->ExternalPhyIndex, &address);
    return address;
}

VEK_STATUS _VekBrenqSetPhyAddress(VEK_ADAPTER_HANDLE handle, uint32_t address) {
    for (uint8_t port = 0; port < BRENQ_MAX_PORTS; port++) {
        if (handle->ExternalPhyAddresses[port] != address) continue;
        handle->ExternalPhyIndex = port;
        return VEK_SUCCESS;
    }
    return VEK_INVALID_PARAMETER;
}

VEK_STATUS _VekBrenqReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                        uint16_t* value) {
    brenq_hw* hw = _VekBrenqHw(handle);
    return AccessRegister(handle, device, reg, VEK_TRACE_PHY_READ, [&](bool c22, uint8_t phy) {
        return c22 ? brenq_read_phy_register_c22(hw, reg, phy, value)
                   : brenq_read_phy_register_c45(hw, device, reg, phy, value);
    });
}

VEK_STATUS _VekBrenqWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                         uint16_t value) {
    brenq_hw* hw = _VekBrenqHw(handle);
    return AccessRegister(handle, device, reg, VEK_TRACE_PHY_WRITE, [&](bool c22, uint8_t phy) {
        return c22 ? brenq_write_phy_register_c22(hw, reg, phy, value)
                   : brenq_write_phy_register_c45(hw, device, reg, phy, value);
    });
}

VEK_STATUS _VekBrenqReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value) {
    return _VekBrenqReadPhyRegister16Ex(handle, kBasicDevice, reg, value);
}

VEK_STATUS _VekBrenqWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value) {
    return _VekBrenqWritePhyRegister16Ex(handle, kBasicDevice, reg, value);
}

VEK_STATUS _VekBrenqGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    uint16_t high = 0;
    uint16_t low = 0;
    if (_VekBrenqReadPhyRegister16(handle, kIdHighRegister, &high) == VEK_SUCCESS &&
        _VekBrenqReadPhyRegister16(handle, kIdLowRegister, &low) == VEK_SUCCESS) {
        *id = uint32_t{high} << 16 | low;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqSetPhyDebugMode(VEK_ADAPTER_HANDLE handle, uint8_t enable,
                                    uint8_t stop_link_management) {
    _VekBrenqTracePhyEntry();
    VekDebugPrint(BRENQ_TRACE_PHY, "%s PHY Debug mode.\n", enable == 1 ? "Enabling" : "Disabling");
    uint8_t flags = enable == 1 ? kDebugMode : 0;
    if (stop_link_management == 1) flags = kDebugModeWithoutLinkManagement;
    const auto send = [&] {
        return _VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED, [&] {
            return brenq_aq_set_phy_debug(_VekBrenqHw(handle), flags);
        });
    };
    const VEK_STATUS status = send();
    // Left in this mode, the port would stay without a link.
    return status != VEK_SUCCESS && flags == 0 ? send() : status;
}

VEK_STATUS _VekBrenqTakePhyFromFirmware(VEK_ADAPTER_HANDLE handle, uint8_t stop_link_management) {
    VEK_STATUS status = VekTraceFailure(
        VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE), BRENQ_TRACE_PHY,
        "ERROR: Failed to get NVM ownership (to arbitrate PHY flash access).\n");
    if (status != VEK_SUCCESS) return status;
    status = _VekBrenqSetPhyDebugMode(handle, 1, stop_link_management);
    if (status != VEK_SUCCESS && !handle->PhyFlash.Owned) {
        (void)_VekBrenqSetPhyDebugMode(handle, 0, 0);  // only the answer may have been lost
        (void)VekReleaseFlashOwnership(handle);
    }
    return VekTraceFailure(status, BRENQ_TRACE_PHY,
                           "ERROR: Failed to turn off FW link management.\n");
}

VEK_STATUS _VekBrenqAcquirePhyFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    return _VekBrenqTakePhyFromFirmware(handle, 1);
}

VEK_STATUS _VekBrenqReleasePhyFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    const VEK_STATUS status = VekTraceFailure(
        VekReleaseFlashOwnership(handle), BRENQ_TRACE_PHY,
        "ERROR: Failed to release NVM ownership (to arbitrate PHY flash access).\n");
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(_VekBrenqSetPhyDebugMode(handle, 0, 0), BRENQ_TRACE_PHY,
                           "ERROR: Failed to turn on FW link management.\n");
}

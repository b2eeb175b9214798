#include "module1/k20x_phy.h"

#include "registers/register_paths.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t MDI_WRITE = 1;
constexpr uint32_t MDI_READ = 2;
constexpr uint32_t kMdiPolls = 100;
constexpr uint32_t kMdiPollUs = 20;

constexpr uint32_t PHY_ID_HIGH = 2;
constexpr uint32_t PHY_ID_LOW = 3;
constexpr uint32_t INTEGRATED_PHY_LEDS = 25;
constexpr uint16_t INTEGRATED_LEDS_ON = 0x55;
constexpr uint32_t PHY_SPECIAL = 27;
constexpr BIT_FIELD SPECIAL_TELLS_MAC_TYPE = Bits(15, 15);
constexpr uint16_t SPECIAL_LED_ON = 4;
constexpr uint16_t SPECIAL_LED_OFF = 5;
constexpr uint16_t SPECIAL_EARLY_LED_OFF = 7;

constexpr uint32_t kPhyType = 1;

constexpr struct {
    uint32_t PhyId;
    uint32_t Controller;
} kControllersByPhy[] = {
    {VEK_PHY_ID_FAST_FIRST, 0x0E}, {VEK_PHY_ID_FAST_SECOND, 0x0E}, {VEK_PHY_ID_FAST_THIRD, 0x0E},
    {VEK_PHY_ID_YAL_FIRST, 0x0F},  {VEK_PHY_ID_YAL_SECOND, 0x10},
};

uint32_t GetPhyAddress(VEK_ADAPTER_HANDLE handle) {
    return _VekK20xGetMediaType(handle) == VEK_MEDIA_FIBER ? 0 : 1;
}

VEK_STATUS GetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    if (!_VekIsAdapterHandleValid(handle) || id == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t high = 0;
    uint16_t low = 0;
    const VEK_STATUS status = VekReadPhyRegister16(handle, PHY_ID_HIGH, &high);
    const VEK_STATUS second = VekReadPhyRegister16(handle, PHY_ID_LOW, &low);
    *id = uint32_t{high} << 16 | low;
    return VekFirstFailure(status, second);
}

// A larger number would run into the PHY's address and the opcode.
bool IsPhyRegister(uint32_t reg) { return reg <= MaxBits(K20X_MDI_REGISTER); }

VEK_STATUS ReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle) || value == nullptr) return VEK_INVALID_PARAMETER;
    if (!IsPhyRegister(reg)) return VEK_INVALID_PHY_REGISTER;
    return _VekK20xMdioCtrl(handle, MDI_READ, GetPhyAddress(handle), reg, 0, value);
}

VEK_STATUS WritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (!IsPhyRegister(reg)) return VEK_INVALID_PHY_REGISTER;
    uint16_t unused = 0;
    return _VekK20xMdioCtrl(handle, MDI_WRITE, GetPhyAddress(handle), reg, value, &unused);
}

VEK_STATUS SetLed(VEK_ADAPTER_HANDLE handle, uint8_t on) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    bool integrated = false;
    const VEK_STATUS status = _VekK20xFindIntegratedPhy(handle, &integrated);
    if (status != VEK_SUCCESS) return status;
    if (integrated) {
        return VekWritePhyRegister16(handle, INTEGRATED_PHY_LEDS, on != 0 ? INTEGRATED_LEDS_ON : 0);
    }
    const uint16_t off = IsEarlyK20x(handle) ? SPECIAL_EARLY_LED_OFF : SPECIAL_LED_OFF;
    return VekWritePhyRegister16(handle, PHY_SPECIAL, (on & 1) != 0 ? SPECIAL_LED_ON : off);
}

}  // namespace

void _VekK20xFillPhySlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->SetLed = SetLed;
    table->GetPhyAddress = GetPhyAddress;
    table->GetPhyId = GetPhyId;
    table->ReadPhyRegister16 = ReadPhyRegister16;
    table->ReadPhyRegister16Ex = _VekGenericReadPhyRegister16Ex;
    table->WritePhyRegister16 = WritePhyRegister16;
    table->WritePhyRegister16Ex = _VekGenericWritePhyRegister16Ex;
    table->GetMediaType = _VekK20xGetMediaType;
    table->GetPhyType = [](VEK_ADAPTER_HANDLE) { return kPhyType; };
}

VEK_STATUS _VekK20xMdioCtrl(VEK_ADAPTER_HANDLE handle, uint32_t opcode, uint32_t phy, uint32_t reg,
                            uint16_t data, uint16_t* answer) {
    uint32_t control = PutBits(PutBits(0u, K20X_MDI_OPCODE, opcode), K20X_MDI_PHY, phy);
    control = PutBits(PutBits(control, K20X_MDI_REGISTER, reg), K20X_MDI_DATA, data);
    const VEK_STATUS status = VekWriteMacRegister32(handle, K20X_MDI_CONTROL, control);
    const bool ready = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kMdiPolls, kMdiPollUs, [&] {
        control = _VekReadMacRegister32Value(handle, K20X_MDI_CONTROL);
        return GetBits(control, K20X_MDI_READY) != 0 && control != UINT32_MAX;  // a lost read
    });
    *answer = static_cast<uint16_t>(GetBits(control, K20X_MDI_DATA));
    if (status != VEK_SUCCESS || ready) return status;
    return VekTraceFailure(VEK_TIMEOUT, VEK_TRACE_PHY_READ | VEK_TRACE_PHY_WRITE,
                           "_VekK20xMdioCtrl: PHY operation timed out!!!\n");
}

// Through the public operations, which trace the access.
uint16_t _VekK20xReadPhy(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    uint16_t value = 0;
    (void)VekReadPhyRegister16(handle, reg, &value);
    return value;
}

void _VekK20xWritePhy(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value) {
    (void)VekWritePhyRegister16(handle, reg, value);
}

VEK_STATUS _VekK20xChangePhy(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t cleared,
                             uint16_t set) {
    uint16_t value = 0;
    const VEK_STATUS status = VekReadPhyRegister16(handle, reg, &value);
    return status != VEK_SUCCESS ? status
                                 : VekWritePhyRegister16(handle, reg, (value & ~cleared) | set);
}

uint32_t _VekK20xGetMediaType(VEK_ADAPTER_HANDLE handle) {
    const bool fiber = handle->Ids.SubsystemVendorId == VEK_SUBVENDOR_K200_F1 &&
                       handle->Ids.SubsystemId == VEK_SUBSYSTEM_K200_F1;
    return fiber ? VEK_MEDIA_FIBER : VEK_MEDIA_COPPER;
}

VEK_STATUS _VekK20xFindIntegratedPhy(VEK_ADAPTER_HANDLE handle, bool* integrated) {
    uint32_t id = 0;
    const VEK_STATUS status = GetPhyId(handle, &id);
    *integrated = id == VEK_PHY_ID_FAST_FIRST || id == VEK_PHY_ID_FAST_SECOND;
    return status;
}

bool _VekK20xHasIntegratedPhy(VEK_ADAPTER_HANDLE handle) {
    bool integrated = false;
    return _VekK20xFindIntegratedPhy(handle, &integrated) == VEK_SUCCESS && integrated;
}

void _VekK20xRefineMacTypeByPhy(VEK_ADAPTER_HANDLE handle) {
    if (GetBits(_VekK20xReadPhy(handle, PHY_SPECIAL), SPECIAL_TELLS_MAC_TYPE) == 0) return;
    uint32_t id = 0;
    (void)GetPhyId(handle, &id);
    for (const auto& row : kControllersByPhy) {
        if (row.PhyId == id) handle->MacType = VekMakeMacType(VEK_MODULE_K20X, row.Controller);
    }
}

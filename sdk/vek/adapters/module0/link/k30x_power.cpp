#include "module0/link/k30x_power.h"

#include <algorithm>
#include <iterator>

#include "module0/hardware/common/dovra_registers.h"
#include "module0/hardware/k365/dovra_K365_eee.h"
#include "module0/hardware/k365/dovra_K365_phy.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_filters.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_link.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/phy/k30x_phy.h"

namespace {

constexpr uint32_t EEE_CONTROL = 0xE30;
constexpr uint32_t EEE_SETUP = 0xE34;

struct EEE_FIELD {
    uint32_t Number;
    uint32_t Register;
    BIT_FIELD Bits;
    bool ReadOnly = false;
};

// clang-format off
constexpr EEE_FIELD kEeeFields[] = {
    {1, EEE_CONTROL, Bits(16, 16)},
    {2, EEE_CONTROL, Bits(17, 17)},
    {3, EEE_CONTROL, Bits(18, 18)},
    {4, EEE_CONTROL, Bits(19, 19)},
    {5, EEE_CONTROL, Bits(28, 28)},
    {6, EEE_CONTROL, Bits(29, 29), true},
    {7, EEE_CONTROL, Bits(31, 31), true},
    {8, EEE_CONTROL, Bits(30, 30), true},
    {9, EEE_SETUP, Bits(15, 8)},
    {10, EEE_SETUP, Bits(7, 0)},
    {11, EEE_SETUP, Bits(21, 16)},
    {12, EEE_SETUP, Bits(22, 22)},
    {13, EEE_SETUP, Bits(23, 23)},
    {14, EEE_SETUP, Bits(25, 24)},
    {15, EEE_SETUP, Bits(31, 26)},
};
// clang-format on

// Field 10 is written twice, and field 9 stays as it is.
constexpr struct {
    uint32_t Field;
    uint32_t Value;
} kEeeDefaults[] = {{10, 33}, {10, 60}, {11, 0}, {12, 1}, {13, 1}, {14, 3}, {15, 2}};

constexpr uint8_t MMD_NEGOTIATION = 7;
constexpr uint16_t EEE_ADVERTISEMENT = 60;
constexpr uint16_t EEE_ADVERTISEMENT_100_AND_1000 = 0x6;

constexpr uint32_t PACKET_BUFFER_CONTROL = 0x100C;
constexpr uint32_t PACKET_BUFFER_CONTROL_K1 = 0x1'0000;

constexpr uint32_t CTRL_EXT_LINKSEC_CLOCK_OFF = 0x1000;

// Both registers are always read, and written, together.
struct EEE_REGISTERS {
    explicit EEE_REGISTERS(VEK_ADAPTER_HANDLE handle)
        : Control(_VekReadMacRegister32Value(handle, EEE_CONTROL)),
          Setup(_VekReadMacRegister32Value(handle, EEE_SETUP)) {}

    uint32_t& Holding(const EEE_FIELD& field) {
        return field.Register == EEE_CONTROL ? Control : Setup;
    }

    uint32_t Control;
    uint32_t Setup;
};

const EEE_FIELD* FindEeeField(uint32_t number) {
    const EEE_FIELD* field = std::ranges::find(kEeeFields, number, &EEE_FIELD::Number);
    return field != std::end(kEeeFields) ? field : nullptr;
}

uint32_t ReceiveAddressAt(uint32_t entry) {
    return entry < 16 ? DOVRA_RECEIVE_ADDRESSES + 8 * entry
                      : DOVRA_RECEIVE_ADDRESSES_FROM_16 + 8 * (entry - 16);
}

// The broadcast address goes into the entry behind the last one that the library counts.
void ValidateReceiveAddresses(VEK_ADAPTER_HANDLE handle) {
    const uint32_t count = VekGetReceiveAddressCount(handle);
    _VekK30xWriteRegister(handle, ReceiveAddressAt(count), UINT32_MAX);
    _VekK30xWriteRegister(handle, ReceiveAddressAt(count) + 4, UINT16_MAX);
    for (uint32_t entry = 0; entry <= count; ++entry) {
        _VekK30xSetBits(handle, ReceiveAddressAt(entry) + 4, DOVRA_RECEIVE_ADDRESS_VALID);
    }
}

}  // namespace

VEK_STATUS _VekK30xSetEeeField(VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t value) {
    EEE_REGISTERS registers(handle);
    const EEE_FIELD* found = FindEeeField(field);
    if (found == nullptr || found->ReadOnly) return VEK_INVALID_PARAMETER;
    registers.Holding(*found) = PutBits(registers.Holding(*found), found->Bits, value);
    _VekK30xWriteRegister(handle, EEE_SETUP, registers.Setup);
    _VekK30xWriteRegister(handle, EEE_CONTROL, registers.Control);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xGetEeeField(VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t* value) {
    EEE_REGISTERS registers(handle);
    const EEE_FIELD* found = FindEeeField(field);
    if (found == nullptr || value == nullptr) return VEK_INVALID_PARAMETER;
    *value = GetBits(registers.Holding(*found), found->Bits);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetEeeDefaults(VEK_ADAPTER_HANDLE handle) {
    for (const auto& row : kEeeDefaults) (void)_VekK30xSetEeeField(handle, row.Field, row.Value);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xReadEeeAdvertisement(VEK_ADAPTER_HANDLE handle, uint8_t* advertised) {
    (void)_VekK30xInitPhyParamsIfNeeded(handle);
    uint16_t value = 0;
    if (advertised == nullptr || dovra_read_xmdio_reg(_VekK30xHw(handle), EEE_ADVERTISEMENT,
                                                      MMD_NEGOTIATION, &value) != DOVRA_SUCCESS) {
        return VEK_INVALID_PARAMETER;
    }
    *advertised = (value & EEE_ADVERTISEMENT_100_AND_1000) != 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetEee(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    dovra_hw* hw = _VekK30xHw(handle);
    hw->dev_spec.K365.eee_disabled = enable == 0;
    if (handle->MacType == K30X_K476) {
        (void)_VekK30xInitPhyParamsIfNeeded(handle);  // not every outside PHY has it
        (void)dovra_set_eee_k476(hw, true, true);
    } else {
        (void)dovra_set_eee_k475(hw, true, true);
    }
    return VEK_SUCCESS;
}

// Only a chipset LAN has K1. Its register is the connection switch of the later controllers.
VEK_STATUS _VekK30xSetK1(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!K30xIsChipset(handle->MacType)) return VEK_NOT_IMPLEMENTED;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "K1 %s\n", enable ? "enabled" : "disabled");
    const dovra_status status = dovra_configure_k1_qxv8lan(_VekK30xHw(handle), enable);
    return status == DOVRA_SUCCESS ? VEK_SUCCESS : VEK_INVALID_HANDLE;
}

VEK_STATUS _VekK30xSetK1Config(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!K30xIsChipset(handle->MacType)) return VEK_NOT_IMPLEMENTED;
    return _VekK30xChangeRegister(handle, PACKET_BUFFER_CONTROL, PACKET_BUFFER_CONTROL_K1,
                                  enable == 1 ? PACKET_BUFFER_CONTROL_K1 : 0);
}

VEK_STATUS _VekK30xSetJumboFrameWorkaround(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    const bool on = enable == 1;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Jumbo Frames workaround %s\n",
                  on ? "enabled" : "disabled");
    if (on) ValidateReceiveAddresses(handle);
    if (dovra_sdy_jumbo_workaround_qxv8lan(_VekK30xHw(handle), on) != DOVRA_SUCCESS) {
        return VEK_CONFIGURATION_FAILED;
    }
    (on ? _VekK30xSetBits : _VekK30xClearBits)(handle, DOVRA_CTRL_EXT, CTRL_EXT_LINKSEC_CLOCK_OFF);
    return VEK_SUCCESS;
}

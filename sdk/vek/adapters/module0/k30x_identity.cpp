#include "module0/k30x_identity.h"

#include <cstring>

#include "module0/eeprom/k30x_eeprom.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/dovra_api.h"
#include "module0/k30x_adapter.h"
#include "vek/pci_express.h"

namespace {

constexpr char kNoBoardNumber[] = "N/A";
constexpr uint32_t kShortBoardNumberSize = 11;

constexpr uint32_t SRIOV_FUNCTION_COUNT_DWORD = 92;

constexpr uint32_t CHIP_MARKS_LOW = 0x5B7C;
constexpr uint32_t CHIP_MARKS_HIGH = 0x5B80;
constexpr BIT_FIELD MARKS_9 = Bits(50, 50);
constexpr BIT_FIELD MARKS_8 = Bits(49, 43);
constexpr BIT_FIELD MARKS_7 = Bits(42, 36);
constexpr BIT_FIELD MARKS_5_AND_6 = Bits(35, 22);
constexpr BIT_FIELD MARKS_4 = Bits(21, 12);
constexpr BIT_FIELD MARKS_3 = Bits(11, 6);
constexpr BIT_FIELD MARKS_2 = Bits(5, 2);
constexpr BIT_FIELD MARKS_1 = Bits(1, 0);
constexpr BIT_FIELD SIGN = Bits(6, 6);  // of fields 7 and 8, once reversed
constexpr BIT_FIELD MAGNITUDE = Bits(5, 0);
constexpr uint32_t kLowestField2 = 6;
constexpr uint32_t kHighestField2 = 12;

// As an array, so that a K302's high word is found beside its low one.
uint32_t ReadAddressWord(dovra_hw* hw, uint32_t word) {
    return dovra_read_reg_array(hw, DOVRA_RECEIVE_ADDRESSES, word);
}

VEK_STATUS AskForRoom(uint32_t needed, uint32_t* length) {
    *length = needed;
    return VEK_NOT_ENOUGH_SPACE;
}

uint32_t Reversed(uint64_t marks, BIT_FIELD field) {
    return VekReverseBits(static_cast<uint32_t>(GetBits(marks, field)), field.High - field.Low + 1);
}

}  // namespace

VEK_STATUS _VekK30xReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    dovra_hw* hw = _VekK30xHw(handle);
    uint32_t low = ReadAddressWord(hw, 0);
    if (low == 0) {
        if (static_cast<uint16_t>(ReadAddressWord(hw, 1)) == 0) (void)_VekK30xReloadEeprom(handle);
        low = ReadAddressWord(hw, 0);
    }
    const uint64_t both = uint64_t{ReadAddressWord(hw, 1)} << 32 | low;
    for (uint32_t i = 0; i < sizeof hw->mac.addr; ++i) {
        address[i] = hw->mac.addr[i] = hw->mac.perm_addr[i] = static_cast<uint8_t>(both >> 8 * i);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    if (handle->MacType == K30X_K462 ||
        (handle->MacType == K30X_K461 && VekGetFlashAccessMode(handle) == K461_FLASH_ABSENT)) {
        if (*length < sizeof kNoBoardNumber) return AskForRoom(sizeof kNoBoardNumber, length);
        memcpy(text, kNoBoardNumber, sizeof kNoBoardNumber);
        return VEK_SUCCESS;
    }
    dovra_hw* hw = _VekK30xHw(handle);
    // An adapter that was opened neither for its EEPROM nor for a flash would give zeros.
    if (hw->nvm.ops.read == dovra_null_read_nvm) return VEK_EEPROM_READ_FAILED;
    const dovra_status status =
        dovra_read_pba_string(hw, reinterpret_cast<uint8_t*>(text), *length);
    if (status == DOVRA_SUCCESS) return VEK_SUCCESS;
    if (status == DOVRA_FAIL_NOT_SUPPORTED) return VEK_NOT_IMPLEMENTED;
    uint32_t needed = kShortBoardNumberSize;
    if (status == DOVRA_FAIL_NO_SPACE && dovra_read_pba_length(hw, &needed) == DOVRA_SUCCESS) {
        return AskForRoom(needed, length);
    }
    return VEK_EEPROM_READ_FAILED;
}

VEK_STATUS _VekK30xReadPciConfig(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    if (VekGetMacType(handle) != K30X_K366) return VEK_INVALID_PARAMETER;
    return VekReadPciExpressConfig32(handle->Location, SRIOV_FUNCTION_COUNT_DWORD, value);
}

VEK_STATUS _VekK30xGetPciExpressInfo(VEK_ADAPTER_HANDLE handle, VEK_PCI_EXPRESS_INFO* information) {
    if (VekGetMacType(handle) < K30X_K365) return VEK_NOT_IMPLEMENTED;
    uint64_t marks = _VekReadMacRegister32Value(handle, CHIP_MARKS_LOW);
    marks |= uint64_t{_VekReadMacRegister32Value(handle, CHIP_MARKS_HIGH)} << 32;
    if (marks == 0) return VEK_NOT_IMPLEMENTED;

    information->Raw = marks;
    information->Field1 = Reversed(marks, MARKS_1);
    information->Field2 = Reversed(marks, MARKS_2);
    information->Field3 = Reversed(marks, MARKS_3);
    information->Field4 = Reversed(marks, MARKS_4);
    information->Field5 = Reversed(marks, MARKS_5_AND_6) / 16;
    information->Field6 = Reversed(marks, MARKS_5_AND_6) % 16;
    information->Field7 = GetBits(Reversed(marks, MARKS_7), MAGNITUDE);
    information->Flag7 = GetBits(Reversed(marks, MARKS_7), SIGN);
    information->Field8 = GetBits(Reversed(marks, MARKS_8), MAGNITUDE);
    information->Flag8 = GetBits(Reversed(marks, MARKS_8), SIGN);
    information->Field9 = GetBits(marks, MARKS_9);
    if (information->Field2 < kLowestField2 || information->Field2 > kHighestField2) {
        return VEK_NOT_IMPLEMENTED;
    }
    information->Valid = 1;
    return VEK_SUCCESS;
}

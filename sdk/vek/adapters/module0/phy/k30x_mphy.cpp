#include "module0/phy/k30x_mphy.h"

#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"

namespace {

constexpr uint32_t MPHY_CONTROL = 0x24;
constexpr uint32_t MPHY_CONTROL_LEAVE_OPEN = 0x5000'0000;

// The script: its length in words, a spare word, then records of type, low half and high half.
constexpr uint32_t NVM_SCRIPT_POINTER = 0x27;
constexpr uint32_t SCRIPT_HEADER_WORDS = 2;
constexpr uint32_t RECORD_WORDS = 3;
constexpr uint16_t RECORD_ADDRESS = 9;
constexpr uint16_t RECORD_DATA = 900;
constexpr uint32_t ADDRESS_WITHOUT_WRITE_FLAG = 0xC000;  // both bits; they are no part of it

bool ReadWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    return VekReadEeprom16(handle, word, value) == VEK_SUCCESS;
}

bool ReadRecordValue(VEK_ADAPTER_HANDLE handle, uint32_t record, uint32_t* value) {
    uint16_t low = 0;
    uint16_t high = 0;
    if (!ReadWord(handle, record + 1, &low) || !ReadWord(handle, record + 2, &high)) return false;
    *value = uint32_t{high} << 16 | low;
    return true;
}

struct TARGET {
    uint32_t Address;
    bool WriteFlag;
};

TARGET TargetOf(uint32_t value) {
    if ((value & ADDRESS_WITHOUT_WRITE_FLAG) != ADDRESS_WITHOUT_WRITE_FLAG) return {value, true};
    return {value & ~ADDRESS_WITHOUT_WRITE_FLAG, false};
}

// The record behind an address is used up, whatever its type.
VEK_STATUS PlayScript(VEK_ADAPTER_HANDLE handle, uint32_t first, uint32_t end) {
    bool has_target = false;
    TARGET target = {};
    for (uint32_t record = first; record < end; record += RECORD_WORDS) {
        uint16_t type = 0;
        if (!ReadWord(handle, record, &type)) break;
        if (type != (has_target ? RECORD_DATA : RECORD_ADDRESS)) {
            has_target = false;
            continue;
        }
        uint32_t value = 0;
        if (!ReadRecordValue(handle, record, &value)) break;
        if (has_target) {
            const VEK_STATUS status =
                VekWriteMphyRegister(handle, target.Address, value, target.WriteFlag);
            if (status != VEK_SUCCESS) return status;
        } else {
            target = TargetOf(value);
            if (target.Address == MPHY_CONTROL_LEAVE_OPEN) {
                _VekK30xWriteRegister(handle, MPHY_CONTROL, MPHY_CONTROL_LEAVE_OPEN);
            }
        }
        has_target = !has_target;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteAndLeaveOpen(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value) {
    const VEK_STATUS status = VekWriteMphyRegister(handle, address, value, 0);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMacRegister32(handle, MPHY_CONTROL, MPHY_CONTROL_LEAVE_OPEN);
}

}  // namespace

VEK_STATUS _VekK30xReadMphyRegister(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value) {
    if (dovra_read_phy_reg_mphy(_VekK30xHw(handle), address, value) == DOVRA_SUCCESS) {
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_MPHY_READ_FAILED, VEK_TRACE_PHY_READ | VEK_TRACE_HARDWARE_CODE,
                           "Could not read mPHY data\n");
}

VEK_STATUS _VekK30xWriteMphyRegister(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value,
                                     uint8_t write_flag) {
    if (dovra_write_phy_reg_mphy(_VekK30xHw(handle), address, value, write_flag) == DOVRA_SUCCESS) {
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_MPHY_WRITE_FAILED, VEK_TRACE_PHY_WRITE | VEK_TRACE_HARDWARE_CODE,
                           "Could not write mPHY data\n");
}

VEK_STATUS _VekK30xSetMphyGbeMode(VEK_ADAPTER_HANDLE handle) {
    uint16_t pointer = 0;
    uint16_t length = 0;
    if (!ReadWord(handle, NVM_SCRIPT_POINTER, &pointer) || pointer == 0 || pointer == UINT16_MAX ||
        !ReadWord(handle, pointer, &length)) {
        return VEK_SUCCESS;
    }
    const uint32_t first = pointer + SCRIPT_HEADER_WORDS;
    return PlayScript(handle, first, first + length);
}

VEK_STATUS _VekK30xSetMphyQueltMode(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = VekWriteMphyRegister(handle, 0x4000'0015, 0x1306'1A20, 0);
    return status != VEK_SUCCESS ? status : WriteAndLeaveOpen(handle, 0x4000'0024, 0x1E00'001C);
}

VEK_STATUS _VekK30xSetMphyQueltLoopback(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = VekSetMphyQueltMode(handle);
    return status != VEK_SUCCESS ? status : WriteAndLeaveOpen(handle, 0x4000'0004, 0x0060'0770);
}

#include "module3/link/lorvex_bypass_adapter.h"

#include <iterator>

#include "adapter.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t READ_CONTROL = 0;
constexpr BIT_FIELD CONTROL_FIELDS[] = {Bits(1, 0), Bits(5, 4),   Bits(7, 6),
                                        Bits(9, 8), Bits(11, 10), Bits(13, 12)};
constexpr BIT_FIELD WATCHDOG_ENABLE = Bits(14, 14);
constexpr BIT_FIELD WATCHDOG_TIME = Bits(18, 16);

constexpr uint32_t SELECT_LOG = 0xA000'0100;
constexpr uint32_t READ_LOG = 0x8000'0100;
constexpr BIT_FIELD LOG_NEWEST = Bits(27, 20);
constexpr BIT_FIELD LOG_BASE = Bits(7, 0);

constexpr uint32_t STORE_BYTE = 0xA001'0000;
constexpr BIT_FIELD STORE_ADDRESS = Bits(15, 8);

// The log is a ring in the controller's EEPROM. An entry's flags are bits 31:24 of the
// little-endian number that it starts with.
constexpr uint32_t LAST_ENTRY = 43;
constexpr uint32_t ENTRY_BYTES = 5;
constexpr uint32_t ENTRY_FLAGS = 3;
constexpr uint8_t FLAG_END = 1u << 3;
constexpr uint8_t FLAG_RECORDED = 1u << 2;

constexpr uint32_t kEntriesPerCall = 43;
constexpr uint32_t kSettingOfNoBits = 4;

constexpr VEK_BYPASS_INFO kBoardOfV129 = {
    {{LORVEX_PINS, 0x1, 0x100}, {LORVEX_PINS, 0x80, 0x8000}, {LORVEX_PINS, 0x40, 0x4000}}, 1};
constexpr VEK_BYPASS_INFO kBoardOfV344 = {
    {{LORVEX_PINS, 0x8, 0x800}, {LORVEX_PINS, 0x2, 0x200}, {LORVEX_PINS, 0x1, 0x100}}, 1};

struct LOG_ENTRY {
    uint32_t Address;
    uint8_t Bytes[ENTRY_BYTES];
};

struct LOG {
    LOG_ENTRY Entries[kEntriesPerCall];  // the newest first
    uint32_t Count;
};

VEK_STATUS SetControl(VEK_ADAPTER_HANDLE handle, BIT_FIELD field, uint32_t bits) {
    const lorvex_status status =
        lorvex_bypass_set(_VekLorvexHw(handle), READ_CONTROL, PutBits(0u, field, MaxBits(field)),
                          PutBits(0u, field, bits));
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

VEK_STATUS Exchange(VEK_ADAPTER_HANDLE handle, uint32_t command, uint32_t* answer) {
    const lorvex_status status = lorvex_bypass_rw(_VekLorvexHw(handle), command, answer);
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : VEK_CONFIGURATION_FAILED;
}

VEK_STATUS ExchangeForLog(VEK_ADAPTER_HANDLE handle, uint32_t command, uint32_t* answer) {
    return VekTraceFailure(Exchange(handle, command, answer), VEK_TRACE_HARDWARE_CODE,
                           "Error in _VekLorvexClearBypassLog: lorvex_bypass_rw() failed ");
}

VEK_STATUS ReadEntry(VEK_ADAPTER_HANDLE handle, LOG_ENTRY* entry) {
    for (uint32_t i = 0; i < ENTRY_BYTES; i++) {
        if (lorvex_bypass_rd_eep(_VekLorvexHw(handle), entry->Address + i, &entry->Bytes[i]) !=
            LORVEX_SUCCESS) {
            return VekTraceFailure(
                VEK_EEPROM_READ_FAILED, VEK_TRACE_HARDWARE_CODE,
                "Error in _VekLorvexClearBypassLog: lorvex_bypass_rd_eep() failed ");
        }
    }
    return VEK_SUCCESS;
}

VEK_STATUS ReadLog(VEK_ADAPTER_HANDLE handle, LOG* log) {
    uint32_t answer = 0;
    VEK_STATUS status = ExchangeForLog(handle, SELECT_LOG, &answer);
    if (status == VEK_SUCCESS) status = ExchangeForLog(handle, READ_LOG, &answer);
    if (status != VEK_SUCCESS) return status;
    uint32_t index = GetBits(answer, LOG_NEWEST);
    if (index > LAST_ENTRY) return VEK_EEPROM_READ_FAILED;  // the clearing would hit other bytes

    for (LOG_ENTRY& entry : log->Entries) {
        entry.Address = GetBits(answer, LOG_BASE) + index * ENTRY_BYTES;
        status = ReadEntry(handle, &entry);
        if (status != VEK_SUCCESS) return status;
        if ((entry.Bytes[ENTRY_FLAGS] & (FLAG_END | FLAG_RECORDED)) != FLAG_RECORDED) break;
        log->Count++;
        index = index == 0 ? LAST_ENTRY : index - 1;
    }
    return VEK_SUCCESS;
}

}  // namespace

bool _VekLorvexIsBypassDevice(uint16_t device_id) {
    return device_id == VEK_DEVICE_V129_F1 || device_id == VEK_DEVICE_V344_T4;
}

void _VekLorvexInitBypassPinMap(VEK_ADAPTER_HANDLE handle) {
    if (!_VekLorvexIsBypassDevice(handle->Ids.DeviceId) || PciFunction(handle->Location.Slot) != 1)
        return;
    handle->Bypass.IsBypassAdapter = 1;
    if (handle->MacType == VEK_MAC_V129) handle->Bypass = kBoardOfV129;
    if (handle->MacType == VEK_MAC_V344) handle->Bypass = kBoardOfV344;
}

VEK_STATUS _VekLorvexSetBypassField(VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t setting) {
    if (field >= std::size(CONTROL_FIELDS) || setting > kSettingOfNoBits)
        return VEK_INVALID_PARAMETER;
    return SetControl(handle, CONTROL_FIELDS[field], setting == kSettingOfNoBits ? 0 : setting);
}

VEK_STATUS _VekLorvexGetBypassField(VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t* setting) {
    if (field >= std::size(CONTROL_FIELDS)) return VEK_INVALID_PARAMETER;
    uint32_t control = 0;
    const VEK_STATUS status = Exchange(handle, READ_CONTROL, &control);
    if (status != VEK_SUCCESS) return status;
    const uint32_t bits = GetBits(control, CONTROL_FIELDS[field]);
    *setting = bits == 0 && field != 0 ? kSettingOfNoBits : bits;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetBypassWatchdogTimeout(VEK_ADAPTER_HANDLE handle, uint32_t code) {
    if (code > MaxBits(WATCHDOG_TIME)) return VEK_INVALID_PARAMETER;
    return SetControl(handle, WATCHDOG_TIME, code);
}

VEK_STATUS _VekLorvexSetBypassWatchdog(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return SetControl(handle, WATCHDOG_ENABLE, enable == 1);
}

VEK_STATUS _VekLorvexGetBypassWatchdog(VEK_ADAPTER_HANDLE handle, uint8_t* enabled,
                                       uint32_t* code) {
    uint32_t control = 0;
    const VEK_STATUS status = Exchange(handle, READ_CONTROL, &control);
    if (status != VEK_SUCCESS) return status;
    *enabled = static_cast<uint8_t>(GetBits(control, WATCHDOG_ENABLE));
    *code = GetBits(control, WATCHDOG_TIME);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexClearBypassLog(VEK_ADAPTER_HANDLE handle) {
    LOG log = {};
    VEK_STATUS status = ReadLog(handle, &log);
    // The oldest first: what a failure leaves can still be found from the newest entry.
    for (uint32_t left = log.Count; left > 0 && status == VEK_SUCCESS; left--) {
        const LOG_ENTRY& entry = log.Entries[left - 1];
        const uint8_t flags = entry.Bytes[ENTRY_FLAGS] & ~(FLAG_END | FLAG_RECORDED);
        const uint32_t command = PutBits(STORE_BYTE, STORE_ADDRESS, entry.Address + ENTRY_FLAGS);
        uint32_t answer = 0;
        status = ExchangeForLog(handle, command | flags, &answer);
    }
    return status;
}

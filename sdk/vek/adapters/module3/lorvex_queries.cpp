#include "module3/lorvex_queries.h"

#include <cstring>

#include "adapter.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_receive_setup.h"
#include "registers/confirmed_read.h"

namespace {

constexpr uint32_t STATUS_OVERHEATED = 1u << 20;  // of LORVEX_STATUS

constexpr uint32_t MANAGEMENT_CONTROL = 0x42D0;
constexpr uint32_t MANAGEMENT_ACTIVE = 1u << 0;

// mac_regs->firmware_status
constexpr uint32_t FIRMWARE_VALID = 1u << 15;
constexpr uint32_t FIRMWARE_WATCHES_HEAT = 1u << 0;

// Two registers each.
constexpr uint32_t PCI_EXPRESS_INFO_V128 = 0x1'6004;
constexpr uint32_t PCI_EXPRESS_INFO = 0x1'603C;

constexpr uint32_t PHY_VENDOR_DEVICE = 30;
constexpr uint32_t PHY_ALARMS = 0xCC00;
constexpr uint16_t PHY_ALARM_OVERHEATED = 1u << 14;

constexpr uint32_t FIRMWARE_POINTER_WORD = 15;
constexpr BIT_FIELD POINTER_SECTOR = Bits(14, 0);
constexpr uint32_t kSectorSize = 4096;
constexpr uint32_t kFirmwareLengthOffset = 8;    // in bytes; the length counts words
constexpr uint32_t kFirmwareVersionOffset = 10;  // and so many words more
constexpr uint32_t kVersionTextSize = 29;

constexpr uint32_t kUsualPbaSize = 11;
constexpr uint8_t kRevisionWithAllTags = 2;

constexpr VEK_CAPABILITY_MASK kCapabilitiesOfAll =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_RX_CHECKSUM | 0x40 | VEK_CAPABILITY_TSO | VEK_CAPABILITY_TRAFFIC_CLASSES;
constexpr VEK_CAPABILITY_MASK kCapabilitiesFromV129 =
    VEK_CAPABILITY_LINKSEC | VEK_CAPABILITY_IPSEC | VEK_CAPABILITY_TIME_SYNC | VEK_CAPABILITY_RSC |
    VEK_CAPABILITY_FIVE_TUPLE_OLD | VEK_CAPABILITY_BCN | VEK_CAPABILITY_SCTP_TX_CRC |
    VEK_CAPABILITY_SCTP_RX_CRC | VEK_CAPABILITY_FCOE | VEK_CAPABILITY_RSS |
    VEK_CAPABILITY_STRANDEL | VEK_CAPABILITY_FIVE_TUPLE | VEK_CAPABILITY_TIME_SYNC_ROLES;

uint32_t Reversed(uint64_t raw, BIT_FIELD field) {
    return VekReverseBits(static_cast<uint32_t>(GetBits(raw, field)), field.High - field.Low + 1);
}

// The first generation keeps a flag in the top bit of a reversed field of seven.
void SplitFlagOff(uint32_t bits, uint8_t* field, uint8_t* flag) {
    *field = GetBits(bits, Bits(5, 0));
    if (GetBits(bits, Bits(6, 6)) != 0) *flag = 1;
}

void DecodeOfV128(uint64_t raw, VEK_PCI_EXPRESS_INFO* information) {
    information->Field4 = Reversed(raw, Bits(21, 12));
    information->Field5 = GetBits(Reversed(raw, Bits(35, 22)), Bits(13, 4));
    information->Field6 = GetBits(Reversed(raw, Bits(35, 22)), Bits(3, 0));
    SplitFlagOff(Reversed(raw, Bits(42, 36)), &information->Field7, &information->Flag7);
    SplitFlagOff(Reversed(raw, Bits(49, 43)), &information->Field8, &information->Flag8);
    information->Field9 = GetBits(raw, Bits(50, 50));
}

void DecodeFromV129(uint64_t raw, VEK_PCI_EXPRESS_INFO* information) {
    information->Flag7 = GetBits(raw, Bits(12, 12));
    information->Field7 = Reversed(raw, Bits(18, 13));
    information->Flag8 = GetBits(raw, Bits(19, 19));
    information->Field8 = Reversed(raw, Bits(25, 20));
    information->Field4 = Reversed(raw, Bits(30, 26));
    information->Field5 = Reversed(raw, Bits(56, 31));
    information->Field9 = GetBits(raw, Bits(63, 63));
}

VEK_STATUS ReadPciExpressInfo(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                              void (*decode)(uint64_t, VEK_PCI_EXPRESS_INFO*),
                              VEK_PCI_EXPRESS_INFO* information) {
    const uint64_t raw = _VekReadMacRegister64Value(handle, reg);
    if (raw == 0) return VEK_NOT_IMPLEMENTED;
    information->Raw = raw;
    information->Field1 = Reversed(raw, Bits(1, 0));
    information->Field2 = Reversed(raw, Bits(5, 2));
    information->Field3 = Reversed(raw, Bits(11, 6));
    decode(raw, information);
    if (information->Field2 < 6 || information->Field2 > 12) return VEK_NOT_IMPLEMENTED;
    information->Valid = 1;
    return VEK_SUCCESS;
}

uint32_t FirmwareStatusRegister(VEK_ADAPTER_HANDLE handle) {
    return _VekLorvexHw(handle)->mac_regs->firmware_status;
}

VEK_STATUS ReadFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint32_t base, uint16_t (&words)[3]) {
    uint16_t length = 0;
    VEK_STATUS status = VekReadFlash16(handle, base + kFirmwareLengthOffset, &length);
    const uint32_t record = base + static_cast<uint16_t>(2 * length) + kFirmwareVersionOffset;
    for (uint32_t i = 0; i < 3 && status == VEK_SUCCESS; ++i) {
        status = VekReadFlash16(handle, record + 2 * i, &words[i]);
    }
    return status;
}

}  // namespace

VEK_STATUS _VekLorvexReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return _VekLorvexPassOn(lorvex_get_mac_addr(_VekLorvexHw(handle), address));
}

VEK_STATUS _VekLorvexReadPbaNumber(VEK_ADAPTER_HANDLE handle, uint32_t* number) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (number == nullptr) return VEK_INVALID_PARAMETER;
    const lorvex_status status = lorvex_read_pba_num(_VekLorvexHw(handle), number);
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : VEK_EEPROM_READ_FAILED;
}

VEK_STATUS _VekLorvexReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (text == nullptr || length == nullptr) return VEK_INVALID_PARAMETER;
    const lorvex_status status =
        lorvex_read_pba_string(_VekLorvexHw(handle), reinterpret_cast<uint8_t*>(text), *length);
    if (status == LORVEX_SUCCESS) return VEK_SUCCESS;
    if (status == LORVEX_NOT_IMPLEMENTED) return VEK_NOT_IMPLEMENTED;
    if (status != LORVEX_FAIL_NO_SPACE) return VEK_EEPROM_READ_FAILED;
    *length = kUsualPbaSize;
    return VEK_NOT_ENOUGH_SPACE;
}

VEK_STATUS _VekV128GetPciExpressInfo(VEK_ADAPTER_HANDLE handle, VEK_PCI_EXPRESS_INFO* information) {
    return ReadPciExpressInfo(handle, PCI_EXPRESS_INFO_V128, DecodeOfV128, information);
}

VEK_STATUS _VekLorvexGetPciExpressInfo(VEK_ADAPTER_HANDLE handle,
                                       VEK_PCI_EXPRESS_INFO* information) {
    return ReadPciExpressInfo(handle, PCI_EXPRESS_INFO, DecodeFromV129, information);
}

VEK_STATUS _VekLorvexSetAdapterCapabilities(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE type = handle->MacType;
    VEK_CAPABILITY_MASK mask = kCapabilitiesOfAll;
    if (type >= VEK_MAC_V129 && type < VEK_MAC_LORVEX_VF) mask |= kCapabilitiesFromV129;
    if (type == VEK_MAC_V129 && _VekLorvexHw(handle)->revision_id == kRevisionWithAllTags) {
        mask |= VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_CTSL3 | VEK_CAPABILITY_SIA;
    }
    if (type == VEK_MAC_V345) mask |= VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_SIA;
    handle->Capabilities = mask;
    return VEK_SUCCESS;
}

uint32_t _VekLorvexGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle) { return 0xFFFF; }

// The controllers that coalesce are those with a clock.
uint8_t _VekLorvexIsTimeSyncSupported(VEK_ADAPTER_HANDLE handle) {
    return (handle->Capabilities & VEK_CAPABILITY_RSC) != 0;
}

uint32_t _VekLorvexGetReceiveAddressCount(VEK_ADAPTER_HANDLE handle) {
    return lorvex_get_num_rar_entries(_VekLorvexHw(handle));
}

VEK_STATUS _VekLorvexWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                         const uint8_t* address) {
    if (index >= _VekLorvexGetReceiveAddressCount(handle) || address == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    (void)_VekLorvexWriteReceiveAddressEntry(handle, address, index);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                             const VEK_ADAPTER_CONFIGURATION* configuration) {
    if (configuration == nullptr) return VEK_INVALID_PARAMETER;
    VEK_ADAPTER_CONFIGURATION& stored = handle->Configuration;
    stored.Packet = configuration->Packet;
    stored.PayloadLength = configuration->PayloadLength;
    stored.Changed = configuration->Changed;
    if (std::memcmp(&stored, configuration, sizeof stored) == 0) return VEK_SUCCESS;
    std::memcpy(&stored, configuration, sizeof stored);
    stored.Changed = 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexCheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s", __func__);
    const uint32_t firmware = _VekReadMacRegister32Value(handle, FirmwareStatusRegister(handle));
    *overheated = (firmware & FIRMWARE_WATCHES_HEAT) != 0 &&
                  (_VekReadMacRegister32Value(handle, LORVEX_STATUS) & STATUS_OVERHEATED) != 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekV345EmTCheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s", __func__);
    uint16_t alarms = 0;
    const VEK_STATUS status =
        VekReadPhyRegister16Ex(handle, PHY_VENDOR_DEVICE, PHY_ALARMS, &alarms);
    *overheated = (alarms & PHY_ALARM_OVERHEATED) != 0;
    return status;
}

VEK_STATUS _VekLorvexReadThermalData(VEK_ADAPTER_HANDLE handle, void* record) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s", __func__);
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (lorvex_get_thermal_sensor_data(hw) != LORVEX_SUCCESS || record == nullptr) {
        return VEK_NOT_IMPLEMENTED;
    }
    static_assert(sizeof hw->mac.thermal_sensor_data == 12);
    std::memcpy(record, &hw->mac.thermal_sensor_data, sizeof hw->mac.thermal_sensor_data);
    return VEK_SUCCESS;
}

uint8_t _VekLorvexIsManageabilityEnabled(VEK_ADAPTER_HANDLE handle) {
    return (handle->InitFlags & VEK_INIT_MANAGEABILITY_QUERY) != 0 &&
           (_VekReadMacRegister32Value(handle, MANAGEMENT_CONTROL) & MANAGEMENT_ACTIVE) != 0;
}

VEK_STATUS _VekV344GetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    uint16_t pointer = 0;
    VEK_STATUS status = VekReadEeprom16(handle, FIRMWARE_POINTER_WORD, &pointer);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_ERROR | VEK_TRACE_EEPROM, "Error reading eeprom");
    }
    uint16_t words[3] = {};
    status = ReadFirmwareVersion(handle, GetBits(pointer, POINTER_SECTOR) * kSectorSize, words);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_ERROR | VEK_TRACE_FLASH, "Error reading flash");
    }
    FormatText(text, kVersionTextSize, "DATE:%d-%d-%d REV:%d.%d", words[0] >> 8, words[0] & 0xFF,
               words[1] & 0xFF, words[2] >> 8, words[2] & 0xFF);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetFirmwareStatus(VEK_ADAPTER_HANDLE handle, uint32_t* corrupted) {
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    if (corrupted != nullptr) {
        uint32_t firmware = 0;
        status = _VekReadConfirmedMacRegister32(handle, FirmwareStatusRegister(handle), &firmware);
        *corrupted = (firmware & FIRMWARE_VALID) == 0;
        VekDebugPrint(VEK_TRACE_FLASH,
                      *corrupted != 0 ? "Firmware is corrupted!.\n" : "Firmware is valid.\n");
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "Error: _VekK461GetFirmwareStatus returned %x\n", status);
}

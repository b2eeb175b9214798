#include "module3/traffic/lorvex_security.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_byte_order.h"
#include "module3/traffic/lorvex_ipsec_tables.h"
#include "registers/repeated_write.h"
#include "traffic/offload_defaults.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t SECURITY_TX_CONTROL = 0x8800;
constexpr uint32_t SECURITY_TX_STORE_AND_FORWARD = 1u << 2;
constexpr uint32_t SECURITY_TX_THRESHOLD = 0x8808;
constexpr uint32_t SECURITY_TX_THRESHOLD_OF_IPSEC = 0x15;
constexpr uint32_t SECURITY_RX_CONTROL = 0x8D00;

constexpr uint32_t LSECTXCTRL = 0x8A04;
constexpr BIT_FIELD LSECTXCTRL_THRESHOLD = Bits(31, 8);
constexpr BIT_FIELD LSECTXCTRL_INSERT_SCI = Bits(5, 5);
constexpr BIT_FIELD LSECTXCTRL_MODE = Bits(1, 0);
constexpr uint32_t LSECTXSCL = 0x8A08;
constexpr uint32_t LSECTXSCH = 0x8A0C;
constexpr uint32_t LSECTXSA = 0x8A10;
constexpr BIT_FIELD LSECTXSA_SECOND = Bits(4, 4);
constexpr uint32_t LSECTXSA_ALWAYS = 1u << 3;
constexpr uint32_t LSECTXPN0 = 0x8A14;
constexpr uint32_t LSECTXKEY = 0x8A1C;

constexpr uint32_t LSECRXCTRL = 0x8F04;
constexpr BIT_FIELD LSECRXCTRL_OPTION_B = Bits(7, 7);
constexpr uint32_t LSECRXCTRL_OPTION_A = 1u << 6;
constexpr BIT_FIELD LSECRXCTRL_CLEARED = Bits(5, 4);
constexpr BIT_FIELD LSECRXCTRL_MODE = Bits(3, 2);
constexpr uint32_t LSECRXSCL = 0x8F08;
constexpr uint32_t LSECRXSCH = 0x8F0C;
constexpr BIT_FIELD LSECRXSCH_PORT = Bits(31, 16);
constexpr uint32_t LSECRXSA0 = 0x8F10;
constexpr uint32_t LSECRXSA1 = 0x8F14;
constexpr BIT_FIELD LSECRXSA_VALID = Bits(2, 2);
constexpr BIT_FIELD LSECRXSA_NUMBER = Bits(1, 0);
constexpr uint32_t LSECRXPN0 = 0x8F18;
constexpr uint32_t LSECRXKEY = 0x8F20;

constexpr uint32_t kSecondAssociation = 2;
constexpr uint32_t kFirstPacketNumber = 1;
constexpr uint32_t kDefaultMode = 2;

constexpr VEK_DEBUG_MASK kTraceTraffic = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;
constexpr VEK_DEBUG_MASK kTraceValue = VEK_TRACE_DIAGNOSTICS | VEK_TRACE_MAC_WRITE;
constexpr VEK_DEBUG_MASK kTraceControl = VEK_TRACE_ERROR | kTraceValue;

// Runs `work` with register writes in the trace, if traffic is.
template <typename Work>
void WithWritesTraced(Work work) {
    uint32_t depth = 0;
    (void)VekPushDebugPrintMaskIfEnabled(kTraceTraffic, VEK_TRACE_MAC_WRITE, &depth, 1);
    work();
    VekPopDebugPrintMaskIfEnabled(kTraceTraffic, depth);
}

VEK_STATUS WithoutEngine(uint8_t enable) {
    return enable != 0 ? VEK_FEATURE_NOT_SUPPORTED : VEK_SUCCESS;
}

// ---- LinkSec

void WriteTraced(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value, const char* name) {
    (void)VekWriteMacRegister32(handle, offset, value);
    VekDebugPrint(kTraceValue, "%s = %08X\n", name, value);
}

uint32_t FirstFourBytes(const uint8_t* address) {
    uint32_t bytes = 0;
    std::memcpy(&bytes, address, sizeof bytes);
    return bytes;
}

uint32_t LastTwoBytes(const uint8_t* address) { return address[5] << 8 | address[4]; }

void SetUpTransmitChannel(VEK_ADAPTER_HANDLE handle, const VEK_LINKSEC_CONFIGURATION& link) {
    uint32_t control = PutBits(0u, LSECTXCTRL_MODE, link.TransmitMode);
    control = PutBits(control, LSECTXCTRL_INSERT_SCI, link.InsertSci == 1);
    control = PutBits(control, LSECTXCTRL_THRESHOLD, link.TransmitThreshold);
    (void)VekWriteMacRegister32(handle, LSECTXCTRL, control);
    VekDebugPrint(kTraceControl, "LSecTxCtrl Regvalue %08x\n", control);

    uint8_t address[6] = {};
    (void)VekReadAdapterMacAddress(handle, address);
    WriteTraced(handle, LSECTXSCL, FirstFourBytes(address), "LSECTXSCL");
    WriteTraced(handle, LSECTXSCH, LastTwoBytes(address), "LSECTXSCH");
    WriteTraced(handle, LSECTXSA,
                PutBits(_VekReadMacRegister32Value(handle, LSECTXSA) | LSECTXSA_ALWAYS,
                        LSECTXSA_SECOND, link.TransmitAssociation == kSecondAssociation),
                "LSECTXSA");
    WriteTraced(handle, LSECTXPN0, _VekLorvexSwap32(link.TransmitPacketNumber), "LSECTXPN0");
    _VekLorvexWriteKeyWords(handle, LSECTXKEY, link.TransmitKey);
}

void SetUpReceiveChannel(VEK_ADAPTER_HANDLE handle, const VEK_LINKSEC_CONFIGURATION& link) {
    uint32_t control =
        PutBits(_VekReadMacRegister32Value(handle, LSECRXCTRL), LSECRXCTRL_CLEARED, 0);
    if (link.ReceiveOptionA == 1) control |= LSECRXCTRL_OPTION_A;
    control = PutBits(control, LSECRXCTRL_MODE, link.ReceiveMode);
    control = PutBits(control, LSECRXCTRL_OPTION_B, link.ReceiveOptionB == 1);
    (void)VekWriteMacRegister32(handle, LSECRXCTRL, control);
    VekDebugPrint(kTraceControl, "LSecRxCtrl Regvalue %x\n", control);

    WriteTraced(handle, LSECRXSCL, FirstFourBytes(link.MacAddress), "LSECRXSCL");
    WriteTraced(handle, LSECRXSCH,
                PutBits(LastTwoBytes(link.MacAddress), LSECRXSCH_PORT, link.ReceivePort),
                "LSECRXSCH");

    (void)_VekReadMacRegister32Value(handle, LSECRXSA0);
    const uint32_t association = PutBits(PutBits(0u, LSECRXSA_NUMBER, link.ReceiveAssociation),
                                         LSECRXSA_VALID, link.ReceiveEnabled == 1);
    (void)VekWriteMacRegister32(handle, LSECRXSA0, association);
    (void)VekWriteMacRegister32(handle, LSECRXSA1, PutBits(0u, LSECRXSA_NUMBER, 1));
    VekDebugPrint(kTraceValue, "LSECRXSA(0) = %08X\n", association);
    WriteTraced(handle, LSECRXPN0, _VekLorvexSwap32(kFirstPacketNumber), "LSECRXPN(0)");
    _VekLorvexWriteKeyWords(handle, LSECRXKEY, link.ReceiveKey);
}

void ClearField(VEK_ADAPTER_HANDLE handle, uint32_t offset, BIT_FIELD field) {
    (void)VekWriteMacRegister32(handle, offset,
                                PutBits(_VekReadMacRegister32Value(handle, offset), field, 0));
}

void EnableLinkSec(VEK_ADAPTER_HANDLE handle) {
    const VEK_LINKSEC_CONFIGURATION& link = handle->LinkSec;
    (void)VekWriteMacRegister32(handle, SECURITY_TX_CONTROL, 0);
    (void)VekWriteMacRegister32(handle, SECURITY_RX_CONTROL, 0);
    handle->LinkSecActive = link.TransmitMode;
    if (link.ConfiguredExternally != 0) return;

    VekDebugPrint(kTraceTraffic, "Initializing LinkSec configuration settings:\n");
    WithWritesTraced([&] {
        SetUpTransmitChannel(handle, link);
        SetUpReceiveChannel(handle, link);
    });
    VekDebugPrint(VEK_TRACE_ERROR | VEK_TRACE_DIAGNOSTICS | kTraceTraffic,
                  "LinkSec initialization complete.\n");
}

// ---- IPsec

bool HasKey(const VEK_IPSEC_ASSOCIATION& association) {
    return std::ranges::any_of(association.Key, [](uint32_t word) { return word != 0; });
}

uint32_t AssociationCount(VEK_ADAPTER_HANDLE handle) {
    if (handle->IpSec.Associations == nullptr) return 0;
    return std::min(VekGetMaxIpSecSaCount(handle), handle->IpSecTableSize);
}

// An association keeps its index: that is its place in the transmit table.
VEK_STATUS ProgramAssociations(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS result = VEK_SUCCESS;
    uint32_t addresses = 0;
    const uint32_t count = AssociationCount(handle);
    for (uint32_t index = 0; index < count; ++index) {
        VEK_IPSEC_ASSOCIATION* association = &handle->IpSec.Associations[index];
        if (!HasKey(*association)) continue;
        _VekLorvexStoreIpSecTxSa(handle, index);
        VEK_STATUS status = VEK_SUCCESS;
        if (association->Remove == 1) {
            status = _VekLorvexRemoveIpSecRxSa(handle, &addresses, association);
        } else if (association->Remove == 0) {
            status = _VekLorvexAddIpSecRxSa(handle, &addresses, association);
        }
        if (status == VEK_INVALID_PARAMETER) {
            VekDebugPrint(kTraceTraffic | VEK_TRACE_DESCRIPTORS,
                          "Invalid parameter at index = %d\n", index);
        }
        result = VekFirstFailure(result, status);
    }
    return result;
}

VEK_STATUS EnableIpSec(VEK_ADAPTER_HANDLE handle) {
    const VEK_IPSEC_CONFIGURATION& ipsec = handle->IpSec;
    (void)VekWriteMacRegister32(handle, SECURITY_TX_CONTROL, SECURITY_TX_STORE_AND_FORWARD);
    (void)VekWriteMacRegister32(handle, SECURITY_TX_THRESHOLD, SECURITY_TX_THRESHOLD_OF_IPSEC);
    (void)VekWriteMacRegister32(handle, SECURITY_RX_CONTROL, 0);
    if (ipsec.ConfiguredExternally != 0) return VEK_SUCCESS;

    VekDebugPrint(kTraceTraffic, "Initializing IpSec configuration settings:\n");
    VEK_STATUS status = VEK_SUCCESS;
    WithWritesTraced([&] {
        (void)_VekLorvexEnableIpSecEngines(handle, ipsec.TransmitEnabled, ipsec.ReceiveEnabled);
        if (ipsec.ClearFirst == 1) _VekLorvexClearIpSecTables(handle);
        status = ProgramAssociations(handle);
    });
    VekDebugPrint(kTraceTraffic, "IpSec initialization complete.\n");
    return status;
}

}  // namespace

VEK_STATUS _VekLorvexSetLinkSecDefaults(VEK_ADAPTER_HANDLE handle) {
    VEK_LINKSEC_CONFIGURATION& link = handle->LinkSec;
    link = {};
    std::ranges::fill(link.TransmitKey, VEK_TEST_KEY_WORD);
    std::ranges::fill(link.ReceiveKey, VEK_TEST_KEY_WORD);
    link.TransmitPacketNumber = link.SecondPacketNumber = kFirstPacketNumber;
    link.TransmitAssociation = 1;
    link.ReceiveEnabled = 1;
    link.TransmitThreshold = MaxBits(LSECTXCTRL_THRESHOLD);
    link.ReceiveMode = link.TransmitMode = kDefaultMode;
    link.InsertSci = 1;
    link.ReceiveOptionB = 1;

    uint8_t* address = link.MacAddress;
    (void)VekReadAdapterMacAddress(handle, address);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Permanent mac %x %x %x %x %x %x\n", address[0],
                  address[1], address[2], address[3], address[4], address[5]);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetupLinkSec(VEK_ADAPTER_HANDLE handle, uint8_t load_defaults,
                                  uint8_t enable) {
    if (handle->MacType < VEK_MAC_V129) return WithoutEngine(enable);
    if (load_defaults == 1) (void)_VekLorvexSetLinkSecDefaults(handle);
    if (enable == 1) EnableLinkSec(handle);
    if (enable == 0) {
        ClearField(handle, LSECTXCTRL, LSECTXCTRL_MODE);
        ClearField(handle, LSECRXCTRL, LSECRXCTRL_MODE);
        handle->LinkSecActive = 0;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetupIpSec(VEK_ADAPTER_HANDLE handle, uint8_t load_defaults, uint8_t enable) {
    if (handle->MacType < VEK_MAC_V129 || handle->MacType >= VEK_MAC_LORVEX_VF) {
        return WithoutEngine(enable);
    }
    if (load_defaults == 1) (void)_VekInitializeIpSecConfiguration(handle);
    if (enable == 1) return EnableIpSec(handle);
    if (enable == 0) (void)_VekLorvexEnableIpSecEngines(handle, 0, 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexEnableIpSecEngines(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                        uint8_t receive) {
    (void)_VekChangeMacRegister32(handle, LORVEX_IPSEC_TX_INDEX, LORVEX_IPSEC_ENGINE_ENABLE,
                                  transmit == 1 ? LORVEX_IPSEC_ENGINE_ENABLE : 0);
    return _VekChangeMacRegister32(handle, LORVEX_IPSEC_RX_INDEX, LORVEX_IPSEC_ENGINE_ENABLE,
                                   receive == 1 ? LORVEX_IPSEC_ENGINE_ENABLE : 0);
}

uint32_t _VekLorvexGetMaxIpSecSaCount(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType >= VEK_MAC_V129 ? LORVEX_IPSEC_ASSOCIATIONS : 0;
}

uint32_t _VekLorvexGetUsedIpSecSaCount(VEK_ADAPTER_HANDLE handle) {
    const uint32_t count = AssociationCount(handle);
    uint32_t used = count;  // up to the last one that has not been removed
    for (; used != 0; --used) {
        const VEK_IPSEC_ASSOCIATION& association = handle->IpSec.Associations[used - 1];
        if (HasKey(association) || association.Salt != 0) break;
    }
    return std::min(used + 1, count);
}

#include "module3/traffic/lorvex_features.h"

#include <cstdlib>
#include <initializer_list>

#include "adapter.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_filters.h"
#include "module3/traffic/lorvex_security.h"
#include "module3/traffic/lorvex_time_sync.h"
#include "registers/repeated_write.h"
#include "traffic/offload_defaults.h"

namespace {

constexpr uint32_t FCOE_MODE = 0x507C;
constexpr uint32_t FCOE_FILTER = 2;
constexpr uint32_t FCOE_MATCH = LORVEX_ETHER_TYPE_ENABLE | LORVEX_ETHER_TYPE_FCOE | 0x8906;
constexpr uint32_t FCOE_QUEUE_CLEARED = LORVEX_ETHER_TYPE_QUEUE_ENABLE | 1u << 26;
constexpr uint32_t FCOE_CONTROL = 0xED00;
constexpr uint32_t FCOE_CONTROL_LEGACY = 1u << 1;
constexpr uint32_t FCOE_CONTROL_ENABLE = 1u << 0;
constexpr uint32_t FCOE_REDIRECTION(uint32_t entry) { return 0xED10 + 4 * entry; }
constexpr uint32_t FCOE_ENTRIES = 8;
constexpr uint32_t FCOE_ENTRIES_OF_V345 = 64;
constexpr uint32_t kFcoeQueues = 8;

constexpr uint32_t WAKE_UP_FILTER = 0x5808;
constexpr uint32_t WAKE_UP_STATUS = 0x5810;  // a written 1 clears

struct FLEX_FILTER {
    uint32_t Kind;
    uint32_t First;
    uint32_t Second;
    uint32_t Shifts[3];
};
constexpr FLEX_FILTER FLEX_CTSL2 = {VEK_CAPABILITY_CTSL2, 0x5B80, 0x5B84, {18}};
constexpr FLEX_FILTER FLEX_CTSL3 = {VEK_CAPABILITY_CTSL3, 0x5B88, 0x5B8C, {19}};
constexpr FLEX_FILTER FLEX_SIA = {VEK_CAPABILITY_SIA, 0x5B00, 0x5B04, {18, 16, 17}};
constexpr FLEX_FILTER kFlexFilters[] = {FLEX_CTSL2, FLEX_CTSL3, FLEX_SIA};
constexpr uint32_t FLEX_ENABLE = 1u << 31;  // of the second register
constexpr uint32_t FLEX_MATCH_OF_CTSL2 = 0x8909;
constexpr uint32_t FLEX_MATCH_OF_CTSL3 = 0x3263;

constexpr uint32_t TX_DMA_CONTROL = 0x4A80;
constexpr uint32_t TX_DMA_NO_SNOOP = 1u << 3;
constexpr uint32_t EXTENDED_CTRL_NO_SNOOP = 1u << 26;

// Up to the first write that fails.
VEK_STATUS FillRedirection(VEK_ADAPTER_HANDLE handle, uint32_t entries) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t entry = 0; entry < entries && status == VEK_SUCCESS; ++entry) {
        status = VekWriteMacRegister32(handle, FCOE_REDIRECTION(entry), entry % kFcoeQueues);
    }
    return status;
}

uint32_t RandomField(uint32_t lowest, uint32_t highest, uint32_t shift) {
    return (lowest + static_cast<uint32_t>(std::rand()) % (highest - lowest + 1)) << shift;
}

void EnableFlexFilter(VEK_ADAPTER_HANDLE handle, const FLEX_FILTER& filter, uint32_t first,
                      uint32_t second) {
    (void)VekWriteMacRegister32(handle, filter.First, first);
    (void)VekWriteMacRegister32(handle, filter.Second, FLEX_ENABLE | second);
}

void Deliver(uint32_t* output, uint32_t value) {
    if (output != nullptr) *output = value;
}

}  // namespace

void _VekLorvexInitializeOffloadConfigurations(VEK_ADAPTER_HANDLE handle) {
    constexpr struct {
        VEK_CAPABILITY_MASK Capability;
        VEK_STATUS (*Initialize)(VEK_ADAPTER_HANDLE handle);
    } kDefaults[] = {
        {VEK_CAPABILITY_TSO, _VekInitializeTsoConfiguration},
        {VEK_CAPABILITY_LINKSEC, _VekLorvexSetLinkSecDefaults},
        {VEK_CAPABILITY_IPSEC, _VekInitializeIpSecConfiguration},
        {VEK_CAPABILITY_FIVE_TUPLE, _VekLorvexInitializeFiveTupleConfiguration},
        {VEK_CAPABILITY_TIME_SYNC, _VekLorvexSetDefaultTimeSyncConfiguration},
    };
    for (const auto& row : kDefaults) {
        if (VekIsCapabilitySupported(handle, row.Capability)) (void)row.Initialize(handle);
    }
}

// ---- FCoE

VEK_STATUS VekLorvexEnableRxFcoeFiltering(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    VekTraceEntry(VEK_TRACE_DIAGNOSTICS);
    const uint32_t entries = handle->MacType >= VEK_MAC_V345 ? FCOE_ENTRIES_OF_V345 : FCOE_ENTRIES;
    if (enable != 1) {
        for (uint32_t entry = 0; entry < entries; ++entry) {
            (void)VekWriteMacRegister32(handle, FCOE_REDIRECTION(entry), 0);
        }
        (void)_VekChangeMacRegister32(handle, LORVEX_ETHER_TYPE_FILTER(FCOE_FILTER), FCOE_MATCH, 0);
        (void)_VekChangeMacRegister32(handle, FCOE_CONTROL, FCOE_CONTROL_ENABLE, 0);
        return VEK_SUCCESS;
    }
    const VEK_STATUS status = FillRedirection(handle, entries);
    (void)VekWriteMacRegister32(handle, LORVEX_ETHER_TYPE_FILTER(FCOE_FILTER), FCOE_MATCH);
    (void)_VekChangeMacRegister32(handle, LORVEX_ETHER_TYPE_QUEUE(FCOE_FILTER), FCOE_QUEUE_CLEARED,
                                  0);
    (void)VekWriteMacRegister32(handle, FCOE_CONTROL, FCOE_CONTROL_ENABLE);
    return status;
}

VEK_STATUS _VekLorvexSetFcoeLegacyMode(VEK_ADAPTER_HANDLE handle, uint8_t legacy) {
    if (legacy == 1) VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing FCoE in LEGACY mode.");
    (void)VekWriteMacRegister32(handle, FCOE_CONTROL,
                                FCOE_CONTROL_ENABLE | (legacy == 1 ? FCOE_CONTROL_LEGACY : 0));
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetFcoeMode(VEK_ADAPTER_HANDLE handle, uint16_t mode) {
    return VekWriteMacRegister32(handle, FCOE_MODE, mode);
}

// ---- Wake-up

VEK_STATUS _VekLorvexSetWakeUpFilter(VEK_ADAPTER_HANDLE handle, uint32_t filters) {
    return VekWriteMacRegister32(handle, WAKE_UP_FILTER, filters);
}

VEK_STATUS _VekLorvexClearWakeUpStatus(VEK_ADAPTER_HANDLE handle) {
    return VekWriteMacRegister32(handle, WAKE_UP_STATUS, UINT32_MAX);
}

VEK_STATUS _VekLorvexGetWakeUpStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status) {
    if (status == nullptr) return VEK_INVALID_PARAMETER;
    return VekReadMacRegister32(handle, WAKE_UP_STATUS, status);
}

// ---- Flex filters

VEK_STATUS _VekLorvexSetupFlexFilters(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK mask,
                                      uint8_t enable) {
    for (const FLEX_FILTER& filter : kFlexFilters) {
        (void)VekWriteMacRegister32(handle, filter.Second, ~FLEX_ENABLE);
    }
    if (enable != 1) return VEK_SUCCESS;
    if (mask & FLEX_CTSL2.Kind) {
        EnableFlexFilter(handle, FLEX_CTSL2, RandomField(2, 31, FLEX_CTSL2.Shifts[0]),
                         FLEX_MATCH_OF_CTSL2);
    } else if (mask & FLEX_CTSL3.Kind) {
        EnableFlexFilter(handle, FLEX_CTSL3, 1,
                         FLEX_MATCH_OF_CTSL3 | RandomField(1, 15, FLEX_CTSL3.Shifts[0]));
    } else if (mask & FLEX_SIA.Kind) {
        uint32_t fields = RandomField(2, 29, FLEX_SIA.Shifts[0]);
        fields |= RandomField(0, 1, FLEX_SIA.Shifts[1]);
        fields |= RandomField(0, 1, FLEX_SIA.Shifts[2]);
        EnableFlexFilter(handle, FLEX_SIA, fields, 0);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetFlexFilterData(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t* word1,
                                       uint32_t* word2, uint32_t* bit1, uint32_t* bit2,
                                       uint32_t* bit3) {
    for (uint32_t* output : {word1, word2, bit1, bit2, bit3}) Deliver(output, 0);
    for (const FLEX_FILTER& filter : kFlexFilters) {
        if (filter.Kind != kind) continue;
        Deliver(word1, _VekReadMacRegister32Value(handle, filter.First));
        Deliver(word2, _VekReadMacRegister32Value(handle, filter.Second));
        Deliver(bit1, filter.Shifts[0]);
        Deliver(bit2, filter.Shifts[1]);
        Deliver(bit3, filter.Shifts[2]);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetManageabilityFilters(VEK_ADAPTER_HANDLE handle, uint32_t word1,
                                             uint32_t word2) {
    const uint32_t first = _VekReadMacRegister32Value(handle, FLEX_SIA.First);
    const uint32_t second = _VekReadMacRegister32Value(handle, FLEX_SIA.Second);
    if (word1 != first) (void)VekWriteMacRegister32(handle, FLEX_SIA.First, word1);
    if (word2 != second) (void)VekWriteMacRegister32(handle, FLEX_SIA.Second, word2);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetNoSnoop(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    const uint32_t dma = _VekReadMacRegister32Value(handle, TX_DMA_CONTROL);
    const uint32_t control = _VekReadMacRegister32Value(handle, LORVEX_EXTENDED_CTRL);
    const uint32_t new_dma = enable == 1 ? dma | TX_DMA_NO_SNOOP : dma & ~TX_DMA_NO_SNOOP;
    const uint32_t new_control =
        enable == 1 ? control | EXTENDED_CTRL_NO_SNOOP : control & ~EXTENDED_CTRL_NO_SNOOP;
    if (new_dma == dma && new_control == control) return VEK_SUCCESS;
    (void)VekWriteMacRegister32(handle, TX_DMA_CONTROL, new_dma);
    (void)VekWriteMacRegister32(handle, LORVEX_EXTENDED_CTRL, new_control);
    return VEK_SUCCESS;
}

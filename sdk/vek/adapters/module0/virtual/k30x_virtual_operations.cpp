#include "module0/virtual/k30x_virtual_operations.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "module0/k30x_register_access.h"
#include "module0/traffic/k30x_ring_access.h"
#include "module0/traffic/k30x_rings.h"
#include "module0/traffic/k30x_traffic_registers.h"
#include "module0/traffic/k30x_units.h"
#include "module0/virtual/k30x_virtual_devices.h"

namespace {

// ---- Registers

constexpr uint32_t kKnownRegisters[] = {
    0x0000, 0x0004, 0x0008, 0x0C40, 0x0F04, 0x0F10, 0x0F14, 0x0F18, 0x0F34, 0x0F3C,
    0x0F40, 0x0F44, 0x0F48, 0x0F50, 0x1048, 0x1520, 0x1524, 0x1528, 0x152C, 0x1530,
    0x1580, 0x1680, 0x1684, 0x1688, 0x1700, 0x1740, 0x24E8, 0x2828, 0x2830, 0x2928,
    0x2930, 0x30E8, 0x34E8, 0x3828, 0x3838, 0x383C, 0x3928, 0x3938, 0x393C,
};
constexpr struct {
    uint32_t First;
    uint32_t Last;
} kKnownRanges[] = {
    {0x0800, 0x083F}, {0x2800, 0x2818}, {0x2900, 0x2918}, {0x3800, 0x3818}, {0x3900, 0x3918},
};

// Of the port.
constexpr uint32_t VIRTUAL_RECEIVE_ENABLES = 0xC8C;
constexpr uint32_t VIRTUAL_TRANSMIT_ENABLES = 0xC90;
constexpr uint32_t VIRTUAL_ACCESS_ADDRESS = 0x5B88;
constexpr uint32_t VIRTUAL_ACCESS_OPEN = 0x8000'0000;
constexpr uint32_t VIRTUAL_ACCESS_DATA = 0x5B8C;

constexpr uint32_t kLargestFrame = 9216;
constexpr uint32_t kInterruptCauses = 0x7;
constexpr VEK_CAPABILITY_MASK kCapabilities =
    VEK_CAPABILITY_TSO | 0x40 | VEK_CAPABILITY_RX_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM |
    VEK_CAPABILITY_IPV4_CHECKSUM;

bool g_link_was_up = true;

VEK_ADAPTER_HANDLE Parent(VEK_ADAPTER_HANDLE handle) { return handle->VirtualFunction.Parent; }

bool IsKnown(uint32_t offset) {
    return std::ranges::binary_search(kKnownRegisters, offset) ||
           std::ranges::any_of(kKnownRanges, [offset](const auto& range) {
               return offset >= range.First && offset <= range.Last;
           });
}

// Null beyond the window. Its last three bytes mean their dword.
void* Locate(VEK_ADAPTER_HANDLE handle, uint32_t offset, VEK_DEBUG_MASK category,
             const char* access) {
    if (!IsKnown(offset)) {
        VekDebugPrint(category, "%s of illegal register offset 0x%05x\n", access, offset);
    }
    if (offset >= K30X_VIRTUAL_WINDOW_SIZE) return nullptr;
    return static_cast<uint8_t*>(handle->Registers.Address) +
           std::min(offset, K30X_VIRTUAL_WINDOW_SIZE - 4);
}

template <typename Access>
VEK_STATUS ThroughParent(VEK_ADAPTER_HANDLE handle, uint32_t offset, Access access) {
    _VekK30xWriteRegister(Parent(handle), VIRTUAL_ACCESS_ADDRESS,
                          VIRTUAL_ACCESS_OPEN | handle->VirtualFunction.Number << 16 | offset << 2);
    access();
    _VekK30xWriteRegister(Parent(handle), VIRTUAL_ACCESS_ADDRESS, 0);
    return VEK_SUCCESS;
}

// ---- Units

constexpr uint32_t TxQueueControl(uint32_t queue) {
    return K30xTxQueueAt(queue) + K30X_QUEUE_CONTROL;
}
constexpr uint32_t RxQueueControl(uint32_t queue) {
    return K30xRxQueueAt(queue) + K30X_QUEUE_CONTROL;
}

void EnableOnPort(VEK_ADAPTER_HANDLE handle, uint32_t enables, uint32_t unit, uint32_t bits) {
    _VekK30xSetBits(Parent(handle), enables, 1u << handle->VirtualFunction.Number);
    const uint32_t control = _VekReadMacRegister32Value(Parent(handle), unit);
    if ((control & bits) != bits) _VekK30xWriteRegister(Parent(handle), unit, control | bits);
}

void TraceForcedType(const char* function, uint32_t type) {
    if (type == K30X_DESCRIPTOR_ADVANCED) return;
    VekDebugPrint(VEK_TRACE_START, "%s forcing advanced descriptor type. %d was requested.\n",
                  function, type);
}

// ---- Statistics

struct COUNTER {
    uint32_t Register;
    uint8_t Place;  // in the adapter's VirtualCounters
    uint8_t Total;
    uint8_t GoodTotal;  // a virtual function counts good frames only
};
constexpr COUNTER kFramesSent = {0xF14, 0, 43, 29};
constexpr COUNTER kFramesReceived = {0xF10, 1, 42, 26};
constexpr COUNTER kBytesReceived = {0xF18, 2, 40, 30};
constexpr COUNTER kBytesSent = {0xF34, 3, 41, 31};
constexpr COUNTER kMulticastsReceived = {0xF3C, 4, 28, 28};

void Extend(VEK_ADAPTER_HANDLE handle, const COUNTER& counter) {
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    const uint32_t raw = _VekReadMacRegister32Value(handle, counter.Register);
    const uint32_t before = std::exchange(k30x->VirtualCounters[counter.Place], raw);
    k30x->Statistics.Counters[counter.Total] += raw - before;
}

void ExtendAll(VEK_ADAPTER_HANDLE handle) {
    uint64_t* totals = _VekK30xInterface(handle)->Statistics.Counters;
    for (const COUNTER& counter :
         {kFramesSent, kFramesReceived, kBytesReceived, kBytesSent, kMulticastsReceived}) {
        Extend(handle, counter);
        totals[counter.GoodTotal] = totals[counter.Total];
    }
}

}  // namespace

// ---- Registers

VEK_STATUS _VekK30xVirtReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                         uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const void* address = Locate(handle, offset, VEK_TRACE_MAC_READ, "Read");
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    *value = VekReadMappedRegister32(address);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t value) {
    void* address = Locate(handle, offset, VEK_TRACE_MAC_WRITE, "Write");
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    VekWriteMappedRegister32(address, value);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtReadRegisterThroughParent(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                                 uint32_t* value) {
    return ThroughParent(handle, offset, [&] {
        *value = _VekReadMacRegister32Value(Parent(handle), VIRTUAL_ACCESS_DATA);
    });
}

VEK_STATUS _VekK30xVirtWriteRegisterThroughParent(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                                  uint32_t value) {
    return ThroughParent(
        handle, offset, [&] { _VekK30xWriteRegister(Parent(handle), VIRTUAL_ACCESS_DATA, value); });
}

uint32_t _VekK30xVirtGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle) {
    return K30X_VIRTUAL_WINDOW_SIZE;
}

// ---- Units and queues

VEK_STATUS _VekK30xVirtSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable) {
        EnableOnPort(handle, VIRTUAL_TRANSMIT_ENABLES, DOVRA_TCTL, K30X_TCTL_ENABLE);
        _VekK30xSetBits(handle, TxQueueControl(0), K30X_QUEUE_ENABLE);
        return VEK_SUCCESS;
    }
    for (uint32_t queue = 0; queue < _VekK30xInterface(handle)->TxQueueCount; ++queue) {
        _VekK30xClearBits(handle, TxQueueControl(queue), K30X_QUEUE_ENABLE);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!enable) {
        for (uint32_t queue = 0; queue < _VekK30xInterface(handle)->RxQueueCount; ++queue) {
            _VekK30xClearBits(handle, RxQueueControl(queue), K30X_QUEUE_ENABLE);
        }
        // The port shares the pool of the first function, and receives there again.
        _VekK30xClearBits(Parent(handle), VIRTUAL_RECEIVE_ENABLES,
                          1u << handle->VirtualFunction.Number);
        return VEK_SUCCESS;
    }
    _VekK30xClearBits(handle, RxQueueControl(0), K30X_QUEUE_ENABLE);
    // The controller is given every descriptor again, from the first on, so none may hold a frame's
    // write-back in place of its address. Without a ring it is given none.
    VEK_K30X_RX_CONTROL* first = K30xRxQueue(handle, 0);
    const bool has_ring = K30xIsRingInUse(first);
    if (has_ring) _VekK30xEmptyReceiveRing(handle, first);
    _VekK30xSetBits(handle, RxQueueControl(0), K30X_QUEUE_ENABLE);
    _VekK30xWriteRegister(handle, K30xRxQueueAt(0) + K30X_RING_HEAD, 0);
    _VekK30xWriteRegister(handle, K30xRxQueueAt(0) + K30X_RING_TAIL,
                          has_ring ? first->descriptor_count - 1 : 0);
    EnableOnPort(handle, VIRTUAL_RECEIVE_ENABLES, DOVRA_RCTL,
                 K30X_RCTL_PROMISCUOUS | K30X_RCTL_ENABLE);
    // The port may have switched its address off with its own unit.
    _VekK30xSetBits(Parent(handle),
                    DOVRA_RECEIVE_ADDRESSES + 8 * handle->VirtualFunction.Number + 4,
                    DOVRA_RECEIVE_ADDRESS_VALID);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return VEK_SUCCESS;
}

uint8_t _VekK30xVirtIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit) {
    const VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    if (queue >= (transmit ? k30x->TxQueueCount : k30x->RxQueueCount)) return 0;
    const uint32_t control = transmit ? TxQueueControl(queue) : RxQueueControl(queue);
    return (_VekReadMacRegister32Value(handle, control) & K30X_QUEUE_ENABLE) != 0;
}

VEK_STATUS _VekK30xVirtSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    TraceForcedType(__func__, type);
    return _VekK30xSetRxDescriptorType(handle, K30X_DESCRIPTOR_ADVANCED);
}

VEK_STATUS _VekK30xVirtSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    TraceForcedType(__func__, type);
    return _VekK30xSetTxDescriptorType(handle, K30X_DESCRIPTOR_ADVANCED);
}

// ---- Link and address

VEK_STATUS _VekK30xVirtResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                                 VEK_LINK_STATE* state) {
    if (state != nullptr) (void)VekGetLinkState(handle, state);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    return VekGetLinkState(Parent(handle), state);
}

VEK_STATUS _VekK30xVirtGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities) {
    return VekGetLinkCapabilities(Parent(handle), capabilities);
}

uint32_t _VekK30xVirtGetMediaType(VEK_ADAPTER_HANDLE handle) {
    return VekGetMediaType(Parent(handle));
}

uint8_t _VekK30xVirtIsLinkUp(VEK_ADAPTER_HANDLE handle) {
    const bool is_up = _VekReadMacRegister32Value(handle, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP;
    return std::exchange(g_link_was_up, is_up) != is_up;
}

VEK_STATUS _VekK30xVirtReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (address == nullptr) return VEK_SUCCESS;
    (void)VekReadReceiveAddress(Parent(handle), handle->VirtualFunction.Number, address, nullptr,
                                nullptr);
    return VEK_SUCCESS;
}

// ---- Statistics

VEK_STATUS _VekK30xVirtGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record,
                                            uint32_t size) {
    ExtendAll(handle);
    const VEK_K30X_STATISTICS& totals = _VekK30xInterface(handle)->Statistics;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    if (size < sizeof totals) return VEK_NOT_ENOUGH_SPACE;
    memcpy(record, &totals, sizeof totals);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    ExtendAll(handle);  // what the registers hold by now is counted no more
    _VekK30xInterface(handle)->Statistics = {};
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                              uint8_t receive) {
    if (transmit) Extend(handle, kFramesSent);
    if (receive) Extend(handle, kFramesReceived);
    return VEK_SUCCESS;
}

// ---- Capabilities

VEK_STATUS _VekK30xVirtInitializeCapabilities(VEK_ADAPTER_HANDLE handle) {
    handle->Capabilities = kCapabilities;
    return VEK_SUCCESS;
}

uint32_t _VekK30xVirtGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle) { return kInterruptCauses; }

uint32_t _VekK30xVirtGetPhyType(VEK_ADAPTER_HANDLE handle) { return 0; }

uint32_t _VekK30xVirtGetMaxFrameSize(VEK_ADAPTER_HANDLE handle) {
    return std::min(VekGetMaximumContiguousAllocationSize(), kLargestFrame);
}

#include "module0/traffic/k30x_units.h"

#include <utility>

#include "module0/k30x_register_access.h"
#include "module0/traffic/k30x_queues.h"
#include "module0/traffic/k30x_receive.h"
#include "module0/traffic/k30x_ring_access.h"
#include "module0/traffic/k30x_rings.h"
#include "module0/traffic/k30x_traffic_registers.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t TCTL_MULTIPLE_REQUESTS = 0x1000'0000;
// Collision distance 63, 15 attempts, short frames padded.
constexpr uint32_t TCTL_DEFAULTS = 0x3'F0F8;

constexpr uint32_t TIPG = 0x410;  // the gap between frames
constexpr uint32_t TIPG_OF_K302 = 0x00A0'080A;
constexpr uint32_t TIPG_ON_FIBER = 0x0060'2009;
constexpr uint32_t TIPG_ON_COPPER = 0x0060'2008;

constexpr uint32_t RX_FIFO_SIZES = 0x2404;  // KB of each of two buffers
constexpr uint32_t RX_FIFO_TWO_OF_32K = 0x0020'0020;
constexpr uint32_t TX_FIFO_SIZES = 0x3404;
constexpr uint32_t TX_FIFO_TWO_OF_20K = 0x0014'0014;

constexpr uint32_t RX_DMA_CONTROL = 0x2814;  // of queue 0
constexpr uint32_t RX_DMA_NO_SNOOP = 0x1000;

constexpr uint32_t WAKE_UP_CONTROL = 0x5800;
constexpr uint32_t MRQC_TRAFFIC_CLASSES = 0x1;

constexpr uint32_t kReceiveUnitBits =
    K30X_RCTL_PROMISCUOUS | K30X_RCTL_STORE_BAD | K30X_RCTL_ENABLE;
constexpr uint32_t kAddressesOfEveryController = 15;
constexpr uint32_t kBoardSettlesMs = 500;
constexpr uint32_t kFifoBuffers = 2;
constexpr uint32_t kQueueOfSecondBuffer = 8;

constexpr uint32_t HighWordOfAddress(uint32_t entry) {
    return DOVRA_RECEIVE_ADDRESSES + 8 * entry + 4;
}

bool HasBits(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t bits) {
    return (_VekReadMacRegister32Value(handle, reg) & bits) != 0;
}

uint32_t QueueMode(VEK_ADAPTER_HANDLE handle) {
    return GetBits(_VekReadMacRegister32Value(handle, K30X_MRQC), K30X_MRQC_SHORT_MODE);
}

bool HasPools(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == K30X_QXV10) return QueueMode(handle) == K30X_MRQC_POOLS_OF_QXV10;
    return handle->MacType >= K30X_K365 && QueueMode(handle) == K30X_MRQC_POOLS;
}

void EnableReceiveUnit(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    uint32_t control = _VekReadMacRegister32Value(handle, DOVRA_RCTL) | kReceiveUnitBits;
    const bool pools = HasPools(handle);
    _VekK30xInterface(handle)->IsNarrowedByPools = pools && index >= K30X_K366;
    if (_VekK30xInterface(handle)->IsNarrowedByPools) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Quvix is set. Disabling promiscuious modes unicast, multicast, and "
                      "broadcast in RCTL register\n");
        control &= ~K30X_RCTL_PROMISCUOUS;
    }
    _VekK30xWriteRegister(handle, DOVRA_RCTL, control);

    const uint32_t tail = K30xRxQueueAt(0) + K30X_RING_TAIL;
    if (index == K30X_K330 && _VekK30xHw(handle)->mac.special_device) {
        VekDelayMilliseconds(kBoardSettlesMs);
        const VEK_K30X_RX_CONTROL* first = K30xRxQueue(handle, 0);
        if (K30xIsRingInUse(first))
            _VekK30xWriteRegister(handle, tail, first->descriptor_count - 1);
    }
    // Each pool has addresses of its own, which were switched off with the unit.
    for (uint32_t entry = 0; entry < (pools ? kAddressesOfEveryController : 1); ++entry) {
        _VekK30xSetBits(handle, HighWordOfAddress(entry), DOVRA_RECEIVE_ADDRESS_VALID);
    }
    // The write of the tail makes the queue fetch.
    if (index >= K30X_K365) (void)_VekK30xChangeRegister(handle, tail, 0, 0);
}

void DisableReceiveUnit(VEK_ADAPTER_HANDLE handle) {
    _VekK30xInterface(handle)->IsNarrowedByPools = false;
    _VekK30xClearBits(handle, DOVRA_RCTL, kReceiveUnitBits);
    for (uint32_t entry = 0; entry < kAddressesOfEveryController; ++entry) {
        _VekK30xClearBits(handle, HighWordOfAddress(entry), DOVRA_RECEIVE_ADDRESS_VALID);
    }
    _VekK30xWriteRegister(handle, WAKE_UP_CONTROL, 0);
}

VEK_STATUS CheckDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    if (handle->MacType < K30X_K361) return VEK_FEATURE_NOT_SUPPORTED;
    return type > K30X_DESCRIPTOR_ADVANCED ? VEK_INVALID_PARAMETER : VEK_SUCCESS;
}

// An empty advanced descriptor has its address a second time, and bit 32 of that lies where a
// legacy one has its done bit.
void DropSecondAddresses(VEK_K30X_RX_CONTROL* control) {
    for (uint32_t i = 0; i < control->descriptor_count; ++i) {
        const VEK_K30X_DESCRIPTOR old = K30xReadDescriptor(&control->ring[i]);
        if (old.Word[2] != old.Word[0] || old.Word[3] != old.Word[1]) continue;
        K30xWriteDescriptor(&control->ring[i], {{old.Word[0], old.Word[1], 0, 0}});
    }
}

VEK_STATUS SelectQueues(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    (void)VekSetCurrentTxQueue(handle, queue);
    return VekSetCurrentRxQueue(handle, queue);
}

}  // namespace

VEK_STATUS _VekK30xSetupTransmitControl(VEK_ADAPTER_HANDLE handle) {
    const bool copper = VekGetMediaType(handle) == VEK_MEDIA_COPPER;
    const bool several = K30xIsOneOf(handle->MacType, K30X_QXV8, K30X_QXV9);
    _VekK30xSetBits(handle, DOVRA_TCTL, TCTL_DEFAULTS | (several ? TCTL_MULTIPLE_REQUESTS : 0));
    const uint32_t gap = copper ? TIPG_ON_COPPER : TIPG_ON_FIBER;
    _VekK30xWriteRegister(handle, TIPG, handle->MacType < K30X_K303 ? TIPG_OF_K302 : gap);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (enable) {
        _VekK30xSetBits(handle, DOVRA_TCTL, K30X_TCTL_ENABLE);
        (void)VekSetCurrentTxQueue(handle, VekGetCurrentTxQueue(handle));
    } else {
        _VekK30xClearBits(handle, DOVRA_TCTL, K30X_TCTL_ENABLE);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (enable ? EnableReceiveUnit : DisableReceiveUnit)(handle);
    if (_VekK30xHw(handle)->device_id == VEK_DEVICE_K330_B2) {
        _VekK30xClearBits(handle, RX_DMA_CONTROL, RX_DMA_NO_SNOOP);
    }
    return VEK_SUCCESS;
}

void _VekK30xWidenReceiveUnit(VEK_ADAPTER_HANDLE handle) {
    if (!std::exchange(_VekK30xInterface(handle)->IsNarrowedByPools, false)) return;
    _VekK30xSetBits(handle, DOVRA_RCTL, K30X_RCTL_PROMISCUOUS);
}

VEK_STATUS _VekK30xDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (queue >= _VekK30xGetRxQueueCount(handle) || handle->MacType < K30X_K365) {
        return VEK_INVALID_PARAMETER;
    }
    _VekK30xClearBits(handle, K30xRxQueueAt(queue) + K30X_QUEUE_CONTROL, K30X_QUEUE_ENABLE);
    _VekK30xInterface(handle)->DisabledRxQueues |= 1u << queue;
    return VEK_SUCCESS;
}

uint8_t _VekK30xIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index >= K30X_K365) {
        const uint32_t at = transmit == 1 ? K30xTxQueueAt(queue) : K30xRxQueueAt(queue);
        return HasBits(handle, at + K30X_QUEUE_CONTROL, K30X_QUEUE_ENABLE);
    }
    if (transmit == 1 && K30xIsChipset(index)) {
        return HasBits(handle, K30xTxArbitrationAt(queue), K30X_ARBITRATION_ENABLE);
    }
    return queue == 0 || (index == K30X_QXV10 && QueueMode(handle) != 0);
}

VEK_STATUS _VekK30xSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    const VEK_STATUS status = CheckDescriptorType(handle, type);
    if (status != VEK_SUCCESS) return status;
    const uint32_t current = VekGetCurrentRxQueue(handle);
    for (uint32_t queue = 0; VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue); ++queue) {
        if (control->descriptor_type == type) continue;
        if (K30xIsRingInUse(control)) _VekK30xTranslateWaitingFrames(control);
        control->descriptor_type = type;
        if (K30xHasExtendedDescriptors(handle->MacType)) {
            (void)_VekK30xChangeRegister(
                handle, K30X_RFCTL, K30X_RFCTL_EXTENDED,
                type == K30X_DESCRIPTOR_ADVANCED ? K30X_RFCTL_EXTENDED : 0);
        } else if (type == K30X_DESCRIPTOR_LEGACY && K30xIsRingInUse(control)) {
            DropSecondAddresses(control);
        }
        if (control->ring != nullptr) (void)_VekK30xSetupReceiveControl(handle, queue);
    }
    if (VekGetCurrentRxQueue(handle) != current) (void)VekSetCurrentRxQueue(handle, current);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    const VEK_STATUS status = CheckDescriptorType(handle, type);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t queue = 0; VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue); ++queue) {
        if (control->descriptor_type == type) continue;
        control->descriptor_type = type;
        VekDebugPrint(VEK_TRACE_START, "Setting TX descriptor type %d\n", type);
    }
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetRxDescriptorType(VEK_ADAPTER_HANDLE handle) {
    const VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, _VekK30xGetCurrentRxQueue(handle));
    return handle->MacType >= K30X_K361 && control != nullptr ? control->descriptor_type : 0;
}

uint32_t _VekK30xGetTxDescriptorType(VEK_ADAPTER_HANDLE handle) {
    const VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, _VekK30xGetCurrentTxQueue(handle));
    return handle->MacType >= K30X_K361 && control != nullptr ? control->descriptor_type : 0;
}

VEK_STATUS _VekK30xSetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* buffer_count) {
    *buffer_count = kFifoBuffers;
    if (!enable || handle->MacType != K30X_K366) {
        (void)VekFreeReceiveResources(handle);
        return SelectQueues(handle, 0);
    }
    constexpr VEK_DEBUG_MASK kMask = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;
    VekDebugPrint(kMask, "Setting TX FIFO size to 2 buffers of 20K\n");
    _VekK30xWriteRegister(handle, TX_FIFO_SIZES, TX_FIFO_TWO_OF_20K);
    VekDebugPrint(kMask, "Setting RX FIFO size to 2 buffers of 32K\n");
    _VekK30xWriteRegister(handle, RX_FIFO_SIZES, RX_FIFO_TWO_OF_32K);
    _VekK30xSetBits(handle, DOVRA_CTRL_EXT, K30X_CTRL_EXT_TRAFFIC_CLASSES);
    _VekK30xSetBits(handle, K30X_MRQC, MRQC_TRAFFIC_CLASSES);
    (void)VekSetTxDescriptorType(handle, K30X_DESCRIPTOR_ADVANCED);
    (void)VekSetRxDescriptorType(handle, K30X_DESCRIPTOR_ADVANCED);
    const VEK_STATUS status = SelectQueues(handle, 0);
    return VekFirstFailure(status, SelectQueues(handle, kQueueOfSecondBuffer));
}

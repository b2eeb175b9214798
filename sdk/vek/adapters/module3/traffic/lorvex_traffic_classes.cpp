#include "module3/traffic/lorvex_traffic_classes.h"

#include <algorithm>

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_fifo_modes.h"
#include "module3/traffic/lorvex_queue_mode.h"
#include "module3/traffic/lorvex_queue_ring.h"
#include "module3/virtual/lorvex_virtual_devices.h"
#include "registers/repeated_write.h"

namespace {

constexpr uint32_t RX_ARBITER_V128 = 0x3D00;
constexpr uint32_t RX_ARBITER = 0x2430;
constexpr uint32_t RX_ARBITER_OFF = 1u << 6;

constexpr uint32_t RX_CLASSES_V128 = 0x50A0;
constexpr uint32_t RX_CLASSES_V128_ON = 1u << 31;

constexpr uint32_t TX_MULTIPLE_QUEUES = 0x8120;
constexpr uint32_t TX_EIGHT_CLASSES = 0xD;
constexpr uint32_t TX_FUNCTIONS = 1u << 3;  // with virtual functions

// Three bits for each priority name its class.
constexpr uint32_t RX_PRIORITY_MAP = 0x3020;
constexpr uint32_t TX_PRIORITY_MAP = 0xC800;
constexpr uint32_t EACH_PRIORITY_ITS_OWN_CLASS = 0xFA'C688;

constexpr uint32_t QUEUE_RATE(uint32_t queue) {
    return (queue < 24 ? 0x820 : 0x1'22A0) + 4 * queue;
}
constexpr uint32_t QUEUE_RATE_SHIFT = 3;
constexpr uint32_t QUEUE_RATE_BITS = 0xFFFF'0FF8;
constexpr uint64_t kLargestRate = 511;
constexpr uint64_t kRateFactorOfValidationBoard = 3;

constexpr uint32_t kClasses = 8;

struct FIRST_QUEUES {
    uint32_t Transmit[kClasses];
    uint32_t Receive[kClasses];
};

constexpr FIRST_QUEUES kQueuesOfV128 = {
    {0, 4, 8, 12, 16, 20, 24, 28},
    {0, 8, 16, 24, 32, 40, 48, 56},
};
constexpr FIRST_QUEUES kQueues = {
    {0, 32, 64, 80, 96, 104, 112, 120},
    {0, 16, 32, 48, 64, 80, 96, 112},
};

void DividePacketBuffers(VEK_ADAPTER_HANDLE handle, bool on, uint32_t arbiter) {
    const uint32_t mode = on ? LORVEX_FIFO_EIGHT_BUFFERS : LORVEX_FIFO_ONE_BUFFER;
    (void)_VekLorvexSetTxFifoSize(handle, mode);
    (void)_VekLorvexSetRxFifoSize(handle, mode);
    (void)_VekChangeMacRegister32(handle, arbiter, RX_ARBITER_OFF, on ? 0 : RX_ARBITER_OFF);
}

VEK_STATUS SelectQueues(VEK_ADAPTER_HANDLE handle, uint32_t transmit, uint32_t receive) {
    const VEK_STATUS status = VekSetCurrentTxQueue(handle, transmit);
    return VekFirstFailure(status, VekSetCurrentRxQueue(handle, receive));
}

VEK_STATUS BuildClassQueues(VEK_ADAPTER_HANDLE handle, const FIRST_QUEUES& queues) {
    (void)VekSetTxDescriptorType(handle, LORVEX_DESCRIPTORS_LEGACY);
    (void)VekSetRxDescriptorType(handle, LORVEX_DESCRIPTORS_ADVANCED);
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < kClasses; ++i) {
        status =
            VekFirstFailure(status, SelectQueues(handle, queues.Transmit[i], queues.Receive[i]));
    }
    return status;
}

VEK_STATUS ReturnToFirstQueues(VEK_ADAPTER_HANDLE handle) {
    (void)VekFreeReceiveResources(handle);
    return SelectQueues(handle, 0, 0);
}

void MapPriorities(VEK_ADAPTER_HANDLE handle, uint32_t map) {
    (void)VekWriteMacRegister32(handle, RX_PRIORITY_MAP, map);
    (void)VekWriteMacRegister32(handle, TX_PRIORITY_MAP, map);
}

}  // namespace

VEK_STATUS _VekV128SetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count) {
    *class_count = kClasses;
    const bool on = enable == 1;
    DividePacketBuffers(handle, on, RX_ARBITER_V128);
    (void)_VekChangeMacRegister32(handle, RX_CLASSES_V128, RX_CLASSES_V128_ON,
                                  on ? RX_CLASSES_V128_ON : 0);
    return on ? BuildClassQueues(handle, kQueuesOfV128) : ReturnToFirstQueues(handle);
}

VEK_STATUS _VekLorvexSetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count) {
    *class_count = kClasses;
    const bool on = enable == 1;
    if (on && _VekLorvexHasPools(handle)) return VEK_RESOURCE_UNAVAILABLE;
    DividePacketBuffers(handle, on, RX_ARBITER);
    _VekLorvexSetQueueMode(handle, {.Classes = on});
    const uint32_t kept = _VekLorvexHasFunctions(handle) ? TX_FUNCTIONS : 0;
    (void)_VekChangeMacRegister32(handle, TX_MULTIPLE_QUEUES, TX_EIGHT_CLASSES & ~kept,
                                  on ? TX_EIGHT_CLASSES : 0);
    if (!on) {
        MapPriorities(handle, 0);
        return ReturnToFirstQueues(handle);
    }
    const VEK_STATUS status = BuildClassQueues(handle, kQueues);
    MapPriorities(handle, EACH_PRIORITY_ITS_OWN_CLASS);
    return status;
}

VEK_STATUS _VekLorvexSetQueueRate(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t rate) {
    const lorvex_mac_info& mac = _VekLorvexHw(handle)->mac;
    if (mac.type == lorvex_mac_V344 && mac.fixed_link_platform) {
        rate = static_cast<uint32_t>(std::min(rate * kRateFactorOfValidationBoard, kLargestRate));
    }
    (void)VekWriteMacRegister32(handle, QUEUE_RATE(queue),
                                rate << QUEUE_RATE_SHIFT & QUEUE_RATE_BITS);
    return VEK_SUCCESS;
}

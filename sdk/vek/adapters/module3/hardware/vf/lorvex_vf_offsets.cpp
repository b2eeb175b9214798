#include "module3/hardware/vf/lorvex_vf_offsets.h"

#include <algorithm>
#include <iterator>

#include "module3/hardware/common/lorvex_mailbox.h"

namespace {

struct PLACE {
    uint32_t Own;
    uint32_t InPort;  // for function 0
    uint32_t Stride;
    uint32_t Words = 1;
};

constexpr PLACE kPlaces[] = {
    {0x0000, 0x0300, 4},  // control
    {0x0010, 0x42A4, 0},  // link status
    {0x0100, 0x0B00, 4},  // interrupt causes
    {0x0104, 0x0C00, 4},  // set them
    {0x0108, 0x0D00, 4},  // enable them
    {0x010C, 0x0E00, 4},  // mask them
    {0x0110, 0x0F00, 4},  // clear them automatically
    {0x0114, 0x4D00, 4},  // mask them automatically
    {0x0140, 0x4E00, 4},  // vector of the mailbox
    {0x0200, 0x1'3000, 0x40, LORVEX_MAILBOX_WORDS},
    {0x02FC, 0x4C00, 4},     // mailbox control
    {0x0300, 0xEA00, 4},     // header split
    {0x101C, 0x101C, 0x40},  // frames received
    {0x1020, 0x1020, 0x40},  // bytes received
    {0x1024, 0xD020, 0x40},  // their high half
    {0x1034, 0xD01C, 0x40},  // multicast frames received
    {0x201C, 0x8300, 4},     // frames sent
    {0x2020, 0x8400, 8, 2},  // bytes sent
};

constexpr uint32_t QUEUE_SIZE = 0x40;
constexpr uint32_t OWN_RX_QUEUES = 0x1000;
constexpr uint32_t OWN_TX_QUEUES = 0x2000;
constexpr uint32_t PORT_RX_QUEUES = 0x1000;
constexpr uint32_t PORT_RX_QUEUES_FROM_64 = 0xD000;
constexpr uint32_t PORT_TX_QUEUES = 0x6000;
constexpr uint32_t kRxQueueRegisters[] = {0x00, 0x04, 0x08, 0x0C, 0x10, 0x14, 0x18, 0x28};
constexpr uint32_t kTxQueueRegisters[] = {0x00, 0x04, 0x08, 0x0C, 0x10, 0x18, 0x28, 0x38, 0x3C};

template <size_t N>
bool IsOfQueue(uint32_t reg, uint32_t queues, const uint32_t (&registers)[N]) {
    return reg - queues < LORVEX_VF_QUEUES * QUEUE_SIZE &&
           std::ranges::count(registers, reg % QUEUE_SIZE) != 0;
}

}  // namespace

uint32_t lorvex_get_pf_reg_offset_vf(uint32_t reg, uint32_t vf) {
    for (const PLACE& place : kPlaces) {
        const uint32_t within = reg - place.Own;
        if (within < 4 * place.Words && within % 4 == 0)
            return place.InPort + place.Stride * vf + within;
    }
    const uint32_t first_queue = LORVEX_VF_QUEUES * vf;
    if (IsOfQueue(reg, OWN_RX_QUEUES, kRxQueueRegisters)) {
        const uint32_t queues = first_queue < 64
                                    ? PORT_RX_QUEUES + QUEUE_SIZE * first_queue
                                    : PORT_RX_QUEUES_FROM_64 + QUEUE_SIZE * (first_queue - 64);
        return queues + (reg - OWN_RX_QUEUES);
    }
    if (IsOfQueue(reg, OWN_TX_QUEUES, kTxQueueRegisters))
        return PORT_TX_QUEUES + QUEUE_SIZE * first_queue + (reg - OWN_TX_QUEUES);
    return reg;
}

// Taking packets out of a receive queue. One thread a queue.
#pragma once
#include <cstdint>

#include "module3/traffic/lorvex_ring_access.h"

// Each pointer may be null. *length is the room, then what was copied; `descriptor` gets 16 bytes.
// VEK_RESOURCE_UNAVAILABLE: nothing has arrived.
VEK_STATUS _VekLorvexReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     void* buffer, uint32_t* length,
                                                     uint32_t* flags, void* descriptor);
VEK_STATUS _VekLorvexReceiveData(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                 uint32_t* length, uint32_t* flags);
// By head and tail it is one more than the packets that wait.
VEK_STATUS _VekLorvexGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    uint32_t* count);
// Arms the descriptor again and moves the tail onto it.
void _VekLorvexReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t index);

// ---- The steps that the first generation's revision 0 has in common with the others

struct LORVEX_RECEIVED {
    bool Done;
    bool EndOfPacket;
    uint32_t Length;
    uint32_t Flags;  // end of packet, errors and VLAN tag, as the caller gets them
};

LORVEX_RECEIVED _VekLorvexDecodeReceived(const lorvex_queue_ring& ring,
                                         const LORVEX_DESCRIPTOR& descriptor);
// At most `available` bytes of the next buffer; false when the caller wants none.
bool _VekLorvexCopyReceived(const lorvex_queue_ring& ring, uint32_t available, void* buffer,
                            uint32_t* length);
// As the controller is given it.
LORVEX_DESCRIPTOR _VekLorvexArmedDescriptor(const lorvex_queue_ring& ring, uint32_t index);
void _VekLorvexRearm(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t index, LORVEX_FORM form);
VEK_STATUS _VekLorvexCountReceived(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_FORM form,
                                   uint32_t* count);

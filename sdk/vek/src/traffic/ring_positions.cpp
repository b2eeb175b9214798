#include "traffic/ring_positions.h"

#include "registers/confirmed_read.h"
#include "registers/repeated_write.h"
#include "vek/os.h"

uint32_t _VekReadRingRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint32_t position = UINT32_MAX;
    (void)_VekReadConfirmedMacRegister32(handle, offset, &position);
    return position;
}

uint32_t _VekReadWrittenHead(const void* head_writeback) {
    uint32_t head = UINT32_MAX;
    if (head_writeback != nullptr) VekKernelToUserMemcpy(&head, head_writeback, sizeof head);
    return head;
}

void _VekMoveTransmitTail(VEK_ADAPTER_HANDLE handle, uint32_t tail_register, uint32_t tail) {
    (void)_VekWriteRepeatedMacRegister32(handle, tail_register, tail);
}

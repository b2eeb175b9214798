#include "module3/virtual/lorvex_virtual_rings.h"

#include "module3/hardware/vf/lorvex_vf_offsets.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_receive.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "registers/repeated_write.h"

namespace {

constexpr BIT_FIELD SRRCTL_THRESHOLD = Bits(24, 22);

constexpr uint32_t kFirstNumber = 16;
constexpr uint32_t kEnablePolls = 500;
constexpr uint32_t kEnablePollUs = 1000;

uint32_t PlaceInPort(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return lorvex_get_pf_reg_offset_vf(offset, _VekLorvexVirtIndex(handle));
}

}  // namespace

uint32_t _VekLorvexVirtIndex(VEK_ADAPTER_HANDLE handle) {
    return handle->VirtualFunction.Number - kFirstNumber;
}

VEK_STATUS _VekLorvexVirtReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t* value) {
    return VekReadMacRegister32(handle->VirtualFunction.Parent, PlaceInPort(handle, offset), value);
}

VEK_STATUS _VekLorvexVirtWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                            uint32_t value) {
    return VekWriteMacRegister32(handle->VirtualFunction.Parent, PlaceInPort(handle, offset),
                                 value);
}

bool _VekLorvexVirtEnableQueue(VEK_ADAPTER_HANDLE handle, uint32_t control_register) {
    (void)_VekChangeMacRegister32(handle, control_register, 0, LORVEX_QUEUE_ENABLE);
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kEnablePolls, kEnablePollUs, [&] {
        return (_VekReadMacRegister32Value(handle, control_register) & LORVEX_QUEUE_ENABLE) != 0;
    });
}

void _VekLorvexVirtProgramTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                       uint32_t queue) {
    _VekLorvexWriteTransmitRingRegisters(handle, ring, LORVEX_VF_TX_QUEUE(queue));
    if (!_VekLorvexTurnOnHeadWriteback(handle, *ring, LORVEX_VF_TX_QUEUE(queue))) return;
    const uint64_t address = ring->transmit.head_writeback_physical | LORVEX_TDWBAL_ENABLE;
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Wrote 0x%08X'0x%08X to VFTDWBAH'VFTDWBAL \n",
                  _VekLorvexLow(address), _VekLorvexHigh(address));
}

lorvex_queue_ring* _VekLorvexVirtProgramReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    if (ring == nullptr || ring->ring == nullptr) return ring;
    const uint32_t registers = LORVEX_RX_QUEUE(queue);
    ring->receive.descriptor_type = LORVEX_DESCRIPTORS_ADVANCED;
    _VekLorvexArmReceiveRing(handle, ring, registers);
    (void)_VekLorvexVirtEnableQueue(handle, registers + LORVEX_QUEUE_CONTROL);
    (void)_VekLorvexVirtSetReceiveDefaults(handle, queue);
    _VekLorvexWriteReceiveRingRegisters(handle, ring, registers);
    return ring;
}

VEK_STATUS _VekLorvexVirtSetReceiveDefaults(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    const uint32_t srrctl = LORVEX_RX_QUEUE(queue) + LORVEX_RING_SRRCTL;
    uint32_t value = _VekReadMacRegister32Value(handle, srrctl);
    value = PutBits(value, LORVEX_SRRCTL_BUFFER_KB, _VekLorvexBufferKb());
    value = PutBits(PutBits(value, LORVEX_SRRCTL_HEADER_SIZE, 0), SRRCTL_THRESHOLD, 0);
    value = PutBits(value, LORVEX_SRRCTL_DESCRIPTOR_TYPE,
                    ring != nullptr ? ring->receive.descriptor_type : LORVEX_DESCRIPTORS_ADVANCED);
    (void)_VekLorvexVirtWriteMacRegister32(handle, srrctl, value);
    VekDebugPrint(VEK_TRACE_START, "Wrote 0x%08x to the VF SRRCTL%d\n", value, queue);

    VEK_ADAPTER_HANDLE port = handle->VirtualFunction.Parent;
    const uint32_t vmolr = LORVEX_VMOLR(_VekLorvexVirtIndex(handle));
    value = _VekReadMacRegister32Value(port, vmolr) | LORVEX_VMOLR_DEFAULTS;
    (void)VekWriteMacRegister32(port, vmolr, value);
    VekDebugPrint(VEK_TRACE_START, "Wrote 0x%08x to the VMOLR\n", value);
    return VEK_SUCCESS;
}

// The record names the function's own tail register, and the handle translates it.
void _VekLorvexVirtReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           uint32_t index) {
    _VekLorvexReturnReceiveDescriptor(handle, queue, index);
}

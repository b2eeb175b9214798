// The one transmit and the one receive ring, in which every descriptor has a buffer of its own.
// There are no queues: the operations ignore that argument.
#include <algorithm>
#include <cstring>

#include "module2/v12x_adapter.h"
#include "traffic/descriptors.h"
#include "traffic/ring_positions.h"

namespace {

constexpr uint32_t kDefaultDescriptors = 64;
constexpr uint32_t DESCRIPTOR_MULTIPLE = 8;
constexpr uint32_t RING_ALIGNMENT = 4096;
constexpr uint32_t LARGEST_BUFFER = 0x4000;
constexpr uint32_t kFewestFreeToSend = 3;
constexpr uint32_t kWholeRing = UINT32_MAX;  // as number of loaded packets
constexpr uint32_t kConfirmPollUs = 1;

constexpr uint32_t SHORT_DESCRIPTOR = 0;  // the core's type for 16 bytes

struct DESCRIPTOR {
    uint64_t Buffer;
    uint32_t Command;
    uint32_t Status;
};
constexpr BIT_FIELD COMMAND_REPORT = Bits(27, 27);
constexpr BIT_FIELD COMMAND_LAST = Bits(24, 24);
constexpr BIT_FIELD COMMAND_TYPE = Bits(23, 20);  // 0: no data
constexpr uint32_t TYPE_DATA = 1;
constexpr BIT_FIELD COMMAND_LENGTH = Bits(19, 0);
constexpr BIT_FIELD RECEIVED_LENGTH = Bits(15, 0);  // in the command's place
constexpr BIT_FIELD STATUS_LAST = Bits(1, 1);
constexpr BIT_FIELD STATUS_DONE = Bits(0, 0);

constexpr BIT_FIELD FLAG_LAST = Bits(0, 0);  // of the caller's flags

struct RING_REGISTERS {
    uint32_t BaseLow;
    uint32_t BaseHigh;
    uint32_t Length;
    uint32_t Head;
    uint32_t Tail;
};
constexpr RING_REGISTERS kReceive = {0x118, 0x11C, 0x120, 0x128, 0x130};
constexpr RING_REGISTERS kTransmit = {0x608, 0x60C, 0x610, 0x618, 0x620};

constexpr uint32_t kTransmitControl = 0x5;
constexpr uint32_t kReceiveControlBits = 0x0403'8018;
constexpr uint32_t kFrameLimit = 0xFFFF'0000;

DESCRIPTOR* PlaceOf(const v12x_ring& ring, uint32_t index) {
    return static_cast<DESCRIPTOR*>(ring.Address) + index;
}

DESCRIPTOR ReadDescriptor(const v12x_ring& ring, uint32_t index) {
    DESCRIPTOR descriptor = {};
    _VekReadDescriptor(PlaceOf(ring, index), &descriptor, SHORT_DESCRIPTOR, 0);
    return descriptor;
}

void WriteDescriptor(const v12x_ring& ring, uint32_t index, const DESCRIPTOR& descriptor) {
    _VekWriteDescriptor(PlaceOf(ring, index), &descriptor, SHORT_DESCRIPTOR, 0);
}

bool IsDone(const DESCRIPTOR& descriptor) { return GetBits(descriptor.Status, STATUS_DONE) != 0; }

uint32_t Next(const v12x_ring& ring, uint32_t index) {
    return index + 1 < ring.DescriptorCount ? index + 1 : 0;
}

// ---- Memory

void TraceFreeing(bool transmit) {
    VekDebugPrint(VEK_TRACE_MEMORY, "Freeing %s Resources\n", transmit ? "TX" : "RX");
}

void FreeRing(VEK_ADAPTER_HANDLE handle, v12x_ring& ring) {
    VekFreeDeviceDmaMemory(handle, ring.Address);
    for (uint32_t i = 0; i < ring.BufferCount; ++i) VekFreeDeviceDmaMemory(handle, ring.Buffers[i]);
    VekFreeMemory(ring.Buffers);
    VekFreeMemory(ring.BufferPhysicalAddresses);
    ring = {};
}

// A running unit would go on using the memory, so it is told twice if need be.
void RetireRing(VEK_ADAPTER_HANDLE handle, bool transmit) {
    VEK_V12X_ADAPTER_INTERFACE* area = V12xOf(handle);
    v12x_ring& ring = transmit ? area->Transmit : area->Receive;
    if (ring.Address != nullptr && (transmit ? area->TransmitUnitOn : area->ReceiveUnitOn)) {
        const auto switch_unit =
            transmit ? handle->Table.SetTransmitUnit : handle->Table.SetReceiveUnit;
        if (switch_unit(handle, 0) != VEK_SUCCESS) (void)switch_unit(handle, 0);
    }
    FreeRing(handle, ring);
}

bool AllocateRingMemory(VEK_ADAPTER_HANDLE handle, v12x_ring& ring, uint32_t count, bool transmit) {
    const uint64_t rounded =
        (uint64_t{count} + DESCRIPTOR_MULTIPLE - 1) / DESCRIPTOR_MULTIPLE * DESCRIPTOR_MULTIPLE;
    if (rounded > UINT32_MAX / sizeof(DESCRIPTOR)) return false;
    ring.DescriptorCount = count = static_cast<uint32_t>(rounded);
    if (transmit) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Adjusted TxDescCount %d\n", count);
    } else {
        VekDebugPrint(VEK_TRACE_MEMORY, "Allocating rx descriptor ring\n");
    }
    ring.Address = VekAllocateDeviceDmaMemory(handle, count * sizeof(DESCRIPTOR), RING_ALIGNMENT,
                                              &ring.PhysicalAddress);
    if (ring.Address == nullptr) return false;

    ring.BufferPhysicalAddresses = VekAllocate<uint64_t>(count);
    ring.Buffers = VekAllocate<void*>(count);
    if (transmit) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Allocating TX Buffers\n");
    } else {
        VekDebugPrint(VEK_TRACE_MEMORY, "Allocating %d receive resources\n", count);
    }
    if (ring.BufferPhysicalAddresses == nullptr || ring.Buffers == nullptr) return false;
    ring.BufferCount = count;
    const uint32_t size = _VekV12xBufferSize();
    for (uint32_t i = 0; i < count; ++i) {
        ring.Buffers[i] =
            VekAllocateDeviceDmaMemory(handle, size, 0, &ring.BufferPhysicalAddresses[i]);
        if (ring.Buffers[i] == nullptr) {
            TraceFreeing(transmit);
            return false;
        }
        VekKernelMemset(ring.Buffers[i], 0, size);
    }
    return true;
}

// A ring that exists stays as it is. The first trace line says "TX" for both rings.
VEK_STATUS AllocateRing(VEK_ADAPTER_HANDLE handle, v12x_ring& ring, uint32_t count, bool transmit) {
    if (count == 0 || count == UINT32_MAX) count = kDefaultDescriptors;
    VekDebugPrint(VEK_TRACE_MEMORY, "Allocating %d TX resources\n", count);
    if (ring.Address != nullptr || AllocateRingMemory(handle, ring, count, transmit)) {
        return VEK_SUCCESS;
    }
    FreeRing(handle, ring);
    return VEK_ALLOCATION_FAILED;
}

void ProgramRing(pexa_hw* hw, const v12x_ring& ring, const RING_REGISTERS& registers,
                 uint32_t tail) {
    pexa_write(hw, registers.BaseLow, static_cast<uint32_t>(ring.PhysicalAddress));
    pexa_write(hw, registers.BaseHigh, static_cast<uint32_t>(ring.PhysicalAddress >> 32));
    pexa_write(hw, registers.Length, ring.DescriptorCount * sizeof(DESCRIPTOR));
    pexa_write(hw, registers.Head, 0);
    pexa_write(hw, registers.Tail, tail);
}

void ProgramReceiveRing(VEK_ADAPTER_HANDLE handle) {
    v12x_ring& ring = V12xOf(handle)->Receive;
    ring.NextToCheck = ring.FilledCount = 0;
    for (uint32_t i = 0; i < ring.DescriptorCount; ++i) {
        WriteDescriptor(ring, i, {ring.BufferPhysicalAddresses[i], 0, 0});
    }
    ProgramRing(PexaOf(handle), ring, kReceive, ring.DescriptorCount - 1);
}

void ProgramTransmitRing(VEK_ADAPTER_HANDLE handle) {
    v12x_ring& ring = V12xOf(handle)->Transmit;
    VekKernelMemset(ring.Address, 0, ring.DescriptorCount * sizeof(DESCRIPTOR));
    ring.NextToCheck = ring.NextToFill = 0;
    ring.FreeCount = ring.DescriptorCount;
    V12xOf(handle)->LoadedPackets = 0;
    ProgramRing(PexaOf(handle), ring, kTransmit, 0);
}

// The controller still knows the ring that was freed.
VEK_STATUS AllocateNewTransmitRing(VEK_ADAPTER_HANDLE handle, uint32_t count, uint64_t reserved) {
    const bool is_new = V12xOf(handle)->Transmit.Address == nullptr;
    const VEK_STATUS status = _VekV12xAllocateTransmitResources(handle, count, reserved);
    if (is_new && status == VEK_SUCCESS) ProgramTransmitRing(handle);
    return status;
}

VEK_STATUS AllocateNewReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t count, uint64_t reserved) {
    const bool is_new = V12xOf(handle)->Receive.Address == nullptr;
    const VEK_STATUS status = _VekV12xAllocateReceiveResources(handle, count, reserved);
    if (is_new && status == VEK_SUCCESS) ProgramReceiveRing(handle);
    return status;
}

// ---- Sending

void MoveTail(VEK_ADAPTER_HANDLE handle, uint32_t tail) {
    v12x_ring& ring = V12xOf(handle)->Transmit;
    const uint32_t sent = (tail + ring.DescriptorCount - ring.NextToFill) % ring.DescriptorCount;
    uint32_t& loaded = V12xOf(handle)->LoadedPackets;
    if (loaded != kWholeRing) loaded -= std::min(loaded, sent);
    ring.NextToFill = tail;
    _VekMoveTransmitTail(handle, kTransmit.Tail, tail);
}

// None without a ring, or when a register points outside it.
uint32_t CountFreeDescriptors(VEK_ADAPTER_HANDLE handle) {
    const uint32_t size = V12xOf(handle)->Transmit.DescriptorCount;
    const uint32_t tail = _VekReadRingRegister(handle, kTransmit.Tail);
    const uint32_t head = _VekReadRingRegister(handle, kTransmit.Head);
    if (tail >= size || head >= size) return 0;
    return head > tail ? head - tail : size - (tail - head);
}

VEK_STATUS GetTransmitResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = CountFreeDescriptors(handle);
    return V12xOf(handle)->Transmit.Address != nullptr ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

constexpr uint32_t DataCommand(bool last) {
    return PutBits(PutBits(PutBits(0u, COMMAND_TYPE, TYPE_DATA), COMMAND_REPORT, 1), COMMAND_LAST,
                   last);
}

VEK_STATUS TransmitDataAndDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                     uint32_t length, uint32_t* flags, void* given) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (given == nullptr) return VEK_INVALID_PARAMETER;
    v12x_ring& ring = V12xOf(handle)->Transmit;
    ring.FreeCount = CountFreeDescriptors(handle);
    if (ring.FreeCount < kFewestFreeToSend) return VEK_RESOURCE_UNAVAILABLE;

    const uint32_t index = ring.NextToFill;
    DESCRIPTOR descriptor;
    memcpy(&descriptor, given, sizeof descriptor);
    if (GetBits(descriptor.Command, COMMAND_TYPE) != 0 && packet != nullptr) {
        if (length > _VekV12xBufferSize()) return VEK_PACKET_TOO_LARGE;
        VekUserToKernelMemcpy(ring.Buffers[index], packet, length);
        descriptor.Buffer = ring.BufferPhysicalAddresses[index];
        descriptor.Command = PutBits(descriptor.Command, COMMAND_LENGTH, length);
        memcpy(given, &descriptor, sizeof descriptor);
    }
    WriteDescriptor(ring, index, descriptor);
    MoveTail(handle, Next(ring, index));
    return VEK_SUCCESS;
}

VEK_STATUS TransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                        uint32_t length, uint32_t* flags) {
    DESCRIPTOR descriptor = {0, DataCommand(flags == nullptr || GetBits(*flags, FLAG_LAST) != 0),
                             0};
    return TransmitDataAndDescriptor(handle, queue, packet, length, flags, &descriptor);
}

VEK_STATUS TransmitDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* descriptor) {
    return TransmitDataAndDescriptor(handle, queue, nullptr, 0, nullptr, descriptor);
}

VEK_STATUS TransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                  uint32_t length, uint32_t polls, uint32_t* flags) {
    const VEK_STATUS status = TransmitData(handle, queue, packet, length, flags);
    if (status != VEK_SUCCESS) return status;
    const v12x_ring& ring = V12xOf(handle)->Transmit;
    const uint32_t index = (ring.NextToFill != 0 ? ring.NextToFill : ring.DescriptorCount) - 1;
    const bool sent = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, kConfirmPollUs,
                              [&] { return IsDone(ReadDescriptor(ring, index)); });
    return sent ? VEK_SUCCESS : VEK_TRANSMIT_TIMEOUT;
}

// For the operations on many packets; they move none when this fails.
VEK_STATUS ReadTail(VEK_ADAPTER_HANDLE handle, uint32_t* tail, uint32_t* count) {
    const v12x_ring& ring = V12xOf(handle)->Transmit;
    *tail = _VekReadRingRegister(handle, kTransmit.Tail);
    if (*tail < ring.DescriptorCount) return VEK_SUCCESS;
    *count = 0;
    return ring.Address == nullptr ? VEK_RESOURCE_UNAVAILABLE : VEK_HARDWARE_FAILURE;
}

// The public operation has seen to it that `length` is a multiple of a size that fits a buffer.
VEK_STATUS LoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data, uint32_t length,
                       uint32_t packet_length, uint32_t* count) {
    const v12x_ring& ring = V12xOf(handle)->Transmit;
    const uint32_t free = CountFreeDescriptors(handle);
    *count = std::min(*count, free);
    uint32_t index = 0;
    const VEK_STATUS status = ReadTail(handle, &index, count);
    uint32_t& loaded = V12xOf(handle)->LoadedPackets;
    if (loaded != kWholeRing && *count != 0) loaded = *count == free ? kWholeRing : *count;
    uint32_t offset = 0;
    for (uint32_t i = 0; i < *count; ++i) {
        if (offset >= length) offset = 0;
        VekUserToKernelMemcpy(ring.Buffers[index], static_cast<const uint8_t*>(data) + offset,
                              packet_length);
        WriteDescriptor(
            ring, index,
            {ring.BufferPhysicalAddresses[index], DataCommand(true) | packet_length, 0});
        index = Next(ring, index);
        offset += packet_length;
    }
    return status;
}

VEK_STATUS TransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                           uint32_t length, uint32_t packet_length, uint32_t* count) {
    VEK_STATUS status = VEK_SUCCESS;
    if (data != nullptr) {
        status = VekLoadPackets(handle, queue, data, length, packet_length, count);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count from VekLoadPackets = %d\n", *count);
    } else {
        uint32_t available = 0;
        (void)VekGetTransmitResourceCount(handle, &available);
        *count = std::min({*count, available, V12xOf(handle)->LoadedPackets});
    }
    uint32_t tail = 0;
    if (status == VEK_SUCCESS) status = ReadTail(handle, &tail, count);
    if (status != VEK_SUCCESS) return status;

    // A tail that catches up with the head makes a full ring look empty.
    const v12x_ring& ring = V12xOf(handle)->Transmit;
    if (*count == ring.DescriptorCount ||
        (*count != 0 &&
         (tail + *count) % ring.DescriptorCount == _VekReadRingRegister(handle, kTransmit.Head))) {
        --*count;
    }
    MoveTail(handle, (tail + *count) % ring.DescriptorCount);
    return VEK_SUCCESS;
}

// ---- Receiving

VEK_STATUS ReceiveDataAndDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                    uint32_t* length, uint32_t* flags, void* copy) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    v12x_ring& ring = V12xOf(handle)->Receive;
    const uint32_t index = ring.NextToCheck;
    const DESCRIPTOR descriptor =
        ring.Address != nullptr ? ReadDescriptor(ring, index) : DESCRIPTOR{};
    if (flags != nullptr) *flags = GetBits(descriptor.Status, STATUS_LAST);
    if (copy != nullptr) memcpy(copy, &descriptor, sizeof descriptor);
    if (!IsDone(descriptor)) return VEK_RESOURCE_UNAVAILABLE;

    if (buffer != nullptr && length != nullptr && *length != 0) {
        const uint32_t received = GetBits(descriptor.Command, RECEIVED_LENGTH);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet length: %d\n", received);
        *length = std::min({*length, received, _VekV12xBufferSize()});
        VekKernelToUserMemcpy(buffer, ring.Buffers[index], *length);
    }
    WriteDescriptor(ring, index, {descriptor.Buffer, 0, 0});
    pexa_write(PexaOf(handle), kReceive.Tail, index);
    ring.NextToCheck = Next(ring, index);
    return VEK_SUCCESS;
}

VEK_STATUS ReceiveData(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer, uint32_t* length,
                       uint32_t* flags) {
    return ReceiveDataAndDescriptor(handle, queue, buffer, length, flags, nullptr);
}

VEK_STATUS GetReceiveResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    v12x_ring& ring = V12xOf(handle)->Receive;
    uint32_t filled = 0;
    for (uint32_t index = ring.NextToCheck;
         filled < ring.DescriptorCount && IsDone(ReadDescriptor(ring, index));
         index = Next(ring, index)) {
        ++filled;
    }
    *count = ring.FilledCount = filled;
    return ring.Address != nullptr ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

// ---- Queries

using WHICH_RING = v12x_ring VEK_V12X_ADAPTER_INTERFACE::*;

template <WHICH_RING RING>
VEK_STATUS GetDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = (V12xOf(handle)->*RING).DescriptorCount;
    return VEK_SUCCESS;
}

template <WHICH_RING RING>
VEK_STATUS CopyRingRecord(VEK_ADAPTER_HANDLE handle, void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    memcpy(record, &(V12xOf(handle)->*RING), sizeof(v12x_ring));
    return VEK_SUCCESS;
}

}  // namespace

uint32_t _VekV12xBufferSize() {
    return std::min(VekGetMaximumContiguousAllocationSize(), LARGEST_BUFFER);
}

VEK_STATUS _VekV12xAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                             uint64_t reserved) {
    return AllocateRing(handle, V12xOf(handle)->Transmit, count, true);
}

VEK_STATUS _VekV12xAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved) {
    return AllocateRing(handle, V12xOf(handle)->Receive, count, false);
}

VEK_STATUS _VekV12xFreeTransmitResources(VEK_ADAPTER_HANDLE handle) {
    TraceFreeing(true);
    if (_VekIsAdapterHandleValid(handle)) RetireRing(handle, true);
    return VEK_SUCCESS;
}

VEK_STATUS _VekV12xFreeReceiveResources(VEK_ADAPTER_HANDLE handle) {
    TraceFreeing(false);
    if (_VekIsAdapterHandleValid(handle)) RetireRing(handle, false);
    return VEK_SUCCESS;
}

void _VekV12xProgramRings(VEK_ADAPTER_HANDLE handle) {
    ProgramReceiveRing(handle);
    ProgramTransmitRing(handle);
}

// This leaves bit 1 of both controls clear: VekSetTransmitUnit and VekSetReceiveUnit set it.
void _VekV12xSetUpUnits(VEK_ADAPTER_HANDLE handle) {
    pexa_hw* hw = PexaOf(handle);
    pexa_write(hw, PEXA_TRANSMIT_CONTROL, kTransmitControl);
    pexa_write(hw, PEXA_RECEIVE_CONTROL, pexa_read(hw, PEXA_RECEIVE_CONTROL) | kReceiveControlBits);
    (void)pexa_update(hw, PEXA_CONTROL, PEXA_CONTROL_UNITS_SET_UP, 1);
    pexa_write(hw, PEXA_FRAME_LIMIT, kFrameLimit);
}

void _VekV12xFillRingSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    constexpr WHICH_RING kTransmitRing = &VEK_V12X_ADAPTER_INTERFACE::Transmit;
    constexpr WHICH_RING kReceiveRing = &VEK_V12X_ADAPTER_INTERFACE::Receive;
    table->AllocateTransmitResources = AllocateNewTransmitRing;
    table->AllocateReceiveResources = AllocateNewReceiveRing;
    table->FreeTransmitResources = _VekV12xFreeTransmitResources;
    table->FreeReceiveResources = _VekV12xFreeReceiveResources;
    table->TransmitData = TransmitData;
    table->TransmitDataAndConfirm = TransmitDataAndConfirm;
    table->TransmitDescriptorOnQueue = TransmitDescriptor;
    table->ReceiveData = ReceiveData;
    table->ReceiveDataAndDescriptorOnQueue = ReceiveDataAndDescriptor;
    table->GetTransmitResourceCountOnQueue = GetTransmitResourceCount;
    table->GetReceiveResourceCountOnQueue = GetReceiveResourceCount;
    table->TransmitDataAndDescriptorOnQueue = TransmitDataAndDescriptor;
    table->GetReceiveDescriptor = CopyRingRecord<kReceiveRing>;
    table->GetTransmitDescriptor = CopyRingRecord<kTransmitRing>;
    table->GetTransmitDescriptorCount = GetDescriptorCount<kTransmitRing>;
    table->GetReceiveDescriptorCount = GetDescriptorCount<kReceiveRing>;
    table->LoadPackets = LoadPackets;
    table->TransmitPackets = TransmitPackets;
}

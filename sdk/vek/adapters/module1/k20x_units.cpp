#include "module1/k20x_units.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "module1/k20x_register_access.h"
#include "traffic/dma_copy.h"

namespace {

using CB_RECORD = VEK_K20X_CB_RECORD;
using RFD_RECORD = VEK_K20X_RFD_RECORD;

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_DESCRIPTORS;

constexpr uint32_t kDefaultCbs = 64;
constexpr uint32_t kDefaultRfds = 256;
constexpr uint32_t kUnitSwitchMs = 10;
constexpr uint32_t kConfirmPollUs = 1;
constexpr uint32_t kNopUs = 1;

// How both kinds of block begin; a frame follows.
struct HEADER {
    uint16_t Status;
    uint16_t Command;
    uint32_t Link;
    uint32_t Buffers;  // or, from here on, a command's own bytes
    uint16_t Count;
    uint16_t Size;  // of an RFD's buffer; in a CB the transmit threshold and the number of buffers
};
constexpr BIT_FIELD STATUS_COMPLETE = Bits(15, 15);
constexpr uint16_t COMMAND_END_OF_LIST = 0x8000;
constexpr uint16_t COMMAND_SUSPEND = 0x4000;
constexpr uint16_t OPCODE_ADDRESS = 1;
constexpr uint16_t OPCODE_CONFIGURE = 2;
constexpr uint16_t OPCODE_TRANSMIT = 4;
constexpr uint32_t NO_BUFFERS = 0xFFFF'FFFF;
constexpr BIT_FIELD COUNT_END_OF_FRAME = Bits(15, 15);
constexpr BIT_FIELD COUNT_VALID = Bits(14, 14);
constexpr BIT_FIELD COUNT_BYTES = Bits(13, 0);
constexpr BIT_FIELD SIZE_BUFFER_COUNT = Bits(15, 8);
constexpr BIT_FIELD SIZE_THRESHOLD = Bits(7, 0);  // in units of 8 bytes

constexpr uint32_t CB_BYTES = 2048;
constexpr uint16_t RFD_BUFFER_BYTES = 2048;
constexpr uint32_t RFD_BYTES = sizeof(HEADER) + RFD_BUFFER_BYTES;
constexpr uint32_t BLOCK_ALIGNMENT = 4096;

uint8_t* At(void* block, size_t offset) { return static_cast<uint8_t*>(block) + offset; }

HEADER ReadHeader(const void* block) {
    HEADER header = {};
    VekKernelToUserMemcpy(&header, block, sizeof header);
    return header;
}

// With a link or a command lost, a unit would go on at bus address 0 or stay where it is for good.
void WriteHeader(void* block, const HEADER& header) {
    (void)_VekCopyToDma(block, &header, sizeof header);
}

// Only that word: the controller may be writing the block's status or its frame.
void WriteCommand(void* block, uint16_t command) {
    (void)_VekCopyToDma(At(block, offsetof(HEADER, Command)), &command, sizeof command);
}

void Renew(void* block, uint32_t size, const HEADER& header) {
    VekKernelMemset(block, 0, size);
    WriteHeader(block, header);
}

bool IsComplete(const void* block) {
    return GetBits(ReadHeader(block).Status, STATUS_COMPLETE) != 0;
}

template <typename RECORD>
uint32_t LinkOf(const RECORD* record) {
    return static_cast<uint32_t>(record->Next->PhysicalAddress);
}

HEADER EmptyRfd(const RFD_RECORD* record, bool last) {
    return {0,
            last ? COMMAND_END_OF_LIST : uint16_t{0},
            LinkOf(record),
            NO_BUFFERS,
            0,
            RFD_BUFFER_BYTES};
}

// ---- Memory. The records of a ring are one array.

template <typename RECORD>
uint32_t SizeOf(const RECORD* ring) {
    return ring != nullptr ? static_cast<uint32_t>(ring->Previous - ring) + 1 : 0;
}

template <typename RECORD>
RECORD* NewRecords(uint32_t count) {
    RECORD* ring = VekAllocate<RECORD>(count);
    for (uint32_t i = 0; ring != nullptr && i < count; ++i) {
        ring[i].Next = &ring[(i + 1) % count];
        ring[i].Next->Previous = &ring[i];
    }
    return ring;
}

template <typename RECORD>
bool AddBlock(VEK_ADAPTER_HANDLE handle, RECORD* record, uint32_t size) {
    record->Block =
        VekAllocateDeviceDmaMemory(handle, size, BLOCK_ALIGNMENT, &record->PhysicalAddress);
    if (record->Block != nullptr) VekKernelMemset(record->Block, 0, size);
    return record->Block != nullptr;
}

// Without its links, a unit that is switched on would go on at bus address 0.
void LinkCbRing(VEK_K20X_ADAPTER_INTERFACE* area) {
    for (uint32_t i = 0; i < SizeOf(area->CbRing); ++i) {
        const CB_RECORD* record = &area->CbRing[i];
        Renew(record->Block, CB_BYTES,
              {0, 0, LinkOf(record), NO_BUFFERS, PutBits(uint16_t{0}, COUNT_END_OF_FRAME, 1), 0});
    }
}

void LinkRfdRing(VEK_K20X_ADAPTER_INTERFACE* area) {
    for (uint32_t i = 0; i < SizeOf(area->RfdRing); ++i) {
        const RFD_RECORD* record = &area->RfdRing[i];
        Renew(record->Block, RFD_BYTES, EmptyRfd(record, record->Next == area->RfdRing));
    }
    area->RxToProcess = area->RfdRing;
}

void FreeCbRing(VEK_ADAPTER_HANDLE handle) {
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (area->CommandUnitRunning) (void)_VekK20xSetTransmitUnit(handle, 0);
    for (uint32_t i = 0; i < SizeOf(area->CbRing); ++i) {
        VekFreeDeviceDmaMemory(handle, area->CbRing[i].Block);
        VekFreeMemory(area->CbRing[i].Staged);
    }
    VekFreeMemory(area->CbRing);
    area->CbRing = area->CbToSend = area->CbToCleanUp = nullptr;
}

void FreeRfdRing(VEK_ADAPTER_HANDLE handle) {
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (area->ReceiveUnitStarted) (void)_VekK20xSetReceiveUnit(handle, 0);
    for (uint32_t i = 0; i < SizeOf(area->RfdRing); ++i)
        VekFreeDeviceDmaMemory(handle, area->RfdRing[i].Block);
    VekFreeMemory(area->RfdRing);
    area->RfdRing = area->RxToProcess = nullptr;
}

uint32_t CountOrDefault(uint32_t count, uint32_t usual) {
    return count == 0 || count == UINT32_MAX ? usual : count;
}

void TraceRingAddress(const char* kind, uint64_t address) {
    VekDebugPrint(VEK_TRACE_MEMORY, "%s descriptor ring at physical addr: 0x%08X'%08X\n", kind,
                  static_cast<uint32_t>(address >> 32), static_cast<uint32_t>(address));
}

template <typename RECORD>
void DumpRing(const char* kind, const RECORD* ring) {
    for (uint32_t i = 0; i < SizeOf(ring); ++i) {
        const HEADER header = ReadHeader(ring[i].Block);
        VekDebugPrint(kTrace, "%s-%02i) Stat=%04x Cmd=%04x Link=%08x Cur=%8p Next=%8p, Phys=%08x\n",
                      kind, i, header.Status, header.Command, header.Link,
                      static_cast<const void*>(&ring[i]), static_cast<const void*>(ring[i].Next),
                      static_cast<uint32_t>(ring[i].PhysicalAddress));
    }
}

// ---- Commands

// Puts the command's own bytes into the block and answers its command word.
uint16_t Fill(VEK_K20X_ADAPTER_INTERFACE* area, CB_RECORD* record, const void* data,
              uint32_t length, K20X_FILLER filler) {
    uint8_t* own_bytes = At(record->Block, offsetof(HEADER, Buffers));
    switch (filler) {
        case K20X_FILLER::CONFIGURE:
            VekUserToKernelMemcpy(own_bytes, &area->ConfigByteMap, sizeof area->ConfigByteMap);
            area->AdvertisementWord = area->ConfigByteMap.Bytes[K20X_CONFIG_ADVERTISEMENT];
            return OPCODE_CONFIGURE;
        case K20X_FILLER::ADDRESS:
            VekUserToKernelMemcpy(own_bytes, data, length);
            return OPCODE_ADDRESS;
        case K20X_FILLER::TRANSMIT: {
            record->Length = length = std::min(length, K20X_LARGEST_FRAME);
            const HEADER header = {
                0,
                0,
                LinkOf(record),
                NO_BUFFERS,
                PutBits(static_cast<uint16_t>(length), COUNT_END_OF_FRAME, 1),
                PutBits(PutBits(uint16_t{0}, SIZE_THRESHOLD, length / 8), SIZE_BUFFER_COUNT, 1)};
            WriteHeader(record->Block, header);
            VekUserToKernelMemcpy(At(record->Block, sizeof header), data, length);
            // Now, for the newest frame's block is not taken back until another is sent.
            area->Statistics[K20X_BYTES_SENT] += length;
            return OPCODE_TRANSMIT;
        }
        case K20X_FILLER::STOP:
            break;
    }
    return COMMAND_END_OF_LIST;
}

VEK_STATUS RefuseUnlessRunning(VEK_ADAPTER_HANDLE handle, const void* packet) {
    if (K20xOf(handle)->CommandUnitRunning)
        return packet != nullptr ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
    return VekTraceFailure(VEK_ADAPTER_START_REQUIRED, kTrace,
                           "_VekK20xTransmitData: VEK_ADAPTER_START_REQUIRED!!!\n");
}

uint32_t LimitToFreeBlocks(VEK_ADAPTER_HANDLE handle, uint32_t count) {
    uint32_t available = 0;
    (void)VekGetTransmitResourceCount(handle, &available);
    return std::min(count, available);
}

// The public operation has seen to it that `length` is a multiple of `packet_length`.
VEK_STATUS LoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data, uint32_t length,
                       uint32_t packet_length, uint32_t* count) {
    if (packet_length > handle->MaxFrameSize) return VEK_INVALID_PARAMETER;
    const uint32_t available = LimitToFreeBlocks(handle, UINT32_MAX);
    *count = std::min(*count, available);
    CB_RECORD* const first = K20xOf(handle)->CbToSend;
    CB_RECORD* record = first;
    uint32_t offset = 0;
    for (uint32_t i = 0; i < *count; ++i, record = record->Next) {
        memcpy(record->Staged, static_cast<const uint8_t*>(data) + offset, packet_length);
        record->StagedLength = packet_length;
        offset += packet_length;
        if (offset >= length) offset = 0;
    }
    // A whole load leaves out the blocks in use, whose older packets would go out among its own.
    if (*count == available) {
        for (; record != first; record = record->Next) record->StagedLength = 0;
    }
    return VEK_SUCCESS;
}

// From `record` on, round the ring. Null: nothing was ever loaded.
const CB_RECORD* FindLoaded(const CB_RECORD* record) {
    const CB_RECORD* const first = record;
    while (record->StagedLength == 0) {
        record = record->Next;
        if (record == first) return nullptr;
    }
    return record;
}

VEK_STATUS TransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                           uint32_t length, uint32_t packet_length, uint32_t* count) {
    VEK_STATUS status = VEK_SUCCESS;
    if (data != nullptr) {
        status = VekLoadPackets(handle, queue, data, length, packet_length, count);
        VekDebugPrint(kTrace, "Packet Count from VekLoadPackets = %d\n", *count);
        if (status != VEK_SUCCESS) return status;  // else older packets would go out
    } else {
        *count = LimitToFreeBlocks(handle, *count);
        VekDebugPrint(kTrace, "Packet Count = %d\n", *count);
    }
    // A ring is never loaded whole, and is sent again and again.
    const CB_RECORD* record = K20xOf(handle)->CbToSend;
    uint32_t accepted = 0;
    for (uint32_t i = 0; i < *count; ++i, record = record->Next) {
        record = FindLoaded(record);
        if (record == nullptr) break;
        status = VekTransmitData(handle, record->Staged, record->StagedLength, nullptr);
        accepted += status == VEK_SUCCESS;
    }
    *count = accepted;
    return status;
}

// ---- The receive unit

uint32_t ReceiveUnitState(VEK_ADAPTER_HANDLE handle) {
    return GetBits(_VekK20xRead8(handle, K20X_STATUS), K20X_RECEIVE_UNIT_STATE);
}

// Behind the frames that nobody has taken yet.
VEK_STATUS StartReceiveUnit(VEK_ADAPTER_HANDLE handle) {
    const RFD_RECORD* const first = K20xOf(handle)->RxToProcess;
    const RFD_RECORD* record = first;
    while (IsComplete(record->Block) && record->Next != first) record = record->Next;
    return _VekK20xIssueUnitCommand(handle, K20X_START_RECEIVE_UNIT, record->PhysicalAddress);
}

void RestartExhaustedReceiveUnit(VEK_ADAPTER_HANDLE handle) {
    const uint32_t state = ReceiveUnitState(handle);
    // One that was switched on with a full ring is idle. A lost reading would look the same.
    const bool waits = K20xOf(handle)->ReceiveUnitStarted && state == K20X_RECEIVE_UNIT_IDLE &&
                       ReceiveUnitState(handle) == K20X_RECEIVE_UNIT_IDLE;
    if (state != K20X_RECEIVE_UNIT_EXHAUSTED && !waits) return;
    VekDebugPrint(kTrace, "RNR at Rx pointers: RxToProcess=%8p\n",
                  static_cast<void*>(K20xOf(handle)->RxToProcess));
    // A unit that was already exhausted when it was switched on has not counted as started, and
    // nothing would stop it before its ring is freed.
    if (StartReceiveUnit(handle) == VEK_SUCCESS) K20xOf(handle)->ReceiveUnitStarted = true;
}

// ---- Queries

template <auto RING>
VEK_STATUS CopyFirstRecord(VEK_ADAPTER_HANDLE handle, void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    const auto* ring = K20xOf(handle)->*RING;
    if (ring == nullptr) return VEK_ADAPTER_START_REQUIRED;
    memcpy(record, ring, sizeof *ring);
    return VEK_SUCCESS;
}

template <auto RING>
VEK_STATUS GetDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = SizeOf(K20xOf(handle)->*RING);
    return *count != 0 ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

}  // namespace

void _VekK20xFillUnitSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    using AREA = VEK_K20X_ADAPTER_INTERFACE;
    table->AllocateTransmitResources = _VekK20xAllocateTransmitResources;
    table->AllocateReceiveResources = _VekK20xAllocateReceiveResources;
    table->FreeTransmitResources = _VekK20xFreeTransmitResources;
    table->FreeReceiveResources = _VekK20xFreeReceiveResources;
    table->SetTransmitUnit = _VekK20xSetTransmitUnit;
    table->SetReceiveUnit = _VekK20xSetReceiveUnit;
    table->TransmitData = [](auto handle, uint32_t, auto packet, auto length, uint32_t*) {
        return _VekK20xTransmitData(handle, packet, length);
    };
    table->TransmitDataAndConfirm = [](auto handle, uint32_t, auto packet, auto length,
                                       auto timeout_ms, uint32_t*) {
        return _VekK20xTransmitDataAndConfirm(handle, packet, length, timeout_ms);
    };
    table->ReceiveData = [](auto handle, uint32_t, auto buffer, auto length, auto last) {
        return _VekK20xReceiveData(handle, buffer, length, last);
    };
    table->GetTransmitResourceCountOnQueue = [](auto handle, uint32_t, auto count) {
        return _VekK20xGetTransmitResourceCount(handle, count);
    };
    table->GetReceiveResourceCountOnQueue = [](auto handle, uint32_t, auto count) {
        return _VekK20xGetReceiveResourceCount(handle, count);
    };
    table->GetReceiveDescriptor = CopyFirstRecord<&AREA::RfdRing>;
    table->GetTransmitDescriptor = CopyFirstRecord<&AREA::CbRing>;
    table->GetTransmitDescriptorCount = GetDescriptorCount<&AREA::CbRing>;
    table->GetReceiveDescriptorCount = GetDescriptorCount<&AREA::RfdRing>;
    table->LoadPackets = LoadPackets;
    table->TransmitPackets = TransmitPackets;
}

// ---- Rings

VEK_STATUS _VekK20xAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                             uint64_t reserved) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    const bool was_running = area->CommandUnitRunning;
    FreeCbRing(handle);
    count = CountOrDefault(count, kDefaultCbs);
    area->CbRing = NewRecords<CB_RECORD>(count);
    if (area->CbRing == nullptr) return VEK_ALLOCATION_FAILED;
    VekDebugPrint(VEK_TRACE_MEMORY, "Allocating %d command block descriptors\n", count);
    for (uint32_t i = 0; i < count; ++i) {
        CB_RECORD* record = &area->CbRing[i];
        if (AddBlock(handle, record, CB_BYTES)) record->Staged = VekAllocate<uint8_t>(CB_BYTES);
        if (record->Staged == nullptr) {
            FreeCbRing(handle);
            return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_MEMORY,
                                   "CB resource allocation failed.\n");
        }
    }
    LinkCbRing(area);
    area->CbToCleanUp = area->CbToSend = area->CbRing;
    TraceRingAddress("CB", area->CbRing->PhysicalAddress);
    return was_running ? _VekK20xSetTransmitUnit(handle, 1) : VEK_SUCCESS;
}

VEK_STATUS _VekK20xAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved) {
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    const bool was_running = area->ReceiveUnitStarted;
    FreeRfdRing(handle);
    count = CountOrDefault(count, kDefaultRfds);
    area->RfdRing = NewRecords<RFD_RECORD>(count);
    bool whole = area->RfdRing != nullptr;
    if (whole) VekDebugPrint(VEK_TRACE_MEMORY, "Allocating %d receive resources\n", count);
    for (uint32_t i = 0; whole && i < count; ++i)
        whole = AddBlock(handle, &area->RfdRing[i], RFD_BYTES);
    if (!whole) {
        FreeRfdRing(handle);
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_MEMORY,
                               "RX resource allocation failed.\n");
    }
    LinkRfdRing(area);
    TraceRingAddress("RX", area->RfdRing->PhysicalAddress);
    return was_running ? _VekK20xSetReceiveUnit(handle, 1) : VEK_SUCCESS;
}

VEK_STATUS _VekK20xFreeTransmitResources(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) {
        return VekTraceFailure(VEK_INVALID_HANDLE, VEK_TRACE_RELEASE, "%s: Handle is not valid\n",
                               __func__);
    }
    FreeCbRing(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK20xFreeReceiveResources(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) {
        return VekTraceFailure(VEK_INVALID_HANDLE, VEK_TRACE_RELEASE, "%s: Handle is not valid\n",
                               __func__);
    }
    FreeRfdRing(handle);
    return VEK_SUCCESS;
}

void _VekK20xSetupTransmitStructures(VEK_ADAPTER_HANDLE handle) {
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    LinkCbRing(area);
    if (VekIsTraceEnabled(kTrace)) {
        VekDebugPrint(kTrace, "Tx pointers: CbToSend=%8p, CbToCleanUp=%8p\n",
                      static_cast<void*>(area->CbToSend), static_cast<void*>(area->CbToCleanUp));
        DumpRing("Tx", area->CbRing);
    }
    area->CbToSend = area->CbToCleanUp = area->CbRing;
}

void _VekK20xSetupReceiveStructures(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    LinkRfdRing(K20xOf(handle));
}

void _VekK20xDumpReceiveRing(VEK_ADAPTER_HANDLE handle) {
    const VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (!VekIsTraceEnabled(kTrace)) return;
    VekDebugPrint(kTrace, "Rx pointers: RxToProcess=%8p\n", static_cast<void*>(area->RxToProcess));
    if (area->RfdRing == nullptr) VekDebugPrint(kTrace, "Rx pointer is NULL\n");
    DumpRing("Rx", area->RfdRing);
}

VEK_STATUS _VekK20xSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (enable == 1 && !area->CommandUnitRunning) {
        if (!area->AdapterStarted) {
            VekDebugPrint(kTrace, "_VekK20xSetTransmitUnit: WARNING!!! AdapterStarted is FALSE!\n");
        }
        VekDebugPrint(kTrace, "Enabling the command unit!\n");
        return _VekK20xIssueFirstCb(handle);
    }
    if (enable != 0) return VEK_SUCCESS;
    VekDebugPrint(kTrace, "Disabling the command unit!\n");
    const VEK_STATUS status = _VekK20xExecuteCb(handle, nullptr, 0, K20X_FILLER::STOP);
    area->CommandUnitRunning = false;
    return status;
}

VEK_STATUS _VekK20xSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    VEK_STATUS status = VEK_SUCCESS;
    if (enable == 1 && !area->ReceiveUnitStarted) {
        if (area->RfdRing == nullptr) return VEK_RESOURCE_UNAVAILABLE;
        VekDebugPrint(kTrace, "Enabling the receive unit\n");
        if (IsComplete(area->RxToProcess->Previous->Block)) {
            // The ring is full: the unit has no place before a frame is taken.
            area->ReceiveUnitStarted = true;
            return VEK_SUCCESS;
        }
        status = StartReceiveUnit(handle);
        VekDelayMilliseconds(kUnitSwitchMs);
        uint32_t state = ReceiveUnitState(handle);
        // Nothing would stop a unit that only seems not to run before its ring is freed.
        if (state != K20X_RECEIVE_UNIT_READY) state = ReceiveUnitState(handle);
        if (state != K20X_RECEIVE_UNIT_READY) {
            return VekTraceFailure(VEK_ADAPTER_START_REQUIRED, kTrace,
                                   "RU did not start RuStatus = %02X\n",
                                   PutBits(0u, K20X_RECEIVE_UNIT_STATE, state));
        }
        area->ReceiveUnitStarted = true;
    } else if (enable == 0 && area->ReceiveUnitStarted) {
        VekDebugPrint(kTrace, "Stopping the receive unit\n");
        const auto stop = [&] {
            status = _VekK20xIssueUnitCommand(handle, K20X_ABORT_RECEIVE_UNIT);
            VekDelayMilliseconds(kUnitSwitchMs);
            return ReceiveUnitState(handle) != K20X_RECEIVE_UNIT_READY;
        };
        // Twice if need be, for whoever switches the unit off may free its ring next.
        if (!stop() && !stop()) {
            return VekTraceFailure(VEK_ADAPTER_START_REQUIRED, kTrace, "RU did not stop\n");
        }
        area->ReceiveUnitStarted = false;
    }
    return status;
}

// ---- Commands

VEK_STATUS _VekK20xIssueFirstCb(VEK_ADAPTER_HANDLE handle) {
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (area->CbToSend == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    uint32_t count = 0;
    (void)_VekK20xGetTransmitResourceCount(handle, &count);
    if (count <= 1) {
        return VekTraceFailure(VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_START,
                               "_VekK20xExecuteCb: ResourceCount = %d\n", count);
    }
    WriteCommand(area->CbToSend->Block, COMMAND_SUSPEND);
    const VEK_STATUS status =
        _VekK20xIssueUnitCommand(handle, K20X_START_COMMAND_UNIT, area->CbToSend->PhysicalAddress);
    // A controller that takes no command shows at the next one, but a lost access does not.
    if (status != VEK_SUCCESS && status != VEK_TIMEOUT) return status;
    area->CbToSend = area->CbToSend->Next;
    area->CommandUnitRunning = true;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK20xExecuteCb(VEK_ADAPTER_HANDLE handle, const void* data, uint32_t length,
                             K20X_FILLER filler) {
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (!area->CommandUnitRunning) {
        return VekTraceFailure(VEK_ADAPTER_START_REQUIRED, kTrace,
                               "_VekK20xExecuteCb: Command issued when cmd unit not running\n");
    }
    // Frames leave a block for the command that stops the unit.
    uint32_t count = 0;
    (void)_VekK20xGetTransmitResourceCount(handle, &count);
    if (filler == K20X_FILLER::TRANSMIT && count <= 2) return VEK_RESOURCE_UNAVAILABLE;
    if (count <= 1) {
        return VekTraceFailure(VEK_RESOURCE_UNAVAILABLE, kTrace,
                               "_VekK20xExecuteCb: No resources - ResourceCount = %d\n", count);
    }

    CB_RECORD* record = area->CbToSend;
    record->Length = 0;
    WriteCommand(record->Block, Fill(area, record, data, length, filler) | COMMAND_SUSPEND);
    // Only now may the unit run on from the block before.
    void* previous = record->Previous->Block;
    HEADER header = {};
    (void)_VekCopyFromDma(&header, previous, sizeof header);  // its frame may still be waiting
    WriteCommand(previous, header.Command & ~COMMAND_SUSPEND);
    const VEK_STATUS status = _VekK20xIssueUnitCommand(handle, K20X_RESUME_COMMAND_UNIT);
    area->CbToSend = record->Next;
    return status;
}

// ---- Frames

VEK_STATUS _VekK20xTransmitData(VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length) {
    const VEK_STATUS status = RefuseUnlessRunning(handle, packet);
    if (status != VEK_SUCCESS) return status;
    if (K20xOf(handle)->NopBeforeTransmit) {
        (void)_VekK20xIssueUnitCommand(handle, K20X_NO_OPERATION);
        VekDelayMicroseconds(kNopUs);
    }
    return _VekK20xExecuteCb(handle, packet, length, K20X_FILLER::TRANSMIT);
}

VEK_STATUS _VekK20xTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, const void* packet,
                                          uint32_t length, uint32_t timeout_ms) {
    VEK_STATUS status = RefuseUnlessRunning(handle, packet);
    if (status == VEK_SUCCESS)
        status = _VekK20xExecuteCb(handle, packet, length, K20X_FILLER::TRANSMIT);
    if (status != VEK_SUCCESS) return status;
    const void* block = K20xOf(handle)->CbToSend->Previous->Block;
    const bool sent = VekPoll(POLL_ORDER::READ_THEN_PAUSE, uint64_t{timeout_ms} * 1000,
                              kConfirmPollUs, [&] { return IsComplete(block); });
    return sent ? VEK_SUCCESS : VEK_TRANSMIT_TIMEOUT;
}

VEK_STATUS _VekK20xGetTransmitResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = 0;
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (area->CbToSend == nullptr) return VEK_RESOURCE_UNAVAILABLE;

    const CB_RECORD* boundary = area->CbToSend;
    while (boundary != area->CbToCleanUp && !IsComplete(boundary->Block))
        boundary = boundary->Previous;
    for (CB_RECORD*& record = area->CbToCleanUp; record != boundary; record = record->Next) {
        record->Length = 0;
        Renew(record->Block, CB_BYTES, {0, 0, LinkOf(record), NO_BUFFERS, 0, 0});
    }
    const uint32_t size = SizeOf(area->CbRing);
    *count = (area->CbToCleanUp - area->CbToSend + size - 1) % size;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK20xReceiveData(VEK_ADAPTER_HANDLE handle, void* buffer, uint32_t* length,
                               uint32_t* last) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    const RFD_RECORD* record = area->RxToProcess;
    if (record == nullptr) return VEK_NO_RECEIVE_PENDING;
    const HEADER header = ReadHeader(record->Block);
    if (GetBits(header.Status, STATUS_COMPLETE) == 0) {
        RestartExhaustedReceiveUnit(handle);
        return VEK_NO_RECEIVE_PENDING;
    }

    const bool ends_frame = GetBits(header.Count, COUNT_END_OF_FRAME) != 0;
    const uint32_t bytes = GetBits(header.Count, COUNT_BYTES);
    if (last != nullptr) *last = ends_frame;
    if (buffer != nullptr && length != nullptr && *length != 0) {
        *length = std::min<uint32_t>({*length, bytes, RFD_BUFFER_BYTES});
        VekKernelToUserMemcpy(buffer, At(record->Block, sizeof header), *length);
    }
    area->Statistics[K20X_BYTES_RECEIVED] += bytes;
    _VekK20xReturnRfdToRfa(handle);
    RestartExhaustedReceiveUnit(handle);
    area->RxToProcess = record->Next;
    return ends_frame && GetBits(header.Count, COUNT_VALID) != 0 ? VEK_SUCCESS
                                                                 : VEK_HARDWARE_FAILURE;
}

void _VekK20xReturnRfdToRfa(VEK_ADAPTER_HANDLE handle) {
    const RFD_RECORD* record = K20xOf(handle)->RxToProcess;
    WriteHeader(record->Block, EmptyRfd(record, true));
    WriteCommand(record->Previous->Block, 0);
}

VEK_STATUS _VekK20xGetReceiveResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = 0;
    const VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (area->RxToProcess == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    for (const RFD_RECORD* record = area->RxToProcess;
         *count < SizeOf(area->RfdRing) && IsComplete(record->Block); record = record->Next) {
        ++*count;
    }
    if (*count == 0) RestartExhaustedReceiveUnit(handle);
    return VEK_SUCCESS;
}

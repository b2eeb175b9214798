#include "module0/traffic/k30x_receive.h"

#include <algorithm>

#include "module0/traffic/k30x_ring_access.h"
#include "module0/traffic/k30x_rings.h"
#include "traffic/shared_word.h"

namespace {

// A legacy write-back, word 2.
constexpr BIT_FIELD LEGACY_LENGTH = Bits(15, 0);
// Word 3.
constexpr BIT_FIELD TAG = Bits(31, 16);  // of every write-back
constexpr BIT_FIELD LEGACY_ERRORS = Bits(15, 8);
constexpr BIT_FIELD LEGACY_STATUS = Bits(7, 0);

// An extended or advanced one, word 0.
constexpr BIT_FIELD CHIPSET_SECURITY_STATUS = Bits(30, 29);
constexpr uint32_t CHIPSET_SECURITY_DONE = 0x0100'0000;
constexpr uint32_t PACKET_TYPE_VALID = 0x8000;
constexpr uint32_t PACKET_IS_IPSEC = 0x3000;
constexpr BIT_FIELD PACKET_TYPE = Bits(6, 4);
constexpr BIT_FIELD RSS_TYPE = Bits(3, 0);
// Word 2.
constexpr BIT_FIELD ERRORS = Bits(31, 24);
constexpr BIT_FIELD SECURITY_STATUS = Bits(28, 27);  // its high bit counts as an error too
constexpr uint32_t SECURITY_DONE = 0x2'0000;
constexpr BIT_FIELD STATUS = Bits(7, 0);
// Word 3.
constexpr BIT_FIELD LENGTH = Bits(15, 0);

// The status and error bytes of both.
constexpr uint32_t STATUS_TAGGED = 0x8;
constexpr uint32_t STATUS_END_OF_PACKET = 0x2;
constexpr uint32_t HIGH_ERRORS = 0xF0;
constexpr uint32_t LOW_ERRORS = 0x07;

// The caller's flags.
constexpr BIT_FIELD FLAG_TAG = Bits(31, 16);
constexpr BIT_FIELD FLAG_RSS_TYPE = Bits(26, 23);
constexpr BIT_FIELD FLAG_PACKET_TYPE = Bits(22, 20);
constexpr uint32_t FLAG_FIRST_IPSEC_STATUS = 0x1'0000;
constexpr uint32_t FLAG_FIRST_LINKSEC_STATUS = 0x1000;
constexpr uint32_t FLAG_END_OF_PACKET = 0x1;

struct WRITE_BACK {
    uint32_t Length;
    uint32_t Status;
    uint32_t Errors;
};

WRITE_BACK Unpack(bool legacy, const uint32_t* word) {
    if (!legacy)
        return {GetBits(word[3], LENGTH), GetBits(word[2], STATUS), GetBits(word[2], ERRORS)};
    return {GetBits(word[2], LEGACY_LENGTH), GetBits(word[3], LEGACY_STATUS),
            GetBits(word[3], LEGACY_ERRORS)};
}

uint32_t FlagsOfPacketEnd(uint32_t errors) {
    return FLAG_END_OF_PACKET | (errors & LOW_ERRORS) << 1 | (errors & HIGH_ERRORS);
}

void DecodeLegacy(const uint32_t* word, const WRITE_BACK& seen, uint32_t* flags) {
    if (seen.Status & STATUS_END_OF_PACKET) {
        *flags = FlagsOfPacketEnd(seen.Errors);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Legacy Descriptor Rx Error byte = 0x%08x\n",
                      seen.Errors);
    }
    if (!(seen.Status & STATUS_TAGGED)) return;
    const uint32_t tag = GetBits(word[3], TAG);
    *flags |= PutBits(0u, FLAG_TAG, tag);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Vlan packet is identified.  VLAN Tag = 0x%04X\n", tag);
}

uint32_t SecurityFlags(VEK_MAC_TYPE index, const uint32_t* word) {
    if (index == K30X_K366 && (word[2] & SECURITY_DONE)) {
        return (word[0] & PACKET_IS_IPSEC ? FLAG_FIRST_IPSEC_STATUS : FLAG_FIRST_LINKSEC_STATUS)
               << GetBits(word[2], SECURITY_STATUS);
    }
    if (index >= K30X_QXV10 && index <= K30X_ZWBR && (word[0] & CHIPSET_SECURITY_DONE)) {
        return FLAG_FIRST_LINKSEC_STATUS << GetBits(word[0], CHIPSET_SECURITY_STATUS);
    }
    return 0;
}

void DecodeAdvanced(VEK_ADAPTER_HANDLE handle, const uint32_t* word, const WRITE_BACK& seen,
                    uint32_t* flags) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (seen.Status & STATUS_END_OF_PACKET) {
        *flags = FlagsOfPacketEnd(seen.Errors);
    } else if (index < K30X_K365) {
        *flags = 0;
    }
    if (*flags & FLAG_END_OF_PACKET) *flags |= SecurityFlags(index, word);
    if (index == K30X_K366 && (word[0] & PACKET_TYPE_VALID)) {
        *flags |= PutBits(0u, FLAG_PACKET_TYPE, GetBits(word[0], PACKET_TYPE));
    }
    if (index >= K30X_K330 && GetBits(word[0], RSS_TYPE) != 0) {
        *flags |= PutBits(0u, FLAG_RSS_TYPE, GetBits(word[0], RSS_TYPE));
        VekStoreShared(handle->LastReceiveHash, word[1]);
    }
}

VEK_K30X_DESCRIPTOR Pack(bool legacy, const WRITE_BACK& seen, uint32_t tag) {
    if (!legacy) {
        return {{0, 0, PutBits(PutBits(0u, ERRORS, seen.Errors), STATUS, seen.Status),
                 PutBits(seen.Length, TAG, tag)}};
    }
    const uint32_t status =
        PutBits(PutBits(0u, LEGACY_ERRORS, seen.Errors), LEGACY_STATUS, seen.Status);
    return {{0, 0, seen.Length, PutBits(status, TAG, tag)}};
}

// Receivers poll, so an empty ring is the usual case.
void TraceEmptyRing(const VEK_K30X_RX_CONTROL* control, const uint32_t* word,
                    const WRITE_BACK& seen) {
    constexpr VEK_DEBUG_MASK kMask = VEK_TRACE_DESCRIPTORS;
    if (!VekIsTraceEnabled(kMask)) return;
    const uint32_t offset = control->next_to_clean * sizeof(VEK_K30X_DESCRIPTOR);
    VekDebugPrint(kMask, "VekK30xReceiveDataAndDescriptor: Resource not available\n");
    VekDebugPrint(kMask, "Descriptor:\n");
    VekDebugPrint(kMask, "  Buffer Address: %08X'%08X\n", word[1], word[0]);
    VekDebugPrint(kMask, "  Length: 0x%X\n", seen.Length);
    VekDebugPrint(kMask, "  Status: 0x%X\n", seen.Status);
    VekDebugPrint(kMask, "  Errors: 0x%X\n", seen.Errors);
    VekDebugPrint(kMask, "Descriptor V-Address: %08X\n",
                  K30xLow(reinterpret_cast<uintptr_t>(control->ring) + offset));
    VekDebugPrint(kMask, "Descriptor Physical:  %08X\n",
                  K30xLow(control->ring_physical_address + offset));
}

void CopyOut(const VEK_K30X_RX_CONTROL* control, const uint32_t* word, void* buffer,
             uint32_t length) {
    const uint32_t index = control->next_to_clean;
    const uint64_t address = control->buffer_physical_addresses[index];
    VekKernelToUserMemcpy(buffer, control->buffers[index], length);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Length of packet = %d\n", index, length);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Buffer Address: %08X'%08X\n", index, word[1],
                  word[0]);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) RX Ctrls Buffer Address: %08X'%08X\n", index,
                  K30xHigh(address), K30xLow(address));
}

}  // namespace

VEK_STATUS VekK30xReceiveDataAndDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                           uint32_t* length, uint32_t* flags, void* descriptor) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue);
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    const VEK_K30X_DESCRIPTOR next = K30xReadDescriptor(&control->ring[control->next_to_clean]);
    const bool legacy = control->descriptor_type == K30X_DESCRIPTOR_LEGACY;
    const WRITE_BACK seen = Unpack(legacy, next.Word);
    if (flags != nullptr && legacy) DecodeLegacy(next.Word, seen, flags);
    if (flags != nullptr && !legacy) DecodeAdvanced(handle, next.Word, seen, flags);
    if (!K30xIsReceived(control, next)) {
        TraceEmptyRing(control, next.Word, seen);
        return VEK_RESOURCE_UNAVAILABLE;
    }

    if (buffer != nullptr && length != nullptr && *length != 0) {
        *length = std::min({*length, seen.Length, K30xBufferSize()});
        CopyOut(control, next.Word, buffer, *length);
    }
    if (descriptor != nullptr) memcpy(descriptor, &next, sizeof next);
    _VekK30xReturnReceiveDescriptor(handle, queue, control->next_to_clean);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xReceiveData(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                               uint32_t* length, uint32_t* flags) {
    return VekK30xReceiveDataAndDescriptor(handle, queue, buffer, length, flags, nullptr);
}

void _VekK30xTranslateWaitingFrames(VEK_K30X_RX_CONTROL* control) {
    const bool legacy = control->descriptor_type == K30X_DESCRIPTOR_LEGACY;
    uint32_t index = control->next_to_clean;
    for (uint32_t i = 0; i < control->descriptor_count;
         ++i, index = K30xNextIndex(control, index)) {
        const VEK_K30X_DESCRIPTOR old = K30xReadDescriptor(&control->ring[index]);
        if (!K30xIsReceived(control, old)) return;
        K30xWriteDescriptor(&control->ring[index],
                            Pack(!legacy, Unpack(legacy, old.Word), GetBits(old.Word[3], TAG)));
    }
}

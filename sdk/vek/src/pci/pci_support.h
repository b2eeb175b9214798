// What the PCI files of the library share, and what its start-up calls.
#pragma once
#include <cstdint>

#include "vek/os.h"
#include "vek/pci.h"

// ---- For the start-up of the operating-system layer

void _VekDetectTranslatedResources();
void _VekClearSubstituteDeviceIds();
void _VekClearPciExpConfigStore();
void _VekForgetSavedLocations();
void _VekResetPciExpressRoute();  // the driver is asked first, and the window looked for, anew

// ---- Substitute device IDs; both do nothing for a location that has none

void _VekSubstituteIdsInRecord(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device);
void _VekSubstituteIdsInConfigCopy(const VEK_DEVICE_LOCATION& location, void* copy);

// ---- Device records

VEK_STATUS _VekFillDeviceStructure(const VEK_DEVICE_LOCATION* location, VEK_DEVICE* device);
// Replaces the whole record; after a failure it is as it was.
VEK_STATUS _VekFillDeviceFromConfigSpace(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device);
// Does nothing when the record is full.
void _VekAppendDeviceResource(VEK_DEVICE* device, uint32_t kind, uint64_t base);

// ---- Configuration space

using PCI_DWORD_READER = VEK_STATUS(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                    uint32_t* value);

// Reads from dword 0 up to the first failure, zeroes the rest and puts a substitute ID in.
VEK_STATUS _VekCopyConfigSpace(PCI_DWORD_READER* read, const VEK_DEVICE_LOCATION& location,
                               void* copy, uint32_t dwords);

constexpr uint32_t PCI_CAPABILITY_POINTER = 0x34;

constexpr bool IsEndOfCapabilities(uint8_t pointer) { return pointer == 0 || pointer == 0xFF; }

constexpr uint8_t ByteOfDword(uint32_t value, uint32_t index) {
    return static_cast<uint8_t>(value >> 8 * index);
}

constexpr uint32_t KeepSelectedBytes(uint32_t value, uint8_t byte_mask) {
    for (uint32_t i = 0; i < 4; ++i) {
        if (!(byte_mask >> i & 1)) value &= ~(0xFFu << 8 * i);
    }
    return value;
}

// Splits a masked write into calls of write(first byte, bytes, value), up to the first failure.
template <typename WRITE>
VEK_STATUS WriteSelectedBytes(uint8_t byte_mask, uint32_t value, WRITE write) {
    if (byte_mask == PCI_BYTES_ALL) return write(0, 4, value);
    if (byte_mask == PCI_BYTES_LOWER_HALF) return write(0, 2, value & 0xFFFF);
    if (byte_mask == PCI_BYTES_UPPER_HALF) return write(2, 2, value >> 16);
    for (uint32_t i = 0; i < 4; ++i) {
        if (!(byte_mask >> i & 1)) continue;
        const VEK_STATUS status = write(i, 1, ByteOfDword(value, i));
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

// What the capability walks address: an enumerated location loses all but its numbers.
inline VEK_DEVICE_LOCATION WithoutInstanceId(const VEK_DEVICE_LOCATION& location) {
    return VekIsOsDeviceLocation(&location) ? LocationOfSlot(location.Slot) : location;
}

// ---- Slots

inline void TraceSlotService(const char* name = __builtin_FUNCTION()) {
    VekDebugPrint(VEK_TRACE_PCI, " FUNC: %s \n", name);
}

// Whether anything answers there. A read that fails counts as an answer.
bool _VekIsPciExpressFunctionPresent(const VEK_DEVICE_LOCATION& location);

// ---- Searches in the operating system's list

enum class SEARCH_VERDICT { GO_ON, TAKE, GIVE_UP };

constexpr SEARCH_VERDICT TakeIf(bool matches) {
    return matches ? SEARCH_VERDICT::TAKE : SEARCH_VERDICT::GO_ON;
}

// Shows the listed locations to `judge` in their order. *found changes only with a find.
template <typename JUDGE>
VEK_STATUS SearchDeviceList(VEK_STATUS not_found, VEK_STATUS no_memory, VEK_DEVICE_LOCATION* found,
                            JUDGE judge) {
    uint32_t count = VekGetDeviceCount();
    if (count == 0) return not_found;
    auto* locations = VekAllocate<VEK_DEVICE_LOCATION>(count);
    if (!locations) return no_memory;
    if (VekGetDeviceLocationList(locations, &count) != VEK_SUCCESS) count = 0;

    SEARCH_VERDICT verdict = SEARCH_VERDICT::GO_ON;
    for (uint32_t i = 0; i < count && verdict == SEARCH_VERDICT::GO_ON; ++i) {
        verdict = judge(locations[i]);
        if (verdict == SEARCH_VERDICT::TAKE) *found = locations[i];
    }
    VekFreeMemory(locations);
    return verdict == SEARCH_VERDICT::TAKE ? VEK_SUCCESS : not_found;
}

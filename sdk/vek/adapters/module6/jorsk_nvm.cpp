#include "module6/jorsk_nvm.h"

#include <algorithm>
#include <cstring>

#include "module6/hardware/jorsk_common.h"
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_flash.h"
#include "module6/jorsk_spi.h"
#include "storage/image_helpers.h"

namespace {

constexpr uint32_t BASE_VERSION = 4;
constexpr BIT_FIELD VERSION_MINOR = Bits(31, 24);
constexpr BIT_FIELD VERSION_MAJOR = Bits(23, 16);
constexpr BIT_FIELD VERSION_BUILD = Bits(11, 8);
constexpr uint32_t BASE_ETRACK_ID = 84;
constexpr uint32_t BASE_CHECKSUM = 126;  // covers what lies before it

constexpr uint32_t kUnreadableETrackId = 0xDEAD'BEAF;
constexpr size_t kVersionTextRoom = 64;
constexpr uint8_t kArbitraryAddress[] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55};

struct MODULE_PLACES {
    uint32_t Module;
    uint8_t Size;
    uint8_t Pointer;
    uint32_t Checksum;
};

constexpr MODULE_PLACES kPlaces[] = {
    {JORSK_MODULE_BASE, 0, 0, BASE_CHECKSUM},
    {JORSK_MODULE_DEVICE_DATA, 12, 13, 4094},
    {JORSK_MODULE_OPAQUE, 16, 17, 4},
    {JORSK_MODULE_BANK_A, 20, 21, BASE_CHECKSUM},
    {JORSK_MODULE_BANK_B, 24, 25, BASE_CHECKSUM},
};

constexpr uint32_t kModulesWithChecksum[] = {JORSK_MODULE_BASE, JORSK_MODULE_DEVICE_DATA,
                                             JORSK_MODULE_OPAQUE};

MODULE_PLACES PlacesOf(uint32_t module) {
    for (const MODULE_PLACES& places : kPlaces) {
        if (places.Module == module) return places;
    }
    return {};
}

VEK_STATUS TraceResult(VEK_STATUS status, const char* function = __builtin_FUNCTION()) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: %s returned %x\n", function, status);
}

void PutPointer(uint8_t* at, uint32_t pointer) {
    for (uint32_t i = 0; i < JORSK_POINTER_BYTES; ++i) {
        at[i] = static_cast<uint8_t>(pointer >> 8 * (JORSK_POINTER_BYTES - 1 - i));
    }
}

VEK_STATUS ReadPointerBytes(VEK_ADAPTER_HANDLE handle, uint32_t position, uint8_t* bytes) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < JORSK_POINTER_BYTES && status == VEK_SUCCESS; ++i) {
        status = VekReadFlash8(handle, position + i, &bytes[i]);
    }
    return status;
}

VEK_STATUS FollowPointer(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t position,
                         uint32_t* offset) {
    uint8_t bytes[JORSK_POINTER_BYTES] = {};
    const VEK_STATUS status = ReadPointerBytes(handle, position, bytes);
    if (status != VEK_SUCCESS) return status;
    *offset = JorskPointerAt(bytes);
    if (!JorskIsEmptyPointer(*offset)) return VEK_SUCCESS;
    return VekTraceFailure(VEK_FLASH_REGION_EMPTY, VEK_TRACE_FLASH,
                           "Pointer for module %d is empty\n", module);
}

// Whether one listed module lies over the start of another.
bool Covers(const uint8_t* base, const MODULE_PLACES& module, const MODULE_PLACES& other) {
    const uint8_t units = base[module.Size];
    const uint32_t distance =
        JorskPointerAt(base + other.Pointer) - JorskPointerAt(base + module.Pointer);
    return !JorskIsCorruptSize(units) && distance < units * JORSK_MODULE_UNIT;
}

// A new base module brings its sizes along, but the modules stay where the device has them.
bool HasRoom(const uint8_t* original, const uint8_t* relocated) {
    for (const MODULE_PLACES& module : kPlaces) {
        for (const MODULE_PLACES& other : kPlaces) {
            if (&module == &other || !JorskIsListed(module.Module) || !JorskIsListed(other.Module))
                continue;
            if (Covers(relocated, module, other) && !Covers(original, module, other)) return false;
        }
    }
    return true;
}

// ---- Modules

VEK_STATUS ReadModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset, uint8_t* buffer,
                      uint32_t length) {
    uint32_t size = 0;
    if (!VekIsFlashModuleSupported(handle, module) ||
        VekGetFlashModuleSize(handle, module, &size) != VEK_SUCCESS || offset >= size) {
        return VEK_INVALID_PARAMETER;
    }
    std::memset(buffer, ERASED_FLASH_BYTE, length);
    if (size - offset < length) {
        length = size - offset;
        VekDebugPrint(VEK_TRACE_FLASH,
                      "Warning: Requested Offset+BufferSize overlaps module size.\n"
                      "Read size reduced to %d\n",
                      length);
    }
    uint32_t start = 0;
    const VEK_STATUS status = VekGetFlashModuleOffset(handle, module, &start);
    if (JorskFailed(status, "Failed to obtain module offset for module %d\n", module))
        return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Requested to read Module=%d of size=0x%X from offset=0x%X\n",
                  module, length, offset);

    uint32_t flash_size = 0;
    if (VekGetFlashSize(handle, &flash_size) != VEK_SUCCESS ||
        !RangeFits(start + offset, length, flash_size)) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "Error: Requested read region overlaps flash size!\n");
    }
    if (length == 0) return VEK_SUCCESS;
    return _VekJorskReadFlashData(handle, start + offset, buffer, &length, nullptr);
}

// For what is written back, or sealed by a checksum: a lost access reads something else in place of
// an error.
VEK_STATUS ReadModuleTwice(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* copy,
                           uint32_t size) {
    return WithScratch<uint8_t>(size, [&](uint8_t* first) {
        VEK_STATUS status = _VekJorskReadFlashModule(handle, module, 0, first, size);
        if (status == VEK_SUCCESS) {
            status = _VekJorskReadFlashModule(handle, module, 0, copy, size);
        }
        if (status != VEK_SUCCESS || std::memcmp(first, copy, size) == 0) return status;
        return VEK_FLASH_READ_FAILED;
    });
}

VEK_STATUS WriteModule(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                       uint32_t length) {
    if (!VekIsFlashModuleSupported(handle, module) || data == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t start = 0;
    VEK_STATUS status = VekGetFlashModuleOffset(handle, module, &start);
    if (JorskFailed(status, "ERROR: Could not get flash module offset.\n")) return status;
    uint32_t size = 0;
    status = VekGetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) return status;
    if (length > size) {
        return VekTraceFailure(VEK_FLASH_TOO_SMALL, VEK_TRACE_FLASH,
                               "Module too big for module area.\n");
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Upgrading NVM module %d\n", module);
    return VekWriteFlashRegion(handle, data, length, start, nullptr);
}

// An image may end inside a bank, which then keeps nothing of its old firmware.
VEK_STATUS WriteShortBank(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                          uint32_t length, uint32_t size) {
    return WithScratch<uint8_t>(size, [&](uint8_t* bank) {
        std::memset(bank, ERASED_FLASH_BYTE, size);
        std::memcpy(bank, data, length);
        return _VekJorskWriteFlashModule(handle, module, bank, size);
    });
}

VEK_STATUS RefuseActiveBank(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    if (!JorskIsBank(module)) return VEK_SUCCESS;
    uint32_t active = 0;
    const VEK_STATUS status = _VekJorskGetActiveBank(handle, &active);
    if (status != VEK_SUCCESS || module != active) return status;
    return VekTraceFailure(VEK_FLASH_WRITE_FAILED, VEK_TRACE_FLASH,
                           "Error: Trying to overwrite active bank.\n");
}

VEK_STATUS UpdateModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* data,
                        uint32_t length) {
    if (!VekIsFlashModuleSupported(handle, module)) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "Error: Not supported module: %d.\n", module);
    }
    VEK_STATUS status = RefuseActiveBank(handle, module);
    if (status != VEK_SUCCESS) return status;
    uint32_t size = 0;
    status = VekGetFlashModuleSize(handle, module, &size);
    if (JorskFailed(status, "Error reading module size.\n")) return status;
    if (length > size) {
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                               "Error: Requested Offset+BufferSize overlaps module size.\n");
    }
    if (module == JORSK_MODULE_BASE) {
        status = length < JORSK_BASE_DIRECTORY_END ? VEK_FLASH_IMAGE_BAD
                                                   : _VekJorskPreserveModulePointers(handle, data);
        if (JorskFailed(status, "Could not preserve modules pointers.\n")) return status;
    }
    status = JorskIsBank(module) && length < size
                 ? WriteShortBank(handle, module, data, length, size)
                 : _VekJorskWriteFlashModule(handle, module, data, length);
    if (JorskFailed(status, "Error writing module %d.\n", module)) return status;
    if (JorskIsBank(module)) {
        status = _VekJorskSwitchActiveBank(handle, module);
        if (JorskFailed(status, "Error switching active module to %d.\n", module)) return status;
    }
    return VekTraceFailure(_VekJorskUpdateModuleChecksum(handle, module), VEK_TRACE_FLASH,
                           "Error updating module %d checksum.\n", module);
}

VEK_STATUS SwitchBank(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* base, uint32_t size) {
    VEK_STATUS status = ReadModuleTwice(handle, JORSK_MODULE_BASE, base, size);
    if (JorskFailed(status, "Failed to read Base Configuration Module.\n")) return status;
    uint8_t& select = base[JORSK_BASE_BANK_SELECT];
    select = PutBits(select, JORSK_BANK_SELECT_B, module == JORSK_MODULE_BANK_B);

    uint32_t offset = 0;
    status = VekGetFlashModuleOffset(handle, module, &offset);
    if (JorskFailed(status, "Failed to change active bank address.\n")) return status;
    PutPointer(base + JORSK_BASE_ACTIVE_POINTER, offset);

    status = VekGetFlashModuleOffset(handle, JORSK_MODULE_BASE, &offset);
    if (JorskFailed(status, "Failed to get Base Configuration Module Offset.\n")) return status;
    return VekTraceFailure(_VekJorskWriteFlashRegion(handle, base, size, offset, nullptr),
                           VEK_TRACE_FLASH,
                           "Failed to write Base Configuration Module with new pointers.\n");
}

// ---- Checksums

// Runs `work(copy, checksum)` on a copy of the whole module and the checksum of that alone. An
// erased module has none: one that is valid would make it look whole. Only bank B may be empty.
template <typename Work>
VEK_STATUS WithModule(VEK_ADAPTER_HANDLE handle, uint32_t module, Work work) {
    uint32_t size = 0;
    const VEK_STATUS sized = VekGetFlashModuleSize(handle, module, &size);
    if (JorskFailed(sized, "Error reading module size.\n")) return sized;
    return WithScratch<uint8_t>(size, [&](uint8_t* copy) {
        VEK_STATUS status = ReadModuleTwice(handle, module, copy, size);
        if (JorskFailed(status, "Failed to read NVM Module %d.\n", module)) return status;
        const bool is_erased = std::count(copy, copy + size, ERASED_FLASH_BYTE) == size;
        if (is_erased && module != JORSK_MODULE_BANK_B) return VEK_FLASH_IMAGE_BAD;
        uint16_t checksum = 0;
        status = _VekJorskCalculateModuleChecksum(handle, module, copy, size, &checksum);
        if (JorskFailed(status, "Failed to calculate checksum.\n")) return status;
        return work(copy, checksum);
    });
}

// Where a module's checksum lies: the base module's also covers the active bank, and a bank has
// none of its own.
uint32_t ChecksumHolderOf(uint32_t module) {
    return JorskIsBank(module) ? JORSK_MODULE_BASE : module;
}

// Runs `work(holder, checksum)` on a copy of such a module and the checksum that belongs into it.
template <typename Work>
VEK_STATUS WithChecksum(VEK_ADAPTER_HANDLE handle, uint32_t holder, Work work) {
    return WithModule(handle, holder, [&](uint8_t* copy, uint16_t own) {
        if (holder != JORSK_MODULE_BASE) return work(copy, own);
        uint32_t active = 0;
        const VEK_STATUS status = _VekJorskGetActiveBank(handle, &active);
        if (status != VEK_SUCCESS) return status;
        return WithModule(handle, active, [&](uint8_t*, uint16_t of_bank) {
            return work(copy, JorskJoinChecksums(own, of_bank));
        });
    });
}

// Every checksum lies in the first unit of its module.
VEK_STATUS WriteChecksumHolder(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* holder) {
    VEK_STATUS status = VEK_SUCCESS;
    if (JorskIsBank(module)) {
        status = _VekJorskWriteFlashModule(handle, JORSK_MODULE_BASE, holder, JORSK_MODULE_UNIT);
    } else {
        uint32_t offset = 0;
        status = VekGetFlashModuleOffset(handle, module, &offset);
        if (JorskFailed(status, "Failed to get flash module %d offset.\n", module)) return status;
        status = _VekJorskWriteFlashRegion(handle, holder, JORSK_MODULE_UNIT, offset, nullptr);
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Failed to write module %d checksum.\n",
                           module);
}

VEK_STATUS VerifyChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    uint16_t expected = 0;
    VEK_STATUS status = _VekJorskGetModuleChecksum(handle, module, &expected);
    if (JorskFailed(status, "Error getting module %d checksum.\n", module)) return status;
    uint32_t offset = 0;
    status = VekGetFlashModuleOffset(handle, module, &offset);
    if (JorskFailed(status, "Error getting module %d offset.\n", module)) return status;
    uint16_t stored = 0;
    status = VekReadFlash16(handle, offset + PlacesOf(module).Checksum, &stored);
    if (status != VEK_SUCCESS || stored == expected) return status;
    return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                           "Checksum verification for module %d failed.\n", module);
}

// ---- The MAC address

VEK_STATUS ReadAddressOfPep(VEK_ADAPTER_HANDLE handle, uint32_t pep, uint8_t* address) {
    constexpr uint32_t kModule = JORSK_MODULE_DEVICE_DATA;
    uint8_t position = 0;
    VEK_STATUS status = _VekJorskGetFlashModulePointer(handle, kModule, &position);
    if (JorskFailed(status, "Failed to get pointer for module %d.\n", kModule)) return status;
    uint32_t offset = 0;
    status = FollowPointer(handle, kModule, position, &offset);
    offset += JORSK_MAC_ENTRIES.Offset + JORSK_ENTRY_BYTES * pep;
    uint32_t words[2] = {};
    if (status == VEK_SUCCESS) status = VekReadFlash32(handle, offset, &words[0]);
    if (status == VEK_SUCCESS) status = VekReadFlash32(handle, offset + 4, &words[1]);
    if (status != VEK_SUCCESS) return status;
    // The entry has the second half first, and an unused byte at either end.
    for (uint32_t i = 0; i < 3; ++i) {
        address[i] = static_cast<uint8_t>(words[1] >> 8 * i);
        address[3 + i] = static_cast<uint8_t>(words[0] >> 8 * (i + 1));
    }
    return VEK_SUCCESS;
}

}  // namespace

bool JorskFailed(VEK_STATUS status, const char* format, ...) {
    if (status == VEK_SUCCESS) return false;
    va_list arguments;
    va_start(arguments, format);
    VekDebugPrintList(VEK_TRACE_FLASH, format, arguments);
    va_end(arguments);
    return true;
}

// ---- Layout

uint8_t _VekJorskIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return module == JORSK_MODULE_BASE || JorskIsListed(module) ||
           module == JORSK_MODULE_ACTIVE_BANK;
}

VEK_STATUS _VekJorskGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                          uint8_t* position) {
    const MODULE_PLACES places = PlacesOf(module);
    if (places.Module == 0 || position == nullptr) return VEK_INVALID_PARAMETER;
    *position = places.Pointer;
    return VEK_SUCCESS;
}

uint32_t _VekJorskGetModuleSizeFieldOffset(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return PlacesOf(module).Size;
}

uint32_t _VekJorskGetModuleChecksumOffset(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return PlacesOf(module).Checksum;
}

VEK_STATUS _VekJorskGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size) {
    if (size == nullptr || PlacesOf(module).Module == 0) return VEK_INVALID_PARAMETER;
    uint8_t units = 1;
    if (JorskIsListed(module)) {
        const VEK_STATUS status = VekReadFlash8(handle, PlacesOf(module).Size, &units);
        if (status != VEK_SUCCESS) return status;
    }
    if (JorskIsCorruptSize(units)) {
        return VekTraceFailure(VEK_SHADOW_RAM_POINTERS_CORRUPT, VEK_TRACE_FLASH,
                               "Module %d size corrupted!\n", module);
    }
    *size = units * JORSK_MODULE_UNIT;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint32_t* offset) {
    if (offset == nullptr) return VEK_INVALID_PARAMETER;
    if (JorskIsListed(module))
        return FollowPointer(handle, module, PlacesOf(module).Pointer, offset);
    if (module != JORSK_MODULE_BASE) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH, "Error: Unknown module %d\n",
                               module);
    }
    *offset = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetActiveBank(VEK_ADAPTER_HANDLE handle, uint32_t* module) {
    uint8_t select = 0;
    const VEK_STATUS status = VekReadFlash8(handle, JORSK_BASE_BANK_SELECT, &select);
    if (status != VEK_SUCCESS) return status;
    *module = GetBits(select, JORSK_BANK_SELECT_B) ? JORSK_MODULE_BANK_B : JORSK_MODULE_BANK_A;
    return VEK_SUCCESS;
}

// ---- Modules

VEK_STATUS _VekJorskReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                    uint8_t* buffer, uint32_t length) {
    return TraceResult(ReadModule(handle, module, offset, buffer, length));
}

VEK_STATUS _VekJorskWriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                     const uint8_t* data, uint32_t length) {
    return TraceResult(WriteModule(handle, module, data, length));
}

VEK_STATUS _VekJorskUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                      uint8_t* data, uint32_t length) {
    if (offset != 0) return TraceResult(VEK_INVALID_PARAMETER);
    return TraceResult(WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE,
                                      [&] { return UpdateModule(handle, module, data, length); }));
}

VEK_STATUS _VekJorskSwitchActiveBank(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashModuleSize(handle, JORSK_MODULE_BASE, &size);
    if (JorskFailed(status, "Failed to get Base Configuration Module Size.\n")) return status;
    auto* base = VekAllocate<uint8_t>(size);
    if (base == nullptr) {
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_FLASH,
                               "Failed to allocate memory for Base Configuration Module.\n");
    }
    status = WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE,
                            [&] { return SwitchBank(handle, module, base, size); });
    VekFreeMemory(base);
    return status;
}

VEK_STATUS _VekJorskPreserveModulePointers(VEK_ADAPTER_HANDLE handle, uint8_t* base) {
    uint8_t original[JORSK_BASE_DIRECTORY_END];
    std::memcpy(original, base, sizeof original);
    uint32_t active = 0;
    VEK_STATUS status = _VekJorskGetActiveBank(handle, &active);
    if (status != VEK_SUCCESS) return status;
    uint8_t& select = base[JORSK_BASE_BANK_SELECT];
    select = PutBits(select, JORSK_BANK_SELECT_B, active == JORSK_MODULE_BANK_B);

    for (const MODULE_PLACES& places : kPlaces) {
        const uint32_t module = places.Module;
        if (!JorskIsListed(module)) continue;
        uint32_t offset = 0;
        status = VekGetFlashModuleOffset(handle, module, &offset);
        if (JorskFailed(status, "Failed to obtain module offset for module %d\n", module))
            return status;
        uint8_t position = 0;
        status = _VekJorskGetFlashModulePointer(handle, module, &position);
        if (JorskFailed(status, "Failed to obtain module pointer for module %d\n", module))
            return status;
        PutPointer(base + position, offset);
    }
    if (!HasRoom(original, base)) return VEK_FLASH_IMAGE_BAD;
    return ReadPointerBytes(handle, JORSK_BASE_ACTIVE_POINTER, base + JORSK_BASE_ACTIVE_POINTER);
}

// ---- Checksums

uint16_t JorskChecksumOf(const uint8_t* data, uint32_t size, uint32_t left_out) {
    uint32_t sum = JORSK_CHECKSUM_SEED;
    for (uint32_t i = 0; i < size; ++i) {
        if (i != left_out && i != left_out + 1) sum += data[i];
    }
    return static_cast<uint16_t>(sum);
}

VEK_STATUS _VekJorskGetChecksumAreaSize(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                        uint32_t* size) {
    if (JorskIsListed(module)) return VekGetFlashModuleSize(handle, module, size);
    if (module != JORSK_MODULE_BASE) return VEK_WRONG_MODULE_FOR_DEVICE;
    *size = BASE_CHECKSUM;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskCalculateModuleChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            const uint8_t* data, uint32_t length,
                                            uint16_t* checksum) {
    uint32_t area = 0;
    const VEK_STATUS status = _VekJorskGetChecksumAreaSize(handle, module, &area);
    if (JorskFailed(status, "Could not get checksum area size.\n")) return status;
    if (length < area) {
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH, "Buffer too small.\n");
    }
    const uint32_t left_out = JorskIsBank(module) ? area : PlacesOf(module).Checksum;
    *checksum = JorskChecksumOf(data, area, left_out);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetModuleChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                      uint16_t* checksum) {
    return WithChecksum(handle, ChecksumHolderOf(module), [&](uint8_t*, uint16_t value) {
        *checksum = value;
        return VEK_SUCCESS;
    });
}

VEK_STATUS _VekJorskUpdateModuleChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    const uint32_t holder = ChecksumHolderOf(module);
    const auto update = [&](uint8_t* copy, uint16_t checksum) {
        const uint32_t place = PlacesOf(holder).Checksum;
        if (ImageValue<uint16_t>(copy, place) == checksum) return VEK_SUCCESS;
        std::memcpy(copy + place, &checksum, sizeof checksum);
        return WriteChecksumHolder(handle, module, copy);
    };
    return WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE,
                          [&] { return WithChecksum(handle, holder, update); });
}

VEK_STATUS _VekJorskUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    for (const uint32_t module : kModulesWithChecksum) {
        const VEK_STATUS status = _VekJorskUpdateModuleChecksum(handle, module);
        if (JorskFailed(status, "Error updating module %d checksum.\n", module)) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    for (const uint32_t module : kModulesWithChecksum) {
        const VEK_STATUS status = VerifyChecksum(handle, module);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

// ---- Single values

VEK_STATUS _VekJorskReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    VekTraceEntry(VEK_TRACE_FLASH);
    const VEK_STATUS status = VekReadFlash32(handle, BASE_ETRACK_ID, id);
    if (JorskFailed(status, "%s: Error reading ETrackId: 0x%08x\n", __func__, status)) {
        *id = kUnreadableETrackId;
    }
    return status;
}

// Programming only clears bits, so the whole base module is written again.
VEK_STATUS _VekJorskWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id) {
    const auto write = [&](uint8_t* base, uint16_t) {
        std::memcpy(base + BASE_ETRACK_ID, &id, sizeof id);
        return _VekJorskWriteFlashModule(handle, JORSK_MODULE_BASE, base, JORSK_MODULE_UNIT);
    };
    const VEK_STATUS status = WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE, [&] {
        const VEK_STATUS written = WithModule(handle, JORSK_MODULE_BASE, write);
        if (written != VEK_SUCCESS) return written;
        return _VekJorskUpdateModuleChecksum(handle, JORSK_MODULE_BASE);
    });
    return VekTraceFailure(status, VEK_TRACE_FLASH, "%s: Error writing ETrackId: 0x%08x\n",
                           __func__, status);
}

VEK_STATUS _VekJorskGetNvmImageParameter(uint32_t* etrack_id_offset) {
    *etrack_id_offset = BASE_ETRACK_ID;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    uint32_t version = 0;
    const VEK_STATUS status = VekReadFlash32(handle, BASE_VERSION, &version);
    if (status != VEK_SUCCESS) return status;
    FormatText(text, kVersionTextRoom, "%.02x.%02x.%.01x", GetBits(version, VERSION_MAJOR),
               GetBits(version, VERSION_MINOR), GetBits(version, VERSION_BUILD));
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    const uint32_t pep = JorskOf(handle)->PepNumber;
    const bool has_entry = pep < JORSK_MAC_ENTRIES.Bytes / JORSK_ENTRY_BYTES;
    if (has_entry && ReadAddressOfPep(handle, pep, address) == VEK_SUCCESS) return VEK_SUCCESS;

    jorsk_hw* hw = _VekJorskHw(handle);
    uint8_t* own = hw->mac.address;
    std::memset(own, 0, JORSK_ADDRESS_BYTES);
    (void)jorsk_call_read_mac_addr(hw);
    if (!jorsk_is_unicast(own)) {
        constexpr VEK_DEBUG_MASK kCategories = VEK_TRACE_INIT | VEK_TRACE_HARDWARE_CODE;
        VekDebugPrint(kCategories, "%s: Failed to read MAC address from Shared Code.\n", __func__);
        std::memcpy(own, kArbitraryAddress, JORSK_ADDRESS_BYTES);
        VekDebugPrint(kCategories, "Setting arbitrary MAC address: %02x:%02x:%02x:%02x:%02x:%02x\n",
                      own[0], own[1], own[2], own[3], own[4], own[5]);
    }
    std::memcpy(address, own, JORSK_ADDRESS_BYTES);
    return VEK_SUCCESS;
}

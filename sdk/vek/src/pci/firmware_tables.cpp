#include "vek/firmware_tables.h"

#include <algorithm>
#include <cstring>

#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_express.h"

namespace {

constexpr uint64_t kBiosArea = 0xE'0000;
constexpr uint32_t kBiosAreaBytes = 0x2'0000;
constexpr uint64_t kUpperMemory = 0xA'0000;
constexpr uint32_t kUpperMemoryBytes = 0x6'0000;
constexpr uint32_t kParagraph = 16;  // tables start at multiples of this

constexpr uint32_t RSDP_ROOT_TABLE = 16;

struct ACPI_HEADER {
    char Signature[4];
    uint32_t Length;
    uint8_t Revision;
    uint8_t Checksum;
    char OemId[6];
    char OemTableId[8];
    uint32_t Others[3];
};
static_assert(sizeof(ACPI_HEADER) == 36);
constexpr uint32_t kLongestRootTable = 1 << 20;

constexpr uint32_t SMBIOS_TABLE_LENGTH = 22;
constexpr uint32_t SMBIOS_TABLE_ADDRESS = 24;

struct PIR_HEADER {
    char Signature[4];
    uint16_t Version;
    uint16_t TableSize;
    uint8_t Others[24];
};
static_assert(sizeof(PIR_HEADER) == 32);

constexpr uint32_t kIscsiTableBytes = 470;
constexpr uint32_t kIscsiChunkOverlap = 480;  // the table, in whole paragraphs
constexpr uint32_t kIscsiHeaderBytes = 48;
constexpr char kOwnOemId[] = "TAVRO";
constexpr uint32_t ISCSI_NIC_ADDRESSES[] = {248, 408};
constexpr BIT_FIELD ISCSI_NIC_BUS = Bits(15, 8);
constexpr BIT_FIELD ISCSI_NIC_DEVICE = Bits(7, 3);
constexpr BIT_FIELD ISCSI_NIC_FUNCTION = Bits(2, 0);

// Calls use(mapping) between mapping and unmapping, and returns the status of the mapping.
template <typename USE>
VEK_STATUS WithMapping(uint64_t address, uint32_t length, USE use) {
    void* mapping = nullptr;
    const VEK_STATUS status = VekMapPhysicalAddress(&mapping, address, &length);
    if (status != VEK_SUCCESS) return status;
    use(static_cast<const uint8_t*>(mapping));
    (void)VekUnmapPhysicalAddress(mapping, address, length);
    return VEK_SUCCESS;
}

VEK_STATUS CopyPhysical(void* destination, uint64_t address, uint32_t length) {
    return WithMapping(address, length, [&](const uint8_t* mapping) {
        VekKernelToUserMemcpy(destination, mapping, length);
    });
}

bool ReadPhysical32(uint64_t address, uint32_t* value) {
    return WithMapping(address, sizeof *value, [&](const uint8_t* mapping) {
               *value = _VekBiosReadMemory32(mapping);
           }) == VEK_SUCCESS;
}

template <typename NUMBER>
NUMBER NumberAt(const void* bytes, uint32_t offset) {
    NUMBER number;
    std::memcpy(&number, static_cast<const uint8_t*>(bytes) + offset, sizeof number);
    return number;
}

uint32_t Signature(const char* text) { return NumberAt<uint32_t>(text, 0); }

// The root table's address, or 0 when the pointer does not lead to a sound one.
uint32_t FollowRootPointer(uint64_t pointer, ACPI_HEADER* header) {
    if (pointer == 0) return 0;
    VekDebugPrint(VEK_TRACE_PCI, "Rsdp entry found in SMBIOS table, address 0x%x!!\n",
                  static_cast<uint32_t>(pointer));
    uint32_t root = 0;
    if (!ReadPhysical32(pointer + RSDP_ROOT_TABLE, &root)) return 0;
    VekDebugPrint(VEK_TRACE_PCI, "the physical addres for RSD table is 0x%x\n", root);
    const bool sound = CopyPhysical(header, root, sizeof *header) == VEK_SUCCESS &&
                       Signature(header->Signature) == Signature("RSDT") &&
                       header->Length >= sizeof *header && header->Length <= kLongestRootTable;
    return sound ? root : 0;
}

uint32_t FindAsfEntry(const uint8_t* root_table, uint32_t length) {
    const uint32_t entries = (length - sizeof(ACPI_HEADER)) / sizeof(uint32_t);
    for (uint32_t i = 0; i < entries; ++i) {
        const auto table = NumberAt<uint32_t>(root_table, sizeof(ACPI_HEADER) + 4 * i);
        VekDebugPrint(VEK_TRACE_PCI, "The physical address of Entry no. %d is %08x\n", i, table);
        uint32_t signature = 0;
        if (!ReadPhysical32(table, &signature) || signature == 0) continue;
        VekDebugPrint(VEK_TRACE_PCI, "Some signature found\n");
        if (signature == Signature("ASF!")) return table;
        VekDebugPrint(VEK_TRACE_PCI, "ASF signature doesnt match.\n");
    }
    return 0;
}

VEK_STATUS CopyPirTable(const uint8_t* mapping, PIR_HEADER* header, void* table, uint32_t* size) {
    const uint8_t* found = _VekFindPirTable(mapping);
    if (!found) return VEK_NOT_IMPLEMENTED;
    VekKernelToUserMemcpy(header, found, sizeof *header);
    if (!size) return VEK_INVALID_PARAMETER;
    const uint32_t room = *size;
    *size = header->TableSize;
    if (room < *size) return VEK_NOT_ENOUGH_SPACE;
    if (!table) return VEK_INVALID_PARAMETER;
    VekKernelToUserMemcpy(table, found, *size);
    return VEK_SUCCESS;
}

bool IsOwnIscsiTable(const uint8_t* mapped) {
    if (_VekBiosReadMemory32(mapped) != Signature("iBFT")) return false;
    VekDebugPrint(VEK_TRACE_INIT,
                  "Found a match for the table's signature. Checking for TAVRO OEM ID\n");
    char header[kIscsiHeaderBytes + 1] = {};
    VekKernelToUserMemcpy(header, mapped, kIscsiHeaderBytes);
    if (std::memcmp(header + offsetof(ACPI_HEADER, OemId), kOwnOemId, sizeof kOwnOemId - 1) != 0) {
        VekDebugPrint(VEK_TRACE_INIT, "OEM ID did not match (%s)\n",
                      header + offsetof(ACPI_HEADER, OemTableId));
        return false;
    }
    VekDebugPrint(VEK_TRACE_INIT, "OEM ID Matched. Returning address of the table.\n");
    return true;
}

bool IscsiTableNames(const uint8_t* table, uint32_t slot) {
    int nic = 0;
    for (const uint32_t place : ISCSI_NIC_ADDRESSES) {
        const uint32_t address = NumberAt<uint16_t>(table, place);
        const uint32_t bus = GetBits(address, ISCSI_NIC_BUS);
        const uint32_t device = GetBits(address, ISCSI_NIC_DEVICE);
        const uint32_t function = GetBits(address, ISCSI_NIC_FUNCTION);
        VekDebugPrint(VEK_TRACE_INIT, "Testing against nic %d @ b/d/f = %d/%d/%d\n", ++nic, bus,
                      device, function);
        if (IsSameSlotInAnySegment(slot, PciSlot(0, bus, device, function))) return true;
    }
    return false;
}

}  // namespace

uint32_t _VekBiosReadMemory32(const void* mapped_address) {
    uint32_t value = 0;
    if (mapped_address) VekKernelToUserMemcpy(&value, mapped_address, sizeof value);
    return value;
}

uint64_t _VekFindRsdp(uint64_t start) {
    for (uint32_t offset = 0; offset < kBiosAreaBytes; offset += kParagraph) {
        char signature[8] = {};
        if (CopyPhysical(signature, start + offset, sizeof signature) == VEK_SUCCESS &&
            std::memcmp(signature, "RSD PTR ", sizeof signature) == 0) {
            return start + offset;
        }
    }
    return 0;
}

uint64_t _VekFindAsfTable(uint32_t* length, uint64_t start) {
    ACPI_HEADER header = {};
    uint32_t root = FollowRootPointer(_VekFindRsdp(start), &header);
    if (root == 0) root = FollowRootPointer(VekGetOsRsdpAddress(), &header);
    if (root == 0) return 0;

    VekDebugPrint(VEK_TRACE_PCI, "max entries 0x%x\n", header.Length);
    auto* copy = VekAllocate<uint8_t>(header.Length);
    const bool copied = copy && CopyPhysical(copy, root, header.Length) == VEK_SUCCESS;
    const uint64_t table = copied ? FindAsfEntry(copy, header.Length) : 0;
    VekFreeMemory(copy);
    if (table == 0 || !length) return table;
    return ReadPhysical32(table + offsetof(ACPI_HEADER, Length), length) ? table : 0;
}

VEK_STATUS VekCheckAsfTable() {
    const uint64_t pointer = _VekFindRsdp(kBiosArea);
    if (pointer == 0) return VEK_RSDP_NOT_FOUND;
    return _VekFindAsfTable(nullptr, pointer) != 0 ? VEK_SUCCESS : VEK_ACPI_TABLE_NOT_FOUND;
}

VEK_STATUS VekCheckMcfgTable() {
    if (_VekFindRsdp(kBiosArea) == 0) return VEK_RSDP_NOT_FOUND;
    if (_VekGetMcfgBaseAddress() != 0) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_PCI, "Mcfg table not found\n");
    return VEK_ACPI_TABLE_NOT_FOUND;
}

uint64_t _VekFindSmbiosEntryPoint() {
    uint64_t found = 0;
    (void)WithMapping(kBiosArea, kBiosAreaBytes, [&](const uint8_t* area) {
        for (uint32_t offset = 0; offset < kBiosAreaBytes && found == 0; offset += kParagraph) {
            if (_VekBiosReadMemory32(area + offset) == Signature("_SM_")) {
                found = kBiosArea + offset;
            }
        }
    });
    return found;
}

VEK_STATUS VekGetSmbiosTable(void* entry_point, void* table, uint32_t* size) {
    const uint64_t address = _VekFindSmbiosEntryPoint();
    if (address == 0) return VEK_NOT_IMPLEMENTED;
    if (!entry_point) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = CopyPhysical(entry_point, address, VEK_SMBIOS_ENTRY_POINT_BYTES);
    if (status != VEK_SUCCESS) return status;
    if (!size) return table ? VEK_INVALID_PARAMETER : VEK_SUCCESS;

    const uint32_t length = NumberAt<uint16_t>(entry_point, SMBIOS_TABLE_LENGTH);
    if (!table || *size < length) {
        *size = length;
        return VEK_NOT_ENOUGH_SPACE;
    }
    status = CopyPhysical(table, NumberAt<uint32_t>(entry_point, SMBIOS_TABLE_ADDRESS), length);
    if (status == VEK_SUCCESS) *size = length;
    return status;
}

const uint8_t* _VekFindPirTable(const void* mapping) {
    if (!mapping) return nullptr;
    PIR_HEADER header = {};
    for (uint32_t offset = 0; offset + sizeof header <= kBiosAreaBytes; offset += kParagraph) {
        const uint8_t* place = static_cast<const uint8_t*>(mapping) + offset;
        if (_VekBiosReadMemory32(place) != Signature("$PIR")) continue;
        VekKernelToUserMemcpy(&header, place, sizeof header);
        if (header.TableSize > sizeof header && header.TableSize % kParagraph == 0 &&
            header.TableSize <= kBiosAreaBytes - offset) {
            return place;
        }
        VekDebugPrint(VEK_TRACE_PCI, "IRQ table size of %d bytes not valid.\n", header.TableSize);
    }
    return nullptr;
}

VEK_STATUS VekGetPirTable(void* table, uint32_t* size) {
    auto* header = VekAllocate<PIR_HEADER>();
    if (!header) return VEK_ALLOCATION_FAILED;
    VEK_STATUS copied = VEK_SUCCESS;
    const VEK_STATUS mapped = WithMapping(kBiosArea, kBiosAreaBytes, [&](const uint8_t* area) {
        copied = CopyPirTable(area, header, table, size);
    });
    VekFreeMemory(header);
    return VekFirstFailure(mapped, copied);
}

uint64_t _VekScanChunkForIscsiBootTable(uint64_t start, uint32_t length) {
    if (length <= kIscsiTableBytes) return 0;
    uint64_t found = 0;
    (void)WithMapping(start, length, [&](const uint8_t* chunk) {
        for (uint32_t offset = 0; offset < length - kIscsiTableBytes && found == 0;
             offset += kParagraph) {
            if (IsOwnIscsiTable(chunk + offset)) found = start + offset;
        }
    });
    return found;
}

uint64_t _VekFindIscsiBootTable() {
    uint32_t chunk = kUpperMemoryBytes;
    while (chunk > kIscsiTableBytes &&
           WithMapping(kUpperMemory, chunk, [](const uint8_t*) {}) != VEK_SUCCESS) {
        chunk /= 2;
    }
    VekDebugPrint(VEK_TRACE_INIT, "Scanning low mem for iBFT table in %d byte chunks\n", chunk);
    if (chunk <= kIscsiTableBytes) {
        VekDebugPrint(VEK_TRACE_INIT, "VekMmapFailed, cannot look for iSCSI table\n");
        return 0;
    }

    // A chunk is searched only for tables that end inside it, so the chunks overlap.
    for (uint32_t offset = 0; offset < kUpperMemoryBytes - kIscsiTableBytes;
         offset += chunk - kIscsiChunkOverlap) {
        const uint64_t table = _VekScanChunkForIscsiBootTable(
            kUpperMemory + offset, std::min(chunk, kUpperMemoryBytes - offset));
        if (table == 0) continue;
        VekDebugPrint(VEK_TRACE_INIT, "Found iSCSI table at address 0x%08x\n",
                      static_cast<uint32_t>(table));
        return table;
    }
    return 0;
}

bool VekIsIscsiBootAdapter(const VEK_DEVICE_LOCATION* location) {
    if (!location) return false;
    auto* table = VekAllocate<uint8_t>(kIscsiTableBytes);
    if (!table) return false;
    VekDebugPrint(VEK_TRACE_INIT, "Testing adapter for iSCSI boot\n");

    bool named = false;
    if (const uint64_t address = _VekFindIscsiBootTable()) {
        VekDebugPrint(VEK_TRACE_INIT, "Table was found. Comparing bus/dev/funcs.\n");
        named = CopyPhysical(table, address, kIscsiTableBytes) == VEK_SUCCESS &&
                IscsiTableNames(table, location->Slot);
    }
    VekDebugPrint(VEK_TRACE_INIT, "iSCSI table was %s\n", named ? "Found" : "Not Found");
    VekFreeMemory(table);
    return named;
}

// A function's configuration space in the memory editor.
#include <cstring>

#include "rof/memory_editor.h"
#include "rof/message_box.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_express.h"
#include "windows/viewers/viewer_support.h"

namespace {

constexpr uint32_t kRowsOfPage = 16;
constexpr char kNoMapping[] =
    "This System does not support OS independent memory mapping for PCI Express";

struct CONFIG_SPACE {
    uint32_t Dwords;
    ROF_EDITOR_FLAGS Flags;
    bool (*Read)(const VEK_DEVICE_LOCATION& location, uint32_t* dwords, uint32_t count);
    VEK_STATUS (*Write)(const VEK_DEVICE_LOCATION& location, uint32_t dword, uint32_t value);
    const char* Title;
    const char* NoMemory;
    const char* NoEditor;
};

// False: there is nothing to show.
bool ReadHeader(const VEK_DEVICE_LOCATION& location, uint32_t* dwords, uint32_t count) {
    (void)VekReadPciConfigSpace(location, dwords, count);
    return true;
}

bool ReadExtendedSpace(const VEK_DEVICE_LOCATION& location, uint32_t* dwords, uint32_t count) {
    const VEK_STATUS status =
        VekReadPciExpressConfigBytes(location, 0, count * sizeof *dwords, dwords);
    if (status == VEK_ACPI_TABLE_NOT_FOUND) RofTell(kNoMapping);
    return status != VEK_ACPI_TABLE_NOT_FOUND;
}

constexpr ROF_EDITOR_FLAGS kFourColumnsCentered =
    PutBits(0, ROF_EDITOR_COLUMNS, 4) | PutBits(0, ROF_EDITOR_CENTERED, 1);

constexpr CONFIG_SPACE kHeader = {
    .Dwords = 64,
    .Flags = PutBits(kFourColumnsCentered, ROF_EDITOR_ADDRESS_DIGITS, 8),
    .Read = ReadHeader,
    .Write = VekWritePciConfig32,
    .Title = "PCI Raw Register Display",
    .NoMemory = "Error allocating memory for PCI Device Read",
    .NoEditor = "Error attempting to show the PCI Raw Registers",
};

constexpr CONFIG_SPACE kExtendedSpace = {
    .Dwords = 1024,
    .Flags = PutBits(kFourColumnsCentered, ROF_EDITOR_ADDRESS_DIGITS, 4) |
             PutBits(0, ROF_EDITOR_SUB_ADDRESSES, 1),
    .Read = ReadExtendedSpace,
    .Write = VekWritePciExpressConfig32,
    .Title = "PCI Express Raw Display",
    .NoMemory = "Error allocating memory for PCI Express Device Read",
    .NoEditor = "Error attempting to show the PCI Express Registers",
};

void EditAndWriteBack(const VEK_DEVICE_LOCATION& location, const CONFIG_SPACE& space,
                      bool read_only, uint32_t* edited, uint32_t* as_read) {
    if (!space.Read(location, edited, space.Dwords)) return;
    memcpy(as_read, edited, space.Dwords * sizeof *edited);
    bool modified = false;
    if (RofEditMemoryBuffer32(edited, space.Dwords, 0, kRowsOfPage, read_only, space.Title,
                              &space.Flags, &modified) != VEK_SUCCESS) {
        RofTell(space.NoEditor);
        return;
    }
    if (!modified) return;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < space.Dwords; ++i) {
        if (edited[i] == as_read[i]) continue;
        status = VekFirstFailure(status, space.Write(location, i, edited[i]));
    }
    if (status != VEK_SUCCESS) RofShowError("%s", VekDescribeStatus(status));
}

void Edit(const VEK_DEVICE_LOCATION& location, const CONFIG_SPACE& space, bool read_only) {
    uint32_t* edited = VekAllocate<uint32_t>(space.Dwords);
    uint32_t* as_read = VekAllocate<uint32_t>(space.Dwords);
    const bool allocated = edited != nullptr && as_read != nullptr;
    if (allocated) EditAndWriteBack(location, space, read_only, edited, as_read);
    VekFreeMemory(edited);
    VekFreeMemory(as_read);
    if (!allocated) RofTell(space.NoMemory);
}

}  // namespace

void RofEditPciConfigSpace(const VEK_DEVICE_LOCATION& location, bool read_only) {
    Edit(location, kHeader, read_only);
}

void RofEditPciExpressConfigSpace(const VEK_DEVICE_LOCATION& location, bool read_only) {
    const VEK_STATUS status = VekCheckPciExpressCapability(location);
    if (status == VEK_PCI_CAPABILITY_NOT_FOUND) {
        RofTell(
            "Warning: This Adapter does not contain PCI-Express capability, possibly a PCI "
            "adapter");
    } else if (status != VEK_SUCCESS) {
        RofTell(status == VEK_ACPI_TABLE_NOT_FOUND ? kNoMapping
                                                   : "Cannot read PCI Express Config Space");
        return;
    }
    Edit(location, kExtendedSpace, read_only);
}

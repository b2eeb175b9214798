/*
 * Prepares handles for functions of the simulated computer without the library's own opening: it
 * reads the IDs, enables the function, maps its first memory resource and fills the register
 * slots. The slots find their mapping through a list that the whole file shares, and check the
 * offset against its length before they touch memory. The destructor walks the same list to unmap,
 * after the adapters are released.
 */
#include "testing/bare_adapter_fixture.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "vek/pci.h"

namespace {

// One mapping with the values that unmapping needs again; Length is also the limit for register
// offsets.
struct WINDOW {
    void* Address;
    uint64_t PhysicalAddress;
    uint32_t Length;
};

// A slot gets only the handle, and a process has one computer at a time.
std::vector<WINDOW> windows;

// Null, and a failed test, for a register that the function does not have.
void* RegisterAddress(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bytes) {
    for (const WINDOW& window : windows) {
        // The sum is made in 64 bits so that a huge offset cannot wrap round and pass: 0xFFFFFFFE
        // + 4 would be 2 in 32 bits. With a length of 0x1000, four bytes at 0xFFC just fit and at
        // 0xFFD do not.
        if (window.Address == handle->Registers.Address &&
            uint64_t{offset} + bytes <= window.Length) {
            return static_cast<uint8_t*>(window.Address) + offset;
        }
    }
    ADD_FAILURE() << bytes << " bytes at offset " << offset
                  << " lie outside the function's registers";
    return nullptr;
}

// The access function is a template argument, so each width becomes a plain function that fits a
// table slot. After a bad offset *value keeps what it had.
template <typename Value, Value (*Read)(const void*)>
VEK_STATUS ReadRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset, Value* value) {
    const void* address = RegisterAddress(handle, offset, sizeof(Value));
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    *value = Read(address);
    return VEK_SUCCESS;
}

// The counterpart of ReadRegister: a bad offset writes nothing.
template <typename Value, uint8_t (*Write)(void*, Value)>
VEK_STATUS WriteRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset, Value value) {
    void* address = RegisterAddress(handle, offset, sizeof(Value));
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    Write(address, value);
    return VEK_SUCCESS;
}

void* GetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    // A caller that wants just the mapped address may pass null.
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

void FillRegisterSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->GetRegisterBaseAddress = GetRegisterBaseAddress;
    table->ReadMacRegister32 = ReadRegister<uint32_t, VekReadMappedRegister32>;
    table->ReadMacRegister16 = ReadRegister<uint16_t, VekReadMappedRegister16>;
    table->ReadMacRegister8 = ReadRegister<uint8_t, VekReadMappedRegister8>;
    table->WriteMacRegister32 = WriteRegister<uint32_t, VekWriteMappedRegister32>;
    table->WriteMacRegister16 = WriteRegister<uint16_t, VekWriteMappedRegister16>;
    table->WriteMacRegister8 = WriteRegister<uint8_t, VekWriteMappedRegister8>;
    // The lambda captures nothing, so it converts to the function pointer that the slot holds.
    table->GetIoBaseAddress = [](VEK_ADAPTER_HANDLE handle) { return handle->IoBase; };
}

}  // namespace

// The base class has already made Handle for 0:3:0.0, so Device has to be the function at that
// same place. The program ends if the machine text does not put one there.
BARE_ADAPTER::BARE_ADAPTER(const std::string& machine)
    : EMPTY_ADAPTER(machine), Device(RequireDevice("0:3:0.0")) {
    Connect(Handle, Device);
}

BARE_ADAPTER::~BARE_ADAPTER() {
    // The adapters go before the mappings, because their slots and Registers still point into
    // them.
    for (VEK_ADAPTER_HANDLE handle : others_) (void)VekReleaseAdapter(handle);
    (void)VekReleaseAdapter(Handle);
    for (const WINDOW& window : windows) {
        (void)VekUnmapPhysicalAddress(window.Address, window.PhysicalAddress, window.Length);
    }
    // The list outlives this object; stale windows would otherwise be unmapped again by the next
    // BARE_ADAPTER.
    windows.clear();
    // check_ was made when Handle already existed, so its count includes that adapter. The base
    // class counted before, and with Handle released that is the number to compare with.
    check_.Allocations = AllocationsBefore;
    EXPECT_EQ(check_.Leftovers(), "");
}

VEK_ADAPTER_HANDLE BARE_ADAPTER::Attach(const char* place) {
    const MACHINE_DEVICE* device = RequireDevice(place);
    others_.push_back(NewEmptyAdapter(LocationOfFunction(device)));
    Connect(others_.back(), device);
    return others_.back();
}

// The mapping is undone by the destructor, so the caller must not unmap it. The length is passed
// by address, and the window records it as it is after the call.
void* BARE_ADAPTER::Map(const MACHINE_DEVICE* device, uint32_t resource) {
    const MACHINE_RESOURCE& range = device->Resources[resource];
    WINDOW window = {nullptr, range.Base, static_cast<uint32_t>(range.Size)};
    RequireSuccess(VekMapPhysicalAddress(&window.Address, range.Base, &window.Length),
                   "Mapping resource " + std::to_string(resource));
    windows.push_back(window);
    return window.Address;
}

// Relies on the location that NewEmptyAdapter stored in the handle, and ends the program when a
// step fails.
void BARE_ADAPTER::Connect(VEK_ADAPTER_HANDLE handle, const MACHINE_DEVICE* device) {
    VEK_DEVICE record = {};
    RequireSuccess(VekGetDeviceInformation(&handle->Location, &record), "Reading the header");
    handle->Ids = {record.VendorId, record.DeviceId, record.SubsystemVendorId, record.SubsystemId,
                   record.RevisionId};
    // Must come before the first register access, since a PCI function does not answer at its base
    // addresses until decoding is enabled.
    RequireSuccess(VekUpdatePciCommandRegister(&handle->Location, 1), "Enabling the function");
    for (uint32_t i = 0; i < MACHINE_RESOURCE_COUNT; ++i) {
        const MACHINE_RESOURCE& range = device->Resources[i];
        if (range.Kind == MACHINE_RESOURCE_KIND::PORTS) {
            // A base of zero means that none was found yet, so later port ranges do not replace
            // the first.
            if (handle->IoBase == 0) handle->IoBase = range.Base;
        } else if (range.Kind != MACHINE_RESOURCE_KIND::NONE && !handle->Registers.Address) {
            // Map also enters the range in the list of windows, without which RegisterAddress
            // would refuse the handle's accesses.
            handle->Registers = {Map(device, i), range.Base};
        }
    }
    FillRegisterSlots(&handle->Table);
}

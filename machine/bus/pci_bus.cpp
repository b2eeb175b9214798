/*
 * Keeps the PCI functions of the machine and routes configuration, memory and port accesses to
 * them. A function is made with MachineMakeFunction, given registers, resources and capabilities,
 * and goes live with MachineInsertFunction, which programs it as firmware would. Accesses are then
 * resolved to a function and an offset, and those to registers end in ReadModel or WriteModel,
 * which call the device's model. Changes of power or configuration pass through UpdateDecoding,
 * which stores in atomics what currently answers, so register accesses take no function mutex.
 * Where both mutexes are needed, the bus's is taken before the function's.
 */
#include "machine/bus/pci_bus.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <list>
#include <mutex>
#include <vector>

#include "machine/bus/bridge.h"
#include "machine/clock.h"
#include "machine/events.h"
#include "machine/system/plug_and_play.h"

// Config holds the current bytes and ResetValues what a power change brings back. Writable and
// ClearOnOne are bit masks over the same offsets; a bit in neither is read-only for the driver.
struct MACHINE_FUNCTION_STATE {
    std::mutex Mutex;  // guards Config; never held while the model runs
    uint8_t Config[MACHINE_CONFIG_BYTES] = {};
    uint8_t ResetValues[MACHINE_CONFIG_BYTES] = {};
    uint8_t Writable[MACHINE_CONFIG_BYTES] = {};
    uint8_t ClearOnOne[MACHINE_CONFIG_BYTES] = {};
    uint32_t LastCapability = 0;
    uint32_t LastExtendedCapability = 0;
    bool HasRegisterWindow = false;
    void (*Free)(MACHINE_DEVICE* device) = nullptr;  // a test's model may be gone by then

    std::atomic<bool> Powered = true;
    std::atomic<bool> MastersBus = false;
    // The bytes of each resource that answer: all or none.
    std::atomic<uint64_t> Decoded[MACHINE_RESOURCE_COUNT] = {};
    std::atomic<uint64_t> Interrupts = 0;
};

namespace {

constexpr uint32_t VENDOR_ID = 0x00;
constexpr uint32_t DEVICE_ID = 0x02;
constexpr uint32_t COMMAND = 0x04;
constexpr uint32_t COMMAND_PORTS = 1 << 0;
constexpr uint32_t COMMAND_MEMORY = 1 << 1;
constexpr uint32_t COMMAND_BUS_MASTER = 1 << 2;
constexpr uint32_t COMMAND_WRITABLE = 0x0557;
constexpr uint32_t STATUS = 0x06;
constexpr uint32_t STATUS_HAS_CAPABILITIES = 1 << 4;
constexpr uint32_t STATUS_ERRORS = 0xF900;
constexpr uint32_t REVISION = 0x08;
constexpr uint32_t CLASS = 0x09;
constexpr uint32_t CACHE_LINE_SIZE = 0x0C;
constexpr uint32_t HEADER_TYPE = 0x0E;
constexpr uint32_t HEADER_TYPE_MULTI_FUNCTION = 1 << 7;
constexpr uint32_t BASE_ADDRESSES = 0x10;
constexpr uint32_t BASE_ADDRESS_PORTS = 1 << 0;
constexpr uint32_t BASE_ADDRESS_64_BITS = 1 << 2;
constexpr uint32_t SUBSYSTEM_VENDOR_ID = 0x2C;
constexpr uint32_t SUBSYSTEM_ID = 0x2E;
constexpr uint32_t FIRST_CAPABILITY = 0x34;
constexpr uint32_t INTERRUPT_LINE = 0x3C;
constexpr uint32_t INTERRUPT_PIN = 0x3D;
// The window's two dwords lie at 0x98 and 0x9C, just before the usual Express capability at 0xA0.
constexpr uint32_t WINDOW_OFFSET = 38 * 4;
constexpr uint32_t WINDOW_OFFSET_OPEN = 1u << 31;
constexpr uint32_t WINDOW_DATA = 39 * 4;
constexpr uint32_t EXTENDED_CAPABILITIES = 0x100;
constexpr uint32_t EXTENDED_CAPABILITY_VERSION_1 = 1 << 16;
constexpr uint32_t EXTENDED_CAPABILITY_NEXT_SHIFT = 20;

constexpr uint64_t CONFIG_ADDRESS_PORT = 0xCF8;
constexpr uint32_t CONFIG_ADDRESS_ENABLE = 1u << 31;
constexpr uint64_t CONFIG_DATA_PORT = 0xCFC;

constexpr uint32_t kFirstInterruptLine = 16;
constexpr uint32_t kInterruptPins = 4;

// Addresses that are still to be given to resources.
struct ADDRESS_POOL {
    uint64_t Next;
    uint64_t End;
};

struct FUNCTION {
    MACHINE_DEVICE Device;
    MACHINE_FUNCTION_STATE State;
};

// Functions is a list because pointers to its elements are handed out and must survive later
// additions. It keeps a function for good, whereas Inserted and Hidden name those that can be
// found by address.
struct BUS {
    std::mutex Mutex;  // guards the lists
    std::list<FUNCTION> Functions;
    std::vector<MACHINE_DEVICE*> Inserted;
    std::vector<MACHINE_DEVICE*> Hidden;  // with open windows
    ADDRESS_POOL Ports = {0x2000, 0x1'0000};
    // Ends where the configuration window begins, so no resource can cover that window.
    ADDRESS_POOL Memory = {0x8000'0000, MACHINE_CONFIG_WINDOW_BASE};
    ADDRESS_POOL HighMemory = {0x200'0000'0000, 0x400'0000'0000};  // when the other is used up
    std::atomic<uint32_t> ConfigAddress = 0;
    std::atomic<uint64_t> Interrupts = 0;
};

bool IsInsideConfig(uint32_t offset, uint32_t bytes) {
    // The width is tested first, so the subtraction cannot wrap. Alignment is not required.
    return bytes <= sizeof(uint32_t) && offset <= MACHINE_CONFIG_BYTES - bytes;
}

uint32_t Get(const uint8_t* space, uint32_t offset, uint32_t bytes) {
    uint32_t value = 0;
    std::memcpy(&value, space + offset, bytes);
    return value;
}

void Put(uint8_t* space, uint32_t offset, uint32_t bytes, uint32_t value) {
    std::memcpy(space + offset, &value, bytes);
}

// Sets read-only bits for good.
void AddConfigBits(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t bits) {
    MACHINE_FUNCTION_STATE& state = *device->State;
    const std::lock_guard lock(state.Mutex);
    // Both copies change, because MachineSetPower overwrites Config with ResetValues.
    for (uint8_t* space : {state.Config, state.ResetValues}) {
        Put(space, offset, bytes, Get(space, offset, bytes) | bits);
    }
}

uint32_t BaseAddressRegister(uint32_t resource) { return BASE_ADDRESSES + 4 * resource; }

uint64_t ProgrammedBase(const MACHINE_DEVICE& device, uint32_t number) {
    const MACHINE_RESOURCE& resource = device.Resources[number];
    uint64_t base = Get(device.State->Config, BaseAddressRegister(number), 4);
    if (resource.Kind == MACHINE_RESOURCE_KIND::MEMORY64) {
        base |= uint64_t{Get(device.State->Config, BaseAddressRegister(number + 1), 4)} << 32;
    }
    // Drops the type bits below the size: 0x8000'0004 with a size of 0x1000 gives 0x8000'0000. The
    // mask relies on a power of two.
    return base & ~(resource.Size - 1);
}

// After every change of power or configuration, with the function's mutex held.
void UpdateDecoding(MACHINE_DEVICE& device) {
    MACHINE_FUNCTION_STATE& state = *device.State;
    // Without power the command register counts as 0, which turns off all resources and bus
    // mastering at once.
    const uint32_t command = state.Powered ? Get(state.Config, COMMAND, 2) : 0;
    state.MastersBus = (command & COMMAND_BUS_MASTER) != 0;
    for (uint32_t number = 0; number < MACHINE_RESOURCE_COUNT; ++number) {
        const MACHINE_RESOURCE& resource = device.Resources[number];
        const uint32_t enable =
            resource.Kind == MACHINE_RESOURCE_KIND::PORTS ? COMMAND_PORTS : COMMAND_MEMORY;
        // A resource answers only at the base it was given. While a driver writes all ones to
        // learn the size, or programs another address, it falls silent; writing the old base back
        // revives it.
        const bool answers =
            (command & enable) != 0 && ProgrammedBase(device, number) == resource.Base;
        state.Decoded[number].store(answers ? resource.Size : 0, std::memory_order_relaxed);
    }
}

void ChangeWritableBits(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value) {
    MACHINE_FUNCTION_STATE& state = *device->State;
    const std::lock_guard lock(state.Mutex);
    const uint32_t writable = Get(state.Writable, offset, bytes);
    const uint32_t cleared = Get(state.ClearOnOne, offset, bytes) & value;
    // Old bits survive if they are neither writable nor cleared by a one. With 0x41 stored, bit 0
    // clear-on-one and bit 6 read-only, writing 0x01 leaves 0x40.
    const uint32_t kept = Get(state.Config, offset, bytes) & ~writable & ~cleared;
    Put(state.Config, offset, bytes, kept | (value & writable));
    UpdateDecoding(*device);
}

// What the computer's firmware does before the operating system starts.
void Configure(MACHINE_DEVICE* device) {
    uint32_t command = COMMAND_MEMORY | COMMAND_BUS_MASTER;
    for (uint32_t number = 0; number < MACHINE_RESOURCE_COUNT; ++number) {
        const MACHINE_RESOURCE& resource = device->Resources[number];
        if (resource.Kind == MACHINE_RESOURCE_KIND::NONE) continue;
        ChangeWritableBits(device, BaseAddressRegister(number), 4, resource.Base);
        if (resource.Kind == MACHINE_RESOURCE_KIND::MEMORY64) {
            ChangeWritableBits(device, BaseAddressRegister(number + 1), 4, resource.Base >> 32);
        }
        if (resource.Kind == MACHINE_RESOURCE_KIND::PORTS) command |= COMMAND_PORTS;
    }
    // The four lines repeat: function 0 gets 16, function 5 gets 17.
    ChangeWritableBits(device, INTERRUPT_LINE, 1,
                       kFirstInterruptLine + device->Place.Function % kInterruptPins);
    // Comes after the base addresses, so that decoding is switched on with the bases already in
    // place.
    ChangeWritableBits(device, COMMAND, 2, command);
    MachineNumberBuses(device);
}

// 0: the pool is used up.
uint64_t TakeAddresses(ADDRESS_POOL& pool, uint64_t size) {
    // Rounds up to a multiple of the size, which must be a power of two. If 0x2100 is next and
    // 0x1000 bytes are wanted, the base is 0x3000; the skipped addresses are not used later.
    const uint64_t base = (pool.Next + size - 1) & ~(size - 1);
    if (base > pool.End || size > pool.End - base) return 0;
    pool.Next = base + size;
    return base;
}

uint64_t PlaceResource(MACHINE_RESOURCE_KIND kind, uint64_t size) {
    BUS& bus = MachinePart<BUS>();
    if (kind == MACHINE_RESOURCE_KIND::PORTS) return TakeAddresses(bus.Ports, size);
    const uint64_t base = TakeAddresses(bus.Memory, size);
    // Only a 64-bit resource can move to the high pool; for the others a full pool means failure.
    if (base != 0 || kind != MACHINE_RESOURCE_KIND::MEMORY64) return base;
    return TakeAddresses(bus.HighMemory, size);
}

MACHINE_REGISTER_ADDRESS DecodeAmong(const std::vector<MACHINE_DEVICE*>& devices, uint64_t address,
                                     bool is_port) {
    for (MACHINE_DEVICE* device : devices) {
        for (uint32_t number = 0; number < MACHINE_RESOURCE_COUNT; ++number) {
            const MACHINE_RESOURCE& resource = device->Resources[number];
            if ((resource.Kind == MACHINE_RESOURCE_KIND::PORTS) != is_port) continue;
            // Unsigned, so an address below the base becomes a huge offset and fails the size
            // test. Whether the resource answers at present is left to the access itself.
            const uint64_t offset = address - resource.Base;
            if (offset < resource.Size) return {device, number, offset};
        }
    }
    return {};
}

MACHINE_REGISTER_ADDRESS Decode(uint64_t address, bool is_port) {
    BUS& bus = MachinePart<BUS>();
    const std::lock_guard lock(bus.Mutex);
    // Hidden windows win where they overlap the resource of an inserted function.
    const MACHINE_REGISTER_ADDRESS hidden = DecodeAmong(bus.Hidden, address, is_port);
    return hidden.Device != nullptr ? hidden : DecodeAmong(bus.Inserted, address, is_port);
}

bool Fits(uint64_t size, uint64_t offset, uint32_t bytes) {
    // With size 0 nothing fits, which is how a resource that does not answer is expressed.
    return offset < size && bytes <= size - offset;
}

// An access to a resource of which `size` bytes answer.
uint64_t ReadModel(MACHINE_DEVICE* device, uint32_t resource, uint64_t size, uint64_t offset,
                   uint32_t bytes) {
    MachineTick();
    const bool watched = MachineIsWatched();
    const bool fails = watched && MachineCountEvent(MACHINE_READ);
    // All ones is the answer when the event is made to fail, when nothing decodes, or when the
    // access leaves the resource. In these cases the model is not called.
    uint64_t value = MachineAllOnes(bytes);
    if (!fails && Fits(size, offset, bytes)) {
        value &= device->Model->Read(device, resource, offset, bytes);
    }
    // Logged after the model has run, since the entry contains the value read.
    if (watched) MachineLogEvent(MACHINE_READ, device, offset, value, resource);
    return value;
}

void WriteModel(MACHINE_DEVICE* device, uint32_t resource, uint64_t size, uint64_t offset,
                uint32_t bytes, uint64_t value) {
    MachineTick();
    value &= MachineAllOnes(bytes);
    // A failing event drops the write before the model sees it.
    if (MachineEventFails(MACHINE_WRITE, device, offset, value, resource)) return;
    if (Fits(size, offset, bytes)) device->Model->Write(device, resource, offset, bytes, value);
}

// Whether the access goes through the open register window, and to which register.
bool PassesWindow(const MACHINE_DEVICE* device, uint32_t offset, uint64_t* register_offset) {
    // Callers must have checked that the function answers, as `device` is used without a null
    // test.
    if (!device->State->HasRegisterWindow || offset / 4 != WINDOW_DATA / 4) return false;
    // With 0x8000'1000 selected, a two-byte access at 0x9E means register 0x1002. If the top bit
    // is clear the window is closed, and the access stays an ordinary configuration access.
    const uint32_t selected = MachinePeekConfig(device, WINDOW_OFFSET, 4);
    *register_offset = (selected & ~WINDOW_OFFSET_OPEN) + offset % 4;
    return (selected & WINDOW_OFFSET_OPEN) != 0;
}

bool AnswersConfig(const MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes) {
    return device != nullptr && device->State->Powered && IsInsideConfig(offset, bytes);
}

bool IsConfigDataPort(uint64_t port, uint32_t bytes) {
    // Two bytes at port 0xCFE are part of the data port, four are not. A port below 0xCFC wraps to
    // a huge offset and fails.
    return Fits(4, port - CONFIG_DATA_PORT, bytes);
}

// The function and the dword that the address port selects.
MACHINE_DEVICE* SelectedFunction(uint32_t* offset) {
    // 0x8001'0A10 selects offset 0x10 of bus 1, device 1, function 2. The offset has eight bits,
    // so the ports do not reach extended configuration space.
    const uint32_t address = MachinePart<BUS>().ConfigAddress;
    *offset = address & 0xFC;
    if ((address & CONFIG_ADDRESS_ENABLE) == 0) return nullptr;
    return MachineDeviceAt({.Segment = 0,
                            .Bus = static_cast<uint8_t>(address >> 16),
                            .Device = static_cast<uint8_t>(address >> 11 & 0x1F),
                            .Function = static_cast<uint8_t>(address >> 8 & 0x7)});
}

// Returns the value unchanged, so that a read can be logged and answered in one expression.
uint32_t Logged(MACHINE_EVENT event, MACHINE_DEVICE* device, uint64_t place, uint32_t value) {
    if (MachineIsWatched()) MachineLogEvent(event, device, place, value);
    return value;
}

uint32_t ConfigAnswer(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes) {
    const auto hook = device->Model->ReadConfig;
    // A model may answer in place of the stored bytes; if its hook returns false, they are used
    // after all.
    if (uint32_t value = 0; hook != nullptr && hook(device, offset, bytes, &value)) {
        return value & MachineAllOnes(bytes);
    }
    return MachinePeekConfig(device, offset, bytes);
}

uint32_t PortAnswer(uint64_t port, uint32_t bytes) {
    if (port == CONFIG_ADDRESS_PORT && bytes == 4) return MachinePart<BUS>().ConfigAddress;
    if (IsConfigDataPort(port, bytes)) {
        uint32_t offset = 0;
        MACHINE_DEVICE* device = SelectedFunction(&offset);
        // The port's low two bits choose the byte inside the selected dword.
        return MachineReadConfig(device, offset + port % 4, bytes);
    }
    const auto [device, resource, offset] = Decode(port, true);
    return device ? MachineReadRegister(device, resource, offset, bytes) : MachineAllOnes(bytes);
}

bool IsSameController(MACHINE_PLACE a, MACHINE_PLACE b) {
    return a.Segment == b.Segment && a.Bus == b.Bus && a.Device == b.Device;
}

}  // namespace

// ---- Building a function

MACHINE_DEVICE* MachineMakeFunction(MACHINE_PLACE place, const MACHINE_MODEL* model,
                                    const MACHINE_IDENTITY& identity) {
    // The new function is not on the bus yet. It is found by its place only after
    // MachineInsertFunction.
    BUS& bus = MachinePart<BUS>();
    const std::lock_guard lock(bus.Mutex);
    FUNCTION& function = bus.Functions.emplace_back();
    function.State.Free = model->Free;
    MACHINE_DEVICE* device = &function.Device;
    device->Model = model;
    device->Place = place;
    device->Identity = identity;
    device->State = &function.State;

    MachineDefineConfig(device, VENDOR_ID, 2, identity.VendorId);
    MachineDefineConfig(device, DEVICE_ID, 2, identity.DeviceId);
    MachineDefineConfig(device, COMMAND, 2, 0, COMMAND_WRITABLE);
    MachineDefineConfig(device, STATUS, 2, 0, 0, STATUS_ERRORS);
    MachineDefineConfig(device, REVISION, 1, identity.Revision);
    MachineDefineConfig(device, CLASS, 3, identity.Class);
    MachineDefineConfig(device, CACHE_LINE_SIZE, 1, 0, 0xFF);
    MachineDefineConfig(device, SUBSYSTEM_VENDOR_ID, 2, identity.SubsystemVendorId);
    MachineDefineConfig(device, SUBSYSTEM_ID, 2, identity.SubsystemId);
    MachineDefineConfig(device, INTERRUPT_LINE, 1, 0, 0xFF);
    MachineDefineConfig(device, INTERRUPT_PIN, 1, 1 + place.Function % kInterruptPins);
    return device;
}

// A later definition replaces an earlier one completely, masks and reset value included. It does
// not refresh decoding, so it is meant for building a function, before Configure runs. Ranges
// outside the configuration space are ignored.
void MachineDefineConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value,
                         uint32_t writable, uint32_t clear_on_one) {
    if (!IsInsideConfig(offset, bytes)) return;
    MACHINE_FUNCTION_STATE& state = *device->State;
    const std::lock_guard lock(state.Mutex);
    Put(state.Config, offset, bytes, value);
    Put(state.ResetValues, offset, bytes, value);
    Put(state.Writable, offset, bytes, writable);
    Put(state.ClearOnOne, offset, bytes, clear_on_one);
}

void MachineAddResource(MACHINE_DEVICE* device, uint32_t resource, MACHINE_RESOURCE_KIND kind,
                        uint64_t size) {
    const bool is_ports = kind == MACHINE_RESOURCE_KIND::PORTS;
    const bool is_wide = kind == MACHINE_RESOURCE_KIND::MEMORY64;
    // The lowest bits of a base address register hold its type, two for ports and four for memory,
    // so smaller sizes could not be expressed.
    const uint64_t smallest = is_ports ? 4 : 16;
    // A 64-bit resource also takes the register of the next number, which must therefore exist.
    const bool is_possible = resource + (is_wide ? 1 : 0) < MACHINE_RESOURCE_COUNT &&
                             std::has_single_bit(size) && size >= smallest;
    const uint64_t base = is_possible ? PlaceResource(kind, size) : 0;
    if (base == 0) {
        MachineRefuse("no place for a resource of %llu bytes",
                      static_cast<unsigned long long>(size));
        return;
    }
    device->Resources[resource] = {kind, base, size};
    // The writable bits reveal the size. For a 64-bit resource of 0x4000 bytes, writing all ones
    // to the low register reads back as 0xFFFF'C004.
    const uint64_t writable = ~(size - 1);
    const uint32_t type = is_ports ? BASE_ADDRESS_PORTS : is_wide ? BASE_ADDRESS_64_BITS : 0;
    MachineDefineConfig(device, BaseAddressRegister(resource), 4, type, writable);
    if (is_wide) {
        MachineDefineConfig(device, BaseAddressRegister(resource + 1), 4, 0, writable >> 32);
    }
}

void MachineAddCapability(MACHINE_DEVICE* device, uint32_t offset, uint16_t id) {
    MACHINE_FUNCTION_STATE& state = *device->State;
    if (offset < EXTENDED_CAPABILITIES) {
        // The predecessor's next-pointer is its second byte, or the header's pointer for the first
        // capability. The order of calls is thus the order of the list.
        const uint32_t link = state.LastCapability ? state.LastCapability + 1 : FIRST_CAPABILITY;
        MachineDefineConfig(device, link, 1, offset);
        MachineDefineConfig(device, offset, 2, id & 0xFF);
        AddConfigBits(device, STATUS, 2, STATUS_HAS_CAPABILITIES);
        state.LastCapability = offset;
        return;
    }
    MachineDefineConfig(device, offset, 4, id | EXTENDED_CAPABILITY_VERSION_1);
    // The extended list begins at a fixed place, with an empty header if need be.
    const uint32_t previous = std::max(state.LastExtendedCapability, EXTENDED_CAPABILITIES);
    // If the first extended capability is at 0x140, the empty header at 0x100 becomes 0x1400'0000.
    // One at 0x100 itself must be added first: defined later, its header would overwrite the link
    // stored there.
    if (previous != offset) {
        AddConfigBits(device, previous, 4, offset << EXTENDED_CAPABILITY_NEXT_SHIFT);
    }
    state.LastExtendedCapability = offset;
}

void MachineAddUsualCapabilities(MACHINE_DEVICE* device) {
    constexpr uint32_t kPower = 0x40;
    constexpr uint32_t kMsi = 0x50;
    constexpr uint32_t kMsiX = 0x70;
    constexpr uint32_t kExpress = 0xA0;
    static constexpr struct {
        uint32_t Offset, Bytes, Value, Writable, ClearOnOne;
    } kFields[] = {
        {kPower + 0x02, 2, 0x0003, 0, 0},         // version
        {kPower + 0x04, 2, 0, 0x0103, 0x8000},    // power state, wake events
        {kMsi + 0x02, 2, 0x0080, 0x0071, 0},      // control: 64-bit addresses
        {kMsi + 0x04, 4, 0, 0xFFFF'FFFC, 0},      // address, low half
        {kMsi + 0x08, 4, 0, 0xFFFF'FFFF, 0},      // address, high half
        {kMsi + 0x0C, 2, 0, 0xFFFF, 0},           // data
        {kMsiX + 0x02, 2, 0x003F, 0xC000, 0},     // control: 64 vectors
        {kExpress + 0x02, 2, 0x0002, 0, 0},       // version 2, endpoint
        {kExpress + 0x04, 4, 0x0000'0002, 0, 0},  // device capabilities: payload 512
        {kExpress + 0x08, 2, 0x2810, 0x7FFF, 0},  // device control
        {kExpress + 0x0A, 2, 0, 0, 0x000F},       // device status
        {kExpress + 0x0C, 4, 0x0000'0083, 0, 0},  // link capabilities: 8 GT/s, 8 lanes
        {kExpress + 0x10, 2, 0, 0x00CB, 0},       // link control
        {kExpress + 0x12, 2, 0x0083, 0, 0},       // link status: the same
        {kExpress + 0x28, 2, 0, 0x001F, 0},       // completion time-out
    };
    MachineAddCapability(device, kPower, 0x01);
    MachineAddCapability(device, kMsi, 0x05);
    MachineAddCapability(device, kMsiX, 0x11);
    MachineAddCapability(device, kExpress, 0x10);
    // The fields start two bytes into a capability, so the id and the link written above stay
    // intact.
    for (const auto& field : kFields) {
        MachineDefineConfig(device, field.Offset, field.Bytes, field.Value, field.Writable,
                            field.ClearOnOne);
    }
}

void MachineAddRegisterWindow(MACHINE_DEVICE* device) {
    // The offset register is ordinary writable storage that PassesWindow reads back. The data
    // register needs no definition, as accesses to it are diverted while the window is open.
    MachineDefineConfig(device, WINDOW_OFFSET, 4, 0, UINT32_MAX);
    device->State->HasRegisterWindow = true;
}

// ---- The bus

std::string MachinePlaceText(MACHINE_PLACE place) {
    // The numbers are decimal: bus 16 gives 0:16:0.0.
    return std::to_string(place.Segment) + ":" + std::to_string(place.Bus) + ":" +
           std::to_string(place.Device) + "." + std::to_string(place.Function);
}

void MachineInsertFunction(MACHINE_DEVICE* device) {
    // Configured before it joins the list, so a function that can be found already has its
    // addresses.
    Configure(device);
    MachineInstallDevice(device);
    BUS& bus = MachinePart<BUS>();
    const std::lock_guard lock(bus.Mutex);
    for (MACHINE_DEVICE* other : bus.Inserted) {
        if (!IsSameController(other->Place, device->Place)) continue;
        // Functions of one controller all need the multi-function bit, so that a scan starting
        // from any of them looks further. AddConfigBits also keeps it across a loss of power.
        AddConfigBits(other, HEADER_TYPE, 1, HEADER_TYPE_MULTI_FUNCTION);
        AddConfigBits(device, HEADER_TYPE, 1, HEADER_TYPE_MULTI_FUNCTION);
    }
    // A function at the same place is replaced. It leaves this list only and stays in Functions,
    // so pointers to it remain valid.
    std::erase_if(bus.Inserted, [&](MACHINE_DEVICE* old) { return old->Place == device->Place; });
    bus.Inserted.push_back(device);
}

void MachineOpenHiddenWindow(MACHINE_DEVICE* device, uint32_t resource, uint64_t base,
                             uint64_t size) {
    BUS& bus = MachinePart<BUS>();
    const std::lock_guard lock(bus.Mutex);
    device->Resources[resource] = {MACHINE_RESOURCE_KIND::MEMORY32, base, size};
    // Set directly, not through UpdateDecoding: a hidden window opens without the command register
    // or a base address register.
    device->State->Decoded[resource] = size;
    device->State->MastersBus = true;
    if (std::ranges::count(bus.Hidden, device) == 0) bus.Hidden.push_back(device);
}

void MachineCloseHiddenWindows(MACHINE_DEVICE* device) {
    BUS& bus = MachinePart<BUS>();
    const std::lock_guard lock(bus.Mutex);
    // Affects all resources of the function. A mapping that is still open reads all ones from now
    // on, as an accessor finds size 0.
    for (std::atomic<uint64_t>& decoded : device->State->Decoded) decoded = 0;
    device->State->MastersBus = false;
    std::erase(bus.Hidden, device);
}

void MachineFreeModels() {
    std::list<FUNCTION>& functions = MachinePart<BUS>().Functions;
    // Newest first, so that a function goes before an earlier one it may have found with
    // MachineSibling. Data becomes null afterwards, and a second call frees nothing twice.
    for (auto function = functions.rbegin(); function != functions.rend(); ++function) {
        if (function->Device.Data != nullptr && function->State.Free != nullptr) {
            function->State.Free(&function->Device);
        }
        function->Device.Data = nullptr;
    }
}

// Shows the live list, so inserting a function may invalidate the span; MachineRestart works on a
// copy.
std::span<MACHINE_DEVICE* const> MachineDevices() { return MachinePart<BUS>().Inserted; }

MACHINE_DEVICE* MachineDeviceAt(MACHINE_PLACE place) {
    BUS& bus = MachinePart<BUS>();
    const std::lock_guard lock(bus.Mutex);
    const auto found = std::ranges::find(bus.Inserted, place, &MACHINE_DEVICE::Place);
    return found != bus.Inserted.end() ? *found : nullptr;
}

MACHINE_DEVICE* MachineSibling(const MACHINE_DEVICE* device) {
    for (MACHINE_DEVICE* other : MachineDevices()) {
        // Only functions inserted earlier count, so the first of a controller gets null and the
        // later ones get that first one.
        if (other == device) break;
        if (other->Model == device->Model && IsSameController(other->Place, device->Place)) {
            return other;
        }
    }
    return nullptr;
}

void MachineSetPower(MACHINE_DEVICE* device, bool on) {
    MACHINE_FUNCTION_STATE& state = *device->State;
    {
        // The lock ends with this block, because the model's Reset below may read or write the
        // configuration and would otherwise wait for it forever.
        const std::lock_guard lock(state.Mutex);
        if (state.Powered.exchange(on) == on) return;
        // Done in both directions. After power returns, the command register and the base
        // addresses are back at their reset values, and someone has to program them again.
        std::ranges::copy(state.ResetValues, state.Config);
        UpdateDecoding(*device);
    }
    if (on && device->Model->Reset != nullptr) device->Model->Reset(device);
}

bool MachineHasPower(const MACHINE_DEVICE* device) { return device->State->Powered; }

void MachineRestart() {
    const std::vector devices(MachineDevices().begin(), MachineDevices().end());
    // All go off first, since MachineSetPower does nothing for a function that is already on and
    // would skip its reset. Functions behind a slot without power come back as well.
    for (MACHINE_DEVICE* device : devices) MachineSetPower(device, false);
    for (MACHINE_DEVICE* device : devices) {
        MachineSetPower(device, true);
        Configure(device);
    }
}

bool MachineMastersBus(const MACHINE_DEVICE* device) { return device->State->MastersBus; }

void MachineRaiseInterrupt(MACHINE_DEVICE* device) {
    // An interrupt is just counted, once for the function and once for the whole bus;
    // MachineInterruptCount gives the total for null.
    ++device->State->Interrupts;
    ++MachinePart<BUS>().Interrupts;
}

uint64_t MachineInterruptCount(const MACHINE_DEVICE* device) {
    return device != nullptr ? device->State->Interrupts : MachinePart<BUS>().Interrupts;
}

// ---- Accesses

uint32_t MachinePeekConfig(const MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes) {
    if (!IsInsideConfig(offset, bytes)) return UINT32_MAX;
    const std::lock_guard lock(device->State->Mutex);
    return Get(device->State->Config, offset, bytes);
}

// Ignores the write masks and runs no hook. ResetValues stays as it is, so the value is lost at
// the next power change.
void MachinePokeConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value) {
    if (!IsInsideConfig(offset, bytes)) return;
    const std::lock_guard lock(device->State->Mutex);
    Put(device->State->Config, offset, bytes, value);
    UpdateDecoding(*device);
}

uint32_t MachineReadConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes) {
    const bool answers = AnswersConfig(device, offset, bytes);
    if (uint64_t target = 0; answers && PassesWindow(device, offset, &target)) {
        // The window goes by the full size of resource 0, not by what decodes, so it works with
        // memory decoding turned off. The access is logged as a register read, and ReadModel
        // advances the clock itself.
        return ReadModel(device, 0, device->Resources[0].Size, target, bytes);
    }
    MachineTick();
    return Logged(MACHINE_CONFIG_READ, device, offset,
                  answers ? ConfigAnswer(device, offset, bytes) : MachineAllOnes(bytes));
}

void MachineWriteConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value) {
    const bool answers = AnswersConfig(device, offset, bytes);
    if (uint64_t target = 0; answers && PassesWindow(device, offset, &target)) {
        WriteModel(device, 0, device->Resources[0].Size, target, bytes, value);
        return;
    }
    MachineTick();
    // Logged even if no function answers; the device is null where the place is empty.
    Logged(MACHINE_CONFIG_WRITE, device, offset, value & MachineAllOnes(bytes));
    if (!answers) return;
    ChangeWritableBits(device, offset, bytes, value);
    const auto hook = device->Model->ConfigWritten;
    // Runs after the new bits are stored and with the mutex released, so the hook can examine the
    // result with MachinePeekConfig, as the bridge does.
    if (hook != nullptr) hook(device, offset, bytes, value & MachineAllOnes(bytes));
}

uint64_t MachineReadRegister(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset,
                             uint32_t bytes) {
    // Reads the size that UpdateDecoding stored, without a lock. It is 0 if the resource does not
    // answer, and the read then gives all ones.
    const uint64_t size = device->State->Decoded[resource].load(std::memory_order_relaxed);
    return ReadModel(device, resource, size, offset, bytes);
}

void MachineWriteRegister(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset,
                          uint32_t bytes, uint64_t value) {
    const uint64_t size = device->State->Decoded[resource].load(std::memory_order_relaxed);
    WriteModel(device, resource, size, offset, bytes, value);
}

MACHINE_REGISTER_ADDRESS MachineDecodeMemory(uint64_t physical) { return Decode(physical, false); }

uint32_t MachineReadPort(uint64_t port, uint32_t bytes) {
    // The answer is computed before the call, so a configuration or register read behind the port
    // is logged ahead of the port read. MachineWritePort logs the port first.
    return Logged(MACHINE_PORT_READ, nullptr, port, PortAnswer(port, bytes));
}

void MachineWritePort(uint64_t port, uint32_t bytes, uint32_t value) {
    Logged(MACHINE_PORT_WRITE, nullptr, port, value & MachineAllOnes(bytes));
    // Only a full dword reaches the address register. A narrower write to the same port is decoded
    // like any other port.
    if (port == CONFIG_ADDRESS_PORT && bytes == 4) {
        MachinePart<BUS>().ConfigAddress = value;
        return;
    }
    if (IsConfigDataPort(port, bytes)) {
        uint32_t offset = 0;
        MACHINE_DEVICE* device = SelectedFunction(&offset);
        MachineWriteConfig(device, offset + port % 4, bytes, value);
        return;
    }
    const auto [device, resource, offset] = Decode(port, true);
    // A write to a port that belongs to no resource disappears, just as such a read gives all
    // ones.
    if (device != nullptr) MachineWriteRegister(device, resource, offset, bytes, value);
}

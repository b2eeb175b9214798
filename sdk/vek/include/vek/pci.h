// PCI functions: their locations, the list of them, the first 256 bytes of their configuration
// space and their device records. The extended space is in "vek/pci_express.h".
// A missing pointer or an index out of range gives VEK_INVALID_PARAMETER. Nothing here takes a
// lock, and a configuration access is two port accesses: calls must not overlap.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/registers.h"
#include "vek/status.h"

// ---- The configuration header ----

constexpr uint32_t PCI_CONFIG_BYTES = 256;
constexpr uint32_t PCI_CONFIG_DWORDS = 64;
constexpr uint32_t PCI_HEADER_DWORDS = 16;
constexpr uint32_t PCI_BASE_ADDRESS_COUNT = 6;

// A copy of a function's configuration space.
struct PCI_DEVICE {
    uint16_t VendorId;
    uint16_t DeviceId;
    uint16_t Command;
    uint16_t Status;
    uint8_t RevisionId;
    uint8_t ProgrammingInterface;
    uint8_t Subclass;
    uint8_t BaseClass;
    uint8_t CacheLineSize;
    uint8_t LatencyTimer;
    uint8_t HeaderType;
    uint8_t SelfTest;
    uint32_t BaseAddresses[PCI_BASE_ADDRESS_COUNT];
    uint32_t CardInformation;
    uint16_t SubsystemVendorId;
    uint16_t SubsystemId;
    uint32_t ExpansionRomAddress;
    uint8_t CapabilityPointer;
    uint8_t Reserved[7];
    uint8_t InterruptLine;
    uint8_t InterruptPin;
    uint8_t MinimumGrant;
    uint8_t MaximumLatency;
    uint8_t DeviceSpecific[192];
};
static_assert(sizeof(PCI_DEVICE) == PCI_CONFIG_BYTES);

constexpr uint32_t PCI_ID_DWORD = 0;
constexpr BIT_FIELD PCI_ID_DEVICE = Bits(31, 16);
constexpr BIT_FIELD PCI_ID_VENDOR = Bits(15, 0);
constexpr uint32_t PCI_ABSENT = 0xFFFF'FFFF;  // every dword of a function that is not there

constexpr uint32_t PCI_COMMAND_DWORD = 1;  // the status register is its upper half
constexpr uint16_t PCI_COMMAND_IO_SPACE = 0x0001;
constexpr uint16_t PCI_COMMAND_MEMORY_SPACE = 0x0002;
constexpr uint16_t PCI_COMMAND_BUS_MASTER = 0x0004;
constexpr uint16_t PCI_STATUS_CAPABILITY_LIST = 0x0010;

constexpr uint32_t PCI_HEADER_TYPE_DWORD = 3;
constexpr BIT_FIELD PCI_MULTI_FUNCTION = Bits(23, 23);

constexpr uint32_t PCI_BASE_ADDRESS_DWORD = 4;  // the first of six
constexpr uint32_t PCI_BASE_ADDRESS_IS_IO = 0x1;
constexpr uint32_t PCI_BASE_ADDRESS_WIDTH = 0x6;
constexpr uint32_t PCI_BASE_ADDRESS_64_BIT = 0x4;
constexpr uint32_t PCI_BASE_ADDRESS_IO_FLAGS = 0x3;
constexpr uint32_t PCI_BASE_ADDRESS_MEMORY_FLAGS = 0xF;

constexpr uint8_t PCI_CAPABILITY_POWER_MANAGEMENT = 0x01;
constexpr uint8_t PCI_CAPABILITY_VPD = 0x03;
constexpr uint8_t PCI_CAPABILITY_MSI = 0x05;
constexpr uint8_t PCI_CAPABILITY_PCI_X = 0x07;
constexpr uint8_t PCI_CAPABILITY_PCI_EXPRESS = 0x10;
constexpr uint8_t PCI_CAPABILITY_MSI_X = 0x11;

// Byte masks: bit k selects byte k of a dword.
constexpr uint8_t PCI_BYTES_LOWER_HALF = 0x3;
constexpr uint8_t PCI_BYTES_UPPER_HALF = 0xC;
constexpr uint8_t PCI_BYTES_ALL = 0xF;

// ---- Locations ----

// In every device record, and in the locations that the operating system has listed.
constexpr uint32_t VEK_DEVICE_MARKER = 0xA55A'5AA5;

// The fields of VEK_DEVICE_LOCATION::Slot.
constexpr BIT_FIELD PCI_SLOT_SEGMENT = Bits(31, 24);
constexpr BIT_FIELD PCI_SLOT_FUNCTION = Bits(15, 13);
constexpr BIT_FIELD PCI_SLOT_DEVICE = Bits(12, 8);
constexpr BIT_FIELD PCI_SLOT_BUS = Bits(7, 0);

constexpr uint32_t PCI_BUS_COUNT = 256;
constexpr uint32_t PCI_DEVICES_PER_BUS = 32;
constexpr uint32_t PCI_FUNCTIONS_PER_DEVICE = 8;

constexpr uint32_t PciSegment(uint32_t slot) { return GetBits(slot, PCI_SLOT_SEGMENT); }
constexpr uint32_t PciBus(uint32_t slot) { return GetBits(slot, PCI_SLOT_BUS); }
constexpr uint32_t PciDevice(uint32_t slot) { return GetBits(slot, PCI_SLOT_DEVICE); }
constexpr uint32_t PciFunction(uint32_t slot) { return GetBits(slot, PCI_SLOT_FUNCTION); }

// Every number is cut to its field.
constexpr uint32_t PciSlot(uint32_t segment, uint32_t bus, uint32_t device, uint32_t function) {
    uint32_t slot = PutBits(0u, PCI_SLOT_SEGMENT, segment);
    slot = PutBits(slot, PCI_SLOT_BUS, bus);
    slot = PutBits(slot, PCI_SLOT_DEVICE, device);
    return PutBits(slot, PCI_SLOT_FUNCTION, function);
}

constexpr bool IsSameSlotInAnySegment(uint32_t a, uint32_t b) {
    return PciBus(a) == PciBus(b) && PciDevice(a) == PciDevice(b) &&
           PciFunction(a) == PciFunction(b);
}

constexpr bool IsSameSlot(uint32_t a, uint32_t b) {
    return PciSegment(a) == PciSegment(b) && IsSameSlotInAnySegment(a, b);
}

// A location with nothing but its numbers: enough for the configuration space.
constexpr VEK_DEVICE_LOCATION LocationOfSlot(uint32_t slot) { return {slot, {}, 0}; }

// What the location of a virtual function holds in place of an instance identifier.
struct VEK_VIRTUAL_LOCATION {
    uint32_t ParentSlot;
    uint16_t Module;    // the family module that serves the function
    uint8_t IsVirtual;  // 1; the other fields mean nothing without it
};
VEK_VIRTUAL_LOCATION VekGetVirtualLocation(const VEK_DEVICE_LOCATION& location);

// Whether the location came from the operating system's enumeration. False for null.
bool VekIsOsDeviceLocation(const VEK_DEVICE_LOCATION* location);

// ---- The operating system's list of functions; it is asked afresh by every call ----

// *count: room in the zero-filled array on entry, locations stored on return. VEK_NOT_ENOUGH_SPACE
// when there are more, or when `locations` is null (*count is then their number);
// VEK_INVALID_PARAMETER when there is none; VEK_DEVICE_LIST_UNREADABLE when the list cannot be
// opened.
VEK_STATUS _VekScanForDevices(VEK_DEVICE_LOCATION* locations, uint32_t* count);

// The same, but a success as soon as one location was stored.
VEK_STATUS VekGetDeviceLocationList(VEK_DEVICE_LOCATION* locations, uint32_t* count);

// 0 also when the list cannot be opened. A list may come out shorter than this.
uint32_t VekGetDeviceCount();

// Searches. Without a find they give VEK_NOT_A_PCI_SLOT and leave *found alone.
VEK_STATUS VekFindFullDeviceLocation(const VEK_DEVICE_LOCATION* location,
                                     VEK_DEVICE_LOCATION* found);
// The segment is not compared.
VEK_STATUS VekGetDeviceLocationFromPciExpressSlot(uint32_t slot, VEK_DEVICE_LOCATION* found);
// Compares vendor, device, both subsystem IDs and the revision. An unreadable device ends it.
VEK_STATUS VekFindDeviceLocationByIds(const PCI_DEVICE* ids, VEK_DEVICE_LOCATION* found);

// ---- Scans of segment 0 by configuration reads ----

// Sets only the Slot of at most *count locations and leaves *count alone. With null for
// `locations`: VEK_NOT_ENOUGH_SPACE and the number of functions in *count.
VEK_STATUS VekScanPciBus(VEK_DEVICE_LOCATION* locations, uint32_t* count);
VEK_STATUS VekScanPciExpressBus(VEK_DEVICE_LOCATION* locations, uint32_t* count);

// The highest function number of the location's device.
VEK_STATUS VekGetLastFunctionNumber(const VEK_DEVICE_LOCATION* location, uint32_t* function);

// ---- Substitute device IDs ----

// From now on the function's device records and configuration copies show this device ID and the
// maker's vendor ID. `record` is null, or a VEK_DEVICE or PCI_DEVICE to change in the same way.
// VEK_NOT_ENOUGH_SPACE for the 129th slot.
VEK_STATUS VekSetSubstituteDeviceId(const VEK_DEVICE_LOCATION* location, uint16_t device_id,
                                    void* record);
// A bare location and the enumerated one of the same slot do not find each other's substitute.
VEK_STATUS VekFindSubstituteDeviceId(const VEK_DEVICE_LOCATION* location, uint16_t* device_id);

// ---- Configuration space through the I/O ports; the segment is ignored ----
// VEK_IO_FAILURE when the kernel driver does not reach the ports; such a read gives all ones.
// When it takes the address and then loses the request for the data, the read succeeds with 0.

// The first 1 to 64 dwords, into a PCI_DEVICE or an array. Only this read shows a substitute ID.
VEK_STATUS VekReadPciConfigSpace(const VEK_DEVICE_LOCATION& location, void* copy, uint32_t dwords);
VEK_STATUS VekReadPciConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword, uint32_t* value);
// Bytes that the mask leaves out read as 0.
VEK_STATUS VekReadPciConfig32Masked(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                    uint8_t byte_mask, uint32_t* value);
VEK_STATUS VekWritePciConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword, uint32_t value);
VEK_STATUS VekWritePciConfig32Masked(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                     uint8_t byte_mask, uint32_t value);
// `offset` counts bytes; any that is no multiple of 4 means the upper half of its dword.
VEK_STATUS VekWritePciConfig16(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                               uint16_t value);

// `offset` may be null; it changes only with a find.
bool VekFindPciCapability(const VEK_DEVICE_LOCATION& location, uint8_t id, uint32_t* offset);
bool VekIsPciXCapable(const VEK_DEVICE_LOCATION& location);
// Searches a copy of 256 bytes; the capability's first byte in it, or null. The device decides
// where that is: the capability may end beyond the copy.
const uint8_t* VekFindPciCapabilityInBuffer(const void* copy, uint8_t id, uint32_t* offset);

// ---- Device records ----

constexpr uint32_t VEK_RESOURCE_NONE = 0;
constexpr uint32_t VEK_RESOURCE_IO = 1;
constexpr uint32_t VEK_RESOURCE_MEMORY = 2;

// From what the operating system recorded, or else from the configuration space, as for every bare
// location. VEK_IO_FAILURE for an identifier that the system does not know, and for a bare location
// that cannot be read: only the marker and the identifier's IDs are filled.
VEK_STATUS VekGetDeviceInformation(const VEK_DEVICE_LOCATION* location, VEK_DEVICE* device);

// Tells a VEK_DEVICE from a PCI_DEVICE by its marker. False for null.
bool VekIsVekDevice(const void* record);

// Fills IDs, class, command, base addresses and interrupt line; the rest is 0.
VEK_STATUS VekConvertVekDeviceToPciDevice(const VEK_DEVICE* device, PCI_DEVICE* header);

// The base of resource n (from 0) among those of one kind, or 0.
uint64_t VekGetDeviceResourceAddress(const VEK_DEVICE* device, uint32_t n, uint32_t kind);

VEK_STATUS VekGetDeviceLocationFromRecord(const VEK_DEVICE* device, VEK_DEVICE_LOCATION* location);

// Whether the processor sees any device's resources at other addresses than the bus does.
bool VekSystemUsesTranslatedResources();

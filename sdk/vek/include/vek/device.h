// Opening and releasing adapters, their names and identity, and what the library itself keeps for
// them. The operations that a family module carries out are in "vek/operations.h".
// Adapters are opened and released by one thread at a time. A query whose result is a value gives
// 0, false or null for an invalid handle.
#pragma once
#include <cstdint>

#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

struct PCI_DEVICE;
struct VEK_TRANSMIT_BUFFER;
struct VEK_TRANSMIT_BUFFER_POOL;

// ---- Family modules

constexpr uint32_t VEK_MODULE_K30X = 0;    // 1 GbE
constexpr uint32_t VEK_MODULE_K20X = 1;    // 100 Mb
constexpr uint32_t VEK_MODULE_V12X = 2;    // first-generation 10 GbE
constexpr uint32_t VEK_MODULE_LORVEX = 3;  // 10 GbE
constexpr uint32_t VEK_MODULE_MOXEL = 4;   // 10 GbE cluster adapters
constexpr uint32_t VEK_MODULE_BRENQ = 5;   // 40 GbE
constexpr uint32_t VEK_MODULE_JORSK = 6;   // switch
constexpr uint32_t VEK_MODULE_QELT = 7;    // 100 GbE
constexpr uint32_t VEK_MODULE_COUNT = 10;  // the last two are empty
constexpr int32_t VEK_NO_MODULE = -1;

constexpr VEK_MAC_TYPE VekMakeMacType(uint32_t module, uint32_t controller) {
    return VEK_MAC_TYPE{module} << 16 | controller;
}

bool VekIsDeviceSupported(const VEK_DEVICE_LOCATION* location);
// Whether an installed device with the header's five IDs is supported.
bool VekIsDeviceSupportedByIds(const PCI_DEVICE* header);
// The number of the device's module (not a MAC type), or VEK_NO_MODULE.
int32_t VekGetMacTypeFromLocation(const VEK_DEVICE_LOCATION* location);
// Whether the device's module has it in a list of its own.
bool VekIsDeviceInModuleList(const VEK_DEVICE_LOCATION* location);
bool _VekIsDeviceSupportedByModule(VEK_DEVICE_LOCATION location, uint32_t module);

// ---- Opening and releasing

// A location that is not from the enumeration is looked up there first. `record` is the device's
// VEK_DEVICE; for null or anything else the library reads one itself. At most 128 adapters are
// open. A failure may leave a handle too, which is good for VekReleaseAdapter only; *handle is null
// when it leaves none.
VEK_STATUS VekInitializeAdapter(const VEK_DEVICE_LOCATION* location, const void* record,
                                VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags);
// Succeeds for every valid handle. Flash ownership is not given back.
VEK_STATUS VekReleaseAdapter(VEK_ADAPTER_HANDLE handle);
// Takes the kernel driver's in-use mark away; VEK_ADAPTER_IN_USE when the driver refuses.
VEK_STATUS VekMarkAdapterAvailable(VEK_ADAPTER_HANDLE handle);
// Whether the library runs without its kernel driver and reaches a 40 GbE adapter's NVM through the
// base driver. Always false in this build: that route runs in tests only.
bool VekIsDriverlessMode();

// ---- Identity

VEK_MAC_TYPE VekGetMacType(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekGetDeviceIds(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_IDS* ids);
VEK_STATUS VekGetDeviceLocation(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* location);
VEK_STATUS VekGetInitFlags(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS* flags);
void* VekGetModulePrivateData(VEK_ADAPTER_HANDLE handle);
uint32_t VekGetExternalPhyKind(VEK_ADAPTER_HANDLE handle);
bool VekIsSidebandAccessSupported(VEK_ADAPTER_HANDLE handle);
// Stores 0 and succeeds when the PHY cannot be read.
VEK_STATUS VekGetPhyIdHighWord(VEK_ADAPTER_HANDLE handle, uint16_t* word);

// The setters return the handle, or null for an invalid one.
VEK_ADAPTER_HANDLE _VekSetTulmAdapter(VEK_ADAPTER_HANDLE handle, void* record);
void* _VekGetTulmAdapter(VEK_ADAPTER_HANDLE handle);
VEK_ADAPTER_HANDLE _VekSetResetFlag(VEK_ADAPTER_HANDLE handle, uint8_t value);

// ---- Names

// *length: room on entry, the length of the name without its terminator on return. The text is cut
// to the room and terminated. VEK_NOT_ENOUGH_SPACE only when the room is below that length, so a
// name that just fills the room loses its last character and succeeds.
VEK_STATUS VekGetDeviceBrandingString(const VEK_DEVICE_LOCATION* location, char* text,
                                      uint32_t* length);
VEK_STATUS VekGetAdapterBrandingString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);
// Of the installed device that has the header's five IDs.
VEK_STATUS VekGetDeviceBrandingStringByIds(const PCI_DEVICE* header, char* text, uint32_t* length);
// Of a device that need not be installed.
VEK_STATUS VekGetDeviceNameByIds(const VEK_DEVICE_IDS* ids, char* text, uint32_t* length);

// The physical layer in words, cut to *length, which is only read.
VEK_STATUS VekGetSfpModuleTypeString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);

// `name` may be null. VEK_NO_FLASH and a null name for the IDs that an empty socket gives;
// VEK_FLASH_ID_UNKNOWN and the generic part's name for one that is not listed.
VEK_STATUS _VekGetFlashPartName(uint16_t id, const char** name);

// ---- Link modes; one registry for the process, which only grows

constexpr uint32_t VEK_MAX_LINK_MODES = 128;
constexpr uint32_t VEK_LINK_MODE_UNKNOWN = 0;
constexpr uint32_t VEK_LINK_MODE_FIBER = 1;
constexpr uint32_t VEK_LINK_MODE_COPPER = 2;
constexpr uint32_t VEK_LINK_MODE_SERDES = 4;

// Returns `code`. The name is copied; a code keeps its first one, and a full registry takes none.
uint32_t _VekRegisterLinkMode(uint32_t code, const char* name);
const char* VekGetLinkModeName(uint32_t code);  // null for a code that nobody registered

// ---- Events and resets

using VEK_USER_EVENT_CALLBACK = void (*)(void* context);
enum VEK_USER_EVENT_KIND : int32_t {
    VEK_EVENT_RESET,
    VEK_EVENT_START,
    VEK_EVENT_TRANSMIT_UNIT,
    VEK_EVENT_RECEIVE_UNIT,
};
constexpr int32_t VEK_EVENT_COUNT = 4;

// One callback for each kind; it runs after the operation has succeeded.
VEK_STATUS VekRegisterUserEventCallback(VEK_ADAPTER_HANDLE handle, VEK_USER_EVENT_CALLBACK callback,
                                        int32_t kind, void* context);
VEK_STATUS VekUnregisterUserEventCallback(VEK_ADAPTER_HANDLE handle, int32_t kind);
// What the resets of adapter, PHY and link wait afterwards.
VEK_STATUS VekSetResetDelay(VEK_ADAPTER_HANDLE handle, uint32_t milliseconds);

// ---- The PCI side

// In spite of its name: stores and returns the device's first I/O port, or 0. `handle` is not used.
uint16_t VekGetPciVendorId(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, uint64_t* io_base);
// Copies every ID into the header that is not all ones.
VEK_STATUS VekApplyDeviceIdOverride(PCI_DEVICE* header, const VEK_DEVICE_IDS* ids);
bool VekIsQuirkDeviceId(const PCI_DEVICE* header);
// Switches memory space and bus mastering on, and with `enable_io` 1 also I/O space.
VEK_STATUS VekUpdatePciCommandRegister(const VEK_DEVICE_LOCATION* location, uint8_t enable_io);

// Null after a failure. `physical_address` may be null. Freeing null does nothing.
void* VekAllocateDeviceDmaMemory(VEK_ADAPTER_HANDLE handle, uint32_t size, uint32_t alignment,
                                 uint64_t* physical_address, const char* file = __builtin_FILE(),
                                 uint32_t line = __builtin_LINE());
void VekFreeDeviceDmaMemory(VEK_ADAPTER_HANDLE handle, void* memory,
                            const char* file = __builtin_FILE(), uint32_t line = __builtin_LINE());

VEK_STATUS VekInitializeInterrupts(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekUninitializeInterrupts(VEK_ADAPTER_HANDLE handle);
bool VekHasInterruptOccurred(VEK_ADAPTER_HANDLE handle);

// The register's value; 0, or in a half 0, where a read fails.
uint32_t _VekReadMacRegister32Value(VEK_ADAPTER_HANDLE handle, uint32_t offset);
uint64_t _VekReadMacRegister64Value(VEK_ADAPTER_HANDLE handle, uint32_t offset);

// ---- Capabilities and the records that the families read when they set an offload up

VEK_CAPABILITY_MASK VekGetAdapterCapabilities(VEK_ADAPTER_HANDLE handle);
VEK_CAPABILITY_MASK VekGetEnabledOffloads(VEK_ADAPTER_HANDLE handle);
// Every bit of the mask counts.
bool VekIsCapabilitySupported(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK mask);
bool VekIsOffloadEnabled(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK mask);
uint32_t VekGetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint8_t transmit);

VEK_STATUS VekSetTsoConfiguration(VEK_ADAPTER_HANDLE handle, const uint32_t* segment_size);
VEK_STATUS VekGetTsoConfiguration(VEK_ADAPTER_HANDLE handle, uint32_t* segment_size);
VEK_STATUS VekSetConfigurationBlock(VEK_ADAPTER_HANDLE handle,
                                    const VEK_LINKSEC_CONFIGURATION* block);
VEK_STATUS VekGetConfigurationBlock(VEK_ADAPTER_HANDLE handle, VEK_LINKSEC_CONFIGURATION* block);
VEK_STATUS VekSetMultipleRxQueueConfiguration(
    VEK_ADAPTER_HANDLE handle, const VEK_MULTIPLE_RX_QUEUE_CONFIGURATION* configuration);
VEK_STATUS _VekGetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                       VEK_ADAPTER_CONFIGURATION* configuration);

// The adapter keeps a table of its own. The caller's, which is copied from or to, is null or has
// VekGetMaxIpSecSaCount entries; the getter leaves the caller's pointer alone.
VEK_STATUS VekSetIpSecConfiguration(VEK_ADAPTER_HANDLE handle,
                                    const VEK_IPSEC_CONFIGURATION* configuration);
VEK_STATUS VekGetIpSecConfiguration(VEK_ADAPTER_HANDLE handle,
                                    VEK_IPSEC_CONFIGURATION* configuration);
// Returns the index of the current association; 0 and a cleared entry when there is none.
uint8_t VekGetCurrentIpSecSa(VEK_ADAPTER_HANDLE handle, VEK_IPSEC_ASSOCIATION* association);
// Selects an association and copies it out. With null for either pointer it does nothing and
// succeeds.
VEK_STATUS VekSetCurrentIpSecSa(VEK_ADAPTER_HANDLE handle, uint8_t index,
                                VEK_IPSEC_ASSOCIATION* association);

// Filter tables have VekGetFilterCapability entries. Only with `generate` 1 is the caller's table
// taken over, and the adapter's record gets ten filters that match none of its entries. The first
// call on an adapter must be such a one. While the offload is on, the controller keeps the old
// filters: switch it off and on for the new ones.
VEK_STATUS VekSetFiveTupleFilterConfiguration(VEK_ADAPTER_HANDLE handle,
                                              const VEK_FIVE_TUPLE_CONFIGURATION* configuration,
                                              uint8_t generate);
VEK_STATUS VekGetFiveTupleFilterConfiguration(VEK_ADAPTER_HANDLE handle,
                                              VEK_FIVE_TUPLE_CONFIGURATION* configuration);
VEK_STATUS VekSetFlowFilterConfiguration(VEK_ADAPTER_HANDLE handle,
                                         const VEK_FLOW_FILTER_CONFIGURATION* configuration,
                                         uint8_t generate);
VEK_STATUS VekGetFlowFilterConfiguration(VEK_ADAPTER_HANDLE handle,
                                         VEK_FLOW_FILTER_CONFIGURATION* configuration);

// Copies six bytes and adds `index`, at most 254, to the third.
VEK_STATUS _VekDeriveMacAddress(const uint8_t* address, uint32_t index, uint8_t* derived);

VEK_TRANSMIT_BUFFER_POOL* VekGetTransmitBufferPool(VEK_ADAPTER_HANDLE handle);
VEK_TRANSMIT_BUFFER* VekGetTransmitBufferEntry(VEK_ADAPTER_HANDLE handle, uint32_t index);

// ---- Time synchronisation

VEK_STATUS VekSetTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle,
                                       const VEK_TIME_SYNC_CONFIGURATION* configuration);
VEK_STATUS VekGetTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle,
                                       VEK_TIME_SYNC_CONFIGURATION* configuration);
VEK_STATUS VekSetTimeSyncMasterMode(VEK_ADAPTER_HANDLE handle, uint32_t master);
VEK_STATUS VekGetTimeSyncMasterMode(VEK_ADAPTER_HANDLE handle, uint32_t* master);
VEK_STATUS VekSetTimeSyncClockPeriod(VEK_ADAPTER_HANDLE handle, const VEK_SCALED_TIME* period);
VEK_STATUS VekGetTimeSyncClockPeriod(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME* period);
// A frequency above that of the adapter's clock switches the output off and is refused.
VEK_STATUS VekSetTimeSyncSdpClockOut(VEK_ADAPTER_HANDLE handle, const VEK_SCALED_TIME* frequency,
                                     uint8_t pin);

// Mantissas wrap in 64 bits. Aligning gives both values the smaller exponent.
VEK_STATUS _VekAlignScaledTimeValues(VEK_SCALED_TIME* a, VEK_SCALED_TIME* b);
// 1000 / mantissa at the next higher exponent, refined until it is exact or the exponent is 0.
VEK_STATUS _VekInvertScaledTimeValue(const VEK_SCALED_TIME* value, VEK_SCALED_TIME* inverse);
// 0 when the divisor is.
uint64_t _VekDivideScaledTimeValues(const VEK_SCALED_TIME* divisor,
                                    const VEK_SCALED_TIME* dividend);

// ---- One-time-programmable memory

struct VEK_OTP_INFO {
    uint8_t AccessUnitSizeInBytes;
    uint16_t SizeInAccessUnits;
    uint8_t AccessUnitsPerLockBit;
    uint32_t OneBitWriteTimeoutUs;
};
static_assert(sizeof(VEK_OTP_INFO) == 12);

// Without such memory the record stays as it is, and the answer is VEK_NOT_IMPLEMENTED.
VEK_STATUS VekGetOtpInfoStructure(VEK_ADAPTER_HANDLE handle, VEK_OTP_INFO* information);

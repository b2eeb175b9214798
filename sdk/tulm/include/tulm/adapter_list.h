// Lists of adapter records built from the PCI scan, and the opening and release of a record.
// A record is first filled without touching the adapter, then opened, then released; it can be
// opened again. An open record must not move: the hardware library points back to it.
// Nothing here takes a lock: lists are built and used on one thread.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"
#include "tulm/status.h"

struct TULM_ADAPTER_LIST {  // the caller owns the head pointer; null is the empty list
    TULM_ADAPTER_NODE Adapter;
    TULM_ADAPTER_LIST* Next;
};

enum TULM_FILTER_MODE : uint32_t {  // any other value keeps nothing
    TULM_FILTER_ALL_DEVICES = 1,
    TULM_FILTER_NETWORK_DEVICES = 2,
    TULM_FILTER_SUPPORTED_DEVICES = 3,  // that a family module accepts
    TULM_FILTER_LISTED_DEVICES = 10,    // that stand in their module's own device list
};

constexpr uint16_t TULM_ANY_ID = 0xFFFF;

struct TULM_ADAPTER_FILTER {  // TULM_ANY_ID in a field matches every value
    uint16_t VendorId;
    uint16_t DeviceId;
    uint16_t SubsystemVendorId;
    uint16_t SubsystemId;
};

// From now on generated lists keep only devices that match one of the rows. The rows are not
// copied: clear the filter before they go. Setting the very filter that is set is refused.
VEK_STATUS TulmSetUserAdapterFilter(const TULM_ADAPTER_FILTER* rows, uint32_t count);
VEK_STATUS TulmClearUserAdapterFilter();

// Frees *list and replaces it by the devices that `mode` and the user filter keep, sorted by
// segment, bus, device and function. `open` opens each for identification (flags 0).
// TULM_LIST_NOT_GENERATED when there is none. VEK_DEVICE_LIST_UNREADABLE or VEK_ALLOCATION_FAILED
// when the scan failed, or could not read a device that the user filter keeps; *list is null then.
VEK_STATUS TulmGenerateAdapterList(uint32_t mode, bool open, TULM_ADAPTER_LIST** list);

// The same for the virtual functions of an open adapter, each opened for identification.
VEK_STATUS TulmGenerateVirtualAdapterList(VEK_ADAPTER_HANDLE handle, TULM_ADAPTER_LIST** list);

// Append one record and return it, also when its opening failed; null without memory.
// A null `header` or `device` is read from the location.
TULM_ADAPTER_NODE* _TulmAddAdapterFromPciDevice(TULM_ADAPTER_LIST** list,
                                                VEK_DEVICE_LOCATION location,
                                                const PCI_DEVICE* header, bool open,
                                                uint32_t flags);
TULM_ADAPTER_NODE* _TulmAddAdapterFromVekDevice(TULM_ADAPTER_LIST** list,
                                                VEK_DEVICE_LOCATION location,
                                                const VEK_DEVICE* device, bool open,
                                                uint32_t flags);

// Releases every open adapter of the list, frees the nodes and makes *list null.
void TulmFreeAdapterList(TULM_ADAPTER_LIST** list);

// Records belong to their list. `n` counts from 0; null when there is no such record.
uint32_t TulmGetAdapterCount(const TULM_ADAPTER_LIST* list);
TULM_ADAPTER_NODE* TulmGetNthAdapter(TULM_ADAPTER_LIST* list, uint32_t n);
TULM_ADAPTER_NODE* TulmFindAdapterByHandle(VEK_ADAPTER_HANDLE handle, TULM_ADAPTER_LIST* list);

// Clears the record and fills it for a location, without opening the adapter.
VEK_STATUS TulmCreateAdapterFromLocation(const VEK_DEVICE_LOCATION* location,
                                         TULM_ADAPTER_NODE* adapter);

// Opens a filled record with VEK_INIT_FLAGS; one that is open is released first. When the hardware
// library refuses, its status is returned and the record holds no handle.
VEK_STATUS TulmInitializeAdapter(uint32_t flags, TULM_ADAPTER_NODE* adapter);

// Fills the record and, with `open`, opens it. `device` is a VEK_DEVICE, a PCI_DEVICE, or null for
// the one that the record holds.
VEK_STATUS _TulmInitializeAdapterEx(VEK_DEVICE_LOCATION location, const void* device, bool open,
                                    uint32_t flags, TULM_ADAPTER_NODE* adapter);

// Closes the adapter and frees what the record owns. 1 when it was not open or did not close.
VEK_STATUS TulmReleaseAdapter(TULM_ADAPTER_NODE* adapter);

// Fields of a record; null or 0 for a null record.
VEK_ADAPTER_HANDLE TulmGetAdapterHandle(const TULM_ADAPTER_NODE* adapter);
uint8_t* TulmGetMacAddress(TULM_ADAPTER_NODE* adapter);
TULM_STATISTICS* TulmGetStatisticsBlock(TULM_ADAPTER_NODE* adapter);
void* TulmGetModuleData(const TULM_ADAPTER_NODE* adapter);
VEK_DEVICE_LOCATION* TulmGetDeviceLocationStruct(TULM_ADAPTER_NODE* adapter);
PCI_DEVICE* TulmGetPciDeviceStruct(TULM_ADAPTER_NODE* adapter);
VEK_LINK_STATE* TulmGetLinkStateStruct(TULM_ADAPTER_NODE* adapter);
uint32_t TulmGetInitFlags(const TULM_ADAPTER_NODE* adapter);
// A TULM_TEST_STATE; any thread may ask. The network test, the tests of several adapters and
// TULM_TEST_EXTERNAL_LOOPBACK leave their last phase there.
uint32_t TulmIsTestInProgress(const TULM_ADAPTER_NODE* adapter);

// The process's table of adapters that take part in a multi-adapter test.
constexpr uint32_t TULM_MAX_MULTI_ADAPTERS = 16;
VEK_STATUS TulmAddMultiAdapterTxRx(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                   uint32_t role);
TULM_MULTI_ADAPTER_ROW* TulmGetMultiAdapterTxRxList();
uint32_t TulmGetMultiAdapterTxRxCount();
VEK_STATUS TulmClearMultiAdapterTxRxList();

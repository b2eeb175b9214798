#include "inventory.h"

#include <cstdio>
#include <cstring>
#include <tuple>

#include "metadata.h"
#include "program.h"
#include "vek/base_driver.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"
#include "vek/pci.h"

namespace {

// On systems that other builds of the library run on.
struct MINIMUM_DRIVER {
    VEK_OS_TYPE OsType;
    uint32_t Major, Minor, Build;
};

constexpr MINIMUM_DRIVER kMinimumDrivers[] = {
    {4, 1, 3, 17},  {13, 1, 3, 17}, {14, 1, 4, 12}, {15, 1, 4, 12},
    {16, 1, 3, 17}, {17, 1, 3, 21}, {18, 1, 3, 21},
};
constexpr VEK_OS_TYPE kFirstSystemWithAnyDriver = 24;
constexpr VEK_OS_TYPE kLastSystemWithAnyDriver = 27;

constexpr uint32_t kNameColumnSize = 51;
constexpr size_t kLongestListedModeName = 1022;

void FillPlace(const VEK_DEVICE_LOCATION& location, ZMU_ADAPTER_STRUCTURE* record) {
    record->Segment = PciSegment(location.Slot);
    record->Bus = PciBus(location.Slot);
    record->Device = PciDevice(location.Slot);
    record->Function = PciFunction(location.Slot);
}

// What decides which modes the controller can run.
void FillController(const TULM_ADAPTER_NODE& entry, ZMU_ADAPTER_STRUCTURE* record) {
    record->RevisionId = entry.VekDevice.RevisionId;
    record->MacType = VekGetMacType(TulmGetAdapterHandle(&entry));
}

bool IsSameController(const TULM_ADAPTER_NODE& a, const TULM_ADAPTER_NODE& b) {
    return PciSegment(a.Location.Slot) == PciSegment(b.Location.Slot) &&
           PciBus(a.Location.Slot) == PciBus(b.Location.Slot);
}

bool CanBeOpened(TULM_ADAPTER_NODE* entry) {
    if (TulmInitializeAdapter(ZmuSettings.InitFlags, entry) == VEK_SUCCESS) {
        (void)TulmReleaseAdapter(entry);
        return true;
    }
    ZMU_ADAPTER_STRUCTURE place = {};
    FillPlace(entry->Location, &place);
    VekDebugPrint(VEK_TRACE_BASIC, "Error! Can't initialize adapter %d.%d.%d.\n", place.Segment,
                  place.Bus, place.Device);
    return false;
}

// Of each controller the first function that opens stays marked; if none does, the last one.
ZMU_STATUS MarkUsableEntries(TULM_ADAPTER_LIST* list, uint32_t count, ZMU_USABLE_MARKS usable) {
    const TULM_ADAPTER_NODE* entries[ZMU_MAX_LIST_ENTRIES];
    bool opened[ZMU_MAX_LIST_ENTRIES] = {};
    memset(usable, 1, ZMU_MAX_LIST_ENTRIES);
    for (uint32_t i = 0; i < count; ++i) {
        TULM_ADAPTER_NODE* entry = TulmGetNthAdapter(list, i);
        if (entry == nullptr) return ZmuCannotAccess("TulmGetNthAdapter");
        entries[i] = entry;
        for (uint32_t earlier = 0; earlier < i && usable[i] == 1; ++earlier) {
            if (IsSameController(*entry, *entries[earlier]))
                usable[opened[earlier] ? i : earlier] = 0;
        }
        if (usable[i] == 1) opened[i] = CanBeOpened(entry);
    }
    return ZMU_SUCCESS;
}

ZMU_STATUS Open(TULM_ADAPTER_NODE* entry) {
    const VEK_STATUS status = TulmInitializeAdapter(ZmuSettings.InitFlags, entry);
    if (!ZmuFailed("TulmInitializeAdapter", status)) return ZmuCheckBaseDriverVersion(entry);
    if (status == VEK_DRIVER_CONNECTION_FAILED || status == VEK_BASE_DRIVER_NOT_FOUND) {
        return ZMU_NO_BASE_DRIVER;
    }
    return status == VEK_ADAPTER_IN_USE ? ZMU_ADAPTER_IN_USE : ZMU_CANNOT_INITIALIZE_ADAPTER;
}

// Null when the adapter does not say.
const char* ReadModeName(TULM_ADAPTER_NODE* entry, ZMU_ADAPTER_STRUCTURE* record) {
    if (ZmuParseAnvm(entry, record) != ZMU_SUCCESS) return nullptr;
    FillController(*entry, record);
    const char* name = ZmuGetCurrentLinkModeString(record);
    return strlen(name) <= kLongestListedModeName ? name : nullptr;
}

// Prints as many columns as it can; may leave the entry open.
ZMU_STATUS DisplayColumns(TULM_ADAPTER_NODE* entry, ZMU_ADAPTER_STRUCTURE* record) {
    if (entry == nullptr) return ZmuCannotAccess("TulmGetNthAdapter");
    const VEK_DEVICE_LOCATION* location = TulmGetDeviceLocationStruct(entry);
    if (location == nullptr) return ZmuCannotAccess("TulmGetDeviceLocationStruct");
    FillPlace(*location, record);
    printf("%03d:%03d %04x-%04x ", record->Segment, record->Bus, entry->PciDevice.VendorId,
           entry->PciDevice.DeviceId);
    fflush(stdout);

    const ZMU_STATUS status = Open(entry);
    if (status != ZMU_SUCCESS) return status;
    char name[kNameColumnSize + 1] = {};
    uint32_t size = kNameColumnSize;
    const VEK_STATUS named = VekGetDeviceBrandingString(location, name, &size);
    if (named != VEK_NOT_ENOUGH_SPACE && ZmuFailed("VekGetDeviceBrandingString", named)) {
        return ZMU_CANNOT_ACCESS_DEVICE;
    }

    const char* mode = ReadModeName(entry, record);
    if (mode == nullptr) mode = "N/A";
    printf("%-7.*s %s\n", static_cast<int>(ZmuFirstWordLength(mode)), mode, name);
    return ZMU_SUCCESS;
}

ZMU_STATUS DisplayRow(uint32_t number, TULM_ADAPTER_NODE* entry) {
    ZMU_ADAPTER_STRUCTURE record;
    ZmuInitAdapterStructure(&record);
    printf("%2u) ", number);
    fflush(stdout);
    const ZMU_STATUS status = DisplayColumns(entry, &record);
    if (status == ZMU_NO_BASE_DRIVER) {
        printf("Error: Connection to driver failed.\n");
    } else if (status != ZMU_SUCCESS) {
        printf("%s\n", ZmuGetStatusMessage(status));
    }
    fflush(stdout);
    ZmuFailed("TulmReleaseAdapter", TulmReleaseAdapter(entry));
    ZmuFreeAdapterStructure(&record);
    return status;
}

// Only trouble with a base driver counts beyond its row.
ZMU_STATUS DisplayRows(TULM_ADAPTER_LIST* list, const ZMU_USABLE_MARKS usable) {
    ZMU_STATUS result = ZMU_SUCCESS;
    const uint32_t count = TulmGetAdapterCount(list);
    for (uint32_t position = 0, number = 0; position < count; ++position) {
        if (usable[position] != 1) continue;
        const ZMU_STATUS status = DisplayRow(++number, TulmGetNthAdapter(list, position));
        if (status == ZMU_NO_BASE_DRIVER || status == ZMU_BASE_DRIVER_TOO_OLD) result = status;
    }
    return result;
}

}  // namespace

ZMU_STATUS ZmuInventoryQsfpDevices(TULM_ADAPTER_LIST** list, ZMU_USABLE_MARKS usable) {
    ZmuTraceEntry();
    if (ZmuFailed("TulmSetUserAdapterFilter",
                  TulmSetUserAdapterFilter(ZmuSettings.Filter, ZmuSettings.FilterCount))) {
        return ZMU_CANNOT_ACCESS_DEVICE;
    }
    const VEK_STATUS status = TulmGenerateAdapterList(TULM_FILTER_SUPPORTED_DEVICES, false, list);
    if (status == TULM_LIST_NOT_GENERATED) return ZMU_NO_ADAPTERS;
    if (ZmuFailed("TulmGenerateAdapterList", status)) return ZMU_CANNOT_ACCESS_DEVICE;

    const uint32_t count = TulmGetAdapterCount(*list);
    if (count >= ZMU_MAX_LIST_ENTRIES) return ZMU_CANNOT_ACCESS_DEVICE;
    return count == 0 ? ZMU_NO_ADAPTERS : MarkUsableEntries(*list, count, usable);
}

uint32_t ZmuCountUsableAdapters(const ZMU_USABLE_MARKS usable, uint32_t entry_count) {
    ZmuTraceEntry();
    uint32_t count = 0;
    for (uint32_t position = 0; position < entry_count; ++position) count += usable[position] == 1;
    return count;
}

uint32_t ZmuGetUsableAdapterPosition(const ZMU_USABLE_MARKS usable, uint32_t entry_count,
                                     uint32_t index) {
    ZmuTraceEntry();
    for (uint32_t position = 0; position < entry_count; ++position) {
        if (usable[position] == 1 && index-- == 0) return position;
    }
    VekDebugPrint(VEK_TRACE_FRONT_END, "Internal error: device index not found.");
    return entry_count;
}

ZMU_STATUS ZmuDisplayDevices() {
    ZmuTraceEntry();
    printf("\nNIC Seg:Bus Ven-Dev   Mode    Adapter Name\n");
    printf("=== ======= ========= ======= ==================================================\n");
    TULM_ADAPTER_LIST* list = nullptr;
    ZMU_USABLE_MARKS usable;
    ZMU_STATUS status = ZmuInventoryQsfpDevices(&list, usable);
    if (status == ZMU_SUCCESS) {
        status = DisplayRows(list, usable);
    } else if (status != ZMU_NO_ADAPTERS) {
        status = ZMU_LISTING_FAILED;
    }
    TulmFreeAdapterList(&list);
    return status;
}

ZMU_STATUS ZmuSelectDevice(uint32_t index, TULM_ADAPTER_LIST** list, TULM_ADAPTER_NODE** entry,
                           ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    ZmuInitAdapterStructure(record);
    *entry = nullptr;
    ZMU_USABLE_MARKS usable;
    ZMU_STATUS status = ZmuInventoryQsfpDevices(list, usable);
    if (status != ZMU_SUCCESS) return status;

    const uint32_t count = TulmGetAdapterCount(*list);
    if (index >= ZmuCountUsableAdapters(usable, count)) return ZMU_INDEX_OUT_OF_RANGE;
    record->Position = ZmuGetUsableAdapterPosition(usable, count, index);
    *entry = TulmGetNthAdapter(*list, record->Position);
    if (*entry == nullptr) return ZMU_CANNOT_ACCESS_DEVICE;
    const VEK_DEVICE_LOCATION* location = TulmGetDeviceLocationStruct(*entry);
    if (location == nullptr) return ZmuCannotAccess("TulmGetDeviceLocationStruct");

    status = Open(*entry);
    if (status != ZMU_SUCCESS) return status;
    if (TulmGetAdapterHandle(*entry) == nullptr) return ZMU_CANNOT_ACCESS_DEVICE;
    FillPlace(*location, record);
    FillController(**entry, record);
    return ZMU_SUCCESS;
}

void ZmuReleaseDevice(TULM_ADAPTER_LIST** list, TULM_ADAPTER_NODE* entry,
                      ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    (void)TulmReleaseAdapter(entry);
    ZmuFreeAdapterStructure(record);
    TulmFreeAdapterList(list);
}

ZMU_STATUS ZmuCheckBaseDriverVersion(TULM_ADAPTER_NODE* entry) {
    ZmuTraceEntry();
    if (ZmuSettings.InitFlags != ZMU_SHARED_USE) return ZMU_SUCCESS;
    const VEK_ADAPTER_HANDLE handle = TulmGetAdapterHandle(entry);
    if (handle == nullptr) return ZMU_NO_BASE_DRIVER;

    char version[128] = {};
    const VEK_STATUS status = VekGetBaseDriverVersionString(handle, version, sizeof version);
    if (status == VEK_NOT_IMPLEMENTED) {
        VekDebugPrint(VEK_TRACE_FRONT_END,
                      "Base driver checking not implemented for this operating system.\n");
        return ZMU_SUCCESS;
    }
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FRONT_END, "Error: Base driver checking: %s\n",
                      VekDescribeStatus(status));
        return ZMU_NO_BASE_DRIVER;
    }

    VEK_OS_TYPE os_type = VEK_OS_UNKNOWN;
    OsVersionInfo(&os_type);
    char firmware[128];
    if (VekGetFirmwareVersionString(handle, firmware) == VEK_SUCCESS &&
        ZmuIsBaseDriverVersionSupported(version, os_type)) {
        return ZMU_SUCCESS;
    }
    VekDebugPrint(VEK_TRACE_FRONT_END, "Error: Unsupported base driver version.\n");
    return ZMU_BASE_DRIVER_TOO_OLD;
}

bool ZmuIsBaseDriverVersionSupported(const char* version, uint32_t os_type) {
    if (os_type >= kFirstSystemWithAnyDriver && os_type <= kLastSystemWithAnyDriver) return true;
    uint32_t major = 0, minor = 0, build = 0;
    if (sscanf(version, "%u.%u.%u", &major, &minor, &build) != 3) return false;
    for (const MINIMUM_DRIVER& minimum : kMinimumDrivers) {
        if (minimum.OsType != os_type) continue;
        return std::tie(major, minor, build) >=
               std::tie(minimum.Major, minimum.Minor, minimum.Build);
    }
    return true;
}

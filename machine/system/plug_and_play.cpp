/*
 * Writes into the registry what an installed PCI function leaves there, and builds the names under
 * which it is found again. Instance identifier, GUID and interface path are computed from the
 * device's identity and place, so they can be rebuilt at any time without being stored. The driver
 * key is the exception: it is read back through the "Driver" value, so it exists only between
 * installing and uninstalling. Network functions get further keys for their driver, interface and
 * connection.
 */
#include "machine/system/plug_and_play.h"

#include <cstdarg>
#include <cstdio>

#include "machine/system/firmware.h"
#include "machine/system/registry.h"

namespace {

constexpr char kControlKey[] = "System\\CurrentControlSet\\Control\\";
constexpr char kNetworkClass[] = "{4d36e972-e325-11ce-bfc1-08002be10318}";
constexpr char kLanInterfaces[] = "{ad498944-762f-11d0-8dcb-00c04fc3358c}";
constexpr char kResourceMap[] = "Hardware\\ResourceMap\\PnP Manager\\PnpManager";

constexpr uint32_t kNetworkBaseClass = 0x02;
constexpr uint32_t kInterruptVector = 0x51;

// Results longer than 255 characters are cut. The attribute lets the compiler check the arguments
// against the format.
__attribute__((format(printf, 1, 2))) std::string Text(const char* format, ...) {
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return text;
}

// Differs from function to function, and is the same in every process.
uint32_t Serial(const MACHINE_DEVICE* device) {
    const MACHINE_PLACE& place = device->Place;
    // Packs the place into one number: 1:3:2.1 gives 0x10000 | 0x300 | 0x10 | 1 = 0x10311, or
    // 66321 in decimal.
    return place.Segment << 16 | place.Bus << 8 | place.Device << 3 | place.Function;
}

std::string LocationText(MACHINE_PLACE place) {
    // Segment 0 is left out of the text.
    const std::string segment = place.Segment ? Text("segment %d ", place.Segment) : "";
    return Text("PCI %sbus %d, device %d, function %d", segment.c_str(), place.Bus, place.Device,
                place.Function);
}

// A text list: each entry ends with a zero and one more zero ends the list. The zeros are added
// outside Text, whose result stops at the first one. Class 0x020000 gives CC_020000 and then the
// shorter CC_0200.
std::string CompatibleIds(const MACHINE_IDENTITY& identity) {
    return Text("PCI\\VEN_%04X&DEV_%04X", identity.VendorId, identity.DeviceId) + '\0' +
           Text("PCI\\VEN_%04X&CC_%06X", identity.VendorId, identity.Class) + '\0' +
           Text("PCI\\CC_%04X", identity.Class >> 8) + '\0' + '\0';
}

// Backslashes would split the name into several registry keys, so each becomes '#'.
std::string InterfaceName(const MACHINE_DEVICE* device) {
    std::string name = MachineInstanceId(device);
    for (char& c : name) {
        if (c == '\\') c = '#';
    }
    return name + '#' + kLanInterfaces;
}

std::string InterfaceKey(const MACHINE_DEVICE* device) {
    return Text("%sDeviceClasses\\%s\\##?#", kControlKey, kLanInterfaces) + InterfaceName(device);
}

void InstallNetworkDriver(const MACHINE_DEVICE* device) {
    const std::string guid = MachineNetworkInstance(device);
    const std::string key = MachineDeviceKey(device);
    const uint32_t serial = Serial(device);
    MachineSetRegistryText(key, "Driver", Text("%s\\%04u", kNetworkClass, serial));
    MachineSetRegistryText(key, "FriendlyName", Text("Ethernet Adapter #%u", serial));

    // Must follow the writing of "Driver", from which this key is derived; before that it would be
    // empty.
    const std::string driver_key = MachineDriverKey(device);
    MachineSetRegistryText(driver_key, "NetCfgInstanceId", guid);
    MachineSetRegistryText(driver_key, "DriverDesc", "Ethernet Adapter");
    MachineSetRegistryText(InterfaceKey(device) + "\\#" + guid, "SymbolicLink",
                           MachineInterfacePath(device));
    MachineSetRegistryText(
        Text("%sNetwork\\%s\\%s\\Connection", kControlKey, kNetworkClass, guid.c_str()), "Name",
        Text("Ethernet %u", serial));
}

// Appends 4 + 8 + 8 = 20 bytes, the size by which MachineResourceList counts descriptors; the two
// must change together.
void AppendDescriptor(std::string& list, uint8_t type, uint64_t first, uint64_t second) {
    MachineAppendNumber(list, type, 4);  // with no sharing and no flags
    MachineAppendNumber(list, first, 8);
    MachineAppendNumber(list, second, 8);
}

}  // namespace

std::string MachineInstanceId(const MACHINE_DEVICE* device) {
    const MACHINE_IDENTITY& ids = device->Identity;
    // The serial at the end, 010311 for 1:3:2.1, keeps two equal cards apart.
    return Text("PCI\\VEN_%04X&DEV_%04X&SUBSYS_%04X%04X&REV_%02X\\4&5eed&0&%06X", ids.VendorId,
                ids.DeviceId, ids.SubsystemId, ids.SubsystemVendorId, ids.Revision, Serial(device));
}

std::string MachineDeviceKey(const MACHINE_DEVICE* device) {
    return "System\\CurrentControlSet\\Enum\\" + MachineInstanceId(device);
}

std::string MachineDriverKey(const MACHINE_DEVICE* device) {
    const auto driver = MachineRegistryValue(MachineDeviceKey(device), "Driver");
    return driver ? Text("%sClass\\%s", kControlKey, driver->Data.c_str()) : "";
}

std::string MachineNetworkInstance(const MACHINE_DEVICE* device) {
    // The serial fills the first group, so 1:3:2.1 gets a GUID that begins with 00010311.
    return Text("{%08X-5EED-4000-8000-00000000CAFE}", Serial(device));
}

std::string MachineInterfacePath(const MACHINE_DEVICE* device) {
    return "\\\\?\\" + InterfaceName(device);
}

// Builds a 20-byte head followed by the descriptors. They are collected first because the head
// holds their number.
std::string MachineResourceList(std::span<const MACHINE_RESOURCE> ranges, uint32_t vector) {
    constexpr uint8_t kPorts = 1, kInterrupt = 2, kMemory = 3;
    constexpr uint32_t kPciBus = 5, kLevel = 5, kProcessors = 0xFF, kDescriptorBytes = 20;
    std::string descriptors;
    for (const MACHINE_RESOURCE& range : ranges) {
        // Unused resources get no descriptor, so positions in the list need not match those in
        // `ranges`.
        if (range.Kind == MACHINE_RESOURCE_KIND::NONE) continue;
        AppendDescriptor(descriptors, range.Kind == MACHINE_RESOURCE_KIND::PORTS ? kPorts : kMemory,
                         range.Base, range.Size);
    }
    if (vector) {
        // The level goes into the low half and the vector into the high half: 0x51 gives
        // 0x0000005100000005. The vector is widened first, as a 32-bit value cannot be shifted by
        // 32.
        AppendDescriptor(descriptors, kInterrupt, uint64_t{vector} << 32 | kLevel, kProcessors);
    }

    std::string list;
    MachineAppendNumber(list, 1, 4);  // full descriptors
    MachineAppendNumber(list, kPciBus, 4);
    MachineAppendNumber(list, 0, 8);  // bus number, version and revision
    // One memory range and an interrupt make 40 / 20 = 2.
    MachineAppendNumber(list, descriptors.size() / kDescriptorBytes, 4);
    return list + descriptors;
}

void MachineInstallDevice(const MACHINE_DEVICE* device) {
    const std::string key = MachineDeviceKey(device);
    MachineSetRegistryText(key, "LocationInformation", LocationText(device->Place));
    MachineSetRegistryValue(
        key, {"CompatibleIDs", MACHINE_REGISTRY_TEXT_LIST, CompatibleIds(device->Identity)});

    // The same bytes serve all four places, so raw and translated resources are equal until a test
    // changes one.
    const std::string list = MachineResourceList(device->Resources, kInterruptVector);
    const auto store_list = [&](const std::string& path, const std::string& name) {
        MachineSetRegistryValue(path, {name, MACHINE_REGISTRY_RESOURCE_LIST, list});
    };
    store_list(key + "\\Control", "AllocConfig");
    store_list(key + "\\LogConf", "BootConfig");
    const std::string stem = Text("\\Device\\NTPNP_PCI%04u", Serial(device));
    store_list(kResourceMap, stem + ".Raw");
    store_list(kResourceMap, stem + ".Translated");

    // The base class is the top byte of the 24-bit class: 0x020000 >> 16 is 2.
    if (device->Identity.Class >> 16 == kNetworkBaseClass) InstallNetworkDriver(device);
}

void MachineUninstallDriver(const MACHINE_DEVICE* device) {
    // Taken before "Driver" is deleted below, since the key can no longer be found afterwards.
    const std::string driver_key = MachineDriverKey(device);
    if (!driver_key.empty()) MachineDeleteRegistryKey(driver_key);
    MachineDeleteRegistryKey(InterfaceKey(device));
    const std::string key = MachineDeviceKey(device);
    MachineDeleteRegistryValue(key, "Driver");
    MachineDeleteRegistryValue(key, "FriendlyName");
    // The "BootConfig" list under LogConf is left in place.
    MachineDeleteRegistryValue(key + "\\Control", "AllocConfig");
}

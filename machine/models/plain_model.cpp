// A function whose registers keep what is written and do nothing else.
#include "machine/model.h"

namespace {

constexpr uint32_t kRegisterResource = 0;
constexpr uint32_t kPortResource = 2;
constexpr uint64_t kUsualSize = 4 << 20;
constexpr uint64_t kLargestSize = 256 << 20;
constexpr uint64_t kMostPorts = 256;

// No module of the library accepts it.
constexpr MACHINE_IDENTITY kForeignDevice = {
    .VendorId = 0x7A7A, .DeviceId = 0x0001, .SubsystemVendorId = 0x7A7A};

// Data is set by MachineNewPlainDevice, so this cast holds for devices made there.
MACHINE_REGISTERS* Registers(MACHINE_DEVICE* device) {
    return static_cast<MACHINE_REGISTERS*>(device->Data);
}

MACHINE_DEVICE* Create(const char* settings) { return MachineNewPlainDevice(kForeignDevice); }

// The resource is ignored: memory and ports reach the same registers, so offset 8 of one is offset
// 8 of the other.
uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    return MachineLoad(Registers(device), offset, bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    MachineStore(Registers(device), offset, bytes, value);
}

void Reset(MACHINE_DEVICE* device) { MachineResetRegisters(Registers(device)); }

void Free(MACHINE_DEVICE* device) { MachineFreeRegisters(Registers(device)); }

}  // namespace

constinit const MACHINE_MODEL kPlainModel = {"plain", Create, Read,        Write,
                                             Reset,   Free,   "size ports"};

// Also for callers that need these plain registers under another identity. The settings size and
// ports are read from the device, with 4 MiB and no ports as defaults.
MACHINE_DEVICE* MachineNewPlainDevice(const MACHINE_IDENTITY& identity) {
    MACHINE_DEVICE* device = MachineNewDevice(identity);
    const uint64_t size = MachineNumberSetting(device, "size", kUsualSize, kLargestSize);
    const uint64_t ports = MachineNumberSetting(device, "ports", 0, kMostPorts);
    MachineAddResource(device, kRegisterResource, MACHINE_RESOURCE_KIND::MEMORY64, size);
    // Without a ports setting the resource is left out altogether, not added with size zero.
    if (ports != 0) MachineAddResource(device, kPortResource, MACHINE_RESOURCE_KIND::PORTS, ports);
    MachineAddUsualCapabilities(device);
    MachineAddRegisterWindow(device);
    // A size that was refused has left no resource.
    const uint64_t granted = device->Resources[kRegisterResource].Size;
    // Registers of the usual size are made even then, so that Read, Write, Reset and Free have
    // something to work on.
    device->Data = MachineNewRegisters(granted != 0 ? granted : kUsualSize);
    return device;
}

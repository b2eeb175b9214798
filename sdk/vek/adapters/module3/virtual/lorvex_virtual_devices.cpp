#include "module3/virtual/lorvex_virtual_devices.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/lorvex_adapter.h"
#include "module3/module3.h"
#include "module3/traffic/lorvex_queue_mode.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_receive_setup.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "pci/pci_services.h"
#include "registers/repeated_write.h"
#include "vek/pci.h"
#include "vek/pci_express.h"
#include "vek/pci_ids.h"

namespace {

// Dwords of the SR-IOV capability.
constexpr uint32_t IOV_CONTROL = 0x168 / 4;
constexpr uint32_t IOV_CONTROL_MEMORY_SPACE = 1u << 3;
constexpr uint32_t IOV_CONTROL_ENABLE = 1u << 0;
constexpr uint32_t IOV_LIMITS = 0x16C / 4;
constexpr BIT_FIELD IOV_LIMITS_TOTAL = Bits(31, 16);
constexpr uint32_t IOV_NUMBER = 0x170 / 4;
constexpr BIT_FIELD IOV_NUMBER_OF_FUNCTIONS = Bits(15, 0);
constexpr uint32_t IOV_ROUTING = 0x174 / 4;
constexpr BIT_FIELD IOV_ROUTING_STRIDE = Bits(31, 16);
constexpr BIT_FIELD IOV_ROUTING_FIRST = Bits(15, 0);

constexpr uint32_t TX_QUEUE_MODE = 0x8120;  // its pools have the numbers of the receive side
constexpr uint32_t TX_QUEUE_MODE_KEPT = 0xF;
constexpr uint32_t TX_QUEUE_MODE_POOLS = 1u << 1;
constexpr uint32_t TX_ARBITER = 0x4900;
constexpr uint32_t TX_ARBITER_STOPPED = 1u << 6;
constexpr uint32_t POOL_CONTROL = 0x51B0;
constexpr uint32_t POOL_CONTROL_ENABLE = 1u << 0;
constexpr uint32_t POOLS_THAT_RECEIVE = 0x51E0;
constexpr uint32_t POOLS_THAT_SEND = 0x8110;
constexpr uint32_t ADDRESS_POOLS(uint32_t entry) { return 0xA600 + 8 * entry; }  // 64 bits
constexpr uint32_t INTERRUPT_MODE = 0x898;
constexpr uint32_t INTERRUPT_MODE_POOLS = 3u << 14;
constexpr uint32_t INTERRUPT_MODE_32_POOLS = 2u << 14;

constexpr uint32_t BUS_CONTROL = 0x1'1000;
constexpr uint32_t BUS_CONTROL_FUNCTIONS = 0x3;
constexpr uint32_t BUS_EXTENDED_CONTROL = 0x1'1050;
constexpr uint32_t BUS_EXTENDED_SET = 0x04C4'B402;
constexpr uint32_t BUS_EXTENDED_CLEARED = 0x04C4'B403;
// A window to the configuration space of the virtual functions.
constexpr uint32_t FUNCTION_CONFIG_ADDRESS = 0x1'1088;
constexpr BIT_FIELD FUNCTION_CONFIG_NUMBER = Bits(30, 16);
constexpr uint32_t FUNCTION_CONFIG_COMMAND = 0x8000'0004;
constexpr uint32_t FUNCTION_CONFIG_DATA = 0x1'108C;

// Of a virtual function's slot.
constexpr BIT_FIELD SLOT_PORT = Bits(15, 15);
constexpr BIT_FIELD SLOT_ROUTING = Bits(14, 8);
constexpr uint32_t kRoutingBase = 16;
constexpr uint32_t kRoutingStride = 2;

constexpr uint32_t kMostFunctions = 64;
constexpr uint32_t kMostLocations = 40;
constexpr uint32_t kNetworkClass = 2;
constexpr uint32_t kResourceCount = 2;

constexpr uint32_t kConfigSettleMs = 5;
constexpr uint32_t kMessagePolls = 1000;
constexpr uint32_t kMessagePollUs = 5'000;

void Change(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t clear, uint32_t set) {
    (void)_VekChangeMacRegister32(handle, offset, clear, set);
}

void WriteConfig(VEK_ADAPTER_HANDLE handle, uint32_t dword, uint32_t value) {
    (void)VekWritePciExpressConfig32(handle->Location, dword, value);
}

void CreateFunctions(VEK_ADAPTER_HANDLE handle, const uint32_t* config, uint32_t count) {
    WriteConfig(handle, IOV_NUMBER, config[IOV_NUMBER] | count);
    VekDelayMilliseconds(kConfigSettleMs);
    const uint32_t control = config[IOV_CONTROL] | IOV_CONTROL_MEMORY_SPACE;
    WriteConfig(handle, IOV_CONTROL, control);
    VekDelayMilliseconds(kConfigSettleMs);
    WriteConfig(handle, IOV_CONTROL, control | IOV_CONTROL_ENABLE);
}

void ConnectFunction(VEK_ADAPTER_HANDLE handle, const uint8_t* port_address, uint32_t function) {
    const uint32_t entry = function + 1;
    uint8_t address[6] = {};
    (void)_VekDeriveMacAddress(port_address, entry, address);
    (void)VekWriteReceiveAddressEntry(handle, address, entry);
    const uint32_t pool = 1u << function % 32;
    (void)VekWriteMacRegister32(handle, ADDRESS_POOLS(entry), function < 32 ? pool : 0);
    (void)VekWriteMacRegister32(handle, ADDRESS_POOLS(entry) + 4, function < 32 ? 0 : pool);

    (void)VekWriteMacRegister32(handle, FUNCTION_CONFIG_ADDRESS,
                                PutBits(FUNCTION_CONFIG_COMMAND, FUNCTION_CONFIG_NUMBER, function));
    Change(handle, FUNCTION_CONFIG_DATA, 0, PCI_COMMAND_BUS_MASTER);
}

void SetUpSwitch(VEK_ADAPTER_HANDLE handle, uint32_t count) {
    if (_VekLorvexHasFunctions(handle)) return;
    _VekLorvexSetQueueMode(handle, {.Pools = LORVEX_POOLS_OF_FOUR});
    _VekLorvexSplitPools(handle, count, 0);

    uint8_t address[6] = {};
    (void)VekReadAdapterMacAddress(handle, address);
    Change(handle, ADDRESS_POOLS(0), 0, 1);
    for (uint32_t function = 0; function < count; ++function) {
        ConnectFunction(handle, address, function);
    }
    // The other entries are the port's, also if earlier pools had them.
    for (uint32_t entry = count + 1; entry < VekGetReceiveAddressCount(handle); ++entry) {
        (void)VekWriteMacRegister32(handle, ADDRESS_POOLS(entry), 1);
        (void)VekWriteMacRegister32(handle, ADDRESS_POOLS(entry) + 4, 0);
    }
    Change(handle, BUS_CONTROL, 0, BUS_CONTROL_FUNCTIONS);
    Change(handle, BUS_EXTENDED_CONTROL, 0, BUS_EXTENDED_SET);
    Change(handle, INTERRUPT_MODE, INTERRUPT_MODE_POOLS, INTERRUPT_MODE_32_POOLS);
    Change(handle, POOL_CONTROL, 0, POOL_CONTROL_ENABLE);
    // The port's own pool. The functions enable theirs when they start.
    Change(handle, POOLS_THAT_RECEIVE, 0, 1);
    // The port may send from any of its queues.
    for (const uint32_t half : {0, 4}) {
        (void)VekWriteMacRegister32(handle, POOLS_THAT_SEND + half, UINT32_MAX);
    }

    // The transmit queues are divided anew only while their arbiter stands still.
    const uint32_t arbiter = _VekReadMacRegister32Value(handle, TX_ARBITER);
    (void)VekWriteMacRegister32(handle, TX_ARBITER, arbiter | TX_ARBITER_STOPPED);
    Change(handle, TX_QUEUE_MODE, ~TX_QUEUE_MODE_KEPT, LORVEX_POOLS_OF_FOUR);
    (void)VekWriteMacRegister32(handle, TX_ARBITER, arbiter);
}

// Without this the port would go on sorting its frames into the functions' pools.
void LeavePools(VEK_ADAPTER_HANDLE handle) {
    _VekLorvexSetQueueMode(handle, {.Pools = 0});
    Change(handle, POOL_CONTROL, POOL_CONTROL_ENABLE, 0);
    Change(handle, TX_QUEUE_MODE, TX_QUEUE_MODE_POOLS, 0);
}

void RemoveFunctions(VEK_ADAPTER_HANDLE handle, const uint32_t* config) {
    Change(handle, BUS_EXTENDED_CONTROL, BUS_EXTENDED_CLEARED, 0);
    Change(handle, INTERRUPT_MODE, INTERRUPT_MODE_POOLS, 0);
    // After a reset there may be pools of the port's own.
    if (_VekLorvexHasFunctions(handle)) LeavePools(handle);
    WriteConfig(handle, IOV_CONTROL,
                config[IOV_CONTROL] & ~(IOV_CONTROL_MEMORY_SPACE | IOV_CONTROL_ENABLE));
    WriteConfig(handle, IOV_NUMBER, PutBits(config[IOV_NUMBER], IOV_NUMBER_OF_FUNCTIONS, 0));
    Change(handle, BUS_CONTROL, BUS_CONTROL_FUNCTIONS, 0);
    if (GetBits(config[IOV_NUMBER], IOV_NUMBER_OF_FUNCTIONS) != 0) {
        _VekLorvexEnableQueues(handle, _VekLorvexInterface(handle)->QueuesOn);
    }
}

VEK_DEVICE_LOCATION LocationOf(const VEK_DEVICE_LOCATION& port, uint32_t function) {
    uint32_t routing = 0;
    (void)VekReadPciExpressConfig32(port, IOV_ROUTING, &routing);
    VEK_DEVICE_LOCATION location = port;
    location.Slot = PutBits(
        port.Slot, SLOT_ROUTING,
        GetBits(routing, IOV_ROUTING_FIRST) / 8 + function * GetBits(routing, IOV_ROUTING_STRIDE));
    location.Slot = PutBits(location.Slot, SLOT_PORT, PciFunction(port.Slot));
    _VekMarkVirtualLocation(&location, port.Slot, VEK_MODULE_LORVEX);
    return location;
}

// `port` and `header` are room to work in.
VEK_STATUS DescribeFunction(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* port,
                            PCI_DEVICE* header, VEK_DEVICE* device) {
    const VEK_VIRTUAL_LOCATION function = VekGetVirtualLocation(location);
    if (function.IsVirtual != 1) return VEK_INVALID_PCI_SLOT;
    *device = {};
    VEK_DEVICE_LOCATION port_location = {};
    VEK_STATUS status = VekGetDeviceLocationFromPciExpressSlot(function.ParentSlot, &port_location);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_PCI,
                               "VekGetDeviceLocationFromPciExpressSlot failed 0x%08x\n", status);
    }
    status = VekGetDeviceInformation(&port_location, port);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_PCI,
                               "VekGetDeviceInformation for parent device failed 0x%08x\n", status);
    }

    header->VendorId = port->VendorId;
    header->DeviceId = port->DeviceId;
    header->SubsystemVendorId = port->SubsystemVendorId;
    header->SubsystemId = port->SubsystemId;
    header->RevisionId = port->RevisionId;
    const VEK_MAC_TYPE type = _VekLorvexGetMacTypeFromPci(header);
    if (type != VEK_MAC_V129 && type != VEK_MAC_V344) {
        return VekTraceFailure(VEK_INVALID_PCI_SLOT, VEK_TRACE_PCI,
                               "Couldn't find a matching MAC type for the parent device: 0x%04x\n",
                               header->DeviceId);
    }

    device->Marker = VEK_DEVICE_MARKER;
    device->VendorId = port->VendorId;
    device->DeviceId = type == VEK_MAC_V129 ? VEK_DEVICE_V129_V1 : VEK_DEVICE_V344_V1;
    device->SubsystemId = port->SubsystemId;
    device->SubsystemVendorId = port->SubsystemVendorId;
    device->RevisionId = port->RevisionId;
    device->Class = kNetworkClass;
    device->Subclass = port->Subclass;
    device->ResourceCount = kResourceCount;
    std::memcpy(device->Resources, port->Resources, sizeof device->Resources);
    device->Location = location;
    return VEK_SUCCESS;
}

}  // namespace

// ---- The port

uint32_t _VekLorvexGetNumOfSupportedVfs(VEK_ADAPTER_HANDLE handle) {
    uint32_t limits = 0;
    if (VekReadPciExpressConfig32(handle->Location, IOV_LIMITS, &limits) != VEK_SUCCESS) return 0;
    return GetBits(limits, IOV_LIMITS_TOTAL);
}

bool _VekLorvexHasFunctions(VEK_ADAPTER_HANDLE handle) {
    return _VekLorvexIsLaterPort(handle) &&
           (_VekReadMacRegister32Value(handle, TX_QUEUE_MODE) & TX_QUEUE_MODE_POOLS) != 0;
}

VEK_STATUS _VekLorvexEnableVirtualDevices(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                          uint8_t enable) {
    uint32_t* config = VekAllocate<uint32_t>(PCI_EXPRESS_CONFIG_DWORDS);
    if (config == nullptr) return VEK_NOT_ENOUGH_SPACE;
    (void)VekReadPciExpressConfigBytes(handle->Location, 0, PCI_EXPRESS_CONFIG_BYTES, config);
    if (enable == 1) {
        // Those that are there already stay, and all that are listed need a place in the switch.
        const uint32_t present = GetBits(config[IOV_NUMBER], IOV_NUMBER_OF_FUNCTIONS);
        count = std::min(present != 0 ? present : count, kMostFunctions);
        if (present == 0) CreateFunctions(handle, config, count);
        SetUpSwitch(handle, count);
    } else {
        RemoveFunctions(handle, config);
    }
    VekFreeMemory(config);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetVirtualDeviceInfo(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* locations,
                                          uint32_t* count) {
    uint32_t number = 0;
    (void)VekReadPciExpressConfig32(handle->Location, IOV_NUMBER, &number);
    const uint32_t listed = std::min(GetBits(number, IOV_NUMBER_OF_FUNCTIONS), kMostLocations);
    *count = locations != nullptr ? std::min(listed, *count) : listed;
    if (locations == nullptr) return VEK_NOT_ENOUGH_SPACE;
    for (uint32_t function = 0; function < *count; ++function) {
        locations[function] = LocationOf(handle->Location, function);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (message == nullptr) return VEK_INVALID_PARAMETER;
    auto* record = static_cast<LORVEX_MESSAGE*>(message);
    const lorvex_status status = lorvex_write_mbx(_VekLorvexHw(handle), _VekLorvexWordsOf(record),
                                                  record->Length, record->Function);
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : VEK_TIMEOUT;
}

VEK_STATUS _VekLorvexReadMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (message == nullptr) return VEK_INVALID_PARAMETER;
    auto* record = static_cast<LORVEX_MESSAGE*>(message);
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kMessagePolls, kMessagePollUs,
                 [&] { return lorvex_check_for_msg(hw, record->Function) == LORVEX_SUCCESS; })) {
        return VEK_TIMEOUT;
    }
    const lorvex_status status =
        lorvex_read_mbx(hw, _VekLorvexWordsOf(record), record->Length, record->Function);
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : VEK_TIMEOUT;
}

// ---- Locations

bool _VekLorvexIsVirtualDevice(const VEK_DEVICE_LOCATION& location) {
    return VekIsOsDeviceLocation(&location) && VekGetVirtualLocation(location).IsVirtual == 1;
}

uint32_t _VekLorvexVirtNumberOf(const VEK_DEVICE_LOCATION& location) {
    return (GetBits(location.Slot, SLOT_ROUTING) - kRoutingBase) / kRoutingStride;
}

VEK_STATUS _VekLorvexGetVirtualDeviceInformation(VEK_DEVICE_LOCATION location, VEK_DEVICE* device) {
    if (device == nullptr) return VEK_INVALID_PARAMETER;
    auto* port = VekAllocate<VEK_DEVICE>();
    auto* header = VekAllocate<PCI_DEVICE>();
    const VEK_STATUS status = port != nullptr && header != nullptr
                                  ? DescribeFunction(location, port, header, device)
                                  : VEK_ALLOCATION_FAILED;
    VekFreeMemory(header);
    VekFreeMemory(port);
    return status;
}

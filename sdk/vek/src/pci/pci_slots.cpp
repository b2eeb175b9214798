#include "vek/pci_slots.h"

#include <algorithm>
#include <bitset>
#include <cstddef>

#include "pci/pci_support.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_express.h"

namespace {

// VEK_SLOT_REGISTERS::SlotCapabilities
constexpr BIT_FIELD SLOT_NUMBER = Bits(31, 19);
constexpr BIT_FIELD SLOT_HOT_PLUG = Bits(6, 6);
constexpr BIT_FIELD SLOT_HAS_INDICATOR = Bits(4, 4);
constexpr BIT_FIELD SLOT_HAS_POWER_CONTROLLER = Bits(1, 1);
// SlotControl
constexpr BIT_FIELD SLOT_POWER_OFF = Bits(10, 10);
constexpr BIT_FIELD SLOT_INDICATOR = Bits(9, 8);
constexpr uint32_t INDICATOR_BLINKS = 2;
constexpr uint32_t INDICATOR_OFF = 3;
constexpr BIT_FIELD SLOT_HOT_PLUG_INTERRUPT = Bits(5, 5);
// SlotStatus
constexpr BIT_FIELD SLOT_CARD_PRESENT = Bits(6, 6);
// DeviceControl
constexpr BIT_FIELD MAX_PAYLOAD_SIZE = Bits(7, 5);

constexpr uint8_t BRIDGE_CLASS = 0x06;
constexpr BIT_FIELD HEADER_LAYOUT = Bits(3, 0);
constexpr uint8_t BRIDGE_LAYOUT = 1;
constexpr size_t BRIDGE_SECONDARY_BUS = 0x19;
constexpr uint16_t kNoId = 0xFFFF;

constexpr uint32_t kBlinkMs = 10'000;
constexpr uint32_t kInterruptOffMs = 500;
constexpr uint32_t kPowerOffMs = 200;
constexpr uint32_t kPowerOnMs = 1000;
constexpr uint32_t kRestoreMs = 1000;

struct SAVED {
    VEK_DEVICE_LOCATION Location;
    bool IsAbovePrevious;  // a bridge between the previous entry and its slot
};

// From the adapter upwards, so that the last one is the first to be reachable again.
constexpr uint32_t kMostSaved = 32;
SAVED saved[kMostSaved];
uint32_t saved_count = 0;

struct SLOT {
    VEK_DEVICE_LOCATION Bridge;
    uint32_t Offset;  // of its PCI Express capability
    VEK_SLOT_REGISTERS Registers;
};

// Misconfigured bridges can lead in a circle; a bus seen again would give the same bridge again.
using SEEN_BUSES = std::bitset<PCI_BUS_COUNT>;

bool IsFirstVisit(SEEN_BUSES* seen, uint32_t slot) {
    const bool first = !(*seen)[PciBus(slot)];
    (*seen)[PciBus(slot)] = true;
    return first;
}

uint8_t SecondaryBus(const PCI_DEVICE& header) {
    return reinterpret_cast<const uint8_t*>(&header)[BRIDGE_SECONDARY_BUS];
}

bool IsBridgeTo(uint32_t slot, uint32_t bus) {
    PCI_DEVICE header;
    (void)VekReadPciExpressConfigSpace(LocationOfSlot(slot), &header, PCI_HEADER_DWORDS);
    return header.VendorId != kNoId && header.DeviceId != kNoId &&
           GetBits(header.HeaderType, HEADER_LAYOUT) == BRIDGE_LAYOUT &&
           SecondaryBus(header) == bus;
}

bool IsExpressBridgeTo(const VEK_DEVICE_LOCATION& location, uint32_t bus) {
    PCI_DEVICE header;
    if (VekReadPciConfigSpace(location, &header, PCI_CONFIG_DWORDS) != VEK_SUCCESS ||
        VekCheckPciExpressCapability(location) != VEK_SUCCESS || header.BaseClass != BRIDGE_CLASS) {
        return false;
    }
    VekDebugPrint(VEK_TRACE_PCI, "%d.%d.%d has PCI Express Capability\n", PciBus(location.Slot),
                  PciDevice(location.Slot), PciFunction(location.Slot));
    return SecondaryBus(header) == bus;
}

VEK_STATUS ReadRegisters(SLOT* slot) {
    return VekReadPciExpressConfigBytes(slot->Bridge, slot->Offset, sizeof slot->Registers,
                                        &slot->Registers);
}

VEK_STATUS OpenSlot(uint32_t bridge, SLOT* slot) {
    *slot = {LocationOfSlot(bridge), 0, {}};
    const VEK_STATUS status =
        VekFindPciCapabilityOffset(slot->Bridge, PCI_CAPABILITY_PCI_EXPRESS, &slot->Offset);
    return status != VEK_SUCCESS ? status : ReadRegisters(slot);
}

VEK_STATUS SetControl(SLOT* slot, BIT_FIELD field, uint32_t bits, uint32_t wait) {
    slot->Registers.SlotControl = PutBits(slot->Registers.SlotControl, field, bits);
    const VEK_STATUS status = VekWritePciExpressConfigBytes(
        slot->Bridge, slot->Offset, sizeof slot->Registers, &slot->Registers);
    if (status == VEK_SUCCESS && wait > 0) VekDelayMilliseconds(wait);
    return status;
}

// Reads the control back; `complaint` is traced when it is not as it was written.
VEK_STATUS VerifyPower(SLOT* slot, bool off, const char* complaint) {
    const VEK_STATUS status = ReadRegisters(slot);
    if (status != VEK_SUCCESS) return status;
    if (GetBits(slot->Registers.SlotControl, SLOT_POWER_OFF) == off) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_PCI, "%s\n", complaint);
    return VEK_NOT_IMPLEMENTED;
}

// A function that is gone already keeps what was stored when it was last seen.
VEK_STATUS Save(const VEK_DEVICE_LOCATION& location, bool is_above_previous) {
    if (saved_count == kMostSaved) return VEK_NOT_ENOUGH_SPACE;
    const VEK_STATUS status = _VekStoreConfigSpace(&location);
    if (status != VEK_SUCCESS && _VekIsPciExpressFunctionPresent(location)) return status;
    saved[saved_count++] = {location, is_above_previous};
    return VEK_SUCCESS;
}

VEK_STATUS ClimbToHotplugBridge(VEK_DEVICE_LOCATION current, bool save, SLOT* slot) {
    for (SEEN_BUSES seen; IsFirstVisit(&seen, current.Slot);) {
        VEK_DEVICE_LOCATION bridge = {};
        VEK_STATUS status = VekFindPciExpressBridgeForBus(&current, &bridge);
        if (status == VEK_SUCCESS && save) status = Save(current, seen.count() > 1);
        if (status != VEK_SUCCESS) return status;

        current = bridge;
        status = OpenSlot(bridge.Slot, slot);
        if (status == VEK_PCI_CAPABILITY_NOT_FOUND) continue;
        if (status != VEK_SUCCESS) return status;
        if (GetBits(slot->Registers.SlotCapabilities, SLOT_HOT_PLUG)) return VEK_SUCCESS;
    }
    return VEK_PCI_CAPABILITY_NOT_FOUND;
}

VEK_STATUS FindHotplugSlot(const VEK_DEVICE_LOCATION& location, bool save, SLOT* slot) {
    return VekFindHotplugBridge(location, &slot->Bridge, &slot->Registers, &slot->Offset, save);
}

// Bridges between an adapter and its slot vanish with the power, and no search gets past them.
// They were saved after the adapter: the first of them that still has a bridge leads to the slot.
// What follows them in the list belongs to other slots.
VEK_DEVICE_LOCATION NearestWithBridge(VEK_DEVICE_LOCATION location) {
    uint32_t i = 0;
    while (i < saved_count && !IsSameSlot(saved[i].Location.Slot, location.Slot)) ++i;
    for (++i; i < saved_count && saved[i].IsAbovePrevious; ++i) {
        VEK_DEVICE_LOCATION bridge;
        if (VekFindPciExpressBridgeForBus(&location, &bridge) != VEK_INVALID_PCI_SLOT) break;
        location = saved[i].Location;
    }
    return location;
}

VEK_STATUS RestoreSavedLocations() {
    for (; saved_count > 0; --saved_count) {
        const VEK_STATUS status = _VekRestoreConfigSpace(&saved[saved_count - 1].Location);
        VekDebugPrint(VEK_TRACE_PCI, "Status from restore config space %d\n",
                      static_cast<int>(status));
        if (status != VEK_SUCCESS) return status;
        VekDelayMilliseconds(kRestoreMs);
    }
    return VEK_SUCCESS;
}

struct DEVICE_CONTROL {
    VEK_DEVICE_LOCATION Location;
    uint32_t Dword;
    uint32_t Value;
};

// `whose` is for the trace.
VEK_STATUS ReadDeviceControl(const char* whose, DEVICE_CONTROL* control) {
    uint32_t config[PCI_CONFIG_DWORDS];
    const VEK_STATUS status =
        VekReadPciExpressConfigSpace(control->Location, config, PCI_CONFIG_DWORDS);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PCI, "PCIe Init Error: cannot get %s device information\n", whose);
        return status;
    }
    uint32_t offset = 0;
    const bool found = VekFindPciCapabilityInBuffer(config, PCI_CAPABILITY_PCI_EXPRESS, &offset);
    control->Dword = (offset + offsetof(VEK_SLOT_REGISTERS, DeviceControl)) / 4;
    if (!found || control->Dword >= PCI_CONFIG_DWORDS) {
        VekDebugPrint(VEK_TRACE_PCI, "PCIe Init Error: cannot get %s capability structure\n",
                      whose);
        return VEK_PCI_CAPABILITY_NOT_FOUND;
    }
    control->Value = config[control->Dword];
    return VEK_SUCCESS;
}

}  // namespace

void _VekForgetSavedLocations() { saved_count = 0; }

VEK_STATUS VekFindVirtualBridgeAssociatedWithTheSlot(const VEK_DEVICE_LOCATION& location,
                                                     uint32_t* slot) {
    TraceSlotService();
    if (!slot) return VEK_INVALID_PARAMETER;
    const uint32_t target = PciBus(location.Slot);
    for (uint32_t bus = target + 1; bus-- > 0;) {
        for (uint32_t i = 0; i < PCI_DEVICES_PER_BUS * PCI_FUNCTIONS_PER_DEVICE; ++i) {
            const uint32_t device = i / PCI_FUNCTIONS_PER_DEVICE;
            const uint32_t function = i % PCI_FUNCTIONS_PER_DEVICE;
            if (!IsBridgeTo(PciSlot(0, bus, device, function), target)) continue;
            VekDebugPrint(VEK_TRACE_PCI, "The Viryual Bridge  Bus %x, Dev %x and Function %x\n",
                          bus, device, function);
            *slot = PutBits(*slot, PCI_SLOT_BUS, bus);
            *slot = PutBits(*slot, PCI_SLOT_DEVICE, device);
            *slot = PutBits(*slot, PCI_SLOT_FUNCTION, function);
            return VEK_SUCCESS;
        }
    }
    return VEK_NOT_A_PCI_SLOT;
}

VEK_STATUS VekFindPciExpressBridgeForBus(const VEK_DEVICE_LOCATION* location,
                                         VEK_DEVICE_LOCATION* bridge) {
    if (!location || !bridge) return VEK_INVALID_PARAMETER;
    return SearchDeviceList(VEK_INVALID_PCI_SLOT, VEK_ALLOCATION_FAILED, bridge,
                            [&](const VEK_DEVICE_LOCATION& listed) {
                                return TakeIf(IsExpressBridgeTo(listed, PciBus(location->Slot)));
                            });
}

VEK_STATUS VekGetPciExpCapRegSetOfVBridge(const VEK_DEVICE_LOCATION& location, bool skip_check,
                                          VEK_SLOT_REGISTERS* registers, uint32_t* bridge_slot,
                                          uint32_t* capability_offset) {
    TraceSlotService();
    if (!registers) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = skip_check ? VEK_SUCCESS : VekCheckPciExpressCapability(location);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PCI, "Adapter at %d.%d.%d not PCI Express Capable\n",
                      PciBus(location.Slot), PciDevice(location.Slot), PciFunction(location.Slot));
        return status;
    }
    uint32_t bridge = 0;
    status = VekFindVirtualBridgeAssociatedWithTheSlot(location, &bridge);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PCI, "Could not find Virtual Bridge associated with slot\n");
        return status;
    }
    SLOT slot;
    status = OpenSlot(bridge, &slot);
    *registers = slot.Registers;
    if (bridge_slot) *bridge_slot = bridge;
    if (capability_offset) *capability_offset = slot.Offset;
    return status;
}

bool VekIsCardPresent(const VEK_DEVICE_LOCATION* location) {
    TraceSlotService();
    VEK_SLOT_REGISTERS registers = {};
    // An empty slot has no function that could be checked.
    return location &&
           VekGetPciExpCapRegSetOfVBridge(*location, true, &registers, nullptr, nullptr) ==
               VEK_SUCCESS &&
           GetBits(registers.SlotStatus, SLOT_CARD_PRESENT);
}

uint32_t VekGetPhysicalSlotNumber(const VEK_DEVICE_LOCATION& location) {
    TraceSlotService();
    VEK_SLOT_REGISTERS registers = {};
    const VEK_STATUS status =
        VekGetPciExpCapRegSetOfVBridge(location, false, &registers, nullptr, nullptr);
    return status == VEK_SUCCESS ? GetBits(registers.SlotCapabilities, SLOT_NUMBER) : UINT32_MAX;
}

VEK_STATUS VekFlashSlotLeds(const VEK_DEVICE_LOCATION& location) {
    TraceSlotService();
    SLOT slot = {};
    uint32_t bridge = 0;
    VEK_STATUS status =
        VekGetPciExpCapRegSetOfVBridge(location, false, &slot.Registers, &bridge, &slot.Offset);
    if (status != VEK_SUCCESS) return status;
    if (!GetBits(slot.Registers.SlotCapabilities, SLOT_HAS_INDICATOR)) return VEK_NOT_IMPLEMENTED;

    slot.Bridge = LocationOfSlot(bridge);
    status = SetControl(&slot, SLOT_INDICATOR, INDICATOR_BLINKS, kBlinkMs);
    if (status != VEK_SUCCESS) return status;
    return SetControl(&slot, SLOT_INDICATOR, INDICATOR_OFF, 0);
}

VEK_STATUS VekAlignMaxPayloadSize(const VEK_DEVICE_LOCATION& location) {
    DEVICE_CONTROL adapter = {location, 0, 0};
    DEVICE_CONTROL bridge = {};
    VEK_STATUS status = VekFindPciExpressBridgeForBus(&location, &bridge.Location);
    if (status == VEK_SUCCESS) status = ReadDeviceControl("PCI", &adapter);
    if (status == VEK_SUCCESS) status = ReadDeviceControl("Bridge", &bridge);
    if (status != VEK_SUCCESS) return status;

    const uint32_t bridge_size = GetBits(bridge.Value, MAX_PAYLOAD_SIZE);
    const uint32_t adapter_size = GetBits(adapter.Value, MAX_PAYLOAD_SIZE);
    if (bridge_size == adapter_size) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_PCI,
                  "PCIe Init: MAX Payload misalignment found (Bridge: 0x%X, NIC: 0x%X). Align to "
                  "lower value.\n",
                  bridge_size, adapter_size);
    const DEVICE_CONTROL& larger = bridge_size > adapter_size ? bridge : adapter;
    return VekWritePciExpressConfig32(
        larger.Location, larger.Dword,
        PutBits(larger.Value, MAX_PAYLOAD_SIZE, std::min(bridge_size, adapter_size)));
}

bool VekIsHotplugCapable(const VEK_DEVICE_LOCATION& location, VEK_DEVICE_LOCATION* bridge) {
    TraceSlotService();
    VEK_DEVICE_LOCATION current = location;
    for (SEEN_BUSES seen; PciBus(current.Slot) != 0 && IsFirstVisit(&seen, current.Slot);) {
        VEK_DEVICE_LOCATION above = {};
        if (VekFindPciExpressBridgeForBus(&current, &above) != VEK_SUCCESS) return false;
        if (bridge) *bridge = above;
        VEK_SLOT_REGISTERS registers = {};
        if (VekGetPciExpCapRegSetOfVBridge(current, false, &registers, nullptr, nullptr) ==
                VEK_SUCCESS &&
            GetBits(registers.SlotCapabilities, SLOT_HOT_PLUG)) {
            return true;
        }
        current = above;
    }
    return false;
}

VEK_STATUS VekFindHotplugBridge(const VEK_DEVICE_LOCATION& location, VEK_DEVICE_LOCATION* bridge,
                                VEK_SLOT_REGISTERS* registers, uint32_t* capability_offset,
                                bool save) {
    if (!bridge || !registers || !capability_offset) return VEK_INVALID_PARAMETER;
    SLOT slot = {};
    const VEK_STATUS status = ClimbToHotplugBridge(location, save, &slot);
    if (status != VEK_SUCCESS) {
        _VekForgetSavedLocations();
        return status;
    }
    *bridge = slot.Bridge;
    *registers = slot.Registers;
    *capability_offset = slot.Offset;
    return VEK_SUCCESS;
}

VEK_STATUS VekInitHotPlug(const VEK_DEVICE_LOCATION& bridge) {
    TraceSlotService();
    SLOT slot;
    const VEK_STATUS status = OpenSlot(bridge.Slot, &slot);
    if (status != VEK_SUCCESS) return status;
    return SetControl(&slot, SLOT_HOT_PLUG_INTERRUPT, 0, kInterruptOffMs);
}

VEK_STATUS VekPowerOffSlot(const VEK_DEVICE_LOCATION& location, bool save) {
    TraceSlotService();
    const uint32_t saved_before = saved_count;
    SLOT slot = {};
    VEK_STATUS status = FindHotplugSlot(location, save, &slot);
    if (status != VEK_SUCCESS) return status;

    // A slot that will be refused keeps its interrupt.
    const bool switchable = GetBits(slot.Registers.SlotCapabilities, SLOT_HAS_POWER_CONTROLLER);
    if (switchable) {
        VekDebugPrint(VEK_TRACE_PCI,
                      "we need to turn off hotplug interrupt, since the card is hotplug capable\n");
        status = VekInitHotPlug(slot.Bridge);
        if (status != VEK_SUCCESS) return status;
    }
    VekDebugPrint(VEK_TRACE_PCI, "Found Virtual bridge\n");
    if (!switchable) {
        VekDebugPrint(VEK_TRACE_PCI,
                      "The slot doesnot have Power controller present, cannot switch off power\n");
        saved_count = saved_before;  // or another slot's power-on would overwrite these
        return VEK_NOT_IMPLEMENTED;
    }
    VekDebugPrint(VEK_TRACE_PCI, GetBits(slot.Registers.SlotControl, SLOT_POWER_OFF)
                                     ? "power is already off\n"
                                     : "power is on!!!!!\n");

    // This copy is older than VekInitHotPlug's write: it gives the interrupt enable back.
    status = SetControl(&slot, SLOT_POWER_OFF, 1, 0);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_PCI, "Wrote 1 to turn off power\n");
    VekDelayMilliseconds(kPowerOffMs);
    return VerifyPower(&slot, true, "power is still on!!!!!");
}

VEK_STATUS VekPowerOnSlot(const VEK_DEVICE_LOCATION& location, bool restore) {
    TraceSlotService();
    SLOT slot = {};
    VEK_STATUS status = FindHotplugSlot(NearestWithBridge(location), false, &slot);
    if (status == VEK_SUCCESS) status = SetControl(&slot, SLOT_POWER_OFF, 0, kPowerOnMs);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_PCI, "Wrote 0 to turn on power\n");
    status = VerifyPower(&slot, false, "power is still off!!!!!");
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_PCI, "power is back and on\n");
    return restore ? RestoreSavedLocations() : VEK_SUCCESS;
}

// The PCI Express slot that holds an adapter: its bridge, indicator and power, and the store that
// keeps configuration spaces while the power is off. Calls must not overlap.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The beginning of a PCI Express capability. It is read and written as a whole.
struct VEK_SLOT_REGISTERS {
    uint16_t Header;
    uint16_t Capabilities;
    uint32_t DeviceCapabilities;
    uint16_t DeviceControl;
    uint16_t DeviceStatus;
    uint32_t LinkCapabilities;
    uint16_t LinkControl;
    uint16_t LinkStatus;
    uint32_t SlotCapabilities;
    uint16_t SlotControl;
    uint16_t SlotStatus;
};
static_assert(sizeof(VEK_SLOT_REGISTERS) == 28);

// ---- The bridge directly above a function

// By thousands of configuration reads. Changes only bus, device and function of *slot.
VEK_STATUS VekFindVirtualBridgeAssociatedWithTheSlot(const VEK_DEVICE_LOCATION& location,
                                                     uint32_t* slot);
// From the operating system's list; VEK_INVALID_PCI_SLOT when there is none.
VEK_STATUS VekFindPciExpressBridgeForBus(const VEK_DEVICE_LOCATION* location,
                                         VEK_DEVICE_LOCATION* bridge);
// Without `skip_check` the function itself must be a PCI Express one. The last two may be null.
VEK_STATUS VekGetPciExpCapRegSetOfVBridge(const VEK_DEVICE_LOCATION& location, bool skip_check,
                                          VEK_SLOT_REGISTERS* registers, uint32_t* bridge_slot,
                                          uint32_t* capability_offset);

bool VekIsCardPresent(const VEK_DEVICE_LOCATION* location);
uint32_t VekGetPhysicalSlotNumber(const VEK_DEVICE_LOCATION& location);  // all ones: unknown
// Blinks for ten seconds and leaves the indicator off. VEK_NOT_IMPLEMENTED: the slot has none.
VEK_STATUS VekFlashSlotLeds(const VEK_DEVICE_LOCATION& location);
// Lowers the larger of the two payload limits, the function's or its bridge's, to the other.
VEK_STATUS VekAlignMaxPayloadSize(const VEK_DEVICE_LOCATION& location);

// ---- The nearest hot-plug bridge above a function

// `bridge` may be null; it gets the last bridge that was looked at.
bool VekIsHotplugCapable(const VEK_DEVICE_LOCATION& location, VEK_DEVICE_LOCATION* bridge);
// With `save`, the function and the bridges on the way are stored for VekPowerOnSlot, 32 at most.
// A failure forgets all locations saved so far.
VEK_STATUS VekFindHotplugBridge(const VEK_DEVICE_LOCATION& location, VEK_DEVICE_LOCATION* bridge,
                                VEK_SLOT_REGISTERS* registers, uint32_t* capability_offset,
                                bool save);
// Switches the bridge's hot-plug interrupt off.
VEK_STATUS VekInitHotPlug(const VEK_DEVICE_LOCATION& bridge);
// VEK_NOT_IMPLEMENTED when the slot has no power controller, or does not obey. What cannot be
// saved keeps the power on.
VEK_STATUS VekPowerOffSlot(const VEK_DEVICE_LOCATION& location, bool save);
VEK_STATUS VekPowerOnSlot(const VEK_DEVICE_LOCATION& location, bool restore);

// ---- The store: 32 functions, of any segment; an entry stays until the library starts again

bool VekIsMultiFunctionDevice(const VEK_DEVICE_LOCATION& location);
// The function's entry, else an empty one (*is_new, which may be null), else -1.
int32_t VekFindStorageForConfigSpace(const VEK_DEVICE_LOCATION* location, bool* is_new);
// Both take in all functions of the device. VEK_NOT_ENOUGH_SPACE: no room, or no function there.
VEK_STATUS _VekStoreConfigSpace(const VEK_DEVICE_LOCATION* location);
VEK_STATUS _VekRestoreConfigSpace(const VEK_DEVICE_LOCATION* location);

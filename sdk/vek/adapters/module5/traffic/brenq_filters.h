// What the function's main VSI receives: addresses, promiscuous modes and VLANs. Except for reading
// the address, the adapter needs its own admin queue.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_switch_commands.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t BRENQ_PROMISCUOUS_UNICAST = 1;
constexpr uint32_t BRENQ_PROMISCUOUS_MULTICAST = 2;
constexpr uint32_t BRENQ_PROMISCUOUS_BROADCAST = 4;

// From the firmware, or from the NVM where the firmware cannot tell.
VEK_STATUS _VekBrenqReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);
// Adds a filter for the address in any VLAN; the index is not used.
VEK_STATUS _VekBrenqWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                        const uint8_t* address);
VEK_STATUS _VekBrenqSetPromiscueousMode(VEK_ADAPTER_HANDLE handle, uint32_t modes);

constexpr uint8_t BRENQ_VLAN_RANGE = 0;  // 127 VLANs from the first on
constexpr uint8_t BRENQ_VLAN_PORT = 1;   // the first alone, whose tag every sent frame gets

// Filters for the adapter's address in these VLANs. Those of an earlier call are removed only as
// far as this one names them too. The receive queues change to descriptors of 32 bytes. Disabling
// gives the main VSI the VLAN properties back that the first enabling found.
VEK_STATUS _VekBrenqSetupVlanFilteringEx(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint8_t mode,
                                         uint16_t first_vlan);
// Disables it as it was last enabled, if it is.
void _VekBrenqEndVlanFiltering(VEK_ADAPTER_HANDLE handle);
// VLANs 1 to 127.
VEK_STATUS _VekBrenqSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable);
uint8_t _VekBrenqIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan);
// The port VLAN; the filters stay as they are.
VEK_STATUS _VekBrenqChangeVlanTag(VEK_ADAPTER_HANDLE handle, uint16_t vlan);

// ---- For any VSI of the function

brenq_mac_vlan_element _VekBrenqAddressFilter(const uint8_t* address, uint16_t vlan,
                                              uint16_t flags);
// In any VLAN.
VEK_STATUS _VekBrenqAddAddressToVsi(VEK_ADAPTER_HANDLE handle, uint16_t seid,
                                    const uint8_t* address);

// The state of the link and its settings, in the numbers of "vek/link.h". The firmware owns the
// PHY: it is told what is wanted, and brings the link up by itself.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_link_commands.h"
#include "vek/link.h"
#include "vek/records.h"
#include "vek/status.h"

// Only an adapter that was opened exclusively asks the firmware; any other, and an FPGA board,
// reports what the link register shows, and leaves size, flow control and media type 0.
VEK_STATUS _VekBrenqGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
VEK_STATUS _VekBrenqGetLinkStateFromRegisters(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
// 0 unless the adapter has the Qlx PHY.
VEK_STATUS _VekBrenqGetPhyAutonegotiationMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode);

// Empties the queue of the firmware's events; 1 when one told of a change of the link since the
// last call. It takes no queue: without a running one there is no event.
uint8_t _VekBrenqCheckLinkStatusEvent(VEK_ADAPTER_HANDLE handle);

// Stores the settings (null: keeps the stored ones) and applies them, also speeds that the PHY
// lacks. Only a flow control that differs from the stored one replaces what the PHY advertises. It
// does not wait for the link. `state` may be null, and is filled after a failure too.
VEK_STATUS _VekBrenqResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                              VEK_LINK_STATE* state);
VEK_STATUS _VekBrenqGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
// All that the PHY can do. The record is usable after a failure too.
VEK_STATUS _VekBrenqSetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);

// A mask of speeds; 0 after a failure.
VEK_STATUS _VekBrenqGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* speeds);
// VEK_MEDIA_UNKNOWN after a failure.
uint32_t _VekBrenqGetMediaType(VEK_ADAPTER_HANDLE handle);

// ---- For the module's other link operations

// Asks the firmware, into brenq_hw::link.
brenq_status _VekBrenqRefreshLinkInfo(VEK_ADAPTER_HANDLE handle);
// The first generation does not run a direct-attach cable at 1 Gb/s, whatever its PHY claims.
bool _VekBrenqWithholds1Gb(VEK_ADAPTER_HANDLE handle);
// While the port is partitioned its PHY is not one function's to configure. Traces that.
bool _VekBrenqRefusesLinkSettings(VEK_ADAPTER_HANDLE handle);
// What the PHY is set to now, and a new setting that applies at once. Both trace a failure.
bool _VekBrenqReadPhyConfiguration(VEK_ADAPTER_HANDLE handle, brenq_phy_config* config);
bool _VekBrenqApplyPhyConfiguration(VEK_ADAPTER_HANDLE handle, brenq_phy_config config);

// The loopback inside each PHY of the 1 GbE family. The caller has validated the handle.
// Speeds are in Mb/s: 10, 100 or 1000. Failed accesses are passed over.
#pragma once
#include <cstdint>

#include "vek/records.h"

// Chooses among the scripts below. The adapter counts as started meanwhile.
bool dovra_set_phy_loopback(VEK_ADAPTER_HANDLE handle, uint16_t speed);

// At 10 Mb/s towards the PHY whatever the speed; false when the PHY has not taken the settings.
bool _VekK30xSetPhyLoopbackK303(VEK_ADAPTER_HANDLE handle, uint16_t speed);
bool _VekK30xSetPhyLoopbackM88(VEK_ADAPTER_HANDLE handle, uint16_t speed);
bool _VekK30xSetPhyLoopbackPimbrook(VEK_ADAPTER_HANDLE handle, uint16_t speed);
bool _VekK30xSetPhyLoopbackK380(VEK_ADAPTER_HANDLE handle, uint16_t speed);
bool _VekK30xSetPhyLoopbackQuenlow(VEK_ADAPTER_HANDLE handle, uint16_t speed);
bool _VekK30xSetPhyLoopbackOstrel(VEK_ADAPTER_HANDLE handle, uint16_t speed);
bool _VekK30xSetPhyLoopbackYarrowe(VEK_ADAPTER_HANDLE handle, uint16_t speed);  // up to 5 s
bool _VekK30xSetPhyLoopbackAth(VEK_ADAPTER_HANDLE handle, uint16_t speed);
bool _VekK30xSetPhyLoopbackStoddry(VEK_ADAPTER_HANDLE handle, uint16_t speed);
bool _VekK30xSetPhyLoopbackYal(VEK_ADAPTER_HANDLE handle, uint16_t speed);  // 100 for 1000

// Switches the receiver of an M88 off, so that no signal from the cable disturbs the loopback.
void _VekK30xSetPhyAnalogLoopback(VEK_ADAPTER_HANDLE handle);
void _VekK30xClearPhyAnalogLoopback(VEK_ADAPTER_HANDLE handle);

bool _VekK30xIsLateM88(uint32_t phy_id);

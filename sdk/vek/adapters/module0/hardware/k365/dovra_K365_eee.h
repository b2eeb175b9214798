// Energy Efficient Ethernet from the K475 on. dev_spec.K365.eee_disabled overrules the arguments.
// On a port without it everything succeeds, touches no hardware and leaves the output alone.
#pragma once
#include "module0/hardware/dovra_hw.h"

// For an internal PHY.
dovra_status dovra_set_eee_k475(dovra_hw* hw, bool advertise_1000, bool advertise_100);
// For an M88E1512 or M88E1543.
dovra_status dovra_set_eee_k476(dovra_hw* hw, bool advertise_1000, bool advertise_100);
// Whether that PHY has seen low-power idle in either direction.
dovra_status dovra_get_eee_status_k476(dovra_hw* hw, bool* active);

// Looping transmitted frames back, in the modes of "vek/link.h": in the switch or the MAC of every
// adapter, in the PHY of those with a Dwql or Qlx PHY. Only an adapter with its own admin queue
// sees or changes those of the switch and the MAC.
// A result of type bool says whether what was asked for is in force.
#pragma once
#include <cstdint>

#include "vek/link.h"
#include "vek/records.h"
#include "vek/status.h"

// Also true for "none" and "unchanged", which link settings may name.
bool _VekBrenqHasLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
// *mode is what could be found out, also after a failure.
VEK_STATUS _VekBrenqGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode);
// Leaves the present mode first, even for one that the adapter turns out not to have.
bool _VekBrenqSetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);

// The two halves of the MAC loopback; the first alone is the switch loopback.
VEK_STATUS _VekBrenqSetLoopbackOnSwitch(VEK_ADAPTER_HANDLE handle, uint32_t mode, bool enable);
bool _VekBrenqSetLoopbackModeMac(VEK_ADAPTER_HANDLE handle, bool enable);

// An FPGA board has the MAC loopback only.
bool _VekBrenqSetFpgaLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);

// The other way round: with `enable` 1, what arrives from the wire is sent back, until the release.
VEK_STATUS _VekBrenqSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// Switching the controller's side of the offloads on and off.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Runs the switch of every offload in which `wanted` differs from those that are on, and returns
// the first failure; VEK_FEATURE_NOT_SUPPORTED when nothing was switched on or off. Switching the
// five-tuple filters on resets the adapter first, and then runs those of all that is wanted. The
// caller stores the new mask.
VEK_STATUS _VekLorvexSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t wanted);

// Only a reset undoes these three.
VEK_STATUS _VekLorvexEnableTso(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexEnableTxCrc(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexEnableFcoeCrc(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// Switched on, it masks all interrupts and has receive queue 0 write advanced descriptors; these
// stay.
VEK_STATUS _VekLorvexEnableRsc(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// How the controllers before the K366 share their packet buffer between receive and transmit, and
// the largest frame that follows from it. The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_FIFO_DEFAULT = 0;
constexpr uint32_t K30X_FIFO_RECEIVE_MINIMUM = 1;
constexpr uint32_t K30X_FIFO_RECEIVE_MAXIMUM = 2;

// Always succeeds, and renews the adapter's MaxFrameSize also where it changes no split.
VEK_STATUS _VekK30xRepartitionFifo(VEK_ADAPTER_HANDLE handle, uint32_t mode);

// Stores the adapter's MaxFrameSize. The result is the ceiling before the controller's own limits.
uint32_t _VekK30xGetMaxFrameSize(VEK_ADAPTER_HANDLE handle);

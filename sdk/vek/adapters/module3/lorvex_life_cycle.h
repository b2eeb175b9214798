// Start, stop and reset of a 10 GbE port, the reset of its PHY, and its interrupt mask.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Does nothing on a running adapter. After a failure it is stopped, and keeps the rings it got.
VEK_STATUS VekLorvexStartAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexStopAdapter(VEK_ADAPTER_HANDLE handle);
// Ends in a start with the default queues and link settings; the result is that of the start.
VEK_STATUS _VekLorvexResetAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexVfResetAdapter(VEK_ADAPTER_HANDLE handle);  // does nothing
VEK_STATUS _VekLorvexResetPhy(VEK_ADAPTER_HANDLE handle);

// 1 unmasks all causes; anything else masks and clears them.
VEK_STATUS _VekLorvexSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// Set while a program has the port open for transmitting and receiving.
VEK_STATUS _VekLorvexSetExtendedControlFlag(VEK_ADAPTER_HANDLE handle, uint8_t set);
// Gives every transmit buffer back to the pool.
VEK_STATUS _VekLorvexResetTransmitRings(VEK_ADAPTER_HANDLE handle);

// What a 1 GbE adapter says of itself: station address, board number, and the marks of its chip.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Six bytes from the first receive address, which is loaded anew from the NVM if it is 0. The
// hardware code takes them as its current and its permanent address.
VEK_STATUS _VekK30xReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);

// *length is the room; it changes only with VEK_NOT_ENOUGH_SPACE, to the room that is needed.
VEK_STATUS _VekK30xReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);

// The K366's number of virtual functions, as configuration space has it.
VEK_STATUS _VekK30xReadPciConfig(VEK_ADAPTER_HANDLE handle, uint32_t* value);

// For a record of zeros. Marks that make no sense are stored too, with VEK_NOT_IMPLEMENTED.
VEK_STATUS _VekK30xGetPciExpressInfo(VEK_ADAPTER_HANDLE handle, VEK_PCI_EXPRESS_INFO* information);

// Register writes that one lost request does not spoil: what fails is tried once more.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekWriteRepeatedMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t value);
// Clears bits, then sets others. A register that cannot be read is not written. Not for one that
// changes when it is read, since the reading may be repeated too.
VEK_STATUS _VekChangeMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t clear,
                                   uint32_t set);

// Admin commands and the shadow RAM by way of the adapter's base network driver, for the library's
// driverless mode. The base driver arbitrates the NVM; a request that it answers with "Flash is
// busy." is repeated.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

struct brenq_aq_desc;

// The firmware's answer replaces descriptor, buffer and *length (bytes). With `wait` the answer is
// fetched only once the base driver reports that it is done.
VEK_STATUS _VekBrenqBaseDriverSendAdminCommand(VEK_ADAPTER_HANDLE handle, brenq_aq_desc* descriptor,
                                               void* buffer, uint16_t* length, bool wait);

VEK_STATUS _VekBrenqBaseDriverReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                           uint16_t* value);
VEK_STATUS _VekBrenqBaseDriverReadEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                                 uint32_t word_count, uint16_t* buffer);
VEK_STATUS _VekBrenqBaseDriverWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                            uint16_t value);
VEK_STATUS _VekBrenqBaseDriverUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle);

// Admin commands and the shadow RAM by way of the adapter's base network driver, for the library's
// driverless mode. The base driver arbitrates the NVM; a request that it answers with "Flash is
// busy." is repeated.
#pragma once
#include <cstdint>

#include "vek/os.h"
#include "vek/records.h"
#include "vek/registers.h"
#include "vek/status.h"

struct brenq_aq_desc;

// Makes `request` until its answer is not "Flash is busy.", and returns the last answer. NVM
// requests take the defaults, which are 180 s.
template <typename Request>
VEK_STATUS _VekBrenqBaseDriverRetry(Request request, uint32_t tries = 1800,
                                    uint32_t pause_ms = 100) {
    VEK_STATUS status = VEK_FLASH_BUSY;
    (void)VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, tries, pause_ms * 1000, [&] {
        status = request();
        return status != VEK_FLASH_BUSY;
    });
    return status;
}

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

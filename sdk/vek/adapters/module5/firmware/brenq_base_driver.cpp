/*
 * Sends admin commands and reads and writes the shadow RAM through the operating system's base
 * driver instead of rings of our own. A command travels as one block, descriptor first and data
 * behind it: wait until the driver is idle, pass the block, wait again if asked, then fetch the
 * answer into the same block. Shadow RAM reads and single writes check their range in words first,
 * and writes end with a wait for completion. The requests made here to the base driver go through
 * _VekBrenqBaseDriverRetry.
 */
#include "module5/firmware/brenq_base_driver.h"

#include <algorithm>
#include <cstring>

#include "module5/firmware/brenq_base_driver_flash.h"
#include "module5/hardware/brenq_nvm.h"
#include "vek/base_driver.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr VEK_DEBUG_MASK kAdminTrace = VEK_TRACE_HARDWARE_CODE;
// With 5 ms between tries this comes to about 20 s for a call that keeps failing.
constexpr uint32_t kAdminTries = 4000;
constexpr uint32_t kAdminPauseMs = 5;

// The base driver's commands for the shadow RAM, beside the phases of a write.
constexpr uint32_t kWriteSingle = 3;
constexpr uint32_t kUpdateChecksum = 4;

// As a default argument __builtin_FUNCTION() gives the name of the caller, not TraceEntry.
void TraceEntry(const char* function = __builtin_FUNCTION()) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s.\n", function);
}

// ---- Admin commands. A `block` is a descriptor with room for `length` bytes of data behind it.

VEK_STATUS WaitUntilIdle(VEK_ADAPTER_HANDLE handle) {
    return VekTraceFailure(_VekBrenqBaseDriverWaitUntilReady(handle), kAdminTrace,
                           "Error - previous operation was not completed.\n");
}

VEK_STATUS PassBlock(VEK_ADAPTER_HANDLE handle, const brenq_aq_desc* block, uint16_t length) {
    const auto send = [&] {
        VekDebugPrint(kAdminTrace, "Send AQ command 0x%04X via Base Driver, data length: 0x%d.\n",
                      block->opcode, length);
        return VekBaseDriverSendAdminCommand(handle, block, sizeof *block + length);
    };
    return VekTraceFailure(_VekBrenqBaseDriverRetry(send, kAdminTries, kAdminPauseMs), kAdminTrace,
                           "Error - Can't execute AQ command via Base Driver.\n");
}

// Overwrites the block, datalen included. Length 0 fetches the bare descriptor.
VEK_STATUS FetchBlock(VEK_ADAPTER_HANDLE handle, brenq_aq_desc* block, uint16_t length) {
    return _VekBrenqBaseDriverRetry(
        [&] { return VekBaseDriverGetAdminWriteBack(handle, block, sizeof *block + length); },
        kAdminTries, kAdminPauseMs);
}

// The descriptor alone comes first: it tells how much data there is to fetch.
VEK_STATUS FetchAnswer(VEK_ADAPTER_HANDLE handle, brenq_aq_desc* block, uint16_t length) {
    const VEK_STATUS status =
        VekTraceFailure(FetchBlock(handle, block, 0), kAdminTrace,
                        "Error - Can't read write-back AQ descriptor via Base Driver.\n");
    if (status != VEK_SUCCESS) return status;
    // The block has room for what was sent and no more: after 16 bytes an answer of 64 is fetched
    // as 16.
    length = std::min(length, block->datalen);
    VekDebugPrint(
        kAdminTrace,
        "Get AQ command 0x%04X writeback-descriptor via Base Driver, data length: 0x%d.\n",
        block->opcode, length);
    // The descriptor is fetched once more, as the data comes behind it in the same transfer.
    return VekTraceFailure(
        FetchBlock(handle, block, length), kAdminTrace,
        "Error - Can't read write-back AQ descriptor with data via Base Driver.\n");
}

// A step runs only if those before it succeeded, and the first failure is returned. The idle check
// comes first so that the command and its write-back do not mix with an earlier operation.
VEK_STATUS Exchange(VEK_ADAPTER_HANDLE handle, brenq_aq_desc* block, uint16_t length, bool wait) {
    VEK_STATUS status = WaitUntilIdle(handle);
    if (status == VEK_SUCCESS) status = PassBlock(handle, block, length);
    if (status == VEK_SUCCESS && wait) status = WaitUntilIdle(handle);
    if (status == VEK_SUCCESS) status = FetchAnswer(handle, block, length);
    return status;
}

// ---- The shadow RAM

VEK_STATUS RefuseParameter() {
    return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_EEPROM, "Error: Invalid parameter.\n");
}

VEK_STATUS CheckRange(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t count,
                      const char* message = "Error: Offset is beyond Eeprom limit.\n") {
    uint32_t size = 0;
    if (VekGetEepromSize(handle, &size) != VEK_SUCCESS) {
        return VekTraceFailure(VEK_EEPROM_SIZE_INCORRECT, VEK_TRACE_EEPROM,
                               "Error: Can not retrieve Eeprom size.\n");
    }
    // Added in 64 bits: word 0xFFFFFFFF with a count of 1 would otherwise wrap to 0 and pass.
    if (uint64_t{word} + count <= size) return VEK_SUCCESS;
    return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_EEPROM, "%s", message);
}

// Success means that the driver took the request; callers wait for completion themselves.
VEK_STATUS WriteWord(VEK_ADAPTER_HANDLE handle, uint32_t command, uint32_t word, uint16_t value) {
    return _VekBrenqBaseDriverRetry(
        [&] { return VekBaseDriverWriteNvm(handle, command, word, value); });
}

}  // namespace

// `length` is the size of the data going in and the firmware's datalen coming out, which may be
// more than was copied. If the exchange itself fails, descriptor, buffer and length stay as they
// were.
VEK_STATUS _VekBrenqBaseDriverSendAdminCommand(VEK_ADAPTER_HANDLE handle, brenq_aq_desc* descriptor,
                                               void* buffer, uint16_t* length, bool wait) {
    const uint16_t sent = *length;
    if (sent != 0 && buffer == nullptr) return VEK_INVALID_PARAMETER;
    auto* block = static_cast<brenq_aq_desc*>(VekAllocateMemory(sizeof *descriptor + sent));
    if (block == nullptr) {
        return VekTraceFailure(
            VEK_ALLOCATION_FAILED, kAdminTrace,
            "Error - Can't allocate memory for AQ descriptor buffer for communication "
            "with Base Driver.\n");
    }
    *block = *descriptor;
    block->datalen = sent;
    if (sent != 0) std::memcpy(block + 1, buffer, sent);

    VEK_STATUS status = Exchange(handle, block, sent, wait);
    if (status == VEK_SUCCESS) {
        *descriptor = *block;
        *length = block->datalen;
        // The smaller of the two: 16 bytes sent and 4 answered change the first 4, and the rest of
        // the buffer stays.
        if (sent != 0) std::memcpy(buffer, block + 1, std::min(sent, block->datalen));
        // The driver did its part but the firmware reported an error; the outputs are already
        // written, so the caller can read retval.
        if (block->retval != 0) status = VEK_ADMINQ_COMMAND_FAILED;
    }
    VekFreeMemory(block);
    return status;
}

VEK_STATUS _VekBrenqBaseDriverReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                           uint16_t* value) {
    TraceEntry();
    if (value == nullptr) return RefuseParameter();
    const VEK_STATUS status =
        CheckRange(handle, word, 1, "Error: Offset is beyond Eeprom/Shadow RAM limit.\n");
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqBaseDriverRetry([&] { return VekBaseDriverReadEeprom16(handle, word, value); });
}

VEK_STATUS _VekBrenqBaseDriverReadEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                                 uint32_t word_count, uint16_t* buffer) {
    TraceEntry();
    if (buffer == nullptr || word_count == 0) return RefuseParameter();
    const VEK_STATUS status = CheckRange(handle, word, word_count);
    if (status != VEK_SUCCESS) return status;
    // Flash modules are addressed in bytes: 3 words from word 0x10 become 6 bytes from 0x20.
    return _VekBrenqBaseDriverReadFlashModule(
        handle, VEK_FLASH_MODULE_SHADOW_RAM, word * sizeof *buffer,
        reinterpret_cast<uint8_t*>(buffer), word_count * sizeof *buffer);
}

VEK_STATUS _VekBrenqBaseDriverWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                            uint16_t value) {
    TraceEntry();
    VEK_STATUS status = CheckRange(handle, word, 1);
    if (status != VEK_SUCCESS) return status;
    status = WriteWord(handle, kWriteSingle, word, value);
    // Both arguments are evaluated, so the wait runs even after a failed write; the write's
    // failure then takes precedence.
    return VekFirstFailure(status, _VekBrenqBaseDriverWaitUntilComplete(handle));
}

// Two rounds, each a request and a wait: the checksum word is written first, then the update
// command is given. The update may not start while the write is still under way, so a failed wait
// ends the function.
VEK_STATUS _VekBrenqBaseDriverUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    TraceEntry();
    const uint16_t total = BRENQ_NVM_CHECKSUM_TOTAL;
    VEK_STATUS status =
        WriteWord(handle, BRENQ_BASE_DRIVER_FURTHER_WRITE, BRENQ_NVM_WORD_CHECKSUM, total);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Timeout while sending IOCLT.\n");
    }
    status = _VekBrenqBaseDriverWaitUntilComplete(handle);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Waiting for completion timeout.\n");
    }
    status = _VekBrenqBaseDriverRetry([&] {
        return VekBaseDriverNvmCommand(handle, kUpdateChecksum, BRENQ_NVM_MODULE_SHADOW_RAM, 0,
                                       &total, 1);
    });
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Can't update EEPROM checksum.\n");
    }
    return VekTraceFailure(_VekBrenqBaseDriverWaitUntilComplete(handle), VEK_TRACE_FLASH,
                           "Error: Waiting for checksum update completion timeout.\n");
}

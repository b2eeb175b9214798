/*
 * Tests the non-volatile memory of a port: its checksum and configuration, writes to it, commits
 * of the shadow RAM and the registers loaded from it. The EEPROM test goes from reading to writing
 * and starts the write test only when the earlier checks pass and the memory is a shadow RAM. The
 * write test changes a real word and must put it back, and the shadow RAM test commits twice, so
 * the active bank ends where it began. Helpers below return plain verdicts, which the tests turn
 * into statuses and trace text.
 */
#include "module3/diagnostics/lorvex_nvm_tests.h"

#include "entry/test_frame.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/v344/lorvex_V344_eeprom.h"
#include "module3/lorvex_adapter.h"

namespace {

constexpr uint32_t CONTROL_WORD = 0;
constexpr BIT_FIELD CONTROL_SIGNATURE = Bits(7, 6);
constexpr uint32_t VALID_SIGNATURE = 1;
constexpr uint32_t PXE_WORD = 0x30;

constexpr uint32_t EEC_SECOND_BANK = 1u << 25;

// The mask contains FWSM_AUTOLOADED, so comparing the masked value with it asks for that bit set
// and the other masked bits clear.
constexpr uint32_t FWSM_AUTOLOAD_BITS = 0x0DF8'8040;
constexpr uint32_t FWSM_AUTOLOADED = 0x8000;
constexpr uint32_t FWRESETCNT = 0x15F40;

constexpr uint16_t kTestValue = 0xDEAD;
constexpr uint32_t kWriteSettleMs = 100;
constexpr uint32_t kOtherPortLoadUs = 100;

// A read that stores nothing gives 0, so the bit tests built on it see a clear bit.
uint32_t ReadRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint32_t value = 0;
    (void)VekReadMacRegister32(handle, offset, &value);
    return value;
}

// The offset of EEC comes from the register table of the hardware object, as it is not the same
// constant for all MACs.
bool IsEecBitSet(VEK_ADAPTER_HANDLE handle, uint32_t bit) {
    return (ReadRegister(handle, _VekLorvexHw(handle)->mac_regs->eec) & bit) != 0;
}

VEK_STATUS Fail(TULM_STATUS status, const char* text) {
    return VekTraceFailure(_TulmMakeStatus(status), TULM_TRACE_TEST_ERROR, "%s", text);
}

VEK_STATUS CheckConfiguration(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS size_word = VekVerifyEepromSizeWord(handle);
    // A MAC without a size word is no failure, so VEK_NOT_IMPLEMENTED goes on to the next check;
    // any other error ends here.
    if (size_word != VEK_SUCCESS && size_word != VEK_NOT_IMPLEMENTED) {
        return Fail(TULM_EEPROM_UNCONFIGURED,
                    "EEPROM configuration check failed (size word failed)\n");
    }
    uint16_t control = 0;
    (void)VekReadEeprom16(handle, CONTROL_WORD, &control);
    if (GetBits(control, CONTROL_SIGNATURE) == VALID_SIGNATURE) return VEK_SUCCESS;
    return Fail(TULM_EEPROM_UNCONFIGURED,
                "EEPROM configuration check failed (word 0x0A had invalid siguature bits 15:14)\n");
}

// A clear presence bit gets a second reading 100 microseconds later, because the other port may be
// loading from the same EEPROM. Only two clear readings in a row fail.
VEK_STATUS CheckPresence(VEK_ADAPTER_HANDLE handle) {
    if (IsEecBitSet(handle, LORVEX_EEC_PRESENT)) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Hardware does not believe EEPROM is present/valid in EEC bit 8.\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Delaying and rereading the EEC register again in case other port is in EEPROM "
                  "autoload.\n");
    VekDelayMicroseconds(kOtherPortLoadUs);
    if (IsEecBitSet(handle, LORVEX_EEC_PRESENT)) return VEK_SUCCESS;
    return Fail(TULM_EEPROM_TEST_FAILED,
                "Hardware does not believe EEPROM is present/valid in EEC bit 8. Failing test\n");
}

// The word is read back from the shadow RAM, so only the checksum update tells whether it has
// reached the flash.
bool StorePxeWord(VEK_ADAPTER_HANDLE handle, uint16_t value, uint16_t* read_back) {
    const VEK_STATUS written = VekWriteEeprom16(handle, PXE_WORD, value);
    // The checksum is updated after the write so that it takes in the new word. This also runs
    // when the write failed, and both results are judged only at the end.
    const VEK_STATUS committed = VekUpdateEepromChecksum(handle);
    VekDelayMilliseconds(kWriteSettleMs);
    *read_back = 0;
    // All four conditions must hold. The read stands first so that read_back is filled for the
    // caller's trace even when the write or the commit failed.
    return VekReadEeprom16(handle, PXE_WORD, read_back) == VEK_SUCCESS && *read_back == value &&
           written == VEK_SUCCESS && committed == VEK_SUCCESS;
}

bool IsFirmwareValid(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Shadow RAM test: Verifying firmware status.");
    // Starts as corrupted, so firmware counts as valid only when the query both succeeds and sets
    // this to 0.
    uint32_t corrupted = 1;
    return VekGetFirmwareStatus(handle, &corrupted) == VEK_SUCCESS && corrupted == 0;
}

bool Commit(VEK_ADAPTER_HANDLE handle, const char* turn, bool expect_second_bank) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Shadow RAM test: Commiting Shadow RAM for the %s time.\n",
                  turn);
    if (lorvex_update_flash_V344(_VekLorvexHw(handle)) != LORVEX_SUCCESS) return false;
    // A commit should move the active image to the other bank. A bank that did not change only
    // gives a warning; the return value depends on the flash update alone.
    if (IsEecBitSet(handle, EEC_SECOND_BANK) != expect_second_bank) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Shadow RAM test warning: Shadow RAM bank haven't changed for %s commit!\n",
                      turn);
    }
    return true;
}

}  // namespace

VEK_STATUS _TulmLorvexTestEeprom(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint32_t words = 0;
    (void)VekGetEepromSize(handle, &words);  // sets the access up
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Verifying EEPROM Checksum\n");
    const bool valid = _VekLorvexIsEepromChecksumValid(handle);
    (void)VekVerifyManageabilityChecksums(handle, nullptr, 0);
    if (!valid) return _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "EEPROM Checksum check passed\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Validating EEPROM size word and signature where applicable\n");
    VEK_STATUS status = CheckConfiguration(handle);
    // Presence is checked only after a good configuration, so the first failure is the one
    // reported.
    if (status == VEK_SUCCESS) status = CheckPresence(handle);

    const VEK_EEPROM_INFO* eeprom = VekGetEepromInfoStructure(handle);
    // This comes before the return of status, so missing EEPROM info replaces an earlier
    // configuration failure.
    if (eeprom == nullptr) return Fail(TULM_EEPROM_TEST_FAILED, "Failed to read EEPROM info\n");
    // Other kinds of memory end here with the result of the read-only checks and are not written
    // to.
    if (status != VEK_SUCCESS || eeprom->Kind != VEK_EEPROM_KIND_SHADOW_RAM) return status;
    return _TulmLorvexTestEepromWrite(adapter);
}

VEK_STATUS _TulmLorvexTestEepromWrite(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY,
                  "Entering _TulmLorvexTestEepromWrite to test EEPROM writes for QNV\n");
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const VEK_STATUS failed = _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
    uint16_t original = 0;
    // Without the old word there would be nothing to restore, so the test stops before it writes.
    if (VekReadEeprom16(handle, PXE_WORD, &original) != VEK_SUCCESS) return failed;

    VEK_STATUS status = VEK_SUCCESS;
    uint16_t read = 0;
    if (!StorePxeWord(handle, kTestValue, &read)) {
        // No return here: the original word must be put back whether or not the test value was
        // stored. The status waits until then.
        status = VekTraceFailure(failed, TULM_TRACE_TEST_ERROR,
                                 "Eeprom write test failed. Wrote 0x%04x and read 0x%04x\n",
                                 kTestValue, read);
    }
    // A good restore leaves the verdict of the test value in force, which may still be a failure.
    if (StorePxeWord(handle, original, &read)) return status;
    (void)StorePxeWord(handle, original, &read);  // one lost request must not cost the old word
    // Fails even if the second attempt has worked, since the first restore was lost. The value
    // read shown here is that of the second attempt.
    return VekTraceFailure(failed, TULM_TRACE_TEST_ERROR,
                           "Eeprom write test failed. Wrote 0x%04x and read 0x%04x. Eeprom PXE "
                           "word 0x%04x may be corrupted.\n",
                           original, read, PXE_WORD);
}

VEK_STATUS _TulmLorvexTestShadowRam(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    // The comparison relies on the order of the MAC types: V344 and those before it skip the
    // firmware check.
    if (VekGetMacType(handle) > VEK_MAC_V344 && !IsFirmwareValid(handle)) {
        return Fail(TULM_FLASH_TEST_FAILED,
                    "Shadow RAM test failed: Flash not present or not valid!\n");
    }
    // An earlier commit must be finished before the bank is read, or the bit could still change
    // and upset the expectations below.
    if (lorvex_poll_flash_update_done_V344(_VekLorvexHw(handle)) != LORVEX_SUCCESS) {
        return Fail(TULM_FLASH_TEST_FAILED,
                    "Shadow RAM test failed: Previous ShadowRAM commit failed!\n");
    }
    // With the bit clear at the start, the first commit should set it and the second should clear
    // it again.
    const bool in_second_bank = IsEecBitSet(handle, EEC_SECOND_BANK);
    // A failed first commit ends the test, so the second, whose expected bank builds on it, is not
    // tried.
    if (!Commit(handle, "first", !in_second_bank)) {
        return Fail(TULM_FLASH_TEST_FAILED,
                    "Shadow RAM test failed: First Shadow RAM commit failed!\n");
    }
    if (!Commit(handle, "second", in_second_bank)) {
        return Fail(TULM_FLASH_TEST_FAILED,
                    "Shadow RAM test failed: Second Shadow RAM commit failed!\n");
    }
    return VEK_SUCCESS;
}

VEK_STATUS _TulmLorvexTestNvmAutoload(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    // Any other MAC is reported as not supported, not as passed.
    if (VekGetMacType(handle) != VEK_MAC_V345EM_X) return _TulmMakeStatus(TULM_TEST_NOT_SUPPORTED);
    const VEK_STATUS failed = _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
    const uint32_t firmware = ReadRegister(handle, _VekLorvexHw(handle)->mac_regs->firmware_status);
    // A reading of 0x00008001 passes, because bit 0 is outside the mask; 0x00008040 fails, because
    // bit 6 is inside it and must be clear.
    if ((firmware & FWSM_AUTOLOAD_BITS) != FWSM_AUTOLOADED) {
        return VekTraceFailure(failed, TULM_TRACE_TEST_ERROR,
                               "FWSM register autoload failed! Read: 0x%08x!\n", firmware);
    }
    const uint32_t resets = ReadRegister(handle, FWRESETCNT);
    // Exactly one is accepted, so both 0 and 2 fail.
    if (resets == 1) return VEK_SUCCESS;
    return VekTraceFailure(failed, TULM_TRACE_TEST_ERROR,
                           "FWRESETCNT register autoload failed! Expected 1, Read: 0x%08x!\n",
                           resets);
}

#include "module5/diagnostics/brenq_firmware_tests.h"

#include "adapter.h"
#include "entry/test_frame.h"
#include "module5/brenq_adapter.h"
#include "module5/brenq_life_cycle.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_adminq.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_self_checks.h"
#include "vek/registers.h"

namespace {

// ---- Banks

constexpr BIT_FIELD CONTROL_WORD_SIGNATURE = Bits(7, 6);
constexpr uint16_t kValidSignature = 1;

bool ReadActiveBank(VEK_ADAPTER_HANDLE handle, uint32_t* bank) {
    uint16_t control = 0;
    if (VekReadFlash16(handle, 0, &control) != VEK_SUCCESS) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "ERROR - failed to read first basic bank control word\n");
        return false;
    }
    *bank = GetBits(control, CONTROL_WORD_SIGNATURE) == kValidSignature ? 0 : 1;
    return true;
}

bool FailShadowRam(const char* reason) {
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Shadow RAM test failed: %s\n", reason);
    return false;
}

bool CommitsToBank(VEK_ADAPTER_HANDLE handle, uint32_t expected) {
    if (VekUpdateEepromChecksum(handle) != VEK_SUCCESS) {
        return FailShadowRam("Update SW XSum failed!");
    }
    uint32_t bank = 0;
    if (!ReadActiveBank(handle, &bank)) return false;
    return bank == expected || FailShadowRam("ShadowRAM commit failed!");
}

bool CommitsToBothBanks(VEK_ADAPTER_HANDLE handle) {
    uint32_t firmware = 0;
    // A commit would store a fresh checksum over damaged contents, and so hide the damage.
    if (VekGetFirmwareStatus(handle, &firmware) != VEK_SUCCESS || firmware != 0 ||
        VekVerifyEepromChecksum(handle) != VEK_SUCCESS) {
        return FailShadowRam("Flash not present or not valid!");
    }
    uint32_t first = 0;
    return ReadActiveBank(handle, &first) && CommitsToBank(handle, 1 - first) &&
           CommitsToBank(handle, first);
}

// ---- Auto-load structures

constexpr uint32_t kGlobalResetPointer = 0x3B;
constexpr uint32_t kCoreResetPointer = 0x3C;
constexpr uint32_t kToleratedMismatches = 24;

// A record begins with two words of these fields and a third, its argument.
constexpr BIT_FIELD RECORD_REGISTER = Bits(31, 4);
constexpr BIT_FIELD RECORD_TYPE = Bits(3, 0);
constexpr uint32_t kOneRegister = 1, kRegisterRun = 2, kBlock = 3, kBlockWithIndexes = 4;
constexpr BIT_FIELD ARGUMENT_COUNT = Bits(15, 5);
constexpr BIT_FIELD ARGUMENT_RUN_STRIDE = Bits(4, 3);
constexpr BIT_FIELD ARGUMENT_BLOCK_STRIDE = Bits(2, 0);
constexpr uint32_t kStrides[] = {4, 0x20, 0x80, 0, 2, 4, 8, 0x10};

// After a word that could not be read, Status says so and nothing more is read.
struct AUTO_LOAD_WALK {
    VEK_ADAPTER_HANDLE Handle;
    uint32_t Word;
    VEK_STATUS Status = VEK_SUCCESS;
    uint32_t Mismatches = 0;
    uint32_t InRegister = 0;  // the last pair that was compared
    uint32_t InNvm = 0;

    uint32_t Next() {
        uint16_t value = 0;
        if (Status == VEK_SUCCESS) Status = VekReadEeprom16(Handle, Word, &value);
        if (Status == VEK_SUCCESS) ++Word;
        return value;
    }
    uint32_t WithNextAbove(uint32_t low) { return Next() << 16 | low; }

    bool Differs(uint32_t offset, uint32_t expected) {
        if (Status != VEK_SUCCESS) return false;
        InNvm = expected;
        const bool differs =
            VekReadMacRegister32(Handle, offset, &InRegister) != VEK_SUCCESS || InRegister != InNvm;
        Mismatches += differs;
        return differs;
    }
};

void CheckRun(AUTO_LOAD_WALK& walk, uint32_t offset, uint32_t words, uint32_t stride) {
    for (uint32_t i = 0; i < words && walk.Status == VEK_SUCCESS; i += 2, offset += stride) {
        if (!walk.Differs(offset, walk.WithNextAbove(walk.Next()))) continue;
        VekDebugPrint(
            TULM_TRACE_TEST_ERROR,
            "ERROR: auto load (%d) structure offset 0x%X to reg 0x%X. CSR: 0x%X != NVM: 0x%X\n", i,
            walk.Word, offset, walk.InRegister, walk.InNvm);
    }
}

void CheckRecord(AUTO_LOAD_WALK& walk) {
    const uint32_t header = walk.WithNextAbove(walk.Next());
    const uint32_t argument = walk.Next();
    const uint32_t offset = GetBits(header, RECORD_REGISTER);
    const uint32_t words = 2 * GetBits(argument, ARGUMENT_COUNT);
    const uint32_t block = words * kStrides[GetBits(argument, ARGUMENT_BLOCK_STRIDE)];
    switch (GetBits(header, RECORD_TYPE)) {
        case kOneRegister:
            walk.Differs(offset, walk.WithNextAbove(argument));
            break;
        case kRegisterRun:
            CheckRun(walk, offset, words, kStrides[GetBits(argument, ARGUMENT_RUN_STRIDE)]);
            break;
        case kBlock:
            walk.Word += block;
            break;
        case kBlockWithIndexes:
            walk.Word += block + 2 * words;
            break;
    }
}

// ---- The admin queue

constexpr uint16_t kEchoOpcode = 0x0803;
constexpr uint32_t kRingEntries = 2;
constexpr uint32_t kPhases = 2;
constexpr uint32_t kEventPollMs = 100;
constexpr uint32_t kEventWaitMs = 80'000;

bool IsEchoed(brenq_hw* hw, uint32_t cookie) {
    brenq_aq_desc command;
    brenq_init_aq_descriptor(&command, kEchoOpcode);
    command.cookie_low = cookie;
    if (brenq_send_aq_command(hw, &command, nullptr, 0, nullptr) != BRENQ_SUCCESS) return false;

    brenq_arq_event event{};
    const bool arrived =
        VekPoll(POLL_ORDER::READ_THEN_PAUSE, kEventWaitMs / kEventPollMs, kEventPollMs * 1000, [&] {
            event = {};
            (void)brenq_arq_receive_element(hw, &event, nullptr);
            return event.desc.opcode == kEchoOpcode;
        });
    return arrived && event.desc.retval == 0 && event.desc.cookie_low == cookie;
}

template <typename Work>
bool PassesOnSmallRings(VEK_ADAPTER_HANDLE handle, Work passes) {
    const bool passed = VekInitializeAdminQ(handle, kRingEntries) == VEK_SUCCESS &&
                        _VekBrenqWithToolsAdminQ(handle, [&] {
                            return passes() ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED;
                        }) == VEK_SUCCESS;
    (void)VekStopAdminQ(handle);
    return passed;
}

VEK_STATUS RunAdminQueuePhases(VEK_ADAPTER_HANDLE handle) {
    brenq_hw* hw = _VekBrenqHw(handle);
    const auto tells_version = [&] {
        uint32_t build;
        uint16_t versions[4];
        return brenq_aq_get_firmware_version(hw, &build, &versions[0], &versions[1], &versions[2],
                                             &versions[3]) == BRENQ_SUCCESS;
    };
    if (!PassesOnSmallRings(handle, tells_version)) {
        return VekTraceFailure(VEK_ADMINQ_COMMAND_FAILED, TULM_TRACE_TEST_ERROR,
                               "ERROR: Reading FW version failed");
    }
    for (uint32_t phase = 1; phase <= kPhases; ++phase) {
        const auto echoes_all = [&] {
            for (uint32_t i = 0; i < phase * kRingEntries; ++i) {
                if (!IsEchoed(hw, phase)) return false;
            }
            return true;
        };
        if (PassesOnSmallRings(handle, echoes_all)) continue;
        return VekTraceFailure(VEK_ADMINQ_COMMAND_FAILED, TULM_TRACE_TEST_ERROR,
                               "ERROR: AQ Loopback phase %d test failed", phase);
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmBrenqTestEeprom(TULM_ADAPTER_NODE* adapter) {
    const VEK_STATUS failed = _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
    VekTraceEntry();
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekStopAdapter(handle);
    return _VekBrenqRunFirmwareCommand(handle, failed,
                                       [&] { return brenq_diag_test_eeprom(_VekBrenqHw(handle)); });
}

VEK_STATUS _TulmBrenqTestShadowRam(TULM_ADAPTER_NODE* adapter) {
    const VEK_STATUS failed = _TulmMakeStatus(TULM_FLASH_TEST_FAILED);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Shadow RAM test: Verifying firmware status.");
    return CommitsToBothBanks(adapter->VekHandle) ? VEK_SUCCESS : failed;
}

VEK_STATUS _TulmBrenqVerifyNvmAutoLoadModule(VEK_ADAPTER_HANDLE handle, uint32_t pointer_word) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s: for module offset 0x%X\n", __func__, pointer_word);
    uint16_t start = 0;
    const VEK_STATUS read = VekReadEeprom16(handle, pointer_word, &start);
    if (read != VEK_SUCCESS) return read;

    AUTO_LOAD_WALK walk{handle, start};
    const uint32_t end = start + walk.Next();
    while (walk.Word < end && walk.Status == VEK_SUCCESS) CheckRecord(walk);
    if (walk.Status == VEK_SUCCESS && walk.Mismatches > kToleratedMismatches) {
        walk.Status = _TulmMakeStatus(TULM_NVM_AUTOLOAD_FAILED);
    }
    return VekTraceFailure(walk.Status, TULM_TRACE_TEST_ERROR,
                           "ERROR: auto load structure offset 0x%X. CSR: 0x%X != NVM: 0x%X\n",
                           walk.Word, walk.InRegister, walk.InNvm);
}

VEK_STATUS _TulmBrenqVerifyNvmAutoLoad(VEK_ADAPTER_HANDLE handle, uint32_t reset_kind) {
    if (reset_kind != BRENQ_RESET_GLOBAL && reset_kind != BRENQ_RESET_CORE) {
        return VEK_INVALID_PARAMETER;
    }
    return _TulmBrenqVerifyNvmAutoLoadModule(
        handle, reset_kind == BRENQ_RESET_GLOBAL ? kGlobalResetPointer : kCoreResetPointer);
}

VEK_STATUS _TulmBrenqTestResetAndCheckNvmAutoLoad(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", __func__);
    const VEK_STATUS reset = _VekBrenqPerformHardwareReset(adapter->VekHandle, BRENQ_RESET_GLOBAL);
    if (reset != VEK_SUCCESS) {
        return VekTraceFailure(reset, TULM_TRACE_TEST_ERROR, "ERROR: Reset (0x%X) falied.\n",
                               BRENQ_RESET_GLOBAL);
    }
    return VekTraceFailure(_TulmBrenqVerifyNvmAutoLoad(adapter->VekHandle, BRENQ_RESET_GLOBAL),
                           TULM_TRACE_TEST_ERROR, "ERROR: Autoload verification failed.\n");
}

VEK_STATUS _TulmBrenqTestAdminQueue(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting Admin Queue test");
    (void)VekStopAdminQ(adapter->VekHandle);
    const VEK_STATUS status = RunAdminQueuePhases(adapter->VekHandle);
    (void)VekResetAdapter(adapter->VekHandle);
    return status;
}

// The register, MSI-X and flash tests of the switch's host interface. Registers are numbered by
// 32-bit words.
#include <initializer_list>

#include "engine/test_steps.h"
#include "module6/diagnostics/jorsk_tests.h"
#include "scripts/register_script.h"
#include "tulm/test_support.h"
#include "vek/pci.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t QUEUES = 256;
// Counted in registers, not bytes: the transmit length of queue 3 is register 0x8002 + 3 * 64 =
// 0x80C2.
constexpr uint32_t QUEUE_STRIDE = 64;

// Each mask goes into the script with both the write and the compare. 0xFFFF'FF80 leaves out the
// low seven bits, and 0x000F'FF80 the top twelve as well.
constexpr struct {
    uint32_t Register;  // of queue 0
    uint32_t Mask;
} kQueueRegisters[] = {
    {0x8001, 0xFFFF'FFFF},  // transmit ring: base, high half
    {0x8000, 0xFFFF'FF80},  // low half
    {0x8002, 0x000F'FF80},  // length
    {0x4001, 0xFFFF'FFFF},  // receive ring: base, high half
    {0x4000, 0xFFFF'FF80},  // low half
    {0x4002, 0x000F'FF80},  // length
    {0x400E, 0x0000'FFFF},  // the receive queue's port
    {0x800D, 0x0000'FFFF},  // the transmit queue's
};
// The two are complements, so between them each bit inside a mask is tried as 0 and as 1.
constexpr uint32_t kPatterns[] = {0xAAAA'AAAA, 0x5555'5555};

constexpr uint32_t CONTROL = 0;
constexpr uint32_t CAUSE_MASKS = 7;
constexpr uint32_t CAUSES_MASKED = 0x5555'5555;
constexpr uint32_t TRANSMIT_INTERRUPT = 0x8008;  // these two of queue 0
constexpr uint32_t RECEIVE_INTERRUPT = 0x4008;
constexpr uint32_t QUEUE_INTERRUPT_OFF = 0x300;

constexpr uint32_t VECTORS = 256;
constexpr uint32_t VECTOR_TABLE = 0x1'1000;
constexpr uint32_t VECTOR_STRIDE = 4;
// Word offsets inside one table entry, in the order that PCI lays down for MSI-X. The entry of
// vector 5 starts at 0x1'1000 + 4 * 5 = 0x1'1014, and its control word is 0x1'1017.
constexpr uint32_t ADDRESS_LOW = 0, ADDRESS_HIGH = 1, MESSAGE_DATA = 2, VECTOR_CONTROL = 3;
constexpr uint32_t VECTOR_MASKED = 1;

constexpr uint32_t VECTOR_CHOICE = 0x1'2000;
// Vector numbers stay below 256 and so never touch this bit: vector 5 is written as 0x405.
constexpr uint32_t VECTOR_CHOSEN = 0x400;  // beside the vector's number
constexpr uint32_t TRIGGER_COUNT = 768;
constexpr uint32_t TRIGGERS = 0x1'2400;
constexpr uint32_t TRIGGER_SEND = 0x9000'0000;

// The message control register is the upper half of that dword, which makes its bit 15 bit 31
// here.
constexpr uint32_t MSIX_ENABLE = 0x8000'0000;  // in the capability's first dword

// Must not be 0, the value the memory word is given before the trigger, or the poll would see a
// message at once.
constexpr uint32_t kMessage = 0xDEAD'BEAF;
// The first read comes before any pause, so eleven reads spread over about 100 microseconds.
constexpr uint32_t kMessagePolls = 11;
constexpr uint32_t kMessagePollUs = 10;

// Bytes of the flash.
constexpr uint32_t ACTIVE_POINTER = 1;
constexpr uint32_t BANK_FLAGS = 11;
constexpr BIT_FIELD ACTIVE_BANK = Bits(0, 0);
constexpr uint32_t BANK_POINTERS[] = {21, 25};
// Pointers are read as 32 bits, but only the low 24 are compared; the top eight belong to
// something else or to nothing and must not decide the result.
constexpr BIT_FIELD POINTER = Bits(23, 0);

// Each write is followed directly by its compare, before the next pattern replaces the value. That
// makes 256 queues * 8 registers * 2 patterns * 2 operations = 8192 lines, numbered from 1. It
// gives up at the first line that cannot be added and leaves the partial script for the caller to
// free.
VEK_STATUS BuildRegisterScript(TULM_ADAPTER_NODE* adapter) {
    uint32_t line = 0;
    for (uint32_t queue = 0; queue < QUEUES; ++queue) {
        for (const auto& row : kQueueRegisters) {
            for (const uint32_t pattern : kPatterns) {
                for (const uint32_t operation : {TULM_SCRIPT_WRITE, TULM_SCRIPT_COMPARE}) {
                    const VEK_STATUS status = _TulmAddRegisterScriptLine(
                        adapter, operation, TULM_MEMORY_CSR, row.Register + QUEUE_STRIDE * queue,
                        pattern, row.Mask, ++line);
                    if (status != VEK_SUCCESS) return status;
                }
            }
        }
    }
    return VEK_SUCCESS;
}

// Drops the status of the write, so a failed one shows only in its effect, such as a message that
// does not arrive.
void Write(const TULM_ADAPTER_NODE* adapter, uint32_t reg, uint32_t value) {
    (void)VekWriteMacRegister32(adapter->VekHandle, reg, value);
}

// What the caller needs to undo SwitchMsixOn: which configuration dword was changed, and its
// content before that.
struct MSIX_SWITCH {
    uint32_t Dword = 0;
    uint32_t Before = 0;
};

VEK_STATUS SwitchMsixOn(const TULM_ADAPTER_NODE* adapter, const char* test, MSIX_SWITCH* control) {
    uint32_t vectors = 0, table_offset = 0, capability = 0;
    uint64_t table_address = 0;
    uint8_t found = 0;
    if (VekGetMsixInformation(adapter->VekHandle, &vectors, &table_address, &table_offset,
                              &capability, &found) != VEK_SUCCESS ||
        found != 1) {
        return VekTraceFailure(TULM_INTERRUPT_TEST_FAILED, TULM_TRACE_TEST_ERROR,
                               "%s: Could not find MSIx capability\n", test);
    }
    // The capability is a byte offset while the configuration calls count dwords: 0xB0 becomes
    // 0x2C. The old content has to be read before the write below replaces it.
    control->Dword = capability / 4;
    (void)VekReadPciConfig32(adapter->Location, control->Dword, &control->Before);
    // The enable bit is written alone, not merged into the old value. This clears the function
    // mask bit next to it, which would hold back all vectors whatever their own mask bits say.
    if (VekWritePciConfig32(adapter->Location, control->Dword, MSIX_ENABLE) != VEK_SUCCESS) {
        return VekTraceFailure(TULM_INTERRUPT_TEST_FAILED, TULM_TRACE_TEST_ERROR,
                               "%s: Failed to write to PCI config space\n", test);
    }
    return VEK_SUCCESS;
}

// Tries the vector twice, unmasked and then masked. The unmasked pass comes first because silence
// from a masked vector proves something only if the same vector has been seen to deliver.
VEK_STATUS TestVector(TULM_ADAPTER_NODE* adapter, uint32_t vector, const char* test) {
    const auto fail = [&](VEK_STATUS status, const char* state) {
        return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                               "%s: MSIx Interrupt Test (vector %s): Failed. (Vector: %d)\n", test,
                               state, vector);
    };
    VEK_STATUS status = _TulmJorskTestAdapterMsiXSingleInterrupt(adapter, vector, true);
    if (status != VEK_SUCCESS) return fail(status, "enabled");
    status = _TulmJorskTestAdapterMsiXSingleInterrupt(adapter, vector, false);
    // Here the failure is the result wanted: the mask held the message back. If the message came,
    // VEK_SUCCESS is turned into TULM_INTERRUPT_TEST_FAILED below; another error, such as
    // VEK_ALLOCATION_FAILED, keeps its status.
    if (status == TULM_INTERRUPT_TEST_FAILED) return VEK_SUCCESS;
    return fail(status != VEK_SUCCESS ? status : TULM_INTERRUPT_TEST_FAILED, "blocked");
}

// Bit 0 of the flags picks the bank whose pointer must equal the active one. With flags of 0x03
// the bit is 1, so the pointer at byte 25 is compared with the one at byte 1. A failed read ends
// the chain and counts as a mismatch.
bool PointsToActiveBank(VEK_ADAPTER_HANDLE handle) {
    uint8_t flags = 0;
    uint32_t active = 0, banks[2] = {};
    return VekReadFlash8(handle, BANK_FLAGS, &flags) == VEK_SUCCESS &&
           VekReadFlash32(handle, ACTIVE_POINTER, &active) == VEK_SUCCESS &&
           VekReadFlash32(handle, BANK_POINTERS[0], &banks[0]) == VEK_SUCCESS &&
           VekReadFlash32(handle, BANK_POINTERS[1], &banks[1]) == VEK_SUCCESS &&
           GetBits(banks[GetBits(flags, ACTIVE_BANK)], POINTER) == GetBits(active, POINTER);
}

}  // namespace

VEK_STATUS _TulmJorskTestAdapterRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                          TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering %s.\n", __func__);
    (void)VekStopAdapter(adapter->VekHandle);
    (void)_TulmFreeRegisterScript(adapter);  // a script that the program loaded must not run too
    // There is no early return from here on. Even after a failed build the partial script is freed
    // and the adapter reset, since the test patterns would otherwise stay in the ring registers.
    VEK_STATUS status = BuildRegisterScript(adapter);
    *failing_register = 0;
    // When the script could not be built, *failing_register stays 0 and only the status tells of
    // the failure.
    if (status == VEK_SUCCESS) {
        status = TulmRunRegisterScript(adapter, failing_register, nullptr, nullptr);
    }
    (void)_TulmFreeRegisterScript(adapter);
    (void)VekResetAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmJorskTestMsiXInterrupts(TULM_ADAPTER_NODE* adapter) {
    (void)_TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
    if (adapter->VekHandle == nullptr) return VEK_INVALID_PARAMETER;
    // The queues' own interrupts are turned off before MSI-X goes on, so that they do not mix with
    // the messages the triggers send.
    for (uint32_t queue = 0; queue < QUEUES; ++queue) {
        Write(adapter, TRANSMIT_INTERRUPT + QUEUE_STRIDE * queue, QUEUE_INTERRUPT_OFF);
        Write(adapter, RECEIVE_INTERRUPT + QUEUE_STRIDE * queue, QUEUE_INTERRUPT_OFF);
    }
    Write(adapter, CAUSE_MASKS, CAUSES_MASKED);
    Write(adapter, VECTOR_CHOICE, VECTOR_CHOSEN);
    MSIX_SWITCH control;
    VEK_STATUS status = SwitchMsixOn(adapter, __func__, &control);
    if (status != VEK_SUCCESS) return status;

    for (uint32_t i = 0; i < TRIGGER_COUNT; ++i) Write(adapter, TRIGGERS + i, TRIGGER_SEND);
    // The first vector that fails ends the loop, and its status is returned after the
    // configuration dword has been put back.
    for (uint32_t vector = 0; vector < VECTORS && status == VEK_SUCCESS; ++vector) {
        status = TestVector(adapter, vector, __func__);
    }
    // With MSI-X on, the function would raise no other interrupt, also for the next program.
    (void)VekWritePciConfig32(adapter->Location, control.Dword, control.Before);
    return status;
}

// An MSI-X message is a plain memory write, so the test points the vector at a word of its own,
// fires the trigger and watches that word; no interrupt handler takes part. MSI-X must already be
// on, as this function does not switch it on itself.
VEK_STATUS _TulmJorskTestAdapterMsiXSingleInterrupt(TULM_ADAPTER_NODE* adapter, uint32_t vector,
                                                    bool enabled) {
    const VEK_STATUS no_message = _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    uint64_t address = 0;
    void* word = VekAllocateDeviceDmaMemory(handle, sizeof kMessage, sizeof kMessage, &address);
    if (word == nullptr) {
        // For a masked vector "no message" would be a pass.
        return VekTraceFailure(enabled ? no_message : VEK_ALLOCATION_FAILED, TULM_TRACE_TEST_ERROR,
                               "%s: Could not allocate DMA memory to save current MSIx vector\n",
                               __func__);
    }
    Write(adapter, VECTOR_CHOICE, vector | VECTOR_CHOSEN);
    // Memory used by an earlier pass may still hold kMessage, which would count as an arrival.
    VekWriteMappedRegister32(word, 0);
    const uint32_t entry = VECTOR_TABLE + VECTOR_STRIDE * vector;
    Write(adapter, entry + ADDRESS_LOW, Low32(address));
    Write(adapter, entry + ADDRESS_HIGH, Low32(address >> 32));
    Write(adapter, entry + MESSAGE_DATA, kMessage);
    // Written after address and data, so the vector is not unmasked while its entry is half
    // filled.
    Write(adapter, entry + VECTOR_CONTROL, enabled ? 0 : VECTOR_MASKED);
    uint32_t unused = 0;
    (void)VekReadMacRegister32(handle, CONTROL, &unused);  // the writes have arrived after this
    Write(adapter, TRIGGERS + vector, TRIGGER_SEND);
    // A masked vector takes the whole wait, because only the time running out shows that nothing
    // came.
    const bool arrived = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kMessagePolls, kMessagePollUs,
                                 [&] { return VekReadMappedRegister32(word) == kMessage; });

    // A late message must find neither half an address nor freed memory.
    Write(adapter, entry + VECTOR_CONTROL, VECTOR_MASKED);
    Write(adapter, entry + ADDRESS_LOW, 0);
    Write(adapter, entry + ADDRESS_HIGH, 0);
    VekFreeDeviceDmaMemory(handle, word);
    return arrived ? VEK_SUCCESS : no_message;
}

// Checksums are verified first, then the bank pointers. Both failures return the same status; only
// the debug text tells them apart.
VEK_STATUS _TulmJorskTestFlash(TULM_ADAPTER_NODE* adapter) {
    const auto fail = [](const char* what) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Flash test failed because %s were incorrect\n", what);
        return _TulmMakeStatus(TULM_FLASH_TEST_FAILED);
    };
    if (VekVerifyEepromChecksum(adapter->VekHandle) != VEK_SUCCESS) return fail("checksums");
    return PointsToActiveBank(adapter->VekHandle) ? VEK_SUCCESS : fail("pointers");
}

/*
 * Tests the registers with patterns, block by block from a table, and the interrupts by raising
 * each cause by hand and looking for it in the cause register. Both tests take the adapter out of
 * service: the first stops it and resets it afterwards, the second resets it and then stops it.
 * Writes to the mask and cause registers mostly go through WriteAndReadCauses, whose closing read
 * clears the causes, so that one pass leaves nothing behind for the next. The propagation test is
 * separate from these and asks the driver whether an interrupt arrived.
 */
#include "module2/diagnostics/v12x_self_tests.h"

#include <iterator>

#include "engine/hardware_tests.h"
#include "entry/test_frame.h"
#include "module2/v12x_adapter.h"

namespace {

// The order matters for the log, which prints the index of the failing entry. A read mask can be
// narrower than its write mask: the low half of a ring base leaves out the lowest four bits.
constexpr struct {
    uint32_t Offset;
    uint32_t ReadMask;
    uint32_t WriteMask;
    // Registers in a row, four bytes apart: 128 from 0x400 end at 0x5FC.
    uint32_t Count;
} kRegisterBlocks[] = {
    {0x138, 0x0000'FFFF, 0xFFFF'FFFF, 1},    // receive delay
    {0x118, 0xFFFF'FFF0, 0xFFFF'FFFF, 1},    // receive ring: base, low half
    {0x11C, 0xFFFF'FFFF, 0xFFFF'FFFF, 1},    // high half
    {0x120, 0x000F'FF80, 0x000F'FFFF, 1},    // length
    {0x128, 0x0000'FFFF, 0x0000'FFFF, 1},    // head
    {0x130, 0x0000'FFFF, 0x0000'FFFF, 1},    // tail
    {0x200, 0xFFFF'FFFF, 0xFFFF'FFFF, 128},  // multicast table
    {0x400, 0xFFFF'FFFF, 0xFFFF'FFFF, 128},  // filter table
    {0x110, 0x0000'FFF8, 0x0000'FFF8, 1},    // high water
    {0x108, 0x8000'FFF8, 0x8000'FFF8, 1},    // low water
    {0x608, 0xFFFF'FFF0, 0xFFFF'FFFF, 1},    // transmit ring: base, low half
    {0x60C, 0xFFFF'FFFF, 0xFFFF'FFFF, 1},    // high half
    {0x610, 0x000F'FF80, 0x000F'FFFF, 1},    // length
    {0x618, 0x0000'FFFF, 0x0000'FFFF, 1},    // head
    {0x620, 0x0000'FFFF, 0x0000'FFFF, 1},    // tail
    {0x628, 0x0000'FFFF, 0x0000'FFFF, 1},    // transmit delay
    {0x640, 0x0000'FFFF, 0x0000'FFFF, 1},    // pause time
};
constexpr uint32_t kNoFailingRegister = 0xFFFF'FFFF;

// Bits 0 to 4, 6 and 7. Bit 5 is not tested.
constexpr uint32_t kCommonCauses = 0b1101'1111;
constexpr uint32_t kCauseOfV120 = 1u << 9;
constexpr uint32_t kFirstCause = 1;
constexpr uint32_t kInterruptMs = 10;

void Trace(const char* line) { VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", line); }

// Returns the cause register, which is clear afterwards.
uint32_t WriteAndReadCauses(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t causes) {
    (void)VekWriteMacRegister32(handle, reg, causes);
    // Gives the write time to show in the cause register before that is read.
    VekDelayMilliseconds(kInterruptMs);
    return _VekReadMacRegister32Value(handle, PEXA_INTERRUPT_CAUSE);
}

// Stops at the first block whose pattern test gives anything but 0, so later blocks stay untested
// and *failing_register names the earliest failure in table order.
VEK_STATUS TestRegisterBlocks(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                              TULM_STOP_WORD* stop) {
    for (uint32_t index = 0; index < std::size(kRegisterBlocks); ++index) {
        const auto& block = kRegisterBlocks[index];
        if (_TulmBlockPatternTest(adapter, block.Offset, block.ReadMask, block.WriteMask,
                                  block.Count, stop) == 0) {
            continue;
        }
        *failing_register = block.Offset;
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Register Test Failing, Loop index: %d, Register: %08X\n", index,
                      block.Offset);
        return _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
    }
    *failing_register = kNoFailingRegister;
    return VEK_SUCCESS;
}

}  // namespace

// The patterns overwrite working settings such as the ring addresses and the filter table. That is
// why the adapter is stopped first, and reset afterwards whether the test passed or not.
VEK_STATUS _TulmV12xTestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                  TULM_STOP_WORD* stop) {
    (void)VekStopAdapter(adapter->VekHandle);
    const VEK_STATUS status = TestRegisterBlocks(adapter, failing_register, stop);
    (void)VekResetAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmV12xTestInterrupt(TULM_ADAPTER_NODE* adapter) {
    _TulmV12xMaskInterrupts(adapter->VekHandle);
    Trace("Resetting Adapter");
    (void)VekResetAdapter(adapter->VekHandle);
    // Kept until the adapter is stopped, so that a dead cause does not skip the stop.
    const bool passed = _TulmV12xTestInterruptCauses(adapter);
    (void)VekStopAdapter(adapter->VekHandle);
    return passed ? VEK_SUCCESS : _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
}

// Each pass masks everything, which also clears old causes, sets one cause and expects its bit
// back. A failure ends the loop at once, with the causes still masked by that pass.
bool _TulmV12xTestInterruptCauses(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint8_t tested[TULM_V12X_CAUSES];
    _TulmV12xGetInterruptCauseMask(VekGetMacType(handle), tested);
    for (uint32_t bit = 0; bit < TULM_V12X_CAUSES; ++bit) {
        if (!tested[bit]) continue;
        const uint32_t cause = 1u << bit;
        _TulmV12xMaskInterrupts(handle);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Pass %d, Setting ICS for bit %x\n", bit, cause);
        const uint32_t causes = WriteAndReadCauses(handle, PEXA_INTERRUPT_CAUSE_SET, cause);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Pass %d, Read ICR: %x\n", bit, causes);
        // Only the pass's own bit counts. For bit 6 the value written is 0x40, and reading 0x42
        // would still pass.
        if ((causes & cause) == 0) return false;
        VekDelayMilliseconds(kInterruptMs);
    }
    _TulmV12xMaskInterrupts(handle);
    return true;
}

// Masks all causes, lets only the first through and raises it, so no other cause can pass for the
// expected interrupt. If the interrupts cannot be initialized, it returns before it touches the
// mask.
bool _TulmV12xTestInterruptPropagation(VEK_ADAPTER_HANDLE handle) {
    Trace("Initializing Interrupts");
    if (VekInitializeInterrupts(handle) != VEK_SUCCESS) return false;
    Trace("Beginning Interrupt Propogation Test");
    (void)VekWriteMacRegister32(handle, PEXA_INTERRUPT_MASK, PEXA_ALL_INTERRUPTS);
    Trace("Setting 1 Interrupt");
    (void)VekWriteMacRegister32(handle, PEXA_INTERRUPT_UNMASK, kFirstCause);
    Trace("Causing 1 interrupt");
    WriteAndReadCauses(handle, PEXA_INTERRUPT_CAUSE_SET, kFirstCause);
    // Asked before the interrupts are uninitialized below. The cause register was read already,
    // and its value plays no part here.
    const bool arrived = VekHasInterruptOccurred(handle);
    Trace(arrived ? "Interrupt HAS been propagated to the system"
                  : "Interrupt has not been propagated to the system");
    (void)VekUninitializeInterrupts(handle);
    Trace("Masking off all interrupts on the adapter");
    _TulmV12xMaskInterrupts(handle);
    return arrived;
}

// The read at the end of WriteAndReadCauses is what clears the causes. Each call takes at least 10
// ms.
void _TulmV12xMaskInterrupts(VEK_ADAPTER_HANDLE handle) {
    WriteAndReadCauses(handle, PEXA_INTERRUPT_MASK, PEXA_ALL_INTERRUPTS);
}

// `map` must have room for TULM_V12X_CAUSES bytes, and all of them are written. On a V120 the
// causes are 0xDF | 0x200 = 0x2DF, so map[9] is 1 and eight causes are tested; other types have
// seven.
void _TulmV12xGetInterruptCauseMask(VEK_MAC_TYPE type, uint8_t* map) {
    const bool is_v120 = type == VekMakeMacType(VEK_MODULE_V12X, PEXA_MAC_V120);
    const uint32_t causes = kCommonCauses | (is_v120 ? kCauseOfV120 : 0);
    for (uint32_t bit = 0; bit < TULM_V12X_CAUSES; ++bit) map[bit] = causes >> bit & 1;
}

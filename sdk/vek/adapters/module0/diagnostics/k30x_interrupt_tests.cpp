/*
 * Shows that interrupt causes can be raised by software and arrive: as bits in ICR, as MSI or
 * MSI-X messages, or as an interrupt noticed by the host. The common pattern is to mask and clear,
 * enable a cause, trigger it through ICS or EICS, wait, and then look at the cause register or the
 * message. The unnamed namespace holds these steps and the MSI-X variants for the MAC types; the
 * entry points follow it. The steps share the InterruptTest area of the adapter node, which is set
 * up before the message tests and freed after them.
 */
#include "module0/diagnostics/k30x_interrupt_tests.h"

#include <initializer_list>

#include "entry/test_frame.h"
#include "families/interrupts.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/k30x_register_access.h"
#include "tulm/test_support.h"
#include "vek/device.h"

namespace {

constexpr uint32_t CTRL_EXT = 0x0018;
constexpr uint32_t CTRL_EXT_PENDING_BITS = 1u << 31;
constexpr uint32_t ICR = 0x00C0, ICS = 0x00C8, IMS = 0x00D0, IMC = 0x00D8;
constexpr uint32_t IVAR = 0x00E4;  // K364: four bits for each of five causes
// IVAR_EACH times a vector puts that vector into all five fields; IVAR_VALID sets the top bit of
// each field.
constexpr uint32_t IVAR_EACH = 0x1'1111, IVAR_VALID = 0x8'8888;
constexpr uint32_t IVAR_FIRST_CAUSE = 20;
constexpr uint32_t GPIE = 0x1514;
constexpr uint32_t GPIE_MULTIPLE_VECTORS = 1 << 4;
constexpr uint32_t GPIE_FOR_VECTORS = 0xC000'0000 | GPIE_MULTIPLE_VECTORS;
constexpr uint32_t EICS = 0x1520, EIMS = 0x1524, EIMC = 0x1528, EIAC = 0x152C, EICR = 0x1580;
constexpr uint32_t EICR_OTHER = 1u << 31;  // K365: only a cause of ICR raises it
constexpr uint32_t ICR_FOR_OTHER = 1 << 26;
constexpr uint32_t MSIXBM = 0x1600;
constexpr uint32_t PBACL = 0x5B68;

constexpr uint32_t kSettleMs = 10;
constexpr uint32_t kMessageUs = 50;

// Turns bit numbers into a mask, for example {0, 3} into 0x9. The numbers must be below 32.
constexpr uint32_t Causes(std::initializer_list<uint32_t> bits) {
    uint32_t mask = 0;
    for (const uint32_t bit : bits) mask |= 1u << bit;
    return mask;
}

constexpr uint32_t kCommonCauses = Causes({0, 1, 2, 3, 4, 6, 7});
constexpr uint32_t kUsualCauses = Causes({9, 10, 12, 15, 16});

// Departures from the usual set. The first row that matches wins, so the rows for K302, K303 and
// K304 have to stay ahead of the one that starts at 0 and covers them as well.
constexpr struct {
    VEK_MAC_TYPE First, Last;
    uint32_t Added;
    uint32_t Removed = 0;
} kOtherCauses[] = {
    {K30X_K302, K30X_K302, Causes({5, 8})},
    {K30X_K303, K30X_K303, Causes({9, 10})},
    {K30X_K304, K30X_K304, Causes({9, 10})},
    {0, K30X_K304, 0},  // the numbers between them
    {K30X_K363, K30X_K364, Causes({9, 15, 16, 17, 18}), Causes({3})},
    {K30X_QXV8, K30X_QXV10, Causes({5, 9, 12, 15, 16, 17, 18, 19, 20, 21})},
    {K30X_K365, K30X_K365, Causes({9, 10, 11, 12, 13, 14, 18, 20, 21, 22, 23, 24, 25, 26, 28})},
    {K30X_K366, K30X_K366,
     Causes({5, 8, 9, 11, 12, 13, 14, 15, 18, 20, 22, 23, 24, 25, 26, 28, 30}), Causes({1})},
};

// For K364 the common 0xDF gains bits 9 and 15 to 18 and loses bit 3, which gives 0x7'82D7. A type
// that is in no row gets the common and the usual causes, 0x1'96DF.
uint32_t CausesOf(VEK_MAC_TYPE index) {
    for (const auto& row : kOtherCauses) {
        if (index >= row.First && index <= row.Last)
            return (kCommonCauses | row.Added) & ~row.Removed;
    }
    return kCommonCauses | kUsualCauses;
}

// Writes a 1 or 0 for each possible cause, so selected needs room for TULM_INTERRUPT_CAUSES bytes.
void _TulmK30xGetInterruptTestBits(VEK_MAC_TYPE index, uint8_t* selected) {
    const uint32_t causes = CausesOf(index);
    for (uint32_t bit = 0; bit < TULM_INTERRUPT_CAUSES; ++bit) selected[bit] = causes >> bit & 1;
}

// Several callers drop the value and want the read itself, because reading a cause register clears
// it. A read that stores nothing gives 0.
uint32_t Read(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint32_t value = 0;
    (void)VekReadMacRegister32(handle, offset, &value);
    return value;
}

void WriteZeros(VEK_ADAPTER_HANDLE handle, std::initializer_list<uint32_t> offsets) {
    for (const uint32_t offset : offsets) {
        _VekK30xWriteRegister(handle, offset, 0);
        VekDelayMicroseconds(1);
    }
}

void WriteZerosAndClear(VEK_ADAPTER_HANDLE handle, std::initializer_list<uint32_t> offsets,
                        uint32_t causes) {
    WriteZeros(handle, offsets);
    Read(handle, causes);
    VekDelayMicroseconds(1);
}

// The mask goes on before ICR is read. Causes already under way get 10 ms to arrive, so that the
// read clears them too.
void _TulmK30xMaskAndClearInterrupts(VEK_ADAPTER_HANDLE handle) {
    _VekK30xWriteRegister(handle, IMC, UINT32_MAX);
    VekDelayMilliseconds(kSettleMs);
    Read(handle, ICR);
}

// `label` starts the lines of the trace.
bool CauseResponds(VEK_ADAPTER_HANDLE handle, const char* label, uint32_t bit) {
    // Bits other than the one asked for are ignored. ICR has to be cleared before the call, or an
    // old bit would pass for the answer.
    const uint32_t cause = 1u << bit;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " %s %d, Setting ICS for bit %x\n", label, bit, cause);
    _VekK30xWriteRegister(handle, ICS, cause);
    VekDelayMilliseconds(kSettleMs);
    const uint32_t causes = Read(handle, ICR);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " %s %d, Read ICR: %x\n", label, bit, causes);
    if ((causes & cause) != 0) return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  " Failed. The ICR did not respond to the ICS trigger for bit %d\n", cause);
    return false;
}

// The causes are tried while masked, since ICS sets bits in ICR whatever the mask says; this needs
// no handler. The loop stops at the first cause that does not respond, and the last call clears up
// after either outcome.
bool _TulmK30xTestInterruptCauses(const TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint8_t selected[TULM_INTERRUPT_CAUSES];
    _TulmK30xGetInterruptTestBits(K30xIndexOf(adapter), selected);
    bool passed = true;
    for (uint32_t bit = 0; bit < TULM_INTERRUPT_CAUSES && passed; ++bit) {
        if (selected[bit] == 0) continue;
        _TulmK30xMaskAndClearInterrupts(handle);
        passed = CauseResponds(handle, "Pass", bit);
        if (passed) VekDelayMilliseconds(kSettleMs);
    }
    _TulmK30xMaskAndClearInterrupts(handle);
    return passed;
}

VEK_STATUS PassedIf(bool passed) {
    return passed ? VEK_SUCCESS : _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
}

// ---- MSI-X

// While it lives the adapter is in MSI-X mode, with no more rows than its table has entries. Then
// the modes are put back, `quiet` runs, and the table is put back.
class MSIX_UNDER_TEST {
public:
    // If the save area cannot be allocated the adapter is left as it is, here and in the
    // destructor. Users have to ask IsReady before they go on.
    MSIX_UNDER_TEST(TULM_ADAPTER_NODE* adapter, void (*quiet)(const TULM_ADAPTER_NODE*))
        : adapter_(adapter), quiet_(quiet), saved_(_TulmAllocateMsiXSaveArea()) {
        if (!IsReady()) return;
        (void)_TulmSwitchMsiMode(adapter, false, true, &msi_, &msix_);
        _TulmLimitRowsToMsiXTable(adapter);
    }
    // Runs as the test function returns, after its result has been worked out. The rows must still
    // exist, because quiet_ may go through them, so the InterruptTest area may be freed only
    // afterwards.
    ~MSIX_UNDER_TEST() {
        if (!IsReady()) return;
        (void)_TulmSwitchMsiMode(adapter_, false, false, &msi_, &msix_);
        quiet_(adapter_);
        _TulmProgramMsiXTable(adapter_, saved_, false);
        VekFreeMemory(saved_);
    }
    // A second owner would restore the modes again and free the save area twice.
    MSIX_UNDER_TEST(const MSIX_UNDER_TEST&) = delete;

    bool IsReady() const { return saved_ != nullptr; }
    // Required once it is ready, since this is what saves the table.
    void ProgramTable() { _TulmProgramMsiXTable(adapter_, saved_, true); }

private:
    TULM_ADAPTER_NODE* const adapter_;
    void (*const quiet_)(const TULM_ADAPTER_NODE*);
    uint32_t* const saved_;
    // Handed to the first mode switch and again to the second, which puts the modes back.
    uint32_t msi_ = 0, msix_ = 0;
};

void QuietLegacyCauses(const TULM_ADAPTER_NODE* adapter) {
    WriteZerosAndClear(adapter->VekHandle, {IMS, IMC}, ICR);
}

// Bits in row.Cause are ignored and the others must be set: for a Cause of 0x4, both 0xFFFF'FFFB
// and 0xFFFF'FFFF pass, while 0 does not.
bool HasMessage(const TULM_INTERRUPT_TEST_ROW& row) {
    const uint32_t message = _TulmReadMessage(row);
    if ((message | row.Cause) == UINT32_MAX) return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  " MSI-X Interrupt Test: Failed. Message Received/Expected %8.8X/%8.8X\n", message,
                  row.MessageData);
    return false;
}

// number counts from the first cause that IVAR covers, so 2 means bit 22. The message is cleared
// before the cause is enabled, which ties what HasMessage finds to this trigger. After a failure
// the cause stays enabled until the caller masks them all.
bool K364CauseSendsVector(VEK_ADAPTER_HANDLE handle, const TULM_INTERRUPT_TEST_ROW& row,
                          uint32_t number) {
    const uint32_t bit = IVAR_FIRST_CAUSE + number, cause = 1u << bit;
    _TulmK30xMaskAndClearInterrupts(handle);
    _TulmClearMessage(row);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Bit %d, Setting IMS for bit %x\n", bit, cause);
    _VekK30xWriteRegister(handle, IMS, cause);
    if (!CauseResponds(handle, "Bit", bit) || !HasMessage(row)) return false;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  " Bit %d, Received MSIx message buffer of 0x%08x correctly\n", bit,
                  _TulmReadMessage(row));
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Pass %d, Clearing IMC for bit %x\n", number, cause);
    _VekK30xWriteRegister(handle, IMC, cause);
    VekDelayMilliseconds(kSettleMs);
    return true;
}

// Points the causes at one vector and triggers them in turn, then moves on to the next vector.
// With three rows that makes nine triggers.
bool K364VectorsArrive(const TULM_ADAPTER_NODE* adapter) {
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    for (uint32_t vector = 0; vector < area.RowCount; ++vector) {
        // Vector 2 gives 0x2'2222 | 0x8'8888 = 0xA'AAAA.
        const uint32_t allocation = vector * IVAR_EACH | IVAR_VALID;
        _VekK30xWriteRegister(adapter->VekHandle, IVAR, allocation);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing MSIx for vector %d. Wrote 0x%08x to IVAR\n",
                      vector, allocation);
        for (uint32_t number = 0; number < area.RowCount; ++number) {
            if (!K364CauseSendsVector(adapter->VekHandle, area.Rows[vector], number)) return false;
        }
    }
    return true;
}

VEK_STATUS _TulmK364TestMsiXInterrupts(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering K364 MSI-X Interrupt Test\n");
    _VekK30xSetBits(adapter->VekHandle, CTRL_EXT, CTRL_EXT_PENDING_BITS);
    MSIX_UNDER_TEST msix(adapter, QuietLegacyCauses);
    if (!msix.IsReady()) return PassedIf(false);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%d MSIx vectors enabled by word 0x1B in EEPROM\n",
                  adapter->InterruptTest.RowCount);
    QuietLegacyCauses(adapter);
    msix.ProgramTable();
    const bool passed = K364VectorsArrive(adapter);
    // Masks the causes while MSI-X is still on; the destructor of msix switches the modes back
    // afterwards.
    _TulmK30xMaskAndClearInterrupts(adapter->VekHandle);
    return PassedIf(passed);
}

void ZeroK365Causes(VEK_ADAPTER_HANDLE handle) {
    WriteZeros(handle, {EICR, EIMS, EIMC, EIAC, ICR, IMS, IMC});
}

// Also takes away the binding of vectors to causes. There is one such register for each vector, 4
// bytes apart.
void QuietK365(const TULM_ADAPTER_NODE* adapter) {
    ZeroK365Causes(adapter->VekHandle);
    for (uint32_t vector = 0; vector < adapter->InterruptTest.RowCount; ++vector) {
        _VekK30xWriteRegister(adapter->VekHandle, MSIXBM + 4 * vector, 0);
    }
}

// The cause for all other events cannot be set through EICS, so it is provoked by way of ICR. Its
// bit there is enabled in IMS before ICS triggers it, so that the trigger finds it unmasked.
void TriggerK365Vector(const TULM_ADAPTER_NODE* adapter, uint32_t vector) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const uint32_t cause = adapter->InterruptTest.Rows[vector].Cause;
    if (cause == EICR_OTHER) {
        _VekK30xWriteRegister(handle, IMS, ICR_FOR_OTHER);
        VekDelayMicroseconds(1);
        _VekK30xWriteRegister(handle, ICS, ICR_FOR_OTHER);
    } else {
        _VekK30xWriteRegister(handle, EICS, cause);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  " MSI-X Interrupt Test: Pass %d, Setting EICS for bit %x\n", vector, cause);
    VekDelayMicroseconds(kMessageUs);
}

bool K365VectorsArrive(const TULM_ADAPTER_NODE* adapter) {
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    for (uint32_t vector = 0; vector < area.RowCount; ++vector) {
        TriggerK365Vector(adapter, vector);
        const uint32_t causes = Read(adapter->VekHandle, EICR);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " MSI-X Interrupt Test: Pass %d, Read EICR: %x\n",
                      vector, causes);
        // Equality and not a bit test: a cause left over from an earlier vector fails this one as
        // well.
        if (causes != area.Rows[vector].Cause || !HasMessage(area.Rows[vector])) return false;
    }
    return true;
}

// Without the last vector, which is that of the other causes.
bool K365CausesClearThemselves(const TULM_ADAPTER_NODE* adapter) {
    // With their causes in EIAC the vectors should leave EICR empty, although it is not read
    // between the triggers. One read at the end is therefore enough to judge them together.
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    _TulmClearMessages(adapter);
    _VekK30xWriteRegister(adapter->VekHandle, EIAC, _TulmCausesOfRows(adapter));
    bool arrived = true;
    // Written as vector + 1 because RowCount - 1 would wrap around for an unsigned 0.
    for (uint32_t vector = 0; vector + 1 < area.RowCount && arrived; ++vector) {
        TriggerK365Vector(adapter, vector);
        arrived = HasMessage(area.Rows[vector]);
    }
    // The read stands before arrived so that it takes place even when a message is missing.
    return (Read(adapter->VekHandle, EICR) & ~EICR_OTHER) == 0 && arrived;
}

VEK_STATUS _TulmK365TestMsiXInterrupts(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering K365 MSI-X Interrupt Test\n");
    MSIX_UNDER_TEST msix(adapter, QuietK365);
    if (!msix.IsReady()) return PassedIf(false);
    ZeroK365Causes(handle);
    msix.ProgramTable();
    for (uint32_t vector = 0; vector < area.RowCount; ++vector) {
        _VekK30xWriteRegister(handle, MSIXBM + 4 * vector, area.Rows[vector].Cause);
    }
    // Messages are cleared and vectors bound before EIMS enables the causes, so a message found
    // later was sent under the new binding.
    _TulmClearMessages(adapter);
    _VekK30xWriteRegister(handle, EIMS, _TulmCausesOfRows(adapter));
    // The order matters: the first check needs causes that stay in EICR until they are read, and
    // the second makes them clear themselves through EIAC.
    return PassedIf(K365VectorsArrive(adapter) && K365CausesClearThemselves(adapter));
}

// Selects multiple vectors in GPIE before the table is programmed. The vectors themselves are
// tried by the shared _TulmTestMaskedVectors, which is told here which registers to use.
VEK_STATUS _TulmK366TestMsiXInterrupts(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering K366 MSI-X Interrupt Test\n");
    MSIX_UNDER_TEST msix(adapter, QuietLegacyCauses);
    if (!msix.IsReady()) return PassedIf(false);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "%d MSIx vectors enabled by PCI-E 0x72 (EEPROM word 0x16)\n",
                  adapter->InterruptTest.RowCount);
    WriteZerosAndClear(handle, {EIMS, EIMC, EIAC}, EICR);
    _VekK30xWriteRegister(handle, GPIE, GPIE_FOR_VECTORS);
    msix.ProgramTable();
    const VEK_STATUS status =
        _TulmTestMaskedVectors(adapter, {EICR, EICS, EIMS, EIAC, PBACL, "PBACL (0x5b68)"});
    _TulmK30xMaskAndClearInterrupts(handle);
    return status;
}

// Relies on the order of the MAC type numbers: K366 and the types numbered above it share one
// test. Below it, types other than K364 and K365 are reported as not supported.
VEK_STATUS _TulmK30xRunMsiXTest(TULM_ADAPTER_NODE* adapter) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    if (index == K30X_K364) return _TulmK364TestMsiXInterrupts(adapter);
    if (index == K30X_K365) return _TulmK365TestMsiXInterrupts(adapter);
    return index >= K30X_K366 ? _TulmK366TestMsiXInterrupts(adapter) : VEK_FEATURE_NOT_SUPPORTED;
}

}  // namespace

// Tests the bits in ICR first and then MSI, if there is a page to receive its messages. A failure
// in the first part is kept and skips the second. ZWB1 and ZWB2 get the first part only, but share
// the cleanup.
VEK_STATUS _TulmK30xTestInterrupt(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    _TulmK30xMaskAndClearInterrupts(handle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Resetting Adapter to put into known state.\n");
    (void)VekResetAdapter(handle);
    // Comes after the reset, so that the reset cannot undo it.
    if (K30xIsEarlyK461(adapter)) _VekK30xClearBits(handle, GPIE, GPIE_MULTIPLE_VECTORS);
    VEK_STATUS status = PassedIf(_TulmK30xTestInterruptCauses(adapter));
    if (!K30xIsOneOf(index, K30X_ZWB1, K30X_ZWB2)) {
        TulmSetupInterruptTest(adapter);
        // Hides MSI-X from the steps that follow, so that they deal with MSI alone.
        adapter->InterruptTest.MsixCapability = 0;
        if (status == VEK_SUCCESS && adapter->InterruptTest.MsiPage != nullptr) {
            uint8_t selected[TULM_INTERRUPT_CAUSES];
            _TulmK30xGetInterruptTestBits(index, selected);
            status = _TulmGenericTestMsiInterrupt(adapter, ICR, ICS, IMC, IMS, selected);
        }
    }
    _TulmFreeInterruptTest(adapter);
    (void)VekStopAdapter(handle);
    return status;
}

VEK_STATUS _TulmK30xTestMsiXInterrupts(TULM_ADAPTER_NODE* adapter) {
    (void)VekResetAdapter(adapter->VekHandle);
    TulmSetupInterruptTest(adapter);
    // An adapter without rows has no vectors to try and counts as passed.
    const VEK_STATUS status =
        adapter->InterruptTest.RowCount != 0 ? _TulmK30xRunMsiXTest(adapter) : VEK_SUCCESS;
    // The MSIX_UNDER_TEST inside the run still needed the rows while it was being destroyed, so
    // they are freed only now.
    _TulmFreeInterruptTest(adapter);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

// Here the verdict comes from the host, through VekHasInterruptOccurred, and not from ICR. Bit 0
// serves as the one cause, enabled in IMS before ICS triggers it.
bool _TulmK30xTestInterruptPropagation(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const auto say = [](const char* line) { VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", line); };
    say("Initializing Interrupts");
    if (VekInitializeInterrupts(handle) != VEK_SUCCESS) return false;
    say("Beginning Interrupt Propogation Test");
    // Whatever was pending is masked and cleared first, so that it cannot be taken for the
    // interrupt caused below.
    _VekK30xWriteRegister(handle, IMC, UINT32_MAX);
    Read(handle, ICR);
    say("Setting 1 Interrupt");
    _VekK30xWriteRegister(handle, IMS, 1);
    say("Causing 1 interrupt");
    _VekK30xWriteRegister(handle, ICS, 1);
    say("Delaying, then checking interrupt.");
    VekDelayMilliseconds(kSettleMs);
    say("Reading ICR one more time.");
    Read(handle, ICR);
    say("Masking off all interrupts on the adapter");
    _TulmK30xMaskAndClearInterrupts(handle);
    // Asked after the causes are masked and before the interrupts are uninitialised, while the
    // host side is still set up.
    const bool occurred = VekHasInterruptOccurred(handle);
    say(occurred ? "Interrupt HAS been propagated to the system"
                 : "Interrupt has not been propagated to the system");
    (void)VekUninitializeInterrupts(handle);
    return occurred;
}

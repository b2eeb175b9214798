/*
 * Raises interrupt causes by software and checks that they arrive in host memory as MSI or MSI-X
 * messages. Both entry points reset the adapter, set up the shared InterruptTest area, run their
 * test and free the area again. The MSI path leaves the work to the generic test, while the MSI-X
 * path chooses a variant by MAC type. Each variant saves the vector table and switches the mode
 * before it raises a cause, then quiets the interrupts and puts mode and table back. Reading EICR
 * clears it, so the order of reads and writes matters throughout.
 */
#include "module3/diagnostics/lorvex_interrupt_tests.h"

#include <initializer_list>

#include "entry/test_frame.h"
#include "families/interrupts.h"
#include "module3/lorvex_adapter.h"
#include "registers/repeated_write.h"
#include "tulm/test_support.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t EICR = 0x800;  // reading clears it
constexpr BIT_FIELD EICR_VECTORS = Bits(15, 0);
constexpr uint32_t EICS = 0x808;
constexpr uint32_t AUTO_CLEAR = 0x810;
constexpr uint32_t MASK_SET = 0x880;
constexpr uint32_t MASK_CLEAR = 0x888;
constexpr uint32_t INTERRUPT_CONTROL = 0x898;
constexpr uint32_t INTERRUPT_CONTROL_FOR_MSI = 0x4000'0000;
constexpr uint32_t INTERRUPT_CONTROL_FOR_MSIX = 0xC000'0010;
// One 32-bit register for each n, so IVAR(3) is 0x90C.
constexpr uint32_t IVAR(uint32_t n) { return 0x900 + 4 * n; }
constexpr uint32_t PBACL = 0x11068;

// Bits 0 to 19 and bit 30; the V128 value below adds bit 31.
constexpr uint32_t kMsiCauses = 0x400F'FFFF;
constexpr uint32_t kMsiCausesOfV128 = 0xC00F'FFFF;

constexpr uint32_t kMaskMs = 10;
constexpr uint32_t kMessageUs = 50;
constexpr uint32_t kLastMessageUs = 1000;

// The register set handed to the shared masked-vector test, which only the V129 variant runs.
constexpr TULM_VECTOR_REGISTERS kVectorRegisters = {
    .Cause = EICR,
    .CauseSet = EICS,
    .MaskSet = MASK_SET,
    .AutoClear = AUTO_CLEAR,
    .Pending = PBACL,
    .PendingName = "PBACL",
};

// The read itself drops the pending causes, so a caller that needs the value must keep it: a
// second call no longer shows them. A read that stores nothing counts as no causes.
uint32_t TakeCauses(VEK_ADAPTER_HANDLE handle) {
    uint32_t causes = 0;
    (void)VekReadMacRegister32(handle, EICR, &causes);
    return causes;
}

// Writes in the order of the list, with a microsecond after each write.
void WriteZeros(VEK_ADAPTER_HANDLE handle, std::initializer_list<uint32_t> registers) {
    for (const uint32_t offset : registers) {
        (void)VekWriteMacRegister32(handle, offset, 0);
        VekDelayMicroseconds(1);
    }
}

// The causes are dropped last, so that whatever was latched before or during the writes does not
// show up in the first reading of the test.
void WriteZerosAndDropCauses(VEK_ADAPTER_HANDLE handle, std::initializer_list<uint32_t> registers) {
    WriteZeros(handle, registers);
    TakeCauses(handle);
    VekDelayMicroseconds(1);
}

// Masks before it drops the causes: the wait lets interrupts already under way finish, and the
// read then clears what they left in EICR.
void _TulmLorvexMaskInterrupts(VEK_ADAPTER_HANDLE handle) {
    (void)VekWriteMacRegister32(handle, MASK_CLEAR, UINT32_MAX);
    VekDelayMilliseconds(kMaskMs);
    TakeCauses(handle);
}

// ---- MSI

void _TulmLorvexGetInterruptCauseMask(const TULM_ADAPTER_NODE* adapter, uint8_t* map) {
    const uint32_t causes =
        VekGetMacType(adapter->VekHandle) == VEK_MAC_V128 ? kMsiCausesOfV128 : kMsiCauses;
    // Spreads the mask into one byte per cause, 0 or 1. With kMsiCauses, map[19] is 1, map[20] is
    // 0 and map[30] is 1. The map must have room for TULM_INTERRUPT_CAUSES bytes.
    for (uint32_t bit = 0; bit < TULM_INTERRUPT_CAUSES; ++bit) map[bit] = causes >> bit & 1;
}

VEK_STATUS TestMsi(TULM_ADAPTER_NODE* adapter) {
    // Leaves before any register is touched, so there is nothing to undo here.
    if (adapter->InterruptTest.MsiPage == nullptr) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "MSI test is unsupported.\n");
        return VEK_SUCCESS;
    }
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint8_t map[TULM_INTERRUPT_CAUSES];
    _TulmLorvexGetInterruptCauseMask(adapter, map);
    (void)_VekChangeMacRegister32(handle, INTERRUPT_CONTROL, 0, INTERRUPT_CONTROL_FOR_MSI);
    // The status is kept while the control bit set above is cleared again, so a failed test also
    // takes the port out of this mode.
    const VEK_STATUS status =
        _TulmGenericTestMsiInterrupt(adapter, EICR, EICS, MASK_CLEAR, MASK_SET, map);
    (void)_VekChangeMacRegister32(handle, INTERRUPT_CONTROL, INTERRUPT_CONTROL_FOR_MSI, 0);
    return status;
}

// ---- MSI-X

// What both variants keep while they have MSI-X on. Without memory, Table is null and the mode is
// left alone.
struct SAVED_MSIX {
    explicit SAVED_MSIX(TULM_ADAPTER_NODE* adapter) : Adapter(adapter) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering 10 Gigabit MSI-X Interrupt Test\n");
        Table = _TulmAllocateMsiXSaveArea();
        // When the allocation fails the mode has not been switched, so a caller may return at once
        // without RestoreMode.
        if (Table != nullptr) (void)_TulmSwitchMsiMode(adapter, false, true, &Msi, &Msix);
    }
    ~SAVED_MSIX() { VekFreeMemory(Table); }
    // A copy would free the same table twice.
    SAVED_MSIX(const SAVED_MSIX&) = delete;
    void RestoreMode() { (void)_TulmSwitchMsiMode(Adapter, false, false, &Msi, &Msix); }

    TULM_ADAPTER_NODE* const Adapter;
    uint32_t* Table = nullptr;
    uint32_t Msi = 0;
    uint32_t Msix = 0;
};

uint32_t _TulmLorvexSaveRestoreMsiXTable(TULM_ADAPTER_NODE* adapter, uint32_t* saved,
                                         bool program) {
    return _TulmProgramMsiXTable(adapter, saved, program);
}

// Proves one vector in two steps: its cause must show in EICR, and only then is its message
// checked. Other causes that show in the same reading are ignored.
bool ShowsCauseAndSends(const TULM_ADAPTER_NODE* adapter, uint32_t vector) {
    const TULM_INTERRUPT_TEST_ROW& row = adapter->InterruptTest.Rows[vector];
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entry %d VirtAddr = 0x%08x, PHYS = 0x%08x\n", vector,
                  static_cast<uint32_t>(reinterpret_cast<uintptr_t>(row.Message)),
                  static_cast<uint32_t>(row.PhysicalAddress));
    (void)VekWriteMacRegister32(adapter->VekHandle, EICS, row.Cause);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  " MSI-X Interrupt Test: Pass %d, Setting EICS for bit %x\n", vector, row.Cause);
    // The message needs time to cross the bus before EICR is read and the memory is checked.
    VekDelayMicroseconds(kMessageUs);
    const uint32_t causes = TakeCauses(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " MSI-X Interrupt Test: Pass %d, Read EICR: 0x%x = 0x%x\n",
                  vector, EICR, causes);
    if ((causes & row.Cause) != 0) return _TulmCheckMessage(row);
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  " MSI-X Interrupt Test: Failed. EICR is %8.8X but Expected %8.8X\n", causes,
                  row.Cause);
    return false;
}

bool AllVectorsSend(const TULM_ADAPTER_NODE* adapter) {
    (void)VekWriteMacRegister32(adapter->VekHandle, MASK_SET, _TulmCausesOfRows(adapter));
    bool good = true;
    for (uint32_t vector = 0; vector < adapter->InterruptTest.RowCount; ++vector) {
        // The &= keeps going after a failure, so the trace covers every row and one bad vector
        // still fails the whole pass.
        good &= ShowsCauseAndSends(adapter, vector);
    }
    return good;
}

// Repeats the messages with auto-clear on for the causes of the rows. A sent message should then
// have cleared its own cause, so EICR is read once at the end, not per vector, since that read
// would itself clear the evidence.
bool MessagesClearTheirCauses(const TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting auto-clear test\n");
    // Messages left by the first pass would otherwise pass for new ones.
    _TulmClearMessages(adapter);
    (void)VekWriteMacRegister32(handle, AUTO_CLEAR, _TulmCausesOfRows(adapter));
    bool good = true;
    for (uint32_t vector = 0; good && vector < area.RowCount; ++vector) {
        (void)VekWriteMacRegister32(handle, EICS, area.Rows[vector].Cause);
        VekDelayMicroseconds(kMessageUs);
        good = _TulmCheckMessage(area.Rows[vector]);
    }
    // Only the low 16 bits count, so a reading of 0x40000000 still passes. The read comes before
    // the test of good and thus clears EICR after a failed message too.
    if (GetBits(TakeCauses(handle), EICR_VECTORS) == 0 && good) return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "MSI-X Interrupt Test:  Failed Auto-Clear test.");
    return false;
}

VEK_STATUS _TulmLorvexTestMsiXInterruptsV128(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    SAVED_MSIX saved(adapter);
    if (saved.Table == nullptr) return _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
    _TulmLimitRowsToMsiXTable(adapter);
    WriteZeros(handle, {EICR, MASK_SET, MASK_CLEAR, AUTO_CLEAR});
    _TulmProgramMsiXTable(adapter, saved.Table, true);

    // Auto-clear is tried only when all vectors have sent; otherwise its result would say nothing.
    const bool good = AllVectorsSend(adapter) && MessagesClearTheirCauses(adapter);

    (void)VekSetInterrupts(handle, 0);
    // A message still on its way must land before the mode and the table change under it.
    VekDelayMicroseconds(kLastMessageUs);
    saved.RestoreMode();
    for (uint32_t vector = 0; vector < adapter->InterruptTest.RowCount; ++vector) {
        // The vector's assignment is zeroed before its old table entry returns, so no cause points
        // at the entry while it is rewritten.
        WriteZeros(handle, {IVAR(vector)});
        _TulmRestoreMsiXEntry(adapter, saved.Table, vector);
    }
    return good ? VEK_SUCCESS : _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
}

// Differs from the V128 variant in that it tests through the shared masked-vector routine and
// saves and restores the table as a whole.
VEK_STATUS _TulmLorvexTestMsiXInterruptsV129(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    SAVED_MSIX saved(adapter);
    if (saved.Table == nullptr) return _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
    const uint32_t table_size = _TulmLimitRowsToMsiXTable(adapter);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "%d MSIx vectors enabled by PCI-E 0x72 (EEPROM word 0x16)\n", table_size);
    WriteZerosAndDropCauses(handle, {MASK_SET, MASK_CLEAR, AUTO_CLEAR});
    (void)VekWriteMacRegister32(handle, INTERRUPT_CONTROL, INTERRUPT_CONTROL_FOR_MSIX);
    _TulmLorvexSaveRestoreMsiXTable(adapter, saved.Table, true);

    const VEK_STATUS status = _TulmTestMaskedVectors(adapter, kVectorRegisters);

    // Interrupts are masked before the mode goes back, and the table is restored last, when no
    // cause is left to use it.
    _TulmLorvexMaskInterrupts(handle);
    saved.RestoreMode();
    WriteZerosAndDropCauses(handle, {MASK_SET, MASK_CLEAR});
    _TulmLorvexSaveRestoreMsiXTable(adapter, saved.Table, false);
    return status;
}

VEK_STATUS TestVectors(TULM_ADAPTER_NODE* adapter) {
    // Checked before the control register is changed, so a port without vectors is left as the
    // reset made it.
    if (adapter->InterruptTest.RowCount == 0) return VEK_FEATURE_NOT_SUPPORTED;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)_VekChangeMacRegister32(handle, INTERRUPT_CONTROL, 0, INTERRUPT_CONTROL_FOR_MSIX);
    const VEK_STATUS status = VekGetMacType(handle) == VEK_MAC_V128
                                  ? _TulmLorvexTestMsiXInterruptsV128(adapter)
                                  : _TulmLorvexTestMsiXInterruptsV129(adapter);
    (void)_VekChangeMacRegister32(handle, INTERRUPT_CONTROL, INTERRUPT_CONTROL_FOR_MSIX, 0);
    return status;
}

}  // namespace

VEK_STATUS _TulmLorvexTestInterrupt(TULM_ADAPTER_NODE* adapter) {
    _TulmLorvexMaskInterrupts(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Resetting Adapter to put into known state.\n");
    (void)VekResetAdapter(adapter->VekHandle);
    TulmSetupInterruptTest(adapter);
    adapter->InterruptTest.MsixCapability = 0;  // the switch to MSI leaves MSI-X alone
    const VEK_STATUS status = TestMsi(adapter);
    // The area is freed after TestMsi has returned on any path, and the adapter is stopped last.
    _TulmFreeInterruptTest(adapter);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmLorvexTestMsiXInterrupts(TULM_ADAPTER_NODE* adapter) {
    (void)VekResetAdapter(adapter->VekHandle);
    TulmSetupInterruptTest(adapter);
    const VEK_STATUS status = TestVectors(adapter);
    _TulmFreeInterruptTest(adapter);
    return status;
}

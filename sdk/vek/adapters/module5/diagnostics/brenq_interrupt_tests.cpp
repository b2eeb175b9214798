#include "module5/diagnostics/brenq_interrupt_tests.h"

#include "entry/test_frame.h"
#include "families/interrupts.h"
#include "tulm/test_support.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t PFINT_DYN_CTL0 = 0x38480;
constexpr uint32_t kEnable = 1;
constexpr uint32_t kEnableAndFire = 5;

constexpr uint32_t PFINT_ICR0 = 0x38780;  // reading clears it
constexpr BIT_FIELD ICR0_BY_SOFTWARE = Bits(31, 31);
constexpr BIT_FIELD ICR0_FIRED = Bits(0, 0);

constexpr uint32_t CAUSE_ENABLES = 0x38800;
constexpr uint32_t CAUSE_THROTTLING = 0x38400;

constexpr uint32_t VECTOR_CONTROL(uint32_t n) { return 0x34800 + 4 * n; }  // of vector n + 1
constexpr BIT_FIELD VECTOR_CONTROL_ENABLED = Bits(0, 0);

constexpr uint32_t kSettleMs = 10;

uint32_t Get(const TULM_ADAPTER_NODE* adapter, uint32_t offset) {
    uint32_t value = 0;
    (void)VekReadMacRegister32(adapter->VekHandle, offset, &value);
    return value;
}

void Put(const TULM_ADAPTER_NODE* adapter, uint32_t offset, uint32_t value) {
    (void)VekWriteMacRegister32(adapter->VekHandle, offset, value);
}

void ResetToKnownState(const TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Resetting Adapter to put into known state.\n");
    (void)VekResetAdapter(adapter->VekHandle);
}

void SilenceOtherCauses(const TULM_ADAPTER_NODE* adapter) {
    Put(adapter, CAUSE_ENABLES, 0);
    Put(adapter, CAUSE_THROTTLING, 0);
}

// What is wrong with the interrupt, or null.
const char* FireFirstVector(const TULM_ADAPTER_NODE* adapter) {
    Put(adapter, PFINT_DYN_CTL0, kEnable);
    SilenceOtherCauses(adapter);
    VekDelayMilliseconds(kSettleMs);
    Put(adapter, PFINT_DYN_CTL0, kEnableAndFire);
    VekDelayMilliseconds(kSettleMs);

    if (Get(adapter, PFINT_DYN_CTL0) != 0)
        return "PFINT_DYN_CTL0 register should be cleared by HW.";
    const uint32_t causes = Get(adapter, PFINT_ICR0);
    if (GetBits(causes, ICR0_FIRED) == 0) return "No interrupt was fired.";
    if (GetBits(causes, ICR0_BY_SOFTWARE) == 0) return "Unknown interrupt cause.";
    if (Get(adapter, PFINT_ICR0) != 0) return "PFINT_ICR0 register should be cleared after read.";
    return nullptr;
}

bool PassesInMsiMode(TULM_ADAPTER_NODE* adapter) {
    if (adapter->InterruptTest.MsiPage == nullptr) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "MSI test is unsupported.\n");
        return false;
    }
    const MSI_UNDER_TEST msi(adapter);
    const char* fault = FireFirstVector(adapter);
    if (fault != nullptr) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "MSI Interrupt Test: Failed. %s\n", fault);
    }
    return fault == nullptr;
}

// False ends the walk over the vectors.
bool WatchVector(const TULM_ADAPTER_NODE* adapter, uint32_t n) {
    const TULM_INTERRUPT_TEST_ROW& row = adapter->InterruptTest.Rows[n];
    Put(adapter, VECTOR_CONTROL(n), 0);
    if (_TulmReadMessage(row) != row.MessageData) {
        VekDebugPrint(
            TULM_TRACE_TEST_ERROR,
            " MSI-X Interrupt Test: Failed. Message received while interrupts disabled\n");
        return true;
    }
    _TulmClearMessage(row);
    Put(adapter, VECTOR_CONTROL(n), 0);
    VekDelayMilliseconds(kSettleMs);
    if (GetBits(Get(adapter, VECTOR_CONTROL(n)), VECTOR_CONTROL_ENABLED) != 0) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      " MSI-X Interrupt Test: Failed. Interrupt %d not received.\n", n);
        return false;
    }
    const uint32_t message = _TulmReadMessage(row);
    if (message != row.MessageData) return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  " MSI-X Interrupt Test: Failed. Message Received/Expected %4.4X/%4.4X\n", message,
                  TULM_MSI_DATA);
    return false;
}

void WatchVectors(TULM_ADAPTER_NODE* adapter, uint32_t* saved_table) {
    uint32_t msi_control = 0, msix_control = 0;
    (void)_TulmSwitchMsiMode(adapter, false, true, &msi_control, &msix_control);
    const uint32_t table_size = _TulmLimitRowsToMsiXTable(adapter);
    const uint32_t vectors = adapter->InterruptTest.RowCount;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "%d MSIx vectors enabled by PCI-E 0x72 (EEPROM word 0x16)\n", vectors);
    _TulmProgramMsiXTable(adapter, saved_table, true);

    SilenceOtherCauses(adapter);
    for (uint32_t n = 0; n < table_size - 1; ++n) Put(adapter, VECTOR_CONTROL(n), 0);
    VekDelayMilliseconds(kSettleMs);
    _TulmClearMessages(adapter);
    for (uint32_t n = 0; n < vectors; ++n) {
        if (!WatchVector(adapter, n)) break;
    }

    _TulmProgramMsiXTable(adapter, saved_table, false);
    (void)_TulmSwitchMsiMode(adapter, false, false, &msi_control, &msix_control);
}

}  // namespace

VEK_STATUS _TulmBrenqTestAdapterInterrupt(TULM_ADAPTER_NODE* adapter) {
    const VEK_STATUS failed = _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
    VekTraceEntry();
    Get(adapter, PFINT_ICR0);
    ResetToKnownState(adapter);
    TulmSetupInterruptTest(adapter);
    adapter->InterruptTest.MsixCapability = 0;
    const bool passed = PassesInMsiMode(adapter);
    _TulmFreeInterruptTest(adapter);
    (void)VekStopAdapter(adapter->VekHandle);
    return passed ? VEK_SUCCESS : failed;
}

VEK_STATUS _TulmBrenqTestAdapterMsiXInterrupts(TULM_ADAPTER_NODE* adapter) {
    VekTraceEntry();
    ResetToKnownState(adapter);
    uint32_t* saved_table = _TulmAllocateMsiXSaveArea();
    if (saved_table == nullptr) return _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
    TulmSetupInterruptTest(adapter);
    if (adapter->InterruptTest.RowCount != 0) {
        WatchVectors(adapter, saved_table);
    } else {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "No MSIx vectors defined in PCIe config space\n");
    }
    VekFreeMemory(saved_table);
    _TulmFreeInterruptTest(adapter);
    return VEK_FEATURE_NOT_SUPPORTED;
}

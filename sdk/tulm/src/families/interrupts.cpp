#include "families/interrupts.h"

#include <algorithm>

#include "entry/test_frame.h"
#include "vek/pci.h"
#include "vek/registers.h"

namespace {

constexpr BIT_FIELD MSIX_LAST_ENTRY = Bits(26, 16);  // in the capability's first dword
constexpr BIT_FIELD VECTOR_CAUSES = Bits(15, 0);

constexpr uint32_t kSaveAreaBytes = 2048;
constexpr uint8_t kNoMessageYet = 0x55;
constexpr uint32_t kPendingUs = 500;
constexpr uint32_t kDeliveryMs = 10;

uint32_t ReadMsixControl(const TULM_ADAPTER_NODE* adapter) {
    uint32_t control = 0;
    (void)VekReadPciConfig32(adapter->Location, adapter->InterruptTest.MsixCapability / 4,
                             &control);
    return control;
}

uint32_t ReadRegister(const TULM_ADAPTER_NODE* adapter, uint32_t offset) {
    uint32_t value = 0;
    (void)VekReadMacRegister32(adapter->VekHandle, offset, &value);
    return value;
}

uint32_t ReadTable(const TULM_ADAPTER_NODE* adapter, uint32_t dword) {
    uint32_t value = 0;
    (void)VekReadAuxiliaryRegister32(adapter->VekHandle, dword, &value);
    return value;
}

void SetVectorControl(const TULM_ADAPTER_NODE* adapter, uint32_t dword, uint32_t value) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Setting bit 0=%d in MSIx Vector control for DWORD %d\n",
                  value, dword);
    (void)VekWriteAuxiliaryRegister32(adapter->VekHandle, dword, value);
}

void TraceVector(const TULM_ADAPTER_NODE* adapter, uint32_t vector, uint32_t pending_register) {
    VekDebugPrint(TULM_TRACE_TEST_ERROR, " MSI-X PCI-E message control word 0x%08x\n",
                  ReadMsixControl(adapter));
    for (uint32_t dword = 0; dword < MSIX_ENTRY_DWORDS; ++dword) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, " MSIx Table[%d] DWORD%d = 0x%08x\n", vector, dword,
                      ReadTable(adapter, MSIX_ENTRY_DWORDS * vector + dword));
    }
    VekDebugPrint(TULM_TRACE_TEST_ERROR, " PBACL (0x5b68) = 0x%08x\n",
                  ReadRegister(adapter, pending_register));
}

bool SendsOnUnmasking(const TULM_ADAPTER_NODE* adapter, const TULM_VECTOR_REGISTERS& registers,
                      uint32_t vector) {
    const TULM_INTERRUPT_TEST_ROW& row = adapter->InterruptTest.Rows[vector];
    const uint32_t control = MSIX_ENTRY_DWORDS * vector + MSIX_CONTROL;
    SetVectorControl(adapter, control, MSIX_VECTOR_MASKED);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Reading vector control DWORD %d = 0x%08x\n", control,
                  ReadTable(adapter, control));
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  " Triggering interrupt vector by writing 0x%08x to EICS (0x%08x)\n", row.Cause,
                  registers.CauseSet);
    (void)VekWriteMacRegister32(adapter->VekHandle, registers.CauseSet, row.Cause);
    VekDelayMicroseconds(kPendingUs);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Reading %s = 0x%08x\n", registers.PendingName,
                  ReadRegister(adapter, registers.Pending));
    SetVectorControl(adapter, control, MSIX_VECTOR_UNMASKED);
    VekDelayMilliseconds(kDeliveryMs);
    if (_TulmCheckMessage(row)) return true;
    TraceVector(adapter, vector, registers.Pending);
    return false;
}

}  // namespace

void _TulmFreeInterruptTest(TULM_ADAPTER_NODE* adapter) {
    TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    if (area.MessagePage != nullptr) VekFreeDeviceDmaMemory(adapter->VekHandle, area.MessagePage);
    if (area.MsiPage != nullptr) VekFreeDeviceDmaMemory(adapter->VekHandle, area.MsiPage);
    VekFreeMemory(area.Rows);
    area = {};
}

uint32_t* _TulmAllocateMsiXSaveArea() {
    auto* saved = VekAllocate<uint32_t>(kSaveAreaBytes / sizeof(uint32_t));
    if (saved == nullptr) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Could not allocate memory to save current MSI-X table\n");
    }
    return saved;
}

uint32_t _TulmLimitRowsToMsiXTable(TULM_ADAPTER_NODE* adapter) {
    const uint32_t size = GetBits(ReadMsixControl(adapter), MSIX_LAST_ENTRY) + 1;
    adapter->InterruptTest.RowCount = std::min(adapter->InterruptTest.RowCount, size);
    return size;
}

uint32_t _TulmReadMessage(const TULM_INTERRUPT_TEST_ROW& row) {
    uint32_t message = 0;
    VekKernelToUserMemcpy(&message, row.Message, sizeof message);
    return message;
}

void _TulmClearMessage(const TULM_INTERRUPT_TEST_ROW& row) {
    VekKernelMemset(row.Message, 0, sizeof row.MessageData);
}

void _TulmClearMessages(const TULM_ADAPTER_NODE* adapter) {
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    std::for_each_n(area.Rows, area.RowCount, _TulmClearMessage);
}

uint32_t _TulmCausesOfRows(const TULM_ADAPTER_NODE* adapter) {
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    uint32_t causes = 0;
    for (uint32_t vector = 0; vector < area.RowCount; ++vector) causes |= area.Rows[vector].Cause;
    return causes;
}

bool _TulmCheckMessage(const TULM_INTERRUPT_TEST_ROW& row) {
    const uint32_t message = _TulmReadMessage(row);
    const bool good = (message | row.Cause) == UINT32_MAX;
    VekDebugPrint(good ? VEK_TRACE_DIAGNOSTICS : TULM_TRACE_TEST_ERROR,
                  " MSI-X Interrupt Test: %s. Message Received/Expected %8.8X/%8.8X\n",
                  good ? "OK" : "Failed", message, row.MessageData);
    return good;
}

VEK_STATUS _TulmTestMaskedVectors(TULM_ADAPTER_NODE* adapter,
                                  const TULM_VECTOR_REGISTERS& registers) {
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    const uint32_t causes = _TulmCausesOfRows(adapter);
    _TulmClearMessages(adapter);
    (void)VekWriteMacRegister32(adapter->VekHandle, registers.MaskSet, causes);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting MSIx auto-clear test\n");
    for (uint32_t vector = 0; vector < area.RowCount; ++vector) {
        VekKernelMemset(area.Rows[vector].Message, kNoMessageYet, sizeof(uint32_t));
    }
    (void)VekWriteMacRegister32(adapter->VekHandle, registers.AutoClear, causes);

    uint32_t passed = 0;
    while (passed < area.RowCount && SendsOnUnmasking(adapter, registers, passed)) ++passed;
    const uint32_t left = GetBits(ReadRegister(adapter, registers.Cause), VECTOR_CAUSES);
    if (left == 0 && passed == area.RowCount) return VEK_SUCCESS;

    VekDebugPrint(TULM_TRACE_TEST_ERROR, "MSI-X Interrupt Test:  Failed Auto-Clear test.");
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "Vectors test %d out of %d. InterruptRegister = 0x%08x (should be 0).", passed,
                  area.RowCount, left);
    return _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
}

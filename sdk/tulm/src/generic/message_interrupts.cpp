/*
 * Switches a PCI function between MSI and MSI-X, fills and restores its MSI-X table, and tests
 * whether interrupt causes send their MSI message. MSI_UNDER_TEST frames that test: its
 * constructor turns MSI on and points the message at a page in memory, its destructor puts the
 * saved registers back. In between, CauseSendsMessage raises one cause at a time and looks for the
 * data in that page. What a switch or a table fill saves has to be kept by the caller until the
 * matching restore.
 */
#include "generic/message_interrupts.h"

#include <initializer_list>
#include <iterator>

#include "entry/test_frame.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kWriteAttempts = 5;
constexpr uint32_t kSettleMs = 10;

struct MODE {
    uint32_t TULM_INTERRUPT_TEST_AREA::*Capability;
    uint32_t Enable;  // in its first dword
    uint32_t Site;    // the first of three numbers by which the trace tells its writes apart
    const char* Name;
};

// Message control is the upper half of the capability's first dword, so enable bit 0 of MSI lands
// on bit 16, and bit 15 of MSI-X on bit 31. The sites are 1 to 3 and 4 to 6, in the order off, on,
// restore.
constexpr MODE kMsi = {&TULM_INTERRUPT_TEST_AREA::MsiCapability, 1u << 16, 1, "MSI"};
constexpr MODE kMsix = {&TULM_INTERRUPT_TEST_AREA::MsixCapability, 1u << 31, 4, "MSIx"};

void WriteControl(const TULM_ADAPTER_NODE* adapter, uint32_t capability, uint32_t value,
                  uint32_t site) {
    for (uint32_t attempt = 0; attempt < kWriteAttempts; ++attempt) {
        (void)VekWritePciConfig32(adapter->Location, capability / 4, value);
        // Starts as a mismatch, so a read that fails without giving a value counts as a failed
        // attempt. After the fifth attempt the function returns with nothing but the traces to
        // show for it.
        uint32_t read = ~value;
        (void)VekReadPciConfig32(adapter->Location, capability / 4, &read);
        if (read == value) return;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      " MsgControl word didnt write line %d attempt %d, trying again\n", site,
                      attempt);
        VekDelayMilliseconds(kSettleMs);
    }
}

void SetMode(const TULM_ADAPTER_NODE* adapter, const MODE& mode, bool on, uint32_t* saved) {
    const uint32_t capability = adapter->InterruptTest.*mode.Capability;
    // 0 stands for a function without this capability; RestoreMode leaves at the same test, so a
    // word that was not saved here is not written there.
    if (capability == 0) return;
    uint32_t control = 0;
    (void)VekReadPciConfig32(adapter->Location, capability / 4, &control);
    if (saved != nullptr) *saved = control;
    // The other bits of the dword are kept. Config space is addressed in dwords, so a capability
    // at byte 0x50 is dword 20.
    WriteControl(adapter, capability, on ? control | mode.Enable : control & ~mode.Enable,
                 mode.Site + on);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " %s %s in PCI Express\n", on ? "Enabled" : "Disabled",
                  mode.Name);
}

void RestoreMode(const TULM_ADAPTER_NODE* adapter, const MODE& mode, const uint32_t* saved) {
    const uint32_t capability = adapter->InterruptTest.*mode.Capability;
    if (capability == 0 || saved == nullptr) return;
    WriteControl(adapter, capability, *saved, mode.Site + 2);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Restored original %s in PCI Express\n", mode.Name);
}

// The entry is indexed by a dword's place in the table, whatever the order of writing. With four
// dwords to an entry, dword 3 of vector 2 is register 11.
void WriteEntry(const TULM_ADAPTER_NODE* adapter, uint32_t vector, const uint32_t* entry,
                std::initializer_list<uint32_t> order) {
    for (const uint32_t dword : order) {
        (void)VekWriteAuxiliaryRegister32(adapter->VekHandle, MSIX_ENTRY_DWORDS * vector + dword,
                                          entry[dword]);
        VekDelayMicroseconds(1);
    }
}

void SaveAndProgramTable(const TULM_ADAPTER_NODE* adapter, uint32_t* saved) {
    const TULM_INTERRUPT_TEST_AREA& area = adapter->InterruptTest;
    // The whole table is saved before the first change, so saved needs room for MSIX_ENTRY_DWORDS
    // times RowCount values.
    for (uint32_t dword = 0; dword < MSIX_ENTRY_DWORDS * area.RowCount; ++dword) {
        (void)VekReadAuxiliaryRegister32(adapter->VekHandle, dword, &saved[dword]);
        VekDelayMicroseconds(1);
    }
    for (uint32_t vector = 0; vector < area.RowCount; ++vector) {
        const TULM_INTERRUPT_TEST_ROW& row = area.Rows[vector];
        const uint32_t entry[] = {static_cast<uint32_t>(row.PhysicalAddress),
                                  static_cast<uint32_t>(row.PhysicalAddress >> 32), row.MessageData,
                                  MSIX_VECTOR_UNMASKED};
        // The control dword goes last, so a masked vector is unmasked with its address and data
        // complete.
        WriteEntry(adapter, vector, entry,
                   {MSIX_ADDRESS_LOW, MSIX_ADDRESS_HIGH, MSIX_DATA, MSIX_CONTROL});
    }
    // Cleared once the table stands, so that a message that arrived during the programming is not
    // taken for a later one.
    for (uint32_t vector = 0; vector < area.RowCount; ++vector) {
        VekKernelMemset(area.Rows[vector].Message, 0, sizeof(uint32_t));
    }
}

uint32_t FirstMessageDword(const TULM_ADAPTER_NODE* adapter) {
    // Behind the control dword come address low, address high and data, the layout with a 64-bit
    // address. A capability at 0x50 gives dword 21.
    return adapter->InterruptTest.MsiCapability / 4 + 1;
}

struct CAUSE_REGISTERS {
    uint32_t Read, Set, MaskClear, MaskSet;
};

bool CauseSendsMessage(const TULM_ADAPTER_NODE* adapter, const CAUSE_REGISTERS& registers,
                       uint32_t bit) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const uint32_t cause = 1u << bit;
    uint16_t message = 0;
    uint32_t causes = 0;
    // The page is cleared and the causes are masked before one is enabled, so that data found
    // there afterwards belongs to this bit.
    VekKernelMemset(adapter->InterruptTest.MsiPage, 0, sizeof message);
    (void)VekWriteMacRegister32(handle, registers.MaskClear, UINT32_MAX);
    VekDelayMilliseconds(kSettleMs);
    (void)VekReadMacRegister32(handle, registers.Read, &causes);
    (void)VekWriteMacRegister32(handle, registers.MaskSet, cause);
    VekDelayMicroseconds(1);

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " MSI Interrupt Test: Pass %d, Setting ICS for bit %x\n",
                  bit, cause);
    (void)VekWriteMacRegister32(handle, registers.Set, cause);
    VekDelayMilliseconds(kSettleMs);
    // The value of the first read is dropped; zeroing keeps a failed second read from passing on
    // it.
    causes = 0;
    (void)VekReadMacRegister32(handle, registers.Read, &causes);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " MSI Interrupt Test: Pass %d, Read ICR: %x\n", bit,
                  causes);
    if ((causes & cause) == 0) {
        VekDebugPrint(
            TULM_TRACE_TEST_ERROR,
            " MSI Interrupt Test: Failed. The ICR did not respond to the ICS trigger for bit %d\n",
            cause);
        return false;
    }

    // Sixteen bits, the width of MSI message data. The cause is masked again before the message is
    // judged, so a wrong message leaves it masked too.
    VekKernelToUserMemcpy(&message, adapter->InterruptTest.MsiPage, sizeof message);
    (void)VekWriteMacRegister32(handle, registers.MaskClear, cause);
    if (message != TULM_MSI_DATA) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      " MSI Interrupt Test: Failed. Message Received/Expected %4.4X/%4.4X\n",
                      message, TULM_MSI_DATA);
        return false;
    }
    VekDelayMilliseconds(kSettleMs);
    return true;
}

}  // namespace

// One mode goes off before the other comes on: a function must never have both.
VEK_STATUS _TulmSwitchMsiMode(TULM_ADAPTER_NODE* adapter, bool enable_msi, bool switch_mode,
                              uint32_t* msi_control, uint32_t* msix_control) {
    // Here enable_msi has no effect; the words saved by the earlier switch are written back.
    if (!switch_mode) {
        RestoreMode(adapter, kMsix, msix_control);
        RestoreMode(adapter, kMsi, msi_control);
    } else if (enable_msi) {
        SetMode(adapter, kMsix, false, msix_control);
        SetMode(adapter, kMsi, true, msi_control);
    } else {
        SetMode(adapter, kMsi, false, msi_control);
        SetMode(adapter, kMsix, true, msix_control);
    }
    // A control word that did not take is traced by WriteControl and does not change this status.
    return VEK_SUCCESS;
}

uint32_t _TulmProgramMsiXTable(TULM_ADAPTER_NODE* adapter, uint32_t* saved, bool program) {
    const uint32_t count = adapter->InterruptTest.RowCount;
    if (program) {
        SaveAndProgramTable(adapter, saved);
        return count;
    }
    for (uint32_t vector = 0; vector < count; ++vector)
        _TulmRestoreMsiXEntry(adapter, saved, vector);
    return count;
}

// The mask first, so that a vector that was masked sends nothing to half an address.
void _TulmRestoreMsiXEntry(const TULM_ADAPTER_NODE* adapter, const uint32_t* saved,
                           uint32_t vector) {
    WriteEntry(adapter, vector, saved + MSIX_ENTRY_DWORDS * vector,
               {MSIX_CONTROL, MSIX_ADDRESS_LOW, MSIX_ADDRESS_HIGH, MSIX_DATA});
}

MSI_UNDER_TEST::MSI_UNDER_TEST(TULM_ADAPTER_NODE* adapter) : Adapter(adapter) {
    (void)_TulmSwitchMsiMode(adapter, true, true, &MsiControl, &MsixControl);
    const uint64_t page = adapter->InterruptTest.MsiPagePhysicalAddress;
    const uint32_t own[] = {static_cast<uint32_t>(page), static_cast<uint32_t>(page >> 32),
                            TULM_MSI_DATA};
    // Each dword is saved before it is overwritten, for the destructor to write back.
    for (uint32_t i = 0; i < std::size(own); ++i) {
        (void)VekReadPciConfig32(adapter->Location, FirstMessageDword(adapter) + i, &Message[i]);
        (void)VekWritePciConfig32(adapter->Location, FirstMessageDword(adapter) + i, own[i]);
    }
}

MSI_UNDER_TEST::~MSI_UNDER_TEST() {
    (void)_TulmSwitchMsiMode(Adapter, true, false, &MsiControl, &MsixControl);
    for (uint32_t i = 0; i < std::size(Message); ++i) {
        (void)VekWritePciConfig32(Adapter->Location, FirstMessageDword(Adapter) + i, Message[i]);
    }
}

VEK_STATUS _TulmGenericTestMsiInterrupt(TULM_ADAPTER_NODE* adapter, uint32_t cause_read,
                                        uint32_t cause_set, uint32_t mask_clear, uint32_t mask_set,
                                        const uint8_t* selected) {
    const VEK_STATUS failed = _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering Generic PCI-E MSI Interrupt Test\n");
    const CAUSE_REGISTERS registers = {cause_read, cause_set, mask_clear, mask_set};
    // Its destructor runs on both returns below, so the saved registers are written back after a
    // failed cause too.
    const MSI_UNDER_TEST msi(adapter);
    for (uint32_t bit = 0; bit < TULM_INTERRUPT_CAUSES; ++bit) {
        // The array needs TULM_INTERRUPT_CAUSES bytes; a zero skips its bit, and the first cause
        // that fails ends the test.
        if (selected[bit] != 0 && !CauseSendsMessage(adapter, registers, bit)) return failed;
    }
    return VEK_SUCCESS;
}

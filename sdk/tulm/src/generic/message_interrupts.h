// Puts an adapter into a message-signalled mode and points its messages at memory that a test can
// watch. All of it works on adapter->InterruptTest, as TulmSetupInterruptTest has filled it.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

constexpr uint16_t TULM_MSI_DATA = 0xBEEF;
constexpr uint32_t TULM_INTERRUPT_CAUSES = 32;

// The dwords of an entry of the MSI-X table.
constexpr uint32_t MSIX_ADDRESS_LOW = 0, MSIX_ADDRESS_HIGH = 1, MSIX_DATA = 2, MSIX_CONTROL = 3;
constexpr uint32_t MSIX_ENTRY_DWORDS = 4;
constexpr uint32_t MSIX_VECTOR_UNMASKED = 0, MSIX_VECTOR_MASKED = 1;

// With `switch_mode`, turns MSI (else MSI-X) on and the other off, and hands out the first dwords
// of both capabilities as they were; without, writes those back. Either word may be null. A
// capability whose offset is 0 is left alone. Always succeeds.
VEK_STATUS _TulmSwitchMsiMode(TULM_ADAPTER_NODE* adapter, bool enable_msi, bool switch_mode,
                              uint32_t* msi_control, uint32_t* msix_control);

// With `program`, saves one table entry for each row, points it at the row's word, unmasks it and
// clears the word; without, puts the saved entries back. Returns the number of rows.
uint32_t _TulmProgramMsiXTable(TULM_ADAPTER_NODE* adapter, uint32_t* saved, bool program);
void _TulmRestoreMsiXEntry(const TULM_ADAPTER_NODE* adapter, const uint32_t* saved,
                           uint32_t vector);

// While it lives, the adapter is in MSI mode and sends TULM_MSI_DATA to its MsiPage.
struct MSI_UNDER_TEST {
    explicit MSI_UNDER_TEST(TULM_ADAPTER_NODE* adapter);
    ~MSI_UNDER_TEST();
    MSI_UNDER_TEST(const MSI_UNDER_TEST&) = delete;

    TULM_ADAPTER_NODE* const Adapter;
    uint32_t MsiControl = 0;
    uint32_t MsixControl = 0;
    uint32_t Message[3] = {};  // address and data as they were
};

// Raises each cause whose byte in `selected` (TULM_INTERRUPT_CAUSES of them) is not 0, and expects
// it in the cause register and as a message. The adapter has an MsiPage.
VEK_STATUS _TulmGenericTestMsiInterrupt(TULM_ADAPTER_NODE* adapter, uint32_t cause_read,
                                        uint32_t cause_set, uint32_t mask_clear, uint32_t mask_set,
                                        const uint8_t* selected);

// The alternate RAM, whose dwords override settings of the NVM, and the multi-function set-up
// that is kept in it. Addresses and counts are in dwords; outputs change only on success.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_adminq.h"

// The second address of an access to one dword.
constexpr uint32_t BRENQ_ALT_RAM_NO_ADDRESS = 0xFFFFFFFF;

// `value2` may be null.
brenq_status brenq_aq_alt_ram_read(brenq_hw* hw, uint32_t address1, uint32_t address2,
                                   uint32_t* value1, uint32_t* value2);
brenq_status brenq_aq_alt_ram_write(brenq_hw* hw, uint32_t address1, uint32_t value1,
                                    uint32_t address2, uint32_t value2);
// BRENQ_TOO_LARGE for more than a buffer of the queue holds.
brenq_status brenq_aq_alt_ram_read_block(brenq_hw* hw, uint32_t address, uint32_t count,
                                         void* buffer);
brenq_status brenq_aq_alt_ram_write_block(brenq_hw* hw, uint32_t address, uint32_t count,
                                          const void* buffer);
brenq_status brenq_aq_alt_ram_finish_config(brenq_hw* hw, uint8_t mode, bool* reset_needed);

// Dwords 15 and 14 of this function's 64, and whether each is marked valid.
brenq_status brenq_read_pf_alternate_words(brenq_hw* hw, uint32_t* word15, uint32_t* word14,
                                           bool* valid14, bool* valid15);

constexpr uint32_t BRENQ_MFP_MODE_FLEX10 = 1;

// Gives function i the outer VLAN tag i + 1 and priority 0, then closes the configuration, whose
// status is the result.
brenq_status brenq_configure_alternate_structure(brenq_hw* hw, uint32_t pf_count);
// On function 0 of a controller in Flex10 mode: the above, then a core reset. Elsewhere nothing.
brenq_status brenq_init_mfp_altram(brenq_hw* hw, uint32_t mode);

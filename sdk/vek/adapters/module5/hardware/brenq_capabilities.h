// Asking the firmware what the device and this function can do.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_adminq.h"

struct brenq_capability_element {
    uint16_t id;
    uint8_t major_revision;
    uint8_t reserved1;
    uint32_t number;
    uint32_t logical_id;
    uint32_t physical_id;
    uint8_t reserved2[16];
};
static_assert(sizeof(brenq_capability_element) == 32);

// `list` is BRENQ_AQ_LIST_FUNCTION_CAPABILITIES or BRENQ_AQ_LIST_DEVICE_CAPABILITIES; success
// fills that record of hw. *needed_length (may be null) receives the length that the firmware
// reported, also after a failure: that is how a caller learns that his buffer was too small.
brenq_status brenq_aq_list_capabilities(brenq_hw* hw, void* buffer, uint16_t length,
                                        uint16_t* needed_length, uint16_t list,
                                        const brenq_aq_cmd_details* details = nullptr);

// Adds `count` elements, at any alignment, to the record of `list`, and counts ports and
// partitions, for which it sends commands.
void brenq_parse_capabilities(brenq_hw* hw, const void* elements, uint32_t count, uint16_t list);

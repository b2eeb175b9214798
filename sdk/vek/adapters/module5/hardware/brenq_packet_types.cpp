/*
 * Builds the packet type table at compile time and can trace the rows whose stored number differs
 * from their index.
 */
#include "module5/hardware/brenq_packet_types.h"

#include "module5/hardware/brenq_osdep.h"

namespace {

// Each row starts as its own index, and the SCTP field is added in bits 19:18: row 0x43 becomes
// 0x40043 and row 0x63 becomes 0x80063.
constexpr std::array<uint32_t, BRENQ_PACKET_TYPE_COUNT> build_table() {
    std::array<uint32_t, BRENQ_PACKET_TYPE_COUNT> table{};
    for (uint32_t type = 0; type < table.size(); ++type) table[type] = type;
    table[BRENQ_PACKET_TYPE_IPV4_SCTP] |= PutBits(0u, BRENQ_PACKET_TYPE_SCTP, 1);
    table[BRENQ_PACKET_TYPE_IPV6_SCTP] |= PutBits(0u, BRENQ_PACKET_TYPE_SCTP, 2);
    return table;
}

}  // namespace

constinit const std::array<uint32_t, BRENQ_PACKET_TYPE_COUNT> brenq_ptype_table = build_table();

void brenq_internally_validate_ptype_table() {
    brenq_trace("%s: internally_validate_ptype_table\n", __func__);
    brenq_trace("%s: Table size:  0x%x\n", __func__, BRENQ_PACKET_TYPE_COUNT);
    for (uint32_t row = 0; row < BRENQ_PACKET_TYPE_COUNT; ++row) {
        // Only the number field is compared, as the classification above it would make the SCTP
        // rows differ.
        const uint32_t type = GetBits(brenq_ptype_table[row], BRENQ_PACKET_TYPE_NUMBER);
        if (type != row) brenq_trace("%s: Row 0x%X contains ptype 0x%X\n", __func__, row, type);
    }
}

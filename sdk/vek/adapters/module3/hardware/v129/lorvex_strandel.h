// Strandel, the receive filter that steers flows to queues, from the V129 on.
// Set one mode up, signature or perfect, then add filters. The table lives in the adapter alone.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr lorvex_status LORVEX_FAIL_FILTER_COMMAND{-38};  // the command register stays busy

constexpr uint32_t LORVEX_STDL_HASH = 0xEE28;
constexpr uint32_t LORVEX_STDL_COMMAND = 0xEE2C;
constexpr uint32_t LORVEX_STDL_COMMAND_REMOVE = 2;

constexpr uint8_t LORVEX_STDL_DROP_QUEUE = 127;

// A flow, or the mask of the bits that count. Hashes take it as 14 little-endian words.
struct lorvex_stdl_flow_input {
    uint8_t pool;
    uint8_t flow_type;  // bits 1:0 the L4 protocol, bit 2 a further type, bit 4 tunnelled
    uint16_t vlan;      // this and the ports in network byte order
    uint32_t first_address[4];
    uint32_t second_address[4];
    uint8_t inner_mac[6];  // these three in tunnel mode
    uint16_t tunnel_type;
    uint32_t tunnel_id;
    uint16_t first_port;
    uint16_t second_port;
    uint16_t flex_bytes;
    uint16_t bucket_hash;  // left by the perfect hash; 0 in a mask
};
static_assert(sizeof(lorvex_stdl_flow_input) == 56);

// ---- The table. An `allocation` of 1 to 3 takes 64, 128 or 256 KB from the receive buffer.

lorvex_status lorvex_reinit_stdl_tables_V129(lorvex_hw* hw);
lorvex_status lorvex_init_stdl_signature_V129(lorvex_hw* hw, uint32_t allocation);
lorvex_status lorvex_init_stdl_perfect_V129(lorvex_hw* hw, uint32_t allocation, bool tunnel_mode);
// Empties the table.
void lorvex_set_stdl_drop_queue_V129(lorvex_hw* hw, uint8_t queue, bool ignored);
void lorvex_stdl_enable_V129(lorvex_hw* hw, uint32_t control);
// *command gets the last value read.
lorvex_status lorvex_stdl_wait_command_V129(lorvex_hw* hw, uint32_t* command);

// ---- Signature filters. `input` is word 0 of the flow, `common` the XOR of its other words.

// The signature in bits 30:16, the bucket in bits 14:0.
uint32_t lorvex_stdl_compute_signature_hash_V129(uint32_t input, uint32_t common);
// A flow without an L4 protocol is only traced.
void lorvex_stdl_add_signature_filter_V129(lorvex_hw* hw, uint32_t input, uint32_t common,
                                           uint8_t queue);

// ---- Perfect filters. All share the mask that was set last.

// Leaves `input` masked, with its bucket hash.
void lorvex_stdl_compute_perfect_hash_V129(lorvex_stdl_flow_input* input,
                                           const lorvex_stdl_flow_input* mask);
// A mask that the hardware cannot express is refused before anything is written.
lorvex_status lorvex_stdl_set_input_mask_V129(lorvex_hw* hw, const lorvex_stdl_flow_input* mask,
                                              bool tunnel_mode);
// These two need the input as the hash left it.
lorvex_status lorvex_stdl_write_perfect_filter_V129(lorvex_hw* hw,
                                                    const lorvex_stdl_flow_input* input,
                                                    uint16_t index, uint8_t queue,
                                                    bool tunnel_mode);
lorvex_status lorvex_stdl_erase_perfect_filter_V129(lorvex_hw* hw,
                                                    const lorvex_stdl_flow_input* input,
                                                    uint16_t index);
// Chooses the mask's flow type, then sets the mask, hashes and writes.
lorvex_status lorvex_stdl_add_perfect_filter_V129(lorvex_hw* hw, lorvex_stdl_flow_input* input,
                                                  lorvex_stdl_flow_input* mask, uint16_t index,
                                                  uint8_t queue, bool tunnel_mode);

// The registers of a switch's host interface. All are numbered by 32-bit words.
#pragma once
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t JORSK_REGISTER_BYTES = 0x40'0000;
constexpr uint32_t JORSK_MSIX_BYTES = 0x2000;
constexpr uint32_t JORSK_BAR4_BYTES = 0x400'0000;
// In a register's number: it is one of the switch's own, behind the third memory resource.
constexpr uint32_t JORSK_BAR4 = 0x8000'0000;

// ---- The function

constexpr uint32_t JORSK_CONTROL = 0;
constexpr BIT_FIELD JORSK_CONTROL_VF_RESET = Bits(3, 3);
constexpr BIT_FIELD JORSK_CONTROL_BAR4_ALLOWED = Bits(2, 2);

constexpr uint32_t JORSK_EXTENDED_CONTROL = 1;
constexpr BIT_FIELD JORSK_EXTENDED_CONTROL_LOOPBACK = Bits(2, 2);

constexpr uint32_t JORSK_INTERRUPT_MASK = 7;
constexpr uint32_t JORSK_INTERRUPT_MASK_ALL = 0x5555'5555;

// Three groups of registers that each record one fault.
constexpr uint32_t JORSK_FAULT_GROUP_0 = 8;
constexpr uint32_t JORSK_FAULT_GROUP_1 = 16;
constexpr uint32_t JORSK_FAULT_GROUP_2 = 28;
constexpr uint32_t JORSK_FAULT_ADDRESS_LOW = 0;
constexpr uint32_t JORSK_FAULT_ADDRESS_HIGH = 1;
constexpr uint32_t JORSK_FAULT_DETAILS = 2;
constexpr uint32_t JORSK_FAULT_SOURCE = 3;
constexpr BIT_FIELD JORSK_FAULT_SOURCE_VALID = Bits(15, 15);  // a written 1 clears it
constexpr BIT_FIELD JORSK_FAULT_SOURCE_IS_PF = Bits(14, 14);
constexpr BIT_FIELD JORSK_FAULT_SOURCE_VF = Bits(13, 8);
constexpr BIT_FIELD JORSK_FAULT_SOURCE_TYPE = Bits(7, 0);

// The MAC address as a 64-bit identifier: two bytes of 0xFF stand between its halves.
constexpr uint32_t JORSK_ADDRESS_LOW = 0x28;
constexpr uint32_t JORSK_ADDRESS_HIGH = 0x29;
// A register with half an address has it in one of these ways, and a marker in the byte left over.
constexpr BIT_FIELD JORSK_ADDRESS_UPPER_BYTES = Bits(31, 8);
constexpr BIT_FIELD JORSK_ADDRESS_LOWEST_BYTE = Bits(7, 0);
constexpr BIT_FIELD JORSK_ADDRESS_HIGHEST_BYTE = Bits(31, 24);
constexpr BIT_FIELD JORSK_ADDRESS_LOWER_BYTES = Bits(23, 0);

constexpr uint32_t JORSK_DMA_CONTROL = 0x20C3;
constexpr BIT_FIELD JORSK_DMA_CONTROL_RESET = Bits(29, 29);
constexpr BIT_FIELD JORSK_DMA_CONTROL_AT_RX_SETUP = Bits(8, 8);
constexpr BIT_FIELD JORSK_DMA_CONTROL_RX_BUSY = Bits(7, 7);
constexpr BIT_FIELD JORSK_DMA_CONTROL_RX_ENABLE = Bits(4, 4);
constexpr BIT_FIELD JORSK_DMA_CONTROL_TX_BUSY = Bits(3, 3);
constexpr BIT_FIELD JORSK_DMA_CONTROL_TX_ENABLE = Bits(0, 0);

constexpr uint32_t JORSK_DMA_STATUS = 0x20C4;
constexpr BIT_FIELD JORSK_DMA_STATUS_SWITCH_READY = Bits(13, 13);

constexpr uint32_t JORSK_DMA_SETUP_0 = 0x20C5;
constexpr uint32_t JORSK_DMA_SETUP_1 = 0x20C6;
constexpr uint32_t JORSK_DMA_SETUP_2 = 0x20C7;
constexpr BIT_FIELD JORSK_DMA_SETUP_2_AT_START = Bits(7, 7);

constexpr uint32_t JORSK_GLOBAL_COUNTERS = 0x3800;
constexpr uint32_t JORSK_DMA_MASK_HIGH = 0x381C;

constexpr uint32_t JORSK_RESET_STATUS = 0x1'3000;
constexpr BIT_FIELD JORSK_RESET_STATUS_DONE = Bits(8, 8);

constexpr uint32_t JORSK_PLATFORM = 0x1'886A;  // 0 on a real switch

// ---- From a destination's logical port (glort) to a queue

constexpr uint32_t JORSK_DECODERS = 8;

constexpr uint32_t JORSK_DGLORT_MAP(uint32_t decoder) { return 0x30 + decoder; }
// The fields of a map, also of the one that the switch manager hands out.
constexpr BIT_FIELD JORSK_MAP_MASK = Bits(31, 16);
constexpr BIT_FIELD JORSK_MAP_GLORT = Bits(15, 0);
constexpr uint32_t JORSK_MAP_NONE = 0x0000'FFFF;   // matches no glort
constexpr uint32_t JORSK_MAP_EXACT = 0xFFFF'0000;  // matches glort 0

constexpr uint32_t JORSK_DGLORT_DECODER(uint32_t decoder) { return 0x38 + decoder; }
constexpr BIT_FIELD JORSK_DECODER_INNER_RSS = Bits(27, 27);
constexpr BIT_FIELD JORSK_DECODER_RSS_LENGTH = Bits(26, 24);
constexpr BIT_FIELD JORSK_DECODER_FIRST_QUEUE = Bits(23, 16);
constexpr BIT_FIELD JORSK_DECODER_CLASS_LENGTH = Bits(15, 14);
constexpr BIT_FIELD JORSK_DECODER_FIRST_VSI = Bits(13, 7);
constexpr BIT_FIELD JORSK_DECODER_VSI_LENGTH = Bits(6, 4);
constexpr BIT_FIELD JORSK_DECODER_QUEUE_LENGTH = Bits(3, 0);

// ---- The tables of a VSI; that of the physical function is number 0

constexpr uint32_t JORSK_LAST_VSI = 64;
constexpr uint32_t JORSK_RSS_KEY_WORDS = 10;
constexpr uint32_t JORSK_RSS_TABLE_WORDS = 32;
constexpr uint32_t JORSK_VLAN_TABLE_WORDS = 128;
constexpr uint32_t JORSK_VLANS_PER_WORD = 32;
constexpr uint32_t JORSK_VLAN_COUNT = 4096;

constexpr uint32_t JORSK_RSS_KEY(uint32_t vsi) { return 0x800 + 16 * vsi; }
constexpr uint32_t JORSK_RSS_TABLE(uint32_t vsi) { return 0x1000 + 32 * vsi; }
constexpr uint32_t JORSK_RSS_CONTROL(uint32_t vsi) { return 0x2100 + vsi; }
constexpr uint32_t JORSK_VLAN_TABLE(uint32_t vsi) { return 0x1'4000 + 128 * vsi; }

// ---- Queues; a virtual function numbers its own from 0

constexpr uint32_t JORSK_ALL_QUEUES = 256;
constexpr uint32_t JORSK_PF_QUEUES = 128;
constexpr uint32_t JORSK_MOST_VF_QUEUES = 16;

constexpr uint32_t JORSK_RX_QUEUE(uint32_t queue) { return 0x4000 + 64 * queue; }
constexpr uint32_t JORSK_RX_BASE_LOW(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 0; }
constexpr uint32_t JORSK_RX_BASE_HIGH(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 1; }
constexpr uint32_t JORSK_RX_LENGTH(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 2; }
constexpr uint32_t JORSK_RX_SETUP(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 3; }
constexpr uint32_t JORSK_RX_HEAD(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 4; }
constexpr uint32_t JORSK_RX_TAIL(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 5; }
constexpr uint32_t JORSK_RX_CONTROL(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 6; }
constexpr BIT_FIELD JORSK_RX_CONTROL_OWNER = Bits(8, 2);
constexpr BIT_FIELD JORSK_RX_CONTROL_ENABLE = Bits(0, 0);
constexpr uint32_t JORSK_RX_OPTIONS(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 7; }
constexpr uint32_t JORSK_RX_BUFFERS(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 9; }
constexpr BIT_FIELD JORSK_RX_BUFFERS_SIZE = Bits(7, 0);  // in units of 256 bytes
constexpr uint32_t JORSK_RX_PACKETS(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 10; }
constexpr uint32_t JORSK_RX_THIRD_COUNTER(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 11; }
constexpr uint32_t JORSK_RX_BYTES(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 12; }  // 48 bits
constexpr uint32_t JORSK_RX_GLORT(uint32_t queue) { return JORSK_RX_QUEUE(queue) + 14; }

constexpr uint32_t JORSK_TX_QUEUE(uint32_t queue) { return 0x8000 + 64 * queue; }
constexpr uint32_t JORSK_TX_BASE_LOW(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 0; }
constexpr uint32_t JORSK_TX_BASE_HIGH(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 1; }
constexpr uint32_t JORSK_TX_LENGTH(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 2; }
constexpr BIT_FIELD JORSK_TX_LENGTH_TIMER_SCALE =
    Bits(11, 9);  // of a virtual function's idle queue
constexpr uint32_t JORSK_TX_SETUP(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 3; }
constexpr uint32_t JORSK_TX_HEAD(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 4; }
constexpr uint32_t JORSK_TX_TAIL(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 5; }
constexpr uint32_t JORSK_TX_CONTROL(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 6; }
constexpr BIT_FIELD JORSK_TX_CONTROL_PUSH = Bits(28, 28);
constexpr BIT_FIELD JORSK_TX_CONTROL_ENABLE = Bits(14, 14);
constexpr uint32_t JORSK_TX_ASSIGNMENT(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 7; }
constexpr BIT_FIELD JORSK_TX_ASSIGNMENT_VLAN = Bits(27, 16);
constexpr BIT_FIELD JORSK_TX_ASSIGNMENT_LIMITER = Bits(15, 10);
constexpr BIT_FIELD JORSK_TX_ASSIGNMENT_CLASS = Bits(9, 7);
constexpr BIT_FIELD JORSK_TX_ASSIGNMENT_OWNER = Bits(6, 0);
constexpr uint32_t JORSK_TX_ASSIGNMENT_OF_PF = 0x1000'003F;
constexpr uint32_t JORSK_TX_PACKETS(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 9; }
constexpr uint32_t JORSK_TX_BYTES(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 10; }  // 48 bits
constexpr uint32_t JORSK_TX_INTERRUPT(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 12; }
constexpr uint32_t JORSK_TX_INTERRUPT_WORD(uint32_t queue) { return 0x5'0000 | queue << 3; }
constexpr uint32_t JORSK_TX_GLORT(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 13; }
constexpr uint32_t JORSK_TX_OPTIONS(uint32_t queue) { return JORSK_TX_QUEUE(queue) + 14; }

// In push mode a descriptor's four words are written here; it leaves with the last one.
constexpr uint32_t JORSK_PUSH_DESCRIPTORS = 256;
constexpr uint32_t JORSK_TX_PUSH_WINDOW(uint32_t queue, uint32_t index) {
    return 0x4'0000 + 1024 * queue + 4 * index;
}

// The owner of a queue, in both directions.
constexpr uint32_t JORSK_OWNER_PF = 0x3F;
constexpr uint32_t JORSK_OWNER_VF(uint32_t vf) { return 0x40 | vf; }

// ---- Virtual functions

constexpr uint32_t JORSK_MOST_VFS = 64;
constexpr uint32_t JORSK_QUEUE_MAP_ENTRIES = 2048;

constexpr uint32_t JORSK_RATE_CREDIT(uint32_t vf) { return 0x2000 + vf; }
constexpr uint32_t JORSK_RATE_MOST_CREDIT(uint32_t vf) { return 0x2040 + vf; }
constexpr uint32_t JORSK_RATE_REFILL(uint32_t vf) { return 0x2080 + vf; }
constexpr uint32_t JORSK_TX_QUEUE_MAP(uint32_t entry) { return 0x2800 + entry; }
constexpr uint32_t JORSK_RX_QUEUE_MAP(uint32_t entry) { return 0x3000 + entry; }
constexpr uint32_t JORSK_VF_RESET_ACKNOWLEDGE = 0x1'8846;  // two words, a bit for each function

// ---- Interrupt moderators: a list in which each names the one below it

constexpr uint32_t JORSK_PF_MODERATORS = 256;
constexpr uint32_t JORSK_ALL_MODERATORS = 768;

constexpr uint32_t JORSK_VECTOR_MASK(uint32_t vector) { return 0x1'1003 + 4 * vector; }
constexpr uint32_t JORSK_MODERATOR_CONTROL = 0x1'2000;
constexpr uint32_t JORSK_MODERATOR_CONTROL_RUN = 0x400;
constexpr uint32_t JORSK_MODERATOR_LINK(uint32_t moderator) { return 0x1'2800 + 2 * moderator; }

// ---- Mailboxes

constexpr uint32_t JORSK_VF_MAILBOX_CONTROL = 0x10;  // these two as the virtual function sees them
constexpr uint32_t JORSK_VF_MAILBOX_MEMORY = 0x28;
constexpr uint32_t JORSK_MAILBOX_WORDS = 16;  // both halves
constexpr uint32_t JORSK_MAILBOX_MEMORY(uint32_t vf) { return 0x1'8000 + JORSK_MAILBOX_WORDS * vf; }
constexpr uint32_t JORSK_MAILBOX_CONTROL(uint32_t vf) { return 0x1'8800 + vf; }
constexpr uint32_t JORSK_MANAGER_MAILBOX_MEMORY = 0x1'8600;
constexpr uint32_t JORSK_MANAGER_MAILBOX_CONTROL = 0x1'8842;

// The bits of every mailbox's control register.
constexpr uint32_t JORSK_MAILBOX_HOST_RESET = 0x600;
constexpr uint32_t JORSK_MAILBOX_SIMULATED_REQUEST = 0x100;  // on a test platform
constexpr uint32_t JORSK_MAILBOX_INTERRUPT_OFF = 0x40;
constexpr uint32_t JORSK_MAILBOX_INTERRUPT_ON = 0x20;
constexpr uint32_t JORSK_MAILBOX_PEER_ACKNOWLEDGED = 0x10;  // a written 1 clears these two
constexpr uint32_t JORSK_MAILBOX_PEER_REQUESTED = 0x8;
constexpr uint32_t JORSK_MAILBOX_ACKNOWLEDGE = 0x4;
constexpr uint32_t JORSK_MAILBOX_REQUEST = 0x2;

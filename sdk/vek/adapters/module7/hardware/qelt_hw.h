// The record that every routine of the 100 GbE hardware code receives, and that code's results.
// One thread at a time uses a record.
#pragma once
#include <cstdint>

#include "vek/records.h"

enum [[nodiscard]] qelt_status : int32_t{};

constexpr qelt_status QELT_SUCCESS{0};
constexpr qelt_status QELT_BAD_PARAMETER{-1};
constexpr qelt_status QELT_WRONG_STATE{-3};  // a ring is set up already, or not at all
constexpr qelt_status QELT_BAD_POINTER{-5};
constexpr qelt_status QELT_BAD_SIZE{-6};
constexpr qelt_status QELT_UNSUPPORTED_DEVICE{-8};
constexpr qelt_status QELT_RESET_TIMEOUT{-9};
constexpr qelt_status QELT_NO_DMA_MEMORY = QELT_RESET_TIMEOUT;
constexpr qelt_status QELT_UNSUPPORTED_API{-10};
constexpr qelt_status QELT_OUT_OF_MEMORY{-11};
constexpr qelt_status QELT_BAD_CONFIGURATION{-12};
constexpr qelt_status QELT_BAD_RESET_KIND{-13};
constexpr qelt_status QELT_NVM_BAD_RANGE{-50};
constexpr qelt_status QELT_NVM_BAD_CHECKSUM{-51};  // wrong, or not computable
constexpr qelt_status QELT_NVM_BLANK{-53};
constexpr qelt_status QELT_REGISTER_UNREADABLE{-54};
constexpr qelt_status QELT_CQ_FAILED{-100};  // the queue's last error says why
constexpr qelt_status QELT_CQ_TIMEOUT{-101};
constexpr qelt_status QELT_CQ_FULL{-102};
constexpr qelt_status QELT_CQ_NO_EVENT{-103};
constexpr qelt_status QELT_CQ_UNUSABLE{-104};  // not set up, or its head lies beyond the ring

struct qelt_hw;

struct qelt_dma_mem {
    void* address;  // null: nothing is allocated
    uint64_t physical_address;
    uint64_t size;
};

struct qelt_lock {};

// ---- Control queues

// Little-endian, like the host.
struct qelt_cq_desc {
    uint16_t flags;
    uint16_t opcode;
    uint16_t datalen;  // bytes in the buffer
    uint16_t retval;
    uint32_t cookie_high;
    uint32_t cookie_low;
    // Each command has its own layout over these 16 bytes; see qelt_cq_field.
    uint32_t param0;
    uint32_t param1;
    uint32_t addr_high;  // with a buffer: its bus address, filled in by the send
    uint32_t addr_low;
};
static_assert(sizeof(qelt_cq_desc) == 32);

using qelt_cq_completion = void (*)(qelt_hw* hw, qelt_cq_desc* desc);

struct qelt_cq_cmd_details {
    qelt_cq_completion completion;  // called when the command's slot is reclaimed; may be null
    uint8_t markers[2];
    qelt_cq_desc* write_back;  // receives the descriptor as it was last seen; may be null
};

struct qelt_cq_registers {
    uint32_t head;
    uint32_t tail;
    uint32_t length;
    uint32_t base_high;
    uint32_t base_low;
    uint32_t length_mask;
    uint32_t enable;     // the bit of the length register
    uint32_t head_mask;  // of a receive ring
};

struct qelt_cq_ring {
    qelt_dma_mem* buffers;  // one for each slot
    qelt_dma_mem descriptors;
    qelt_cq_cmd_details* details;  // of a send ring: one for each slot
    uint16_t count;                // of slots; 0: not set up
    uint16_t next_to_use;          // of a receive ring: the head last seen
    uint16_t next_to_clean;
    qelt_cq_registers registers;
};

// A queue of this kind tells the firmware before it shuts down. The admin queue has kind 0.
constexpr uint32_t QELT_CQ_KIND_ANNOUNCING = 1;

struct qelt_cq_info {
    uint32_t kind;
    qelt_cq_ring receive;
    qelt_cq_ring send;
    uint32_t send_timeout;  // polls, a millisecond apart
    uint16_t receive_entries;
    uint16_t send_entries;
    uint16_t receive_buffer_size;
    uint16_t send_buffer_size;
    qelt_lock send_lock;
    qelt_lock receive_lock;
    uint32_t last_send_error;     // the low byte of the last command's return value
    uint32_t last_receive_error;  // the return value of the last event with the error flag
};

// ---- What the firmware tells

struct qelt_hw_caps {
    uint32_t switch_mode;
    uint32_t manageability_mode;
    uint32_t manageability_protocols;
    uint32_t os2bmc;
    uint32_t valid_functions;
    uint8_t sr_iov;
    uint8_t quvix;
    uint8_t ieee_802_1qbg;
    uint8_t ieee_802_1qbh;
    uint8_t dcb;
    uint8_t iscsi;
    uint8_t ieee_1588;
    uint8_t cem;
    uint8_t iwarp;
    uint32_t active_tc_bitmap;
    uint32_t tc_maximum;
    uint32_t rss_table_size;
    uint32_t rss_table_width;
    uint32_t rx_queue_count;
    uint32_t first_rx_queue;
    uint32_t tx_queue_count;
    uint32_t first_tx_queue;
    uint32_t msix_vectors;
    uint32_t msix_vf_vectors;
    uint32_t maximum_mtu;
    uint8_t led_pins[11];  // from pin 1 on
    uint8_t sdp_pins[7];   // from pin 1 on
    uint32_t mdio_port_mode;
    uint32_t mdio_port_number;
    uint64_t csr_write_protection;
    uint8_t wol_proxy_flags[3];
    uint32_t wol_proxy_filters;
    uint32_t wol_proxy_vsi;
    uint8_t egress_inline_ipsec;
    uint32_t egress_target;
    uint8_t ingress_inline_ipsec;
    uint32_t ingress_target;
    uint32_t vf_count;
    uint32_t vsi_count;
    uint32_t flow_filters;
    uint32_t flow_filters_best_effort;
    uint32_t vf_base;
};

struct qelt_nvm_info {
    uint64_t semaphore_deadline;  // of the lock; 0 while it is not held
    uint32_t shadow_ram_words;    // up to 65,536
    bool blank;                   // the flash is reached through the SPI controller only
};

// ---- The record

constexpr uint32_t QELT_MAC_QLT100 = 1;
constexpr uint32_t QELT_MAC_OTHER = 3;

constexpr uint32_t QELT_MAC_ADDRESS_BYTES = 6;
constexpr uint32_t QELT_MAX_PORTS = 8;

struct qelt_hw {
    VEK_ADAPTER_HANDLE adapter;
    uint32_t mac_type;
    uint8_t mac_addresses[3][QELT_MAC_ADDRESS_BYTES];
    uint64_t port_values[QELT_MAX_PORTS];
    uint8_t function_number;
    qelt_nvm_info nvm;
    qelt_hw_caps device_caps;
    qelt_hw_caps function_caps;
    qelt_cq_info admin_queue;  // the only one that is ever started
    qelt_cq_info second_queue;
    qelt_cq_info mailbox_queue;
    uint8_t api_major;
    uint8_t api_minor;
    uint8_t firmware_major;
    uint8_t firmware_minor;
    uint32_t firmware_build;
    uint16_t device_id;
    uint16_t vendor_id;
    uint16_t subsystem_id;
    uint16_t subsystem_vendor_id;
    uint8_t revision;
    uint64_t debug_mask;  // categories whose descriptors are traced
    bool slow_device;     // needs a pause before every command
    bool skip_api_check;
    bool admin_queue_running;
    bool flash_debug_mode;
    bool flash_size_rediscovered;
    qelt_lock lock;
};

// The hardware structure of a 40 GbE function and the status numbers of the hardware code.
// The module zero-fills the structure, sets the fields marked "module" and then calls
// brenq_init_shared_code. One thread drives a structure at a time.
#pragma once
#include <cstdint>

struct VEK_ADAPTER_STRUCTURE;
struct brenq_aq_cmd_details;
struct brenq_hmc_obj_info;
struct brenq_hmc_sd_entry;

// 0 or a negative number. Only the module's operations turn it into a VEK_STATUS.
enum [[nodiscard]] brenq_status : int32_t{};

constexpr brenq_status BRENQ_SUCCESS{0};
constexpr brenq_status BRENQ_FAILED{-1};
constexpr brenq_status BRENQ_BAD_CHECKSUM{-2};  // wrong, or not computable
constexpr brenq_status BRENQ_BAD_CONFIGURATION{-4};
constexpr brenq_status BRENQ_BAD_PARAMETER{-5};
constexpr brenq_status BRENQ_PHY_ASK_AGAIN{-7};
constexpr brenq_status BRENQ_BAD_MAC_ADDRESS{-10};
constexpr brenq_status BRENQ_UNSUPPORTED_DEVICE{-11};
constexpr brenq_status BRENQ_RESET_INCOMPLETE{-15};
constexpr brenq_status BRENQ_OUT_OF_MEMORY{-18};
constexpr brenq_status BRENQ_BAD_POINTER{-19};  // or signature, of a host-memory-cache record
constexpr brenq_status BRENQ_TOO_LARGE{-26};
constexpr brenq_status BRENQ_QUEUE_UNUSABLE{-32};  // stopped, or its head lies beyond the ring
constexpr brenq_status BRENQ_POLL_TIMEOUT{-37};
constexpr brenq_status BRENQ_BAD_SEGMENT_INDEX{-45};
constexpr brenq_status BRENQ_BAD_PAGE_INDEX{-46};
constexpr brenq_status BRENQ_BAD_SEGMENT_TYPE{-47};
constexpr brenq_status BRENQ_BAD_OBJECT_INDEX{-49};
constexpr brenq_status BRENQ_BAD_OBJECT_COUNT{-50};
constexpr brenq_status BRENQ_AQ_FAILED{-53};  // after a send, aq.last_send_retval says why
constexpr brenq_status BRENQ_AQ_TIMEOUT{-54};
constexpr brenq_status BRENQ_TOO_MANY_BLOCKS{-55};
constexpr brenq_status BRENQ_AQ_FULL{-56};
constexpr brenq_status BRENQ_AQ_NO_EVENT{-57};
constexpr brenq_status BRENQ_BLANK_NVM{-59};
constexpr brenq_status BRENQ_UNKNOWN_COMMAND{-60};
constexpr brenq_status BRENQ_SELF_TEST_FAILED{-62};
constexpr brenq_status BRENQ_WRONG_STATE{-63};  // running already, not running, still referenced
constexpr brenq_status BRENQ_NOT_AVAILABLE{-64};
constexpr brenq_status BRENQ_API_TOO_NEW{-65};

enum brenq_mac_type : uint32_t {
    BRENQ_MAC_NONE = 0,
    BRENQ_MAC_DISCRETE = 2,  // first generation, the QSFP+ controllers among it
    BRENQ_MAC_DISCRETE_VF = 3,
    BRENQ_MAC_INTEGRATED = 4,  // second generation
    BRENQ_MAC_INTEGRATED_VF = 5,
    BRENQ_MAC_UNRECOGNISED = 6,
};

struct brenq_dma_mem {
    void* address;
    uint64_t physical;
    uint64_t size;
};

struct brenq_virt_mem {
    void* address;
    uint32_t size;
};

struct brenq_lock {};

// Register offsets of one ring.
struct brenq_adminq_registers {
    uint32_t head;
    uint32_t tail;
    uint32_t length;
    uint32_t base_high;
    uint32_t base_low;
};

struct brenq_adminq_ring {
    brenq_virt_mem buffer_records;  // the memory behind `buffers`
    brenq_dma_mem descriptors;
    brenq_virt_mem details;  // send ring only: one brenq_aq_cmd_details a slot
    brenq_dma_mem* buffers;  // one a slot
    uint16_t count;          // slots; 0 exactly while the ring is stopped
    uint16_t next_to_use;
    uint16_t next_to_clean;
    brenq_adminq_registers registers;
};

struct brenq_adminq_info {
    brenq_adminq_ring receive;
    brenq_adminq_ring send;
    uint32_t send_timeout;  // polls of 1 ms

    // Module; they must not change while the queue runs.
    uint16_t receive_entries;
    uint16_t send_entries;
    uint16_t receive_buffer_size;
    uint16_t send_buffer_size;

    uint16_t firmware_major;
    uint16_t firmware_minor;
    uint32_t firmware_build;
    uint16_t api_major;
    uint16_t api_minor;

    brenq_lock send_lock;
    brenq_lock receive_lock;
    uint32_t last_send_retval;     // low 8 bits; 0 when the last command did not complete
    uint32_t last_receive_retval;  // of the last event that carried the error flag
    bool tools_queue;              // module: use the registers of the tools admin queue
    bool accept_newer_api;         // module: start also with an API major version above 1
};

struct brenq_nvm_info {
    uint64_t semaphore_deadline;  // of the lock; 0 while it is not held
    uint32_t semaphore_timeout;   // ms
    uint16_t shadow_ram_words;
    bool blank;  // the NVM holds no valid image

    // Read when the admin queue starts.
    uint16_t version;
    uint32_t track_id;
    uint32_t oem_version;
};

constexpr uint32_t BRENQ_PIN_COUNT = 30;

// What the firmware reports of the device, or of one function.
struct brenq_hw_capabilities {
    uint32_t switch_mode;
    uint32_t management_mode;
    uint32_t npar_enable;
    uint32_t os2bmc;
    uint32_t valid_functions;  // one bit a function
    bool sr_iov;
    bool quvix;
    bool ieee_802_1qbg;
    bool ieee_802_1qbh;
    bool dcb;
    bool fcoe;  // false after every discovery
    bool iscsi;
    bool flex10_enabled;  // the first Flex10 flag
    bool flex10_second_flag;
    uint32_t flex10_mode;
    uint32_t flex10_status;
    bool security_revision_check_disabled;
    bool second_security_flag;
    bool cem;
    bool ieee_1588;
    bool iwarp;
    bool strandel;
    uint32_t guaranteed_strandel_filters;
    uint32_t second_strandel_filter_count;
    bool rss;
    uint32_t rss_table_size;
    uint32_t rss_table_width;
    bool led_pins[BRENQ_PIN_COUNT];
    bool sdp_pins[BRENQ_PIN_COUNT];
    uint32_t vf_count;
    uint32_t vf_base_id;
    uint32_t vsi_count;
    uint32_t rx_queue_pairs;
    uint32_t tx_queue_pairs;
    uint32_t base_queue;
    uint32_t msix_vectors;
    uint32_t msix_vf_vectors;
    uint32_t mdio_port_number;
    uint32_t mdio_port_mode;
    uint8_t parse_mark;  // 5 after every discovery
    uint32_t traffic_class_mapping;
    uint32_t traffic_class_maximum;
    uint64_t wr_csr_prot;
    bool wol_proxy_bit0;
    uint32_t wol_proxy_bit1;
    bool wol_proxy_bit2;
};

enum brenq_media_type : uint32_t {
    BRENQ_MEDIA_UNKNOWN = 0,
    BRENQ_MEDIA_FIBER = 1,
    BRENQ_MEDIA_COPPER = 2,
    BRENQ_MEDIA_BACKPLANE = 3,
    BRENQ_MEDIA_DIRECT_ATTACH = 5,
};

enum brenq_flow_control : uint32_t {
    BRENQ_FLOW_CONTROL_NONE = 0,
    BRENQ_FLOW_CONTROL_RECEIVE = 1,
    BRENQ_FLOW_CONTROL_TRANSMIT = 2,
    BRENQ_FLOW_CONTROL_BOTH = 3,
};

// The bits of its bytes are named in brenq_link_commands.h.
struct brenq_link_info {
    uint32_t phy_type;
    uint32_t link_speed;  // one BRENQ_LINK_SPEED_ bit
    uint8_t link_flags;
    uint8_t autonegotiation;
    uint8_t extended_info;
    uint8_t loopback;
    bool link_events_enabled;
    uint16_t max_frame_size;
    bool crc_enabled;
    uint8_t pacing;  // in bits 6:3
    uint8_t module_type[3];
};

struct brenq_link_state {
    brenq_link_info current;
    brenq_link_info previous;
    bool refresh;  // the next link query asks the firmware
    bool changed;  // an event has said so, and nobody has asked since
    brenq_media_type media_type;
    uint64_t phy_types;  // of the last read of the PHY's initial capabilities
    brenq_flow_control current_flow_control;
    brenq_flow_control requested_flow_control;
};

// The host memory cache; see brenq_hmc.h.
struct brenq_hmc_info {
    uint32_t signature;
    uint8_t function_id;
    uint16_t reserved;
    brenq_hmc_obj_info* hmc_obj;  // by object type; null while the cache does not exist
    brenq_virt_mem object_memory;
    brenq_virt_mem sd_memory;
    uint32_t sd_count;
    uint32_t valid_sd_count;
    brenq_hmc_sd_entry* sd_entry;
};

// In brenq_hw::flags.
constexpr uint64_t BRENQ_FLAG_NVM_READ_BY_COMMAND = 0x1;

struct brenq_hw {
    // Module.
    void* register_base;
    VEK_ADAPTER_STRUCTURE* adapter;  // serves every register access and DMA allocation
    uint16_t vendor_id;
    uint16_t device_id;
    uint16_t subsystem_vendor_id;
    uint16_t subsystem_device_id;
    uint8_t revision_id;
    uint8_t pci_device;
    uint8_t pci_function;
    bool adapter_stopped;
    uint32_t debug_mask;  // selects descriptor dumps

    brenq_mac_type mac_type;
    uint8_t port;
    uint8_t pf_number;
    bool simulated_link;  // an FPGA board: slow, and without a real link
    uint64_t flags;

    brenq_adminq_info aq;
    brenq_nvm_info nvm;
    brenq_link_state link;
    brenq_hmc_info hmc;

    // Filled by capability discovery.
    brenq_hw_capabilities device_capabilities;
    brenq_hw_capabilities function_capabilities;
    uint16_t wol_proxy_filter_count;
    uint16_t wol_proxy_logical_id;
    uint16_t port_count;
    uint16_t partition_number;  // from 1
    uint16_t partitions_per_port;
};

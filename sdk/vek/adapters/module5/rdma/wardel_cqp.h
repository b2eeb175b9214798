// The control queue pair (CQP), through which the host creates, changes and destroys all objects of
// the engine. A command ends with an entry on the control completion queue or, while there is none,
// by moving the tail register. The builders of commands give WARDEL_RING_FULL without a free slot;
// with `post` false their command waits for the next post.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_platform.h"

enum WARDEL_CQP_OPCODE : uint8_t {
    WARDEL_CQP_CREATE_QP = 0x00,
    WARDEL_CQP_MODIFY_QP = 0x01,
    WARDEL_CQP_DESTROY_QP = 0x02,
    WARDEL_CQP_CREATE_CQ = 0x03,
    WARDEL_CQP_MODIFY_CQ = 0x04,
    WARDEL_CQP_DESTROY_CQ = 0x05,
    WARDEL_CQP_ALLOCATE_STAG = 0x09,
    WARDEL_CQP_REGISTER_REGION = 0x0A,
    WARDEL_CQP_QUERY_STAG = 0x0B,
    WARDEL_CQP_REGISTER_SHARED_REGION = 0x0C,
    WARDEL_CQP_DEALLOCATE_STAG = 0x0D,
    WARDEL_CQP_MANAGE_LOCAL_ADDRESS = 0x0E,
    WARDEL_CQP_MANAGE_ARP = 0x0F,
    WARDEL_CQP_MANAGE_VF_PBLE_PAGES = 0x10,
    WARDEL_CQP_MANAGE_PUSH_PAGE = 0x11,
    WARDEL_CQP_UPLOAD_CONTEXT = 0x13,
    WARDEL_CQP_ALLOCATE_LOCAL_ADDRESS = 0x14,
    WARDEL_CQP_MANAGE_HMC_FUNCTION = 0x15,
    WARDEL_CQP_CREATE_CEQ = 0x16,
    WARDEL_CQP_DESTROY_CEQ = 0x18,
    WARDEL_CQP_CREATE_AEQ = 0x19,
    WARDEL_CQP_DESTROY_AEQ = 0x1B,
    WARDEL_CQP_UPDATE_SDS = 0x1F,
    WARDEL_CQP_QUERY_FPM = 0x20,
    WARDEL_CQP_COMMIT_FPM = 0x21,
    WARDEL_CQP_FLUSH_QP = 0x22,
    WARDEL_CQP_MANAGE_APBVT = 0x23,
    WARDEL_CQP_NOP = 0x24,
    WARDEL_CQP_MANAGE_QUAD_HASH = 0x25,
    WARDEL_CQP_SUSPEND_QP = 0x29,
    WARDEL_CQP_RESUME_QP = 0x2A,
    WARDEL_CQP_STATIC_PAGES_ALLOCATED = 0x2B,
    WARDEL_CQP_SET_HMC_PROFILE = 0x2D,
};

constexpr wardel_register WARDEL_CQP_ERROR_CODES = {0x8880, 0x9C00};
constexpr uint32_t WARDEL_CQP_WQE_BYTES = 64;
constexpr uint32_t WARDEL_CQP_CONTEXT_BYTES = 64;
constexpr uint32_t WARDEL_CQP_RECORD_BYTES = 136;

struct wardel_sc_cqp {
    uint32_t signature;
    uint32_t size;
    uint64_t sq_physical;
    uint64_t context_physical;
    wardel_sc_dev* dev;
    wardel_status (*process_sds)(wardel_sc_dev* dev, const struct wardel_sd_update* update);
    wardel_dma_mem sd_buffer;
    wardel_ring ring;
    void* sq;
    void* context;
    uint64_t* scratch;  // for each slot, what its command was given
    uint32_t sq_size;
    uint32_t encoded_sq_size;
    uint8_t version;
    uint8_t polarity;
    uint8_t hmc_profile;
    uint8_t vf_count;
};
static_assert(sizeof(wardel_sc_cqp) <= WARDEL_CQP_RECORD_BYTES);

struct wardel_cqp_init_info {
    uint64_t context_physical;
    uint64_t sq_physical;
    wardel_sc_dev* dev;
    void* sq;
    void* context;
    uint64_t* scratch;
    uint32_t sq_size;  // a power of two from 4 to 2048
    uint8_t version;
    uint8_t hmc_profile;
    uint8_t vf_count;
};

struct wardel_cqp_compl_info {
    wardel_sc_cqp* cqp;
    uint64_t scratch;
    uint32_t return_value;
    uint16_t major_error;
    uint16_t minor_error;
    uint8_t opcode;
    bool error;
};

wardel_status wardel_sc_cqp_init(wardel_sc_cqp* cqp, const wardel_cqp_init_info* info);
// The error codes are written only with WARDEL_TIMEOUT.
wardel_status wardel_sc_cqp_create(wardel_sc_cqp* cqp, bool disable_pf_pdus, uint16_t* major_error,
                                   uint16_t* minor_error);
wardel_status wardel_sc_cqp_destroy(wardel_sc_cqp* cqp);
bool wardel_is_cqp(const wardel_sc_cqp* cqp);

bool wardel_cqp_ring_full(const wardel_sc_cqp* cqp);
// Cleared; null when the ring is full.
void* wardel_sc_cqp_get_next_send_wqe(wardel_sc_cqp* cqp, uint64_t scratch);
wardel_status wardel_sc_cqp_post_sq(wardel_sc_cqp* cqp);

// A command as its builder makes it up; its header still lacks opcode and valid bit.
struct wardel_command_words {
    uint64_t q[WARDEL_CQP_WQE_BYTES / 8] = {};
    uint64_t& header() { return q[WARDEL_HEADER]; }
};
wardel_status wardel_cqp_submit(wardel_sc_cqp* cqp, WARDEL_CQP_OPCODE opcode, const char* label,
                                const wardel_command_words& words, uint64_t scratch, bool post);

// Waits about a second for that opcode's completion, or for any that reports an error. `info` may
// be null, and is not written with WARDEL_TIMEOUT.
wardel_status wardel_sc_poll_for_cqp_op_done(wardel_sc_cqp* cqp, uint8_t opcode,
                                             wardel_cqp_compl_info* info);
void wardel_read_cqp_tail(const wardel_sc_cqp* cqp, uint32_t* raw, uint32_t* tail, uint32_t* error);
// Waits for the tail register to leave `tail`, with `count` reads 10 microseconds apart.
wardel_status wardel_cqp_poll_registers(wardel_sc_cqp* cqp, uint32_t tail, uint32_t count);
// For a command that has been built: gives WARDEL_ENGINE_ERROR if the tail register shows an error
// already. Else, with `post`, posts it and waits `polls` reads for the tail, if any.
wardel_status wardel_cqp_post_and_poll(wardel_sc_cqp* cqp, bool post, uint32_t polls);

uint8_t wardel_get_encoded_wqe_size(uint32_t size, bool for_cqp);
// Sets the port's flow control and buffer marks for the engine's traffic.
void wardel_sc_preset_pe_registers(wardel_sc_dev* dev);

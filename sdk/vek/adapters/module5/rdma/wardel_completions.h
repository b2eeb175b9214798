// A completion queue as the data path uses it: a ring in which the engine reports finished work
// requests.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_work_queues.h"

constexpr uint32_t WARDEL_LARGEST_CQ = 0xF'FFFF;
constexpr uint32_t WARDEL_ARM_WORD = 4;  // a quadword of the shadow area
constexpr BIT_FIELD WARDEL_ARM_SOLICITED = Bits(15, 15);

struct wardel_cq_user_params {
    void* doorbell;
    void* entries;
    void* shadow;
    uint32_t cq_size;
    uint32_t cq_id;
    bool wide_entries;  // of 64 bytes instead of 32
};

struct wardel_completion {
    uint64_t wr_id;
    qp_uk* qp;
    uint32_t bytes;  // received
    uint32_t value8;
    uint32_t qp_id;
    uint32_t immediate;  // or the STag that was invalidated
    uint32_t status;     // 1: failed or flushed
    uint16_t major_error;
    uint16_t minor_error;
    uint8_t opcode;
    bool immediate_valid;
    bool flag51;
    bool error;
    bool of_shared_queue;
    bool flag54;
};

// A receive queue that several queue pairs share. Quadword 2 of each of its WQEs points to this
// record. Nothing in the library creates one.
struct wardel_shared_rq {
    uint32_t signature;
    void* wqes;
    uint32_t wqe_bytes;
    wardel_ring ring;
    uint64_t* wr_ids;
    bool* in_use;
};

struct cq_uk;

wardel_status wardel_cq_user_init(cq_uk* cq, const wardel_cq_user_params* params);
// Type 0 asks for an event at the next completion, any other only at the next solicited one.
wardel_status wardel_cq_arm(cq_uk* cq, uint32_t type);
// Looks once. An entry that reports an error stays until every WQE of its ring has been reported as
// flushed; one that gives WARDEL_BAD_COMPLETION is consumed. Without `advance` the entry has to be
// released later.
wardel_status wardel_cq_poll(cq_uk* cq, wardel_completion* completion, bool advance);
wardel_status wardel_cq_release(cq_uk* cq, uint8_t count);
// The waiting entries of `queue` will give WARDEL_BAD_COMPLETION.
wardel_status wardel_cq_purge_queue(const void* queue, cq_uk* cq);

struct wardel_cq_user_ops {
    decltype(&wardel_cq_arm) arm;
    decltype(&wardel_cq_poll) poll;
    decltype(&wardel_cq_release) release;
    decltype(&wardel_cq_purge_queue) purge_queue;
};

struct cq_uk {
    uint32_t signature;
    void* entries;
    void* doorbell;
    void* shadow;
    uint32_t cq_id;
    uint32_t cq_size;
    wardel_ring ring;  // the head is the next entry to poll, the tail the first not released
    uint8_t polarity;
    bool wide_entries;
    wardel_cq_user_ops ops;
};

inline void* wardel_cq_entry(const cq_uk* cq, uint32_t index) {
    return wardel_at(cq->entries, index * (cq->wide_entries ? 64 : 32));
}
// With the next sequence number.
uint64_t wardel_next_arm_word(uint64_t before, bool next, bool solicited);

// The send queue (SQ) and the receive queue (RQ) of a queue pair as the data path uses them: rings
// of work-queue elements (WQEs) that the host writes and the engine reads. The SQ counts in quanta
// of 32 bytes, the RQ in slots of one size. A refused request changes nothing. With `post` false an
// accepted one waits for the next post.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_platform.h"

constexpr uint32_t WARDEL_QUANTUM_BYTES = 32;

enum WARDEL_SQ_OPCODE : uint8_t {
    WARDEL_SQ_WRITE = 0,
    WARDEL_SQ_READ = 1,
    WARDEL_SQ_SEND = 3,
    WARDEL_RQ_RECEIVE = 7,  // only in completions
    WARDEL_SQ_BIND = 8,
    WARDEL_SQ_FAST_REGISTER = 9,
    WARDEL_SQ_INVALIDATE = 10,
    WARDEL_SQ_READ_AND_INVALIDATE = 11,
    WARDEL_SQ_NOP = 12,
};

constexpr BIT_FIELD WARDEL_HEADER_SIGNALLED = Bits(62, 62);  // the engine writes a completion
constexpr BIT_FIELD WARDEL_HEADER_LOCAL_FENCE = Bits(61, 61);
constexpr BIT_FIELD WARDEL_HEADER_READ_FENCE = Bits(60, 60);

struct wardel_fragment {
    uint64_t address;  // within the region of the STag
    uint32_t length;
    uint32_t stag;
};

struct wardel_window_binding {
    uint32_t region_stag;
    uint64_t length;
    uint64_t address;
    uint32_t addressing;  // 1: by virtual address
    bool remote_reads;
    bool remote_writes;
    uint32_t window_stag;
};

// Each operation reads what it needs.
struct wardel_sq_request {
    uint64_t wr_id;
    uint8_t operation;  // the opcode of a send
    bool signalled;
    bool read_fence;
    bool local_fence;
    const wardel_fragment* fragments;  // write, send
    uint8_t fragment_count;
    const void* data;  // inline write, inline send
    uint32_t length;
    wardel_fragment local;   // read
    wardel_fragment remote;  // read and both writes
    uint32_t stag_to_invalidate;
    wardel_window_binding binding;
};

struct wardel_rq_request {
    uint64_t wr_id;
    const wardel_fragment* fragments;
    uint32_t fragment_count;
};

struct wardel_qp_user_params {
    void* sq;  // on a boundary of 128 bytes
    void* rq;
    void* doorbell;
    void* shadow;
    uint64_t* sq_wr_ids;  // one for each quantum
    uint64_t* rq_wr_ids;  // one for each slot
    void* push_doorbell;  // may be null
    void* push_area;
    uint32_t qp_id;
    uint32_t sq_size;  // in WQEs of the largest size that the fragments allow
    uint32_t rq_size;
    uint8_t max_sq_fragments;
    uint8_t max_rq_fragments;
};

struct qp_uk;

wardel_status wardel_qp_user_init(qp_uk* qp, const wardel_qp_user_params* params);
// Rings the doorbell unless the engine is still busy with earlier WQEs and will find the new ones.
void wardel_qp_post(qp_uk* qp);
void wardel_qp_push_doorbell(qp_uk* qp, uint32_t index);
wardel_status wardel_qp_rdma_write(qp_uk* qp, const wardel_sq_request* request, bool post);
wardel_status wardel_qp_rdma_read(qp_uk* qp, const wardel_sq_request* request, bool invalidate,
                                  bool post);
wardel_status wardel_qp_send(qp_uk* qp, const wardel_sq_request* request, uint32_t value,
                             bool post);
// A queue pair with a push doorbell pushes these two at once, whatever `post` says.
wardel_status wardel_qp_inline_write(qp_uk* qp, const wardel_sq_request* request, bool post);
wardel_status wardel_qp_inline_send(qp_uk* qp, const wardel_sq_request* request, uint32_t value,
                                    bool post);
wardel_status wardel_qp_stag_invalidate(qp_uk* qp, const wardel_sq_request* request, bool post);
wardel_status wardel_qp_mw_bind(qp_uk* qp, const wardel_sq_request* request, bool post);
wardel_status wardel_qp_post_receive(qp_uk* qp, const wardel_rq_request* request);
wardel_status wardel_qp_nop(qp_uk* qp, uint64_t wr_id, bool signalled, bool post);

struct wardel_qp_user_ops {
    decltype(&wardel_qp_post) post;
    decltype(&wardel_qp_push_doorbell) push_doorbell;
    decltype(&wardel_qp_rdma_write) rdma_write;
    decltype(&wardel_qp_rdma_read) rdma_read;
    decltype(&wardel_qp_send) send;
    decltype(&wardel_qp_inline_write) inline_write;
    decltype(&wardel_qp_inline_send) inline_send;
    decltype(&wardel_qp_stag_invalidate) stag_invalidate;
    decltype(&wardel_qp_mw_bind) mw_bind;
    decltype(&wardel_qp_post_receive) post_receive;
    decltype(&wardel_qp_nop) nop;
};

struct qp_uk {
    uint32_t signature;
    wardel_qp_user_params params;
    wardel_ring sq_ring;
    wardel_ring rq_ring;
    wardel_ring post_mark;  // its head: that of the SQ at the last post
    wardel_qp_user_ops ops;
    bool no_rq;  // set before the init
    uint8_t sq_polarity;
    uint8_t rq_polarity;
    uint8_t rq_shift;
    uint8_t rq_slot_qwords;
};

// Both give null when there is no room.
void* wardel_qp_next_sq_wqe(qp_uk* qp, uint32_t* wqe_idx, uint32_t size);
void* wardel_qp_next_rq_wqe(qp_uk* qp, uint32_t* index);
// Writes a filler at the head, which stays.
wardel_status wardel_qp_pad_nop(qp_uk* qp);
void wardel_put_fragment(void* wqe, uint32_t offset, const wardel_fragment* fragment);

wardel_status wardel_sq_wqe_size(uint8_t fragments, uint8_t* size);
wardel_status wardel_rq_wqe_size(uint8_t fragments, uint8_t* size);
wardel_status wardel_inline_wqe_size(uint32_t length, uint8_t* size);
wardel_status wardel_queue_shift(uint32_t size, uint8_t max_fragments, uint8_t* shift);
// Of the SQ WQE that has this header.
uint32_t wardel_wqe_quanta(uint64_t header);

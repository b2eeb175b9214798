// Queue pairs as the control queue pair creates them, and protection domains. A queue pair is
// initialised, gets its context written, and is then created. No command waits. Fields that are
// named by a letter and a number are passed on to the engine without being interpreted.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_cqp.h"
#include "module5/rdma/wardel_work_queues.h"

constexpr BIT_FIELD WARDEL_HEADER_QP_ID = Bits(17, 0);
constexpr uint32_t WARDEL_QP_CONTEXT_BYTES = 248;

struct wardel_sc_pd {
    uint32_t signature;
    uint32_t size;
    wardel_sc_dev* dev;
    uint16_t pd_id;
};

struct wardel_qp_settings {
    wardel_sc_pd* pd;
    void* context;
    void* second_buffer;
    uint64_t sq_physical;  // with virtual_mapping these two are first PBL indexes
    uint64_t rq_physical;
    uint64_t context_physical;
    uint64_t second_buffer_physical;
    uint64_t shadow_physical;
    uint8_t byte_a;
    uint8_t byte_b;
    uint8_t type;  // 0 means 1
    bool f1, f2, f3, f4;
    bool virtual_mapping;
};

struct wardel_qp_init_info {
    wardel_qp_user_params user;  // without the doorbell
    wardel_qp_settings settings;
};

struct wardel_sc_qp {
    qp_uk user;
    wardel_sc_dev* dev;
    wardel_qp_settings settings;
    uint16_t handle;
    uint16_t second_value;
    uint8_t encoded_sq_size;
    uint8_t encoded_rq_size;
    bool first_flushed;
    bool second_flushed;
};

struct wardel_tcp_offload_info {
    uint8_t t1, t2, t3, t4, t5, t6, t7;
    uint8_t ttl;
    uint8_t t9, t10, t11;
    uint16_t source_port;
    uint16_t destination_port;
    uint32_t destination_address[4];  // an IPv4 address in the last word
    uint32_t mss;
    uint16_t t19;
    uint16_t arp_index;
    uint32_t t21;
    uint8_t t22, t23, t24, t25;
    uint32_t t26, t27, t28, t29, t30, t31, t32, t33, t34, t35, t36, t37, t38, t39, t40;
    uint8_t t41;
    uint32_t t42, t43, t44, t45;
    uint8_t t46, t47;
};
static_assert(sizeof(wardel_tcp_offload_info) == 132);

struct wardel_iwarp_offload_info {
    uint16_t w1, w2;
    uint16_t pd_id;
    uint8_t w4, w5, w6, w7, w8, w9, w10, w11, w12, w13, w14, w15, w16, w17, w18, w19;
};
static_assert(sizeof(wardel_iwarp_offload_info) == 22);

struct wardel_qp_context_info {
    uint64_t completion_value;  // comes back in every completion: the address of the qp_uk
    const wardel_tcp_offload_info* tcp;
    const wardel_iwarp_offload_info* iwarp;
    uint32_t send_cq_id;
    uint32_t receive_cq_id;
    uint16_t word;  // 10 bits
    bool bit;
    bool tcp_valid;
    bool iwarp_valid;
};

struct wardel_qp_create_info {
    uint8_t c0;  // 3 bits
    bool c1, c2, c3, c4, c5;
};

struct wardel_qp_modify_info {
    uint8_t unused[16];
    uint16_t m1;
    uint8_t m2, m3;
    bool m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15;  // m11 and m12 only while m2 is 5
};

struct wardel_qp_flush_info {
    uint16_t fa, fb, fc, fd, fe;
    uint8_t ff;
    bool first_queue;
    bool second_queue;
    bool fi;  // fa to fd count
    bool fj;  // fe and ff count
};

struct wardel_qp_upload_info {
    uint64_t buffer_physical;
    bool u1, u2;
    uint32_t qp_id;
    uint32_t type;
};

wardel_status wardel_sc_pd_init(wardel_sc_dev* dev, wardel_sc_pd* pd, uint16_t pd_id);

wardel_status wardel_sc_qp_init(wardel_sc_qp* qp, const wardel_qp_init_info* info);
// `context` is filled with zeros.
wardel_status wardel_sc_qp_setctx(wardel_sc_qp* qp, void* context,
                                  const wardel_qp_context_info* info);
wardel_status wardel_sc_qp_create(wardel_sc_qp* qp, const wardel_qp_create_info* info,
                                  uint64_t scratch, bool post);
wardel_status wardel_sc_qp_modify(wardel_sc_qp* qp, const wardel_qp_modify_info* info,
                                  uint64_t scratch, bool post);
wardel_status wardel_sc_qp_destroy(wardel_sc_qp* qp, uint64_t scratch, bool first_option,
                                   bool second_option, bool post);
// Each queue is flushed only once; with nothing left to flush no command is built.
wardel_status wardel_sc_qp_flush_wqes(wardel_sc_qp* qp, const wardel_qp_flush_info* info,
                                      uint64_t scratch, bool post);
wardel_status wardel_sc_qp_upload_context(wardel_sc_dev* dev, const wardel_qp_upload_info* info,
                                          uint64_t scratch, bool post);

// The last streaming-mode message and the ready-to-receive marker take quantum 0 of the send queue,
// and are not posted.
void wardel_sc_send_lsmm(wardel_sc_qp* qp, uint64_t address, uint32_t length, uint32_t stag);
void wardel_sc_send_lsmm_nostag(wardel_sc_qp* qp, uint64_t address, uint32_t length);
void wardel_sc_send_rtr(wardel_sc_qp* qp, bool marker);

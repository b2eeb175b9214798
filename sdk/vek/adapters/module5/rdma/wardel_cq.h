// Completion queues as the control queue pair creates them, and the one among them that takes its
// own completions, the CCQ.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_completions.h"
#include "module5/rdma/wardel_cqp.h"

// A ring that is no contiguous area is reached through a physical buffer list (PBL).
struct wardel_ring_mapping {
    void* pbl_list;
    bool is_virtual;
    uint8_t chunk_size;  // 2 bits
    uint32_t first_pbl_index;
};
// WARDEL_BAD_PBLE_INDEX for a virtual mapping behind the device's PBL entries.
wardel_status wardel_check_mapping(const wardel_sc_dev* dev, const wardel_ring_mapping& mapping);

struct wardel_cq_settings {
    uint64_t ring_physical;
    uint64_t shadow_physical;
    wardel_sc_dev* dev;
    wardel_ring_mapping mapping;
    uint32_t ceq_id;
    uint32_t shadow_read_threshold;  // 18 bits
    bool ceq_id_valid;
    bool option48;  // header bits of the commands
    bool option60;
    uint8_t option_value;
};

struct wardel_sc_cq {
    cq_uk user;
    wardel_cq_settings settings;
    bool option46;  // as the last modification left it
};

constexpr uint32_t WARDEL_CQ_RECORD_BYTES = sizeof(wardel_sc_cq) > 152 ? sizeof(wardel_sc_cq) : 152;

struct wardel_cq_init_info {
    wardel_cq_settings settings;
    wardel_cq_user_params user;  // without the doorbell; the CCQ has id 0
};

struct wardel_cq_modify_info {
    uint64_t ring_physical;
    wardel_ring_mapping mapping;  // is_virtual and chunk_size count only with `resize`
    uint32_t ceq_id;
    uint32_t size;
    uint32_t shadow_read_threshold;
    bool option46;
    bool resize;
    bool change_ceq;
    bool change_option46;
};

wardel_status wardel_sc_cq_init(wardel_sc_cq* cq, const wardel_cq_init_info* info);
// None of these three waits.
wardel_status wardel_sc_cq_create(wardel_sc_cq* cq, uint64_t scratch, bool option46, bool post);
wardel_status wardel_sc_cq_destroy(wardel_sc_cq* cq, uint64_t scratch, bool post);
wardel_status wardel_sc_cq_modify(wardel_sc_cq* cq, const wardel_cq_modify_info* info,
                                  uint64_t scratch, bool post);

// Makes it the device's CCQ.
wardel_status wardel_sc_ccq_init(wardel_sc_cq* ccq, const wardel_cq_init_info* info);
// With `post` these two wait. Once it is created, updates of segment descriptors are not sent.
wardel_status wardel_sc_ccq_create(wardel_sc_cq* ccq, uint64_t scratch, bool option46, bool post);
wardel_status wardel_sc_ccq_destroy(wardel_sc_cq* ccq, uint64_t scratch, bool post);
wardel_status wardel_sc_ccq_create_done(wardel_sc_cq* ccq);
// With WARDEL_NO_ENTRY and WARDEL_BAD_POINTER nothing is consumed.
wardel_status wardel_sc_ccq_get_cqe_info(wardel_sc_cq* ccq, wardel_cqp_compl_info* info);
void wardel_sc_ccq_arm(wardel_sc_cq* ccq);

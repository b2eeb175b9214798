// The record of one function's RDMA protocol engine. The opening of an adapter allocates it and its
// wardel_hw, filled with zeros but for the pointers that tie them to each other and to the adapter;
// the release frees both. One thread at a time works on a device.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_completions.h"
#include "module5/rdma/wardel_platform.h"
#include "module5/rdma/wardel_stats.h"
#include "module5/rdma/wardel_work_queues.h"

constexpr uint32_t WARDEL_VF_SLOTS = 32;
constexpr uint32_t WARDEL_CEQ_IDS = 256;
constexpr uint32_t WARDEL_CQP_COMMANDS = 30;
constexpr uint32_t WARDEL_MESSAGE_BYTES = 528;

using wardel_channel_operation = wardel_status(wardel_sc_dev* dev, uint32_t vf_id,
                                               const uint8_t* message, uint16_t length);

struct wardel_device_params {
    uint64_t fpm_query_physical;
    uint64_t fpm_commit_physical;
    void* fpm_query;
    void* fpm_commit;
    wardel_hw* hw;
    void* register_base;
    wardel_channel_operation* send;  // a virtual function needs it
    uint16_t handle;
    uint16_t second_value;
    uint8_t hmc_fn_id;
    bool is_pf;
    uint32_t kept_value;
};

struct wardel_user_device {
    uint32_t signature;
    decltype(&wardel_cq_user_init) cq_user_init;
    decltype(&wardel_qp_user_init) qp_user_init;
};

// What the engine reports beside its object table.
struct wardel_fpm_misc {
    uint32_t signature;
    uint32_t unused;
    uint32_t max_sds;
    uint32_t block_size_8;  // of the object types 8 and 10
    uint32_t block_size_10;
    uint32_t hash_multiplier;
    uint32_t timer_buckets;
};

struct wardel_sc_dev {
    wardel_list backlog;
    brenq_lock cqp_lock;
    wardel_user_device user;
    wardel_hw_stats stats;
    brenq_lock stats_lock;
    wardel_dma_mem vf_fpm_buffers[WARDEL_VF_SLOTS];
    uint64_t fpm_query_physical;
    uint64_t fpm_commit_physical;
    void* fpm_query;
    void* fpm_commit;
    wardel_hw* hw;
    void* doorbell_base;  // not read
    struct wardel_hmc_info* hmc_info;
    struct wardel_pble_rsrc* pble;
    struct vf_dev* vfs[WARDEL_VF_SLOTS];
    struct wardel_sc_cqp* cqp;
    struct wardel_sc_aeq* aeq;
    struct wardel_sc_ceq* ceqs[WARDEL_CEQ_IDS];
    struct wardel_sc_cq* ccq;

    // wardel_operations.h
    const struct wardel_cqp_ops* cqp_ops;
    const struct wardel_ccq_ops* ccq_ops;
    const struct wardel_ceq_ops* ceq_ops;
    const struct wardel_aeq_ops* aeq_ops;
    const struct wardel_pd_ops* pd_ops;
    const struct wardel_qp_ops* qp_ops;
    const struct wardel_cq_ops* cq_ops;
    const struct wardel_mr_ops* mr_ops;
    const struct wardel_cqp_misc_ops* misc_ops;
    const struct wardel_hmc_ops* hmc_ops;
    wardel_channel_operation* receive;
    wardel_channel_operation* send;
    const struct wardel_vf_cqp_ops* vf_cqp_ops;

    wardel_fpm_misc fpm_misc;
    uint16_t handle;
    uint32_t kept_value;
    uint16_t second_value;
    uint8_t hmc_fn_id;
    bool is_pf;
    uint64_t command_counts[WARDEL_CQP_COMMANDS];  // of the dispatcher's codes, from 1
    uint8_t message[WARDEL_MESSAGE_BYTES];         // a virtual function's request
    struct wardel_vchnl_pending* pending;          // while that waits for its answer
};

// A virtual function asks its physical function for its HMC function. WARDEL_DOORBELL_OFF leaves
// the record without operations.
wardel_status wardel_device_init(wardel_sc_dev* dev, const wardel_device_params* params);
wardel_status wardel_user_device_init(wardel_user_device* user);

inline bool wardel_is_device(const wardel_sc_dev* dev) {
    return dev != nullptr && dev->user.signature == WARDEL_DEVICE_SIGNATURE;
}

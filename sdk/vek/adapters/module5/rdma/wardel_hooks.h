// Where a platform with virtual functions would step in. On this one nothing happens: no buffer is
// supplied, no handler runs, nobody waits.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_platform.h"

struct vf_dev;
struct wardel_cqp_compl_info;
struct wardel_sd_update;
struct wardel_vf_pble_bp_info;

struct wardel_deferred_work {
    void (*handler)(vf_dev* vf);
    vf_dev* vf;
};

struct wardel_hmc_fcn_request {
    void (*handler)(wardel_sc_dev* dev, vf_dev* vf, const wardel_cqp_compl_info* completion);
    vf_dev* vf;
    uint32_t vf_id;
    uint16_t slot;
    bool free;
};

wardel_status wardel_sd_update_noop(wardel_sc_dev* dev, const wardel_sd_update* update);
wardel_status wardel_vf_query_fpm_hook(wardel_sc_dev* dev, wardel_dma_mem* buffer,
                                       uint8_t hmc_fn_id);
wardel_status wardel_vf_commit_fpm_hook(wardel_sc_dev* dev, wardel_dma_mem* buffer,
                                        uint8_t hmc_fn_id);
wardel_status wardel_vf_fpm_buffer_hook(wardel_sc_dev* dev, wardel_dma_mem* buffer);
wardel_status wardel_vf_pble_bp_hook(wardel_sc_dev* dev, const wardel_vf_pble_bp_info* info);
wardel_status wardel_vf_wait_response_hook(wardel_sc_dev* dev);
void wardel_pf_defer_work_hook(wardel_sc_dev* dev, const wardel_deferred_work* work, uint32_t slot);
// The handler may run before this returns.
wardel_status wardel_pf_hmc_fcn_request_hook(wardel_sc_dev* dev,
                                             const wardel_hmc_fcn_request* request);

#include "module5/rdma/wardel_hooks.h"

wardel_status wardel_sd_update_noop(wardel_sc_dev* dev, const wardel_sd_update* update) {
    return WARDEL_SUCCESS;
}

wardel_status wardel_vf_query_fpm_hook(wardel_sc_dev* dev, wardel_dma_mem* buffer,
                                       uint8_t hmc_fn_id) {
    return WARDEL_SUCCESS;
}

wardel_status wardel_vf_commit_fpm_hook(wardel_sc_dev* dev, wardel_dma_mem* buffer,
                                        uint8_t hmc_fn_id) {
    return WARDEL_SUCCESS;
}

wardel_status wardel_vf_fpm_buffer_hook(wardel_sc_dev* dev, wardel_dma_mem* buffer) {
    return WARDEL_SUCCESS;
}

wardel_status wardel_vf_pble_bp_hook(wardel_sc_dev* dev, const wardel_vf_pble_bp_info* info) {
    return WARDEL_SUCCESS;
}

wardel_status wardel_vf_wait_response_hook(wardel_sc_dev* dev) { return WARDEL_SUCCESS; }

void wardel_pf_defer_work_hook(wardel_sc_dev* dev, const wardel_deferred_work* work,
                               uint32_t slot) {}

wardel_status wardel_pf_hmc_fcn_request_hook(wardel_sc_dev* dev,
                                             const wardel_hmc_fcn_request* request) {
    return WARDEL_SUCCESS;
}

// A function's private memory (FPM): the host asks the engine how many objects of each type it can
// hold and how large they are, chooses counts that fit, commits them, and learns where each type
// begins. With it the commands that concern a whole HMC function.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_cqp.h"
#include "module5/rdma/wardel_hmc.h"

constexpr uint32_t WARDEL_FPM_BUFFER_BYTES = 128;

enum WARDEL_WAIT : uint8_t {
    WARDEL_NO_WAIT = 0,
    WARDEL_WAIT_BY_REGISTERS = 1,
    WARDEL_WAIT_BY_COMPLETION = 2
};

// Leaves the device's description with its counts, its bases and an empty SD table. Values of the
// engine that cannot work give WARDEL_BAD_SIZE.
wardel_status wardel_config_fpm_values(wardel_sc_dev* dev, uint32_t qp_count);
wardel_status wardel_sc_init_iw_hmc(wardel_sc_dev* dev, uint8_t hmc_fn_id);
wardel_status wardel_sc_configure_iw_fpm(wardel_sc_dev* dev, uint8_t hmc_fn_id);
wardel_status wardel_sc_parse_fpm_query_buf(const void* buffer, wardel_hmc_info* hmc,
                                            struct wardel_fpm_misc* misc);
wardel_status wardel_sc_parse_fpm_commit_buf(const void* buffer, wardel_hmc_obj_info* objects);

wardel_status wardel_sc_query_fpm_values(wardel_sc_cqp* cqp, uint64_t scratch, uint8_t hmc_fn_id,
                                         const wardel_dma_mem* buffer, bool post, WARDEL_WAIT wait);
wardel_status wardel_sc_commit_fpm_values(wardel_sc_cqp* cqp, uint64_t scratch, uint8_t hmc_fn_id,
                                          const wardel_dma_mem* buffer, bool post,
                                          WARDEL_WAIT wait);
wardel_status wardel_sc_query_fpm_values_done(wardel_sc_cqp* cqp);
wardel_status wardel_sc_commit_fpm_values_done(wardel_sc_cqp* cqp);
wardel_status wardel_sc_manage_hmc_pm_func_table(wardel_sc_cqp* cqp, uint64_t scratch,
                                                 uint32_t vf_index, bool free, bool post);
wardel_status wardel_sc_manage_hmc_pm_func_table_done(wardel_sc_cqp* cqp);
// With `post` these two wait.
wardel_status wardel_sc_set_hmc_resource_profile(wardel_sc_cqp* cqp, uint64_t scratch,
                                                 uint8_t profile, uint8_t vf_count, bool post,
                                                 bool poll_registers);
wardel_status wardel_sc_static_hmc_pages_allocated(wardel_sc_cqp* cqp, uint64_t scratch,
                                                   uint8_t hmc_fn_id, bool post,
                                                   bool poll_registers);

// Builds; builds and posts; builds, posts and waits.
wardel_status wardel_sc_cqp_update_pe_sds(wardel_sc_cqp* cqp, const wardel_sd_update* update,
                                          uint64_t scratch);
wardel_status wardel_update_pe_sds(wardel_sc_dev* dev, const wardel_sd_update* update,
                                   uint64_t scratch);
wardel_status wardel_update_sds_by_registers(wardel_sc_dev* dev, const wardel_sd_update* update);

// The pool of physical buffer list entries (PBLEs): 8 bytes each, the address of one page of a
// region or ring that is no contiguous area. They are handed out in chunks, which get their backing
// when they are first needed.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_cqp.h"
#include "module5/rdma/wardel_hmc.h"

constexpr uint32_t WARDEL_SMALL_CHUNKS = 0,
                   WARDEL_LARGE_CHUNKS = 1;  // rows: of 32 and of 512 PBLEs
constexpr uint32_t WARDEL_PBLES_PER_SMALL_CHUNK = 32, WARDEL_PBLES_PER_LARGE_CHUNK = 512;

struct chunk_info {
    void* address;
    uint32_t first_pble_idx;  // what the engine is given
    bool in_use;
    bool backed;
};

struct wardel_pble_row {
    uint32_t first_fpm_idx;
    uint32_t max_chunk_cnt;
    uint32_t next_avail;        // only a virtual function's allocation goes by it
    uint32_t last_added_chunk;  // the last with backing; all ones for none
    uint32_t chunk_size;
    chunk_info* chunks;  // the caller's, filled with zeros: enough for half of the PBLEs
};

struct wardel_pble_rsrc {
    uint32_t signature;
    wardel_pble_row type_info[3];  // the last stays empty
};

struct wardel_vf_pble_bp_info {
    uint32_t sd_index;
    uint16_t first_pd;  // within the SD
    uint16_t pd_count;
    bool invalidate;
    uint64_t physical;
};

wardel_status wardel_sc_pf_hmc_init_pble(wardel_sc_dev* dev);
// `index` may be null.
wardel_status wardel_sc_pf_hmc_alloc_pble(wardel_sc_dev* dev, uint32_t row, uint32_t* index);
wardel_status wardel_sc_pf_hmc_pble_get_va(wardel_sc_dev* dev, uint32_t row, uint32_t index,
                                           void** address);
wardel_status wardel_sc_pf_hmc_pble_get_first_fpm_idx(wardel_sc_dev* dev, uint32_t row,
                                                      uint32_t index, uint32_t* first);
wardel_status wardel_sc_pfvf_hmc_free_pble(wardel_sc_dev* dev, uint32_t row, uint32_t index);
// Frees the pages; the chunk tables stay as they are.
wardel_status wardel_sc_pf_hmc_del_pble_objects(wardel_sc_dev* dev, uint8_t hmc_fn_id);
wardel_status wardel_pf_hmc_add_bp_for_pble(wardel_sc_dev* dev, uint8_t hmc_fn_id, uint32_t row);

// A virtual function that brings its own pages. *index is that of the PD, or of the direct SD.
wardel_status wardel_vf_hmc_alloc_pble(wardel_sc_dev* dev, uint32_t row, uint32_t* first,
                                       void** address, uint32_t* index);
wardel_status wardel_vf_hmc_add_bp(wardel_sc_dev* dev, const wardel_dma_mem* page,
                                   WARDEL_SD_TYPE type, uint32_t row, uint32_t* index);
void wardel_vf_free_pbl_chunk_bp(wardel_sc_dev* dev);

// What its physical function does for it.
wardel_status wardel_pf_configure_vf_bp_for_pbles(wardel_sc_dev* dev, uint32_t hmc_fn_id,
                                                  WARDEL_SD_TYPE type, uint32_t index,
                                                  uint64_t physical);
wardel_status wardel_pf_unconfigure_vf_pble_bp(wardel_sc_dev* dev, uint32_t hmc_fn_id);
wardel_status wardel_sc_manage_vf_pble_bp(wardel_sc_cqp* cqp, const wardel_vf_pble_bp_info* info,
                                          uint64_t scratch, bool post);

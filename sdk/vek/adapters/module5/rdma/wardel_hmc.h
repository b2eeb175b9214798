// The host memory cache (HMC), in which the engine keeps its objects. Each function has an address
// space of its own for them, cut into segment descriptors (SDs) of 2 MB. An SD is backed by one
// page of that size (direct), or by a page directory whose 512 entries (PDs) name pages of 4 KB
// (paged).
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_platform.h"

constexpr uint32_t WARDEL_OBJECT_TYPES = 15;
constexpr uint32_t WARDEL_PBLE_TYPE = 14;
constexpr uint32_t WARDEL_SD_BYTES = 0x20'0000, WARDEL_PAGE_BYTES = 0x1000, WARDEL_PDS_PER_SD = 512;
constexpr uint32_t WARDEL_FIRST_VF_FUNCTION = 16;
constexpr uint32_t WARDEL_LISTED_SDS = 4096;
constexpr uint32_t WARDEL_SDS_PER_UPDATE = 11;
constexpr uint32_t WARDEL_HMC_RECORD_BYTES = 8256;

enum WARDEL_SD_TYPE : uint32_t { WARDEL_SD_ABSENT = 0, WARDEL_SD_PAGED = 1, WARDEL_SD_DIRECT = 2 };

struct wardel_hmc_obj_info {
    uint64_t base;
    uint32_t max_count;
    uint32_t count;
    uint64_t size;
};

struct wardel_backing_page {
    WARDEL_SD_TYPE type;
    wardel_dma_mem addr;
    uint32_t index;      // of its direct SD or its PD
    uint32_t use_count;  // ranges of objects
};

struct pd_entry {
    wardel_backing_page bp;
    uint32_t sd_index;
    bool rsrc_pg;  // the page is the caller's
    bool valid;
};

struct sd_entry {
    WARDEL_SD_TYPE type;
    bool valid;
    wardel_backing_page bp;       // direct
    wardel_dma_mem pd_page_addr;  // paged, like the rest
    pd_entry* pds;                // null after the last page has gone
    wardel_virt_mem pd_entry_virt_mem;
    uint32_t pd_count;

    wardel_dma_mem& backing() { return type == WARDEL_SD_DIRECT ? bp.addr : pd_page_addr; }
};

struct wardel_hmc_info {
    uint32_t signature;
    uint8_t hmc_fn_id;
    uint16_t first_sd_index;
    wardel_hmc_obj_info* objects;
    struct {
        wardel_virt_mem memory;
        uint32_t count;  // 0 without entries
        uint32_t use_count;
        sd_entry* entries;
    } sd_table;
    uint16_t sd_indexes[WARDEL_LISTED_SDS];  // added or removed by the last creation or deletion
};
static_assert(sizeof(wardel_hmc_info) <= WARDEL_HMC_RECORD_BYTES);

struct wardel_sd_command {
    uint64_t command;
    uint64_t data;
};

struct wardel_sd_update {
    uint32_t count;
    uint8_t hmc_fn_id;
    wardel_sd_command entries[WARDEL_SDS_PER_UPDATE];
};

struct wardel_create_obj_req {
    wardel_hmc_info* hmc;
    uint32_t type;
    uint32_t start;
    uint32_t count;
    uint32_t added_sds;
    WARDEL_SD_TYPE sd_type;  // of new SDs
    bool is_pf;
};

struct wardel_del_obj_req {
    wardel_hmc_info* hmc;
    uint32_t type;
    uint32_t start;
    uint32_t count;
    uint32_t removed_sds;
    bool is_pf;
};

// A creation that fails is undone. An SD that cannot be cleared in the engine keeps its backing and
// stays valid, there and in a deletion.
wardel_status wardel_sc_create_hmc_obj(wardel_sc_dev* dev, wardel_create_obj_req* request);
wardel_status wardel_sc_del_hmc_obj(wardel_sc_dev* dev, wardel_del_obj_req* request);
wardel_status wardel_finish_add_sd_reg(wardel_sc_dev* dev, const wardel_create_obj_req* request);
wardel_status wardel_finish_del_sd_reg(wardel_sc_dev* dev, const wardel_del_obj_req* request);

// Sets the valid SDs of an unbroken run, or clears those that are not valid.
wardel_status wardel_hmc_sd_grp(wardel_sc_dev* dev, wardel_hmc_info* hmc, uint32_t first,
                                uint32_t count, bool set);
wardel_status wardel_sd_program_one(wardel_sc_dev* dev, uint8_t hmc_fn_id, uint64_t physical,
                                    uint32_t sd_index, WARDEL_SD_TYPE type, bool set);
void wardel_fill_sd_set(uint64_t physical, uint32_t sd_index, WARDEL_SD_TYPE type,
                        wardel_sd_command* entry);
void wardel_fill_sd_clear(uint32_t sd_index, WARDEL_SD_TYPE type, wardel_sd_command* entry);

// The caller has checked the index, and marks the entry valid.
wardel_status wardel_add_sd_entry(wardel_hw* hw, wardel_hmc_info* hmc, uint32_t sd_index,
                                  WARDEL_SD_TYPE type, uint64_t direct_bytes);
// Without `page` one is allocated.
wardel_status wardel_add_pd_entry(wardel_hw* hw, wardel_hmc_info* hmc, uint32_t pd_index,
                                  const wardel_dma_mem* page);
wardel_status wardel_remove_pd_entry(wardel_hw* hw, wardel_hmc_info* hmc, uint32_t pd_index,
                                     bool is_pf);
// WARDEL_NOT_READY while the SD has other users. Neither frees anything.
wardel_status wardel_release_sd_bp(wardel_hmc_info* hmc, uint32_t sd_index);
wardel_status wardel_release_pd_page(wardel_hmc_info* hmc, uint32_t sd_index);

// Allocates the PD records of an SD that has none.
wardel_status wardel_provide_pd_records(wardel_hw* hw, sd_entry* sd);
void wardel_free_pd_records(wardel_hw* hw, sd_entry* sd);
// Frees backing and records of an SD that the engine does not know, and leaves it absent.
wardel_status wardel_free_sd(wardel_hw* hw, sd_entry* sd);
void wardel_invalidate_pf_pd(wardel_hw* hw, uint32_t sd_index, uint32_t position);

// Where object `index` begins; UINT64_MAX when that lies beyond 64 bits.
uint64_t wardel_object_address(const wardel_hmc_obj_info& objects, uint64_t index);
uint32_t wardel_pble_count(const wardel_sc_dev* dev);

// False for 47 and more, and for a physical function other than the device's own.
bool wardel_is_hmc_function(const wardel_sc_dev* dev, uint32_t hmc_fn_id);
// These three give null for a function that they do not know; the last also knows the device's own.
struct vf_dev* wardel_vf_dev_by_hmc_fn(wardel_sc_dev* dev, uint8_t hmc_fn_id);
wardel_hmc_info* wardel_vf_hmc_info_by_fn(wardel_sc_dev* dev, uint8_t hmc_fn_id);
wardel_hmc_info* wardel_hmc_info_by_fn(wardel_sc_dev* dev, uint8_t hmc_fn_id);
// Without `counts` each type gets its maximum.
wardel_status wardel_pf_init_vfhmc(wardel_sc_dev* dev, uint32_t hmc_fn_id, const uint32_t* counts);

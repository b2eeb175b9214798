// The host memory cache: host memory that the controller borrows for the contexts of its queues.
//
// The function's cache space is a range of bytes with one area for each type of object. It is
// backed in segments of 2 MB, either direct (one block) or paged (a page of 512 descriptors, each
// naming a page of 4 KB). Initialise, configure, use the contexts, shut down.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"

constexpr uint32_t BRENQ_HMC_SIGNATURE = 0x484D5347;
constexpr uint64_t BRENQ_HMC_SEGMENT_BYTES = 0x200000;
constexpr uint32_t BRENQ_HMC_PAGE_BYTES = 4096;
constexpr uint32_t BRENQ_HMC_PAGES_PER_SEGMENT = 512;

enum brenq_hmc_object_type : uint32_t {
    BRENQ_HMC_WHOLE_AREA = 0,  // its one object covers all the others
    BRENQ_HMC_TX_CONTEXT = 1,
    BRENQ_HMC_RX_CONTEXT = 2,
    BRENQ_HMC_FCOE_CONTEXT = 3,
    BRENQ_HMC_FCOE_FILTER = 4,
};
constexpr uint32_t BRENQ_HMC_OBJECT_TYPES = 5;

enum brenq_hmc_sd_type : uint32_t {
    BRENQ_HMC_SD_NONE = 0,
    BRENQ_HMC_SD_PAGED = 1,
    BRENQ_HMC_SD_DIRECT = 2,
};

enum brenq_hmc_model : uint32_t {
    BRENQ_HMC_PREFER_DIRECT = 0,
    BRENQ_HMC_DIRECT_ONLY = 1,
    BRENQ_HMC_PAGED_ONLY = 2,
};

struct brenq_hmc_obj_info {
    uint64_t base;  // in the cache space
    uint32_t max_count;
    uint32_t count;
    uint64_t size;  // of one object
};

// A page of a paged segment.
struct brenq_hmc_pd_entry {
    brenq_hmc_sd_type type;
    brenq_dma_mem page;
    uint32_t pd_index;  // counted over all segments
    uint32_t references;
    uint32_t sd_index;
    bool callers_page;  // not ours to free
    bool valid;
};

// A segment.
struct brenq_hmc_sd_entry {
    brenq_hmc_sd_type type;
    bool valid;                      // the controller knows it
    brenq_dma_mem page;              // direct: its bytes; paged: its page descriptors
    brenq_hmc_pd_entry* pd_entries;  // paged; goes with the last page
    brenq_virt_mem pd_memory;
    uint32_t sd_index;
    uint32_t references;  // direct: users; paged: valid pages
};

struct brenq_hmc_create_info {
    brenq_hmc_info* hmc;
    brenq_hmc_object_type type;
    uint32_t start;
    uint32_t count;
    brenq_hmc_sd_type sd_type;
    uint64_t direct_size;  // 0: a whole segment
};

// ---- The cache of hw

// Lays the areas out. Segments of an earlier call stay, and so does their number. The shutdown
// frees what this allocates, also after a failure.
brenq_status brenq_init_lan_hmc(brenq_hw* hw, uint32_t tx_contexts, uint32_t rx_contexts,
                                uint32_t fcoe_contexts, uint32_t fcoe_filters);
// Backs the areas with memory and tells the controller where they are.
brenq_status brenq_configure_lan_hmc(brenq_hw* hw, brenq_hmc_model model);
// Frees the tables whatever the result. A segment that somebody else refers to stays valid.
brenq_status brenq_shutdown_lan_hmc(brenq_hw* hw);

// A failed create takes back all that it added.
brenq_status brenq_create_lan_hmc_object(brenq_hw* hw, const brenq_hmc_create_info* info);
brenq_status brenq_delete_lan_hmc_object(brenq_hw* hw, const brenq_hmc_create_info* info);

// *address is DMA memory that holds the whole object; it changes only on success.
brenq_status brenq_hmc_get_object_va(brenq_hw* hw, uint8_t** address, brenq_hmc_object_type type,
                                     uint32_t index);

// ---- Segments and pages. Giving back what nobody holds does nothing, and succeeds.

// Gives the segment its memory unless it has some, and takes a reference on a direct one.
brenq_status brenq_add_sd_table_entry(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index,
                                      brenq_hmc_sd_type type, uint64_t direct_size);
// Makes a segment that was added known to the controller.
brenq_status brenq_validate_sd_table_entry(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index);

// Takes a reference on a page; without `callers_page` a new one is allocated. Does nothing in a
// segment that is not paged.
brenq_status brenq_add_pd_table_entry(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t pd_index,
                                      const brenq_dma_mem* callers_page);
brenq_status brenq_remove_pd_bp(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t pd_index);

// BRENQ_WRONG_STATE while the segment is still in use; after success it is to be invalidated.
brenq_status brenq_release_paged_sd_reference(brenq_hmc_info* hmc, uint32_t sd_index);
brenq_status brenq_release_direct_sd_reference(brenq_hmc_info* hmc, uint32_t sd_index);
// Take the segment from the controller and free its memory; only a physical function may.
brenq_status brenq_invalidate_paged_sd(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index,
                                       bool is_pf);
brenq_status brenq_invalidate_direct_sd(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index,
                                        bool is_pf);
// Both steps. A segment that is still in use is no failure.
brenq_status brenq_drop_paged_sd(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index);
brenq_status brenq_drop_direct_sd(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index);

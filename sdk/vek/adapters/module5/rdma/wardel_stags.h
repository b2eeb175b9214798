// Steering tags (STags), through which the engine reaches host memory: an index is allocated, bound
// to a region or used for a window, and deallocated. No command waits. Fields that are named by a
// letter are passed on to the engine without being interpreted.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_qp.h"

constexpr uint32_t WARDEL_ZERO_BASED = 0, WARDEL_VIRTUAL_BASED = 1;  // how a region is addressed

struct wardel_stag_allocation {
    uint64_t length;
    uint32_t a;
    uint32_t stag_index;
    uint32_t b;
    uint16_t pd_id;
    uint16_t access;
    bool c, d;
    uint8_t function;
    bool e;
};

struct wardel_region {
    uint64_t physical;
    uint64_t zero_base;
    uint64_t virtual_address;
    uint64_t length;
    uint32_t page_size;
    uint32_t chunk_size;  // not 0: a PBL describes the region
    uint32_t first_pbl_index;
    uint32_t addressing;
    uint32_t stag_index;
    uint16_t access;
    uint16_t pd_id;
    uint8_t key;
    bool f;
    uint8_t function;
    bool g;
};

struct wardel_shared_region {
    uint64_t virtual_address;
    uint32_t addressing;
    uint32_t stag_index;
    uint32_t parent_stag_index;
    uint32_t access;
    uint16_t pd_id;
    uint8_t key;
};

struct wardel_stag_deallocation {
    uint32_t stag_index;
    uint16_t pd_id;
    bool flag43;
};

struct wardel_fast_registration {
    uint64_t wr_id;
    uint64_t page_address;
    uint64_t zero_base;
    uint64_t virtual_address;
    uint64_t quadword2;
    uint32_t h, i;
    uint32_t split_value;  // 28 bits
    uint32_t addressing;
    uint32_t stag_index;
    uint16_t access;
    uint8_t key;
    bool j, k, l;
};

wardel_status wardel_sc_alloc_stag(wardel_sc_dev* dev, const wardel_stag_allocation* request,
                                   uint64_t scratch, bool post);
wardel_status wardel_sc_mr_reg_non_shared(wardel_sc_dev* dev, const wardel_region* request,
                                          uint64_t scratch, bool post);
wardel_status wardel_sc_mr_reg_shared(wardel_sc_dev* dev, const wardel_shared_region* request,
                                      uint64_t scratch, bool post);
wardel_status wardel_sc_dealloc_stag(wardel_sc_dev* dev, const wardel_stag_deallocation* request,
                                     uint64_t scratch, bool post);
wardel_status wardel_sc_query_stag(wardel_sc_dev* dev, uint64_t scratch, uint32_t stag_index,
                                   bool post);
wardel_status wardel_sc_mw_alloc(wardel_sc_dev* dev, uint64_t scratch, uint32_t stag_index,
                                 uint16_t pd_id, bool post);
// A work request on the queue pair's own send queue.
wardel_status wardel_sc_mr_fast_register(wardel_sc_qp* qp, const wardel_fast_registration* request,
                                         bool post);

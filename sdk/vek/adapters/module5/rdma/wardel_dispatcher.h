// Commands for the control queue pair as records, which wait in the device's backlog while its ring
// is full. A record that waits stays the caller's, and must stay where it is.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_operations.h"

enum WARDEL_COMMAND_CODE : uint8_t {
    WARDEL_DELETE_LOCAL_ADDRESS = 1,
    WARDEL_DESTROY_CEQ = 2,
    WARDEL_DESTROY_AEQ = 3,
    WARDEL_DELETE_ARP_ENTRY = 4,
    WARDEL_MANAGE_APBVT = 5,
    WARDEL_CREATE_CEQ = 6,
    WARDEL_CREATE_AEQ = 7,
    WARDEL_ALLOCATE_LOCAL_ADDRESS = 8,
    WARDEL_ADD_LOCAL_ADDRESS = 9,
    WARDEL_MANAGE_QUAD_HASH = 10,
    WARDEL_MODIFY_QP = 11,
    WARDEL_UPLOAD_CONTEXT = 12,
    WARDEL_CREATE_CQ = 13,
    WARDEL_DESTROY_CQ = 14,
    WARDEL_CREATE_QP = 15,
    WARDEL_DESTROY_QP = 16,
    WARDEL_ALLOCATE_STAG = 17,
    WARDEL_REGISTER_REGION = 18,
    WARDEL_DEALLOCATE_STAG = 19,
    WARDEL_ALLOCATE_WINDOW = 20,
    WARDEL_FLUSH_QP = 21,
    WARDEL_ADD_ARP_ENTRY = 22,
    WARDEL_MANAGE_PUSH_PAGE = 23,
    // These are always posted.
    WARDEL_UPDATE_SDS = 24,
    WARDEL_MANAGE_HMC_FUNCTION = 25,
    WARDEL_SUSPEND_QP = 26,
    WARDEL_RESUME_QP = 27,
    WARDEL_MANAGE_VF_PBLE_PAGES = 28,
    WARDEL_QUERY_FPM = 29,
    WARDEL_COMMIT_FPM = 30,
};

struct wardel_cqp_command {
    wardel_list link;
    WARDEL_COMMAND_CODE code;
    bool post;
    union {  // the other commands work on the device
        wardel_sc_ceq* ceq;
        wardel_sc_aeq* aeq;
        wardel_sc_cq* cq;
        wardel_sc_qp* qp;
    };
    union {
        wardel_sd_update sd_update;
        struct {
            uint8_t index;
            bool ignore_ref_count;
        } address_deletion;
        wardel_arp_entry arp;  // a deletion needs its index
        wardel_apbvt_entry apbvt;
        wardel_local_address address;
        wardel_qhash_entry qhash;
        wardel_qp_modify_info modification;
        wardel_qp_upload_info upload;
        bool option46;
        wardel_qp_create_info creation;
        bool destroy_options[2];
        wardel_stag_allocation allocation;  // a window needs its STag index and PD id
        wardel_region region;
        wardel_stag_deallocation deallocation;
        wardel_qp_flush_info flush;
        wardel_push_page push_page;
        struct {
            uint32_t vf_index;
            bool free;
        } function;
        wardel_vf_pble_bp_info vf_pages;
        struct {
            wardel_dma_mem buffer;
            uint8_t hmc_fn_id;
        } fpm;
    };
    uint64_t scratch;
};

// None of them waits for the engine.
wardel_status wardel_exec_cqp_cmd(wardel_sc_dev* dev, const wardel_cqp_command* command);
wardel_status wardel_process_cqp_cmd(wardel_sc_dev* dev, wardel_cqp_command* command);
// The oldest first, as far as the ring has room; ends at the first failure.
wardel_status wardel_process_cqp_backlog(wardel_sc_dev* dev);

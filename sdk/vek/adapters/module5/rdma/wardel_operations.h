// The tables of operations that a device points to, and with them all of the RDMA code.
#pragma once
#include "module5/rdma/wardel_cq.h"
#include "module5/rdma/wardel_cqp.h"
#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_event_queues.h"
#include "module5/rdma/wardel_fpm.h"
#include "module5/rdma/wardel_hmc.h"
#include "module5/rdma/wardel_pble.h"
#include "module5/rdma/wardel_qp.h"
#include "module5/rdma/wardel_stags.h"
#include "module5/rdma/wardel_tables.h"

struct wardel_cqp_ops {
    decltype(&wardel_sc_cqp_init) cqp_init;
    decltype(&wardel_sc_cqp_create) cqp_create;
    decltype(&wardel_sc_cqp_post_sq) cqp_post_sq;
    decltype(&wardel_sc_cqp_get_next_send_wqe) cqp_get_next_send_wqe;
    decltype(&wardel_sc_cqp_destroy) cqp_destroy;
    decltype(&wardel_sc_poll_for_cqp_op_done) poll_for_cqp_op_done;
};

struct wardel_ccq_ops {
    decltype(&wardel_sc_ccq_init) ccq_init;
    decltype(&wardel_sc_ccq_create) ccq_create;
    decltype(&wardel_sc_ccq_destroy) ccq_destroy;
    decltype(&wardel_sc_ccq_create_done) ccq_create_done;
    decltype(&wardel_sc_ccq_get_cqe_info) ccq_get_cqe_info;
    decltype(&wardel_sc_ccq_arm) ccq_arm;
};

struct wardel_ceq_ops {
    decltype(&wardel_sc_ceq_init) ceq_init;
    decltype(&wardel_sc_ceq_create) ceq_create;
    decltype(&wardel_sc_cceq_create_done) cceq_create_done;
    decltype(&wardel_sc_cceq_destroy_done) cceq_destroy_done;
    decltype(&wardel_sc_cceq_create) cceq_create;
    decltype(&wardel_sc_ceq_destroy) ceq_destroy;
    decltype(&wardel_sc_process_ceq) process_ceq;
};

struct wardel_aeq_ops {
    decltype(&wardel_sc_aeq_init) aeq_init;
    decltype(&wardel_sc_aeq_create) aeq_create;
    decltype(&wardel_sc_aeq_destroy) aeq_destroy;
    decltype(&wardel_sc_get_next_aeqe) get_next_aeqe;
    decltype(&wardel_sc_repost_aeq_entries) repost_aeq_entries;
    decltype(&wardel_sc_aeq_create_done) aeq_create_done;
    decltype(&wardel_sc_aeq_destroy_done) aeq_destroy_done;
};

struct wardel_pd_ops {
    decltype(&wardel_sc_pd_init) pd_init;
};

struct wardel_qp_ops {
    decltype(&wardel_sc_qp_init) qp_init;
    decltype(&wardel_sc_qp_create) qp_create;
    decltype(&wardel_sc_qp_modify) qp_modify;
    decltype(&wardel_sc_qp_destroy) qp_destroy;
    decltype(&wardel_sc_qp_flush_wqes) qp_flush_wqes;
    decltype(&wardel_sc_qp_upload_context) qp_upload_context;
    decltype(&wardel_sc_qp_setctx) qp_setctx;
    decltype(&wardel_sc_send_lsmm) send_lsmm;
    decltype(&wardel_sc_send_lsmm_nostag) send_lsmm_nostag;
    decltype(&wardel_sc_send_rtr) send_rtr;
    decltype(&wardel_sc_mr_fast_register) mr_fast_register;
};

struct wardel_cq_ops {
    decltype(&wardel_sc_cq_init) cq_init;
    decltype(&wardel_sc_cq_create) cq_create;
    decltype(&wardel_sc_cq_destroy) cq_destroy;
    decltype(&wardel_sc_cq_modify) cq_modify;
};

struct wardel_mr_ops {
    decltype(&wardel_sc_alloc_stag) alloc_stag;
    decltype(&wardel_sc_mr_reg_non_shared) mr_reg_non_shared;
    decltype(&wardel_sc_mr_reg_shared) mr_reg_shared;
    decltype(&wardel_sc_dealloc_stag) dealloc_stag;
    decltype(&wardel_sc_query_stag) query_stag;
    decltype(&wardel_sc_mw_alloc) mw_alloc;
};

struct wardel_cqp_misc_ops {
    decltype(&wardel_sc_manage_push_page) manage_push_page;
    decltype(&wardel_sc_manage_hmc_pm_func_table) manage_hmc_pm_func_table;
    decltype(&wardel_sc_set_hmc_resource_profile) set_hmc_resource_profile;
    decltype(&wardel_sc_commit_fpm_values) commit_fpm_values;
    decltype(&wardel_sc_query_fpm_values) query_fpm_values;
    decltype(&wardel_sc_static_hmc_pages_allocated) static_hmc_pages_allocated;
    decltype(&wardel_sc_add_arp_cache_entry) add_arp_cache_entry;
    decltype(&wardel_sc_del_arp_cache_entry) del_arp_cache_entry;
    decltype(&wardel_sc_query_arp_cache_entry) query_arp_cache_entry;
    decltype(&wardel_sc_manage_apbvt_entry) manage_apbvt_entry;
    decltype(&wardel_sc_manage_qhash_table_entry) manage_qhash_table_entry;
    decltype(&wardel_sc_alloc_local_mac_ipaddr_entry) alloc_local_mac_ipaddr_entry;
    decltype(&wardel_sc_add_local_mac_ipaddr_entry) add_local_mac_ipaddr_entry;
    decltype(&wardel_sc_del_local_mac_ipaddr_entry) del_local_mac_ipaddr_entry;
    decltype(&wardel_sc_cqp_nop) cqp_nop;
    decltype(&wardel_sc_commit_fpm_values_done) commit_fpm_values_done;
    decltype(&wardel_sc_query_fpm_values_done) query_fpm_values_done;
    decltype(&wardel_sc_manage_hmc_pm_func_table_done) manage_hmc_pm_func_table_done;
    decltype(&wardel_sc_suspend_qp) suspend_qp;
    decltype(&wardel_sc_resume_qp) resume_qp;
};

struct wardel_hmc_ops {
    decltype(&wardel_sc_init_iw_hmc) init_iw_hmc;
    decltype(&wardel_sc_parse_fpm_query_buf) parse_fpm_query_buf;
    decltype(&wardel_sc_configure_iw_fpm) configure_iw_fpm;
    decltype(&wardel_sc_parse_fpm_commit_buf) parse_fpm_commit_buf;
    decltype(&wardel_sc_pf_hmc_init_pble) pf_hmc_init_pble;
    decltype(&wardel_sc_pf_hmc_alloc_pble) pf_hmc_alloc_pble;
    decltype(&wardel_sc_pfvf_hmc_free_pble) pfvf_hmc_free_pble;
    decltype(&wardel_sc_pf_hmc_del_pble_objects) pf_hmc_del_pble_objects;
    decltype(&wardel_sc_pf_hmc_pble_get_va) pf_hmc_pble_get_va;
    decltype(&wardel_sc_pf_hmc_pble_get_first_fpm_idx) pf_hmc_pble_get_first_fpm_idx;
    decltype(&wardel_sc_create_hmc_obj) create_hmc_obj;
    decltype(&wardel_sc_del_hmc_obj) del_hmc_obj;
};

struct wardel_vf_cqp_ops {
    decltype(&wardel_sc_manage_vf_pble_bp) manage_vf_pble_bp;
};

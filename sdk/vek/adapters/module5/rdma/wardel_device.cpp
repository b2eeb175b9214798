#include "module5/rdma/wardel_device.h"

#include "module5/hardware/brenq_osdep.h"
#include "module5/rdma/wardel_channel.h"
#include "module5/rdma/wardel_operations.h"

namespace {

constexpr wardel_register WINDOW_CONTROL = {0xBE484, 0xBE484};
constexpr BIT_FIELD WINDOW_CONTROL_DOORBELLS = Bits(5, 4);  // 1 and 2: on
constexpr wardel_register DOORBELL_PAGES = {0x3F'0000, 0x1'0000};

constexpr wardel_cqp_ops kCqpOps = {
    wardel_sc_cqp_init,    wardel_sc_cqp_create,
    wardel_sc_cqp_post_sq, wardel_sc_cqp_get_next_send_wqe,
    wardel_sc_cqp_destroy, wardel_sc_poll_for_cqp_op_done,
};
constexpr wardel_ccq_ops kCcqOps = {
    wardel_sc_ccq_init,        wardel_sc_ccq_create,       wardel_sc_ccq_destroy,
    wardel_sc_ccq_create_done, wardel_sc_ccq_get_cqe_info, wardel_sc_ccq_arm,
};
constexpr wardel_ceq_ops kCeqOps = {
    wardel_sc_ceq_init,          wardel_sc_ceq_create,  wardel_sc_cceq_create_done,
    wardel_sc_cceq_destroy_done, wardel_sc_cceq_create, wardel_sc_ceq_destroy,
    wardel_sc_process_ceq,
};
constexpr wardel_aeq_ops kAeqOps = {
    wardel_sc_aeq_init,         wardel_sc_aeq_create,         wardel_sc_aeq_destroy,
    wardel_sc_get_next_aeqe,    wardel_sc_repost_aeq_entries, wardel_sc_aeq_create_done,
    wardel_sc_aeq_destroy_done,
};
constexpr wardel_pd_ops kPdOps = {
    wardel_sc_pd_init,
};
constexpr wardel_qp_ops kQpOps = {
    wardel_sc_qp_init,    wardel_sc_qp_create,        wardel_sc_qp_modify,
    wardel_sc_qp_destroy, wardel_sc_qp_flush_wqes,    wardel_sc_qp_upload_context,
    wardel_sc_qp_setctx,  wardel_sc_send_lsmm,        wardel_sc_send_lsmm_nostag,
    wardel_sc_send_rtr,   wardel_sc_mr_fast_register,
};
constexpr wardel_cq_ops kCqOps = {
    wardel_sc_cq_init,
    wardel_sc_cq_create,
    wardel_sc_cq_destroy,
    wardel_sc_cq_modify,
};
constexpr wardel_mr_ops kMrOps = {
    wardel_sc_alloc_stag,   wardel_sc_mr_reg_non_shared, wardel_sc_mr_reg_shared,
    wardel_sc_dealloc_stag, wardel_sc_query_stag,        wardel_sc_mw_alloc,
};
constexpr wardel_cqp_misc_ops kCqpMiscOps = {
    wardel_sc_manage_push_page,
    wardel_sc_manage_hmc_pm_func_table,
    wardel_sc_set_hmc_resource_profile,
    wardel_sc_commit_fpm_values,
    wardel_sc_query_fpm_values,
    wardel_sc_static_hmc_pages_allocated,
    wardel_sc_add_arp_cache_entry,
    wardel_sc_del_arp_cache_entry,
    wardel_sc_query_arp_cache_entry,
    wardel_sc_manage_apbvt_entry,
    wardel_sc_manage_qhash_table_entry,
    wardel_sc_alloc_local_mac_ipaddr_entry,
    wardel_sc_add_local_mac_ipaddr_entry,
    wardel_sc_del_local_mac_ipaddr_entry,
    wardel_sc_cqp_nop,
    wardel_sc_commit_fpm_values_done,
    wardel_sc_query_fpm_values_done,
    wardel_sc_manage_hmc_pm_func_table_done,
    wardel_sc_suspend_qp,
    wardel_sc_resume_qp,
};
constexpr wardel_hmc_ops kHmcOps = {
    wardel_sc_init_iw_hmc,        wardel_sc_parse_fpm_query_buf,
    wardel_sc_configure_iw_fpm,   wardel_sc_parse_fpm_commit_buf,
    wardel_sc_pf_hmc_init_pble,   wardel_sc_pf_hmc_alloc_pble,
    wardel_sc_pfvf_hmc_free_pble, wardel_sc_pf_hmc_del_pble_objects,
    wardel_sc_pf_hmc_pble_get_va, wardel_sc_pf_hmc_pble_get_first_fpm_idx,
    wardel_sc_create_hmc_obj,     wardel_sc_del_hmc_obj,
};
constexpr wardel_vf_cqp_ops kVfCqpOps = {
    wardel_sc_manage_vf_pble_bp,
};

void InstallOperations(wardel_sc_dev* dev) {
    dev->cqp_ops = &kCqpOps;
    dev->ccq_ops = &kCcqOps;
    dev->ceq_ops = &kCeqOps;
    dev->aeq_ops = &kAeqOps;
    dev->pd_ops = &kPdOps;
    dev->qp_ops = &kQpOps;
    dev->cq_ops = &kCqOps;
    dev->mr_ops = &kMrOps;
    dev->misc_ops = &kCqpMiscOps;
    dev->hmc_ops = &kHmcOps;
}

wardel_status AskPhysicalFunction(wardel_sc_dev* dev) {
    uint32_t version = 0;
    wardel_status status = wardel_vchnl_vf_get_ver(dev, &version);
    wardel_log(dev, WARDEL_LOG_CHANNEL, "%s: Get Channel version rc = 0x%0x, version is %u\n",
               "wardel_device_init", status, version);
    if (status != WARDEL_SUCCESS) return status;
    uint16_t function = 0;
    status = wardel_vchnl_vf_get_hmc_fcn(dev, &function);
    wardel_log(dev, WARDEL_LOG_CHANNEL, "%s Get HMC function rc = 0x%0x, hmc fcn is %u\n",
               "wardel_device_init", status, function);
    dev->hmc_fn_id = static_cast<uint8_t>(function);
    return status;
}

}  // namespace

wardel_status wardel_device_init(wardel_sc_dev* dev, const wardel_device_params* params) {
    brenq_init_lock(&dev->cqp_lock);
    wardel_list_init(&dev->backlog);
    wardel_status status = wardel_user_device_init(&dev->user);
    if (status != WARDEL_SUCCESS) return status;
    dev->kept_value = params->kept_value;
    status = wardel_device_init_pestat(&dev->stats);
    if (status != WARDEL_SUCCESS)
        return wardel_fail(status, "%s: wardel_device_init_pestat failed\n", __func__);

    dev->hmc_fn_id = params->hmc_fn_id;
    dev->handle = params->handle;
    dev->second_value = params->second_value;
    dev->is_pf = params->is_pf;
    dev->fpm_query_physical = params->fpm_query_physical;
    dev->fpm_commit_physical = params->fpm_commit_physical;
    dev->fpm_query = params->fpm_query;
    dev->fpm_commit = params->fpm_commit;
    dev->hw = params->hw;
    dev->hw->register_base = params->register_base;

    if (dev->is_pf) {
        dev->stats.ops.init(&dev->stats, dev->hmc_fn_id, dev->hw, true);
        brenq_init_lock(&dev->stats_lock);
        const uint32_t control = wardel_read_register(dev, WINDOW_CONTROL);
        const uint32_t doorbells = GetBits(control, WINDOW_CONTROL_DOORBELLS);
        if (doorbells != 1 && doorbells != 2) {
            return wardel_fail(WARDEL_DOORBELL_OFF,
                               "%s: PE doorbell is not enabled in CSR val 0x%x\n", __func__,
                               control);
        }
    }
    dev->doorbell_base = wardel_register_address(dev, DOORBELL_PAGES);
    InstallOperations(dev);
    dev->send = params->send;
    dev->receive = dev->is_pf ? wardel_vchnl_recv_pf : wardel_vchnl_recv_vf;
    if (!dev->is_pf) status = AskPhysicalFunction(dev);
    dev->vf_cqp_ops = &kVfCqpOps;
    return status;
}

wardel_status wardel_user_device_init(wardel_user_device* user) {
    *user = {WARDEL_DEVICE_SIGNATURE, wardel_cq_user_init, wardel_qp_user_init};
    return WARDEL_SUCCESS;
}

#include "module5/rdma/wardel_dispatcher.h"

#include <cstddef>

#include "module5/hardware/brenq_osdep.h"

static_assert(offsetof(wardel_cqp_command, link) == 0);

wardel_status wardel_exec_cqp_cmd(wardel_sc_dev* dev, const wardel_cqp_command* c) {
    if (c->code >= 1 && c->code <= WARDEL_CQP_COMMANDS) ++dev->command_counts[c->code - 1];
    wardel_sc_cqp* cqp = dev->cqp;
    const uint64_t scratch = c->scratch;
    const bool post = c->post;
    switch (c->code) {
        case WARDEL_DELETE_LOCAL_ADDRESS:
            return wardel_sc_del_local_mac_ipaddr_entry(cqp, scratch, c->address_deletion.index,
                                                        c->address_deletion.ignore_ref_count, post);
        case WARDEL_DESTROY_CEQ:
            return wardel_sc_ceq_destroy(c->ceq, scratch, post);
        case WARDEL_DESTROY_AEQ:
            return wardel_sc_aeq_destroy(c->aeq, scratch, post);
        case WARDEL_DELETE_ARP_ENTRY:
            return wardel_sc_del_arp_cache_entry(cqp, c->arp.index, scratch, post);
        case WARDEL_MANAGE_APBVT:
            return wardel_sc_manage_apbvt_entry(cqp, &c->apbvt, scratch, post);
        case WARDEL_CREATE_CEQ:
            return wardel_sc_ceq_create(c->ceq, scratch, post);
        case WARDEL_CREATE_AEQ:
            return wardel_sc_aeq_create(c->aeq, scratch, post);
        case WARDEL_ALLOCATE_LOCAL_ADDRESS:
            return wardel_sc_alloc_local_mac_ipaddr_entry(cqp, scratch, post);
        case WARDEL_ADD_LOCAL_ADDRESS:
            return wardel_sc_add_local_mac_ipaddr_entry(cqp, &c->address, scratch, post);
        case WARDEL_MANAGE_QUAD_HASH:
            return wardel_sc_manage_qhash_table_entry(cqp, &c->qhash, scratch, post);
        case WARDEL_MODIFY_QP:
            return wardel_sc_qp_modify(c->qp, &c->modification, scratch, post);
        case WARDEL_UPLOAD_CONTEXT:
            return wardel_sc_qp_upload_context(dev, &c->upload, scratch, post);
        case WARDEL_CREATE_CQ:
            return wardel_sc_cq_create(c->cq, scratch, c->option46, post);
        case WARDEL_DESTROY_CQ:
            return wardel_sc_cq_destroy(c->cq, scratch, post);
        case WARDEL_CREATE_QP:
            return wardel_sc_qp_create(c->qp, &c->creation, scratch, post);
        case WARDEL_DESTROY_QP:
            return wardel_sc_qp_destroy(c->qp, scratch, c->destroy_options[0],
                                        c->destroy_options[1], post);
        case WARDEL_ALLOCATE_STAG:
            return wardel_sc_alloc_stag(dev, &c->allocation, scratch, post);
        case WARDEL_REGISTER_REGION:
            return wardel_sc_mr_reg_non_shared(dev, &c->region, scratch, post);
        case WARDEL_DEALLOCATE_STAG:
            return wardel_sc_dealloc_stag(dev, &c->deallocation, scratch, post);
        case WARDEL_ALLOCATE_WINDOW:
            return wardel_sc_mw_alloc(dev, scratch, c->allocation.stag_index, c->allocation.pd_id,
                                      post);
        case WARDEL_FLUSH_QP:
            return wardel_sc_qp_flush_wqes(c->qp, &c->flush, scratch, post);
        case WARDEL_ADD_ARP_ENTRY:
            return wardel_sc_add_arp_cache_entry(cqp, &c->arp, scratch, post);
        case WARDEL_MANAGE_PUSH_PAGE:
            return wardel_sc_manage_push_page(cqp, &c->push_page, scratch, post);
        case WARDEL_UPDATE_SDS:
            return wardel_update_pe_sds(dev, &c->sd_update, scratch);
        case WARDEL_MANAGE_HMC_FUNCTION:
            return wardel_sc_manage_hmc_pm_func_table(cqp, scratch, c->function.vf_index,
                                                      c->function.free, true);
        case WARDEL_SUSPEND_QP:
            return wardel_sc_suspend_qp(cqp, c->qp, scratch);
        case WARDEL_RESUME_QP:
            return wardel_sc_resume_qp(cqp, c->qp, scratch);
        case WARDEL_MANAGE_VF_PBLE_PAGES:
            return wardel_sc_manage_vf_pble_bp(cqp, &c->vf_pages, scratch, true);
        case WARDEL_QUERY_FPM:
            return wardel_sc_query_fpm_values(cqp, scratch, c->fpm.hmc_fn_id, &c->fpm.buffer, true,
                                              WARDEL_NO_WAIT);
        case WARDEL_COMMIT_FPM:
            return wardel_sc_commit_fpm_values(cqp, scratch, c->fpm.hmc_fn_id, &c->fpm.buffer, true,
                                               WARDEL_NO_WAIT);
    }
    return WARDEL_BAD_COMMAND;
}

wardel_status wardel_process_cqp_cmd(wardel_sc_dev* dev, wardel_cqp_command* command) {
    wardel_status status = WARDEL_SUCCESS;
    brenq_acquire_lock(&dev->cqp_lock);
    if (!wardel_cqp_ring_full(dev->cqp) && wardel_list_empty(&dev->backlog)) {
        status = wardel_exec_cqp_cmd(dev, command);
    } else {
        wardel_list_add_tail(&dev->backlog, &command->link);
    }
    brenq_release_lock(&dev->cqp_lock);
    return status;
}

wardel_status wardel_process_cqp_backlog(wardel_sc_dev* dev) {
    wardel_status status = WARDEL_SUCCESS;
    brenq_acquire_lock(&dev->cqp_lock);
    while (status == WARDEL_SUCCESS && !wardel_list_empty(&dev->backlog) &&
           !wardel_cqp_ring_full(dev->cqp)) {
        status = wardel_exec_cqp_cmd(
            dev, reinterpret_cast<wardel_cqp_command*>(wardel_list_take_first(&dev->backlog)));
    }
    brenq_release_lock(&dev->cqp_lock);
    return status;
}

// Connections, registered memory and traffic. A creation that the engine does not answer may have
// been carried out all the same, so it is taken back before its memory is freed.
#include <cstring>

#include "module5/rdma/brenq_iwarp_steps.h"

namespace {

constexpr uint32_t kEntries = 32, kFragments = 4;
constexpr uint32_t kWqeBytes = 128, kCqEntryBytes = 64, kSecondBufferBytes = 348;
constexpr uint32_t kSegmentBytes = 1482;
constexpr uint32_t kPermanentArpValue = 0xFFFF'FFFF;

// Null while the engine takes no commands.
wardel_sc_dev* ReadyDevice(VEK_ADAPTER_HANDLE handle) {
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    return dev->cqp != nullptr ? dev : nullptr;
}

bool AllocateQp(VEK_ADAPTER_HANDLE handle, wardel_qp_user_params* user, wardel_qp_settings* s) {
    const auto area = [&](void** address, uint32_t size, uint64_t* physical) {
        *address = _VekBrenqAllocatePeArea(handle, size, BRENQ_PE_ALIGNMENT, physical);
        return *address != nullptr;
    };
    const auto ids = [](uint64_t** array, uint32_t count) {
        return (*array = VekAllocate<uint64_t>(count)) != nullptr;
    };
    return area(&user->shadow, BRENQ_PE_SHADOW_BYTES, &s->shadow_physical) &&
           area(&s->second_buffer, kSecondBufferBytes, &s->second_buffer_physical) &&
           area(&s->context, WARDEL_QP_CONTEXT_BYTES, &s->context_physical) &&
           area(&user->sq, kEntries * kWqeBytes, &s->sq_physical) &&
           area(&user->rq, kEntries * kWqeBytes, &s->rq_physical) &&
           ids(&user->sq_wr_ids, kEntries * kWqeBytes / WARDEL_QUANTUM_BYTES) &&
           ids(&user->rq_wr_ids, kEntries);
}

void FreeQp(VEK_ADAPTER_HANDLE handle, const wardel_qp_user_params& user,
            const wardel_qp_settings& s, wardel_sc_qp* qp) {
    for (void* area : {user.shadow, s.second_buffer, s.context, user.sq, user.rq})
        VekFreeDeviceDmaMemory(handle, area);
    VekFreeMemory(user.sq_wr_ids);
    VekFreeMemory(user.rq_wr_ids);
    *qp = {};
}

wardel_status DestroyQp(wardel_sc_dev* dev, wardel_sc_qp* qp) {
    return _VekBrenqAwaitPeCommand(dev, dev->qp_ops->qp_destroy(qp, 0, false, false, true),
                                   "iwarp_qp_destroy", WARDEL_CQP_DESTROY_QP);
}

wardel_status CreateQp(wardel_sc_dev* dev, const wardel_qp_init_info& info,
                       wardel_qp_context_info context, wardel_sc_qp* qp) {
    context.completion_value = reinterpret_cast<uintptr_t>(&qp->user);
    wardel_status status = _VekBrenqPeStep(dev->qp_ops->qp_init(qp, &info), "iwarp_qp_init");
    if (status == WARDEL_SUCCESS)
        status = _VekBrenqPeStep(dev->qp_ops->qp_setctx(qp, info.settings.context, &context),
                                 "iwarp_qp_setctx");
    if (status != WARDEL_SUCCESS) return status;
    wardel_qp_create_info options{};
    options.c3 = true;
    status = _VekBrenqAwaitPeCommand(dev, dev->qp_ops->qp_create(qp, &options, 0, true),
                                     "iwarp_qp_create", WARDEL_CQP_CREATE_QP);
    if (status == WARDEL_TIMEOUT) (void)DestroyQp(dev, qp);
    return status;
}

void FreeCq(VEK_ADAPTER_HANDLE handle, void* entries, void* shadow, wardel_sc_cq* cq) {
    VekFreeDeviceDmaMemory(handle, entries);
    VekFreeDeviceDmaMemory(handle, shadow);
    *cq = {};
}

wardel_status DestroyCq(wardel_sc_dev* dev, wardel_sc_cq* cq) {
    return _VekBrenqAwaitPeCommand(dev, dev->cq_ops->cq_destroy(cq, 0, true), "iwarp_cq_destroy",
                                   WARDEL_CQP_DESTROY_CQ);
}

void Deallocate(wardel_sc_dev* dev, uint32_t stag_index, uint16_t pd_id) {
    const wardel_stag_deallocation request = {stag_index, pd_id, false};
    (void)_VekBrenqAwaitPeCommand(dev, dev->mr_ops->dealloc_stag(dev, &request, 0, true),
                                  "dealloc_stag", WARDEL_CQP_DEALLOCATE_STAG);
}

VEK_STATUS Summarize(VEK_STATUS status, const char* failure) {
    return VekTraceFailure(status, BRENQ_TRACE_PE_SUMMARY, "Failed to %s\n", failure);
}

VEK_STATUS AddTableEntries(VEK_ADAPTER_HANDLE handle, const VEK_IWARP_CONNECTION* c,
                           VEK_IWARP_RESOURCES* r) {
    VEK_STATUS status = _VekBrenqManagePeArpTable(handle, c->MacAddress, c->ArpIndex);
    if (status != VEK_SUCCESS) return Summarize(status, "initialize ARP Table entry");
    r->ArpIndex = c->ArpIndex;
    std::memcpy(r->MacAddress, c->MacAddress, sizeof r->MacAddress);

    status = _VekBrenqManagePeIpTable(handle, c->MacAddress, c->LocalAddress, 0, 0, VEK_PE_ADD,
                                      &r->IpIndex);
    if (status != VEK_SUCCESS) {
        r->IpIndex = 0;
        return Summarize(status, "initialize IP Table entry");
    }
    r->LocalAddress = c->LocalAddress;

    status = _VekBrenqManageAcceleratedPortBitVectorTable(handle, c->LocalPort, true);
    if (status == VEK_SUCCESS) r->LocalPort = c->LocalPort;
    return Summarize(status, "initialize APBVT entry");
}

VEK_STATUS AddQueues(VEK_ADAPTER_HANDLE handle, const VEK_IWARP_CONNECTION* c,
                     VEK_IWARP_RESOURCES* r) {
    VEK_STATUS status = _VekBrenqCreateProtectionDomain(handle, c->PdId, &r->Pd);
    if (status != VEK_SUCCESS) {
        r->Pd = {};
        return Summarize(status, "initialize Protection Domain");
    }
    status = _VekBrenqInitializePeCompletionQueue(handle, c->CqId, &r->Cq);
    if (status != VEK_SUCCESS) return Summarize(status, "initialize Completion Queue");

    wardel_tcp_offload_info* tcp = c->Tcp;
    tcp->source_port = r->LocalPort;
    tcp->destination_port = c->RemotePort;
    tcp->destination_address[3] = c->RemoteAddress;
    tcp->arp_index = r->ArpIndex;
    tcp->t23 = 0;
    tcp->t28 = tcp->t30 = tcp->t32 = tcp->t33 = tcp->t38 = tcp->t39 = 0;
    c->Iwarp->pd_id = r->Pd.pd_id;
    const wardel_qp_context_info qp_info = {
        0, tcp, c->Iwarp, r->Cq.user.cq_id, r->Cq.user.cq_id, 0, false, true, true};
    status = _VekBrenqInitializePeQueuePair(handle, &r->Pd, &qp_info, c->QpId, &r->Qp);
    if (status != VEK_SUCCESS) return Summarize(status, "initialize Queue Pair");

    status = _VekBrenqManagePeQuadHashTable(handle, VEK_PE_ADD, c->QpId, c->LocalAddress,
                                            c->RemoteAddress, c->LocalPort, c->RemotePort);
    if (status != VEK_SUCCESS) return Summarize(status, "initialize Quad Hash entry");
    r->RemoteAddress = c->RemoteAddress;
    r->RemotePort = c->RemotePort;
    return VEK_SUCCESS;
}

VEK_STATUS CheckPosting(const VEK_IWARP_STAG* stag, const VEK_IWARP_RESOURCES* resources) {
    if (stag == nullptr || resources == nullptr) return VEK_INVALID_PARAMETER;
    if (resources->Qp.user.params.sq == nullptr || resources->Cq.user.entries == nullptr ||
        stag->Pd == nullptr)
        return VEK_NOT_ENABLED;
    return stag->Pd->pd_id == resources->Pd.pd_id ? VEK_SUCCESS : VEK_PROTECTION_DOMAIN_MISMATCH;
}

}  // namespace

void _VekBrenqInitTcpOffloadInfo(wardel_tcp_offload_info* info) {
    VekTraceEntry();
    *info = {};
    info->t1 = info->t2 = info->t6 = 1;
    info->ttl = 255;
    info->mss = info->t29 = info->t31 = info->t37 = info->t40 = kSegmentBytes;
    info->t35 = info->t41 = 50;
}

void _VekBrenqInitIwarpOffloadInfo(wardel_iwarp_offload_info* info) {
    VekTraceEntry();
    *info = {};
    info->w6 = 4;
    info->w8 = info->w9 = info->w10 = info->w11 = info->w12 = info->w13 = info->w14 = info->w16 =
        info->w18 = 1;
}

VEK_STATUS _VekBrenqInitializeIwarpResources(VEK_ADAPTER_HANDLE handle,
                                             const VEK_IWARP_CONNECTION* connection,
                                             VEK_IWARP_RESOURCES* resources) {
    VekTraceEntry();
    if (connection == nullptr || connection->MacAddress == nullptr || resources == nullptr)
        return VEK_INVALID_PARAMETER;
    VEK_IWARP_CONNECTION complete = *connection;
    wardel_tcp_offload_info tcp;
    wardel_iwarp_offload_info iwarp;
    if (complete.Tcp == nullptr) _VekBrenqInitTcpOffloadInfo(complete.Tcp = &tcp);
    if (complete.Iwarp == nullptr) _VekBrenqInitIwarpOffloadInfo(complete.Iwarp = &iwarp);
    const VEK_STATUS status = AddTableEntries(handle, &complete, resources);
    return status == VEK_SUCCESS ? AddQueues(handle, &complete, resources) : status;
}

VEK_STATUS _VekBrenqFreeIwarpResources(VEK_ADAPTER_HANDLE handle, VEK_IWARP_RESOURCES* r) {
    VekTraceEntry();
    if (r == nullptr) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = VEK_SUCCESS;
    if (r->RemoteAddress != 0) {
        status = _VekBrenqManagePeQuadHashTable(handle, VEK_PE_DELETE, r->Qp.user.params.qp_id,
                                                r->LocalAddress, r->RemoteAddress, r->LocalPort,
                                                r->RemotePort);
        if (status != VEK_SUCCESS) return Summarize(status, "free Quad Hash entry");
        r->RemoteAddress = r->RemotePort = 0;
    }
    if (r->Qp.user.params.sq != nullptr)
        status = Summarize(_VekBrenqDestroyPeQueuePair(handle, &r->Qp), "free Queue Pair");
    if (status == VEK_SUCCESS && r->Cq.user.entries != nullptr)
        status = _VekBrenqDestroyPeCompletionQueue(handle, &r->Cq);
    if (status != VEK_SUCCESS) return status;
    if (r->LocalPort != 0) {
        status = _VekBrenqManageAcceleratedPortBitVectorTable(handle, r->LocalPort, false);
        if (status != VEK_SUCCESS) return Summarize(status, "delete APBVT entry");
        r->LocalPort = 0;
    }
    if (r->LocalAddress != 0) {
        status = _VekBrenqManagePeIpTable(handle, nullptr, 0, 0, 0, VEK_PE_DELETE, &r->IpIndex);
        if (status != VEK_SUCCESS) return Summarize(status, "delete IP Table entry");
        r->LocalAddress = r->IpIndex = 0;
    }
    status = _VekBrenqManagePeArpTable(handle, nullptr, r->ArpIndex);
    if (status != VEK_SUCCESS) return Summarize(status, "delete ARP Table entry");
    std::memset(r->MacAddress, 0, sizeof r->MacAddress);
    r->ArpIndex = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqManagePeArpTable(VEK_ADAPTER_HANDLE handle, const uint8_t* mac,
                                     uint16_t arp_index) {
    VekTraceEntry();
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    if (mac == nullptr) {
        return _VekBrenqPeStatus(_VekBrenqAwaitPeCommand(
            dev, dev->misc_ops->del_arp_cache_entry(dev->cqp, arp_index, 0, true),
            "delete_arp_cache_entry", WARDEL_CQP_MANAGE_ARP));
    }
    wardel_arp_entry entry = {{}, kPermanentArpValue, arp_index, true};
    std::memcpy(entry.mac, mac, sizeof entry.mac);
    return _VekBrenqPeStatus(
        _VekBrenqAwaitPeCommand(dev, dev->misc_ops->add_arp_cache_entry(dev->cqp, &entry, 0, true),
                                "add_arp_cache_entry", WARDEL_CQP_MANAGE_ARP));
}

VEK_STATUS _VekBrenqAllocatePeIpTableEntry(VEK_ADAPTER_HANDLE handle, uint8_t* index) {
    VekTraceEntry();
    if (index == nullptr) return VEK_INVALID_PARAMETER;
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    wardel_cqp_compl_info completion{};
    const wardel_status status = _VekBrenqAwaitPeCommand(
        dev, dev->misc_ops->alloc_local_mac_ipaddr_entry(dev->cqp, 0, true),
        "alloc_local_mac_ipaddr_entry", WARDEL_CQP_ALLOCATE_LOCAL_ADDRESS, &completion);
    if (status == WARDEL_SUCCESS) *index = static_cast<uint8_t>(completion.return_value);
    return _VekBrenqPeStatus(status);
}

VEK_STATUS _VekBrenqManagePeIpTable(VEK_ADAPTER_HANDLE handle, const uint8_t* mac,
                                    uint32_t ipv4_address, uint64_t ipv6_word_a,
                                    uint64_t ipv6_word_b, VEK_PE_TABLE_ACTION action,
                                    uint8_t* index) {
    VekTraceEntry();
    if (index == nullptr) return VEK_INVALID_PARAMETER;
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    if (action == VEK_PE_ALLOCATE) return _VekBrenqAllocatePeIpTableEntry(handle, index);
    if (action == VEK_PE_DELETE && *index < WARDEL_LOCAL_ADDRESSES) {
        return _VekBrenqPeStatus(_VekBrenqAwaitPeCommand(
            dev, dev->misc_ops->del_local_mac_ipaddr_entry(dev->cqp, 0, *index, false, true),
            "delete_local_ipaddr_entry", WARDEL_CQP_MANAGE_LOCAL_ADDRESS));
    }
    if (action != VEK_PE_ADD || mac == nullptr ||
        (ipv4_address == 0 && (ipv6_word_a == 0 || ipv6_word_b == 0)))
        return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = _VekBrenqAllocatePeIpTableEntry(handle, index);
    if (status != VEK_SUCCESS) return status;
    wardel_local_address entry = {{}, *index};
    std::memcpy(entry.mac, mac, sizeof entry.mac);
    return _VekBrenqPeStatus(_VekBrenqAwaitPeCommand(
        dev, dev->misc_ops->add_local_mac_ipaddr_entry(dev->cqp, &entry, 0, true),
        "add_local_mac_ipaddr_entry", WARDEL_CQP_MANAGE_LOCAL_ADDRESS));
}

VEK_STATUS _VekBrenqManageAcceleratedPortBitVectorTable(VEK_ADAPTER_HANDLE handle, uint16_t port,
                                                        bool add) {
    VekTraceEntry();
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    const wardel_apbvt_entry entry = {port, add};
    return _VekBrenqPeStatus(
        _VekBrenqAwaitPeCommand(dev, dev->misc_ops->manage_apbvt_entry(dev->cqp, &entry, 0, true),
                                "manage_apbvt_entry", WARDEL_CQP_MANAGE_APBVT));
}

VEK_STATUS _VekBrenqCreateProtectionDomain(VEK_ADAPTER_HANDLE handle, uint16_t pd_id,
                                           wardel_sc_pd* pd) {
    VekTraceEntry();
    if (pd == nullptr) return VEK_INVALID_PARAMETER;
    wardel_sc_dev* dev = ReadyDevice(handle);
    return dev != nullptr ? _VekBrenqPeStatus(_VekBrenqPeStep(dev->pd_ops->pd_init(dev, pd, pd_id),
                                                              "iwarp_pd_init"))
                          : VEK_QUEUE_ENABLE_FAILED;
}

VEK_STATUS _VekBrenqManagePeQuadHashTable(VEK_ADAPTER_HANDLE handle, VEK_PE_TABLE_ACTION action,
                                          uint32_t qp_id, uint32_t local_address,
                                          uint32_t remote_address, uint16_t local_port,
                                          uint16_t remote_port) {
    VekTraceEntry();
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqInitializePeCompletionQueue(VEK_ADAPTER_HANDLE handle, uint32_t cq_id,
                                                wardel_sc_cq* cq) {
    VekTraceEntry();
    if (cq == nullptr) return VEK_INVALID_PARAMETER;
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    wardel_cq_init_info info{};
    info.settings.dev = dev;
    info.settings.mapping.chunk_size = 1;
    info.user.cq_size = kEntries;
    info.user.cq_id = cq_id;
    info.user.shadow = _VekBrenqAllocatePeArea(handle, BRENQ_PE_SHADOW_BYTES, BRENQ_PE_ALIGNMENT,
                                               &info.settings.shadow_physical);
    if (info.user.shadow != nullptr)
        info.user.entries = _VekBrenqAllocatePeArea(
            handle, kEntries * kCqEntryBytes, BRENQ_PE_ALIGNMENT, &info.settings.ring_physical);

    wardel_status status = info.user.entries != nullptr
                               ? _VekBrenqPeStep(dev->cq_ops->cq_init(cq, &info), "iwarp_cq_init")
                               : WARDEL_NO_MEMORY;
    if (status == WARDEL_SUCCESS)
        status = _VekBrenqAwaitPeCommand(dev, dev->cq_ops->cq_create(cq, 0, true, true),
                                         "iwarp_cq_create", WARDEL_CQP_CREATE_CQ);
    if (status == WARDEL_SUCCESS) return VEK_SUCCESS;
    if (status == WARDEL_TIMEOUT) (void)DestroyCq(dev, cq);
    FreeCq(handle, info.user.entries, info.user.shadow, cq);
    return info.user.entries != nullptr ? VEK_INITIALIZATION_FAILED : VEK_NOT_ENOUGH_SPACE;
}

VEK_STATUS _VekBrenqDestroyPeCompletionQueue(VEK_ADAPTER_HANDLE handle, wardel_sc_cq* cq) {
    VekTraceEntry();
    if (cq == nullptr) return VEK_INVALID_PARAMETER;
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr || cq->user.entries == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    if (DestroyCq(dev, cq) != WARDEL_SUCCESS) return VEK_QUEUE_DISABLE_FAILED;
    FreeCq(handle, cq->user.entries, cq->user.shadow, cq);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqInitializePeQueuePair(VEK_ADAPTER_HANDLE handle, wardel_sc_pd* pd,
                                          const wardel_qp_context_info* qp_info, uint32_t qp_id,
                                          wardel_sc_qp* qp) {
    VekTraceEntry();
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    if (pd == nullptr || qp_info == nullptr || qp == nullptr) return VEK_INVALID_PARAMETER;
    wardel_qp_init_info info{};
    info.settings.pd = pd;
    info.user.qp_id = qp_id;
    info.user.sq_size = info.user.rq_size = kEntries;
    info.user.max_sq_fragments = info.user.max_rq_fragments = kFragments;
    *qp = {};
    const VEK_STATUS status = AllocateQp(handle, &info.user, &info.settings)
                                  ? _VekBrenqPeStatus(CreateQp(dev, info, *qp_info, qp))
                                  : VEK_NOT_ENOUGH_SPACE;
    if (status != VEK_SUCCESS) FreeQp(handle, info.user, info.settings, qp);
    return status;
}

VEK_STATUS _VekBrenqDestroyPeQueuePair(VEK_ADAPTER_HANDLE handle, wardel_sc_qp* qp) {
    VekTraceEntry();
    if (qp == nullptr) return VEK_INVALID_PARAMETER;
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr || qp->user.params.sq == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    if (DestroyQp(dev, qp) != WARDEL_SUCCESS) return VEK_INITIALIZATION_FAILED;
    FreeQp(handle, qp->user.params, qp->settings, qp);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqRegisterPeSteeringTag(VEK_ADAPTER_HANDLE handle, const wardel_sc_pd* pd,
                                          uint32_t stag_index, uint32_t length, uint16_t access,
                                          VEK_IWARP_STAG* stag) {
    VekTraceEntry();
    if (pd == nullptr || stag == nullptr) return VEK_INVALID_PARAMETER;
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    wardel_stag_allocation allocation{};
    allocation.length = length;
    allocation.stag_index = stag_index;
    allocation.pd_id = pd->pd_id;
    allocation.c = allocation.e = true;
    wardel_status status =
        _VekBrenqAwaitPeCommand(dev, dev->mr_ops->alloc_stag(dev, &allocation, 0, true),
                                "alloc_stag", WARDEL_CQP_ALLOCATE_STAG);
    if (status != WARDEL_SUCCESS) return VEK_INITIALIZATION_FAILED;

    wardel_region region{};
    void* buffer = _VekBrenqAllocatePeArea(handle, length, 0, &region.physical);
    if (buffer == nullptr) return VEK_NOT_ENOUGH_SPACE;
    region.virtual_address = reinterpret_cast<uintptr_t>(buffer);
    region.length = length;
    region.page_size = WARDEL_PAGE_BYTES;
    region.stag_index = stag_index;
    region.access = access;
    region.pd_id = pd->pd_id;
    region.addressing = WARDEL_ZERO_BASED;
    region.g = true;
    status = _VekBrenqAwaitPeCommand(dev, dev->mr_ops->mr_reg_non_shared(dev, &region, 0, true),
                                     "mr_reg_non_shared", WARDEL_CQP_REGISTER_REGION);
    if (status != WARDEL_SUCCESS) {
        if (status == WARDEL_TIMEOUT) Deallocate(dev, stag_index, pd->pd_id);
        VekFreeDeviceDmaMemory(handle, buffer);
        return VEK_INITIALIZATION_FAILED;
    }
    *stag = {buffer, region.physical, length, pd, stag_index, access, region.addressing};
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqFreePeSteeringTag(VEK_ADAPTER_HANDLE handle, VEK_IWARP_STAG* stag) {
    VekTraceEntry();
    if (stag == nullptr) return VEK_INVALID_PARAMETER;
    wardel_sc_dev* dev = ReadyDevice(handle);
    if (dev == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    if (stag->Pd != nullptr) Deallocate(dev, stag->Index, stag->Pd->pd_id);
    VekFreeDeviceDmaMemory(handle, stag->Buffer);
    *stag = {};
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqPostWorkRequestToIwarpSendQueue(const VEK_IWARP_STAG* stag,
                                                    VEK_IWARP_RESOURCES* resources,
                                                    uint64_t wr_id) {
    VekTraceEntry();
    const VEK_STATUS status = CheckPosting(stag, resources);
    if (status != VEK_SUCCESS) return status;
    const wardel_fragment fragment = {0, stag->Length, stag->Index};
    wardel_sq_request request{};
    request.wr_id = wr_id;
    request.operation = WARDEL_SQ_SEND;
    request.signalled = true;
    request.fragments = &fragment;
    request.fragment_count = 1;
    qp_uk* qp = &resources->Qp.user;
    return _VekBrenqPeStatus(qp->ops.send(qp, &request, 0, true));
}

VEK_STATUS _VekBrenqPostWorkRequestToIwarpReceiveQueue(const VEK_IWARP_STAG* stag,
                                                       VEK_IWARP_RESOURCES* resources,
                                                       uint64_t wr_id) {
    VekTraceEntry();
    const VEK_STATUS status = CheckPosting(stag, resources);
    if (status != VEK_SUCCESS) return status;
    const wardel_fragment fragment = {0, stag->Length, stag->Index};
    const wardel_rq_request request = {wr_id, &fragment, 1};
    qp_uk* qp = &resources->Qp.user;
    return _VekBrenqPeStatus(qp->ops.post_receive(qp, &request));
}

VEK_STATUS _VekBrenqGetWorkQueueCompletion(VEK_IWARP_RESOURCES* resources,
                                           wardel_completion* info) {
    VekTraceEntry();
    if (resources == nullptr || info == nullptr) return VEK_INVALID_PARAMETER;
    cq_uk* cq = &resources->Cq.user;
    if (cq->entries == nullptr) return VEK_NOT_ENABLED;
    return _VekBrenqPeStatus(
        _VekBrenqPeStep(cq->ops.poll(cq, info, true), "iw_cq_poll_completion"));
}

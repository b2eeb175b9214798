#include "module5/rdma/wardel_channel.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "module5/hardware/brenq_osdep.h"
#include "module5/rdma/wardel_hooks.h"

namespace {

constexpr uint32_t CHANNEL_VERSION = 0;
constexpr uint16_t kHeaderBytes = 16, kStatisticsBytes = WARDEL_STATS * 8;
constexpr uint16_t kBareBytes = kHeaderBytes + 1,
                   kRangeBytes = kHeaderBytes + sizeof(wardel_vchnl_object_range);
constexpr uint16_t kRequestBytes[] = {kBareBytes, kBareBytes, kRangeBytes, kRangeBytes,
                                      kHeaderBytes + kStatisticsBytes};  // by opcode
static_assert(sizeof(wardel_vchnl_request_msg) == kHeaderBytes &&
              sizeof(wardel_vchnl_response_msg) == kHeaderBytes);

template <typename T>
T Load(const uint8_t* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

WARDEL_VCHNL_OPCODE OpcodeOf(const uint8_t* request) {
    return Load<wardel_vchnl_request_msg>(request).opcode;
}
wardel_vchnl_object_range RangeOf(const uint8_t* request) {
    return Load<wardel_vchnl_object_range>(request + kHeaderBytes);
}

wardel_status Send(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* message, uint16_t length,
                   const char* caller, const char* traced_as) {
    const wardel_status status =
        dev->send != nullptr ? dev->send(dev, vf_id, message, length) : WARDEL_NOT_READY;
    return status == WARDEL_SUCCESS ? status
                                    : wardel_fail(status, "%s: %s: virt channel send failed 0x%x\n",
                                                  caller, traced_as, status);
}

// ---- The PF

void Answer(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request, wardel_status result,
            const void* data, uint16_t size, const char* caller, const char* traced_as) {
    const wardel_vchnl_response_msg header = {Load<wardel_vchnl_request_msg>(request).context,
                                              static_cast<uint16_t>(kHeaderBytes + size),
                                              static_cast<int16_t>(result), 0};
    uint8_t answer[kHeaderBytes + kStatisticsBytes];
    std::memcpy(answer, &header, kHeaderBytes);
    std::memcpy(answer + kHeaderBytes, data, size);
    (void)Send(dev, vf_id, answer, header.length, caller, traced_as);
}

bool IsWellFormed(const uint8_t* message, uint16_t length) {
    if (length < kHeaderBytes || length > WARDEL_MESSAGE_BYTES) return false;
    const WARDEL_VCHNL_OPCODE opcode = OpcodeOf(message);
    if (opcode >= std::size(kRequestBytes)) return true;
    return length >= kRequestBytes[opcode] &&
           (kRequestBytes[opcode] != kRangeBytes || RangeOf(message).type < WARDEL_OBJECT_TYPES);
}

void Admit(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* message, uint16_t length) {
    const uint16_t slot = std::find(dev->vfs, std::end(dev->vfs), nullptr) - dev->vfs;
    if (slot == WARDEL_VF_SLOTS)
        return vchnl_pf_send_error_resp(dev, vf_id, message, WARDEL_NO_VF_RECORD);
    wardel_virt_mem memory;
    if (wardel_alloc_virt_mem(dev->hw, &memory, sizeof(vf_dev)) != WARDEL_SUCCESS) {
        wardel_log(dev, WARDEL_LOG_CHANNEL, "VF%u Unable to allocate a VF device structure.\n",
                   vf_id);
        return vchnl_pf_send_error_resp(dev, vf_id, message, WARDEL_NO_VF_RECORD);
    }
    auto* vf = static_cast<vf_dev*>(memory.address);
    vf->pf = dev;
    vf->busy = 1;
    vf->vf_id = vf_id;
    vf->slot = slot;
    vf->hmc.objects = vf->objects;
    wardel_log(dev, WARDEL_LOG_CHANNEL, "vf_dev %p, hmc_info %p, hmc_obj %p\n", memory.address,
               static_cast<void*>(&vf->hmc), static_cast<void*>(vf->objects));
    dev->vfs[slot] = vf;
    std::memcpy(vf->message, message, length);

    const wardel_hmc_fcn_request request = {wardel_vchnl_hmc_fcn_done, vf, vf_id, slot, false};
    if (wardel_pf_hmc_fcn_request_hook(dev, &request) != WARDEL_SUCCESS)
        wardel_log(dev, WARDEL_LOG_CHANNEL, "VF%u error CQP HMC Function operation.\n", vf_id);
    if (dev->vfs[slot] != vf) return;  // refused already, and freed
    if (wardel_device_init_pestat(&vf->stats) != WARDEL_SUCCESS)
        wardel_log(dev, WARDEL_LOG_CHANNEL, "VF%u - wardel_device_init_pestat failed\n", vf_id);
    vf->stats.ops.init(&vf->stats, static_cast<uint8_t>(vf->hmc_fn_id), dev->hw, false);
    vf->ready = true;
}

// `vf` is null for one without a record. Returns whether the answer comes later.
bool Serve(wardel_sc_dev* dev, uint32_t vf_id, vf_dev* vf, const uint8_t* message,
           uint16_t length) {
    const WARDEL_VCHNL_OPCODE opcode = OpcodeOf(message);
    if (opcode == WARDEL_VCHNL_OP_HMC_FCN) {
        vf != nullptr ? vchnl_pf_send_get_hmc_fcn_resp(dev, vf_id, message, vf->hmc_fn_id)
                      : Admit(dev, vf_id, message, length);
    } else if (opcode > WARDEL_VCHNL_OP_PE_STATS) {
        vchnl_pf_send_error_resp(
            dev, vf_id, message,
            wardel_fail(WARDEL_BAD_OPCODE, "%s: wardel_vchnl_recv_pf: Invalid OpCode 0x%x\n",
                        "wardel_vchnl_recv_pf", opcode));
    } else if (vf != nullptr && opcode == WARDEL_VCHNL_OP_PE_STATS) {
        brenq_acquire_lock(&dev->stats_lock);
        vf->stats.ops.read_all(&vf->stats, vf->stats.values);
        brenq_release_lock(&dev->stats_lock);
        vchnl_pf_send_get_pe_stats_resp(dev, vf_id, message, vf->stats.values);
    } else if (vf != nullptr) {
        std::memcpy(vf->message, message, length);
        const wardel_deferred_work work = {opcode == WARDEL_VCHNL_OP_ADD_HMC_OBJ_RANGE
                                               ? wardel_vchnl_add_objs_work
                                               : wardel_vchnl_del_objs_work,
                                           vf};
        wardel_pf_defer_work_hook(dev, &work, vf->slot);
        return true;
    }
    return false;
}

wardel_status AddObjects(vf_dev* vf) {
    wardel_status status =
        vf->hmc_initialized ? WARDEL_SUCCESS : wardel_pf_init_vfhmc(vf->pf, vf->hmc_fn_id, nullptr);
    if (status != WARDEL_SUCCESS) return status;
    vf->hmc_initialized = true;
    const wardel_vchnl_object_range range = RangeOf(vf->message);
    wardel_log(vf->pf, WARDEL_LOG_CHANNEL,
               "WARDEL_VCHNL_OP_ADD_HMC_OBJ_RANGE.  Add %u type %u objects\n", range.count,
               range.type);
    wardel_create_obj_req request = {
        &vf->hmc,    range.type,
        range.start, range.count,
        0,           range.type == WARDEL_PBLE_TYPE ? WARDEL_SD_PAGED : WARDEL_SD_DIRECT,
        false};
    status = wardel_sc_create_hmc_obj(vf->pf, &request);
    if (status == WARDEL_SUCCESS) vf->objects[range.type].count = range.count;
    return status;
}

wardel_status DeleteObjects(vf_dev* vf) {
    if (!vf->hmc_initialized) return WARDEL_SUCCESS;
    const wardel_vchnl_object_range range = RangeOf(vf->message);
    wardel_log(vf->pf, WARDEL_LOG_CHANNEL,
               "WARDEL_VCHNL_OP_DEL_HMC_OBJ_RANGE.  Delete %u type %u objects\n", range.count,
               range.type);
    wardel_del_obj_req request = {&vf->hmc, range.type, range.start, range.count, 0, false};
    return wardel_sc_del_hmc_obj(vf->pf, &request);
}

// ---- The VF

wardel_status SendRequest(wardel_sc_dev* dev, wardel_vchnl_pending* pending,
                          WARDEL_VCHNL_OPCODE opcode, const wardel_vchnl_object_range& range,
                          const char* caller, const char* traced_as) {
    const wardel_vchnl_request_msg header = {opcode, 0, kRequestBytes[opcode], 0,
                                             reinterpret_cast<uintptr_t>(pending)};
    std::memcpy(pending->message, &header, kHeaderBytes);
    std::memcpy(pending->message + kHeaderBytes, &range, sizeof range);
    const wardel_status status = Send(dev, 0, pending->message, header.length, caller, traced_as);
    // The answer may have come before the send returned.
    if (status != WARDEL_SUCCESS) pending->result = static_cast<int16_t>(status);
    return status;
}

template <typename Sender>
wardel_status Ask(wardel_sc_dev* dev, void* answer, uint16_t answer_length, const char* caller,
                  Sender send) {
    wardel_vchnl_pending pending = {dev, dev->message, answer, answer_length, 0};
    dev->pending = &pending;
    wardel_status status = send(dev, &pending);
    status = status == WARDEL_SUCCESS
                 ? wardel_vf_wait_response_hook(dev)
                 : wardel_fail(status, "%s Send message failed 0x%0x\n", caller, status);
    dev->pending = nullptr;
    return status == WARDEL_SUCCESS ? wardel_status{pending.result} : status;
}

}  // namespace

wardel_status wardel_vchnl_recv_pf(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* message,
                                   uint16_t length) {
    if (dev == nullptr || message == nullptr || length == 0) return WARDEL_BAD_PARAMETER;
    if (dev->send == nullptr) return WARDEL_NOT_READY;
    const bool well_formed = IsWellFormed(message, length);
    if (well_formed && OpcodeOf(message) == WARDEL_VCHNL_OP_VERSION) {
        vchnl_pf_send_get_ver_resp(dev, vf_id, message);
        return WARDEL_SUCCESS;
    }
    vf_dev** place = std::find_if(dev->vfs, std::end(dev->vfs), [&](const vf_dev* known) {
        return known != nullptr && known->vf_id == vf_id;
    });
    vf_dev* vf = place != std::end(dev->vfs) ? *place : nullptr;
    if (vf != nullptr && vf->busy != 0)
        return wardel_fail(WARDEL_SUCCESS, "VF%u already has a channel message in progress.\n",
                           vf_id);
    if (length < kHeaderBytes) return WARDEL_BAD_PARAMETER;

    if (vf != nullptr) vf->busy = 1;
    if (!well_formed) {
        vchnl_pf_send_error_resp(dev, vf_id, message, WARDEL_BAD_SIZE);
    } else if (Serve(dev, vf_id, vf, message, length)) {
        return WARDEL_SUCCESS;
    }
    if (vf != nullptr) vf->busy = 0;
    return WARDEL_SUCCESS;
}

void wardel_vchnl_hmc_fcn_done(wardel_sc_dev* dev, vf_dev* vf,
                               const wardel_cqp_compl_info* completion) {
    if (completion->error) {
        wardel_log(dev, WARDEL_LOG_CHANNEL,
                   "CQP Completion Error on Get HMC Function.  Maj = 0x%04x, Minor = 0x%04x\n",
                   completion->major_error, completion->minor_error);
        dev->vfs[vf->slot] = nullptr;
        vchnl_pf_send_error_resp(dev, vf->vf_id, vf->message, WARDEL_ENGINE_ERROR);
        wardel_virt_mem memory = {vf, sizeof *vf};
        (void)wardel_free_virt_mem(dev->hw, &memory);
        return;
    }
    wardel_log(dev, WARDEL_LOG_CHANNEL, "CQP Completion Operation Return information = 0x%08x\n",
               completion->return_value);
    vf->hmc_fn_id = static_cast<uint16_t>(completion->return_value);
    vchnl_pf_send_get_hmc_fcn_resp(dev, vf->vf_id, vf->message, vf->hmc_fn_id);
    vf->busy = 0;
}

void wardel_vchnl_add_objs_work(vf_dev* vf) {
    vchnl_pf_send_error_resp(vf->pf, vf->vf_id, vf->message, AddObjects(vf));
    vf->busy = 0;
}

void wardel_vchnl_del_objs_work(vf_dev* vf) {
    vchnl_pf_send_error_resp(vf->pf, vf->vf_id, vf->message, DeleteObjects(vf));
    vf->busy = 0;
}

void vchnl_pf_send_get_ver_resp(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request) {
    Answer(dev, vf_id, request, WARDEL_SUCCESS, &CHANNEL_VERSION, sizeof CHANNEL_VERSION, __func__,
           __func__);
}

void vchnl_pf_send_get_hmc_fcn_resp(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request,
                                    uint16_t hmc_fn_id) {
    Answer(dev, vf_id, request, WARDEL_SUCCESS, &hmc_fn_id, sizeof hmc_fn_id, __func__,
           "vchnl_send_get_hmc_fcn_resp");
}

void vchnl_pf_send_get_pe_stats_resp(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request,
                                     const uint64_t* statistics) {
    Answer(dev, vf_id, request, WARDEL_SUCCESS, statistics, kStatisticsBytes, __func__, __func__);
}

void vchnl_pf_send_error_resp(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request,
                              wardel_status code) {
    const uint8_t nothing = 0;
    Answer(dev, vf_id, request, code, &nothing, sizeof nothing, __func__,
           "vchnl_send_unsupported_resp");
}

wardel_status vchnl_vf_send_get_ver_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending) {
    return SendRequest(dev, pending, WARDEL_VCHNL_OP_VERSION, {}, __func__, __func__);
}

wardel_status vchnl_vf_send_get_hmc_fcn_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending) {
    return SendRequest(dev, pending, WARDEL_VCHNL_OP_HMC_FCN, {}, __func__,
                       "vchnl_send_get_hmc_fcn_req");
}

wardel_status vchnl_vf_send_add_hmc_objs_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending,
                                             uint32_t type, uint32_t start, uint32_t count) {
    return SendRequest(dev, pending, WARDEL_VCHNL_OP_ADD_HMC_OBJ_RANGE,
                       {static_cast<uint16_t>(type), 0, start, count}, __func__, __func__);
}

wardel_status vchnl_vf_send_del_hmc_objs_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending,
                                             uint32_t type, uint32_t start, uint32_t count) {
    return SendRequest(dev, pending, WARDEL_VCHNL_OP_DEL_HMC_OBJ_RANGE,
                       {static_cast<uint16_t>(type), 0, start, count}, __func__, __func__);
}

wardel_status vchnl_vf_send_get_pe_stats_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending) {
    return SendRequest(dev, pending, WARDEL_VCHNL_OP_PE_STATS, {}, __func__, __func__);
}

wardel_status wardel_vchnl_vf_get_ver(wardel_sc_dev* dev, uint32_t* version) {
    return Ask(dev, version, sizeof *version, __func__, vchnl_vf_send_get_ver_req);
}

wardel_status wardel_vchnl_vf_get_hmc_fcn(wardel_sc_dev* dev, uint16_t* hmc_fn_id) {
    return Ask(dev, hmc_fn_id, sizeof *hmc_fn_id, __func__, vchnl_vf_send_get_hmc_fcn_req);
}

wardel_status wardel_vchnl_vf_add_hmc_objs(wardel_sc_dev* dev, uint32_t type, uint32_t start,
                                           uint32_t count) {
    return Ask(dev, nullptr, 0, __func__, [&](wardel_sc_dev*, wardel_vchnl_pending* pending) {
        return vchnl_vf_send_add_hmc_objs_req(dev, pending, type, start, count);
    });
}

wardel_status wardel_vchnl_vf_del_hmc_obj(wardel_sc_dev* dev, uint32_t type, uint32_t start,
                                          uint32_t count) {
    return Ask(dev, nullptr, 0, __func__, [&](wardel_sc_dev*, wardel_vchnl_pending* pending) {
        return vchnl_vf_send_del_hmc_objs_req(dev, pending, type, start, count);
    });
}

wardel_status wardel_vchnl_vf_get_pe_stats(wardel_sc_dev* dev, uint64_t* statistics) {
    return Ask(dev, statistics, kStatisticsBytes, __func__, vchnl_vf_send_get_pe_stats_req);
}

wardel_status wardel_vchnl_recv_vf(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* answer,
                                   uint16_t length) {
    wardel_vchnl_pending* pending = dev->pending;
    if (pending == nullptr || answer == nullptr || length < kHeaderBytes) return WARDEL_SUCCESS;
    const auto header = Load<wardel_vchnl_response_msg>(answer);
    if (header.context != reinterpret_cast<uintptr_t>(pending)) return WARDEL_SUCCESS;
    pending->result = header.result;
    if (length != kHeaderBytes + pending->answer_length) {
        wardel_log(dev, WARDEL_LOG_CHANNEL, "%s: error length on response, Got %u, expected %u\n",
                   __func__, length, kHeaderBytes + pending->answer_length);
        return WARDEL_SUCCESS;
    }
    if (pending->answer != nullptr)
        std::memcpy(pending->answer, answer + kHeaderBytes, pending->answer_length);
    wardel_log(dev, WARDEL_LOG_CHANNEL, "%s: Got response, data size %u\n", __func__,
               pending->answer_length);
    return WARDEL_SUCCESS;
}

// Bring-up and release. A creation that the engine does not answer may have been carried out all
// the same, so its destroy is tried before its memory is freed.
#include "module5/rdma/brenq_iwarp.h"

#include <utility>

#include "module5/rdma/brenq_iwarp_steps.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t ENGINE_STATUS = 0xB'81A0;
constexpr BIT_FIELD ENGINE_PRESENT = Bits(0, 0);
constexpr uint32_t VSI_QUEUE_CONTROL = 0x20'D800;
// The two masks do not overlap and together make 0x2E.
constexpr uint32_t QUEUE_CONTROL_RDMA = 0x02, QUEUE_CONTROL_UDA = 0x2C;
constexpr uint32_t VSI_SWITCH_CONTROL = 0x20'9800;
constexpr uint32_t SWITCH_CONTROL_LOOPBACK = 0x10'0000;
// With 4 bytes for each VSI, the last queue control register is at 0x20'D800 + 4 * 383 =
// 0x20'DDFC.
constexpr uint16_t LAST_VSI = 383;

// Holds for the control queue pair and its completion queue: 4 slots of 128 bytes make a ring of
// 512 bytes, 4 entries of 64 bytes one of 256.
constexpr uint32_t kControlEntries = 4;
constexpr uint32_t kControlSlotBytes = 128, kCcqEntryBytes = 64, kCeqEntryBytes = 64,
                   kAeqEntryBytes = 128;
constexpr uint32_t kFpmAlignment = 4, kEventAlignment = 256;
constexpr uint32_t kQueuePairs = 128;

// Changes the bits under mask in the register of one VSI and keeps the others; bits must lie
// within mask. For VSI 5 the queue control register is at 0x20'D800 + 20 = 0x20'D814, and an old
// value of 0xFF with mask 0x2E and bits 0x02 becomes 0xD3. After a failed read nothing is written,
// as the bits to keep are not known.
VEK_STATUS UpdateVsi(VEK_ADAPTER_HANDLE handle, uint32_t first, uint16_t vsi, uint32_t mask,
                     uint32_t bits) {
    if (vsi > LAST_VSI) return VEK_INVALID_PARAMETER;
    const uint32_t offset = first + 4 * vsi;
    uint32_t value = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, offset, &value);
    return status == VEK_SUCCESS ? VekWriteMacRegister32(handle, offset, (value & ~mask) | bits)
                                 : status;
}

// The size comes from the caller, who passes the library's constant for the record instead of
// sizeof(Record). The memory is given back with VekFreeMemory.
template <typename Record>
Record* AllocateRecord(uint32_t size) {
    return static_cast<Record*>(VekAllocateMemory(size));
}

// Serves both a finished destroy and a failed creation, in which case the pieces that were not
// reached are null. Clearing dev->cqp matters to other functions: they take it as the sign that
// there is a control queue pair.
void FreeCqp(VEK_ADAPTER_HANDLE handle, wardel_sc_cqp* cqp, uint64_t* scratch, void* ring,
             void* context) {
    VekFreeDeviceDmaMemory(handle, ring);
    VekFreeDeviceDmaMemory(handle, context);
    VekFreeMemory(scratch);
    VekFreeMemory(cqp);
    _VekBrenqPeDevice(handle)->cqp = nullptr;
}

// queue is passed apart from *place because a creation can fail before the record has been entered
// there. Clearing the place makes the release skip this queue.
template <typename Queue>
void FreeQueue(VEK_ADAPTER_HANDLE handle, Queue** place, Queue* queue, void* ring,
               void* shadow = nullptr) {
    VekFreeDeviceDmaMemory(handle, ring);
    VekFreeDeviceDmaMemory(handle, shadow);
    VekFreeMemory(queue);
    *place = nullptr;
}

// Needs dev->cqp, so the control queue pair has to outlive this queue. The switch to updates by
// registers is made only after a successful destroy; it matters because the release deletes the
// HMC objects when this queue is already gone.
wardel_status DestroyCcq(wardel_sc_dev* dev) {
    const wardel_status status =
        _VekBrenqPeStep(dev->ccq_ops->ccq_destroy(dev->ccq, 0, true), "ccq_destroy");
    // The destroy of the event queue has seen to this, if there was one.
    if (status == WARDEL_SUCCESS) dev->cqp->process_sds = wardel_update_sds_by_registers;
    return status;
}

// Destroying takes two steps, and the second is asked for only if the first has worked. A failure
// of either is returned, and the callers that release the queue then keep its memory.
wardel_status DestroyCeq(wardel_sc_dev* dev) {
    const wardel_status status =
        _VekBrenqPeStep(dev->ceq_ops->ceq_destroy(dev->ceqs[0], 0, true), "ceq_destroy");
    return status == WARDEL_SUCCESS
               ? _VekBrenqPeStep(dev->ceq_ops->cceq_destroy_done(dev->ceqs[0]), "cceq_destroy_done")
               : status;
}

wardel_status DestroyAeq(wardel_sc_dev* dev) {
    const wardel_status status =
        _VekBrenqPeStep(dev->aeq_ops->aeq_destroy(dev->aeq, 0, true), "aeq_destroy");
    return status == WARDEL_SUCCESS
               ? _VekBrenqPeStep(dev->aeq_ops->aeq_destroy_done(dev->aeq), "aeq_destroy_done")
               : status;
}

// `create` initialises the record, which puts it into `place`, and has the engine create the queue.
template <typename Queue, typename Create>
VEK_STATUS InitializeEventQueue(VEK_ADAPTER_HANDLE handle, Queue** place, uint32_t count,
                                uint32_t entry_bytes, Create create,
                                wardel_status (*destroy)(wardel_sc_dev*)) {
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    // The control queue pair has to exist before an event queue can be created.
    if (dev->cqp == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    wardel_event_queue_info info{};
    info.dev = dev;
    info.count = count;
    auto* queue = AllocateRecord<Queue>(WARDEL_EVENT_QUEUE_RECORD_BYTES);
    if (queue != nullptr)
        info.entries =
            _VekBrenqAllocatePeArea(handle, count * entry_bytes, kEventAlignment, &info.physical);
    // Without a record no ring is allocated, so entries is null if either is lacking, and the
    // engine is not asked.
    const wardel_status status =
        info.entries != nullptr ? create(dev, queue, &info) : WARDEL_NO_MEMORY;
    if (status == WARDEL_SUCCESS) return VEK_SUCCESS;
    // destroy finds the queue through the device, where create has entered it, and not through the
    // local pointer.
    if (status == WARDEL_TIMEOUT) (void)destroy(dev);
    FreeQueue(handle, place, queue, info.entries);
    // entries serves as a mark: if it was set, the library or the engine has refused; if it is
    // null, memory ran out.
    return info.entries != nullptr ? VEK_INITIALIZATION_FAILED : VEK_NOT_ENOUGH_SPACE;
}

template <typename Queue>
VEK_STATUS DestroyEventQueue(VEK_ADAPTER_HANDLE handle, Queue** place,
                             wardel_status (*destroy)(wardel_sc_dev*)) {
    if (*place == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    // If the destroy fails, the ring and the record stay allocated, because the engine may still
    // write to them, and *place stays set, so a later release can try again.
    if (destroy(_VekBrenqPeDevice(handle)) != WARDEL_SUCCESS) return VEK_QUEUE_DISABLE_FAILED;
    FreeQueue(handle, place, *place, (*place)->info.entries);
    return VEK_SUCCESS;
}

// Configures the object table first, then creates the objects type by type and stops at the first
// failure. What exists by then is left for _VekBrenqFreeHmcForProtocolEngine to delete.
wardel_status CreateObjects(wardel_sc_dev* dev) {
    wardel_status status = wardel_config_fpm_values(dev, kQueuePairs);
    if (status != WARDEL_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_RDMA, "Init PE HMC FPM failed 0x%X\n", status);
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type) {
        wardel_create_obj_req request = {
            dev->hmc_info, type, 0, dev->hmc_info->objects[type].count, 0, WARDEL_SD_PAGED, true};
        // A type without objects is passed over; status then still holds the success from before.
        if (request.count != 0) status = dev->hmc_ops->create_hmc_obj(dev, &request);
        if (status != WARDEL_SUCCESS) {
            return VekTraceFailure(
                status, VEK_TRACE_RDMA,
                "Create_hmc_object returned error 0x%x for type 0x%X, count 0x%X\n", status, type,
                request.count);
        }
    }
    return _VekBrenqPeStep(
        dev->misc_ops->static_hmc_pages_allocated(dev->cqp, 0, dev->hmc_fn_id, true, true),
        "static_hmc_pages_allocated");
}

// On failure a half-built pool stays in dev->pble, where the clean-up of the HMC finds it.
VEK_STATUS CreatePblePool(wardel_sc_dev* dev) {
    VekDebugPrint(VEK_TRACE_RDMA, "PBLE hmc initialization \n");
    dev->pble = VekAllocate<wardel_pble_rsrc>();
    if (dev->pble == nullptr) return VEK_NOT_ENOUGH_SPACE;
    for (const auto& [row, size] : {std::pair{WARDEL_SMALL_CHUNKS, WARDEL_PBLES_PER_SMALL_CHUNK},
                                    {WARDEL_LARGE_CHUNKS, WARDEL_PBLES_PER_LARGE_CHUNK}}) {
        // Each table has room for the chunks in half of the PBLEs. If there were 65,536 PBLEs and
        // a chunk held 512, that would be 65,536 / 2 / 512 = 64 entries.
        dev->pble->type_info[row].chunks =
            VekAllocate<chunk_info>(wardel_pble_count(dev) / 2 / size);
        if (dev->pble->type_info[row].chunks == nullptr) return VEK_NOT_ENOUGH_SPACE;
    }
    wardel_status status = _VekBrenqPeStep(dev->hmc_ops->pf_hmc_init_pble(dev), "pf_hmc_init_pble");
    if (status == WARDEL_SUCCESS)
        status = _VekBrenqPeStep(dev->hmc_ops->pf_hmc_alloc_pble(dev, WARDEL_LARGE_CHUNKS, nullptr),
                                 "pf_hmc_allocate_pble");
    return _VekBrenqPeStatus(status);
}

// Hangs each piece on the device as soon as it is allocated, so that the clean-up can find it
// whatever step fails next. The object table has to be there before CreateObjects, which reads the
// counts from it.
VEK_STATUS SetUpHmc(wardel_sc_dev* dev) {
    dev->hmc_info = AllocateRecord<wardel_hmc_info>(WARDEL_HMC_RECORD_BYTES);
    if (dev->hmc_info == nullptr) return VEK_NOT_ENOUGH_SPACE;
    dev->hmc_info->signature = WARDEL_HMC_SIGNATURE;
    dev->hmc_info->objects = VekAllocate<wardel_hmc_obj_info>(WARDEL_OBJECT_TYPES);
    if (dev->hmc_info->objects == nullptr) return VEK_NOT_ENOUGH_SPACE;
    return CreateObjects(dev) == WARDEL_SUCCESS ? CreatePblePool(dev) : VEK_INITIALIZATION_FAILED;
}

void DeleteObjects(wardel_sc_dev* dev) {
    // Also runs after a creation that stopped half way, so it may ask for objects that were not
    // created. An error is therefore traced, and the loop goes on with the next type.
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type) {
        wardel_del_obj_req request = {dev->hmc_info, type, 0, dev->hmc_info->objects[type].count, 0,
                                      true};
        const wardel_status status =
            request.count != 0 ? dev->hmc_ops->del_hmc_obj(dev, &request) : WARDEL_SUCCESS;
        (void)VekTraceFailure(status, VEK_TRACE_RDMA,
                              "delete_hmc_object returned error 0x%x for type 0x%X, count 0x%X\n",
                              status, type, request.count);
    }
    (void)dev->hmc_ops->pf_hmc_del_pble_objects(dev, dev->hmc_fn_id);
}

// The order of the steps is bound: the shared device comes before the parts that use it, and the
// control queue pair before the HMC and the other queues, which refuse to start without it. The &&
// chain ends at the first failure and leaves its code in status. Undoing the earlier steps is up
// to the caller.
VEK_STATUS BringUp(VEK_ADAPTER_HANDLE handle, uint16_t vsi, uint8_t is_pf) {
    if (vsi > LAST_VSI) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = VEK_SUCCESS;
    const auto step = [&](VEK_STATUS result, const char* failure) {
        // VekTraceFailure hands back the status it was given, so a success passes through here as
        // well.
        status = VekTraceFailure(result, BRENQ_TRACE_PE_SUMMARY, "Failed to initialize PE: %s\n",
                                 failure);
        return status == VEK_SUCCESS;
    };
    const char* disabled = "Protocol Engine is disabled";
    // The check reads the register only if is_pf is 1. A call with 0 therefore ends at this step
    // with VEK_INITIALIZATION_FAILED.
    if (step(_VekBrenqIsProtocolEngineEnabled(handle, is_pf) ? VEK_SUCCESS
                                                             : VEK_INITIALIZATION_FAILED,
             disabled) &&
        step(_VekBrenqInitializeProtocolEngineSharedCodeDevice(handle, is_pf), disabled) &&
        step(_VekBrenqEnableProtocolEngineForVsi(handle, vsi, 1, 1),
             "Can't enable RDMA and UDA for corresponding VSI") &&
        step(_VekBrenqEnableVsiLoopback(handle, vsi, 1, 1), "Can't enable VSI loopback") &&
        step(_VekBrenqInitializePeControlQueuePair(handle), "Failed to initialize CQP") &&
        step(_VekBrenqAllocateHmcForProtocolEngine(handle),
             "Failed to setup HMC for Protocol Engine") &&
        step(_VekBrenqInitializePeControlCompletionQueue(handle), "Failed to initialize CCQ/CQ0") &&
        step(_VekBrenqInitializePeControlCompletionEventQueue(handle, 1),
             "Failed to initialize CCEQ/CEQ0") &&
        step(_VekBrenqInitializePeAsynchronousEventQueue(handle, 1), "Failed to initialize AEQ")) {
        VekDebugPrint(BRENQ_TRACE_PE_SUMMARY,
                      "Protocol Engine initialization completed successfully\n");
    }
    return status;
}

}  // namespace

VEK_STATUS _VekBrenqInitializeProtocolEngine(VEK_ADAPTER_HANDLE handle, uint16_t vsi,
                                             uint8_t is_pf) {
    VekTraceEntry();
    if (handle == nullptr) return VEK_INVALID_HANDLE;
    // A control queue pair that is still there means that an earlier bring-up is in place. It is
    // released first, and if that fails nothing new is started, because the old queues would lose
    // their records to the new ones.
    VEK_STATUS status = _VekBrenqPeDevice(handle)->cqp != nullptr
                            ? _VekBrenqReleaseProtocolEngine(handle)
                            : VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;
    status = BringUp(handle, vsi, is_pf);
    // The release can deal with a partial bring-up, as it skips the queues whose pointer is null.
    // Its own status is dropped so that the caller learns why the bring-up failed.
    if (status != VEK_SUCCESS) (void)_VekBrenqReleaseProtocolEngine(handle);
    return status;
}

// Takes the parts down in the reverse order of the bring-up. A queue that cannot be destroyed ends
// the release at once, because the parts below it are still needed. The pointers of the queues
// already destroyed are null by then, so another call carries on with the one that failed.
VEK_STATUS _VekBrenqReleaseProtocolEngine(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    const wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    VEK_STATUS status = VEK_SUCCESS;
    const auto destroy = [&](const void* queue, VEK_STATUS (*operation)(VEK_ADAPTER_HANDLE),
                             const char* name) {
        // A null queue was not created or is gone already. It leaves status alone and so counts as
        // success.
        if (queue != nullptr)
            status = VekTraceFailure(operation(handle), BRENQ_TRACE_PE_SUMMARY,
                                     "Failed to deinitialize PE: Failed to destroy %s\n", name);
        return status == VEK_SUCCESS;
    };
    if (!destroy(dev->aeq, _VekBrenqDestroyPeAsynchronousEventQueue, "AEQ") ||
        !destroy(dev->ceqs[0], _VekBrenqDestroyPeControlCompletionEventQueue, "CCEQ") ||
        !destroy(dev->ccq, _VekBrenqDestroyPeControlCompletionQueuePair, "CCQ")) {
        return status;
    }
    (void)VekTraceFailure(_VekBrenqFreeHmcForProtocolEngine(handle), BRENQ_TRACE_PE_SUMMARY,
                          "Failed to free HMC structure\n");
    // The control queue pair goes after the HMC, because its record holds process_sds, which
    // deleting the objects may still need. A failure to free the HMC has only been traced: if the
    // bring-up did not get that far, it is just VEK_INVALID_PARAMETER.
    if (!destroy(dev->cqp, _VekBrenqDestroyPeControlQueuePair, "CQP")) return status;
    return VekTraceFailure(_VekBrenqFreeProtocolEngineSharedCodeDevice(handle),
                           BRENQ_TRACE_PE_SUMMARY,
                           "Failed to destroy Shared Code device structure\n");
}

// Gives false without reading the register if read is not 1, and also if reading fails, so true
// means that the bit was seen set.
bool _VekBrenqIsProtocolEngineEnabled(VEK_ADAPTER_HANDLE handle, uint8_t read) {
    VekTraceEntry();
    uint32_t value = 0;
    return read == 1 && VekReadMacRegister32(handle, ENGINE_STATUS, &value) == VEK_SUCCESS &&
           GetBits(value, ENGINE_PRESENT) != 0;
}

// A feature is switched off unless its argument is exactly 1, because the mask covers both. With
// rdma 1 and uda 0, an old value of 0x2E becomes 0x02. Both change in a single write.
VEK_STATUS _VekBrenqEnableProtocolEngineForVsi(VEK_ADAPTER_HANDLE handle, uint16_t vsi,
                                               uint8_t rdma, uint8_t uda) {
    VekTraceEntry();
    return UpdateVsi(handle, VSI_QUEUE_CONTROL, vsi, QUEUE_CONTROL_RDMA | QUEUE_CONTROL_UDA,
                     (rdma == 1 ? QUEUE_CONTROL_RDMA : 0) | (uda == 1 ? QUEUE_CONTROL_UDA : 0));
}

// Sets bit 20 if enable is 1 and clears it for other values, so 2 counts as off.
VEK_STATUS _VekBrenqEnableVsiLoopback(VEK_ADAPTER_HANDLE handle, uint16_t vsi, uint8_t enable,
                                      uint8_t ignored) {
    VekTraceEntry();
    return UpdateVsi(handle, VSI_SWITCH_CONTROL, vsi, SWITCH_CONTROL_LOOPBACK,
                     enable == 1 ? SWITCH_CONTROL_LOOPBACK : 0);
}

VEK_STATUS _VekBrenqInitializeProtocolEngineSharedCodeDevice(VEK_ADAPTER_HANDLE handle,
                                                             uint8_t is_pf) {
    VekTraceEntry();
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    wardel_device_params params{};
    params.hw = dev->hw;
    params.register_base = _VekBrenqHw(handle)->register_base;
    params.hmc_fn_id = _VekBrenqHw(handle)->pf_number;
    params.is_pf = is_pf != 0;
    // The buffers are entered in the device before the library is called, so that the free
    // function finds them after a failure.
    dev->fpm_query = params.fpm_query = _VekBrenqAllocatePeArea(
        handle, WARDEL_FPM_BUFFER_BYTES, kFpmAlignment, &params.fpm_query_physical);
    if (params.fpm_query != nullptr) {
        dev->fpm_commit = params.fpm_commit = _VekBrenqAllocatePeArea(
            handle, WARDEL_FPM_BUFFER_BYTES, kFpmAlignment, &params.fpm_commit_physical);
    }
    // fpm_commit is allocated only if fpm_query was, so this one test covers both buffers.
    const VEK_STATUS status = params.fpm_commit != nullptr
                                  ? _VekBrenqPeStatus(_VekBrenqPeStep(
                                        wardel_device_init(dev, &params), "wardel_device_init"))
                                  : VEK_NOT_ENOUGH_SPACE;
    if (status != VEK_SUCCESS) (void)_VekBrenqFreeProtocolEngineSharedCodeDevice(handle);
    return status;
}

VEK_STATUS _VekBrenqFreeProtocolEngineSharedCodeDevice(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    // The exchange leaves null behind, so the function may run twice. That does happen: a set-up
    // that fails calls it, and the release after the failed bring-up calls it again.
    VekFreeDeviceDmaMemory(handle, std::exchange(dev->fpm_query, nullptr));
    VekFreeDeviceDmaMemory(handle, std::exchange(dev->fpm_commit, nullptr));
    dev->fpm_query_physical = dev->fpm_commit_physical = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqInitializePeControlQueuePair(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    wardel_cqp_init_info info{};
    info.dev = dev;
    info.sq_size = kControlEntries;
    auto* cqp = AllocateRecord<wardel_sc_cqp>(WARDEL_CQP_RECORD_BYTES);
    // From here on each allocation is tried only if the one before has worked, so context, the
    // last, stands for all four. The scratch array has one value for each slot of the ring.
    if (cqp != nullptr) info.scratch = VekAllocate<uint64_t>(kControlEntries);
    if (info.scratch != nullptr)
        info.sq = _VekBrenqAllocatePeArea(handle, kControlEntries * kControlSlotBytes,
                                          BRENQ_PE_ALIGNMENT, &info.sq_physical);
    if (info.sq != nullptr)
        info.context = _VekBrenqAllocatePeArea(handle, WARDEL_CQP_CONTEXT_BYTES, BRENQ_PE_ALIGNMENT,
                                               &info.context_physical);

    wardel_status status = info.context != nullptr
                               ? _VekBrenqPeStep(dev->cqp_ops->cqp_init(cqp, &info), "cqp_init")
                               : WARDEL_NO_MEMORY;
    uint16_t major, minor;
    if (status == WARDEL_SUCCESS)
        status =
            _VekBrenqPeStep(dev->cqp_ops->cqp_create(cqp, false, &major, &minor), "cqp_create");
    if (status == WARDEL_SUCCESS) return VEK_SUCCESS;
    if (status == WARDEL_TIMEOUT) (void)dev->cqp_ops->cqp_destroy(cqp);
    FreeCqp(handle, cqp, info.scratch, info.sq, info.context);
    // No context means that memory ran out; otherwise the library or the engine has refused.
    return info.context != nullptr ? VEK_INITIALIZATION_FAILED : VEK_NOT_ENOUGH_SPACE;
}

VEK_STATUS _VekBrenqDestroyPeControlQueuePair(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    wardel_sc_cqp* cqp = dev->cqp;
    if (cqp == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    // The engine may still use the ring and the context if this fails, so they are kept, and
    // dev->cqp stays set for another try.
    if (_VekBrenqPeStep(dev->cqp_ops->cqp_destroy(cqp), "cqp_destroy") != WARDEL_SUCCESS)
        return VEK_QUEUE_DISABLE_FAILED;
    // The three pointers are taken from the record before the call frees it.
    FreeCqp(handle, cqp, cqp->scratch, cqp->sq, cqp->context);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqAllocateHmcForProtocolEngine(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    if (dev->cqp == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    const VEK_STATUS status = SetUpHmc(dev);
    // Undoes whatever SetUpHmc got done, which is why that function and its helpers return on
    // failure without freeing anything.
    if (status != VEK_SUCCESS) (void)_VekBrenqFreeHmcForProtocolEngine(handle);
    return status;
}

// Also takes down a partial set-up, skipping an object table or a pool that is not there. The
// order matters: the engine's objects are deleted while the tables that describe them still exist,
// and hmc_info goes last because it holds both the object table and sd_table.
VEK_STATUS _VekBrenqFreeHmcForProtocolEngine(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    if (dev->hmc_info == nullptr) return VEK_INVALID_PARAMETER;
    if (dev->hmc_info->objects != nullptr) DeleteObjects(dev);
    (void)wardel_free_virt_mem(dev->hw, &dev->hmc_info->sd_table.memory);
    if (dev->pble != nullptr) {
        // Goes through every row, including one whose table was not reached when CreatePblePool
        // ran out of memory.
        for (const wardel_pble_row& row : dev->pble->type_info) VekFreeMemory(row.chunks);
    }
    VekFreeMemory(std::exchange(dev->pble, nullptr));
    VekFreeMemory(dev->hmc_info->objects);
    VekFreeMemory(std::exchange(dev->hmc_info, nullptr));
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqInitializePeControlCompletionQueue(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    // Record, ring and shadow area are allocated as for the control queue pair, each only if the
    // one before has worked, so shadow stands for all three. The ring has to fit cq_size: 4
    // entries of 64 bytes are 256.
    if (dev->cqp == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    wardel_cq_init_info info{};
    info.settings.dev = dev;
    info.settings.mapping.chunk_size = 1;
    info.user.cq_size = kControlEntries;
    info.user.wide_entries = true;
    auto* ccq = AllocateRecord<wardel_sc_cq>(WARDEL_CQ_RECORD_BYTES);
    if (ccq != nullptr)
        info.user.entries =
            _VekBrenqAllocatePeArea(handle, kControlEntries * kCcqEntryBytes, BRENQ_PE_ALIGNMENT,
                                    &info.settings.ring_physical);
    if (info.user.entries != nullptr)
        info.user.shadow = _VekBrenqAllocatePeArea(
            handle, BRENQ_PE_SHADOW_BYTES, BRENQ_PE_ALIGNMENT, &info.settings.shadow_physical);

    wardel_status status = info.user.shadow != nullptr
                               ? _VekBrenqPeStep(dev->ccq_ops->ccq_init(ccq, &info), "ccq_init")
                               : WARDEL_NO_MEMORY;
    if (status == WARDEL_SUCCESS)
        status = _VekBrenqPeStep(dev->ccq_ops->ccq_create(ccq, 0, true, true), "ccq_create");
    if (status == WARDEL_SUCCESS) return VEK_SUCCESS;
    // DestroyCcq works on dev->ccq and dev->cqp, so the local pointer alone would not be enough
    // for it.
    if (status == WARDEL_TIMEOUT) (void)DestroyCcq(dev);
    FreeQueue(handle, &dev->ccq, ccq, info.user.entries, info.user.shadow);
    return info.user.shadow != nullptr ? VEK_INITIALIZATION_FAILED : VEK_NOT_ENOUGH_SPACE;
}

VEK_STATUS _VekBrenqDestroyPeControlCompletionQueuePair(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    wardel_sc_dev* dev = _VekBrenqPeDevice(handle);
    if (dev->ccq == nullptr) return VEK_QUEUE_ENABLE_FAILED;
    // The ring and the shadow area are freed only after the engine has given up the queue; until
    // then dev->ccq stays set.
    if (DestroyCcq(dev) != WARDEL_SUCCESS) return VEK_QUEUE_DISABLE_FAILED;
    FreeQueue(handle, &dev->ccq, dev->ccq, dev->ccq->user.entries, dev->ccq->user.shadow);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqInitializePeControlCompletionEventQueue(VEK_ADAPTER_HANDLE handle,
                                                            uint32_t count) {
    VekTraceEntry();
    // count is the number of entries and sizes the ring. The single entry asked for by the
    // bring-up takes 64 bytes.
    if (count == 0 || count > WARDEL_LARGEST_CEQ) return VEK_INVALID_PARAMETER;
    // Captures nothing and gets the device as an argument. It frees nothing on failure:
    // InitializeEventQueue decides from the status whether to try a destroy, and frees the memory.
    const auto create = [](wardel_sc_dev* dev, wardel_sc_ceq* ceq,
                           const wardel_event_queue_info* info) {
        const wardel_status status = _VekBrenqPeStep(dev->ceq_ops->ceq_init(ceq, info), "ceq_init");
        return status == WARDEL_SUCCESS
                   ? _VekBrenqPeStep(dev->ceq_ops->cceq_create(ceq, 0), "cceq_create")
                   : status;
    };
    return InitializeEventQueue(handle, &_VekBrenqPeDevice(handle)->ceqs[0], count, kCeqEntryBytes,
                                create, DestroyCeq);
}

VEK_STATUS _VekBrenqDestroyPeControlCompletionEventQueue(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    return DestroyEventQueue(handle, &_VekBrenqPeDevice(handle)->ceqs[0], DestroyCeq);
}

VEK_STATUS _VekBrenqInitializePeAsynchronousEventQueue(VEK_ADAPTER_HANDLE handle, uint32_t count) {
    VekTraceEntry();
    if (count == 0 || count > WARDEL_LARGEST_AEQ) return VEK_INVALID_PARAMETER;
    const auto create = [](wardel_sc_dev* dev, wardel_sc_aeq* aeq,
                           const wardel_event_queue_info* info) {
        // Has one step more than the completion event queue: after aeq_create, aeq_create_done has
        // to succeed too before the queue counts as created. A failing step skips those after it,
        // and its status goes to InitializeEventQueue.
        wardel_status status = _VekBrenqPeStep(dev->aeq_ops->aeq_init(aeq, info), "aeq_init");
        if (status == WARDEL_SUCCESS)
            status = _VekBrenqPeStep(dev->aeq_ops->aeq_create(aeq, 0, true), "aeq_create");
        return status == WARDEL_SUCCESS
                   ? _VekBrenqPeStep(dev->aeq_ops->aeq_create_done(aeq), "aeq_create_done")
                   : status;
    };
    return InitializeEventQueue(handle, &_VekBrenqPeDevice(handle)->aeq, count, kAeqEntryBytes,
                                create, DestroyAeq);
}

VEK_STATUS _VekBrenqDestroyPeAsynchronousEventQueue(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    return DestroyEventQueue(handle, &_VekBrenqPeDevice(handle)->aeq, DestroyAeq);
}

/*
 * Keeps the host memory behind HMC objects and tells the engine about it. A range of objects
 * becomes a span of SDs, each either one direct block or a directory of pages. Creation allocates,
 * lists the new SDs in hmc->sd_indexes and programs them; deletion drops uses, lists the SDs left
 * without any, clears them in the engine and only then frees them. Both share that list and the SD
 * table, so they must not overlap on one description. On a virtual function requests go over the
 * channel instead, and only PBLEs are also released locally.
 */
#include "module5/rdma/wardel_hmc.h"

#include <algorithm>

#include "module5/rdma/wardel_channel.h"
#include "module5/rdma/wardel_cqp.h"
#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_fpm.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t PF_PD_INVALIDATE = 0xC'0300;
// Function 20, for example, has its register at 0xC'8310, 80 bytes on.
constexpr uint32_t VF_PD_INVALIDATE = 0xC'82C0;  // 4 bytes for each HMC function
// SD 3 and position 5 give 0x0005'8003 for the PF's register and 0x0005'0003 for that of a virtual
// function.
constexpr BIT_FIELD INVALIDATE_POSITION = Bits(31, 16);
constexpr uint32_t OF_PROTOCOL_ENGINE = 0x8000;  // beside an SD index: not one of the LAN queues

constexpr uint32_t SD_COMMAND_WRITE = 0x8000'0000;
constexpr BIT_FIELD SD_DATA_PAGES = Bits(11, 2);
constexpr BIT_FIELD SD_DATA_DIRECT = Bits(1, 1);
constexpr uint64_t ENTRY_VALID = 1;  // of an SD, and of a slot of a page directory

// Valid ids run from 0 to 46.
constexpr uint32_t kFunctions = 47;

// Both ends belong to it.
struct SPAN {
    // PDs are numbered through the whole address space, so a PD divided by WARDEL_PDS_PER_SD gives
    // its SD.
    uint64_t FirstSd, LastSd, FirstPd, LastPd;
};

// Checks against the current count, not the maximum. Of 100 objects, start 90 with count 10 passes
// and count 11 gives WARDEL_BAD_OBJECT_COUNT.
template <typename Request>
wardel_status CheckIndexes(const Request* request) {
    if (request->type >= WARDEL_OBJECT_TYPES) return WARDEL_BAD_SIZE;
    const uint32_t count = request->hmc->objects[request->type].count;
    if (request->start >= count) return WARDEL_BAD_OBJECT_INDEX;
    // Added in 64 bits, because start + count could wrap in 32.
    return uint64_t{request->start} + request->count > count ? WARDEL_BAD_OBJECT_COUNT
                                                             : WARDEL_SUCCESS;
}

// False when the SD table or the index list does not hold it.
template <typename Request>
bool FindSpan(const Request* request, SPAN* span) {
    const wardel_hmc_obj_info& objects = request->hmc->objects[request->type];
    const uint64_t first = wardel_object_address(objects, request->start);
    // The address of the last byte: base 512, size 64, start 4 and count 8 give first 768 and last
    // 1279. An overflow saturates and then fails the check against the SD count.
    const uint64_t last =
        wardel_object_address(objects, uint64_t{request->start} + request->count) - 1;
    *span = {first / WARDEL_SD_BYTES, last / WARDEL_SD_BYTES, first / WARDEL_PAGE_BYTES,
             last / WARDEL_PAGE_BYTES};
    const uint32_t sds = request->hmc->sd_table.count;
    return span->FirstSd < sds && span->LastSd < sds &&
           span->LastSd < span->FirstSd + WARDEL_LISTED_SDS;
}

// Without a control queue and its process_sds no SD can be programmed, so both must be in place
// before the first creation.
wardel_status Process(wardel_sc_dev* dev, const wardel_sd_update* update) {
    return dev->cqp != nullptr && dev->cqp->process_sds != nullptr
               ? dev->cqp->process_sds(dev, update)
               : WARDEL_BAD_POINTER;
}

// Splits the list into runs of neighbouring indexes: 4, 5, 6, 9 becomes one call for three SDs
// from 4 and one for SD 9. A failure stops it with the earlier runs already sent.
wardel_status ProgramListed(wardel_sc_dev* dev, wardel_hmc_info* hmc, uint32_t listed, bool set) {
    const uint16_t* list = hmc->sd_indexes;
    for (uint32_t first = 0, end = 1; first < listed; first = end++) {
        while (end < listed && list[end] == list[end - 1] + 1) ++end;
        const wardel_status status = wardel_hmc_sd_grp(dev, hmc, list[first], end - first, set);
        if (status != WARDEL_SUCCESS) return status;
    }
    return WARDEL_SUCCESS;
}

void WriteSlot(const sd_entry& sd, uint32_t position, uint64_t value) {
    // A virtual function's own description has no directories.
    if (sd.pd_page_addr.address != nullptr)
        wardel_write_qword(sd.pd_page_addr.address, 8 * position, value);
}

void InvalidateVfPd(wardel_hw* hw, const wardel_hmc_info* hmc, uint32_t sd_index,
                    uint32_t position) {
    (void)VekWriteMacRegister32(hw->adapter, VF_PD_INVALIDATE + 4 * hmc->hmc_fn_id,
                                PutBits(sd_index, INVALIDATE_POSITION, position));
}

// How far a creation has come: the first SD and the first PD that it has not taken.
struct PROGRESS {
    // Undo starts from these, so each moves on only after its step has succeeded.
    uint64_t Sd, Pd;
};

// The pages of the PBLEs come one by one when they are needed, those of a virtual function from
// itself.
bool TakesPages(const wardel_sc_dev* dev, const wardel_create_obj_req* request, uint64_t sd_index) {
    // AddSpan and Undo both ask this, so that Undo gives back just the pages that AddSpan took.
    return request->hmc->sd_table.entries[sd_index].type == WARDEL_SD_PAGED &&
           request->hmc == dev->hmc_info && request->type != WARDEL_PBLE_TYPE;
}

// An SD that other objects already use is shared: it gets no new memory and is not listed, so the
// engine does not hear of it again.
wardel_status AddSpan(wardel_sc_dev* dev, wardel_create_obj_req* request, const SPAN& span,
                      PROGRESS* done) {
    wardel_hmc_info* hmc = request->hmc;
    while (done->Sd <= span.LastSd) {
        const uint32_t index = done->Sd;
        wardel_status status =
            wardel_add_sd_entry(dev->hw, hmc, index, request->sd_type, WARDEL_SD_BYTES);
        if (status != WARDEL_SUCCESS) return status;
        // Counted before the pages are taken, so that Undo covers this SD if one of its pages
        // fails.
        ++done->Sd;
        sd_entry& sd = hmc->sd_table.entries[index];
        // wardel_add_sd_entry does not set valid, which is how a new SD is told from a shared one
        // here.
        if (!sd.valid) hmc->sd_indexes[request->added_sds++] = index;
        sd.valid = true;
        // done->Sd is already one ahead, so the product is the first PD beyond this SD. The first
        // and last SD may take only part of their pages.
        for (const uint64_t end = std::min(span.LastPd + 1, done->Sd * WARDEL_PDS_PER_SD);
             done->Pd < end; ++done->Pd) {
            if (TakesPages(dev, request, index))
                status = wardel_add_pd_entry(dev->hw, hmc, done->Pd, nullptr);
            if (status != WARDEL_SUCCESS) return status;
        }
    }
    return WARDEL_SUCCESS;
}

// `programmed`: the engine may have heard of the new SDs.
void Undo(wardel_sc_dev* dev, wardel_create_obj_req* request, const SPAN& span, PROGRESS done,
          bool programmed) {
    // Goes backwards from pages to SDs, since wardel_release_pd_page refuses an SD that still has
    // pages.
    wardel_hmc_info* hmc = request->hmc;
    // Compares before it decrements, so the body sees the last PD taken and the loop ends properly
    // even if FirstPd is 0.
    while (done.Pd-- > span.FirstPd) {
        if (TakesPages(dev, request, done.Pd / WARDEL_PDS_PER_SD))
            (void)wardel_remove_pd_entry(dev->hw, hmc, done.Pd, request->is_pf);
    }
    while (done.Sd-- > span.FirstSd) {
        if (hmc->sd_table.entries[done.Sd].type == WARDEL_SD_DIRECT)
            (void)wardel_release_sd_bp(hmc, done.Sd);
    }
    for (uint32_t i = request->added_sds; i-- > 0;) {
        sd_entry* sd = &hmc->sd_table.entries[hmc->sd_indexes[i]];
        if (sd->type == WARDEL_SD_PAGED) (void)wardel_release_pd_page(hmc, hmc->sd_indexes[i]);
        // An SD that the engine may know must keep its memory until it is cleared, which
        // wardel_finish_del_sd_reg does below.
        if (!programmed) (void)wardel_free_sd(dev->hw, sd);
    }
    // Creation and deletion use the same hmc->sd_indexes, so the list of added SDs can serve as
    // that of removed ones.
    const wardel_del_obj_req removal = {
        hmc, request->type, request->start, request->count, request->added_sds, request->is_pf};
    if (programmed) (void)wardel_finish_del_sd_reg(dev, &removal);
    request->added_sds = 0;
}

// Ends the bookkeeping only. Type and memory stay until wardel_free_sd, because clearing the SD
// needs the type and the engine may still use the memory.
void ForgetSd(wardel_hmc_info* hmc, uint32_t sd_index) {
    hmc->sd_table.entries[sd_index].valid = false;
    --hmc->sd_table.use_count;
}

// So that a later deletion tries again.
void KeepListed(wardel_hw* hw, wardel_hmc_info* hmc, uint32_t listed) {
    // Reverses ForgetSd and the last drop of a direct block's use count. The page records can go,
    // since a listed SD has no pages left and wardel_add_pd_entry provides records again.
    for (uint32_t i = 0; i < listed; ++i) {
        sd_entry* sd = &hmc->sd_table.entries[hmc->sd_indexes[i]];
        sd->valid = true;
        ++hmc->sd_table.use_count;
        if (sd->type == WARDEL_SD_DIRECT) sd->bp.use_count = 1;
        wardel_free_pd_records(hw, sd);
    }
}

}  // namespace

// After a failure Undo gives back only what this call took, so shared SDs keep their earlier uses.
wardel_status wardel_sc_create_hmc_obj(wardel_sc_dev* dev, wardel_create_obj_req* request) {
    wardel_status status = CheckIndexes(request);
    if (status == WARDEL_BAD_OBJECT_COUNT) {
        wardel_log(dev, WARDEL_LOG_HMC, "%s: error type %u, start = %u, req cnt %u, cnt = %u\n",
                   __func__, request->type, request->start, request->count,
                   request->hmc->objects[request->type].count);
    }
    if (status != WARDEL_SUCCESS) return status;
    if (!dev->is_pf) return wardel_vchnl_vf_add_hmc_objs(dev, request->type, 0, request->count);

    // AddSpan uses this as its position in sd_indexes, so it must start at zero.
    request->added_sds = 0;
    SPAN span;
    if (!FindSpan(request, &span)) return WARDEL_BAD_SD_INDEX;
    PROGRESS done = {span.FirstSd, span.FirstPd};
    status = AddSpan(dev, request, span, &done);
    // Once the memory was complete, programming was tried and part of it may have reached the
    // engine; Undo then has to clear the SDs before it frees them.
    const bool added = status == WARDEL_SUCCESS;
    if (added) status = wardel_finish_add_sd_reg(dev, request);
    if (status != WARDEL_SUCCESS) Undo(dev, request, span, done, added);
    return status;
}

// Relies on hmc->sd_indexes still holding the SDs of this request, so no other creation or
// deletion may come between.
wardel_status wardel_finish_add_sd_reg(wardel_sc_dev* dev, const wardel_create_obj_req* request) {
    const wardel_status status = CheckIndexes(request);
    return status == WARDEL_SUCCESS ? ProgramListed(dev, request->hmc, request->added_sds, true)
                                    : status;
}

// Gives back uses rather than memory: a page or SD shared with other objects survives.
wardel_status wardel_sc_del_hmc_obj(wardel_sc_dev* dev, wardel_del_obj_req* request) {
    wardel_hmc_info* hmc = request->hmc;
    wardel_status status = CheckIndexes(request);
    if (status == WARDEL_BAD_OBJECT_INDEX) {
        wardel_log(dev, WARDEL_LOG_HMC, "%s: error start_idx[%04d]  >= [type %04d].cnt[%04d]\n",
                   __func__, request->start, request->type, hmc->objects[request->type].count);
    } else if (status == WARDEL_BAD_OBJECT_COUNT) {
        wardel_log(dev, WARDEL_LOG_HMC,
                   "%s: error start_idx[%04d] + count %04d  >= [type %04d].cnt[%04d]\n", __func__,
                   request->start, request->count, request->type,
                   hmc->objects[request->type].count);
    }
    if (status != WARDEL_SUCCESS) return status;
    if (!dev->is_pf) {
        status = wardel_vchnl_vf_del_hmc_obj(dev, request->type, 0, request->count);
        if (request->type != WARDEL_PBLE_TYPE) return status;
    }

    SPAN span;
    if (!FindSpan(request, &span))
        return wardel_fail(WARDEL_BAD_SD_INDEX, "%s: error invalid sd_idx\n", __func__);
    for (uint32_t pd = span.FirstPd; pd <= span.LastPd; ++pd) {
        const sd_entry& sd = hmc->sd_table.entries[pd / WARDEL_PDS_PER_SD];
        // Passed over, because wardel_remove_pd_entry would refuse them. PBLE pages may never have
        // been added, and the records go with the last page of an SD.
        if (sd.type != WARDEL_SD_PAGED || sd.pds == nullptr ||
            !sd.pds[pd % WARDEL_PDS_PER_SD].valid)
            continue;
        status = wardel_remove_pd_entry(dev->hw, hmc, pd, request->is_pf);
        if (status != WARDEL_SUCCESS) return wardel_fail(status, "%s: error\n", __func__);
    }
    request->removed_sds = 0;
    for (uint32_t index = span.FirstSd; index <= span.LastSd; ++index) {
        const sd_entry& sd = hmc->sd_table.entries[index];
        if (!sd.valid) continue;
        status = sd.type == WARDEL_SD_PAGED ? wardel_release_pd_page(hmc, index)
                                            : wardel_release_sd_bp(hmc, index);
        // An SD still in use answers WARDEL_NOT_READY and stays off the list; the deletion goes on
        // regardless.
        if (status == WARDEL_SUCCESS) hmc->sd_indexes[request->removed_sds++] = index;
    }
    return wardel_finish_del_sd_reg(dev, request);
}

// The listed SDs must have been released before, because wardel_hmc_sd_grp clears only entries
// that are no longer valid.
wardel_status wardel_finish_del_sd_reg(wardel_sc_dev* dev, const wardel_del_obj_req* request) {
    wardel_hmc_info* hmc = request->hmc;
    wardel_status status =
        dev->is_pf ? ProgramListed(dev, hmc, request->removed_sds, false) : WARDEL_SUCCESS;
    if (status != WARDEL_SUCCESS) {
        // The engine may still reach this memory, so it is not freed.
        KeepListed(dev->hw, hmc, request->removed_sds);
        return wardel_fail(status, "%s: error cqp sd sd_grp\n", __func__);
    }
    for (uint32_t i = 0; i < request->removed_sds; ++i) {
        status = wardel_free_sd(dev->hw, &hmc->sd_table.entries[hmc->sd_indexes[i]]);
        if (status != WARDEL_SUCCESS)
            wardel_log(dev, WARDEL_LOG_HMC, "%s: error cqp sd mem\n", __func__);
    }
    return status;
}

// Collects SDs into updates of at most WARDEL_SDS_PER_UPDATE entries. A full one goes out at once,
// the remainder after the loop.
wardel_status wardel_hmc_sd_grp(wardel_sc_dev* dev, wardel_hmc_info* hmc, uint32_t first,
                                uint32_t count, bool set) {
    wardel_sd_update update = {0, hmc->hmc_fn_id, {}};
    for (uint32_t index = first; index < first + count; ++index) {
        sd_entry& sd = hmc->sd_table.entries[index];
        // An SD has to be valid to be set and released to be cleared; others in the range are
        // passed over.
        if (sd.valid != set) continue;
        wardel_sd_command* entry = &update.entries[update.count++];
        set ? wardel_fill_sd_set(sd.backing().physical, index, sd.type, entry)
            : wardel_fill_sd_clear(index, sd.type, entry);
        if (update.count < WARDEL_SDS_PER_UPDATE) continue;
        const wardel_status status = Process(dev, &update);
        if (status != WARDEL_SUCCESS)
            return wardel_fail(status, "wardel_hmc_sd_grp: sd_programming failed\n");
        update.count = 0;
    }
    return update.count != 0 ? Process(dev, &update) : WARDEL_SUCCESS;
}

// Does not touch the SD table, so the caller has to keep track of the memory at physical.
wardel_status wardel_sd_program_one(wardel_sc_dev* dev, uint8_t hmc_fn_id, uint64_t physical,
                                    uint32_t sd_index, WARDEL_SD_TYPE type, bool set) {
    wardel_sd_update update = {1, hmc_fn_id, {}};
    set ? wardel_fill_sd_set(physical, sd_index, type, update.entries)
        : wardel_fill_sd_clear(sd_index, type, update.entries);
    return Process(dev, &update);
}

// The low twelve bits of physical must be clear, since the page count, the direct bit and the
// valid bit are put there with OR.
void wardel_fill_sd_set(uint64_t physical, uint32_t sd_index, WARDEL_SD_TYPE type,
                        wardel_sd_command* entry) {
    wardel_fill_sd_clear(sd_index, type, entry);
    entry->data |= physical | ENTRY_VALID;
}

// SD 3 gives the command word 0x8000'8003. The valid bit stays 0, which is what makes this a
// clearing.
void wardel_fill_sd_clear(uint32_t sd_index, WARDEL_SD_TYPE type, wardel_sd_command* entry) {
    *entry = {sd_index | OF_PROTOCOL_ENGINE | SD_COMMAND_WRITE,
              wardel_pack({{SD_DATA_PAGES, WARDEL_PDS_PER_SD},
                           {SD_DATA_DIRECT, type == WARDEL_SD_DIRECT}})};
}

// The caller has to set valid on a new SD; until then another call would allocate again. An SD
// that is already valid keeps its type, whatever type is asked for.
wardel_status wardel_add_sd_entry(wardel_hw* hw, wardel_hmc_info* hmc, uint32_t sd_index,
                                  WARDEL_SD_TYPE type, uint64_t direct_bytes) {
    sd_entry* sd = &hmc->sd_table.entries[sd_index];
    if (!sd->valid) {
        const bool paged = type == WARDEL_SD_PAGED;
        sd->type = paged ? WARDEL_SD_PAGED : WARDEL_SD_DIRECT;
        wardel_status status = wardel_alloc_dma_mem(
            hw, &sd->backing(), paged ? WARDEL_PAGE_BYTES : direct_bytes, WARDEL_PAGE_BYTES);
        if (status == WARDEL_SUCCESS && paged) status = wardel_provide_pd_records(hw, sd);
        // Empties the entry, so that a later attempt does not find half of this one.
        if (status != WARDEL_SUCCESS) {
            (void)wardel_free_sd(hw, sd);
            return status;
        }
        if (!paged) sd->bp.index = sd_index;
        ++hmc->sd_table.use_count;
    }
    // Counts one use for each call, shared block or not, and each needs its own
    // wardel_release_sd_bp.
    if (sd->type == WARDEL_SD_DIRECT) ++sd->bp.use_count;
    return WARDEL_SUCCESS;
}

// Without a page one is allocated here and freed on removal; a page passed in is marked rsrc_pg
// and remains the caller's to free.
wardel_status wardel_add_pd_entry(wardel_hw* hw, wardel_hmc_info* hmc, uint32_t pd_index,
                                  const wardel_dma_mem* page) {
    // PD WARDEL_PDS_PER_SD + 5, for example, is position 5 of SD 1.
    const uint32_t sd_index = pd_index / WARDEL_PDS_PER_SD, position = pd_index % WARDEL_PDS_PER_SD;
    if (sd_index >= hmc->sd_table.count) return WARDEL_BAD_PD_INDEX;
    sd_entry* sd = &hmc->sd_table.entries[sd_index];
    // A direct SD has no directory, so there is nothing to enter.
    if (sd->type != WARDEL_SD_PAGED) return WARDEL_SUCCESS;
    // The SD can be valid without records, because removing its last page frees them.
    wardel_status status = wardel_provide_pd_records(hw, sd);
    if (status != WARDEL_SUCCESS) return status;

    pd_entry& pd = sd->pds[position];
    if (!pd.valid) {
        wardel_dma_mem memory = page != nullptr ? *page : wardel_dma_mem{};
        if (page == nullptr)
            status = wardel_alloc_dma_mem(hw, &memory, WARDEL_PAGE_BYTES, WARDEL_PAGE_BYTES);
        if (status != WARDEL_SUCCESS) return status;
        pd = {{WARDEL_SD_PAGED, memory, pd_index, 0}, sd_index, page != nullptr, true};
        // Written before the invalidation, so that the engine then fetches the new value.
        WriteSlot(*sd, position, memory.physical | ENTRY_VALID);
        ++sd->pd_count;
        if (hmc->hmc_fn_id < WARDEL_FIRST_VF_FUNCTION) {
            wardel_invalidate_pf_pd(hw, sd_index, position);
        } else if (hw->hmc_fn_id != hmc->hmc_fn_id) {
            // Reached when another function fills the directory of a virtual function; one that
            // works on its own entries sends no invalidation.
            InvalidateVfPd(hw, hmc, sd_index, position);
        }
    }
    ++pd.bp.use_count;
    return WARDEL_SUCCESS;
}

wardel_status wardel_remove_pd_entry(wardel_hw* hw, wardel_hmc_info* hmc, uint32_t pd_index,
                                     bool is_pf) {
    const uint32_t sd_index = pd_index / WARDEL_PDS_PER_SD, position = pd_index % WARDEL_PDS_PER_SD;
    if (sd_index >= hmc->sd_table.count) return WARDEL_BAD_PD_INDEX;
    sd_entry* sd = &hmc->sd_table.entries[sd_index];
    if (sd->type != WARDEL_SD_PAGED) return WARDEL_BAD_SD_TYPE;
    if (sd->pds == nullptr || !sd->pds[position].valid) return WARDEL_BAD_PD_INDEX;
    pd_entry& pd = sd->pds[position];
    // Other users remain, so the page and its slot stay.
    if (--pd.bp.use_count != 0) return WARDEL_SUCCESS;

    pd.valid = false;
    --sd->pd_count;
    // The order matters: the slot is cleared, the engine drops what it holds of it, and only then
    // is the page freed.
    WriteSlot(*sd, position, 0);
    is_pf ? wardel_invalidate_pf_pd(hw, sd_index, position)
          : InvalidateVfPd(hw, hmc, sd_index, position);
    const wardel_status status = pd.rsrc_pg ? WARDEL_SUCCESS : wardel_free_dma_mem(hw, &pd.bp.addr);
    // pd lies inside these records, so it must not be used after this.
    if (status == WARDEL_SUCCESS && sd->pd_count == 0) wardel_free_pd_records(hw, sd);
    return status;
}

// WARDEL_NOT_READY says that other objects still use the block. The memory itself is left to
// wardel_free_sd.
wardel_status wardel_release_sd_bp(wardel_hmc_info* hmc, uint32_t sd_index) {
    if (--hmc->sd_table.entries[sd_index].bp.use_count != 0) return WARDEL_NOT_READY;
    ForgetSd(hmc, sd_index);
    return WARDEL_SUCCESS;
}

// For a paged SD the number of its pages decides, not a use count.
wardel_status wardel_release_pd_page(wardel_hmc_info* hmc, uint32_t sd_index) {
    if (hmc->sd_table.entries[sd_index].pd_count != 0) return WARDEL_NOT_READY;
    ForgetSd(hmc, sd_index);
    return WARDEL_SUCCESS;
}

// Can be called repeatedly; existing records are kept with their pages.
wardel_status wardel_provide_pd_records(wardel_hw* hw, sd_entry* sd) {
    if (sd->pds != nullptr) return WARDEL_SUCCESS;
    const wardel_status status =
        wardel_alloc_virt_mem(hw, &sd->pd_entry_virt_mem, WARDEL_PDS_PER_SD * sizeof(pd_entry));
    sd->pds = static_cast<pd_entry*>(sd->pd_entry_virt_mem.address);
    return status;
}

void wardel_free_pd_records(wardel_hw* hw, sd_entry* sd) {
    (void)wardel_free_virt_mem(hw, &sd->pd_entry_virt_mem);
    sd->pds = nullptr;
}

// The entry is emptied even if freeing its memory fails, so the status is the only sign of that.
wardel_status wardel_free_sd(wardel_hw* hw, sd_entry* sd) {
    wardel_free_pd_records(hw, sd);
    const wardel_status status = wardel_free_dma_mem(hw, &sd->backing());
    *sd = {};
    return status;
}

void wardel_invalidate_pf_pd(wardel_hw* hw, uint32_t sd_index, uint32_t position) {
    (void)VekWriteMacRegister32(
        hw->adapter, PF_PD_INVALIDATE,
        PutBits(sd_index | OF_PROTOCOL_ENGINE, INVALIDATE_POSITION, position));
}

// Base 1000, size 64 and index 3 give 1192. The division finds an overflow without causing one,
// and index 0 is kept away from it.
uint64_t wardel_object_address(const wardel_hmc_obj_info& objects, uint64_t index) {
    return index != 0 && objects.size > (UINT64_MAX - objects.base) / index
               ? UINT64_MAX
               : objects.base + index * objects.size;
}

uint32_t wardel_pble_count(const wardel_sc_dev* dev) {
    return dev->hmc_info != nullptr ? dev->hmc_info->objects[WARDEL_PBLE_TYPE].count : 0;
}

// Accepts the device's own function and any virtual one, but not the id of another PF.
bool wardel_is_hmc_function(const wardel_sc_dev* dev, uint32_t hmc_fn_id) {
    return hmc_fn_id < kFunctions &&
           (hmc_fn_id >= WARDEL_FIRST_VF_FUNCTION || hmc_fn_id == dev->hmc_fn_id);
}

vf_dev* wardel_vf_dev_by_hmc_fn(wardel_sc_dev* dev, uint8_t hmc_fn_id) {
    for (vf_dev* vf : dev->vfs) {
        if (vf != nullptr && static_cast<uint8_t>(vf->hmc_fn_id) == hmc_fn_id) return vf;
    }
    return nullptr;
}

wardel_hmc_info* wardel_vf_hmc_info_by_fn(wardel_sc_dev* dev, uint8_t hmc_fn_id) {
    vf_dev* vf = wardel_vf_dev_by_hmc_fn(dev, hmc_fn_id);
    return vf != nullptr ? &vf->hmc : nullptr;
}

// Gives null for an unknown virtual function, and for the own function while dev->hmc_info is
// unset, so callers have to test it.
wardel_hmc_info* wardel_hmc_info_by_fn(wardel_sc_dev* dev, uint8_t hmc_fn_id) {
    return hmc_fn_id == dev->hmc_fn_id ? dev->hmc_info : wardel_vf_hmc_info_by_fn(dev, hmc_fn_id);
}

// The counts go into the description only; wardel_sc_configure_iw_fpm is what commits them.
wardel_status wardel_pf_init_vfhmc(wardel_sc_dev* dev, uint32_t hmc_fn_id, const uint32_t* counts) {
    if (hmc_fn_id < WARDEL_FIRST_VF_FUNCTION || hmc_fn_id > kFunctions) {
        return wardel_fail(WARDEL_BAD_HMC_FUNCTION,
                           "wardel_pf_init_vfhmc: invalid vf_hmc_fn_id  0x%x\n",
                           static_cast<uint8_t>(hmc_fn_id));
    }
    const wardel_status status = wardel_sc_init_iw_hmc(dev, hmc_fn_id);
    if (status != WARDEL_SUCCESS) return status;
    wardel_hmc_info* hmc = wardel_vf_hmc_info_by_fn(dev, hmc_fn_id);
    if (hmc == nullptr) return WARDEL_BAD_POINTER;
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type) {
        // Replaces the counts left by the initialization. An array passed in must have
        // WARDEL_OBJECT_TYPES elements.
        hmc->objects[type].count = counts != nullptr ? counts[type] : hmc->objects[type].max_count;
    }
    return WARDEL_SUCCESS;
}

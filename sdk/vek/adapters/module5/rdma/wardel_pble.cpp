#include "module5/rdma/wardel_pble.h"

#include <algorithm>
#include <iterator>

#include "module5/rdma/wardel_channel.h"
#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_hooks.h"
#include "vek/os.h"

namespace {

constexpr BIT_FIELD WORD2_SD = Bits(43, 32);
constexpr BIT_FIELD WORD2_FIRST_PD = Bits(24, 16);
constexpr BIT_FIELD WORD2_PD_COUNT = Bits(9, 0);
constexpr BIT_FIELD HEADER_INVALIDATE = Bits(62, 62);
constexpr BIT_FIELD WORD4_UNALIGNED = Bits(2, 0);

constexpr uint32_t kPbleBytes = 8;
constexpr uint32_t kNoChunk = 0xFFFF'FFFF;

unsigned long long Number(const void* address) { return reinterpret_cast<uintptr_t>(address); }

// Null for a row without chunks.
wardel_pble_row* RowOf(const wardel_sc_dev* dev, uint32_t row) {
    if (dev->pble == nullptr || row >= std::size(dev->pble->type_info)) return nullptr;
    return dev->pble->type_info[row].chunks != nullptr ? &dev->pble->type_info[row] : nullptr;
}

uint32_t ChunksOf(const wardel_pble_row* row) { return row != nullptr ? row->max_chunk_cnt : 0; }

// The first byte of a row that has no backing.
struct PLACE {
    uint64_t Address;
    uint64_t Sd() const { return Address / WARDEL_SD_BYTES; }
    uint32_t Pd() const { return Address / WARDEL_PAGE_BYTES; }
    uint32_t Position() const { return Pd() % WARDEL_PDS_PER_SD; }
};

PLACE NextPlace(const wardel_hmc_info* hmc, const wardel_pble_row* row) {
    return {wardel_object_address(
        hmc->objects[WARDEL_PBLE_TYPE],
        uint64_t{row->last_added_chunk + 1} * row->chunk_size + row->first_fpm_idx)};
}

// The chunks that the page of a place holds from there on, and how many of them the row has.
struct NEW_CHUNKS {
    void* Address;
    uint32_t InPage;
    uint32_t Count;
};

NEW_CHUNKS ChunksAt(const wardel_pble_row* row, const sd_entry& sd, PLACE place) {
    const bool direct = sd.type == WARDEL_SD_DIRECT;
    const uint32_t page_bytes = direct ? WARDEL_SD_BYTES : WARDEL_PAGE_BYTES,
                   offset = place.Address % page_bytes;
    const uint32_t in_page = (page_bytes - offset) / (row->chunk_size * kPbleBytes);
    void* page = direct ? sd.bp.addr.address : sd.pds[place.Position()].bp.addr.address;
    return {wardel_at(page, offset), in_page,
            std::min(in_page, row->max_chunk_cnt - (row->last_added_chunk + 1))};
}

void Back(wardel_pble_row* row, const NEW_CHUNKS& chunks) {
    for (uint32_t i = 0; i < chunks.Count; ++i) {
        const uint32_t index = ++row->last_added_chunk;
        row->chunks[index] = {wardel_at(chunks.Address, i * row->chunk_size * kPbleBytes),
                              index * row->chunk_size + row->first_fpm_idx, false, true};
    }
}

// The SDs that hold PBLEs, as far as the table has them.
struct AREA {
    uint64_t First, End;
};

AREA AreaOf(const wardel_hmc_info* hmc) {
    const wardel_hmc_obj_info& pbles = hmc->objects[WARDEL_PBLE_TYPE];
    const uint64_t last = (wardel_object_address(pbles, pbles.count) - 1) / WARDEL_SD_BYTES;
    return {pbles.base / WARDEL_SD_BYTES, std::min<uint64_t>(last + 1, hmc->sd_table.count)};
}

bool HasPage(const sd_entry& sd, uint32_t position) {
    return sd.pds != nullptr && sd.pds[position].valid;
}

wardel_status Program(wardel_sc_dev* dev, const wardel_hmc_info* hmc, uint32_t index,
                      uint64_t physical, const char* caller) {
    const wardel_status status = wardel_sd_program_one(dev, hmc->hmc_fn_id, physical, index,
                                                       hmc->sd_table.entries[index].type, true);
    return status == WARDEL_SUCCESS ? status : wardel_fail(status, "%s: CQP FAILURE\n", caller);
}

// Before its backing is freed. A virtual function's paged SDs are its physical function's business.
wardel_status Clear(wardel_sc_dev* dev, const wardel_hmc_info* hmc, uint32_t index) {
    const WARDEL_SD_TYPE type = hmc->sd_table.entries[index].type;
    return type == WARDEL_SD_DIRECT || dev->is_pf
               ? wardel_sd_program_one(dev, hmc->hmc_fn_id, 0, index, type, false)
               : WARDEL_SUCCESS;
}

wardel_status AddSd(wardel_sc_dev* dev, wardel_hmc_info* hmc, PLACE place, const char* caller) {
    VekDebugPrintNoMask("[%s,%04d] \n", caller, __LINE__);
    if (place.Position() == 0 && dev->is_pf &&
        wardel_add_sd_entry(dev->hw, hmc, place.Sd(), WARDEL_SD_DIRECT, WARDEL_SD_BYTES) ==
            WARDEL_SUCCESS) {
        return WARDEL_SUCCESS;
    }
    const wardel_status status =
        wardel_add_sd_entry(dev->hw, hmc, place.Sd(), WARDEL_SD_PAGED, WARDEL_SD_BYTES);
    return status == WARDEL_SUCCESS
               ? status
               : wardel_fail(status, "%s: pf_hmc_add_bp_for_pble: error\n", caller);
}

// Returns the position at which the last page went, else the number of positions.
uint32_t FreePages(wardel_sc_dev* dev, wardel_hmc_info* hmc, uint32_t index, const char* caller) {
    sd_entry* sd = &hmc->sd_table.entries[index];
    for (uint32_t position = 0; position < WARDEL_PDS_PER_SD; ++position) {
        if (!HasPage(*sd, position)) continue;
        pd_entry* pd = &sd->pds[position];
        if (dev->is_pf && hmc == dev->hmc_info) wardel_invalidate_pf_pd(dev->hw, index, position);
        for (uint32_t traces = pd->rsrc_pg ? 1 : 2; traces > 0; --traces) {
            VekDebugPrintNoMask("%s,%04d] index[%04d] pd_entry[%p] rsrc_pg[%llxh] \n", caller,
                                __LINE__, position, static_cast<void*>(pd),
                                static_cast<unsigned long long>(pd->rsrc_pg));
        }
        if (!pd->rsrc_pg) (void)wardel_free_dma_mem(dev->hw, &pd->bp.addr);
        pd->valid = false;
        if (--sd->pd_count != 0) continue;
        VekDebugPrintNoMask(
            "%s,%04d] calling wardel_free_virt_mem [i=%04d,j=%04d] sd_entry[%p] "
            "&pd_entry_virt_mem[%p] \n",
            caller, __LINE__, index, position, static_cast<void*>(sd),
            static_cast<void*>(&sd->pd_entry_virt_mem));
        wardel_free_pd_records(dev->hw, sd);
        return position;
    }
    return WARDEL_PDS_PER_SD;
}

wardel_status ConfigurePage(wardel_sc_dev* dev, wardel_hmc_info* hmc, uint32_t pd_index,
                            uint64_t physical, const char* caller) {
    const uint32_t index = pd_index / WARDEL_PDS_PER_SD;
    sd_entry* sd = &hmc->sd_table.entries[index];
    wardel_status status = WARDEL_SUCCESS;
    if (!sd->valid) {
        status =
            wardel_alloc_dma_mem(dev->hw, &sd->pd_page_addr, WARDEL_PAGE_BYTES, WARDEL_PAGE_BYTES);
        if (status != WARDEL_SUCCESS) return status;
        sd->type = WARDEL_SD_PAGED;
        sd->valid = true;
        status = Program(dev, hmc, index, physical, caller);
        if (status != WARDEL_SUCCESS) return status;
        ++hmc->sd_table.use_count;
    }
    if (sd->type != WARDEL_SD_PAGED) return WARDEL_BAD_SD_INDEX;
    status = wardel_provide_pd_records(dev->hw, sd);
    if (status != WARDEL_SUCCESS) return status;
    pd_entry& pd = sd->pds[pd_index % WARDEL_PDS_PER_SD];
    if (pd.valid) return WARDEL_BAD_PD_INDEX;
    pd = {{WARDEL_SD_PAGED, {nullptr, physical, 0}, pd_index, 1}, index, false, true};
    ++sd->pd_count;
    return WARDEL_SUCCESS;
}

}  // namespace

wardel_status wardel_sc_pf_hmc_init_pble(wardel_sc_dev* dev) {
    if (!wardel_is_device(dev) || dev->pble == nullptr)
        return wardel_fail(WARDEL_BAD_POINTER, "%s: wardel_sc_pf_hmc_init_pble: bad dev ptr\n",
                           __func__);
    if (dev->hmc_info == nullptr || dev->hmc_info->signature != WARDEL_HMC_SIGNATURE) {
        return wardel_fail(WARDEL_BAD_POINTER,
                           "%s: wardel_sc_pf_hmc_init_pble: bad hmc_info->signature\n", __func__);
    }
    const wardel_hmc_obj_info& pbles = dev->hmc_info->objects[WARDEL_PBLE_TYPE];
    uint32_t chunk_cnt_4k = pbles.count / 2 / WARDEL_PBLES_PER_LARGE_CHUNK;
    const uint32_t chunk_cnt_256 = pbles.count / 2 / WARDEL_PBLES_PER_SMALL_CHUNK;
    if (chunk_cnt_4k * WARDEL_PBLES_PER_LARGE_CHUNK +
            chunk_cnt_256 * WARDEL_PBLES_PER_SMALL_CHUNK !=
        pbles.count) {
        return wardel_fail(WARDEL_BAD_SIZE,
                           "%s: wardel_sc_pf_hmc_init_pble: wrong chunk cnt calculation\n",
                           __func__);
    }
    VekDebugPrintNoMask(
        "[%s,%04d] base[%llxh] total_pble_cnt[x%04X] chunk_cnt_4k[x%04X] chunk_cnt_256[x%04X] \n",
        __func__, __LINE__, static_cast<unsigned long long>(pbles.base), pbles.count, chunk_cnt_4k,
        chunk_cnt_256);
    dev->pble->signature = WARDEL_PBLE_SIGNATURE;

    uint32_t initial_fpm_idx = 0;
    if (pbles.base % WARDEL_PAGE_BYTES != 0 && chunk_cnt_4k != 0) {
        initial_fpm_idx = (WARDEL_PAGE_BYTES - pbles.base % WARDEL_PAGE_BYTES) / kPbleBytes;
        --chunk_cnt_4k;
        VekDebugPrintNoMask("[%s,%04d] initial_fpm_idx[%04d] chunk_cnt_4k[%04d] \n", __func__,
                            __LINE__, initial_fpm_idx, chunk_cnt_4k);
    }
    wardel_pble_row* rows = dev->pble->type_info;
    rows[WARDEL_SMALL_CHUNKS] = {chunk_cnt_4k * WARDEL_PBLES_PER_LARGE_CHUNK + initial_fpm_idx,
                                 chunk_cnt_256,
                                 0,
                                 kNoChunk,
                                 WARDEL_PBLES_PER_SMALL_CHUNK,
                                 rows[WARDEL_SMALL_CHUNKS].chunks};
    rows[WARDEL_LARGE_CHUNKS] = {initial_fpm_idx,
                                 chunk_cnt_4k,
                                 0,
                                 kNoChunk,
                                 WARDEL_PBLES_PER_LARGE_CHUNK,
                                 rows[WARDEL_LARGE_CHUNKS].chunks};
    for (uint32_t i = 0; i < std::size(dev->pble->type_info); ++i) {
        VekDebugPrintNoMask(
            "[%s,%04d] i=%d first_fpm_idx[x%04X] max_chunk_cnt[x%04X] "
            "next_avail[x%04X]last_added_chunk[x%04X] chunk_size[x%04X]\n",
            __func__, __LINE__, i, rows[i].first_fpm_idx, rows[i].max_chunk_cnt, rows[i].next_avail,
            rows[i].last_added_chunk, rows[i].chunk_size);
    }
    return WARDEL_SUCCESS;
}

wardel_status wardel_pf_hmc_add_bp_for_pble(wardel_sc_dev* dev, uint8_t hmc_fn_id,
                                            uint32_t row_number) {
    wardel_hmc_info* hmc = wardel_hmc_info_by_fn(dev, hmc_fn_id);
    if (hmc == nullptr)
        return wardel_fail(WARDEL_BAD_POINTER, "%s: wardel_pf_hmc_add_bp_for_pble: bad hmc_info\n",
                           __func__);
    wardel_pble_row* row = RowOf(dev, row_number);
    if (ChunksOf(row) == 0) return WARDEL_BAD_POINTER;
    const PLACE place = NextPlace(hmc, row);
    if (place.Sd() >= hmc->sd_table.count) return WARDEL_BAD_SD_INDEX;
    sd_entry* sd = &hmc->sd_table.entries[place.Sd()];
    wardel_status status = sd->valid ? WARDEL_SUCCESS : AddSd(dev, hmc, place, __func__);
    if (status != WARDEL_SUCCESS) return status;

    const bool new_page = sd->type == WARDEL_SD_PAGED && !HasPage(*sd, place.Position());
    if (new_page) status = wardel_add_pd_entry(dev->hw, hmc, place.Pd(), nullptr);
    if (status != WARDEL_SUCCESS) {
        if (!sd->valid && wardel_release_pd_page(hmc, place.Sd()) == WARDEL_SUCCESS)
            (void)wardel_free_sd(dev->hw, sd);
        return status;
    }
    if (!sd->valid) {
        sd->valid = true;
        if (dev->is_pf) status = Program(dev, hmc, place.Sd(), sd->backing().physical, __func__);
        if (status != WARDEL_SUCCESS) return status;
    }

    const NEW_CHUNKS chunks = ChunksAt(row, *sd, place);
    VekDebugPrintNoMask("[%s,%04d] cnt_to_allocate[x%04x]\n", __func__, __LINE__, chunks.Count);
    if (row_number == WARDEL_LARGE_CHUNKS && chunks.Count != chunks.InPage &&
        chunks.Count != row->max_chunk_cnt)
        return WARDEL_BAD_BACKING;
    if (!dev->is_pf) {
        const uint32_t pbles = chunks.Count * row->chunk_size;
        status = wardel_vchnl_vf_add_hmc_objs(dev, WARDEL_PBLE_TYPE, row->first_fpm_idx, pbles);
        if (status != WARDEL_SUCCESS)
            return wardel_fail(status, "Add PBLEs (%u starting at 0x%08X) failed (%d)\n", pbles,
                               row->first_fpm_idx, status);
    }
    Back(row, chunks);
    if (dev->is_pf || !new_page) return WARDEL_SUCCESS;
    const wardel_vf_pble_bp_info report = {static_cast<uint32_t>(place.Sd()),
                                           static_cast<uint16_t>(place.Position()), 1, false,
                                           sd->pd_page_addr.physical + 8 * place.Position()};
    if (wardel_vf_pble_bp_hook(dev, &report) == WARDEL_SUCCESS) return WARDEL_SUCCESS;
    return wardel_fail(WARDEL_ENGINE_ERROR, "%s: pf_hmc_add_bp_for_pble for VF: error\n", __func__);
}

wardel_status wardel_sc_pf_hmc_alloc_pble(wardel_sc_dev* dev, uint32_t row_number,
                                          uint32_t* index) {
    if (!wardel_is_device(dev))
        return wardel_fail(WARDEL_BAD_POINTER, "%s: wardel_sc_pf_hmc_alloc_pble: bad dev ptr\n",
                           __func__);
    wardel_pble_row* row = RowOf(dev, row_number);
    if (row == nullptr)
        return wardel_fail(WARDEL_BAD_POINTER,
                           "%s: wardel_sc_pf_hmc_alloc_pble: bad chunk_info ptr\n", __func__);
    uint32_t first_free = 0;
    while (first_free < row->max_chunk_cnt && row->chunks[first_free].in_use) ++first_free;
    if (first_free == row->max_chunk_cnt) return WARDEL_NO_FREE_CHUNK;
    chunk_info& chunk = row->chunks[first_free];
    const wardel_status status =
        chunk.backed ? WARDEL_SUCCESS
                     : wardel_pf_hmc_add_bp_for_pble(dev, dev->hmc_fn_id, row_number);
    if (status != WARDEL_SUCCESS) return status;
    chunk.in_use = true;
    if (index != nullptr) *index = first_free;
    VekDebugPrintNoMask("[%s,%04d] next_avail[%04d] \n", __func__, __LINE__, first_free);
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_pf_hmc_pble_get_va(wardel_sc_dev* dev, uint32_t row_number, uint32_t index,
                                           void** address) {
    wardel_pble_row* row = RowOf(dev, row_number);
    VekDebugPrintNoMask(
        "[%s,%04d]: type_info[%p] chunk_size[%04d] idx[%04d]  max_chunk_cnt[%04d]\n", __func__,
        __LINE__, static_cast<void*>(row), row_number, index, ChunksOf(row));
    if (index >= ChunksOf(row))
        return wardel_fail(WARDEL_BAD_PBLE_INDEX,
                           "%s: wardel_sc_pf_hmc_pble_get_va: invalid pble index 0x%x\n", __func__,
                           index);
    *address = row->chunks[index].address;
    VekDebugPrintNoMask("[%s,%04d] va[%llxh] \n", __func__, __LINE__, Number(*address));
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_pf_hmc_pble_get_first_fpm_idx(wardel_sc_dev* dev, uint32_t row_number,
                                                      uint32_t index, uint32_t* first) {
    wardel_pble_row* row = RowOf(dev, row_number);
    if (index >= ChunksOf(row))
        return wardel_fail(WARDEL_BAD_PBLE_INDEX,
                           "%s: pble_get_first_fpm_idx: invalid pble index 0x%x\n", __func__,
                           index);
    *first = row->chunks[index].first_pble_idx;
    VekDebugPrintNoMask(
        "[%s,%04d]  type_info[%p] indx[x%04x] max_chunk_cnt[x%04x] first_pble_idx[x%04x]\n",
        __func__, __LINE__, static_cast<void*>(row), index, row->max_chunk_cnt, *first);
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_pfvf_hmc_free_pble(wardel_sc_dev* dev, uint32_t row_number,
                                           uint32_t index) {
    wardel_pble_row* row = RowOf(dev, row_number);
    if (index >= ChunksOf(row))
        return wardel_fail(WARDEL_BAD_PBLE_INDEX,
                           "%s: wardel_sc_pfvf_hmc_free_pble: invalid pble index 0x%x\n", __func__,
                           index);
    row->chunks[index].in_use = false;
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_pf_hmc_del_pble_objects(wardel_sc_dev* dev, uint8_t hmc_fn_id) {
    wardel_hmc_info* hmc = wardel_hmc_info_by_fn(dev, hmc_fn_id);
    if (hmc == nullptr || hmc->sd_table.entries == nullptr) {
        return wardel_fail(
            WARDEL_BAD_POINTER,
            "%s: wardel_pf_hmc_delete_pble_objects: bad hmc_info or hmc_info->sd_table.sd_entry\n",
            __func__);
    }
    wardel_status result = WARDEL_SUCCESS;
    for (auto [index, end] = AreaOf(hmc); index < end; ++index) {
        sd_entry* sd = &hmc->sd_table.entries[index];
        if (!sd->valid) continue;
        const wardel_status status = Clear(dev, hmc, index);
        if (status != WARDEL_SUCCESS) {
            VekDebugPrintNoMask("%s,%04d] CLEAR SD CQP CMD failed\n", __func__, __LINE__);
            return status;
        }
        if (sd->type == WARDEL_SD_PAGED) {
            const wardel_vf_pble_bp_info report = {
                static_cast<uint32_t>(index), 0,
                static_cast<uint16_t>(FreePages(dev, hmc, index, __func__)), true, 0};
            if (!dev->is_pf) result = wardel_vf_pble_bp_hook(dev, &report);
            VekDebugPrintNoMask(
                "%s,%04d] calling wardel_free_dma_mem &sd_entry->u.bp.addr[%p] "
                "sd_entry->u.bp.addr[%p] pd_page_addr.va[%p] \n",
                __func__, __LINE__, static_cast<void*>(&sd->bp.addr), sd->bp.addr.address,
                sd->pd_page_addr.address);
        }
        (void)wardel_free_sd(dev->hw, sd);
        --hmc->sd_table.use_count;
    }
    return result;
}

wardel_status wardel_vf_hmc_alloc_pble(wardel_sc_dev* dev, uint32_t row_number, uint32_t* first,
                                       void** address, uint32_t* index) {
    if (!wardel_is_device(dev))
        return wardel_fail(WARDEL_BAD_POINTER, "%s: wardel_vf_hmc_alloc_pble: bad dev ptr\n",
                           __func__);
    wardel_pble_row* row = RowOf(dev, row_number);
    if (row == nullptr) return WARDEL_BAD_POINTER;
    for (uint32_t tried = 0; tried < row->max_chunk_cnt; ++tried) {
        const uint32_t candidate = row->next_avail;
        chunk_info& chunk = row->chunks[candidate];
        if (!chunk.in_use && !chunk.backed)
            return wardel_fail(WARDEL_BAD_BACKING,
                               "%s: wardel_vf_hmc_alloc_pble: backing page no valid\n", __func__);
        row->next_avail = (candidate + 1) % row->max_chunk_cnt;
        if (chunk.in_use) continue;
        chunk.in_use = true;
        *first = chunk.first_pble_idx;
        *address = chunk.address;
        *index = candidate;
        return WARDEL_SUCCESS;
    }
    return WARDEL_NO_FREE_CHUNK;
}

wardel_status wardel_vf_hmc_add_bp(wardel_sc_dev* dev, const wardel_dma_mem* page,
                                   WARDEL_SD_TYPE type, uint32_t row_number, uint32_t* index) {
    if (index == nullptr)
        return wardel_fail(WARDEL_BAD_POINTER, "%s: wardel_vf_hmc_add_bp: invalid pd_sd_idx 0x%p\n",
                           __func__, static_cast<void*>(index));
    if (page == nullptr)
        return wardel_fail(WARDEL_BAD_POINTER, "%s: wardel_vf_hmc_add_bp: bad bp ptr\n", __func__);
    wardel_hmc_info* hmc = dev->hmc_info;
    wardel_pble_row* row = RowOf(dev, row_number);
    if (hmc == nullptr || ChunksOf(row) == 0) return WARDEL_BAD_POINTER;
    const PLACE place = NextPlace(hmc, row);
    if (place.Sd() >= hmc->sd_table.count) return WARDEL_BAD_SD_INDEX;
    sd_entry* sd = &hmc->sd_table.entries[place.Sd()];

    if (type == WARDEL_SD_DIRECT) {
        if (sd->valid)
            return wardel_fail(WARDEL_BAD_PBLE_INDEX,
                               "%s: wardel_vf_hmc_add_bp: invalid pble idx sd\n", __func__);
        VekDebugPrintNoMask("[%s,%04d] bp[%p] \n", __func__, __LINE__,
                            static_cast<const void*>(page));
        sd->bp = {WARDEL_SD_ABSENT, *page, static_cast<uint32_t>(place.Sd()), 1};
        *index = place.Sd();
    } else {
        if (sd->type == WARDEL_SD_DIRECT || HasPage(*sd, place.Position())) {
            return wardel_fail(WARDEL_BAD_PBLE_INDEX,
                               "%s: wardel_vf_hmc_add_bp: invalid pble idx pd\n", __func__);
        }
        const wardel_status status = wardel_provide_pd_records(dev->hw, sd);
        if (status != WARDEL_SUCCESS) return status;
        sd->pds[place.Position()] = {{WARDEL_SD_PAGED, *page, place.Pd(), 1},
                                     static_cast<uint32_t>(place.Sd()),
                                     false,
                                     true};
        ++sd->pd_count;
        *index = place.Pd();
    }
    sd->type = type == WARDEL_SD_DIRECT ? WARDEL_SD_DIRECT : WARDEL_SD_PAGED;
    sd->valid = true;
    const NEW_CHUNKS chunks = ChunksAt(row, *sd, place);
    if (row_number == WARDEL_LARGE_CHUNKS && chunks.Count != chunks.InPage)
        return WARDEL_BAD_BACKING;
    Back(row, chunks);
    return WARDEL_SUCCESS;
}

void wardel_vf_free_pbl_chunk_bp(wardel_sc_dev* dev) {
    wardel_hmc_info* hmc = dev->hmc_info;
    if (hmc == nullptr)
        return wardel_log(dev, WARDEL_LOG_HMC,
                          "%s: wardel_vf_free_pbl_chunk_bp: bad hmc_info ptr = NULL\n", __func__);
    if (hmc->sd_table.entries == nullptr)
        return wardel_log(dev, WARDEL_LOG_HMC,
                          "%s: wardel_vf_free_pbl_chunk_bp: bad sd_entry ptr = NULL\n", __func__);
    for (auto [index, end] = AreaOf(hmc); index < end; ++index) {
        sd_entry* sd = &hmc->sd_table.entries[index];
        if (!sd->valid) continue;
        for (uint32_t position = 0; position < WARDEL_PDS_PER_SD; ++position) {
            if (HasPage(*sd, position))
                (void)wardel_free_dma_mem(dev->hw, &sd->pds[position].bp.addr);
        }
        (void)wardel_free_sd(dev->hw, sd);
    }
}

wardel_status wardel_pf_configure_vf_bp_for_pbles(wardel_sc_dev* dev, uint32_t hmc_fn_id,
                                                  WARDEL_SD_TYPE type, uint32_t index,
                                                  uint64_t physical) {
    if (!wardel_is_hmc_function(dev, hmc_fn_id)) {
        return wardel_fail(WARDEL_BAD_HMC_FUNCTION,
                           "%s: wardel_pf_configure_vf_bp_for_pbles: invalid hmc_fn_id 0x%x\n",
                           __func__, hmc_fn_id);
    }
    wardel_hmc_info* hmc = wardel_hmc_info_by_fn(dev, hmc_fn_id);
    if (hmc == nullptr)
        return wardel_fail(WARDEL_BAD_HMC_FUNCTION,
                           "%s: wardel_pf_configure_vf_bp_for_pbles: invalid hmc_info\n", __func__);
    const bool paged = type == WARDEL_SD_PAGED;
    if ((paged ? index / WARDEL_PDS_PER_SD : index) >= hmc->sd_table.count)
        return WARDEL_BAD_SD_INDEX;
    if (paged) return ConfigurePage(dev, hmc, index, physical, __func__);

    sd_entry* sd = &hmc->sd_table.entries[index];
    if (sd->valid)
        return wardel_fail(WARDEL_BAD_SD_INDEX,
                           "%s: wardel_pf_configure_vf_bp_for_pbles: invalid sd index \n",
                           __func__);
    sd->type = WARDEL_SD_DIRECT;
    sd->bp = {WARDEL_SD_ABSENT, {nullptr, physical, 0}, index, 1};
    sd->valid = true;
    const wardel_status status = Program(dev, hmc, index, physical, __func__);
    if (status == WARDEL_SUCCESS) ++hmc->sd_table.use_count;
    return status;
}

wardel_status wardel_pf_unconfigure_vf_pble_bp(wardel_sc_dev* dev, uint32_t hmc_fn_id) {
    if (!wardel_is_hmc_function(dev, hmc_fn_id)) {
        return wardel_fail(WARDEL_BAD_HMC_FUNCTION,
                           "%s: wardel_pf_unconfigure_vf_pble_bp: invalid hmc_fn_id 0x%x\n",
                           __func__, hmc_fn_id);
    }
    wardel_hmc_info* hmc = wardel_hmc_info_by_fn(dev, hmc_fn_id);
    if (hmc == nullptr)
        return wardel_fail(WARDEL_BAD_POINTER,
                           "%s: wardel_pf_unconfigure_vf_pble_bp: bad hmc_info ptr = NULL\n",
                           __func__);
    if (hmc->sd_table.entries == nullptr)
        return wardel_fail(WARDEL_BAD_POINTER,
                           "%s: wardel_pf_unconfigure_vf_pble_bp: bad sd_entry ptr = NULL\n",
                           __func__);
    for (auto [index, end] = AreaOf(hmc); index < end; ++index) {
        sd_entry* sd = &hmc->sd_table.entries[index];
        if (!sd->valid) continue;
        const wardel_status status = Clear(dev, hmc, index);
        if (status != WARDEL_SUCCESS) return wardel_fail(status, "%s: CQP FAILURE\n", __func__);
        if (sd->type != WARDEL_SD_PAGED) continue;
        for (uint32_t position = 0; position < WARDEL_PDS_PER_SD; ++position) {
            if (dev->is_pf && HasPage(*sd, position))
                wardel_invalidate_pf_pd(dev->hw, index, position);
        }
        (void)wardel_free_dma_mem(dev->hw, &sd->pd_page_addr);
    }
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_manage_vf_pble_bp(wardel_sc_cqp* cqp, const wardel_vf_pble_bp_info* info,
                                          uint64_t scratch, bool post) {
    wardel_command_words words;
    words.q[2] = wardel_pack({{WORD2_SD, info->sd_index},
                              {WORD2_FIRST_PD, info->first_pd},
                              {WORD2_PD_COUNT, info->pd_count}});
    words.q[4] = PutBits(info->physical, WORD4_UNALIGNED, 0);
    words.header() = wardel_field(HEADER_INVALIDATE, info->invalidate);
    return wardel_cqp_submit(cqp, WARDEL_CQP_MANAGE_VF_PBLE_PAGES, "MANAGE VF_PBLE_BP WQE", words,
                             scratch, post);
}

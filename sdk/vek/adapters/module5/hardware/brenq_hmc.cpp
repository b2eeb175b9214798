/*
 * Plans the controller's cache space, backs it with host memory and finds the address of an object
 * in it. The init lays the areas end to end and sizes the segment table; the configure backs the
 * whole area and only then writes the base and count registers; the shutdown gives the memory back
 * before it frees the tables. Create and delete turn a range of objects into segments and pages
 * through find_extent, and leave the reference counts to the segment functions.
 */
#include "module5/hardware/brenq_hmc.h"

#include <algorithm>

#include "module5/hardware/brenq_common.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"

namespace {

constexpr uint32_t MAX_QUEUE_CONTEXTS = 0xC2008;
constexpr uint32_t MAX_FCOE_CONTEXTS = 0xC2014;
constexpr BIT_FIELD OBJECT_SIZE_EXPONENT = Bits(5, 0);
constexpr BIT_FIELD AREA_BASE_IN_512 = Bits(23, 9);  // of an address in the cache space

// The numbers are register addresses, not values. base and count are those of function 0; the
// other functions follow 4 bytes apart.
struct area_registers {
    brenq_hmc_object_type type;
    uint32_t max_count;
    uint32_t object_size;
    uint32_t base;   // one for each function
    uint32_t count;  // one for each function
    const char* name;
};

// In the order in which the areas lie in the cache space.
constexpr area_registers kAreas[] = {
    {BRENQ_HMC_TX_CONTEXT, MAX_QUEUE_CONTEXTS, 0xC2004, 0xC6200, 0xC6300, "Tx context"},
    {BRENQ_HMC_RX_CONTEXT, MAX_QUEUE_CONTEXTS, 0xC200C, 0xC6400, 0xC6500, "Rx context"},
    {BRENQ_HMC_FCOE_CONTEXT, MAX_FCOE_CONTEXTS, 0xC2010, 0xC6600, 0xC6700, "FCoE context"},
    {BRENQ_HMC_FCOE_FILTER, BRENQ_FILTER_MEMORY, 0xC2018, 0xC6800, 0xC6900, "FCoE filter"},
};

// An operation and what its messages call it.
struct operation {
    const char* function;
    const char* label;
};

constexpr operation kCreate = {"brenq_create_lan_hmc_object", "brenq_create_lan_hmc_object"};
constexpr operation kDelete = {"brenq_delete_lan_hmc_object", "brenq_delete_hmc_object"};
constexpr operation kLookUp = {"brenq_hmc_get_object_va", "brenq_hmc_get_object_va"};

brenq_status refuse_pointer(const operation& caller, const char* what) {
    brenq_trace("%s: %s: bad %s\n", caller.function, caller.label, what);
    return BRENQ_BAD_POINTER;
}

brenq_status refuse(const operation& caller, brenq_status status) {
    brenq_trace("%s: %s: returns error %d\n", caller.function, caller.label, status);
    return status;
}

// ---- Layout

brenq_status lay_out_areas(brenq_hw* hw, const uint32_t (&counts)[BRENQ_HMC_OBJECT_TYPES]) {
    // This entry gathers sums over the areas, and its base is not set here, so the table has to
    // start out as zeros.
    brenq_hmc_obj_info& whole = hw->hmc.hmc_obj[BRENQ_HMC_WHOLE_AREA];
    uint64_t base = 0;
    for (const area_registers& registers : kAreas) {
        brenq_hmc_obj_info& area = hw->hmc.hmc_obj[registers.type];
        area.max_count = brenq_read_register(hw, registers.max_count);
        area.count = counts[registers.type];
        area.base = base;
        // The register holds a power of two: an exponent of 7 gives objects of 128 bytes.
        area.size = uint64_t{1} << GetBits(brenq_read_register(hw, registers.object_size),
                                           OBJECT_SIZE_EXPONENT);
        if (area.count > area.max_count) {
            brenq_trace(
                "%s: brenq_init_lan_hmc: %s: asks for 0x%x but max allowed is 0x%x, returns error "
                "%d\n",
                "brenq_init_lan_hmc", registers.name, area.count, area.max_count,
                BRENQ_BAD_OBJECT_COUNT);
            return BRENQ_BAD_OBJECT_COUNT;
        }
        whole.max_count += area.max_count;
        whole.count += area.count;
        // Each area starts on a 512-byte boundary, because the controller is given its base in
        // units of 512. Three objects of 128 bytes end at 384, so the next area starts at 512.
        base = brenq_align_512(base + area.count * area.size);
    }
    return BRENQ_SUCCESS;
}

// Rounds up to whole segments: a total of 0x200001 bytes takes two. A total of 0 allocates no
// table and is no failure.
brenq_status allocate_segment_table(brenq_hw* hw, uint64_t total) {
    brenq_hmc_info& hmc = hw->hmc;
    const auto count =
        static_cast<uint32_t>((total + BRENQ_HMC_SEGMENT_BYTES - 1) / BRENQ_HMC_SEGMENT_BYTES);
    if (count == 0) return BRENQ_SUCCESS;
    const brenq_status status =
        brenq_alloc_virt_mem(hw, &hmc.sd_memory, count * sizeof(brenq_hmc_sd_entry));
    if (status != BRENQ_SUCCESS) return status;
    hmc.sd_entry = static_cast<brenq_hmc_sd_entry*>(hmc.sd_memory.address);
    hmc.sd_count = count;
    return BRENQ_SUCCESS;
}

// ---- Ranges

struct index_range {
    uint32_t first;
    uint32_t limit;
};

struct extent {
    index_range segments;
    index_range pages;
};

// Rounds the start down and the end up, so a unit that is only partly used counts. Bytes 0x1F0000
// to 0x210000 give segments 0 to 2 and pages 496 to 528, limits excluded.
index_range units_covering(uint64_t begin, uint64_t end, uint64_t unit) {
    return {static_cast<uint32_t>(begin / unit), static_cast<uint32_t>((end + unit - 1) / unit)};
}

// Clips the range to one segment: of pages 496 to 528, segment 0 gets 496 to 512 and segment 1
// gets 512 to 528.
index_range pages_in_segment(index_range pages, uint32_t sd_index) {
    return {std::max(pages.first, sd_index * BRENQ_HMC_PAGES_PER_SEGMENT),
            std::min(pages.limit, (sd_index + 1) * BRENQ_HMC_PAGES_PER_SEGMENT)};
}

// Whether the area's first `objects` end within `bytes`; its size comes from a register.
bool objects_fit(const brenq_hmc_obj_info& area, uint64_t objects, uint64_t bytes) {
    // Dividing the room that is left avoids a product that could overflow. The first two tests
    // keep the division from a zero and the subtraction from wrapping.
    return area.size != 0 && area.base <= bytes && objects <= (bytes - area.base) / area.size;
}

// The whole area counts as many objects as all the others together, so with no objects at all even
// its index 0 is refused.
bool has_object(const brenq_hmc_info& hmc, brenq_hmc_object_type type, uint32_t index) {
    return type < BRENQ_HMC_OBJECT_TYPES && index < hmc.hmc_obj[type].count;
}

brenq_status find_extent(const operation& caller, const brenq_hmc_create_info& info,
                         extent* found) {
    if (!has_object(*info.hmc, info.type, info.start)) {
        return refuse(caller, BRENQ_BAD_OBJECT_INDEX);
    }
    const brenq_hmc_obj_info& area = info.hmc->hmc_obj[info.type];
    // In 64 bits, so that start + count cannot wrap and slip past the check against the area's
    // count.
    const uint64_t limit = uint64_t{info.start} + info.count;
    if (limit > area.count) return refuse(caller, BRENQ_BAD_OBJECT_COUNT);
    // The segment table may date from an earlier init with smaller counts. This check keeps the
    // segment numbers below sd_count, which the callers rely on when they index the table.
    if (!objects_fit(area, limit, info.hmc->sd_count * BRENQ_HMC_SEGMENT_BYTES)) {
        return BRENQ_BAD_SEGMENT_INDEX;
    }
    const uint64_t begin = area.base + info.start * area.size;
    const uint64_t end = area.base + limit * area.size;
    *found = {units_covering(begin, end, BRENQ_HMC_SEGMENT_BYTES),
              units_covering(begin, end, BRENQ_HMC_PAGE_BYTES)};
    return BRENQ_SUCCESS;
}

// ---- Backing

bool is_paged(const brenq_hmc_info* hmc, uint32_t sd_index) {
    return hmc->sd_entry[sd_index].type == BRENQ_HMC_SD_PAGED;
}

brenq_status drop_segment(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index) {
    return is_paged(hmc, sd_index) ? brenq_drop_paged_sd(hw, hmc, sd_index)
                                   : brenq_drop_direct_sd(hw, hmc, sd_index);
}

// Pages go first, since a paged segment is not released while one of its pages is valid. Results
// are dropped because the caller reports the error that led here.
void take_back_segment(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index, index_range pages) {
    if (is_paged(hmc, sd_index)) {
        while (pages.limit > pages.first) (void)brenq_remove_pd_bp(hw, hmc, --pages.limit);
    }
    (void)drop_segment(hw, hmc, sd_index);
}

// All or nothing.
brenq_status back_segment(brenq_hw* hw, const brenq_hmc_create_info& info, uint32_t sd_index,
                          index_range pages) {
    const uint64_t size = info.direct_size != 0 ? info.direct_size : BRENQ_HMC_SEGMENT_BYTES;
    brenq_status status = brenq_add_sd_table_entry(hw, info.hmc, sd_index, info.sd_type, size);
    if (status != BRENQ_SUCCESS) return status;
    // Runs for direct segments too, where adding a page does nothing and succeeds.
    for (uint32_t page = pages.first; page < pages.limit; ++page) {
        status = brenq_add_pd_table_entry(hw, info.hmc, page, nullptr);
        if (status == BRENQ_SUCCESS) continue;
        // The page that failed holds no reference, so the range ends before it.
        take_back_segment(hw, info.hmc, sd_index, {pages.first, page});
        return status;
    }
    // Comes last, so that a new segment reaches the controller with its page descriptors already
    // filled in.
    return brenq_validate_sd_table_entry(hw, info.hmc, sd_index);
}

// One create of object 0 backs everything. The total is also the size of a direct block, so a
// cache of 0x30000 bytes takes a block of that size instead of 2 MB. Without an object table the
// size is 0 and the create refuses the call.
brenq_status create_whole_area(brenq_hw* hw, brenq_hmc_sd_type sd_type) {
    const brenq_hmc_obj_info* table = hw->hmc.hmc_obj;
    const uint64_t total = table != nullptr ? table[BRENQ_HMC_WHOLE_AREA].size : 0;
    const brenq_hmc_create_info info = {&hw->hmc, BRENQ_HMC_WHOLE_AREA, 0, 1, sd_type, total};
    return brenq_create_lan_hmc_object(hw, &info);
}

brenq_status create_by_model(brenq_hw* hw, brenq_hmc_model model) {
    switch (model) {
        case BRENQ_HMC_PREFER_DIRECT:
            if (create_whole_area(hw, BRENQ_HMC_SD_DIRECT) == BRENQ_SUCCESS) return BRENQ_SUCCESS;
            // Relies on the failed create having taken its direct segments back: a segment that
            // still had memory would keep its old type.
            return create_whole_area(hw, BRENQ_HMC_SD_PAGED);
        case BRENQ_HMC_DIRECT_ONLY:
            return create_whole_area(hw, BRENQ_HMC_SD_DIRECT);
        case BRENQ_HMC_PAGED_ONLY:
            return create_whole_area(hw, BRENQ_HMC_SD_PAGED);
    }
    brenq_trace("%s: brenq_configure_lan_hmc: Unknown SD type: %d\n", "brenq_configure_lan_hmc",
                BRENQ_BAD_SEGMENT_TYPE);
    return BRENQ_BAD_SEGMENT_TYPE;
}

// The block that holds this byte of the cache space; null: it has none.
const brenq_dma_mem* block_at(const brenq_hmc_info& hmc, uint64_t address, uint64_t* offset) {
    // Address 0x203010 lies in segment 1 at offset 0x3010. A direct segment is one block, so that
    // offset stands; in a paged one it becomes page 3, offset 0x10.
    const uint64_t sd_index = address / BRENQ_HMC_SEGMENT_BYTES;
    if (sd_index >= hmc.sd_count || !hmc.sd_entry[sd_index].valid) return nullptr;
    const brenq_hmc_sd_entry& segment = hmc.sd_entry[sd_index];
    *offset = address % BRENQ_HMC_SEGMENT_BYTES;
    if (segment.type == BRENQ_HMC_SD_DIRECT) return &segment.page;
    if (segment.pd_entries == nullptr) return nullptr;
    const brenq_hmc_pd_entry& entry = segment.pd_entries[*offset / BRENQ_HMC_PAGE_BYTES];
    *offset %= BRENQ_HMC_PAGE_BYTES;
    return entry.valid ? &entry.page : nullptr;
}

}  // namespace

brenq_status brenq_init_lan_hmc(brenq_hw* hw, uint32_t tx_contexts, uint32_t rx_contexts,
                                uint32_t fcoe_contexts, uint32_t fcoe_filters) {
    brenq_hmc_info& hmc = hw->hmc;
    hmc.signature = BRENQ_HMC_SIGNATURE;
    hmc.function_id = hw->pf_number;
    (void)brenq_free_virt_mem(hw, &hmc.object_memory);
    brenq_status status = brenq_alloc_virt_mem(hw, &hmc.object_memory,
                                               BRENQ_HMC_OBJECT_TYPES * sizeof(brenq_hmc_obj_info));
    // Set before the check, so that hmc_obj follows object_memory and does not go on pointing at
    // the table just freed.
    hmc.hmc_obj = static_cast<brenq_hmc_obj_info*>(hmc.object_memory.address);
    if (status != BRENQ_SUCCESS) return status;
    status = lay_out_areas(hw, {0, tx_contexts, rx_contexts, fcoe_contexts, fcoe_filters});
    if (status != BRENQ_SUCCESS) return status;

    hmc.reserved = 0;
    hmc.valid_sd_count = 0;
    // Worked out from the counts alone, not from the object sizes in the registers; hence the size
    // checks in find_extent and the lookup.
    const uint64_t total =
        brenq_lan_hmc_total_size(tx_contexts, rx_contexts, fcoe_contexts, fcoe_filters);
    if (hmc.sd_entry == nullptr) status = allocate_segment_table(hw, total);
    // Set last: while this size is 0, objects_fit turns down the whole area, and the lookup finds
    // no object.
    if (status == BRENQ_SUCCESS) hmc.hmc_obj[BRENQ_HMC_WHOLE_AREA].size = total;
    return status;
}

brenq_status brenq_configure_lan_hmc(brenq_hw* hw, brenq_hmc_model model) {
    const brenq_status status = create_by_model(hw, model);
    if (status != BRENQ_SUCCESS) return status;
    // Each function has its own 32-bit register: function 3 writes its Tx context base to 0xC6200
    // + 12 = 0xC620C.
    const uint32_t function = 4 * hw->hmc.function_id;
    for (const area_registers& registers : kAreas) {
        const brenq_hmc_obj_info& area = hw->hmc.hmc_obj[registers.type];
        brenq_write_register(hw, registers.base + function,
                             static_cast<uint32_t>(GetBits(area.base, AREA_BASE_IN_512)));
        brenq_write_register(hw, registers.count + function, area.count);
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_shutdown_lan_hmc(brenq_hw* hw) {
    brenq_hmc_info& hmc = hw->hmc;
    const brenq_hmc_create_info info = {&hmc, BRENQ_HMC_WHOLE_AREA, 0, 1, BRENQ_HMC_SD_NONE, 0};
    // Needs both tables to find the segments, so it runs before they are freed. Its status is what
    // the caller gets.
    const brenq_status status = brenq_delete_lan_hmc_object(hw, &info);
    (void)brenq_free_virt_mem(hw, &hmc.sd_memory);
    hmc.sd_count = 0;
    // The next init allocates a segment table only when this is null.
    hmc.sd_entry = nullptr;
    (void)brenq_free_virt_mem(hw, &hmc.object_memory);
    hmc.hmc_obj = nullptr;
    return status;
}

brenq_status brenq_create_lan_hmc_object(brenq_hw* hw, const brenq_hmc_create_info* info) {
    if (info == nullptr) return refuse_pointer(kCreate, "info ptr");
    if (info->hmc == nullptr) return refuse_pointer(kCreate, "hmc_info ptr");
    // The signature outlasts a shutdown.
    if (info->hmc->signature != BRENQ_HMC_SIGNATURE || info->hmc->hmc_obj == nullptr) {
        return refuse_pointer(kCreate, "signature");
    }
    extent range{};
    brenq_status status = find_extent(kCreate, *info, &range);
    if (status != BRENQ_SUCCESS) return status;

    for (uint32_t sd_index = range.segments.first; sd_index < range.segments.limit; ++sd_index) {
        status = back_segment(hw, *info, sd_index, pages_in_segment(range.pages, sd_index));
        if (status == BRENQ_SUCCESS) continue;
        // back_segment has undone its own part, so this starts one below the segment that failed:
        // after a failure at 2, with first at 0, it takes back 1 and then 0.
        while (sd_index-- > range.segments.first) {
            take_back_segment(hw, info->hmc, sd_index, pages_in_segment(range.pages, sd_index));
        }
        return status;
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_delete_lan_hmc_object(brenq_hw* hw, const brenq_hmc_create_info* info) {
    if (info == nullptr) return refuse_pointer(kDelete, "info ptr");
    brenq_hmc_info* hmc = info->hmc;
    if (hmc == nullptr) return refuse_pointer(kDelete, "info->hmc_info ptr");
    if (hmc->signature != BRENQ_HMC_SIGNATURE)
        return refuse_pointer(kDelete, "hmc_info->signature");
    if (hmc->sd_entry == nullptr) return refuse_pointer(kDelete, "sd_entry");
    if (hmc->hmc_obj == nullptr) return refuse_pointer(kDelete, "hmc_info->hmc_obj");
    extent range{};
    brenq_status status = find_extent(kDelete, *info, &range);
    if (status != BRENQ_SUCCESS) return status;

    // Pages before segments: a paged segment with a valid page would count as still in use and
    // stay.
    for (uint32_t page = range.pages.first; page < range.pages.limit; ++page) {
        // brenq_remove_pd_bp reports a segment that is not paged as an error, so such pages are
        // passed over.
        if (!is_paged(hmc, page / BRENQ_HMC_PAGES_PER_SEGMENT)) continue;
        status = brenq_remove_pd_bp(hw, hmc, page);
        if (status != BRENQ_SUCCESS) return status;
    }
    for (uint32_t sd_index = range.segments.first; sd_index < range.segments.limit; ++sd_index) {
        if (!hmc->sd_entry[sd_index].valid) continue;
        status = drop_segment(hw, hmc, sd_index);
        if (status != BRENQ_SUCCESS) return status;
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_hmc_get_object_va(brenq_hw* hw, uint8_t** address, brenq_hmc_object_type type,
                                     uint32_t index) {
    if (hw == nullptr) return refuse_pointer(kLookUp, "hmc_info ptr");
    const brenq_hmc_info& hmc = hw->hmc;
    if (hmc.hmc_obj == nullptr) return refuse_pointer(kLookUp, "hmc_info->hmc_obj ptr");
    if (address == nullptr) return refuse_pointer(kLookUp, "object_base ptr");
    if (hmc.signature != BRENQ_HMC_SIGNATURE) return refuse_pointer(kLookUp, "hmc_info->signature");
    if (!has_object(hmc, type, index)) return refuse(kLookUp, BRENQ_BAD_OBJECT_INDEX);

    // The memory was sized for the usual objects, but the controller may ask for larger ones.
    const brenq_hmc_obj_info& area = hmc.hmc_obj[type];
    if (!objects_fit(area, uint64_t{index} + 1, hmc.hmc_obj[BRENQ_HMC_WHOLE_AREA].size)) {
        return refuse(kLookUp, BRENQ_BAD_OBJECT_INDEX);
    }
    uint64_t offset = 0;
    const brenq_dma_mem* block = block_at(hmc, area.base + index * area.size, &offset);
    if (block == nullptr) return BRENQ_BAD_SEGMENT_INDEX;
    // An object has to lie within one block, since neighbouring pages of the cache space need not
    // be neighbours in host memory. At offset 0xE00 of a page, an object of 0x800 bytes would end
    // at 0x1600 and is refused.
    if (offset + area.size > block->size) return refuse(kLookUp, BRENQ_BAD_OBJECT_INDEX);
    *address = static_cast<uint8_t*>(block->address) + offset;
    return BRENQ_SUCCESS;
}

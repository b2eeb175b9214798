// The segments and pages behind the host memory cache, and their reference counts.
#include "module5/hardware/brenq_hmc.h"
#include "module5/hardware/brenq_osdep.h"
#include "vek/registers.h"

namespace {

// The command takes the two data registers over.
constexpr uint32_t SEGMENT_COMMAND = 0xC0000;
constexpr BIT_FIELD SEGMENT_COMMAND_WRITE = Bits(31, 31);  // the index is in the low bits
constexpr uint32_t SEGMENT_DATA_LOW = 0xC0100;
constexpr BIT_FIELD SEGMENT_DATA_PAGES = Bits(11, 2);  // below the page's address
constexpr BIT_FIELD SEGMENT_DATA_DIRECT = Bits(1, 1);
constexpr BIT_FIELD SEGMENT_DATA_VALID = Bits(0, 0);
constexpr uint32_t SEGMENT_DATA_HIGH = 0xC0200;

constexpr uint32_t PAGE_INVALIDATE = 0xC0300;
constexpr BIT_FIELD PAGE_INVALIDATE_PAGE = Bits(31, 16);  // the segment is in the low bits

constexpr BIT_FIELD PAGE_DESCRIPTOR_VALID = Bits(0, 0);

// Kinds of DMA memory.
constexpr uint32_t kDescriptorPage = 5;
constexpr uint32_t kBackingPage = 6;
constexpr uint32_t kDirectBlock = 7;

bool has_memory(const brenq_hmc_sd_entry& segment) { return segment.page.address != nullptr; }

// An address of 0 makes the segment invalid.
void program_segment(brenq_hw* hw, uint32_t sd_index, brenq_hmc_sd_type type, uint64_t physical) {
    // A 4096-byte alignment leaves the low 12 bits of the address free for these fields. At
    // 0x123456000 a paged segment gives high 0x1 and low 0x23456801, a direct one low 0x23456803.
    uint32_t low = static_cast<uint32_t>(physical);
    low = PutBits(low, SEGMENT_DATA_PAGES, BRENQ_HMC_PAGES_PER_SEGMENT);
    low = PutBits(low, SEGMENT_DATA_DIRECT, type == BRENQ_HMC_SD_DIRECT);
    low = PutBits(low, SEGMENT_DATA_VALID, physical != 0);
    brenq_write_register(hw, SEGMENT_DATA_HIGH, static_cast<uint32_t>(physical >> 32));
    brenq_write_register(hw, SEGMENT_DATA_LOW, low);
    // Has to come last, as it picks up what the two writes above left. Segment 3 is sent as
    // 0x80000003.
    brenq_write_register(hw, SEGMENT_COMMAND, PutBits(sd_index, SEGMENT_COMMAND_WRITE, 1));
}

// Also called when a page is added: the entries are freed with the last page while the descriptor
// page stays, so a paged segment can be without them.
brenq_status provide_pd_entries(brenq_hw* hw, brenq_hmc_sd_entry* segment) {
    if (segment->pd_entries != nullptr) return BRENQ_SUCCESS;
    const brenq_status status = brenq_alloc_virt_mem(
        hw, &segment->pd_memory, BRENQ_HMC_PAGES_PER_SEGMENT * sizeof(brenq_hmc_pd_entry));
    segment->pd_entries = static_cast<brenq_hmc_pd_entry*>(segment->pd_memory.address);
    return status;
}

brenq_status free_pd_entries(brenq_hw* hw, brenq_hmc_sd_entry* segment) {
    segment->pd_entries = nullptr;
    return brenq_free_virt_mem(hw, &segment->pd_memory);
}

brenq_status allocate_paged_segment(brenq_hw* hw, brenq_hmc_sd_entry* segment) {
    brenq_status status = brenq_alloc_dma_mem(hw, &segment->page, kDescriptorPage,
                                              BRENQ_HMC_PAGE_BYTES, BRENQ_HMC_PAGE_BYTES);
    if (status != BRENQ_SUCCESS) return status;
    status = provide_pd_entries(hw, segment);
    if (status != BRENQ_SUCCESS) (void)brenq_free_dma_mem(hw, &segment->page);
    return status;
}

brenq_status allocate_segment(brenq_hw* hw, brenq_hmc_sd_entry* segment, brenq_hmc_sd_type type,
                              uint64_t direct_size) {
    if (type == BRENQ_HMC_SD_PAGED) return allocate_paged_segment(hw, segment);
    if (type != BRENQ_HMC_SD_DIRECT) return BRENQ_BAD_SEGMENT_TYPE;
    return brenq_alloc_dma_mem(hw, &segment->page, kDirectBlock, direct_size, BRENQ_HMC_PAGE_BYTES);
}

// The controller takes whatever it finds for descriptors and contexts.
void clear(const brenq_dma_mem& memory) {
    brenq_set_memory(memory.address, 0, static_cast<uint32_t>(memory.size), BRENQ_DMA_MEMORY);
}

// Page indices run on over all segments, so page 515 is slot 3 of segment 1, 24 bytes into its
// descriptor page.
uint64_t* page_descriptor(const brenq_hmc_sd_entry& segment, uint32_t pd_index) {
    return static_cast<uint64_t*>(segment.page.address) + pd_index % BRENQ_HMC_PAGES_PER_SEGMENT;
}

brenq_status provide_page(brenq_hw* hw, brenq_dma_mem* page, const brenq_dma_mem* callers_page) {
    // Only the description of the page is copied. The caller keeps the memory, and its contents
    // are left as they are, whereas a new page is cleared.
    if (callers_page != nullptr) {
        *page = *callers_page;
        return BRENQ_SUCCESS;
    }
    const brenq_status status =
        brenq_alloc_dma_mem(hw, page, kBackingPage, BRENQ_HMC_PAGE_BYTES, BRENQ_HMC_PAGE_BYTES);
    if (status == BRENQ_SUCCESS) clear(*page);
    return status;
}

brenq_status release_reference(brenq_hmc_info* hmc, uint32_t sd_index, brenq_hmc_sd_type type) {
    if (sd_index >= hmc->sd_count) return BRENQ_BAD_SEGMENT_INDEX;
    brenq_hmc_sd_entry& segment = hmc->sd_entry[sd_index];
    // Already released. Tested before the count is touched, so a second release cannot take it
    // below 0.
    if (segment.type == BRENQ_HMC_SD_NONE) return BRENQ_SUCCESS;
    if (segment.type != type) return BRENQ_BAD_SEGMENT_TYPE;
    // A direct segment counts its users, and each release gives up one. A paged one counts its
    // valid pages, which brenq_remove_pd_bp lowers, so here the count is just tested.
    if (type == BRENQ_HMC_SD_DIRECT) --segment.references;
    // With two users of a direct segment the first release leaves 1 and answers BRENQ_WRONG_STATE,
    // but its reference is gone all the same.
    if (segment.references != 0) return BRENQ_WRONG_STATE;
    segment.valid = false;
    segment.type = BRENQ_HMC_SD_NONE;
    --hmc->valid_sd_count;
    return BRENQ_SUCCESS;
}

brenq_status invalidate(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index,
                        brenq_hmc_sd_type type, bool is_pf) {
    if (!is_pf) return BRENQ_NOT_AVAILABLE;
    if (sd_index >= hmc->sd_count) return BRENQ_BAD_SEGMENT_INDEX;
    brenq_hmc_sd_entry& segment = hmc->sd_entry[sd_index];
    if (!has_memory(segment)) return BRENQ_SUCCESS;
    // The controller has to let go of the segment before its memory is freed, or it could still
    // reach it.
    program_segment(hw, sd_index, type, 0);
    (void)free_pd_entries(hw, &segment);
    const brenq_status status = brenq_free_dma_mem(hw, &segment.page);
    // Back to the state of a segment never used, even if the free failed, so a later add starts
    // afresh.
    segment = {};
    return status;
}

brenq_status drop(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index, brenq_hmc_sd_type type) {
    const brenq_status status = release_reference(hmc, sd_index, type);
    if (status == BRENQ_WRONG_STATE) return BRENQ_SUCCESS;
    return status != BRENQ_SUCCESS ? status : invalidate(hw, hmc, sd_index, type, true);
}

}  // namespace

brenq_status brenq_add_sd_table_entry(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index,
                                      brenq_hmc_sd_type type, uint64_t direct_size) {
    if (hmc->sd_entry == nullptr) {
        brenq_trace("%s: brenq_add_sd_table_entry: bad sd_entry\n", __func__);
        return BRENQ_BAD_POINTER;
    }
    if (sd_index >= hmc->sd_count) {
        brenq_trace("%s: brenq_add_sd_table_entry: bad sd_index\n", __func__);
        return BRENQ_BAD_SEGMENT_INDEX;
    }
    brenq_hmc_sd_entry& segment = hmc->sd_entry[sd_index];
    // A segment that has memory is kept as it is, and the type and size asked for are ignored. A
    // paged request for a direct segment just adds a user.
    if (!has_memory(segment)) {
        const brenq_status status = allocate_segment(hw, &segment, type, direct_size);
        if (status != BRENQ_SUCCESS) return status;
        clear(segment.page);
        segment.type = type;
        segment.sd_index = sd_index;
        ++hmc->valid_sd_count;
    }
    // A paged segment takes no reference here; its pages bring their own.
    if (segment.type == BRENQ_HMC_SD_DIRECT) ++segment.references;
    return BRENQ_SUCCESS;
}

brenq_status brenq_validate_sd_table_entry(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index) {
    if (sd_index >= hmc->sd_count) return BRENQ_BAD_SEGMENT_INDEX;
    brenq_hmc_sd_entry& segment = hmc->sd_entry[sd_index];
    if (segment.type == BRENQ_HMC_SD_NONE) return BRENQ_BAD_SEGMENT_TYPE;
    // Sent only while the segment is not valid: when two areas share one, the second create leaves
    // the controller alone.
    if (!segment.valid) program_segment(hw, sd_index, segment.type, segment.page.physical);
    segment.valid = true;
    return BRENQ_SUCCESS;
}

brenq_status brenq_add_pd_table_entry(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t pd_index,
                                      const brenq_dma_mem* callers_page) {
    const uint32_t sd_index = pd_index / BRENQ_HMC_PAGES_PER_SEGMENT;
    if (sd_index >= hmc->sd_count) {
        brenq_trace("%s: brenq_add_pd_table_entry: bad pd_index\n", __func__);
        return BRENQ_BAD_PAGE_INDEX;
    }
    brenq_hmc_sd_entry& segment = hmc->sd_entry[sd_index];
    // Success, so that back_segment can walk the pages of a direct segment without asking for its
    // type.
    if (segment.type != BRENQ_HMC_SD_PAGED) return BRENQ_SUCCESS;
    brenq_status status = provide_pd_entries(hw, &segment);
    if (status != BRENQ_SUCCESS) return status;

    brenq_hmc_pd_entry& entry = segment.pd_entries[pd_index % BRENQ_HMC_PAGES_PER_SEGMENT];
    // A page already in place only gains a reference, and callers_page is then ignored.
    if (!entry.valid) {
        status = provide_page(hw, &entry.page, callers_page);
        if (status != BRENQ_SUCCESS) return status;
        entry.type = BRENQ_HMC_SD_PAGED;
        entry.pd_index = pd_index;
        entry.sd_index = sd_index;
        entry.callers_page = callers_page != nullptr;
        // The lowest bit is free in a page-aligned address: a page at 0x12345000 gets the
        // descriptor 0x12345001.
        const uint64_t descriptor = PutBits(entry.page.physical, PAGE_DESCRIPTOR_VALID, 1);
        brenq_copy_memory(page_descriptor(segment, pd_index), &descriptor, sizeof descriptor,
                          BRENQ_HOST_TO_DMA);
        entry.valid = true;
        // Counted once for each valid page, however many users it has: two adds of one page give 2
        // in the entry and 1 here.
        ++segment.references;
    }
    ++entry.references;
    return BRENQ_SUCCESS;
}

brenq_status brenq_remove_pd_bp(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t pd_index) {
    const uint32_t sd_index = pd_index / BRENQ_HMC_PAGES_PER_SEGMENT;
    if (sd_index >= hmc->sd_count) {
        brenq_trace("%s: brenq_remove_pd_bp: bad idx\n", __func__);
        return BRENQ_BAD_PAGE_INDEX;
    }
    brenq_hmc_sd_entry& segment = hmc->sd_entry[sd_index];
    if (segment.type != BRENQ_HMC_SD_PAGED) {
        brenq_trace("%s: brenq_remove_pd_bp: wrong sd_entry type\n", __func__);
        return BRENQ_BAD_SEGMENT_TYPE;
    }
    if (segment.pd_entries == nullptr) return BRENQ_SUCCESS;
    brenq_hmc_pd_entry& entry = segment.pd_entries[pd_index % BRENQ_HMC_PAGES_PER_SEGMENT];
    // An invalid entry is left before its count is touched. With two users the first removal goes
    // from 2 to 1 and ends here.
    if (!entry.valid || --entry.references != 0) return BRENQ_SUCCESS;

    entry.valid = false;
    --segment.references;
    // The descriptor is cleared and the controller told before the page is freed; in the other
    // order it could still use a page that is gone.
    brenq_set_memory(page_descriptor(segment, pd_index), 0, sizeof(uint64_t), BRENQ_DMA_MEMORY);
    brenq_write_register(hw, PAGE_INVALIDATE, PutBits(sd_index, PAGE_INVALIDATE_PAGE, pd_index));
    const brenq_status status =
        entry.callers_page ? BRENQ_SUCCESS : brenq_free_dma_mem(hw, &entry.page);
    // The entries go once no valid page is left. The descriptor page stays until the segment is
    // dropped.
    if (status != BRENQ_SUCCESS || segment.references != 0) return status;
    // entry lies in the array freed here and must not be used afterwards.
    return free_pd_entries(hw, &segment);
}

brenq_status brenq_release_paged_sd_reference(brenq_hmc_info* hmc, uint32_t sd_index) {
    return release_reference(hmc, sd_index, BRENQ_HMC_SD_PAGED);
}

// Not to be repeated on BRENQ_WRONG_STATE: the caller's reference is already given up, and another
// call would take somebody else's.
brenq_status brenq_release_direct_sd_reference(brenq_hmc_info* hmc, uint32_t sd_index) {
    return release_reference(hmc, sd_index, BRENQ_HMC_SD_DIRECT);
}

// is_pf is tested before anything else; false gives BRENQ_NOT_AVAILABLE and leaves the segment as
// it was.
brenq_status brenq_invalidate_paged_sd(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index,
                                       bool is_pf) {
    return invalidate(hw, hmc, sd_index, BRENQ_HMC_SD_PAGED, is_pf);
}

brenq_status brenq_invalidate_direct_sd(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index,
                                        bool is_pf) {
    return invalidate(hw, hmc, sd_index, BRENQ_HMC_SD_DIRECT, is_pf);
}

brenq_status brenq_drop_paged_sd(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index) {
    return drop(hw, hmc, sd_index, BRENQ_HMC_SD_PAGED);
}

// Pairs with one successful add of a direct segment; the last of them frees the block.
brenq_status brenq_drop_direct_sd(brenq_hw* hw, brenq_hmc_info* hmc, uint32_t sd_index) {
    return drop(hw, hmc, sd_index, BRENQ_HMC_SD_DIRECT);
}

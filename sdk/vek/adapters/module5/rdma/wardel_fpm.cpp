/*
 * Sizes and commits the HMC objects of a function through commands of the control queue.
 * wardel_config_fpm_values runs the sequence for the device's own function: query, choice of
 * counts, commit, SD table. Each step reads what the one before left in hmc_info and
 * dev->fpm_misc, so the order is fixed. For a virtual function the first commit and the SD table
 * are already part of the query step. The SD updates at the end put up to three descriptors into
 * the command itself and the rest into a buffer of the queue.
 */
#include "module5/rdma/wardel_fpm.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "module5/hardware/brenq_osdep.h"
#include "module5/rdma/wardel_channel.h"
#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_hooks.h"

namespace {

constexpr BIT_FIELD QUERY0_MAX_SDS = Bits(45, 32);
constexpr BIT_FIELD QUERY0_FIRST_SD = Bits(13, 0);
// The low byte of this field is also QUERY_SIZE_EXPONENT, so the exponent read from the rows of
// types 8 and 10 is not a size.
constexpr BIT_FIELD QUERY_BLOCK_SIZE = Bits(63, 32);  // types 8 and 10
constexpr BIT_FIELD QUERY_SIZE_EXPONENT = Bits(39, 32);
constexpr BIT_FIELD QUERY15_TIMER_BUCKETS = Bits(47, 32);
constexpr BIT_FIELD QUERY15_HASH_MULTIPLIER = Bits(19, 16);
constexpr BIT_FIELD COMMIT_BASE = Bits(63, 32);
// A committed base of 3 thus means byte 1536.
constexpr uint32_t COMMIT_BASE_UNIT = 512;

// Word 2 differs from command to command: its low bits hold a function in some and a profile in
// another.
constexpr BIT_FIELD WORD2_FUNCTION = Bits(5, 0);
constexpr BIT_FIELD WORD2_VF_COUNT = Bits(37, 32);
constexpr BIT_FIELD WORD2_PROFILE = Bits(2, 0);
constexpr BIT_FIELD HEADER_FREE = Bits(62, 62);
constexpr BIT_FIELD HEADER_VF_INDEX = Bits(6, 0);
constexpr BIT_FIELD SD_ENTRY_VALID = Bits(63, 63);

constexpr uint32_t kUnreportedType = 5;  // one object
// Indexed by type; 0 leaves the size that the query reports. Types 8 and 10 need an entry because
// block sizes fill the bits of their exponent, type 5 because the query has no row for it.
constexpr uint64_t kFixedSizes[WARDEL_OBJECT_TYPES] = {0, 0, 0, 0, 0, 8192, 0, 0,
                                                       4, 0, 4, 0, 0, 0,    8};
constexpr uint32_t kLastVfIndex = 126;
// They lie in words 0 and 1, 4 and 5, 6 and 7; word 2 carries the buffer address with the
// function, word 3 the header.
constexpr uint32_t kSdsInCommand = 3;
// Margin on the estimate made before the commit; the reckoning after it adds just one SD.
constexpr uint32_t kSpareSds = 11;
constexpr uint32_t kPolls = 100'000, kProfilePolls = 1'000'000, kStaticPagesPolls = 1'000;

// What the computation of the counts may give up.
struct WISHES {
    uint32_t QueuePairs;
    uint32_t Regions;
    uint32_t Pbles;
    // Shows FitCounts that a round has lowered nothing, which ends its loop.
    bool operator==(const WISHES&) const = default;
};

// Builds the command, which the engine may refuse at once, and waits for it as asked.
wardel_status Run(wardel_sc_cqp* cqp, WARDEL_CQP_OPCODE opcode, const char* label,
                  const wardel_command_words& words, uint64_t scratch, bool post, WARDEL_WAIT wait,
                  uint32_t polls) {
    // Built but not posted: wardel_cqp_post_and_poll gets the decision on posting, and after a
    // refusal here there is nothing to post.
    wardel_status status = wardel_cqp_submit(cqp, opcode, label, words, scratch, false);
    if (status == WARDEL_SUCCESS)
        status = wardel_cqp_post_and_poll(cqp, post, wait == WARDEL_WAIT_BY_REGISTERS ? polls : 0);
    // Without post no completion will come, so this wait is left out even if it was asked for.
    return status == WARDEL_SUCCESS && post && wait == WARDEL_WAIT_BY_COMPLETION
               ? wardel_sc_poll_for_cqp_op_done(cqp, opcode, nullptr)
               : status;
}

WARDEL_WAIT WaitBy(bool registers) {
    return registers ? WARDEL_WAIT_BY_REGISTERS : WARDEL_WAIT_BY_COMPLETION;
}

// The table gets more entries than its count: sds 10, first_sd_index 2 and spare 1 make room for
// 13, while sd_table.count, against which indexes are checked, is 10.
wardel_status AllocateSdTable(wardel_sc_dev* dev, wardel_hmc_info* hmc, uint32_t sds,
                              uint32_t spare) {
    const wardel_status status = wardel_alloc_virt_mem(
        dev->hw, &hmc->sd_table.memory, (sds + hmc->first_sd_index + spare) * sizeof(sd_entry));
    if (status != WARDEL_SUCCESS) return status;
    hmc->sd_table.entries = static_cast<sd_entry*>(hmc->sd_table.memory.address);
    hmc->sd_table.count = sds;
    return WARDEL_SUCCESS;
}

// wardel_sc_configure_iw_fpm refuses a description without this signature, so a commit needs an
// initialization before it.
void Describe(wardel_hmc_info* hmc, uint8_t hmc_fn_id) {
    hmc->hmc_fn_id = hmc_fn_id;
    hmc->signature = WARDEL_HMC_SIGNATURE;
}

// dev->fpm_misc is one for the whole device and holds the limits of whichever function was queried
// last, own or virtual. The dump comes even after a failed parse and so shows the refused reply.
wardel_status ReadQuery(wardel_sc_dev* dev, const void* buffer, wardel_hmc_info* hmc) {
    const wardel_status status = wardel_sc_parse_fpm_query_buf(buffer, hmc, &dev->fpm_misc);
    wardel_dump_buffer(dev, WARDEL_LOG_HMC, "QUERY FPM BUFFER", buffer, WARDEL_FPM_BUFFER_BYTES);
    return status;
}

wardel_status QueryOwnFunction(wardel_sc_dev* dev) {
    if (dev->hmc_info == nullptr) return WARDEL_BAD_POINTER;
    Describe(dev->hmc_info, dev->hmc_fn_id);
    const wardel_dma_mem buffer = {dev->fpm_query, dev->fpm_query_physical,
                                   WARDEL_FPM_BUFFER_BYTES};
    // The reply lands in the buffer, so ReadQuery may look at it only once this wait has
    // succeeded.
    const wardel_status status = wardel_sc_query_fpm_values(dev->cqp, 0, dev->hmc_fn_id, &buffer,
                                                            true, WARDEL_WAIT_BY_REGISTERS);
    return status == WARDEL_SUCCESS ? ReadQuery(dev, buffer.address, dev->hmc_info) : status;
}

// Query and commit share the one buffer of the slot, so the reply to the query has to be parsed
// before the commit uses the buffer again.
wardel_status QueryVirtualFunction(wardel_sc_dev* dev, uint8_t hmc_fn_id) {
    vf_dev* vf = wardel_vf_dev_by_hmc_fn(dev, hmc_fn_id);
    if (vf == nullptr)
        return wardel_fail(WARDEL_BAD_POINTER, "wardel_sc_init_iw_hmc: incorrect vf_dev\n");
    wardel_hmc_info* hmc = &vf->hmc;
    wardel_log(dev, WARDEL_LOG_HMC, "vf_dev %p, hmc_info %p, hmc_obj %p\n", static_cast<void*>(vf),
               static_cast<void*>(hmc), static_cast<void*>(hmc->objects));
    wardel_dma_mem* buffer = &dev->vf_fpm_buffers[vf->slot];
    // The buffer stays with the slot; a second initialization finds it there and does not ask the
    // hook again.
    wardel_status status =
        buffer->address == nullptr ? wardel_vf_fpm_buffer_hook(dev, buffer) : WARDEL_SUCCESS;
    if (status != WARDEL_SUCCESS) return status;
    if (buffer->address == nullptr) return WARDEL_BAD_POINTER;
    vf->fpm_buffer_physical = buffer->physical;
    vf->fpm_buffer = buffer->address;

    Describe(hmc, hmc_fn_id);
    status = wardel_vf_query_fpm_hook(dev, buffer, hmc_fn_id);
    if (status == WARDEL_SUCCESS) status = ReadQuery(dev, buffer->address, hmc);
    if (status == WARDEL_SUCCESS) status = wardel_vf_commit_fpm_hook(dev, buffer, hmc_fn_id);
    if (status == WARDEL_SUCCESS)
        status = wardel_sc_parse_fpm_commit_buf(buffer->address, hmc->objects);
    // Nobody computes a count of SDs for a virtual function: it may use all that the engine allows.
    if (status == WARDEL_SUCCESS) status = AllocateSdTable(dev, hmc, dev->fpm_misc.max_sds, 0);
    if (status == WARDEL_SUCCESS)
        wardel_log(dev, WARDEL_LOG_HMC,
                   "TBD: Free SD table on VF reset once implemented in the client interface!!!!");
    return status;
}

// `after_name` stands between the name and the figures of each type's trace; null for no trace.
uint64_t TotalSds(const wardel_sc_dev* dev, const char* after_name) {
    // Lays the types end to end, each total being the base of the next. wardel_object_address
    // saturates, and a total of UINT64_MAX stays there through the remaining types, so an overflow
    // cannot come out as a small number.
    uint64_t total = 0;
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type) {
        const wardel_hmc_obj_info& objects = dev->hmc_info->objects[type];
        total = wardel_object_address({total, 0, 0, objects.size}, objects.count);
        if (after_name == nullptr) continue;
        wardel_log(
            dev, WARDEL_LOG_HMC, "%s%s i[%04d] bytes_needed[x%08llX] cnt[x%04X] size[x%08llX]\n",
            "wardel_config_fpm_values", after_name, type, static_cast<unsigned long long>(total),
            objects.count, static_cast<unsigned long long>(objects.size));
    }
    // Rounded down: two and a half SDs give 2, which is why callers add at least one.
    return total / WARDEL_SD_BYTES;
}

// Derives the counts from the wishes and the limits of the last query. It divides by both block
// sizes, so FitCounts rules out zero first.
void SetCounts(wardel_sc_dev* dev, const WISHES& wishes) {
    wardel_hmc_obj_info* objects = dev->hmc_info->objects;
    const wardel_fpm_misc& misc = dev->fpm_misc;
    // 100 pairs round up to 128; with a hash multiplier of 2, type 3 then gets 256 objects.
    const uint32_t pairs = wishes.QueuePairs, rounded = std::bit_ceil(pairs);
    wardel_log(dev, WARDEL_LOG_HMC, "%s: sdmarker  powerof2round[x%04X] hteactual[x%04X]\n",
               "wardel_config_fpm_values", rounded, pairs * misc.hash_multiplier);
    // The position is the type. For 1024 pairs and block sizes of 8, types 7 and 8 get 2048 and
    // 256, types 9 and 10 get 32768 and 4096, and type 11 gets three times the timer buckets, as
    // 1024 / 512 + 1 is 3.
    const uint32_t counts[WARDEL_OBJECT_TYPES] = {
        pairs,
        std::min(objects[1].count, 2 * pairs),
        0,
        rounded * misc.hash_multiplier,
        objects[4].max_count,
        1,
        wishes.Regions,
        2 * pairs,
        2 * pairs / misc.block_size_8,
        32 * pairs,
        32 * pairs / misc.block_size_10,
        misc.timer_buckets * (pairs / 512 + 1),
        0,
        0,
        wishes.Pbles,
    };
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type) objects[type].count = counts[type];
}

// Takes a step only if something is left after it: 512 less 320 gives 192, but 192 less 320 stays
// 192. A wish therefore neither wraps nor drops to zero.
uint32_t Shrink(uint32_t value, uint64_t by) { return by < value ? value - by : value; }

// Repeats SetCounts with smaller wishes until the SDs fit. The 64-bit qp_count keeps 1000 *
// qp_count from overflowing for any 32-bit request.
bool FitCounts(wardel_sc_dev* dev, uint64_t qp_count) {
    const wardel_hmc_info* hmc = dev->hmc_info;
    if (dev->fpm_misc.block_size_8 == 0 || dev->fpm_misc.block_size_10 == 0) return false;
    for (WISHES wishes = {std::min<uint32_t>(qp_count, hmc->objects[0].max_count), 512, 0x8'0000};
         ;) {
        SetCounts(dev, wishes);
        const uint64_t sds = TotalSds(dev, ":") + kSpareSds;
        wardel_log(dev, WARDEL_LOG_HMC, "%s: calculated sd_count[%08lld] first_sd_index[%04d]\n",
                   "wardel_config_fpm_values", static_cast<long long>(sds), hmc->first_sd_index);
        if (sds <= dev->fpm_misc.max_sds) return true;
        // With qp_count 32 the regions go from 512 to 192 and stay there, while the PBLEs lose
        // 32000 a round, from 524288 to 12288 after 16 rounds.
        const WISHES smaller = {Shrink(wishes.QueuePairs, qp_count),
                                Shrink(wishes.Regions, 10 * qp_count),
                                Shrink(wishes.Pbles, 1000 * qp_count)};
        // Nothing more can be given up. A qp_count of zero ends here too, since its steps are
        // zero.
        if (smaller == wishes) return false;
        wishes = smaller;
    }
}

}  // namespace

wardel_status wardel_config_fpm_values(wardel_sc_dev* dev, uint32_t qp_count) {
    dev->fpm_misc.signature = WARDEL_HMC_SIGNATURE;
    wardel_status status = wardel_sc_init_iw_hmc(dev, dev->hmc_fn_id);
    if (status != WARDEL_SUCCESS) return status;
    wardel_hmc_info* hmc = dev->hmc_info;
    wardel_log(dev, WARDEL_LOG_HMC, "%s: FW initial max sd_count[%08lld] first_sd_index[%04d]\n",
               __func__, static_cast<long long>(TotalSds(dev, nullptr) + 1), hmc->first_sd_index);
    // SetCounts takes the count of type 1 as an upper limit, so the maxima have to go in first.
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type)
        hmc->objects[type].count = hmc->objects[type].max_count;
    wardel_log(dev, WARDEL_LOG_HMC, "%s: sdmarker var sd count %d where max sd is %d\n", __func__,
               hmc->sd_table.count, dev->fpm_misc.max_sds);
    if (!FitCounts(dev, qp_count)) return WARDEL_BAD_SIZE;

    status = wardel_sc_configure_iw_fpm(dev, dev->hmc_fn_id);
    if (status != WARDEL_SUCCESS) {
        return wardel_fail(
            status, "configure_iw_fpm returned error_cde[x%08X]\n",
            wardel_read_register(dev, {WARDEL_CQP_ERROR_CODES.pf, WARDEL_CQP_ERROR_CODES.pf}));
    }
    // The reply to the commit may have replaced counts, so the total is reckoned anew before it
    // sizes the table.
    const uint64_t sds = TotalSds(dev, "") + 1;
    if (sds > dev->fpm_misc.max_sds) return WARDEL_BAD_SIZE;
    status = AllocateSdTable(dev, hmc, sds, 1);
    return status == WARDEL_SUCCESS
               ? status
               : wardel_fail(status, "%s: failed to allocate memory for sd_entry buffer\n",
                             __func__);
}

// Either query refuses a missing description, so after success the lookup below cannot give null.
wardel_status wardel_sc_init_iw_hmc(wardel_sc_dev* dev, uint8_t hmc_fn_id) {
    if (!wardel_is_hmc_function(dev, hmc_fn_id)) return WARDEL_BAD_HMC_FUNCTION;
    wardel_log(dev, WARDEL_LOG_HMC, "hmc_fn_id %u, dev->hmc_fn_id %u\n", hmc_fn_id, dev->hmc_fn_id);
    const wardel_status status =
        hmc_fn_id == dev->hmc_fn_id ? QueryOwnFunction(dev) : QueryVirtualFunction(dev, hmc_fn_id);
    if (status != WARDEL_SUCCESS) return status;
    wardel_hmc_obj_info* objects = wardel_hmc_info_by_fn(dev, hmc_fn_id)->objects;
    // These must follow the query, whose parse may have made a size for types 8 and 10 out of bits
    // of their block size.
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type) {
        if (kFixedSizes[type] != 0) objects[type].size = kFixedSizes[type];
    }
    // The parse of the query skips this type, so its limit has to come from here.
    objects[kUnreportedType].max_count = 1;
    return WARDEL_SUCCESS;
}

// Expects the counts to be chosen already. The one commit buffer of the device serves virtual
// functions as well, so two commits must not overlap.
wardel_status wardel_sc_configure_iw_fpm(wardel_sc_dev* dev, uint8_t hmc_fn_id) {
    if (!wardel_is_hmc_function(dev, hmc_fn_id)) return WARDEL_BAD_HMC_FUNCTION;
    wardel_hmc_info* hmc = wardel_hmc_info_by_fn(dev, hmc_fn_id);
    if (hmc == nullptr || hmc->signature != WARDEL_HMC_SIGNATURE) return WARDEL_BAD_POINTER;
    const wardel_dma_mem buffer = {dev->fpm_commit, dev->fpm_commit_physical,
                                   WARDEL_FPM_BUFFER_BYTES};
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type)
        wardel_write_qword(buffer.address, 8 * type, hmc->objects[type].count);
    // Overwrites the count of 1 just stored for type 5. If the reply has zero there as well, the
    // description keeps its own count.
    wardel_write_qword(buffer.address, 8 * kUnreportedType, 0);
    wardel_status status = wardel_sc_commit_fpm_values(dev->cqp, 0, hmc_fn_id, &buffer, true,
                                                       WaitBy(hmc_fn_id == dev->hmc_fn_id));
    if (status != WARDEL_SUCCESS) return status;
    status = wardel_sc_parse_fpm_commit_buf(buffer.address, hmc->objects);
    wardel_dump_buffer(dev, WARDEL_LOG_HMC, "COMMIT FPM BUFFER", buffer.address,
                       WARDEL_FPM_BUFFER_BYTES);
    return status;
}

// Fills the description type by type, so after a failure it can be partly new and is not fit for
// use.
wardel_status wardel_sc_parse_fpm_query_buf(const void* buffer, wardel_hmc_info* hmc,
                                            wardel_fpm_misc* misc) {
    uint64_t q[WARDEL_FPM_BUFFER_BYTES / 8];
    for (uint32_t i = 0; i < std::size(q); ++i) q[i] = wardel_qword(buffer, i);
    hmc->first_sd_index = GetBits(q[0], QUERY0_FIRST_SD);
    misc->max_sds = GetBits(q[0], QUERY0_MAX_SDS);
    misc->block_size_8 = GetBits(q[8], QUERY_BLOCK_SIZE);
    misc->block_size_10 = GetBits(q[10], QUERY_BLOCK_SIZE);
    misc->hash_multiplier = GetBits(q[15], QUERY15_HASH_MULTIPLIER);
    misc->timer_buckets = GetBits(q[15], QUERY15_TIMER_BUCKETS);
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type) {
        if (type == kUnreportedType) continue;
        // Row 0 holds the SD limits, so types 0 to 4 sit one row after their number. Type 5 has no
        // row, and from type 6 on row and number agree.
        const uint64_t row = q[type < kUnreportedType ? type + 1 : type],
                       exponent = GetBits(row, QUERY_SIZE_EXPONENT);
        // A shift by 64 or more is undefined, so such an exponent is refused unless a fixed size
        // can replace it. An exponent of 9 gives 512 bytes.
        if (exponent >= 64 && kFixedSizes[type] == 0) return WARDEL_BAD_SIZE;
        hmc->objects[type].max_count = GetBits(row, type == 0   ? Bits(18, 0)
                                                    : type == 1 ? Bits(17, 0)
                                                                : Bits(31, 0));
        hmc->objects[type].size = exponent < 64 ? uint64_t{1} << exponent : kFixedSizes[type];
    }
    return WARDEL_SUCCESS;
}

// A row of 0x00000003'00000040 gives base 1536 and count 64. A lower half of zero leaves the count
// as it was.
wardel_status wardel_sc_parse_fpm_commit_buf(const void* buffer, wardel_hmc_obj_info* objects) {
    for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type) {
        const uint64_t row = wardel_qword(buffer, type);
        objects[type].base = GetBits(row, COMMIT_BASE) * COMMIT_BASE_UNIT;
        if (const auto count = static_cast<uint32_t>(row); count != 0) objects[type].count = count;
    }
    return WARDEL_SUCCESS;
}

// The buffer receives the reply and must stay in place until the command is done; after
// WARDEL_NO_WAIT, wardel_sc_query_fpm_values_done waits for that.
wardel_status wardel_sc_query_fpm_values(wardel_sc_cqp* cqp, uint64_t scratch, uint8_t hmc_fn_id,
                                         const wardel_dma_mem* buffer, bool post,
                                         WARDEL_WAIT wait) {
    return Run(cqp, WARDEL_CQP_QUERY_FPM, "QUERY_FPM WQE", {{0, 0, hmc_fn_id, 0, buffer->physical}},
               scratch, post, wait, kPolls);
}

// The buffer works both ways: counts go in by type, and bases with counts come back in the same
// rows.
wardel_status wardel_sc_commit_fpm_values(wardel_sc_cqp* cqp, uint64_t scratch, uint8_t hmc_fn_id,
                                          const wardel_dma_mem* buffer, bool post,
                                          WARDEL_WAIT wait) {
    return Run(cqp, WARDEL_CQP_COMMIT_FPM, "COMMIT_FPM_VALUES WQE",
               {{0, 0, hmc_fn_id, 0, buffer->physical}}, scratch, post, wait, kPolls);
}

wardel_status wardel_sc_query_fpm_values_done(wardel_sc_cqp* cqp) {
    return wardel_sc_poll_for_cqp_op_done(cqp, WARDEL_CQP_QUERY_FPM, nullptr);
}

wardel_status wardel_sc_commit_fpm_values_done(wardel_sc_cqp* cqp) {
    return wardel_sc_poll_for_cqp_op_done(cqp, WARDEL_CQP_COMMIT_FPM, nullptr);
}

// Does not wait itself; wardel_sc_manage_hmc_pm_func_table_done does.
wardel_status wardel_sc_manage_hmc_pm_func_table(wardel_sc_cqp* cqp, uint64_t scratch,
                                                 uint32_t vf_index, bool free, bool post) {
    // The field has seven bits and could hold 127, but 126 is the last index accepted.
    if (vf_index > kLastVfIndex) return WARDEL_BAD_VF_INDEX;
    const wardel_command_words words = {
        {0, 0, 0, wardel_pack({{HEADER_VF_INDEX, vf_index}, {HEADER_FREE, free}})}};
    return wardel_cqp_submit(cqp, WARDEL_CQP_MANAGE_HMC_FUNCTION, "MANAGE_HMC_PM_FUNC_TABLE WQE",
                             words, scratch, post);
}

wardel_status wardel_sc_manage_hmc_pm_func_table_done(wardel_sc_cqp* cqp) {
    return wardel_sc_poll_for_cqp_op_done(cqp, WARDEL_CQP_MANAGE_HMC_FUNCTION, nullptr);
}

wardel_status wardel_sc_set_hmc_resource_profile(wardel_sc_cqp* cqp, uint64_t scratch,
                                                 uint8_t profile, uint8_t vf_count, bool post,
                                                 bool poll_registers) {
    const wardel_command_words words = {
        {0, 0, wardel_pack({{WORD2_PROFILE, profile}, {WORD2_VF_COUNT, vf_count}})}};
    // When registers are polled, the limit is ten times that of a query or commit.
    return Run(cqp, WARDEL_CQP_SET_HMC_PROFILE, nullptr, words, scratch, post,
               WaitBy(poll_registers), kProfilePolls);
}

wardel_status wardel_sc_static_hmc_pages_allocated(wardel_sc_cqp* cqp, uint64_t scratch,
                                                   uint8_t hmc_fn_id, bool post,
                                                   bool poll_registers) {
    const wardel_command_words words = {{0, 0, wardel_field(WORD2_FUNCTION, hmc_fn_id)}};
    return Run(cqp, WARDEL_CQP_STATIC_PAGES_ALLOCATED, "SHMC_PAGES_ALLOCATED WQE", words, scratch,
               post, WaitBy(poll_registers), kStaticPagesPolls);
}

// A count above WARDEL_SDS_PER_UPDATE is cut without an error, so longer lists have to be split by
// the caller, as wardel_hmc_sd_grp does. Of 5 entries, 0 to 2 go into the command, 3 and 4 into
// the buffer.
wardel_status wardel_sc_cqp_update_pe_sds(wardel_sc_cqp* cqp, const wardel_sd_update* update,
                                          uint64_t scratch) {
    const uint32_t count = std::min(update->count, WARDEL_SDS_PER_UPDATE),
                   inside = std::min(count, kSdsInCommand), outside = count - inside;
    wardel_command_words words;
    for (uint32_t i = 0; i < inside; ++i) {
        // Entry 0 takes words 0 and 1, entry 1 words 4 and 5, entry 2 words 6 and 7. Entry 0 alone
        // goes without SD_ENTRY_VALID.
        uint64_t* pair = &words.q[i == 0 ? 0 : 2 * i + 2];
        pair[0] = static_cast<uint32_t>(update->entries[i].command) |
                  wardel_field(SD_ENTRY_VALID, i != 0);
        pair[1] = update->entries[i].data;
    }
    // The function shares this word with the address, so the low six bits of the buffer's address
    // must be clear.
    words.q[2] = (outside != 0 ? cqp->sd_buffer.physical : 0) |
                 wardel_field(WORD2_FUNCTION, update->hmc_fn_id);
    words.header() = outside;
    // With the ring full an earlier command may still need the buffer.
    if (outside != 0 && !wardel_cqp_ring_full(cqp)) {
        // Must come before the submit, since the command points at this buffer.
        brenq_copy_memory(cqp->sd_buffer.address, &update->entries[inside],
                          outside * sizeof(wardel_sd_command), BRENQ_HOST_TO_DMA);
    }
    return wardel_cqp_submit(cqp, WARDEL_CQP_UPDATE_SDS, "UPDATE_PE_SDS WQE", words, scratch,
                             false);
}

// Success says only that the command was posted, not that the engine has carried it out.
wardel_status wardel_update_pe_sds(wardel_sc_dev* dev, const wardel_sd_update* update,
                                   uint64_t scratch) {
    const wardel_status status = wardel_sc_cqp_update_pe_sds(dev->cqp, update, scratch);
    return status == WARDEL_SUCCESS ? wardel_sc_cqp_post_sq(dev->cqp) : status;
}

// Here success also covers the polling, so callers can go on to steps that depend on the SDs.
wardel_status wardel_update_sds_by_registers(wardel_sc_dev* dev, const wardel_sd_update* update) {
    const wardel_status status = wardel_sc_cqp_update_pe_sds(dev->cqp, update, 0);
    return status == WARDEL_SUCCESS ? wardel_cqp_post_and_poll(dev->cqp, true, kPolls) : status;
}

#include "module5/rdma/wardel_cqp.h"

#include <bit>
#include <iterator>

#include "module5/hardware/brenq_osdep.h"
#include "module5/rdma/wardel_cq.h"
#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_fpm.h"
#include "vek/os.h"

namespace {

constexpr wardel_register CONTEXT_HIGH = {0x8200, 0x9800};
constexpr wardel_register CONTEXT_LOW = {0x8180, 0xAC00};  // the engine acts on this half
constexpr wardel_register READY = {0x8100, 0xB800};
constexpr wardel_register DOORBELL = {0x8000, 0xBC00};
constexpr wardel_register TAIL = {0x8080, 0xA000};
constexpr BIT_FIELD TAIL_ERROR = Bits(31, 31);
constexpr BIT_FIELD TAIL_INDEX = Bits(10, 0);
constexpr BIT_FIELD ERROR_CODES_MAJOR = Bits(31, 16);
constexpr BIT_FIELD ERROR_CODES_MINOR = Bits(15, 0);

constexpr BIT_FIELD CONTEXT0_VERSION = Bits(31, 24);
constexpr BIT_FIELD CONTEXT0_SQ_SIZE = Bits(11, 8);
constexpr BIT_FIELD CONTEXT0_NO_PF_PDUS = Bits(1, 1);
constexpr BIT_FIELD CONTEXT2_VF_COUNT = Bits(37, 32);
constexpr BIT_FIELD CONTEXT2_HMC_PROFILE = Bits(2, 0);

constexpr uint32_t kSmallestRing = 4, kLargestRing = 2048;
constexpr uint32_t kSdBufferBytes = 128, kSdBufferAlignment = 256;
constexpr uint32_t kPolls = 100'001, kPollIntervalUs = 10;

struct PRESET {
    uint32_t Offsets[3];  // all are read before any is written
    uint32_t Cleared;
    uint32_t Set;
};

constexpr PRESET kPresets[] = {
    {{0x1E'4640}, 0, 0x8},
    {{0x1E'2400}, 0xFF4, 0xA},
    {{0x1E'4580}, 0xFFFF, 0xFFFF},
    {{0x1E'4600}, 0xFFFF, 0x7FFF},
    {{0xAC580, 0xAC480, 0xAC830}, 0xF'FFFF, 0x800},
    {{0xAC6A0, 0xAC5A0, 0xAC834}, 0xF'FFFF, 0x200},
    {{0x1C'0980}, 0xFF, 0xFF},
};

void WriteContext(wardel_sc_cqp* cqp, bool disable_pf_pdus) {
    const uint64_t context[WARDEL_CQP_CONTEXT_BYTES / 8] = {
        wardel_field(CONTEXT0_VERSION, cqp->version) |
            wardel_field(CONTEXT0_SQ_SIZE, cqp->encoded_sq_size) |
            wardel_field(CONTEXT0_NO_PF_PDUS, disable_pf_pdus),
        cqp->sq_physical,
        wardel_field(CONTEXT2_VF_COUNT, cqp->vf_count) |
            wardel_field(CONTEXT2_HMC_PROFILE, cqp->hmc_profile),
        reinterpret_cast<uintptr_t>(cqp),
    };
    for (uint32_t i = 0; i < std::size(context); ++i)
        wardel_write_qword(cqp->context, 8 * i, context[i]);
}

void HandOverContext(const wardel_sc_dev* dev, uint64_t address) {
    wardel_write_register(dev, CONTEXT_HIGH, static_cast<uint32_t>(address >> 32));
    wardel_write_register(dev, CONTEXT_LOW, static_cast<uint32_t>(address));
}

}  // namespace

wardel_status wardel_sc_cqp_init(wardel_sc_cqp* cqp, const wardel_cqp_init_info* info) {
    const uint32_t size = info->sq_size;
    if (!std::has_single_bit(size) || size < kSmallestRing || size > kLargestRing)
        return WARDEL_BAD_SIZE;
    *cqp = {
        .signature = WARDEL_QP_SIGNATURE,
        .size = WARDEL_CQP_RECORD_BYTES,
        .sq_physical = info->sq_physical,
        .context_physical = info->context_physical,
        .dev = info->dev,
        .process_sds = nullptr,
        .sd_buffer = {},
        .ring = {0, 0, size},
        .sq = info->sq,
        .context = info->context,
        .scratch = info->scratch,
        .sq_size = size,
        .encoded_sq_size = wardel_get_encoded_wqe_size(size, true),
        .version = info->version,
        .polarity = 0,
        .hmc_profile = info->hmc_profile,
        .vf_count = info->vf_count,
    };
    cqp->dev->cqp = cqp;
    wardel_log(
        cqp->dev, WARDEL_LOG_QUEUES,
        "%s: sq_size[%04d] hw_sq_size[%04d] sq_base[%p] sq_pa[%llxh] cqp[%p] polarity[x%04X]\n",
        __func__, size, cqp->encoded_sq_size, cqp->sq,
        static_cast<unsigned long long>(cqp->sq_physical), static_cast<void*>(cqp), cqp->polarity);
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_cqp_create(wardel_sc_cqp* cqp, bool disable_pf_pdus, uint16_t* major_error,
                                   uint16_t* minor_error) {
    wardel_sc_dev* dev = cqp->dev;
    const wardel_status status =
        wardel_alloc_dma_mem(dev->hw, &cqp->sd_buffer, kSdBufferBytes, kSdBufferAlignment);
    if (status != WARDEL_SUCCESS) return status;
    WriteContext(cqp, disable_pf_pdus);
    HandOverContext(dev, cqp->context_physical);
    if (!VekPoll(POLL_ORDER::PAUSE_THEN_READ, kPolls, kPollIntervalUs,
                 [&] { return wardel_read_register(dev, READY) != 0; })) {
        (void)wardel_free_dma_mem(dev->hw, &cqp->sd_buffer);
        const uint32_t codes = wardel_read_register(dev, WARDEL_CQP_ERROR_CODES);
        *major_error = GetBits(codes, ERROR_CODES_MAJOR);
        *minor_error = GetBits(codes, ERROR_CODES_MINOR);
        return WARDEL_TIMEOUT;
    }
    cqp->process_sds = wardel_update_sds_by_registers;
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_cqp_destroy(wardel_sc_cqp* cqp) {
    wardel_sc_dev* dev = cqp->dev;
    HandOverContext(dev, 0);
    const bool down = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kPolls, kPollIntervalUs,
                              [&] { return wardel_read_register(dev, READY) == 0; });
    (void)wardel_free_dma_mem(dev->hw, &cqp->sd_buffer);
    return down ? WARDEL_SUCCESS : WARDEL_TIMEOUT;
}

bool wardel_is_cqp(const wardel_sc_cqp* cqp) {
    return cqp != nullptr && cqp->signature == WARDEL_QP_SIGNATURE && cqp->sq != nullptr &&
           wardel_is_device(cqp->dev);
}

bool wardel_cqp_ring_full(const wardel_sc_cqp* cqp) { return cqp->ring.room() == 0; }

void* wardel_sc_cqp_get_next_send_wqe(wardel_sc_cqp* cqp, uint64_t scratch) {
    wardel_ring& ring = cqp->ring;
    if (wardel_cqp_ring_full(cqp)) {
        wardel_log(cqp->dev, WARDEL_LOG_QUEUES, "%s: ring is full head %x tail %x size %x\n",
                   __func__, ring.head, ring.tail, ring.size);
        return nullptr;
    }
    const uint32_t slot = ring.head;
    ring.head = ring.after(slot);
    if (slot == 0) cqp->polarity ^= 1;
    cqp->scratch[slot] = scratch;
    void* wqe = wardel_at(cqp->sq, slot * WARDEL_CQP_WQE_BYTES);
    brenq_set_memory(wqe, 0, WARDEL_CQP_WQE_BYTES, BRENQ_DMA_MEMORY);
    return wqe;
}

wardel_status wardel_sc_cqp_post_sq(wardel_sc_cqp* cqp) {
    wardel_write_register(cqp->dev, DOORBELL, cqp->ring.head);
    wardel_log(cqp->dev, WARDEL_LOG_QUEUES, "%s: HEAD_TAIL[%04d,%04d,%04d]\n", __func__,
               cqp->ring.head, cqp->ring.tail, cqp->ring.size);
    return WARDEL_SUCCESS;
}

wardel_status wardel_cqp_submit(wardel_sc_cqp* cqp, WARDEL_CQP_OPCODE opcode, const char* label,
                                const wardel_command_words& words, uint64_t scratch, bool post) {
    void* wqe = wardel_sc_cqp_get_next_send_wqe(cqp, scratch);
    if (wqe == nullptr) return WARDEL_RING_FULL;
    for (uint32_t i = 0; i < std::size(words.q); ++i) {
        if (i != WARDEL_HEADER && words.q[i] != 0) wardel_write_qword(wqe, 8 * i, words.q[i]);
    }
    wardel_write_wqe_header(wqe, words.q[WARDEL_HEADER] |
                                     wardel_field(WARDEL_HEADER_OPCODE, opcode) |
                                     wardel_field(WARDEL_HEADER_VALID, cqp->polarity));
    if (label != nullptr)
        wardel_dump_buffer(cqp->dev, WARDEL_LOG_QUEUES, label, wqe, WARDEL_CQP_WQE_BYTES);
    return post ? wardel_sc_cqp_post_sq(cqp) : WARDEL_SUCCESS;
}

wardel_status wardel_sc_poll_for_cqp_op_done(wardel_sc_cqp* cqp, uint8_t opcode,
                                             wardel_cqp_compl_info* info) {
    if (cqp->dev->ccq == nullptr) return WARDEL_BAD_POINTER;
    for (uint32_t attempt = 0; attempt < kPolls; ++attempt) {
        wardel_cqp_compl_info entry{};
        if (wardel_sc_ccq_get_cqe_info(cqp->dev->ccq, &entry) != WARDEL_SUCCESS) {
            VekDelayMicroseconds(kPollIntervalUs);
        } else if (entry.error || entry.opcode == opcode) {
            if (info != nullptr) *info = entry;
            return entry.error ? WARDEL_ENGINE_ERROR : WARDEL_SUCCESS;
        } else {
            wardel_log(cqp->dev, WARDEL_LOG_QUEUES,
                       "%s: opcode mismatch for my op code 0x%x, returned opcode %x\n", __func__,
                       opcode, entry.opcode);
        }
    }
    return WARDEL_TIMEOUT;
}

void wardel_read_cqp_tail(const wardel_sc_cqp* cqp, uint32_t* raw, uint32_t* tail,
                          uint32_t* error) {
    *raw = wardel_read_register(cqp->dev, TAIL);
    *tail = GetBits(*raw, TAIL_INDEX);
    *error = GetBits(*raw, TAIL_ERROR);
}

wardel_status wardel_cqp_poll_registers(wardel_sc_cqp* cqp, uint32_t tail, uint32_t count) {
    for (uint32_t poll = 0; poll < count; ++poll) {
        uint32_t raw, now, error;
        wardel_read_cqp_tail(cqp, &raw, &now, &error);
        if (error != 0) {
            wardel_read_register(cqp->dev, WARDEL_CQP_ERROR_CODES);
            return WARDEL_ENGINE_ERROR;
        }
        if (now != tail) {
            cqp->ring.tail = cqp->ring.after(cqp->ring.tail);
            return WARDEL_SUCCESS;
        }
        VekDelayMicroseconds(kPollIntervalUs);
    }
    return WARDEL_TIMEOUT;
}

wardel_status wardel_cqp_post_and_poll(wardel_sc_cqp* cqp, bool post, uint32_t polls) {
    uint32_t raw, tail, error;
    wardel_read_cqp_tail(cqp, &raw, &tail, &error);
    if (error != 0) return WARDEL_ENGINE_ERROR;
    if (!post) return WARDEL_SUCCESS;
    const wardel_status status = wardel_sc_cqp_post_sq(cqp);
    return status == WARDEL_SUCCESS && polls != 0 ? wardel_cqp_poll_registers(cqp, tail, polls)
                                                  : status;
}

uint8_t wardel_get_encoded_wqe_size(uint32_t size, bool for_cqp) {
    return (for_cqp ? 1 : 0) +
           (size < kSmallestRing ? 0 : std::bit_width(size / kSmallestRing) - 1);
}

void wardel_sc_preset_pe_registers(wardel_sc_dev* dev) {
    for (const PRESET& preset : kPresets) {
        uint32_t values[std::size(PRESET{}.Offsets)], count = 0;
        for (const uint32_t offset : preset.Offsets) {
            if (offset != 0) values[count++] = wardel_read_register(dev, {offset, offset});
        }
        for (uint32_t i = 0; i < count; ++i) {
            wardel_write_register(dev, {preset.Offsets[i], preset.Offsets[i]},
                                  (values[i] & ~preset.Cleared) | preset.Set);
        }
    }
}

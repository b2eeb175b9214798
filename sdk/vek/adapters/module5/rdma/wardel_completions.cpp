#include "module5/rdma/wardel_completions.h"

namespace {

constexpr BIT_FIELD ARM_SEQUENCE = Bits(17, 16);
constexpr BIT_FIELD ARM_NEXT = Bits(14, 14);
constexpr BIT_FIELD ARM_KEPT = Bits(13, 0);

constexpr BIT_FIELD ENTRY0_VALUE8 = Bits(39, 32);
constexpr uint32_t ENTRY_CONTEXT = 1;
constexpr BIT_FIELD ENTRY2_QP_ID = Bits(49, 32);
constexpr BIT_FIELD HEADER_OF_SQ = Bits(62, 62);
constexpr BIT_FIELD HEADER_SQ_OPCODE = Bits(61, 56);
constexpr BIT_FIELD HEADER_ERROR = Bits(55, 55);
constexpr BIT_FIELD HEADER_FLAG54 = Bits(54, 54);
constexpr BIT_FIELD HEADER_IMMEDIATE = Bits(53, 53);
constexpr BIT_FIELD HEADER_SHARED_QUEUE = Bits(52, 52);
constexpr BIT_FIELD HEADER_FLAG51 = Bits(51, 51);
constexpr BIT_FIELD HEADER_WQE_INDEX = Bits(45, 32);  // in quanta, for the RQ too
constexpr BIT_FIELD HEADER_MAJOR = Bits(23, 16);
constexpr BIT_FIELD HEADER_MINOR = Bits(7, 0);

constexpr wardel_cq_user_ops kOperations = {wardel_cq_arm, wardel_cq_poll, wardel_cq_release,
                                            wardel_cq_purge_queue};

struct ENTRY {
    uint64_t q[WARDEL_HEADER + 1];
    uint64_t Field(BIT_FIELD of_header) const { return GetBits(q[WARDEL_HEADER], of_header); }
};

bool IsCq(const cq_uk* cq) {
    return cq != nullptr && cq->signature == WARDEL_CQ_SIGNATURE && cq->entries != nullptr;
}

void DescribeReceive(const ENTRY& entry, uint64_t wr_id, wardel_completion* completion) {
    completion->wr_id = wr_id;
    completion->opcode = WARDEL_RQ_RECEIVE;
    completion->immediate_valid = entry.Field(HEADER_IMMEDIATE) != 0;
    completion->immediate = completion->immediate_valid ? static_cast<uint32_t>(entry.q[2]) : 0;
    completion->bytes = static_cast<uint32_t>(entry.q[0]);
}

bool CompleteSharedReceive(const ENTRY& entry, wardel_completion* completion) {
    const uint64_t wqe = entry.q[ENTRY_CONTEXT];
    if (wqe == 0) return false;
    auto* queue =
        reinterpret_cast<wardel_shared_rq*>(wardel_qword(reinterpret_cast<const void*>(wqe), 2));
    if (queue == nullptr || queue->signature != WARDEL_SRQ_SIGNATURE) return false;
    const uint64_t position = (wqe - reinterpret_cast<uintptr_t>(queue->wqes)) / queue->wqe_bytes;
    if (position >= queue->ring.size) return false;
    DescribeReceive(entry, queue->wr_ids[position], completion);
    queue->in_use[position] = false;
    queue->ring.tail = queue->ring.after(queue->ring.tail);
    return true;
}

bool CompleteReceive(const ENTRY& entry, qp_uk* qp, wardel_completion* completion) {
    wardel_ring& ring = qp->rq_ring;
    if (qp->rq_slot_qwords == 0 || (completion->error && ring.tail == ring.head)) return false;
    const uint32_t slot = completion->error ? ring.tail
                                            : entry.Field(HEADER_WQE_INDEX) *
                                                  (WARDEL_QUANTUM_BYTES / 8) / qp->rq_slot_qwords;
    if (slot >= ring.size) return false;
    DescribeReceive(entry, qp->params.rq_wr_ids[slot], completion);
    ring.tail = ring.after(slot);
    return true;
}

// Moves the tail behind that WQE, and returns its header.
uint64_t PassWqe(qp_uk* qp, uint32_t index) {
    const uint64_t header =
        wardel_qword(wardel_at(qp->params.sq, index * WARDEL_QUANTUM_BYTES), WARDEL_HEADER);
    qp->sq_ring.tail = qp->sq_ring.after(index, wardel_wqe_quanta(header));
    return header;
}

bool CompleteSend(const ENTRY& entry, qp_uk* qp, wardel_completion* completion) {
    const uint32_t index = entry.Field(HEADER_WQE_INDEX);
    if (index >= qp->sq_ring.size) return false;
    completion->wr_id = qp->params.sq_wr_ids[index];
    completion->opcode = entry.Field(HEADER_SQ_OPCODE);
    PassWqe(qp, index);
    return true;
}

bool FlushSend(qp_uk* qp, wardel_completion* completion) {
    for (uint32_t passed = 0; passed < qp->sq_ring.size && qp->sq_ring.tail != qp->sq_ring.head;
         ++passed) {
        const uint32_t index = qp->sq_ring.tail;
        const uint8_t opcode = GetBits(PassWqe(qp, index), WARDEL_HEADER_OPCODE);
        if (opcode == WARDEL_SQ_NOP) continue;
        completion->wr_id = qp->params.sq_wr_ids[index];
        completion->opcode = opcode;
        return true;
    }
    return false;
}

// *ring: that of the queue pair which the entry is about.
bool Complete(const ENTRY& entry, wardel_completion* completion, const wardel_ring** ring) {
    completion->status = completion->error = entry.Field(HEADER_ERROR) != 0;
    if (completion->error) {
        completion->major_error = entry.Field(HEADER_MAJOR);
        completion->minor_error = entry.Field(HEADER_MINOR);
    }
    completion->flag51 = entry.Field(HEADER_FLAG51) != 0;
    completion->flag54 = entry.Field(HEADER_FLAG54) != 0;
    completion->of_shared_queue = entry.Field(HEADER_SHARED_QUEUE) != 0;
    completion->value8 = GetBits(entry.q[0], ENTRY0_VALUE8);
    completion->qp_id = GetBits(entry.q[2], ENTRY2_QP_ID);
    if (completion->of_shared_queue) return CompleteSharedReceive(entry, completion);

    auto* qp = reinterpret_cast<qp_uk*>(entry.q[ENTRY_CONTEXT]);
    if (qp == nullptr || qp->signature != WARDEL_QP_SIGNATURE) return false;
    completion->qp = qp;
    const bool of_sq = entry.Field(HEADER_OF_SQ) != 0;
    *ring = of_sq ? &qp->sq_ring : &qp->rq_ring;
    if (!of_sq) return CompleteReceive(entry, qp, completion);
    return completion->error ? FlushSend(qp, completion) : CompleteSend(entry, qp, completion);
}

void Release(cq_uk* cq, uint32_t count) {
    cq->ring.tail = cq->ring.after(cq->ring.tail, count);
    wardel_write_qword(cq->shadow, 0, cq->ring.head);
}

}  // namespace

wardel_status wardel_cq_user_init(cq_uk* cq, const wardel_cq_user_params* params) {
    if (params->cq_size == 0 || params->cq_size > WARDEL_LARGEST_CQ) return WARDEL_BAD_SIZE;
    *cq = {WARDEL_CQ_SIGNATURE,  params->entries, params->doorbell,        params->shadow,
           params->cq_id,        params->cq_size, {0, 0, params->cq_size}, 1,
           params->wide_entries, kOperations};
    return WARDEL_SUCCESS;
}

uint64_t wardel_next_arm_word(uint64_t before, bool next, bool solicited) {
    return wardel_field(ARM_SEQUENCE, GetBits(before, ARM_SEQUENCE) + 1) |
           wardel_field(WARDEL_ARM_SOLICITED, solicited) | wardel_field(ARM_NEXT, next) |
           GetBits(before, ARM_KEPT);
}

wardel_status wardel_cq_arm(cq_uk* cq, uint32_t type) {
    if (!IsCq(cq)) return WARDEL_BAD_POINTER;
    wardel_write_qword(
        cq->shadow, 8 * WARDEL_ARM_WORD,
        wardel_next_arm_word(wardel_qword(cq->shadow, WARDEL_ARM_WORD), type == 0, true));
    wardel_write_dword(cq->doorbell, 0, cq->cq_id);
    return WARDEL_SUCCESS;
}

wardel_status wardel_cq_poll(cq_uk* cq, wardel_completion* completion, bool advance) {
    void* place = wardel_cq_entry(cq, cq->ring.head);
    ENTRY entry;
    entry.q[WARDEL_HEADER] = wardel_qword(place, WARDEL_HEADER);
    if (entry.Field(WARDEL_HEADER_VALID) != cq->polarity) return WARDEL_NO_ENTRY;
    for (uint32_t i = 0; i < WARDEL_HEADER; ++i) entry.q[i] = wardel_qword(place, i);

    const wardel_ring* ring = nullptr;
    const bool good = Complete(entry, completion, &ring);
    if (good && completion->error && ring != nullptr && ring->head != ring->tail) {
        wardel_write_wqe_header(place,
                                PutBits(entry.q[WARDEL_HEADER], HEADER_WQE_INDEX, ring->tail));
        return WARDEL_SUCCESS;
    }
    const bool full = cq->ring.room() == 0;
    if (!full) {
        cq->ring.head = cq->ring.after(cq->ring.head);
        if (cq->ring.head == 0) cq->polarity ^= 1;
    }
    if (advance) Release(cq, 1);
    return !good ? WARDEL_BAD_COMPLETION : full ? WARDEL_RING_FULL : WARDEL_SUCCESS;
}

wardel_status wardel_cq_release(cq_uk* cq, uint8_t count) {
    if (!IsCq(cq)) return WARDEL_BAD_POINTER;
    Release(cq, count);
    return WARDEL_SUCCESS;
}

wardel_status wardel_cq_purge_queue(const void* queue, cq_uk* cq) {
    if (!IsCq(cq)) return WARDEL_BAD_POINTER;
    uint8_t polarity = cq->polarity;
    for (uint32_t index = cq->ring.head;;) {
        void* entry = wardel_cq_entry(cq, index);
        if (GetBits(wardel_qword(entry, WARDEL_HEADER), WARDEL_HEADER_VALID) != polarity)
            return WARDEL_SUCCESS;
        if (wardel_qword(entry, ENTRY_CONTEXT) == reinterpret_cast<uintptr_t>(queue))
            wardel_write_qword(entry, 8 * ENTRY_CONTEXT, 0);
        index = cq->ring.after(index);
        if (index == 0) polarity ^= 1;
    }
}

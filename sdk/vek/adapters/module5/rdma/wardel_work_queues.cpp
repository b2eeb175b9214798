#include "module5/rdma/wardel_work_queues.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "module5/hardware/brenq_osdep.h"

namespace {

constexpr BIT_FIELD HEADER_INLINE = Bits(57, 57);
constexpr BIT_FIELD HEADER_PUSH = Bits(56, 56);
constexpr BIT_FIELD HEADER_INLINE_LENGTH = Bits(54, 48);
constexpr BIT_FIELD HEADER_BIND_VIRTUAL = Bits(53, 53);
constexpr BIT_FIELD HEADER_BIND_WRITES = Bits(51, 51);
constexpr BIT_FIELD HEADER_BIND_READS = Bits(50, 50);
constexpr BIT_FIELD HEADER_MORE_FRAGMENTS = Bits(40, 38);
constexpr BIT_FIELD SHADOW_SQ_TAIL = Bits(13, 0);
constexpr BIT_FIELD PUSH_LINE = Bits(31, 20);

constexpr uint32_t kLineQuanta = 4;      // no WQE crosses a line of 128 bytes
constexpr uint32_t kFragmentBytes = 16;  // also the room for inline data in the first quantum
constexpr uint32_t kMostFragments = 7, kLongestInline = 112;
constexpr uint32_t kSmallestQueue = 4, kMostQuanta = 16'384;
constexpr uint64_t kLongestWrite = 0x7FC0'0000;

std::atomic<uint32_t> filler_counter = 0x5555;

constexpr wardel_qp_user_ops kOperations = {
    wardel_qp_post,    wardel_qp_push_doorbell, wardel_qp_rdma_write,  wardel_qp_rdma_read,
    wardel_qp_send,    wardel_qp_inline_write,  wardel_qp_inline_send, wardel_qp_stag_invalidate,
    wardel_qp_mw_bind, wardel_qp_post_receive,  wardel_qp_nop,
};

void* Quantum(const qp_uk* qp, uint32_t index) {
    return wardel_at(qp->params.sq, index * WARDEL_QUANTUM_BYTES);
}

// So that the engine does not take what lies there for a new WQE. Quantum 0 belongs to the next
// pass.
void Invalidate(const qp_uk* qp, uint32_t index) {
    wardel_write_wqe_header(
        Quantum(qp, index),
        wardel_field(WARDEL_HEADER_VALID, index == 0 ? qp->sq_polarity : !qp->sq_polarity));
}

// Returns what the header says of them.
uint64_t PutFragments(void* wqe, const wardel_fragment* fragments, uint32_t count) {
    const wardel_fragment empty{};
    wardel_put_fragment(wqe, 0, count != 0 ? fragments : &empty);
    for (uint32_t i = 1; i < count; ++i)
        wardel_put_fragment(wqe, kFragmentBytes * (i + 1), &fragments[i]);
    return wardel_field(HEADER_MORE_FRAGMENTS, count != 0 ? count - 1 : 0);
}

uint64_t Header(const wardel_sq_request* request, uint8_t opcode, uint32_t value) {
    return value | wardel_field(WARDEL_HEADER_OPCODE, opcode) |
           wardel_field(WARDEL_HEADER_READ_FENCE, request->read_fence) |
           wardel_field(WARDEL_HEADER_LOCAL_FENCE, request->local_fence) |
           wardel_field(WARDEL_HEADER_SIGNALLED, request->signalled);
}

void* Begin(qp_uk* qp, uint64_t wr_id, uint32_t size, uint32_t* index) {
    void* wqe = wardel_qp_next_sq_wqe(qp, index, size);
    if (wqe != nullptr) qp->params.sq_wr_ids[*index] = wr_id;
    return wqe;
}

void Finish(qp_uk* qp, void* wqe, uint64_t header, bool post) {
    wardel_write_wqe_header(wqe, header | wardel_field(WARDEL_HEADER_VALID, qp->sq_polarity));
    if (post) wardel_qp_post(qp);
}

wardel_status Submit(qp_uk* qp, uint64_t wr_id, const wardel_fragment* fragments, uint8_t count,
                     uint64_t word, uint64_t header, bool post) {
    uint8_t size;
    const wardel_status status = wardel_sq_wqe_size(count, &size);
    if (status != WARDEL_SUCCESS) return status;
    uint32_t index;
    void* wqe = Begin(qp, wr_id, size, &index);
    if (wqe == nullptr) return WARDEL_NO_ROOM_FOR_REQUEST;
    wardel_write_qword(wqe, 16, word);
    Finish(qp, wqe, header | PutFragments(wqe, fragments, count), post);
    return WARDEL_SUCCESS;
}

// Without `word` quadword 2 stays as it is.
wardel_status SubmitInline(qp_uk* qp, const wardel_sq_request* request, const uint64_t* word,
                           uint64_t header, bool post) {
    const uint32_t length = request->length;
    uint8_t size;
    const wardel_status status = wardel_inline_wqe_size(length, &size);
    if (status != WARDEL_SUCCESS) return status;
    uint32_t index;
    void* wqe = Begin(qp, request->wr_id, size, &index);
    if (wqe == nullptr) return WARDEL_NO_ROOM_FOR_REQUEST;
    if (word != nullptr) wardel_write_qword(wqe, 16, *word);
    const auto* data = static_cast<const uint8_t*>(request->data);
    const uint32_t first = std::min(length, kFragmentBytes), rest = length - first;
    if (first != 0) brenq_copy_memory(wqe, data, first, BRENQ_HOST_TO_DMA);
    if (rest != 0)
        brenq_copy_memory(wardel_at(wqe, WARDEL_QUANTUM_BYTES), data + first, rest,
                          BRENQ_HOST_TO_DMA);

    const bool push = qp->params.push_doorbell != nullptr;
    Finish(qp, wqe,
           header | wardel_field(HEADER_INLINE, 1) | wardel_field(HEADER_INLINE_LENGTH, length) |
               wardel_field(HEADER_PUSH, push),
           post && !push);
    if (push) {
        brenq_copy_memory(
            wardel_at(qp->params.push_area, index % kLineQuanta * WARDEL_QUANTUM_BYTES), wqe,
            WARDEL_QUANTUM_BYTES + rest, BRENQ_DMA_TO_DMA);
        wardel_qp_push_doorbell(qp, index);
    }
    return WARDEL_SUCCESS;
}

uint32_t QuantaForFragments(uint32_t count) { return count / 2 + 1; }
uint32_t QuantaForInline(uint32_t length) {
    return (length + kFragmentBytes + WARDEL_QUANTUM_BYTES - 1) / WARDEL_QUANTUM_BYTES;
}
uint8_t ShiftForFragments(uint32_t count) { return std::bit_width(count / 2); }

}  // namespace

wardel_status wardel_qp_user_init(qp_uk* qp, const wardel_qp_user_params* params) {
    if (params->max_sq_fragments > kMostFragments || params->max_rq_fragments > kMostFragments)
        return WARDEL_TOO_MANY_FRAGMENTS;
    uint8_t sq_shift, rq_shift;
    wardel_status status = wardel_queue_shift(params->sq_size, params->max_sq_fragments, &sq_shift);
    if (status == WARDEL_SUCCESS)
        status = wardel_queue_shift(params->rq_size, params->max_rq_fragments, &rq_shift);
    if (status != WARDEL_SUCCESS) return status;

    const uint32_t quanta = params->sq_size << sq_shift;
    // The SQ begins at its second quantum.
    *qp = {WARDEL_QP_SIGNATURE,
           *params,
           {1, 1, quanta},
           {},
           {1, 0, quanta},
           kOperations,
           qp->no_rq,
           1,
           0,
           0,
           0};
    if (qp->no_rq) {
        qp->params.rq_size = qp->params.max_rq_fragments = 0;
    } else {
        qp->rq_ring.size = params->rq_size;
        qp->rq_shift = rq_shift;
        qp->rq_slot_qwords = WARDEL_QUANTUM_BYTES / 8 << rq_shift;
    }
    return WARDEL_SUCCESS;
}

void wardel_qp_post(qp_uk* qp) {
    const uint64_t tail = GetBits(wardel_qword(qp->params.shadow, 0), SHADOW_SQ_TAIL);
    const uint32_t head = qp->sq_ring.head, mark = qp->post_mark.head;
    const bool among_the_new =
        head > mark ? tail >= mark && tail < head : tail >= mark || tail < head;
    if (tail != head && among_the_new) wardel_write_dword(qp->params.doorbell, 0, qp->params.qp_id);
    qp->post_mark.head = head;
}

void wardel_qp_push_doorbell(qp_uk* qp, uint32_t index) {
    wardel_write_dword(qp->params.push_doorbell, 0,
                       wardel_field(PUSH_LINE, index / kLineQuanta) | qp->params.qp_id);
}

wardel_status wardel_qp_rdma_write(qp_uk* qp, const wardel_sq_request* request, bool post) {
    if (request->fragment_count > qp->params.max_sq_fragments) return WARDEL_TOO_MANY_FRAGMENTS;
    uint64_t total = 0;
    for (uint32_t i = 0; i < request->fragment_count; ++i) total += request->fragments[i].length;
    if (total > kLongestWrite) return WARDEL_MESSAGE_TOO_LONG;
    if (request->remote.stag == 0) return WARDEL_BAD_STAG;
    return Submit(qp, request->wr_id, request->fragments, request->fragment_count,
                  request->remote.address, Header(request, WARDEL_SQ_WRITE, request->remote.stag),
                  post);
}

wardel_status wardel_qp_rdma_read(qp_uk* qp, const wardel_sq_request* request, bool invalidate,
                                  bool post) {
    return Submit(qp, request->wr_id, &request->local, 1, request->remote.address,
                  Header(request, invalidate ? WARDEL_SQ_READ_AND_INVALIDATE : WARDEL_SQ_READ,
                         request->remote.stag),
                  post);
}

wardel_status wardel_qp_send(qp_uk* qp, const wardel_sq_request* request, uint32_t value,
                             bool post) {
    if (request->fragment_count > qp->params.max_sq_fragments) return WARDEL_TOO_MANY_FRAGMENTS;
    return Submit(qp, request->wr_id, request->fragments, request->fragment_count, 0,
                  Header(request, request->operation, value), post);
}

wardel_status wardel_qp_inline_write(qp_uk* qp, const wardel_sq_request* request, bool post) {
    return SubmitInline(qp, request, &request->remote.address,
                        Header(request, WARDEL_SQ_WRITE, request->remote.stag), post);
}

wardel_status wardel_qp_inline_send(qp_uk* qp, const wardel_sq_request* request, uint32_t value,
                                    bool post) {
    return SubmitInline(qp, request, nullptr, Header(request, request->operation, value), post);
}

wardel_status wardel_qp_stag_invalidate(qp_uk* qp, const wardel_sq_request* request, bool post) {
    const wardel_fragment words = {0, 0, request->stag_to_invalidate};
    return Submit(qp, request->wr_id, &words, 1, 0, Header(request, WARDEL_SQ_INVALIDATE, 0), post);
}

wardel_status wardel_qp_mw_bind(qp_uk* qp, const wardel_sq_request* request, bool post) {
    const wardel_window_binding& binding = request->binding;
    const wardel_fragment words = {binding.address, binding.region_stag, binding.window_stag};
    const uint64_t header = Header(request, WARDEL_SQ_BIND, 0) |
                            wardel_field(HEADER_BIND_READS, binding.remote_reads) |
                            wardel_field(HEADER_BIND_WRITES, binding.remote_writes) |
                            wardel_field(HEADER_BIND_VIRTUAL, binding.addressing == 1);
    return Submit(qp, request->wr_id, &words, 1, binding.length, header, post);
}

wardel_status wardel_qp_nop(qp_uk* qp, uint64_t wr_id, bool signalled, bool post) {
    return Submit(qp, wr_id, nullptr, 0, 0,
                  wardel_field(WARDEL_HEADER_OPCODE, WARDEL_SQ_NOP) |
                      wardel_field(WARDEL_HEADER_SIGNALLED, signalled),
                  post);
}

wardel_status wardel_qp_post_receive(qp_uk* qp, const wardel_rq_request* request) {
    if (request->fragment_count > qp->params.max_rq_fragments) return WARDEL_TOO_MANY_FRAGMENTS;
    uint32_t index;
    void* wqe = wardel_qp_next_rq_wqe(qp, &index);
    if (wqe == nullptr) return WARDEL_NO_ROOM_FOR_REQUEST;
    qp->params.rq_wr_ids[index] = request->wr_id;
    wardel_write_qword(wqe, 16, 0);
    wardel_write_wqe_header(wqe, PutFragments(wqe, request->fragments, request->fragment_count) |
                                     wardel_field(WARDEL_HEADER_VALID, qp->rq_polarity));
    return WARDEL_SUCCESS;
}

void* wardel_qp_next_sq_wqe(qp_uk* qp, uint32_t* wqe_idx, uint32_t size) {
    wardel_ring& ring = qp->sq_ring;
    const uint32_t quanta = size / WARDEL_QUANTUM_BYTES,
                   left_in_line = kLineQuanta - ring.head % kLineQuanta;
    const uint32_t fillers = quanta > left_in_line ? left_in_line : 0;
    if (fillers + quanta > ring.room()) return nullptr;
    for (uint32_t i = 0; i < fillers; ++i) {
        (void)wardel_qp_pad_nop(qp);
        ring.head = ring.after(ring.head);
    }
    *wqe_idx = ring.head;
    if (ring.head == 0) qp->sq_polarity ^= 1;
    ring.head = ring.after(ring.head, quanta);
    // A line begins with a header of the pass before, but for quantum 0, which the first pass
    // leaves out: its zeros would be valid in the second.
    if (ring.head % kLineQuanta != 0 || ring.head == 0) Invalidate(qp, ring.head);
    return Quantum(qp, *wqe_idx);
}

void* wardel_qp_next_rq_wqe(qp_uk* qp, uint32_t* index) {
    wardel_ring& ring = qp->rq_ring;
    if (ring.size == 0 || ring.room() == 0) return nullptr;
    *index = ring.head;
    ring.head = ring.after(ring.head);
    if (*index == 0) qp->rq_polarity ^= 1;
    return wardel_at(qp->params.rq, *index * qp->rq_slot_qwords * 8);
}

wardel_status wardel_qp_pad_nop(qp_uk* qp) {
    const uint32_t head = qp->sq_ring.head;
    if (head == 0) return WARDEL_BAD_PARAMETER;
    Invalidate(qp, qp->sq_ring.after(head));
    void* wqe = Quantum(qp, head);
    for (uint32_t i = 0; i < WARDEL_HEADER; ++i) wardel_write_qword(wqe, 8 * i, 0);
    Finish(qp, wqe, wardel_field(WARDEL_HEADER_OPCODE, WARDEL_SQ_NOP) | filler_counter++, false);
    return WARDEL_SUCCESS;
}

void wardel_put_fragment(void* wqe, uint32_t offset, const wardel_fragment* fragment) {
    wardel_write_qword(wqe, offset, fragment->address);
    wardel_write_qword(wqe, offset + 8, uint64_t{fragment->stag} << 32 | fragment->length);
}

wardel_status wardel_sq_wqe_size(uint8_t fragments, uint8_t* size) {
    if (fragments > kMostFragments) return WARDEL_TOO_MANY_FRAGMENTS;
    *size = QuantaForFragments(fragments) * WARDEL_QUANTUM_BYTES;
    return WARDEL_SUCCESS;
}

wardel_status wardel_rq_wqe_size(uint8_t fragments, uint8_t* size) {
    if (fragments > kMostFragments) return WARDEL_TOO_MANY_FRAGMENTS;
    *size = WARDEL_QUANTUM_BYTES << ShiftForFragments(fragments);
    return WARDEL_SUCCESS;
}

wardel_status wardel_inline_wqe_size(uint32_t length, uint8_t* size) {
    if (length > kLongestInline) return WARDEL_INLINE_TOO_LONG;
    *size = QuantaForInline(length) * WARDEL_QUANTUM_BYTES;
    return WARDEL_SUCCESS;
}

wardel_status wardel_queue_shift(uint32_t size, uint8_t max_fragments, uint8_t* shift) {
    *shift = ShiftForFragments(std::min<uint32_t>(max_fragments, kMostFragments));
    return size >= kSmallestQueue && std::has_single_bit(size) && size <= kMostQuanta >> *shift
               ? WARDEL_SUCCESS
               : WARDEL_BAD_SIZE;
}

uint32_t wardel_wqe_quanta(uint64_t header) {
    return GetBits(header, HEADER_INLINE) != 0
               ? QuantaForInline(GetBits(header, HEADER_INLINE_LENGTH))
               : QuantaForFragments(GetBits(header, HEADER_MORE_FRAGMENTS) + 1);
}

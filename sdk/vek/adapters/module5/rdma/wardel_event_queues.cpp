#include "module5/rdma/wardel_event_queues.h"

#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_fpm.h"

namespace {

constexpr wardel_register CQ_ACKNOWLEDGE = {0x13'1100, 0xB000};
constexpr wardel_register AEQ_RETURNED = {0x13'1180, 0xA400};

constexpr BIT_FIELD HEADER_OPTION60 = Bits(60, 60);
constexpr BIT_FIELD HEADER_VIRTUAL = Bits(47, 47);
constexpr BIT_FIELD HEADER_CHUNK_SIZE = Bits(45, 44);
constexpr BIT_FIELD HEADER_CEQ_ID = Bits(7, 0);

constexpr uint32_t kAeqEntryBytes = 16;
constexpr BIT_FIELD EVENT_FIELD2 = Bits(62, 61);
constexpr BIT_FIELD EVENT_STATE4 = Bits(60, 57);
constexpr BIT_FIELD EVENT_STATE3 = Bits(56, 54);
constexpr BIT_FIELD EVENT_SOURCE =
    Bits(53, 50);  // odd: a queue pair; 2, 6, 10, 14: a completion queue
constexpr BIT_FIELD EVENT_ID = Bits(49, 34);
constexpr BIT_FIELD EVENT_FLAG33 = Bits(33, 33);
constexpr BIT_FIELD EVENT_WQE_INDEX = Bits(31, 18);
constexpr BIT_FIELD EVENT_OBJECT = Bits(17, 0);

constexpr uint32_t kMostReturned = 255;

wardel_status Init(wardel_event_queue* queue, uint32_t signature, wardel_event_queue_info info) {
    const wardel_status status = wardel_check_mapping(info.dev, info.mapping);
    if (status != WARDEL_SUCCESS) return status;
    if (!info.mapping.is_virtual) info.mapping = {};
    *queue = {signature, WARDEL_EVENT_QUEUE_RECORD_BYTES, info, 0, 1};
    return WARDEL_SUCCESS;
}

wardel_status Submit(const wardel_event_queue* queue, WARDEL_CQP_OPCODE opcode, const char* label,
                     uint64_t scratch, bool post) {
    const wardel_event_queue_info& info = queue->info;
    wardel_command_words words;
    words.q[2] = info.count;
    words.q[6] = info.mapping.first_pbl_index;
    if (opcode == WARDEL_CQP_CREATE_CEQ || opcode == WARDEL_CQP_CREATE_AEQ) {
        words.q[4] = info.mapping.is_virtual ? 0 : info.physical;
        words.q[7] = info.option_value;
    }
    words.header() = wardel_field(HEADER_CEQ_ID, info.ceq_id) |
                     wardel_field(HEADER_CHUNK_SIZE, info.mapping.chunk_size) |
                     wardel_field(HEADER_VIRTUAL, info.mapping.is_virtual) |
                     wardel_field(HEADER_OPTION60, info.option60);
    return wardel_cqp_submit(info.dev->cqp, opcode, label, words, scratch, post);
}

wardel_status Wait(const wardel_event_queue* queue, WARDEL_CQP_OPCODE opcode) {
    return wardel_sc_poll_for_cqp_op_done(queue->info.dev->cqp, opcode, nullptr);
}

void Advance(wardel_event_queue* queue) {
    queue->position = (queue->position + 1) % queue->info.count;
    if (queue->position == 0) queue->polarity ^= 1;
}

}  // namespace

wardel_status wardel_sc_ceq_init(wardel_sc_ceq* ceq, const wardel_event_queue_info* info) {
    if (info->count == 0 || info->count > WARDEL_LARGEST_CEQ) return WARDEL_BAD_SIZE;
    if (info->ceq_id >= WARDEL_CEQ_IDS) return WARDEL_BAD_CEQ_ID;
    const wardel_status status = Init(ceq, WARDEL_CEQ_SIGNATURE, *info);
    if (status == WARDEL_SUCCESS) info->dev->ceqs[info->ceq_id] = ceq;
    return status;
}

wardel_status wardel_sc_ceq_create(wardel_sc_ceq* ceq, uint64_t scratch, bool post) {
    return Submit(ceq, WARDEL_CQP_CREATE_CEQ, "CEQ_CREATE WQE", scratch, post);
}

wardel_status wardel_sc_ceq_destroy(wardel_sc_ceq* ceq, uint64_t scratch, bool post) {
    return Submit(ceq, WARDEL_CQP_DESTROY_CEQ, "CEQ_DESTROY WQE", scratch, post);
}

wardel_status wardel_sc_cceq_create(wardel_sc_ceq* ceq, uint64_t scratch) {
    const wardel_status status = wardel_sc_ceq_create(ceq, scratch, true);
    return status == WARDEL_SUCCESS ? wardel_sc_cceq_create_done(ceq) : status;
}

wardel_status wardel_sc_cceq_create_done(wardel_sc_ceq* ceq) {
    return Wait(ceq, WARDEL_CQP_CREATE_CEQ);
}

wardel_status wardel_sc_cceq_destroy_done(wardel_sc_ceq* ceq) {
    ceq->info.dev->cqp->process_sds = wardel_update_sds_by_registers;
    return Wait(ceq, WARDEL_CQP_DESTROY_CEQ);
}

wardel_sc_cq* wardel_sc_process_ceq(wardel_sc_dev* dev, wardel_sc_ceq* ceq) {
    const uint64_t entry = wardel_qword(ceq->info.entries, ceq->position);
    if (GetBits(entry, WARDEL_HEADER_VALID) != ceq->polarity) return nullptr;
    auto* cq = reinterpret_cast<wardel_sc_cq*>(entry << 1);
    if (cq == nullptr || cq->user.signature != WARDEL_CQ_SIGNATURE ||
        !wardel_is_device(cq->settings.dev) || !wardel_is_cqp(cq->settings.dev->cqp)) {
        return nullptr;
    }
    Advance(ceq);
    wardel_write_register(dev, CQ_ACKNOWLEDGE, cq->user.cq_id);
    return cq;
}

wardel_status wardel_sc_aeq_init(wardel_sc_aeq* aeq, const wardel_event_queue_info* info) {
    if (info->count == 0 || info->count > WARDEL_LARGEST_AEQ) return WARDEL_BAD_SIZE;
    const wardel_status status =
        Init(aeq, WARDEL_AEQ_SIGNATURE,
             {info->physical, info->dev, info->entries, info->mapping, info->count, 0, false, 0});
    if (status == WARDEL_SUCCESS) info->dev->aeq = aeq;
    return status;
}

wardel_status wardel_sc_aeq_create(wardel_sc_aeq* aeq, uint64_t scratch, bool post) {
    return Submit(aeq, WARDEL_CQP_CREATE_AEQ, "AEQ_CREATE WQE", scratch, post);
}

wardel_status wardel_sc_aeq_destroy(wardel_sc_aeq* aeq, uint64_t scratch, bool post) {
    return Submit(aeq, WARDEL_CQP_DESTROY_AEQ, "AEQ_DESTROY WQE", scratch, post);
}

wardel_status wardel_sc_aeq_create_done(wardel_sc_aeq* aeq) {
    return Wait(aeq, WARDEL_CQP_CREATE_AEQ);
}

wardel_status wardel_sc_aeq_destroy_done(wardel_sc_aeq* aeq) {
    return Wait(aeq, WARDEL_CQP_DESTROY_AEQ);
}

wardel_status wardel_sc_get_next_aeqe(wardel_sc_aeq* aeq, wardel_aeqe_info* info) {
    const void* entry = wardel_at(aeq->info.entries, aeq->position * kAeqEntryBytes);
    const uint64_t event = wardel_qword(entry, 1);
    if (GetBits(event, WARDEL_HEADER_VALID) != aeq->polarity) return WARDEL_NO_ENTRY;
    wardel_dump_buffer(aeq->info.dev, WARDEL_LOG_QUEUES, "AEQ_ENTRY", entry, kAeqEntryBytes);

    const uint64_t context = wardel_qword(entry, 0), source = GetBits(event, EVENT_SOURCE);
    info->object_id = GetBits(event, EVENT_OBJECT);
    info->event_id = GetBits(event, EVENT_ID);
    info->state4 = GetBits(event, EVENT_STATE4);
    info->state3 = GetBits(event, EVENT_STATE3);
    info->field2 = GetBits(event, EVENT_FIELD2);
    info->flag33 = GetBits(event, EVENT_FLAG33) != 0;
    info->of_qp = source % 2 == 1;
    info->of_cq = source % 4 == 2;
    info->source_5_or_7 = source == 5 || source == 7;
    info->source_9_or_11 = source == 9 || source == 11;
    info->source_13_or_15 = source == 13 || source == 15;
    info->context = info->of_qp ? context : info->of_cq ? context << 1 : 0;
    if (!info->of_cq)
        info->wqe_index = info->of_qp && source <= 7 ? GetBits(event, EVENT_WQE_INDEX) : 0;
    Advance(aeq);
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_repost_aeq_entries(wardel_sc_dev* dev, uint32_t count) {
    if (count > kMostReturned) return WARDEL_BAD_SIZE;
    wardel_write_register(dev, AEQ_RETURNED, count);
    return WARDEL_SUCCESS;
}

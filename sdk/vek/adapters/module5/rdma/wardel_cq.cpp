#include "module5/rdma/wardel_cq.h"

#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_hmc.h"
#include "module5/rdma/wardel_hooks.h"

namespace {

constexpr wardel_register CQ_ARM = {0x13'1080, 0xB400};

constexpr BIT_FIELD READ_THRESHOLD = Bits(17, 0);
constexpr BIT_FIELD HEADER_WIDE_ENTRIES = Bits(61, 61);
constexpr BIT_FIELD HEADER_OPTION60 = Bits(60, 60);
constexpr BIT_FIELD HEADER_CEQ_VALID = Bits(49, 49);
constexpr BIT_FIELD HEADER_OPTION48 = Bits(48, 48);
constexpr BIT_FIELD HEADER_VIRTUAL = Bits(47, 47);
constexpr BIT_FIELD HEADER_OPTION46 = Bits(46, 46);
constexpr BIT_FIELD HEADER_CHUNK_SIZE = Bits(45, 44);
constexpr BIT_FIELD HEADER_RESIZE = Bits(43, 43);
constexpr BIT_FIELD HEADER_CEQ_ID = Bits(30, 24);
constexpr BIT_FIELD HEADER_CQ_ID = Bits(16, 0);

constexpr BIT_FIELD ENTRY_ERROR = Bits(55, 55);
constexpr BIT_FIELD ENTRY_SLOT = Bits(45, 32);
constexpr BIT_FIELD ENTRY_MAJOR = Bits(31, 16);
constexpr BIT_FIELD ENTRY_MINOR = Bits(15, 0);

constexpr uint32_t kLargestCeqId = 256;
constexpr uint32_t kDestroyPolls = 1'000;

// What every command on a queue has. The CCQ's destroy leaves the mapping out.
wardel_command_words CommonWords(const wardel_sc_cq* cq, const wardel_ring_mapping& mapping) {
    const wardel_cq_settings& s = cq->settings;
    wardel_command_words words;
    words.q[0] = cq->user.cq_size;
    words.q[1] = reinterpret_cast<uintptr_t>(cq) >> 1;
    words.q[5] = s.shadow_physical;
    words.q[6] = mapping.is_virtual ? mapping.first_pbl_index : 0;
    words.header() = wardel_field(HEADER_CQ_ID, cq->user.cq_id) |
                     wardel_field(HEADER_CEQ_ID, s.ceq_id_valid ? s.ceq_id : 0) |
                     wardel_field(HEADER_CHUNK_SIZE, mapping.chunk_size) |
                     wardel_field(HEADER_VIRTUAL, mapping.is_virtual) |
                     wardel_field(HEADER_OPTION48, s.option48) |
                     wardel_field(HEADER_CEQ_VALID, s.ceq_id_valid) |
                     wardel_field(HEADER_OPTION60, s.option60) |
                     wardel_field(HEADER_WIDE_ENTRIES, cq->user.wide_entries);
    return words;
}

wardel_command_words CreationWords(const wardel_sc_cq* cq, uint32_t threshold, bool option46) {
    const wardel_cq_settings& s = cq->settings;
    wardel_command_words words = CommonWords(cq, s.mapping);
    words.q[2] = wardel_field(READ_THRESHOLD, threshold);
    words.q[4] = s.mapping.is_virtual ? 0 : s.ring_physical;
    words.q[7] = s.option_value;
    words.header() |= wardel_field(HEADER_OPTION46, option46);
    return words;
}

wardel_status Create(wardel_sc_cq* cq, const char* label, uint64_t scratch, bool option46,
                     bool post) {
    return wardel_cqp_submit(cq->settings.dev->cqp, WARDEL_CQP_CREATE_CQ, label,
                             CreationWords(cq, cq->settings.shadow_read_threshold, option46),
                             scratch, post);
}

// A CCQ whose destroy was refused lives on, and the error stands in it alone. The wait by registers
// has already given the command's slot back.
bool DestroyWasRefused(wardel_sc_cq* ccq) {
    wardel_ring& commands = ccq->settings.dev->cqp->ring;
    const uint32_t tail = commands.tail;
    bool refused = false;
    for (wardel_cqp_compl_info entry{}; wardel_sc_ccq_get_cqe_info(ccq, &entry) == WARDEL_SUCCESS;)
        refused = entry.error && entry.opcode == WARDEL_CQP_DESTROY_CQ;
    commands.tail = tail;
    return refused;
}

}  // namespace

wardel_status wardel_check_mapping(const wardel_sc_dev* dev, const wardel_ring_mapping& mapping) {
    return mapping.is_virtual && mapping.first_pbl_index >= wardel_pble_count(dev)
               ? WARDEL_BAD_PBLE_INDEX
               : WARDEL_SUCCESS;
}

wardel_status wardel_sc_cq_init(wardel_sc_cq* cq, const wardel_cq_init_info* info) {
    const wardel_sc_dev* dev = info->settings.dev;
    wardel_status status = wardel_check_mapping(dev, info->settings.mapping);
    if (status != WARDEL_SUCCESS) return status;
    wardel_cq_user_params user = info->user;
    user.doorbell = wardel_register_address(dev, CQ_ARM);
    status = dev->user.cq_user_init(&cq->user, &user);
    if (status == WARDEL_SUCCESS) cq->settings = info->settings;
    return status;
}

wardel_status wardel_sc_cq_create(wardel_sc_cq* cq, uint64_t scratch, bool option46, bool post) {
    if (cq->user.cq_id > MaxBits(HEADER_CQ_ID)) return WARDEL_BAD_CQ_ID;
    if (cq->settings.ceq_id > kLargestCeqId) return WARDEL_BAD_CEQ_ID;
    return Create(cq, "CQ_CREATE WQE", scratch, option46, post);
}

wardel_status wardel_sc_cq_destroy(wardel_sc_cq* cq, uint64_t scratch, bool post) {
    return wardel_cqp_submit(cq->settings.dev->cqp, WARDEL_CQP_DESTROY_CQ, "CQ_DESTROY WQE",
                             CommonWords(cq, cq->settings.mapping), scratch, post);
}

wardel_status wardel_sc_cq_modify(wardel_sc_cq* cq, const wardel_cq_modify_info* info,
                                  uint64_t scratch, bool post) {
    wardel_cq_settings& s = cq->settings;
    if (info->change_ceq && info->ceq_id > kLargestCeqId) return WARDEL_BAD_CEQ_ID;
    if (info->resize && wardel_check_mapping(s.dev, info->mapping) != WARDEL_SUCCESS)
        return WARDEL_BAD_PBLE_INDEX;
    if (wardel_cqp_ring_full(s.dev->cqp)) {
        wardel_sc_cqp_get_next_send_wqe(s.dev->cqp, scratch);  // for its trace
        return WARDEL_RING_FULL;
    }

    s.ring_physical = info->ring_physical;
    const wardel_ring_mapping& chosen = info->resize ? info->mapping : s.mapping;
    s.mapping = chosen.is_virtual
                    ? wardel_ring_mapping{info->mapping.pbl_list, true, chosen.chunk_size,
                                          info->mapping.first_pbl_index}
                    : wardel_ring_mapping{info->mapping.pbl_list, false, 0, 0};
    if (info->resize) cq->user.cq_size = info->size;
    s.ceq_id = info->change_ceq ? info->ceq_id : s.ceq_id_valid ? s.ceq_id : 0;
    s.ceq_id_valid = s.ceq_id_valid || info->change_ceq;
    if (info->change_option46) cq->option46 = info->option46;

    wardel_command_words words = CreationWords(cq, info->shadow_read_threshold, cq->option46);
    words.header() |= wardel_field(HEADER_RESIZE, info->resize);
    return wardel_cqp_submit(s.dev->cqp, WARDEL_CQP_MODIFY_CQ, "CQ_MODIFY WQE", words, scratch,
                             post);
}

wardel_status wardel_sc_ccq_init(wardel_sc_cq* ccq, const wardel_cq_init_info* info) {
    const wardel_cq_settings& s = info->settings;
    if (info->user.cq_size == 0 || info->user.cq_size > WARDEL_LARGEST_CQ) return WARDEL_BAD_SIZE;
    if (s.ceq_id > kLargestCeqId) return WARDEL_BAD_CEQ_ID;
    wardel_status status = wardel_check_mapping(s.dev, s.mapping);
    if (status != WARDEL_SUCCESS) return status;
    wardel_cq_user_params user = info->user;
    user.doorbell = nullptr;
    user.cq_id = 0;
    status = wardel_cq_user_init(&ccq->user, &user);
    ccq->settings = s;
    s.dev->ccq = ccq;
    return status;
}

wardel_status wardel_sc_ccq_create(wardel_sc_cq* ccq, uint64_t scratch, bool option46, bool post) {
    wardel_status status = Create(ccq, "CCQ_CREATE WQE", scratch, option46, post);
    if (status == WARDEL_SUCCESS && post) status = wardel_sc_ccq_create_done(ccq);
    if (status == WARDEL_SUCCESS) ccq->settings.dev->cqp->process_sds = wardel_sd_update_noop;
    return status;
}

wardel_status wardel_sc_ccq_destroy(wardel_sc_cq* ccq, uint64_t scratch, bool post) {
    wardel_sc_cqp* cqp = ccq->settings.dev->cqp;
    wardel_status status = wardel_cqp_submit(cqp, WARDEL_CQP_DESTROY_CQ, "CCQ_DESTROY WQE",
                                             CommonWords(ccq, {}), scratch, false);
    if (status == WARDEL_SUCCESS) status = wardel_cqp_post_and_poll(cqp, post, kDestroyPolls);
    return status == WARDEL_SUCCESS && post && DestroyWasRefused(ccq) ? WARDEL_ENGINE_ERROR
                                                                      : status;
}

wardel_status wardel_sc_ccq_create_done(wardel_sc_cq* ccq) {
    return wardel_sc_poll_for_cqp_op_done(ccq->settings.dev->cqp, WARDEL_CQP_CREATE_CQ, nullptr);
}

wardel_status wardel_sc_ccq_get_cqe_info(wardel_sc_cq* ccq, wardel_cqp_compl_info* info) {
    cq_uk& queue = ccq->user;
    const void* entry = wardel_cq_entry(&queue, queue.ring.head);
    const uint64_t header = wardel_qword(entry, WARDEL_HEADER);
    if (GetBits(header, WARDEL_HEADER_VALID) != queue.polarity) return WARDEL_NO_ENTRY;
    auto* cqp = reinterpret_cast<wardel_sc_cqp*>(wardel_qword(entry, 1));
    const uint64_t slot = GetBits(header, ENTRY_SLOT);
    if (!wardel_is_cqp(cqp) || slot >= cqp->sq_size) return WARDEL_BAD_POINTER;

    info->error = GetBits(header, ENTRY_ERROR) != 0;
    info->minor_error = GetBits(header, ENTRY_MINOR);
    if (info->error) info->major_error = GetBits(header, ENTRY_MAJOR);
    info->scratch = cqp->scratch[slot];
    info->return_value = static_cast<uint32_t>(wardel_qword(entry, 2));
    info->opcode =
        GetBits(wardel_qword(wardel_at(cqp->sq, slot * WARDEL_CQP_WQE_BYTES), WARDEL_HEADER),
                WARDEL_HEADER_OPCODE);
    info->cqp = cqp;

    const bool full = queue.ring.room() == 0;
    if (!full) queue.ring.head = queue.ring.after(queue.ring.head);
    if (queue.ring.head == 0) queue.polarity ^= 1;
    queue.ring.tail = queue.ring.after(queue.ring.tail);
    wardel_write_qword(queue.shadow, 0, queue.ring.head);
    cqp->ring.tail = cqp->ring.after(cqp->ring.tail);
    return full ? WARDEL_RING_FULL : WARDEL_SUCCESS;
}

void wardel_sc_ccq_arm(wardel_sc_cq* ccq) {
    const uint64_t before = wardel_qword(ccq->user.shadow, WARDEL_ARM_WORD);
    wardel_write_qword(
        ccq->user.shadow, 8 * WARDEL_ARM_WORD,
        wardel_next_arm_word(before, true, GetBits(before, WARDEL_ARM_SOLICITED) != 0));
    wardel_write_register(ccq->settings.dev, CQ_ARM, ccq->user.cq_id);
}

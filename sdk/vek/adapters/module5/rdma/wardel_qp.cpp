#include "module5/rdma/wardel_qp.h"

#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_hmc.h"

namespace {

constexpr wardel_register SQ_DOORBELL = {0x13'8C00, 0xC000};
constexpr uint64_t LSMM_HEADER = 0x0C00'0003'0000'0000;
constexpr uint64_t MARKER_HEADER = 0x0000'0001'0000'1234;
constexpr uint32_t MARKER_STAG = 0xABCD;
constexpr uint8_t M2_WITH_CODE = 5;

uint64_t Pair(uint32_t high, uint32_t low) { return uint64_t{high} << 32 | low; }

// The quadwords 0, 3 and 7 gather bits from all sides, and are written last.
struct CONTEXT {
    void* Area;
    uint64_t Q0, Q3, Q7;
    void Write(uint32_t number, uint64_t value) const {
        wardel_write_qword(Area, 8 * number, value);
    }
};

void PlaceIwarp(CONTEXT* context, const wardel_sc_qp* qp, const wardel_iwarp_offload_info& w) {
    context->Q0 |= wardel_pack({{Bits(1, 0), w.w4}, {Bits(63, 62), w.w5}});
    context->Q7 |= wardel_pack({{Bits(62, 48), w.pd_id}});
    context->Write(18, qp->settings.second_buffer_physical);
    context->Write(19, w.w19);
    context->Write(20, wardel_pack({{Bits(6, 0), w.w6},
                                    {Bits(17, 16), w.w7},
                                    {Bits(20, 20), w.w8},
                                    {Bits(21, 21), w.w9},
                                    {Bits(22, 22), w.w10},
                                    {Bits(23, 23), w.w12},
                                    {Bits(24, 24), w.w13},
                                    {Bits(25, 25), w.w14},
                                    {Bits(28, 28), w.w16},
                                    {Bits(29, 29), w.w11},
                                    {Bits(30, 30), w.w17},
                                    {Bits(31, 31), w.w18},
                                    {Bits(41, 33), w.w1},
                                    {Bits(56, 48), w.w2}}));
}

void PlaceTcp(CONTEXT* context, const wardel_tcp_offload_info& t) {
    context->Q0 |= wardel_pack({{Bits(3, 3), t.t1},
                                {Bits(4, 4), t.t2},
                                {Bits(5, 5), t.t3},
                                {Bits(7, 7), t.t4},
                                {Bits(13, 12), t.t5},
                                {Bits(15, 15), t.t6},
                                {Bits(18, 16), t.t7}});
    context->Q3 |= wardel_pack({{Bits(7, 0), t.ttl},
                                {Bits(22, 16), t.t9},
                                {Bits(23, 23), t.t10},
                                {Bits(31, 24), t.t11},
                                {Bits(47, 32), t.source_port},
                                {Bits(63, 48), t.destination_port}});
    context->Q7 |= wardel_pack({{Bits(19, 0), t.t21},
                                {Bits(20, 20), t.t22},
                                {Bits(22, 22), t.t46},
                                {Bits(23, 23), t.t47},
                                {Bits(31, 28), t.t23},
                                {Bits(35, 32), t.t25},
                                {Bits(43, 40), t.t24}});
    context->Write(4, Pair(t.destination_address[2], t.destination_address[3]));
    context->Write(5, Pair(t.destination_address[0], t.destination_address[1]));
    context->Write(
        6,
        wardel_pack({{Bits(29, 16), t.mss}, {Bits(47, 32), t.t19}, {Bits(59, 48), t.arp_index}}));
    context->Write(9, Pair(t.t27, t.t26));
    context->Write(10, Pair(t.t29, t.t28));
    context->Write(11, Pair(t.t31, t.t30));
    context->Write(12, Pair(t.t33, t.t32));
    context->Write(13, Pair(t.t35, t.t34));
    context->Write(14, Pair(t.t37, t.t36));
    context->Write(15, Pair(t.t39, t.t38));
    context->Write(16, wardel_pack({{Bits(31, 0), t.t40}, {Bits(53, 48), t.t41}}));
    context->Write(23, Pair(t.t44, t.t45));
    context->Write(24, Pair(t.t42, t.t43));
}

wardel_command_words CommonWords(const wardel_sc_qp* qp, wardel_fields header) {
    wardel_command_words words;
    words.q[2] = qp->settings.context_physical;
    words.q[5] = qp->settings.shadow_physical;
    words.header() = wardel_pack({{WARDEL_HEADER_QP_ID, qp->user.params.qp_id},
                                  {Bits(49, 48), qp->settings.type}}) |
                     wardel_pack(header);
    return words;
}

void WriteFirstQuantum(const wardel_sc_qp* qp, const wardel_fragment& fragment, uint64_t header,
                       const char* label) {
    void* wqe = qp->user.params.sq;
    wardel_put_fragment(wqe, 0, &fragment);
    wardel_write_qword(wqe, 16, 0);
    wardel_write_wqe_header(wqe, header | wardel_field(WARDEL_HEADER_VALID, qp->user.sq_polarity));
    wardel_dump_buffer(qp->dev, WARDEL_LOG_QUEUES, label, wqe, WARDEL_QUANTUM_BYTES);
}

}  // namespace

wardel_status wardel_sc_pd_init(wardel_sc_dev* dev, wardel_sc_pd* pd, uint16_t pd_id) {
    *pd = {WARDEL_PD_SIGNATURE, sizeof *pd, dev, pd_id};
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_qp_init(wardel_sc_qp* qp, const wardel_qp_init_info* info) {
    wardel_sc_dev* dev = qp->dev = info->settings.pd->dev;
    wardel_qp_settings& s = qp->settings = info->settings;
    wardel_qp_user_params user = info->user;
    user.doorbell = wardel_register_address(dev, SQ_DOORBELL);
    wardel_status status = wardel_qp_user_init(&qp->user, &user);
    if (status != WARDEL_SUCCESS) return status;
    if (s.virtual_mapping &&
        (s.sq_physical >= wardel_pble_count(dev) || s.rq_physical >= wardel_pble_count(dev)))
        return WARDEL_BAD_PBLE_INDEX;

    if (s.type == 0) s.type = 1;
    qp->encoded_sq_size = wardel_get_encoded_wqe_size(qp->user.sq_ring.size, false);
    wardel_log(dev, WARDEL_LOG_QUEUES, "%s: hw_sq_size[%04d] sq_ring.size[%04d]\n", __func__,
               qp->encoded_sq_size, qp->user.sq_ring.size);
    uint8_t wqe_size;
    status = wardel_rq_wqe_size(qp->user.params.max_rq_fragments, &wqe_size);
    if (status != WARDEL_SUCCESS) return status;
    qp->encoded_rq_size = wardel_get_encoded_wqe_size(
        wqe_size / WARDEL_QUANTUM_BYTES * qp->user.params.rq_size, false);
    wardel_log(dev, WARDEL_LOG_QUEUES, "%s: hw_rq_size[%04d] qp_uk.rq_size[%04d] wqe_size[%04d]\n",
               __func__, qp->encoded_rq_size, qp->user.params.rq_size, wqe_size);
    qp->handle = dev->handle;
    qp->second_value = dev->second_value;
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_qp_setctx(wardel_sc_qp* qp, void* area,
                                  const wardel_qp_context_info* info) {
    const wardel_qp_settings& s = qp->settings;
    CONTEXT context = {
        .Area = area,
        .Q0 = wardel_pack({{Bits(9, 8), qp->user.rq_shift},
                           {Bits(28, 28), s.f3},
                           {Bits(29, 29), s.f4},
                           {Bits(30, 30), s.f2},
                           {Bits(31, 31), s.f1},
                           {Bits(41, 32), info->word},
                           {Bits(47, 47), info->bit}}),
        .Q3 =
            wardel_pack({{Bits(11, 8), qp->encoded_rq_size}, {Bits(15, 12), qp->encoded_sq_size}}),
        .Q7 = 0,
    };
    context.Write(1, s.sq_physical);
    context.Write(2, s.rq_physical);
    context.Write(
        17, wardel_pack({{Bits(16, 0), info->send_cq_id}, {Bits(48, 32), info->receive_cq_id}}));
    context.Write(21, info->completion_value);
    context.Write(22, wardel_pack({{Bits(7, 0), s.byte_a},
                                   {Bits(15, 8), s.byte_b},
                                   {Bits(25, 16), qp->handle},
                                   {Bits(43, 32), qp->second_value}}));
    if (info->iwarp_valid) PlaceIwarp(&context, qp, *info->iwarp);
    if (info->tcp_valid) PlaceTcp(&context, *info->tcp);
    context.Write(0, context.Q0);
    context.Write(3, context.Q3);
    context.Write(7, context.Q7);
    wardel_dump_buffer(qp->dev, WARDEL_LOG_QUEUES, "QP_HOST)CTX WQE", area,
                       WARDEL_QP_CONTEXT_BYTES);
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_qp_create(wardel_sc_qp* qp, const wardel_qp_create_info* info,
                                  uint64_t scratch, bool post) {
    if (qp->user.params.qp_id == 0 || qp->user.params.qp_id > MaxBits(WARDEL_HEADER_QP_ID))
        return WARDEL_BAD_QP_ID;
    const wardel_command_words words =
        CommonWords(qp, {{Bits(42, 42), info->c1},
                         {Bits(43, 43), info->c2},
                         {Bits(45, 45), qp->settings.virtual_mapping},
                         {Bits(47, 47), info->c3},
                         {Bits(53, 53), info->c4},
                         {Bits(59, 59), info->c5},
                         {Bits(62, 60), info->c0}});
    return wardel_cqp_submit(qp->dev->cqp, WARDEL_CQP_CREATE_QP, "QP_CREATE WQE", words, scratch,
                             post);
}

wardel_status wardel_sc_qp_modify(wardel_sc_qp* qp, const wardel_qp_modify_info* info,
                                  uint64_t scratch, bool post) {
    const bool coded = info->m2 == M2_WITH_CODE;
    wardel_command_words words = CommonWords(qp, {{Bits(42, 42), info->m4},
                                                  {Bits(43, 43), info->m5},
                                                  {Bits(44, 44), info->m13},
                                                  {Bits(45, 45), qp->settings.virtual_mapping},
                                                  {Bits(46, 46), info->m15},
                                                  {Bits(47, 47), info->m6},
                                                  {Bits(52, 52), info->m14},
                                                  {Bits(53, 53), info->m7},
                                                  {Bits(55, 55), info->m10},
                                                  {Bits(56, 56), coded && info->m12},
                                                  {Bits(57, 57), coded && info->m11},
                                                  {Bits(58, 58), info->m9},
                                                  {Bits(59, 59), info->m8},
                                                  {Bits(62, 60), info->m2}});
    words.q[1] = wardel_pack({{Bits(45, 32), info->m1}, {Bits(51, 48), info->m3}});
    return wardel_cqp_submit(qp->dev->cqp, WARDEL_CQP_MODIFY_QP, "QP_MODIFY WQE", words, scratch,
                             post);
}

wardel_status wardel_sc_qp_destroy(wardel_sc_qp* qp, uint64_t scratch, bool first_option,
                                   bool second_option, bool post) {
    return wardel_cqp_submit(
        qp->dev->cqp, WARDEL_CQP_DESTROY_QP, "QP_DESTROY WQE",
        CommonWords(qp, {{Bits(54, 54), second_option}, {Bits(55, 55), first_option}}), scratch,
        post);
}

wardel_status wardel_sc_qp_flush_wqes(wardel_sc_qp* qp, const wardel_qp_flush_info* info,
                                      uint64_t scratch, bool post) {
    const bool first = info->first_queue && !qp->first_flushed,
               second = info->second_queue && !qp->second_flushed;
    if (!first && !second) return WARDEL_SUCCESS;
    wardel_command_words words;
    if (info->fj) words.q[1] = wardel_pack({{Bits(15, 0), info->fe}, {Bits(19, 16), info->ff}});
    if (info->fi && first)
        words.q[2] |= wardel_pack({{Bits(47, 32), info->fa}, {Bits(63, 48), info->fb}});
    if (info->fi && second)
        words.q[2] |= wardel_pack({{Bits(15, 0), info->fc}, {Bits(31, 16), info->fd}});
    words.header() = wardel_pack({{WARDEL_HEADER_QP_ID, qp->user.params.qp_id},
                                  {Bits(59, 59), info->fj},
                                  {Bits(60, 60), info->fi},
                                  {Bits(61, 61), first},
                                  {Bits(62, 62), second}});
    const wardel_status status =
        wardel_cqp_submit(qp->dev->cqp, WARDEL_CQP_FLUSH_QP, "QP_FLUSH WQE", words, scratch, post);
    if (status != WARDEL_SUCCESS) return status;  // the queues are still to be flushed
    qp->first_flushed |= first;
    qp->second_flushed |= second;
    return WARDEL_SUCCESS;
}

wardel_status wardel_sc_qp_upload_context(wardel_sc_dev* dev, const wardel_qp_upload_info* info,
                                          uint64_t scratch, bool post) {
    wardel_command_words words;
    words.q[2] = info->buffer_physical;
    words.header() = wardel_pack({{WARDEL_HEADER_QP_ID, info->qp_id},
                                  {Bits(51, 48), info->type},
                                  {Bits(61, 61), info->u2},
                                  {Bits(62, 62), info->u1}});
    return wardel_cqp_submit(dev->cqp, WARDEL_CQP_UPLOAD_CONTEXT, "QP_UPLOAD_CTX WQE", words,
                             scratch, post);
}

void wardel_sc_send_lsmm(wardel_sc_qp* qp, uint64_t address, uint32_t length, uint32_t stag) {
    WriteFirstQuantum(qp, {address, length, stag}, LSMM_HEADER, "SEND_LSMM WQE");
}

void wardel_sc_send_lsmm_nostag(wardel_sc_qp* qp, uint64_t address, uint32_t length) {
    WriteFirstQuantum(qp, {address, length, 0}, LSMM_HEADER, "SEND_LSMM_NOSTAG WQE");
}

void wardel_sc_send_rtr(wardel_sc_qp* qp, bool marker) {
    WriteFirstQuantum(qp, {0, 0, marker ? MARKER_STAG : 0}, marker ? MARKER_HEADER : 0, "RTR WQE");
}

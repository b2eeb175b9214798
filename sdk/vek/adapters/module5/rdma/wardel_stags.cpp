#include "module5/rdma/wardel_stags.h"

#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_hmc.h"

namespace {

constexpr BIT_FIELD WORD1_PD_ID = Bits(62, 48);
constexpr BIT_FIELD WORD1_LENGTH = Bits(45, 0);
constexpr BIT_FIELD WORD2_PARENT = Bits(55, 32);
constexpr BIT_FIELD STAG_INDEX = Bits(31, 8);
constexpr BIT_FIELD STAG_KEY = Bits(7, 0);
constexpr BIT_FIELD WORD5_FUNCTION = Bits(5, 0);
constexpr BIT_FIELD HEADER_VIRTUAL_BASED = Bits(59, 59);
constexpr BIT_FIELD HEADER_REMOTE = Bits(53, 53);
constexpr BIT_FIELD HEADER_ACCESS = Bits(52, 48);
constexpr BIT_FIELD HEADER_PAGE_SIZE = Bits(46, 46);
constexpr BIT_FIELD HEADER_CHUNK_SIZE = Bits(45, 44);
constexpr BIT_FIELD HEADER_REGION = Bits(43, 43);  // else a window
constexpr BIT_FIELD ACCESS_REMOTE = Bits(3, 2);
constexpr BIT_FIELD IN_PAGE = Bits(11, 0);

wardel_command_words StagWords(uint32_t index, uint8_t key, uint16_t pd_id, uint64_t length) {
    wardel_command_words words;
    words.q[1] = wardel_pack({{WORD1_PD_ID, pd_id}, {WORD1_LENGTH, length}});
    words.q[2] = wardel_pack({{STAG_INDEX, index}, {STAG_KEY, key}});
    return words;
}

uint64_t RegistrationHeader(uint32_t access, bool virtual_based) {
    return wardel_pack({{HEADER_REGION, 1},
                        {HEADER_ACCESS, access},
                        {HEADER_REMOTE, GetBits(access, ACCESS_REMOTE) != 0},
                        {HEADER_VIRTUAL_BASED, virtual_based}});
}

}  // namespace

wardel_status wardel_sc_alloc_stag(wardel_sc_dev* dev, const wardel_stag_allocation* request,
                                   uint64_t scratch, bool post) {
    wardel_command_words words = StagWords(request->stag_index, 0, request->pd_id, request->length);
    words.q[5] = wardel_field(WORD5_FUNCTION, request->function);
    words.header() = wardel_pack({{HEADER_REGION, 1},
                                  {HEADER_CHUNK_SIZE, request->a},
                                  {HEADER_PAGE_SIZE, request->b},
                                  {HEADER_ACCESS, request->access},
                                  {HEADER_REMOTE, request->c},
                                  {Bits(60, 60), request->d},
                                  {Bits(61, 61), request->e}});
    return wardel_cqp_submit(dev->cqp, WARDEL_CQP_ALLOCATE_STAG, "ALLOC_STAG WQE", words, scratch,
                             post);
}

wardel_status wardel_sc_mr_reg_non_shared(wardel_sc_dev* dev, const wardel_region* request,
                                          uint64_t scratch, bool post) {
    const bool listed = request->chunk_size != 0,
               virtual_based = request->addressing == WARDEL_VIRTUAL_BASED;
    if (listed && request->first_pbl_index >= wardel_pble_count(dev)) return WARDEL_BAD_PBLE_INDEX;
    wardel_command_words words =
        StagWords(request->stag_index, request->key, request->pd_id, request->length);
    words.q[0] = virtual_based ? request->virtual_address : request->zero_base;
    words.q[4] = listed ? 0 : request->physical;
    words.q[5] = wardel_field(WORD5_FUNCTION, request->function);
    words.q[6] = listed ? request->first_pbl_index : 0;
    words.header() = RegistrationHeader(request->access, virtual_based) |
                     wardel_pack({{HEADER_CHUNK_SIZE, request->chunk_size},
                                  {HEADER_PAGE_SIZE, request->page_size},
                                  {Bits(60, 60), request->f},
                                  {Bits(61, 61), request->g}});
    return wardel_cqp_submit(dev->cqp, WARDEL_CQP_REGISTER_REGION, "MR_REG_NS WQE", words, scratch,
                             post);
}

wardel_status wardel_sc_mr_reg_shared(wardel_sc_dev* dev, const wardel_shared_region* request,
                                      uint64_t scratch, bool post) {
    const bool virtual_based = request->addressing == WARDEL_VIRTUAL_BASED;
    wardel_command_words words = StagWords(request->stag_index, request->key, request->pd_id, 0);
    words.q[0] =
        virtual_based ? request->virtual_address : GetBits(request->virtual_address, IN_PAGE);
    words.q[2] |= wardel_field(WORD2_PARENT, request->parent_stag_index);
    words.header() = RegistrationHeader(request->access, virtual_based);
    return wardel_cqp_submit(dev->cqp, WARDEL_CQP_REGISTER_SHARED_REGION, "MR_REG_SHARED WQE",
                             words, scratch, post);
}

wardel_status wardel_sc_dealloc_stag(wardel_sc_dev* dev, const wardel_stag_deallocation* request,
                                     uint64_t scratch, bool post) {
    wardel_command_words words = StagWords(request->stag_index, 0, request->pd_id, 0);
    words.header() = wardel_field(HEADER_REGION, request->flag43);
    return wardel_cqp_submit(dev->cqp, WARDEL_CQP_DEALLOCATE_STAG, "DEALLOC_STAG WQE", words,
                             scratch, post);
}

wardel_status wardel_sc_query_stag(wardel_sc_dev* dev, uint64_t scratch, uint32_t stag_index,
                                   bool post) {
    return wardel_cqp_submit(dev->cqp, WARDEL_CQP_QUERY_STAG, "QUERY_STAG WQE",
                             StagWords(stag_index, 0, 0, 0), scratch, post);
}

wardel_status wardel_sc_mw_alloc(wardel_sc_dev* dev, uint64_t scratch, uint32_t stag_index,
                                 uint16_t pd_id, bool post) {
    return wardel_cqp_submit(dev->cqp, WARDEL_CQP_ALLOCATE_STAG, "MW_ALLOC WQE",
                             StagWords(stag_index, 0, pd_id, 0), scratch, post);
}

wardel_status wardel_sc_mr_fast_register(wardel_sc_qp* qp, const wardel_fast_registration* request,
                                         bool post) {
    uint32_t index;
    void* wqe = wardel_qp_next_sq_wqe(&qp->user, &index, WARDEL_QUANTUM_BYTES);
    if (wqe == nullptr) return WARDEL_NO_ROOM_FOR_REQUEST;
    uint64_t* wr_id = &qp->user.params.sq_wr_ids[index];
    *wr_id = request->wr_id;
    wardel_log(qp->dev, WARDEL_LOG_QUEUES, "%s: wr_id[%llxh] wqe_idx[%04d] location[%p]\n",
               __func__, static_cast<unsigned long long>(request->wr_id), index,
               static_cast<void*>(wr_id));

    const bool virtual_based = request->addressing == WARDEL_VIRTUAL_BASED;
    wardel_write_qword(wqe, 0, virtual_based ? request->virtual_address : request->zero_base);
    wardel_write_qword(
        wqe, 8,
        PutBits(request->page_address, IN_PAGE, GetBits(request->split_value, Bits(27, 16))));
    wardel_write_qword(wqe, 16,
                       request->quadword2 | wardel_field(Bits(63, 48), request->split_value));
    wardel_write_wqe_header(wqe, wardel_pack({{STAG_KEY, request->key},
                                              {STAG_INDEX, request->stag_index},
                                              {WARDEL_HEADER_OPCODE, WARDEL_SQ_FAST_REGISTER},
                                              {Bits(45, 44), request->i},
                                              {Bits(47, 46), request->h},
                                              {HEADER_ACCESS, request->access},
                                              {Bits(53, 53), virtual_based},
                                              {WARDEL_HEADER_READ_FENCE, request->k},
                                              {WARDEL_HEADER_LOCAL_FENCE, request->j},
                                              {WARDEL_HEADER_SIGNALLED, request->l},
                                              {WARDEL_HEADER_VALID, qp->user.sq_polarity}}));
    wardel_dump_buffer(qp->dev, WARDEL_LOG_QUEUES, "FAST_REG WQE", wqe, WARDEL_QUANTUM_BYTES);
    if (post) wardel_qp_post(&qp->user);
    return WARDEL_SUCCESS;
}

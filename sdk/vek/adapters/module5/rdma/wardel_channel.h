// The channel on which a virtual function (VF) asks its physical function (PF) for what it may not
// do itself. The transport is the platform's: the device's send operation delivers a message, and
// the platform calls the receive operation for one that arrives. Messages need not be aligned.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_cqp.h"
#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_hmc.h"

enum WARDEL_VCHNL_OPCODE : uint16_t {
    WARDEL_VCHNL_OP_VERSION = 0,
    WARDEL_VCHNL_OP_HMC_FCN = 1,
    WARDEL_VCHNL_OP_ADD_HMC_OBJ_RANGE = 2,
    WARDEL_VCHNL_OP_DEL_HMC_OBJ_RANGE = 3,
    WARDEL_VCHNL_OP_PE_STATS = 4,
};

// The headers; parameters and data follow.
struct wardel_vchnl_request_msg {
    WARDEL_VCHNL_OPCODE opcode;
    uint16_t unused;
    uint16_t length;
    uint16_t unused2;
    uint64_t context;  // comes back in the answer
};

struct wardel_vchnl_response_msg {
    uint64_t context;
    uint16_t length;
    int16_t result;
    uint32_t unused;
};

struct wardel_vchnl_object_range {
    uint16_t type;
    uint16_t unused;
    uint32_t start;
    uint32_t count;
};

// What the PF keeps of a VF, from its first request for an HMC function on.
struct vf_dev {
    wardel_sc_dev* pf;
    wardel_hw_stats stats;
    wardel_hmc_info hmc;
    uint8_t message[WARDEL_MESSAGE_BYTES];  // the request that is answered later
    uint64_t fpm_buffer_physical;
    void* fpm_buffer;
    uint32_t vf_id;
    uint32_t busy;  // until the answer; further messages are dropped
    bool hmc_initialized;
    uint16_t hmc_fn_id;
    uint16_t slot;
    bool ready;
    wardel_hmc_obj_info objects[WARDEL_OBJECT_TYPES];
};

struct wardel_vchnl_pending {
    wardel_sc_dev* dev;
    uint8_t* message;
    void* answer;
    uint16_t answer_length;
    int16_t result;
};

// ---- The PF. A message that is too long, too short or names no object type gets WARDEL_BAD_SIZE
// for an answer; one that is not even a header gives WARDEL_BAD_PARAMETER.

wardel_status wardel_vchnl_recv_pf(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* message,
                                   uint16_t length);
// An error frees the record.
void wardel_vchnl_hmc_fcn_done(wardel_sc_dev* dev, vf_dev* vf,
                               const wardel_cqp_compl_info* completion);
void wardel_vchnl_add_objs_work(vf_dev* vf);
void wardel_vchnl_del_objs_work(vf_dev* vf);
void vchnl_pf_send_get_ver_resp(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request);
void vchnl_pf_send_get_hmc_fcn_resp(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request,
                                    uint16_t hmc_fn_id);
void vchnl_pf_send_get_pe_stats_resp(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request,
                                     const uint64_t* statistics);
void vchnl_pf_send_error_resp(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* request,
                              wardel_status code);

// ---- The VF, one request at a time. An output stays as it is unless an answer of its length
// arrives.

wardel_status wardel_vchnl_vf_get_ver(wardel_sc_dev* dev, uint32_t* version);
wardel_status wardel_vchnl_vf_get_hmc_fcn(wardel_sc_dev* dev, uint16_t* hmc_fn_id);
wardel_status wardel_vchnl_vf_add_hmc_objs(wardel_sc_dev* dev, uint32_t type, uint32_t start,
                                           uint32_t count);
wardel_status wardel_vchnl_vf_del_hmc_obj(wardel_sc_dev* dev, uint32_t type, uint32_t start,
                                          uint32_t count);
wardel_status wardel_vchnl_vf_get_pe_stats(wardel_sc_dev* dev, uint64_t* statistics);
wardel_status vchnl_vf_send_get_ver_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending);
wardel_status vchnl_vf_send_get_hmc_fcn_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending);
wardel_status vchnl_vf_send_add_hmc_objs_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending,
                                             uint32_t type, uint32_t start, uint32_t count);
wardel_status vchnl_vf_send_del_hmc_objs_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending,
                                             uint32_t type, uint32_t start, uint32_t count);
wardel_status vchnl_vf_send_get_pe_stats_req(wardel_sc_dev* dev, wardel_vchnl_pending* pending);
wardel_status wardel_vchnl_recv_vf(wardel_sc_dev* dev, uint32_t vf_id, const uint8_t* answer,
                                   uint16_t length);

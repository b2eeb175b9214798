// The queues on which the engine names completion queues that have news (CEQ), and reports what
// befalls queue pairs and completion queues (AEQ). Only the "done" operations wait.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_cq.h"

constexpr uint32_t WARDEL_EVENT_QUEUE_RECORD_BYTES = 72;
constexpr uint32_t WARDEL_LARGEST_CEQ = 0x1'FFFF, WARDEL_LARGEST_AEQ = 0x7'FFFF;

// An AEQ has no id and no options.
struct wardel_event_queue_info {
    uint64_t physical;
    wardel_sc_dev* dev;
    void* entries;
    wardel_ring_mapping mapping;
    uint32_t count;
    uint32_t ceq_id;
    bool option60;
    uint8_t option_value;
};

struct wardel_event_queue {
    uint32_t signature;
    uint32_t size;
    wardel_event_queue_info info;
    uint32_t position;  // of the next entry
    uint8_t polarity;
};
struct wardel_sc_ceq : wardel_event_queue {};
struct wardel_sc_aeq : wardel_event_queue {};
static_assert(sizeof(wardel_event_queue) <= WARDEL_EVENT_QUEUE_RECORD_BYTES);

struct wardel_aeqe_info {
    uint64_t context;  // the record of the queue pair or completion queue
    uint32_t object_id;
    uint16_t event_id;
    uint16_t wqe_index;
    uint8_t state4;
    uint8_t state3;
    bool of_qp;
    bool of_cq;
    bool source_5_or_7;
    bool source_9_or_11;
    bool source_13_or_15;
    uint8_t field2;
    bool flag33;
};

// Each init stores its record in the device.
wardel_status wardel_sc_ceq_init(wardel_sc_ceq* ceq, const wardel_event_queue_info* info);
wardel_status wardel_sc_ceq_create(wardel_sc_ceq* ceq, uint64_t scratch, bool post);
wardel_status wardel_sc_ceq_destroy(wardel_sc_ceq* ceq, uint64_t scratch, bool post);
// Posts and waits.
wardel_status wardel_sc_cceq_create(wardel_sc_ceq* ceq, uint64_t scratch);
wardel_status wardel_sc_cceq_create_done(wardel_sc_ceq* ceq);
// From here on updates of segment descriptors are sent again.
wardel_status wardel_sc_cceq_destroy_done(wardel_sc_ceq* ceq);
// Null, with nothing consumed, unless the next entry names a completion queue.
wardel_sc_cq* wardel_sc_process_ceq(wardel_sc_dev* dev, wardel_sc_ceq* ceq);

wardel_status wardel_sc_aeq_init(wardel_sc_aeq* aeq, const wardel_event_queue_info* info);
wardel_status wardel_sc_aeq_create(wardel_sc_aeq* aeq, uint64_t scratch, bool post);
wardel_status wardel_sc_aeq_destroy(wardel_sc_aeq* aeq, uint64_t scratch, bool post);
wardel_status wardel_sc_aeq_create_done(wardel_sc_aeq* aeq);
wardel_status wardel_sc_aeq_destroy_done(wardel_sc_aeq* aeq);
// An event of a completion queue leaves wqe_index alone.
wardel_status wardel_sc_get_next_aeqe(wardel_sc_aeq* aeq, wardel_aeqe_info* info);
// At most 255 at a time.
wardel_status wardel_sc_repost_aeq_entries(wardel_sc_dev* dev, uint32_t count);

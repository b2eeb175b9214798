// What a virtual function does with its own registers. Its messages stand in jorsk_messages.h.
#pragma once
#include "module6/hardware/jorsk_hw.h"

jorsk_status jorsk_init_ops_vf(jorsk_hw* hw);

// Leaves the current address and the timer scale in every queue, where the next user looks for
// them; also after JORSK_FAIL_QUEUES_RUNNING.
jorsk_status jorsk_stop_hw_vf(jorsk_hw* hw);
jorsk_status jorsk_reset_hw_vf(jorsk_hw* hw);
// Counts the queues that the physical function has given; 0 after a failure.
jorsk_status jorsk_init_hw_vf(jorsk_hw* hw);
jorsk_status jorsk_read_mac_addr_vf(jorsk_hw* hw);
bool jorsk_is_slot_appropriate_vf(jorsk_hw* hw);
// A virtual function has no decoders.
jorsk_status jorsk_configure_dglort_map_vf(jorsk_hw* hw,
                                           const jorsk_dglort_description* description);

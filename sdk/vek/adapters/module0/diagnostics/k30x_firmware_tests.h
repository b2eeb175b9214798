// The tests of a 1 GbE controller's host interface and of KXB, its management firmware.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

enum TULM_KXB_STATE : uint32_t {
    TULM_KXB_NOT_AVAILABLE = 0,
    TULM_KXB_PASSED = 1,
    TULM_KXB_FAILED = 2,
};

// Any other code is the result word of the firmware's self test.
enum TULM_KXB_CODE : uint32_t {
    TULM_KXB_NO_CODE = 0,
    TULM_KXB_ADAPTER_NOT_KXB = 1,
    TULM_KXB_WRONG_NVM_TYPE = 2,
    TULM_KXB_DISABLED = 3,
    TULM_KXB_FW_CLOCK_ERROR = 5,
    TULM_KXB_FW_RESET_LOOP = 6,
    TULM_KXB_LAN_CONNECTIVITY_ERROR = 8,
    TULM_KXB_PACKET_TYPE_FILTERS_ERROR = 9,
};

TULM_ADAPTER_OPERATION _TulmK30xTestFirmwareInterface;  // an interface that is off passes
TULM_ADAPTER_OPERATION _TulmK30xTestKxb;
// A failed KXB test is told in *state and *code, not by the result.
VEK_STATUS _TulmK30xGetKxbStatus(TULM_ADAPTER_NODE* adapter, uint32_t* state, uint32_t* code,
                                 uint32_t* firmware_field);
// The status is that of the command. *result stays as it is when none is posted within 4 s.
VEK_STATUS _TulmK30xRunKxbSelfTest(TULM_ADAPTER_NODE* adapter, uint32_t* result);
VEK_STATUS _TulmK30xGetKxbFirmwareField(TULM_ADAPTER_NODE* adapter, uint32_t* field);

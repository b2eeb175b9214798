// The two IEEE 1588 stations. Both run until they are stopped, keep their results in the caller's
// record, and return the status of their last receive, which mostly found nothing.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

enum TULM_PTP_MESSAGE : uint8_t {
    TULM_PTP_SYNC = 0,
    TULM_PTP_DELAY_REQUEST = 1,
    TULM_PTP_FOLLOW_UP = 8,
    TULM_PTP_DELAY_RESPONSE = 9,
};

// Leaves its time stamp in TransmitTimestamp, or 0 when the hardware took none.
VEK_STATUS _TulmSendTimesyncMessage(TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync,
                                    uint8_t type, uint16_t sequence_id, uint64_t value);

TULM_TIMESYNC_TEST _TulmGenericTestTimesyncMasterMode, _TulmGenericTestTimesyncSlaveMode;

// The Qlx PHY of the 25 GbE adapters at work: temperature, counters, loopbacks, forward error
// correction and link training. Temperatures are in degrees Celsius.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekBrenqQlxGetPhyTemperature(VEK_ADAPTER_HANDLE handle, int8_t* degrees);
VEK_STATUS _VekBrenqQlxGetPhyTemperatureThreshold(VEK_ADAPTER_HANDLE handle, int8_t* degrees);
// The PHY has no threshold below -75.
VEK_STATUS _VekBrenqQlxSetPhyTemperatureThreshold(VEK_ADAPTER_HANDLE handle, int8_t degrees);
// Writes bytes 1 (temperature) and 2 (threshold) of the record.
VEK_STATUS _VekBrenqQlxReadThermalData(VEK_ADAPTER_HANDLE handle, void* record);

// Refreshes the adapter's ExternalPhyStatistics, and starts the counters if they stand still. At a
// speed for which the PHY has no counters it succeeds and does nothing. After a failure the
// counts that were read before it are new, the others as they were.
VEK_STATUS _VekBrenqQlxGetTxRxStatistics(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                         uint8_t receive);
// Clears the PHY's counters, not the adapter's copy.
VEK_STATUS _VekBrenqQlxClearStatiscs(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqQlxResetStatiscs(VEK_ADAPTER_HANDLE handle, uint16_t block);

VEK_STATUS _VekBrenqQlxSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// Both answer whether the loopback is ON afterwards: 0 is the success of switching it off.
uint8_t _VekBrenqQlxSetPcsLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable);
uint8_t _VekBrenqQlxSetPmaLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// Whether all lanes are as `looped` says; false too when one cannot be read.
bool _VekBrenqQlxArePcsLanes(VEK_ADAPTER_HANDLE handle, bool looped);
bool _VekBrenqQlxArePmaLanes(VEK_ADAPTER_HANDLE handle, bool looped);

// The options of a kind are read back only while it is on.
constexpr uint32_t QLX_FEC_RS = 0x01;
constexpr uint32_t QLX_FEC_RS_BYPASS_CORRECTION = 0x02;
constexpr uint32_t QLX_FEC_RS_ERROR_INDICATION = 0x04;
constexpr uint32_t QLX_FEC_BASE_R = 0x08;
constexpr uint32_t QLX_FEC_BASE_R_ERROR_INDICATION = 0x10;

// Lanes 0 to 4; any `side` but 0 is the second. What the lane is not able to do is left off.
VEK_STATUS _VekBrenqQlxSetFecMode(VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side,
                                  uint32_t mode);
VEK_STATUS _VekBrenqQlxGetFecMode(VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side,
                                  uint32_t* mode);

struct QLX_KR_TRAINING_LOG {
    uint16_t Reserved;
    uint16_t Summary;
    uint16_t Words[37];  // word 10 is not used
};

// Always succeeds. What cannot be read stays as it was; a lane that stays busy gives what it shows.
VEK_STATUS _VekBrenqQlxGetKrTrainingLogs(VEK_ADAPTER_HANDLE handle, uint8_t lane,
                                         QLX_KR_TRAINING_LOG* log);

// Two bits of each of 19 status registers; 0 after a failure.
VEK_STATUS _VekBrenqQlxGetLinkStatusBits(VEK_ADAPTER_HANDLE handle, uint64_t* bits);

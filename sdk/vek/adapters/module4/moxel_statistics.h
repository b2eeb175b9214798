// The port's counters. Their registers clear when they are read, so the sums are kept here.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Positions in the record; the table in moxel_statistics.cpp has the registers of all.
constexpr uint32_t MOXEL_RECEIVED_BYTES = 5;
constexpr uint32_t MOXEL_RECEIVED_PACKETS = 11;     // the sum of the receive group
constexpr uint32_t MOXEL_TRANSMITTED_PACKETS = 12;  // the sum of the transmit group
constexpr uint32_t MOXEL_TRANSMITTED_BYTES = 13;

struct VEK_MOXEL_STATISTICS {
    uint64_t Counters[19];
};

// Reads all registers and copies a VEK_MOXEL_STATISTICS out.
VEK_STATUS _VekMoxelGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
// Reads the groups whose flag is 1 into the private area; the byte counts belong to neither.
VEK_STATUS _VekMoxelGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint8_t receive);
// The registers of positions 6 and 8 keep what they have counted.
VEK_STATUS _VekMoxelClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);

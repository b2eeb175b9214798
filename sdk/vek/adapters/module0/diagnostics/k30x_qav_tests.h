// The tests of the K461's IEEE 802.1Qav transmit scheduling. One runs at a time in the process.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

struct TULM_QAV_QUEUE_CONFIGURATION {
    uint8_t Enabled;
    uint32_t BufferSize;        // share of the packet buffer, up to 60
    uint8_t PrefetchThreshold;  // up to 16
    uint8_t MainPriority;       // 0 or 1; not written to the hardware
    uint8_t QavPriority;        // up to 3
    uint8_t SrMode;
    uint32_t IdleSlope;  // 61034 is the line rate
    uint32_t CreditMax;
};

struct TULM_QAV_CONFIGURATION {
    uint32_t TxPacketMaxSize;  // up to 9727
    uint8_t QavMode;
    uint32_t FetchingPolicy;  // 0 round robin, 1 most empty first
    uint32_t LaunchPolicy;    // 0 strict priority, 1 stream reservation
    uint8_t FetchTimer;
    uint8_t LaunchTimer;
    TULM_QAV_QUEUE_CONFIGURATION* Queues;
    uint8_t QueueCount;  // 2 to 4
};

constexpr uint8_t TULM_QAV_NO_QUEUE = 255;

// Puts the registers back on every path. The test's rings stay, but for the priority test.
VEK_STATUS _TulmK461QavTestsEngine(TULM_ADAPTER_NODE* adapter, uint32_t test,
                                   VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop);
VEK_STATUS _TulmK461QavPriorityTest(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop);

// Saves the registers first. The caller provides Queues and QueueCount.
VEK_STATUS _TulmConfigureQavTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                                 VEK_LINK_SETTINGS* settings, TULM_QAV_CONFIGURATION* qav);
VEK_STATUS _TulmSetQavConfigurationGlobalParameters(TULM_ADAPTER_NODE* adapter,
                                                    const TULM_QAV_CONFIGURATION* qav);
VEK_STATUS _TulmSetQavConfigurationQueueParameters(TULM_ADAPTER_NODE* adapter, uint8_t queue,
                                                   const TULM_QAV_CONFIGURATION* qav);
void _TulmSaveRestoreQavRegisters(TULM_ADAPTER_NODE* adapter, bool restore);
uint8_t _TulmQavSelectQueue(TULM_ADAPTER_NODE* adapter, uint32_t test, uint32_t interval,
                            uint32_t* underruns);
// Interval 0 sets the expectations; the others measure and judge.
bool _TulmQavCheckBandwidth(TULM_ADAPTER_NODE* adapter, uint32_t test, uint32_t interval);

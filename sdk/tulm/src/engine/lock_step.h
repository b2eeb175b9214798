// The tests that send a packet and wait for it to come back before they send the next. The adapter
// has been started, and its statistics are not cleared. PacketsToSend 0 is no limit. A run that was
// stopped, or went on past failures, succeeds if its last packet did.
#pragma once
#include <cstdint>

#include "engine/packet_source.h"
#include "tulm/diagnostics.h"
#include "vek/os.h"

// Hands over to the offload form if _TulmUseTxOffloadLockStep says so, else with BytesPerTransmit
// to the burst form.
TULM_PACKET_TEST _TulmGenericTestTransmitAndReceiveLockStep;
// Bursts of BytesPerTransmit bytes.
TULM_PACKET_TEST _TulmGenericTestTransmitAndReceiveLockStepEx;
// Expects the segments of each packet where the hardware cuts it.
TULM_PACKET_TEST _TulmGenericTestTransmitAndReceiveLockStepWithTxOffload;
// A cycle that brings only frames for others counts as good, unless ten before it did the same.
TULM_PACKET_TEST _TulmGenericTestTransmitAndReceiveLockStepWithMngTolerance;
// Sends eight packets before it takes them back, on the queue of the same number; or hands over to
// the offload form. The names are for the trace, and source.Packet is not used.
VEK_STATUS _TulmRunLockStepInBatches(const char* name, const char* name_in_summary,
                                     const PACKET_SOURCE& source, TULM_STOP_WORD* stop);
bool _TulmUseTxOffloadLockStep(const TULM_ADAPTER_NODE* adapter,
                               const TULM_TXRX_PARAMETERS* parameters);

// Advances *vlan and puts it into the control word, if the parameters ask for tags.
VEK_STATUS _TulmSetNextVlanTag(const TULM_ADAPTER_NODE* adapter,
                               const TULM_TXRX_PARAMETERS* parameters, uint32_t* control,
                               uint32_t* vlan);
VEK_STATUS _TulmCheckReceivedVlanTag(const TULM_ADAPTER_NODE* adapter,
                                     const TULM_TXRX_PARAMETERS* parameters, uint32_t control,
                                     uint32_t receive_status, uint32_t vlan);

// ---- One worker for each queue: count them, allocate, fill in each context, run, free.

struct TULM_THREAD_CONTEXT {
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;  // only read
    const uint8_t* Destination;
    uint32_t Queue;  // to send and to receive on, and the worker's row of adapter->ThreadQueues
    uint32_t DataLength;
    const uint8_t* Data;
    VEK_THREAD Thread;
    TULM_STOP_WORD* Stop;
    VEK_STATUS Result;    // of the worker's last packet
    VEK_SPIN_LOCK* Lock;  // set by the allocation
};

uint32_t _TulmGetTxRxThreadCount(const VEK_ADAPTER_HANDLE* handle,
                                 const TULM_TXRX_PARAMETERS* parameters);
// Makes adapter->ThreadQueues, too. Null after a failure. `lock` outlives the contexts.
TULM_THREAD_CONTEXT* _TulmAllocateThreadContexts(TULM_ADAPTER_NODE* adapter, VEK_SPIN_LOCK* lock,
                                                 uint32_t count);
void _TulmFreeThreadContexts(TULM_ADAPTER_NODE* adapter, TULM_THREAD_CONTEXT* contexts,
                             uint32_t count);
// Returns when all have ended; the status is that of the first thread that could not be started.
VEK_STATUS _TulmRunTxRxThreads(VEK_THREAD_ROUTINE* routine, TULM_THREAD_CONTEXT* contexts,
                               uint32_t count);
void _TulmSumThreadStatistics(TULM_ADAPTER_NODE* adapter, uint32_t count);
// All workers count what they send in the first row, and take their targets from its counts.
VEK_THREAD_ROUTINE _TulmGenericTransmitReceiveThread;

// The RDMA protocol engine of a 40 GbE adapter: its bring-up and release, iWARP connections,
// registered memory, work requests and their completions. The order is: engine, connections, tags,
// traffic; then connections, tags and engine are freed. One caller at a time.
//
// What needs the control queue pair gives VEK_QUEUE_ENABLE_FAILED without it. What the engine
// refuses or does not answer gives VEK_INITIALIZATION_FAILED. A queue that cannot be destroyed
// keeps its memory, which the engine may still use.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_operations.h"
#include "vek/records.h"
#include "vek/status.h"

// Addresses and ports in host order.
struct VEK_IWARP_CONNECTION {
    const uint8_t* MacAddress;
    uint16_t ArpIndex;
    uint32_t LocalAddress;
    uint32_t RemoteAddress;
    uint16_t LocalPort;
    uint16_t RemotePort;
    uint16_t PdId;
    uint32_t QpId;
    uint32_t CqId;
    wardel_tcp_offload_info* Tcp;  // both null for the defaults; else partly overwritten
    wardel_iwarp_offload_info* Iwarp;
};

// Starts as zeros. The engine knows where it lies, so it must not move while it is set up. An
// address or port is there once its entry exists.
struct VEK_IWARP_RESOURCES {
    uint8_t MacAddress[6];
    uint32_t LocalAddress;
    uint32_t RemoteAddress;
    uint16_t LocalPort;
    uint16_t RemotePort;
    uint16_t ArpIndex;
    uint8_t IpIndex;
    wardel_sc_pd Pd;
    wardel_sc_qp Qp;
    wardel_sc_cq Cq;
};

struct VEK_IWARP_STAG {
    void* Buffer;  // DMA memory
    uint64_t PhysicalAddress;
    uint32_t Length;
    const wardel_sc_pd* Pd;
    uint32_t Index;
    uint16_t Access;
    uint32_t Addressing;
};
static_assert(sizeof(VEK_IWARP_STAG) == 48);

// ---- The engine

// After a failure nothing of it is left. An engine that is still up is released first.
VEK_STATUS _VekBrenqInitializeProtocolEngine(VEK_ADAPTER_HANDLE handle, uint16_t vsi,
                                             uint8_t is_pf);
// Ends at the first queue that cannot be destroyed; may be called again.
VEK_STATUS _VekBrenqReleaseProtocolEngine(VEK_ADAPTER_HANDLE handle);

// Their steps. Of the flags only the value 1 counts.
bool _VekBrenqIsProtocolEngineEnabled(VEK_ADAPTER_HANDLE handle, uint8_t read);
VEK_STATUS _VekBrenqEnableProtocolEngineForVsi(VEK_ADAPTER_HANDLE handle, uint16_t vsi,
                                               uint8_t rdma, uint8_t uda);
VEK_STATUS _VekBrenqEnableVsiLoopback(VEK_ADAPTER_HANDLE handle, uint16_t vsi, uint8_t enable,
                                      uint8_t ignored);
VEK_STATUS _VekBrenqInitializeProtocolEngineSharedCodeDevice(VEK_ADAPTER_HANDLE handle,
                                                             uint8_t is_pf);
VEK_STATUS _VekBrenqFreeProtocolEngineSharedCodeDevice(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqInitializePeControlQueuePair(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqDestroyPeControlQueuePair(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqAllocateHmcForProtocolEngine(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqFreeHmcForProtocolEngine(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqInitializePeControlCompletionQueue(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqDestroyPeControlCompletionQueuePair(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqInitializePeControlCompletionEventQueue(VEK_ADAPTER_HANDLE handle,
                                                            uint32_t count);
VEK_STATUS _VekBrenqDestroyPeControlCompletionEventQueue(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqInitializePeAsynchronousEventQueue(VEK_ADAPTER_HANDLE handle, uint32_t count);
VEK_STATUS _VekBrenqDestroyPeAsynchronousEventQueue(VEK_ADAPTER_HANDLE handle);

// ---- Connections

// What a failed set-up has done stays, for _VekBrenqFreeIwarpResources.
VEK_STATUS _VekBrenqInitializeIwarpResources(VEK_ADAPTER_HANDLE handle,
                                             const VEK_IWARP_CONNECTION* connection,
                                             VEK_IWARP_RESOURCES* resources);
VEK_STATUS _VekBrenqFreeIwarpResources(VEK_ADAPTER_HANDLE handle, VEK_IWARP_RESOURCES* resources);
void _VekBrenqInitTcpOffloadInfo(wardel_tcp_offload_info* info);
void _VekBrenqInitIwarpOffloadInfo(wardel_iwarp_offload_info* info);

enum VEK_PE_TABLE_ACTION : uint32_t { VEK_PE_ALLOCATE = 0, VEK_PE_ADD = 1, VEK_PE_DELETE = 2 };

// Their steps. Without `mac` the ARP entry is deleted.
VEK_STATUS _VekBrenqManagePeArpTable(VEK_ADAPTER_HANDLE handle, const uint8_t* mac,
                                     uint16_t arp_index);
VEK_STATUS _VekBrenqAllocatePeIpTableEntry(VEK_ADAPTER_HANDLE handle, uint8_t* index);
// An addition needs an address of either kind, but the entry holds only `mac`.
VEK_STATUS _VekBrenqManagePeIpTable(VEK_ADAPTER_HANDLE handle, const uint8_t* mac,
                                    uint32_t ipv4_address, uint64_t ipv6_word_a,
                                    uint64_t ipv6_word_b, VEK_PE_TABLE_ACTION action,
                                    uint8_t* index);
VEK_STATUS _VekBrenqManageAcceleratedPortBitVectorTable(VEK_ADAPTER_HANDLE handle, uint16_t port,
                                                        bool add);
VEK_STATUS _VekBrenqCreateProtectionDomain(VEK_ADAPTER_HANDLE handle, uint16_t pd_id,
                                           wardel_sc_pd* pd);
// Does nothing: the engine finds its connections without such entries.
VEK_STATUS _VekBrenqManagePeQuadHashTable(VEK_ADAPTER_HANDLE handle, VEK_PE_TABLE_ACTION action,
                                          uint32_t qp_id, uint32_t local_address,
                                          uint32_t remote_address, uint16_t local_port,
                                          uint16_t remote_port);
// A failed creation and a destroy leave the record cleared.
VEK_STATUS _VekBrenqInitializePeCompletionQueue(VEK_ADAPTER_HANDLE handle, uint32_t cq_id,
                                                wardel_sc_cq* cq);
VEK_STATUS _VekBrenqDestroyPeCompletionQueue(VEK_ADAPTER_HANDLE handle, wardel_sc_cq* cq);
VEK_STATUS _VekBrenqInitializePeQueuePair(VEK_ADAPTER_HANDLE handle, wardel_sc_pd* pd,
                                          const wardel_qp_context_info* qp_info, uint32_t qp_id,
                                          wardel_sc_qp* qp);
VEK_STATUS _VekBrenqDestroyPeQueuePair(VEK_ADAPTER_HANDLE handle, wardel_sc_qp* qp);

// ---- Memory and traffic

// Allocates a buffer of zeros, and registers it. `pd` must outlive the tag.
VEK_STATUS _VekBrenqRegisterPeSteeringTag(VEK_ADAPTER_HANDLE handle, const wardel_sc_pd* pd,
                                          uint32_t stag_index, uint32_t length, uint16_t access,
                                          VEK_IWARP_STAG* stag);
// Frees the buffer whatever the engine answers.
VEK_STATUS _VekBrenqFreePeSteeringTag(VEK_ADAPTER_HANDLE handle, VEK_IWARP_STAG* stag);
// The whole buffer, with a completion.
VEK_STATUS _VekBrenqPostWorkRequestToIwarpSendQueue(const VEK_IWARP_STAG* stag,
                                                    VEK_IWARP_RESOURCES* resources, uint64_t wr_id);
VEK_STATUS _VekBrenqPostWorkRequestToIwarpReceiveQueue(const VEK_IWARP_STAG* stag,
                                                       VEK_IWARP_RESOURCES* resources,
                                                       uint64_t wr_id);
// Looks once; no completion is a failure too. How the request fared is in info->status.
VEK_STATUS _VekBrenqGetWorkQueueCompletion(VEK_IWARP_RESOURCES* resources, wardel_completion* info);

// What a port receives: its pools, address entries, VLAN filter and promiscuous modes; and the
// counters of all packets and of damaged ones.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Address entry i goes to pool i modulo the number of pools, and stays there after switching off.
VEK_STATUS _VekLorvexSetQuvixMode(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// Over how many queues each of the first `pools` hashes; 0: they do not.
void _VekLorvexSplitPools(VEK_ADAPTER_HANDLE handle, uint32_t pools, uint32_t queues);
void _VekV128SwitchPools(VEK_ADAPTER_HANDLE handle, bool on);  // without the addresses
// Each pointer may be null.
VEK_STATUS _VekLorvexGetQueueLimits(VEK_ADAPTER_HANDLE handle, uint32_t* pools,
                                    uint32_t* queues_per_pool, uint8_t* spread);

// On, tags are stripped, and all VLANs pass but 32 to 63 and the even ones from 4064 on.
VEK_STATUS _VekLorvexSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable);
uint8_t _VekLorvexIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan);

// Bit 0 every unicast, bit 1 every multicast, bit 2 broadcasts. Programming a receive ring switches
// all three on, and the storing of bad packets.
VEK_STATUS _VekLorvexSetPromiscuousMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
VEK_STATUS _VekLorvexSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// The result is the hardware code's.
VEK_STATUS _VekLorvexWriteReceiveAddressEntry(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                              uint32_t index);
// *pools is a pool's number on the V128, else a bit for each. It and `valid` may be null.
VEK_STATUS _VekLorvexReadReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index, uint8_t* address,
                                        uint64_t* pools, uint8_t* valid);

// Both add clear-on-read counters to the statistics record.
VEK_STATUS _VekLorvexGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                            uint8_t receive);
uint32_t _VekLorvexGetHwStatFailures(VEK_ADAPTER_HANDLE handle);

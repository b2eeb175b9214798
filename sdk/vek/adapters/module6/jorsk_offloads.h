// Offloads, receive-side scaling and the VLAN table of an adapter.
#pragma once
#include <cstdint>

#include "module6/jorsk_descriptors.h"
#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekJorskSetCapabilities(VEK_ADAPTER_HANDLE handle);
uint32_t _VekJorskGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle);
uint8_t _VekJorskIsTimeSyncSupported(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskInitializeTsoConfiguration(VEK_ADAPTER_HANDLE handle);

// Only receive-side scaling has registers; the others are asked for in each descriptor.
VEK_STATUS _VekJorskSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t requested);
VEK_STATUS _VekJorskSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                            const VEK_ADAPTER_CONFIGURATION* configuration);
// Adds what the enabled offloads need for the packet that the adapter's configuration describes.
// VEK_INVALID_PARAMETER: the packet cannot be segmented.
VEK_STATUS _VekJorskSetupChecksumOffloadContext(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                VEK_JORSK_TX_DESCRIPTOR* descriptor);

VEK_STATUS _VekJorskSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekJorskGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                                  uint32_t* table_size);
uint8_t _VekJorskReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t hash);

uint8_t _VekJorskIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan);
// Lets all VLANs pass but 32 to 63 and 4064 to 4095. It cannot be switched off.
VEK_STATUS _VekJorskSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// The family has neither; only the second answers with success.
VEK_STATUS _VekJorskSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekJorskSetPromiscuousMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);

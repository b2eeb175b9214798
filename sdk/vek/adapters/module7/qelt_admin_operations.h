// The admin queue as the library's callers see it. A descriptor has 32 bytes.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Each ring gets this many entries, at most 1023.
VEK_STATUS _VekQeltInitializeAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t entries);
VEK_STATUS _VekQeltStopAdminQ(VEK_ADAPTER_HANDLE handle);

// Always waits for the answer. With `with_completion` 1 the descriptor's cookie is the address of a
// qelt_cq_completion, which is called when the command's slot is reclaimed.
VEK_STATUS _VekQeltSendAdminQCommand(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                     uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                     uint8_t with_completion);
VEK_STATUS _VekQeltCleanupAdminQ(VEK_ADAPTER_HANDLE handle);

// Without an event the outputs are zeros; so is the buffer behind the message, up to 4096 bytes.
VEK_STATUS _VekQeltReceiveAdminQEvent(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                      uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                      uint32_t* pending);

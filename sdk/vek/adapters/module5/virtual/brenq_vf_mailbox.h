// The admin queue of a virtual function (VF), and messages from it to its port (PF). None travel
// the other way, whatever the names say.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t BRENQ_VF_LIMIT = 256;  // so many have registers

// A running queue of another size is set up anew; one of this size is
// VEK_ADMINQ_INITIALIZATION_FAILED, and goes on running.
VEK_STATUS _VekBrenqVfInitializeAdminQ(VEK_VF_RECORD* vf, uint32_t entries);
VEK_STATUS _VekBrenqVfStopAdminQ(VEK_VF_RECORD* vf);
// Its two rings, in the sizes and with the registers that the VF's hardware structure names.
VEK_STATUS _VekBrenqVfInitializeAdminSendQueue(VEK_VF_RECORD* vf);
VEK_STATUS _VekBrenqVfInitializeAdminReceiveQueue(VEK_VF_RECORD* vf);

// Succeeds and sends nothing.
VEK_STATUS _VekBrenqVfSendMessageToPf(VEK_VF_RECORD* vf, const void* message, uint16_t length);
VEK_STATUS _VekBrenqVfSendMessageToPfWithBuffer(VEK_VF_RECORD* vf, uint32_t vf_number,
                                                const void* message, uint16_t length);

// The port waits 100 ms for a VF's message, and drops other events meanwhile. *length: the room on
// entry, the message's length on return; a longer message is cut, with VEK_NOT_ENOUGH_SPACE.
VEK_STATUS _VekBrenqVfReceiveMessageFromPf(VEK_ADAPTER_HANDLE handle, void* message,
                                           uint16_t* length);
// A VF cannot receive: VEK_NOT_IMPLEMENTED, after the same wait.
VEK_STATUS _VekBrenqVfReceiveMessageFromPfWithBuffer(VEK_VF_RECORD* vf, void* message,
                                                     uint16_t* length);

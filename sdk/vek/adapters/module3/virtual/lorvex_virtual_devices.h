// A port's side of its virtual functions: switching them on, listing them, and their mailboxes.
// A virtual function is no PCI function that the system lists; its location is made here.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// What VekWriteMailbox and VekReadMailbox are given; the words follow.
struct alignas(uint32_t) LORVEX_MESSAGE {
    uint16_t Function;  // not used by a virtual function
    uint16_t Length;    // in words
};

inline uint32_t* _VekLorvexWordsOf(LORVEX_MESSAGE* message) {
    return reinterpret_cast<uint32_t*>(message + 1);
}

// ---- The port

uint32_t _VekLorvexGetNumOfSupportedVfs(VEK_ADAPTER_HANDLE handle);
// Whether the port's queues are divided among virtual functions. A reset ends that.
bool _VekLorvexHasFunctions(VEK_ADAPTER_HANDLE handle);
// At most 64; function i gets pool i and receive address i + 1. The port's switch is set up only
// once after each reset. While a port has some, their number stays.
VEK_STATUS _VekLorvexEnableVirtualDevices(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                          uint8_t enable);
// *count: room on entry, locations stored on return. At most 40: a location cannot name more.
VEK_STATUS _VekLorvexGetVirtualDeviceInfo(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* locations,
                                          uint32_t* count);
// Every failure is VEK_TIMEOUT. The read waits 5 s for a message.
VEK_STATUS _VekLorvexWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message);
VEK_STATUS _VekLorvexReadMailbox(VEK_ADAPTER_HANDLE handle, void* message);

// ---- Locations

bool _VekLorvexIsVirtualDevice(const VEK_DEVICE_LOCATION& location);
// As VEK_VIRTUAL_FUNCTION::Number has it.
uint32_t _VekLorvexVirtNumberOf(const VEK_DEVICE_LOCATION& location);
// VEK_INVALID_PCI_SLOT unless it is a virtual function of a V129 or V344.
VEK_STATUS _VekLorvexGetVirtualDeviceInformation(VEK_DEVICE_LOCATION location, VEK_DEVICE* device);

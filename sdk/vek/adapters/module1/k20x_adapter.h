// The private area of a 100 Mb adapter, its life cycle and its configure byte map. Each topic
// stores its own operations in the function table.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module1/k20x_registers.h"

// Callers get copies of these two records, so their places are fixed.
struct VEK_K20X_CB_RECORD {
    uint64_t PhysicalAddress;
    void* Block;
    uint32_t Length;  // of the frame in the block
    uint8_t* Staged;  // a packet that waits for VekTransmitPackets
    uint32_t StagedLength;
    VEK_K20X_CB_RECORD* Next;
    VEK_K20X_CB_RECORD* Previous;
};
struct VEK_K20X_RFD_RECORD {
    uint64_t PhysicalAddress;
    void* Block;
    VEK_K20X_RFD_RECORD* Next;
    VEK_K20X_RFD_RECORD* Previous;
};
static_assert(sizeof(VEK_K20X_CB_RECORD) == 56 && sizeof(VEK_K20X_RFD_RECORD) == 32);

struct VEK_K20X_CONFIG_BYTE_MAP {
    uint8_t Bytes[32];
};

// Places in Statistics, whose first 16 are the controller's counters.
constexpr uint32_t K20X_FRAMES_SENT = 0;
constexpr uint32_t K20X_FRAMES_RECEIVED = 9;
constexpr uint32_t K20X_CRC_ERRORS = 10;
constexpr uint32_t K20X_ALIGNMENT_ERRORS = 11;
constexpr uint32_t K20X_OVERRUNS = 13;
constexpr uint32_t K20X_BYTES_SENT = 21;
constexpr uint32_t K20X_BYTES_RECEIVED = 22;

constexpr uint32_t K20X_LARGEST_FRAME = 1518;

struct VEK_K20X_ADAPTER_INTERFACE {
    uint64_t Statistics[23];
    void* StatisticsDump;
    VEK_K20X_RFD_RECORD* RfdRing;  // without a ring all its pointers are null
    VEK_K20X_RFD_RECORD* RxToProcess;
    VEK_K20X_CB_RECORD* CbRing;
    VEK_K20X_CB_RECORD* CbToCleanUp;
    VEK_K20X_CB_RECORD* CbToSend;
    uint16_t AdvertisementWord;
    uint8_t LinkOverrideLow;
    uint8_t LinkOverrideHigh;
    bool AdapterStarted;
    bool ReceiveUnitStarted;
    bool CommandUnitRunning;
    bool NopBeforeTransmit;
    uint16_t EepromWordCount;  // 0: not detected
    bool HardwareResetDone;
    VEK_K20X_CONFIG_BYTE_MAP ConfigByteMap;
    uint32_t LoopbackMode;
};
static_assert(sizeof(VEK_K20X_ADAPTER_INTERFACE) == 280);

inline VEK_K20X_ADAPTER_INTERFACE* K20xOf(VEK_ADAPTER_HANDLE handle) {
    return static_cast<VEK_K20X_ADAPTER_INTERFACE*>(handle->PrivateData);
}

inline bool IsEarlyK20x(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType < VekMakeMacType(VEK_MODULE_K20X, 8);
}

// A failure leaves nothing allocated or mapped, and the function table empty.
VEK_STATUS VekK20xInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                    VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags);
VEK_STATUS _VekK20xReleaseAdapter(VEK_ADAPTER_HANDLE handle);
// The receive unit is switched on separately. After a failure the next start begins with a hardware
// reset.
VEK_STATUS VekK20xStartAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekK20xStopAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK20xResetAdapter(VEK_ADAPTER_HANDLE handle);

// *size is the caller's room; when that is too small it becomes 32. Only the setter tells the
// controller.
VEK_STATUS _VekK20xSetConfigurationByteMap(VEK_ADAPTER_HANDLE handle, const void* map,
                                           uint32_t* size);
VEK_STATUS _VekK20xGetConfigurationByteMap(VEK_ADAPTER_HANDLE handle, void* map, uint32_t* size);
void _VekK20xSetDefaultConfigurationByteMap(VEK_ADAPTER_HANDLE handle);
void _VekK20xPrintConfigurationByteMap(VEK_ADAPTER_HANDLE handle);

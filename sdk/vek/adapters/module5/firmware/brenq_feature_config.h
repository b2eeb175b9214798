// Configurable features of the NVM: the firmware's commands that write and read their records, and
// the block that holds the chosen values, on the device or in an image.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// One record of the block. Both numbers are stored high byte first.
struct BRENQ_FEATURE_ITEM {
    uint8_t Id[2];
    uint8_t Value[2];
};

uint8_t _VekBrenqIsNvmFeatureConfigSupported(VEK_ADAPTER_HANDLE handle);

// `length` counts bytes and `count` records, which go to the firmware as they are. The caller of a
// write holds write ownership and updates the checksum afterwards; the change takes effect at the
// next restart. Element 0 reads from the first record on; *count changes only on success.
VEK_STATUS _VekBrenqWriteNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, void* buffer, uint16_t length,
                                          uint16_t count);
VEK_STATUS _VekBrenqWriteNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, void* buffer,
                                                uint16_t length, uint16_t count);
VEK_STATUS _VekBrenqReadNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer,
                                         uint16_t length, uint16_t* count);
VEK_STATUS _VekBrenqReadNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, uint32_t element,
                                               void* buffer, uint16_t length, uint16_t* count);
VEK_STATUS _VekBrenqSendNvmFeatureConfigWrite(VEK_ADAPTER_HANDLE handle, void* buffer,
                                              uint16_t length, uint16_t count, bool direct);
VEK_STATUS _VekBrenqSendNvmFeatureConfigRead(VEK_ADAPTER_HANDLE handle, uint32_t element,
                                             void* buffer, uint16_t length, uint16_t* count,
                                             bool direct);

// The same through the base driver, in driverless mode. These take ownership themselves.
VEK_STATUS _VekBrenqBaseDriverWriteNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, void* buffer,
                                                    uint16_t length, uint16_t count);
VEK_STATUS _VekBrenqBaseDriverWriteNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, void* buffer,
                                                          uint16_t length, uint16_t count);
VEK_STATUS _VekBrenqBaseDriverReadNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, uint32_t element,
                                                   void* buffer, uint16_t length, uint16_t* count);
VEK_STATUS _VekBrenqBaseDriverReadNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle,
                                                         uint32_t element, void* buffer,
                                                         uint16_t length, uint16_t* count);
VEK_STATUS _VekBrenqBaseDriverSendNvmFeatureConfigWrite(VEK_ADAPTER_HANDLE handle, void* buffer,
                                                        uint16_t length, uint16_t count,
                                                        bool direct);
VEK_STATUS _VekBrenqBaseDriverSendNvmFeatureConfigRead(VEK_ADAPTER_HANDLE handle, uint32_t element,
                                                       void* buffer, uint16_t length,
                                                       uint16_t* count, bool direct);

// *count: the room of `items` in, the block's records out; null `items` only counts them.
// An NVM without a block is "Feature not enabled in HW", with a count of 0.
VEK_STATUS _VekBrenqReadDeviceFeatureConfiguration(VEK_ADAPTER_HANDLE handle,
                                                   BRENQ_FEATURE_ITEM* items, uint32_t* count);

// The same for an image. One that ends inside the block is bad; *count then tells the items read.
VEK_STATUS _VekBrenqReadImageFeatureConfiguration(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                                  uint32_t word_count, BRENQ_FEATURE_ITEM* items,
                                                  uint32_t* count);

// Replaces the block's records. The block may shrink; more items than it holds change nothing.
VEK_STATUS _VekBrenqWriteImageFeatureConfiguration(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                   uint32_t word_count,
                                                   const BRENQ_FEATURE_ITEM* items, uint32_t count);

// Finding, listing and selecting the QSFP+ adapters. A controller has one PCI function for each
// port; one of them stands for it and is called usable.
#pragma once
#include <cstdint>

#include "adapter_record.h"
#include "messages.h"
#include "tulm/adapter_list.h"

constexpr uint32_t ZMU_MAX_LIST_ENTRIES = 1024;
using ZMU_USABLE_MARKS = uint8_t[ZMU_MAX_LIST_ENTRIES];  // 1 for each usable entry of the list

// *list starts as null and is the caller's to free, after a failure too.
ZMU_STATUS ZmuInventoryQsfpDevices(TULM_ADAPTER_LIST** list, ZMU_USABLE_MARKS usable);
uint32_t ZmuCountUsableAdapters(const ZMU_USABLE_MARKS usable, uint32_t entry_count);
// The list position of usable entry `index` (from 0); `entry_count` when there is none.
uint32_t ZmuGetUsableAdapterPosition(const ZMU_USABLE_MARKS usable, uint32_t entry_count,
                                     uint32_t index);

ZMU_STATUS ZmuDisplayDevices();

// Opens the adapter in row `index` (from 0) of the device list. ZmuReleaseDevice has to follow,
// after a failure too.
ZMU_STATUS ZmuSelectDevice(uint32_t index, TULM_ADAPTER_LIST** list, TULM_ADAPTER_NODE** entry,
                           ZMU_ADAPTER_STRUCTURE* record);
void ZmuReleaseDevice(TULM_ADAPTER_LIST** list, TULM_ADAPTER_NODE* entry,
                      ZMU_ADAPTER_STRUCTURE* record);

ZMU_STATUS ZmuCheckBaseDriverVersion(TULM_ADAPTER_NODE* entry);
// Whether a base driver of this version ("1.3.17") is new enough on that system.
bool ZmuIsBaseDriverVersionSupported(const char* version, uint32_t os_type);

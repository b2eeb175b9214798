// The commands /INFO and /SET. `index` is the adapter's row in the device list, from 0.
#pragma once
#include <cstdint>

#include "adapter_record.h"
#include "messages.h"
#include "tulm/adapter_list.h"

ZMU_STATUS ZmuDisplayLinkModeInfo(uint32_t index);
// `name` is a mode's name or its first word, in any case. The mode holds from the next restart.
ZMU_STATUS ZmuSetLinkMode(uint32_t index, const char* name);

void ZmuDisplaySupportedLinkModes(const ZMU_ADAPTER_STRUCTURE* record);
// On an open entry whose record has been parsed. Ownership of the flash is given back in every
// case.
ZMU_STATUS ZmuDeviceSetLinkMode(TULM_ADAPTER_NODE* entry, TULM_ADAPTER_LIST* list,
                                ZMU_ADAPTER_STRUCTURE* record, const char* name);

#include "adapter_record.h"

#include "messages.h"
#include "vek/os.h"

void ZmuInitAdapterStructure(ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    *record = {};
}

void ZmuFreeAdapterStructure(ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    for (uint32_t i = 0; i < record->OptionCount; ++i) VekFreeMemory(record->Options[i].Name);
    VekFreeMemory(record->Options);
    *record = {};
}

// What the utility knows of one adapter.
#pragma once
#include <cstdint>

struct ZMU_LINK_MODE_OPTION {
    uint16_t Code;
    uint16_t NameWords;
    char* Name;
};

struct ZMU_ADAPTER_STRUCTURE {
    uint64_t MacType;
    uint32_t Position;  // in the adapter list
    uint32_t Segment;
    uint32_t Bus;
    uint32_t Device;
    uint32_t Function;
    uint16_t CurrentCode;
    uint16_t OptionCount;
    ZMU_LINK_MODE_OPTION* Options;  // owned, with their names
    uint8_t RevisionId;
};

void ZmuInitAdapterStructure(ZMU_ADAPTER_STRUCTURE* record);
void ZmuFreeAdapterStructure(ZMU_ADAPTER_STRUCTURE* record);

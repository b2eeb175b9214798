// The interrupt causes of a port, for the topics that have something to report.
#pragma once
#include <cstdint>

#include "machine/models/dovra/controller.h"

namespace dovra_model {

constexpr uint32_t CAUSE_FRAME_RECEIVED = Bit(7);
constexpr uint32_t CAUSE_RECEIVE_OVERRUN = Bit(6);
constexpr uint32_t CAUSE_LINK_CHANGED = Bit(2);
constexpr uint32_t CAUSE_TRANSMIT_QUEUE_EMPTY = Bit(1);
constexpr uint32_t CAUSE_DESCRIPTOR_WRITTEN_BACK = Bit(0);

void RaiseCauses(FUNCTION& function, uint32_t causes);

// ---- The table of the MSI-X vectors, which has a resource of its own

constexpr uint32_t VECTOR_TABLE_RESOURCE = 3;
constexpr uint32_t VECTOR_TABLE_SPACE = 0x4000;

constexpr bool HasVectorTable(uint32_t type) {
    return type == K364 || type == K333 || (type >= K365 && type <= K462);
}
void ConnectVectorTable(FUNCTION& function);  // behind the usual capabilities
bool IsVectorTable(const FUNCTION& function, uint32_t resource);
void WriteVectorTable(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value);

}  // namespace dovra_model

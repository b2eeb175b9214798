/*
 * Builds the text that describes a simulated board and swaps a port's packet buffer size query for
 * a fixed kilobyte.
 */
#include "module3/diagnostics/lorvex_diagnostics_fixture.h"

#include "adapter.h"

std::string LorvexBoard(uint16_t device_id, const std::string& settings) {
    return "lorvex device=" + std::to_string(device_id) + " " + settings;
}

void ShrinkPacketBuffer(VEK_ADAPTER_HANDLE handle) {
    handle->Table.GetPacketBufferSize = [](VEK_ADAPTER_HANDLE) { return 1024u; };
}

/*
 * Helpers that callers use around the tests: creating parameters, clearing statistics, registering
 * a progress callback, preparing the interrupt test, building packets and describing a status.
 * Most check their pointers, replace an optional one that is null through GivenOr or STOP_WORD,
 * and pass the work on to the engine. State that outlasts a call lives in the adapter node, above
 * all in Progress, InterruptTest and Statistics.
 */
#include "tulm/test_support.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "engine/hardware_tests.h"
#include "engine/stations.h"
#include "engine/test_steps.h"
#include "entry/parameter_sets.h"
#include "entry/test_frame.h"
#include "generic/generic.h"
#include "ieee/ieee.h"
#include "packets/test_packet.h"

namespace {

// One page holds 4096 / 4 = 1024 message words, far more than the 32 that a 32-bit vector mask can
// ask for.
constexpr uint32_t kPageSize = 4096;

// Uses the page size as the alignment too, so the messages never straddle a page. Callers have to
// expect null.
void* AllocateMessagePage(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    return VekAllocateDeviceDmaMemory(handle, kPageSize, kPageSize, physical_address);
}

// Gives each vector in the mask its own row and message word. The rows and the message page exist
// together or not at all, while the location of the table stays in the area even when memory runs
// out.
void SetUpMsix(VEK_ADAPTER_HANDLE handle, TULM_INTERRUPT_TEST_AREA* area) {
    uint32_t vectors = 0;
    uint8_t found = 0;
    const VEK_STATUS status = VekGetMsixInformation(
        handle, &vectors, &area->TableAddress, &area->TableOffset, &area->MsixCapability, &found);
    if (status != VEK_SUCCESS || found != 1) return;

    // One row for each set bit: a mask of 0x80000013 has bits 0, 1, 4 and 31 and needs four.
    auto* rows = VekAllocate<TULM_INTERRUPT_TEST_ROW>(std::popcount(vectors));
    if (rows == nullptr) return;
    uint64_t physical_address = 0;
    auto* messages = static_cast<uint32_t*>(AllocateMessagePage(handle, &physical_address));
    if (messages == nullptr) {
        // The area does not know the rows yet, so nobody else could free them.
        VekFreeMemory(rows);
        return;
    }
    // Stored only now that both allocations have succeeded, so non-null Rows imply a MessagePage.
    area->Rows = rows;
    area->MessagePage = messages;
    // The shift pushes bit 31 out and leaves 0, which ends the loop after all 32 causes.
    for (uint32_t cause = 1; cause != 0; cause <<= 1) {
        if ((vectors & cause) == 0) continue;
        // RowCount must be 0 on entry, which TulmSetupInterruptTest sees to. Rows are packed
        // without gaps: with the mask 0x80000013, cause 0x10 gets row 2 and the word at byte 8 of
        // the page.
        const uint32_t row = area->RowCount++;
        rows[row] = {physical_address + row * sizeof *messages, messages + row, ~cause, cause};
    }
}

// Does not depend on how SetUpMsix ended. MsiPage stays null when the capability is absent or the
// allocation fails.
void SetUpMsi(VEK_ADAPTER_HANDLE handle, TULM_INTERRUPT_TEST_AREA* area) {
    uint8_t found = 0;
    if (VekGetMsiCapability(handle, &area->MsiCapability, &found) != VEK_SUCCESS || found != 1)
        return;
    area->MsiPage = AllocateMessagePage(handle, &area->MsiPagePhysicalAddress);
}

}  // namespace

// The caller owns the result and releases it with VekFreeMemory. Null means that there was no
// memory, with or without defaults.
TULM_TXRX_PARAMETERS* TulmCreateTxrxParameters(bool defaults) {
    auto* parameters = VekAllocate<TULM_TXRX_PARAMETERS>();
    if (parameters != nullptr && defaults) {
        parameters->ClearStatsCounts = true;
        parameters->PacketFormat = TULM_FORMAT_COUNTING_TEST_PACKET;
    }
    return parameters;
}

VEK_STATUS TulmClearAdapterStatistics(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    // Read before the statistics are wiped and then added to a total outside them. With 30 in that
    // total and 120 received since, the clearing leaves 150 there and 0 in the statistics.
    const uint64_t received = adapter->Statistics.PacketsReceived;
    adapter->Statistics = {};
    adapter->ClearedPacketsReceived += received;
    (void)VekClearAdapterStatistics(adapter->VekHandle);
    return _TulmClearQueueStatistics(adapter);
}

VEK_STATUS TulmRegisterProgressCallback(TULM_ADAPTER_NODE* adapter,
                                        TULM_PROGRESS_CALLBACK* callback, uint32_t interval,
                                        void* context) {
    // An interval of 0 is how the adapter shows that nothing is registered, so it cannot be
    // accepted as a period.
    if (adapter == nullptr || callback == nullptr || interval == 0) return VEK_INVALID_PARAMETER;
    // A registration in place is kept as it is; the new one does not replace it.
    if (adapter->Progress.Interval != 0) return _TulmMakeStatus(TULM_CALLBACK_NOT_REGISTERED);
    adapter->Progress = {
        .Interval = interval, .Callback = callback, .LastCall = 0, .Context = context};
    return VEK_SUCCESS;
}

VEK_STATUS TulmUnregisterProgressCallback(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    // Decided before the fields are cleared, since the clearing wipes both of them.
    const bool registered =
        adapter->Progress.Interval != 0 && adapter->Progress.Callback != nullptr;
    adapter->Progress = {};
    return registered ? VEK_SUCCESS : _TulmMakeStatus(TULM_CALLBACK_NOT_REGISTERED);
}

// Hands out the adapter's own area, not a copy, so the caller must not free it. Null until a
// packet is stored.
TULM_CORRUPT_PACKET_AREA* TulmGetCorruptedPacket(TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr && adapter->CorruptPacket.Stored == 1 ? &adapter->CorruptPacket
                                                                    : nullptr;
}

VEK_STATUS TulmTestRegistersFromTable(TULM_ADAPTER_NODE* adapter, TULM_REGISTER_TEST_ROW* rows,
                                      uint32_t count, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || rows == nullptr) return VEK_INVALID_PARAMETER;
    // The temporary STOP_WORD lives until the end of the full expression, hence for the whole
    // call.
    return _TulmTestRegistersFromTable(adapter, rows, count, STOP_WORD(stop));
}

VEK_STATUS TulmResetUntilStopped(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop,
                                 uint32_t* resets) {
    // Here the stop word is not optional, because nothing else ends the loop.
    if (adapter == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t own;
    resets = GivenOr(resets, &own);
    *resets = 0;
    *stop = 0;
    // The word is checked before each reset, so a reset under way is finished and counted. Its
    // status is ignored: an adapter that fails to reset is reset again.
    for (; !IsStopped(stop); ++*resets) (void)VekResetAdapter(adapter->VekHandle);
    return VEK_SUCCESS;
}

// Starts from an empty area, from which SetUpMsix counts its rows. Failures are not reported; they
// show as null pointers in the area.
void TulmSetupInterruptTest(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return;
    adapter->InterruptTest = {};
    SetUpMsix(adapter->VekHandle, &adapter->InterruptTest);
    SetUpMsi(adapter->VekHandle, &adapter->InterruptTest);
}

// A length of 0 means that an argument was missing. A null destination becomes the broadcast
// address.
uint16_t TulmBuildTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             const uint8_t* destination, uint32_t data_length, const uint8_t* data,
                             uint8_t* packet) {
    if (adapter == nullptr || parameters == nullptr || packet == nullptr) return 0;
    const uint16_t length =
        std::min<uint16_t>(static_cast<uint16_t>(data_length), TULM_MAX_PACKET_SIZE);
    return _TulmBuildTestPacket(adapter, parameters, GivenOr(destination, TULM_BROADCAST), length,
                                data, packet);
}

uint16_t TulmBuildPacketWithFormat(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                   uint32_t packet_type, uint32_t pattern, uint32_t size,
                                   const uint8_t* data, uint16_t data_length, uint8_t* packet) {
    if (adapter == nullptr || packet == nullptr) return 0;
    return _TulmBuildPacketWithFormat(adapter, GivenOr(destination, TULM_BROADCAST), packet_type,
                                      pattern, size, data, data_length, packet);
}

VEK_STATUS TulmSendCommandPacket(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                 uint32_t command, const void* data, uint32_t size) {
    // A command needs a real receiver, so a null destination is refused here and not turned into a
    // broadcast as in the two builders above.
    if (adapter == nullptr || destination == nullptr) return VEK_INVALID_PARAMETER;
    return _TulmSendCommandPacket(adapter, destination, command, data, size);
}

VEK_STATUS TulmRunIeeeTest(TULM_ADAPTER_NODE* adapter, uint32_t mode, TULM_STOP_WORD* stop,
                           uint64_t unused) {
    if (adapter == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    return IeeeRunTest(adapter, mode, stop);
}

VEK_STATUS TulmRunIeeeTestWithParameters(TULM_ADAPTER_NODE* adapter, uint32_t mode, uint32_t first,
                                         uint32_t second, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    return IeeeRunTestWithParameters(adapter, mode, first, second, stop);
}

VEK_STATUS TulmGetIeeeLaneTestEnables(TULM_ADAPTER_NODE* adapter, uint8_t* enables) {
    if (adapter == nullptr || enables == nullptr) return VEK_INVALID_PARAMETER;
    return IeeeGetLaneTestEnables(adapter->VekHandle, enables);
}

VEK_STATUS TulmSetIeeeLaneTestEnables(TULM_ADAPTER_NODE* adapter, uint32_t enables) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    return IeeeSetLaneTestEnables(adapter->VekHandle, enables);
}

// `length` carries the room in and the needed size out, terminator included. "Success" needs 8:
// with room for 7 the buffer gets "Succes" and the status is VEK_NOT_ENOUGH_SPACE. A null buffer
// with length 0 asks for the size only.
VEK_STATUS TulmGetStatusString(VEK_STATUS code, char* buffer, uint32_t* length) {
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    const char* known = VekGetStatusText(code);
    const char* text = GivenOr(known, "");
    // Kept because *length is overwritten with the needed size before the two are compared.
    const uint32_t room = *length;
    if (buffer != nullptr) FormatText(buffer, room, "%s", text);
    *length = static_cast<uint32_t>(std::strlen(text) + 1);
    // Goes before the check for space, so an unknown code is reported as such even with no room at
    // all. Its text is empty and needs 1.
    if (known == nullptr) return _TulmMakeStatus(TULM_STRING_NOT_FOUND);
    return room < *length ? VEK_NOT_ENOUGH_SPACE : VEK_SUCCESS;
}

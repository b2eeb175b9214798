/*
 * Spreads received packets over eight queues. Enabling sets the table mode, then the hash key and
 * the table from hash to queue, then the kinds of packet to hash, and last the queue map of the
 * main VSI; it stops at the first failure and leaves the earlier steps in place. Key and table
 * come from the same defaults, whether they go through registers or, on the integrated controller,
 * through admin queue commands. Disabling only clears the hashed kinds.
 */
#include "module5/traffic/brenq_rss.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_common.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/traffic/brenq_main_vsi.h"

namespace {

// Key and table lie in rows of registers, four bytes to each, the first byte lowest.
constexpr uint32_t RSS_KEY = 0x244800;
constexpr uint32_t RSS_TABLE = 0x240000;
constexpr uint32_t kRowStride = 128;

constexpr BIT_FIELD FILTER_CONTROL_LARGE_TABLE = BRENQ_FILTER_CONTROL_MODE;
constexpr uint32_t kLargeTableSize = 512;

constexpr uint64_t kHashedPacketKinds = 0x7A1E'8000'0000;

constexpr BIT_FIELD QUEUE_MAP_COUNT_EXPONENT = Bits(11, 9);
constexpr BIT_FIELD QUEUE_MAP_FIRST = Bits(8, 0);
// The queue map holds this exponent and not the count: 3 stands for 1 << 3 = 8 queues.
constexpr uint32_t kQueueCountExponent = 3;
constexpr uint32_t kQueueCount = 1 << kQueueCountExponent;

// The published sample key; the diagnostics know the hashes that it gives. It is no secret.
constexpr uint8_t kDefaultKey[40] = {
    0x6D, 0x5A, 0x56, 0xDA, 0x25, 0x5B, 0x0E, 0xC2, 0x41, 0x67, 0x25, 0x3D, 0x43, 0xA3,
    0x8F, 0xB0, 0xD0, 0xCA, 0x2B, 0xCB, 0xAE, 0x7B, 0x30, 0xB4, 0x77, 0xCB, 0x2D, 0xA3,
    0x80, 0x30, 0xF2, 0x0C, 0x6A, 0x42, 0xB7, 0x3B, 0xBE, 0xAC, 0x01, 0xFA,
};

struct TABLE {
    uint8_t Entries[kLargeTableSize];
    uint16_t Size;
};

// Whatever the firmware claims, the registers end after the large table.
uint16_t TableSize(VEK_ADAPTER_HANDLE handle) {
    return std::min(_VekBrenqHw(handle)->device_capabilities.rss_table_size, kLargeTableSize);
}

// Entries run from 0 to 7 over and over, so entry 10 names queue 2. Those past Size stay 0, and
// TableSize keeps the loop inside the array.
TABLE DefaultTable(VEK_ADAPTER_HANDLE handle) {
    TABLE table = {{}, TableSize(handle)};
    for (uint32_t i = 0; i < table.Size; ++i) table.Entries[i] = i % kQueueCount;
    return table;
}

bool IsSupported(VEK_ADAPTER_HANDLE handle) {
    if (_VekBrenqHw(handle)->device_capabilities.rss) return true;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "RSS is not supported by this device.\n");
    return false;
}

// Folds every firmware failure into one status; the firmware's own code goes only to the trace.
VEK_STATUS CommandStatus(brenq_status result, const char* failure) {
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s (SC %d)\n", failure, result);
    return VEK_ADMINQ_COMMAND_FAILED;
}

// The 40 bytes of the key fill ten registers, 128 apart, the last at 0x244C80. A size that is no
// multiple of four would lose its last bytes. A failure ends the loop with the earlier registers
// already written.
VEK_STATUS WriteRow(VEK_ADAPTER_HANDLE handle, uint32_t first, const uint8_t* bytes,
                    uint32_t size) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < size / 4 && status == VEK_SUCCESS; ++i) {
        uint32_t value = 0;
        std::memcpy(&value, bytes + 4 * i, sizeof value);
        status = VekWriteMacRegister32(handle, first + kRowStride * i, value);
    }
    return status;
}

VEK_STATUS HashPacketKinds(VEK_ADAPTER_HANDLE handle, uint64_t kinds) {
    brenq_hw* hw = _VekBrenqHw(handle);
    const VEK_STATUS status = _VekBrenqWithToolsAdminQ(handle, [&] {
        // The 64 kinds are split over two registers: 0x7A1E80000000 gives 0x80000000 here and
        // 0x7A1E in the next.
        brenq_write_rx_control(hw, BRENQ_HASHED_KINDS_LOW, static_cast<uint32_t>(kinds));
        brenq_write_rx_control(hw, BRENQ_HASHED_KINDS_HIGH, static_cast<uint32_t>(kinds >> 32));
        return VEK_SUCCESS;
    });
    // False only when hashing was switched off and that succeeded. After a failure it may still be
    // on, so the flag says true.
    _VekBrenqInterface(handle)->HashesPackets = kinds != 0 || status != VEK_SUCCESS;
    return status;
}

VEK_STATUS GiveQueuesToMainVsi(VEK_ADAPTER_HANDLE handle) {
    // The present properties are read first, so that only the low 12 bits of the map change, to 3
    // << 9 = 0x600: eight queues from queue 0 on.
    brenq_status result = _VekBrenqReadMainVsi(handle);
    if (result == BRENQ_SUCCESS) {
        uint16_t& map = _VekBrenqMainVsiProperties(handle).first_class_queue_map;
        map = PutBits(PutBits(map, QUEUE_MAP_FIRST, 0), QUEUE_MAP_COUNT_EXPONENT,
                      kQueueCountExponent);
        result = _VekBrenqUpdateMainVsi(handle, BRENQ_VSI_SECTION_QUEUE_MAP);
    }
    return CommandStatus(result, "Error - failed to setup VSI loopback");
}

VEK_STATUS Enable(VEK_ADAPTER_HANDLE handle) {
    const bool large = TableSize(handle) == kLargeTableSize;
    VEK_STATUS status = VekPlayRegisterStep(
        handle, Update(BRENQ_FILTER_CONTROL, FILTER_CONTROL_LARGE_TABLE, large));
    if (status != VEK_SUCCESS) return status;
    status = handle->MacType == VEK_MAC_BRENQ_INTEGRATED ? _VekBrenqSetupRssByAdminQ(handle)
                                                         : _VekBrenqSetupRssRegisters(handle);
    if (status != VEK_SUCCESS) return status;
    // Key and table are in place by the time these kinds are switched on. If the queue map fails
    // afterwards, hashing stays on.
    status = HashPacketKinds(handle, kHashedPacketKinds);
    return status != VEK_SUCCESS ? status : GiveQueuesToMainVsi(handle);
}

}  // namespace

VEK_STATUS _VekBrenqGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                                  uint32_t* table_size) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s.\n", __func__);
    // On any error neither output is written.
    if (queue_count == nullptr || table_size == nullptr) return VEK_INVALID_PARAMETER;
    if (!IsSupported(handle)) return VEK_NOT_IMPLEMENTED;
    *queue_count = kQueueCount;
    *table_size = TableSize(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s.\n", __func__);
    if (!IsSupported(handle)) return VEK_NOT_IMPLEMENTED;
    return enable != 0 ? Enable(handle) : HashPacketKinds(handle, 0);
}

VEK_STATUS _VekBrenqSetupRssRegisters(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = WriteRow(handle, RSS_KEY, kDefaultKey, sizeof kDefaultKey);
    if (status != VEK_SUCCESS) return status;
    const TABLE table = DefaultTable(handle);
    return WriteRow(handle, RSS_TABLE, table.Entries, table.Size);
}

VEK_STATUS _VekBrenqSetupRssByAdminQ(VEK_ADAPTER_HANDLE handle) {
    brenq_hw* hw = _VekBrenqHw(handle);
    const uint16_t vsi = _VekBrenqInterface(handle)->MainVsi.vsi_number;
    return _VekBrenqWithToolsAdminQ(handle, [&] {
        // The key that the command takes is BRENQ_RSS_KEY_BYTES long; whatever lies past the 40
        // default bytes is sent as 0.
        uint8_t key[BRENQ_RSS_KEY_BYTES] = {};
        std::ranges::copy(kDefaultKey, key);
        const VEK_STATUS status =
            CommandStatus(brenq_aq_write_rss_key(hw, vsi, key), "ERROR: failed to setup RSS Key");
        // The table is left as it was when the key cannot be set.
        if (status != VEK_SUCCESS) return status;
        TABLE table = DefaultTable(handle);
        return CommandStatus(brenq_aq_write_rss_lut(hw, vsi, true, table.Entries, table.Size),
                             "ERROR: failed to setup RSS LUT");
    });
}

// Index 517 wraps to entry 5, which lies in the second register, at 0x240080; 517 % 4 = 1 then
// shifts by 8 to reach its byte. The wrap is at 512 even where the table in use is smaller.
uint8_t _VekBrenqReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    const uint32_t offset = RSS_TABLE + kRowStride * (index % kLargeTableSize / 4);
    return static_cast<uint8_t>(_VekReadMacRegister32Value(handle, offset) >> 8 * (index % 4));
}

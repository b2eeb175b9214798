#include "engine/hardware_tests.h"

#include <iterator>

#include "engine/test_steps.h"
#include "packets/packet_data.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t kPatterns[] = {0x5A5A'5A5A, 0xA5A5'A5A5, 0, 0x0000'0000, 0xFFFF'FFFF};
constexpr uint32_t kRandomPattern = 2;  // drawn anew at each of its turns
constexpr uint32_t kBlockPasses = 50;
// MAC types of the 1 GbE family whose packet buffer cannot be tested with K1 on.
constexpr VEK_MAC_TYPE kMacsWithK1[] = {0x37, 0x39};

uint32_t RandomHalf() {
    const float product = 65535.0f * static_cast<float>(_TulmRandom());
    return static_cast<uint32_t>(static_cast<double>(product) / TULM_RANDOM_RANGE);
}

uint32_t NextPattern(uint32_t pass) {
    uint32_t pattern = kPatterns[pass % std::size(kPatterns)];
    if (pass % std::size(kPatterns) == kRandomPattern) {
        pattern = RandomHalf() << 16;
        pattern |= RandomHalf();
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running pattern test with pattern 0x%08x\n", pattern);
    return pattern;
}

bool ReadsAsExpected(VEK_ADAPTER_HANDLE handle, TULM_REGISTER_TEST_ROW& row) {
    if (VekReadMacRegister32(handle, row.Register, &row.ReadValue) != VEK_SUCCESS) {
        row.ReadValue = ~row.Expected;
    } else if ((row.ReadValue & row.ReadMask) == row.Expected) {
        return true;
    }
    VekDebugPrint(
        TULM_TRACE_TEST_ERROR,
        "Offset 0x%08x not expected value. Expected/Masked = 0x%08x/0x%08x, Register = 0x%08x\n",
        row.Register, row.Expected, row.ReadValue & row.ReadMask, row.ReadValue);
    return false;
}

// Sets row.Passed. False when the table cannot go on.
bool TestPhyRow(VEK_ADAPTER_HANDLE handle, TULM_REGISTER_TEST_ROW& row) {
    const uint32_t page = row.Register >> 16, reg = row.Register & 0xFFFF;
    const uint16_t mask = row.ReadMask, expected = row.Expected;
    const auto worked = [&](VEK_STATUS status, const char* access, const char* which) {
        return VekTraceFailure(status, TULM_TRACE_TEST_ERROR, "Can't %s PHY register %x.%04x%s.\n",
                               access, page, reg, which) == VEK_SUCCESS;
    };
    row.Passed = false;
    uint16_t kept = 0, value = 0;
    if (row.Write) {
        if (!worked(VekReadPhyRegister16Ex(handle, page, reg, &kept), "read", " initial value"))
            return false;
        row.ReadValue = kept;
        if (!worked(VekWritePhyRegister16Ex(handle, page, reg, row.WriteMask & mask), "write", ""))
            return false;
        VekDelayMicroseconds(row.Delay);
    }
    const bool read = worked(VekReadPhyRegister16Ex(handle, page, reg, &value), "read", "");
    row.Passed = read && (value & mask) == expected;
    if (read && !row.Passed) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Offset %x.%04x not expected value. Expected/Masked = 0x%04x/0x%04x, "
                      "Register = 0x%04x\n",
                      page, reg, expected, value & mask, value);
    }
    if (row.Write &&
        !worked(VekWritePhyRegister16Ex(handle, page, reg, kept), "write", " initial value"))
        row.Passed = false;
    return read;
}

void TraceBlockMismatch(uint32_t offset, uint32_t index, uint32_t value, uint32_t mask,
                        uint32_t read) {
    const auto line = [](const char* label, uint32_t number) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "%s%lX\n", label, static_cast<unsigned long>(number));
    };
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "_TulmBlockMemoryTest:\n");
    line("Error occurred at address: ", offset);
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Index:  %d\n", index);
    line("StartValue:  ", value);
    line("PatternMask: ", mask);
    line("ReadValue:   ", read);
    line("(StartValue & PatternMask): ", value & mask);
}

bool FifoDwordHolds(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t pattern,
                    const char* otherwise) {
    uint32_t read = ~pattern;
    if (VekReadPacketBufferMemory(handle, index, &read) != VEK_SUCCESS) read = ~pattern;
    if (read == pattern) return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "_TulmFifoPatternTest: DWORD %d ReadValue 0x%08x but expected 0x%08x. %s..\n",
                  index, read, pattern, otherwise);
    return false;
}

}  // namespace

VEK_STATUS _TulmTestRegistersFromTable(TULM_ADAPTER_NODE* adapter, TULM_REGISTER_TEST_ROW* rows,
                                       uint32_t count, TULM_STOP_WORD* stop) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < count && !IsStopped(stop); ++i) {
        TULM_REGISTER_TEST_ROW& row = rows[i];
        if (row.Write) {
            const uint32_t value = row.WriteValue != 0 ? row.WriteValue : row.ReadMask;
            (void)VekWriteMacRegister32(adapter->VekHandle, row.Register, value & row.WriteMask);
            VekDelayMicroseconds(row.Delay);
        }
        row.Passed = row.Passed || ReadsAsExpected(adapter->VekHandle, row);
        if (!row.Passed) status = _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
    }
    return status;
}

VEK_STATUS _TulmTestPhyRegistersFromTable(TULM_ADAPTER_NODE* adapter, TULM_REGISTER_TEST_ROW* rows,
                                          uint32_t count, TULM_STOP_WORD* stop) {
    VEK_STATUS status = VEK_SUCCESS;
    bool goes_on = true;
    for (uint32_t i = 0; i < count && goes_on && !IsStopped(stop); ++i) {
        goes_on = TestPhyRow(adapter->VekHandle, rows[i]);
        if (!rows[i].Passed) status = _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
    }
    return status;
}

uint32_t _TulmBlockMemoryTest(TULM_ADAPTER_NODE* adapter, uint32_t first, uint32_t value,
                              uint32_t pattern_mask, uint32_t count, int32_t step,
                              TULM_STOP_WORD* stop) {
    const uint32_t expected = value & pattern_mask;
    uint32_t mismatches = 0;
    for (uint32_t index = 0; index < count && !IsStopped(stop); ++index) {
        const uint32_t offset = first + index * step;
        (void)VekWriteMacRegister32(adapter->VekHandle, offset, value);
        uint32_t read = ~expected;
        if (VekReadMacRegister32(adapter->VekHandle, offset, &read) != VEK_SUCCESS)
            read = ~expected;
        if (read == expected) continue;
        TraceBlockMismatch(offset, index, value, pattern_mask, read);
        ++mismatches;
    }
    return mismatches;
}

uint32_t _TulmBlockPatternTest(TULM_ADAPTER_NODE* adapter, uint32_t first, uint32_t pattern_mask,
                               uint32_t value_mask, uint32_t count, TULM_STOP_WORD* stop) {
    TulmSeedRandom();
    for (uint32_t pass = 0; pass < kBlockPasses && !IsStopped(stop); ++pass) {
        const uint32_t mismatches =
            _TulmBlockMemoryTest(adapter, first, NextPattern(pass) & value_mask, pattern_mask,
                                 count, sizeof(uint32_t), stop);
        if (mismatches == 0) continue;
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Error count at %d, quitting test\n", mismatches);
        return mismatches;
    }
    return 0;
}

VEK_STATUS _TulmGenericTestFifo(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    (void)_TulmMakeStatus(TULM_FIFO_TEST_FAILED);
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t bytes = VekGetPacketBufferSize(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering generic FIFO test.\n");
    (void)VekStopAdapter(adapter->VekHandle);
    return _TulmFifoPatternTest(adapter, bytes / sizeof(uint32_t), stop);
}

VEK_STATUS _TulmFifoPatternTest(TULM_ADAPTER_NODE* adapter, uint32_t dwords, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const VEK_MAC_TYPE type = VekGetMacType(handle);
    VEK_STATUS status =
        type == kMacsWithK1[0] || type == kMacsWithK1[1] ? VekSetK1Config(handle, 0) : VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;
    TulmSeedRandom();
    for (uint32_t pass = 0; pass < std::size(kPatterns) && !IsStopped(stop); ++pass) {
        const uint32_t pattern = NextPattern(pass);
        for (uint32_t index = 0; index < dwords && !IsStopped(stop); ++index) {
            (void)VekWritePacketBufferMemory(handle, index, pattern);
            if (FifoDwordHolds(handle, index, pattern, "Rereading") ||
                FifoDwordHolds(handle, index, pattern, "Failing"))
                continue;
            status = _TulmMakeStatus(TULM_FIFO_TEST_FAILED);
            break;
        }
    }
    return status;
}

VEK_STATUS _TulmGenericTestEepromChecksum(TULM_ADAPTER_NODE* adapter, uint16_t checksum_word) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekStopAdapter(handle);
    uint16_t stored = 0, computed = 0;
    const VEK_STATUS read = VekReadEeprom16(handle, checksum_word, &stored);
    const VEK_STATUS summed = VekCalculateEepromChecksum(handle, &computed);
    if (read != VEK_SUCCESS || summed != VEK_SUCCESS || stored != computed)
        return _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
    const VEK_STATUS size = VekVerifyEepromSizeWord(handle);
    return size == VEK_SUCCESS || size == VEK_NOT_IMPLEMENTED
               ? VEK_SUCCESS
               : _TulmMakeStatus(TULM_EEPROM_UNCONFIGURED);
}

VEK_STATUS _TulmGenericTestLink(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    (void)VekStartAdapter(adapter->VekHandle);
    adapter->TestState = TULM_STATE_WAITING_FOR_LINK;
    return _TulmWaitForValidLink(adapter, stop, 0, false) ? VEK_SUCCESS
                                                          : _TulmMakeStatus(TULM_LINK_TEST_FAILED);
}

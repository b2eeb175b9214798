#include "scripts/register_script.h"

#include <bit>

#include "entry/test_frame.h"
#include "tulm/test_support.h"

namespace {

struct MEMORY_KIND {
    const char* Name;
    uint32_t Width;  // bits; 0: it is never accessed
};

MEMORY_KIND MemoryKind(uint32_t memory_type) {
    switch (memory_type) {
        case TULM_MEMORY_CSR:
            return {"CSR", 32};
        case TULM_MEMORY_PHY:
            return {"PHY", 16};
        case TULM_MEMORY_FIFO:
            return {"FIFO", 32};
        case TULM_MEMORY_EEPROM:
            return {"EEPROM", 16};
        case TULM_MEMORY_FLASH:
            return {"FLASH", 8};
        case TULM_MEMORY_PCI:
            return {"PCI", 32};
        case TULM_MEMORY_MSIX:
            return {"MSIX", 0};
        default:
            return {"Unknown", 0};
    }
}

// The offset of a PHY register.
constexpr BIT_FIELD PHY_PAGE = Bits(31, 16);
constexpr BIT_FIELD PHY_REGISTER = Bits(15, 0);

uint32_t LowBits(uint32_t width) { return width >= 32 ? TULM_WHOLE_VALUE : (1u << width) - 1; }

// Memory without an access leaves *value as the line before left it.
VEK_STATUS Read(const TULM_ADAPTER_NODE& adapter, const TULM_REGISTER_SCRIPT_LINE& line,
                uint32_t* value) {
    const VEK_ADAPTER_HANDLE handle = adapter.VekHandle;
    uint32_t dword = 0;
    uint16_t word = 0;
    uint8_t byte = 0;
    VEK_STATUS status;
    switch (line.MemoryType) {
        case TULM_MEMORY_CSR:
            status = VekReadMacRegister32(handle, line.Offset, &dword);
            break;
        case TULM_MEMORY_PHY:
            status = VekReadPhyRegister16Ex(handle, GetBits(line.Offset, PHY_PAGE),
                                            GetBits(line.Offset, PHY_REGISTER), &word);
            break;
        case TULM_MEMORY_FIFO:
            status = VekReadPacketBufferMemory(handle, line.Offset, &dword);
            break;
        case TULM_MEMORY_EEPROM:
            status = VekReadEeprom16(handle, line.Offset, &word);
            break;
        case TULM_MEMORY_FLASH:
            status = VekReadFlash8(handle, line.Offset, &byte);
            break;
        case TULM_MEMORY_PCI:
            status = VekReadPciConfig32(adapter.Location, line.Offset, &dword);
            break;
        default:
            return VEK_SUCCESS;
    }
    *value = dword | word | byte;
    return status;
}

VEK_STATUS Write(const TULM_ADAPTER_NODE& adapter, const TULM_REGISTER_SCRIPT_LINE& line,
                 uint32_t value) {
    const VEK_ADAPTER_HANDLE handle = adapter.VekHandle;
    switch (line.MemoryType) {
        case TULM_MEMORY_CSR:
            return VekWriteMacRegister32(handle, line.Offset, value);
        case TULM_MEMORY_PHY:
            return VekWritePhyRegister16Ex(handle, GetBits(line.Offset, PHY_PAGE),
                                           GetBits(line.Offset, PHY_REGISTER),
                                           static_cast<uint16_t>(value));
        case TULM_MEMORY_FIFO:
            return VekWritePacketBufferMemory(handle, line.Offset, value);
        case TULM_MEMORY_EEPROM:
            return VekWriteEeprom16(handle, line.Offset, static_cast<uint16_t>(value));
        case TULM_MEMORY_FLASH:
            return VekWriteFlash8(handle, line.Offset, static_cast<uint8_t>(value));
        case TULM_MEMORY_PCI:
            return VekWritePciConfig32(adapter.Location, line.Offset, value);
        default:
            return VEK_SUCCESS;
    }
}

bool RunCompare(const TULM_ADAPTER_NODE& adapter, const TULM_REGISTER_SCRIPT_LINE& line,
                uint32_t* value) {
    const MEMORY_KIND memory = MemoryKind(line.MemoryType);
    const bool was_read = Read(adapter, line, value) == VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Line %d: Comparing value 0x%x against 0x%x from %s register 0x%x...\n",
                  line.Line, *value, line.Mask & line.Value, memory.Name, line.Offset);
    if (was_read && (line.Mask == TULM_WHOLE_VALUE
                         ? *value == line.Value
                         : _TulmCompareMaskedBits(*value, line.Value, line.Mask, memory.Width))) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "PASS\n");
        return true;
    }
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Line %d: Compare failed! Read 0x%x. Expected 0x%x\n",
                  line.Line, *value, line.Value);
    return false;
}

void RunWrite(const TULM_ADAPTER_NODE& adapter, const TULM_REGISTER_SCRIPT_LINE& line,
              uint32_t* value) {
    const MEMORY_KIND memory = MemoryKind(line.MemoryType);
    if (line.Mask == TULM_WHOLE_VALUE) {
        *value = line.Value;
    } else {
        if (Read(adapter, line, value) != VEK_SUCCESS) return;
        *value = _TulmMergeMaskedBits(*value, line.Value, line.Mask, memory.Width);
    }
    (void)Write(adapter, line, *value);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Line %d: Wrote %s offset 0x%x = 0x%x\n", line.Line,
                  memory.Name, line.Offset, *value);
}

// False for a compare that failed. *value is the last one read or written.
bool RunLine(const TULM_ADAPTER_NODE& adapter, const TULM_REGISTER_SCRIPT_LINE& line,
             uint32_t* value) {
    switch (line.Operation) {
        case TULM_SCRIPT_READ:
            (void)Read(adapter, line, value);
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Line %d: Read 0x%x from %s register 0x%x",
                          line.Line, *value, MemoryKind(line.MemoryType).Name, line.Offset);
            return true;
        case TULM_SCRIPT_COMPARE:
            return RunCompare(adapter, line, value);
        case TULM_SCRIPT_WRITE:
            RunWrite(adapter, line, value);
            return true;
        case TULM_SCRIPT_DELAY:
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Line %d: Delay %d microseconds\n", line.Line,
                          line.Value);
            VekDelayMicroseconds(line.Value);
            return true;
        default:
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Line %d: Unknown operation %d\n", line.Line,
                          line.Operation);
            return true;
    }
}

}  // namespace

bool _TulmCompareMaskedBits(uint32_t read, uint32_t expected, uint32_t mask, uint32_t width) {
    const uint32_t differing = (read ^ expected) & mask & LowBits(width);
    if (differing == 0) return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Bit %d mismatch error", std::countr_zero(differing));
    return false;
}

uint32_t _TulmMergeMaskedBits(uint32_t old_value, uint32_t new_value, uint32_t mask,
                              uint32_t width) {
    return ((old_value & ~mask) | (new_value & mask)) & LowBits(width);
}

VEK_STATUS _TulmAddRegisterScriptLine(TULM_ADAPTER_NODE* adapter, uint32_t operation,
                                      uint32_t memory_type, uint32_t offset, uint32_t value,
                                      uint32_t mask, uint32_t line) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Adding Line %3d) %d, %d, 0x%x, 0x%x, Mask 0x%x\n", line,
                  operation, memory_type, offset, value, mask);
    auto* node = VekAllocate<TULM_REGISTER_SCRIPT_LINE>();
    if (node == nullptr) return VEK_ALLOCATION_FAILED;
    *node = {operation, memory_type, offset, value, mask, line, nullptr};
    TULM_REGISTER_SCRIPT_LINE** end = &adapter->RegisterScript;
    while (*end != nullptr) end = &(*end)->Next;
    *end = node;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmFreeRegisterScript(TULM_ADAPTER_NODE* adapter) {
    while (TULM_REGISTER_SCRIPT_LINE* line = adapter->RegisterScript) {
        adapter->RegisterScript = line->Next;
        VekFreeMemory(line);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _TulmRunRegisterScript(TULM_ADAPTER_NODE* adapter, uint32_t* failed_offset,
                                  uint32_t* value_read, uint32_t* failed_line) {
    uint32_t value = 0;
    for (const auto* line = adapter->RegisterScript; line != nullptr; line = line->Next) {
        if (RunLine(*adapter, *line, &value)) continue;
        if (failed_offset != nullptr) *failed_offset = line->Offset;
        if (value_read != nullptr) *value_read = value;
        if (failed_line != nullptr) *failed_line = line->Line;
        return _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
    }
    return VEK_SUCCESS;
}

VEK_STATUS TulmLoadRegisterScript(TULM_ADAPTER_NODE* adapter, const char* path, uint32_t* line) {
    if (adapter == nullptr || path == nullptr) return VEK_SUCCESS;
    std::FILE* file = std::fopen(path, "r");
    if (file == nullptr) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Cannot open script file '%s'\n", path);
        return _TulmMakeStatus(TULM_SCRIPT_SYNTAX_ERROR);
    }
    (void)_TulmFreeRegisterScript(adapter);
    const VEK_STATUS status = _TulmParseRegisterScript(adapter, file, line);
    std::fclose(file);
    return status;
}

VEK_STATUS TulmRunRegisterScript(TULM_ADAPTER_NODE* adapter, uint32_t* failed_offset,
                                 uint32_t* value_read, uint32_t* line) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    return _TulmRunRegisterScript(adapter, failed_offset, value_read, line);
}

VEK_STATUS TulmRunRegisterScriptFile(TULM_ADAPTER_NODE* adapter, const char* path,
                                     uint32_t* failed_offset, uint32_t* value_read,
                                     uint32_t* line) {
    const VEK_STATUS status = TulmLoadRegisterScript(adapter, path, line);
    if (status == VEK_SUCCESS)
        return TulmRunRegisterScript(adapter, failed_offset, value_read, line);
    if (line != nullptr) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Parsing register script file failed line %d\n",
                      *line);
    }
    return status;
}

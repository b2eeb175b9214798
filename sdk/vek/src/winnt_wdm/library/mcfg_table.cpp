// Where the firmware has put the memory window to the configuration space.
#include <windows.h>

#include <cstring>

#include "vek/os.h"
#include "vek/pci_express.h"

namespace {

// The system wants a provider's first letter in the highest byte, a table's in the lowest.
constexpr DWORD ACPI_PROVIDER = 0x4143'5049;
constexpr DWORD MCFG_TABLE = 0x4746'434D;

constexpr UINT MCFG_FIRST_BASE = 44;  // the low half of it
constexpr UINT kShortestTable = MCFG_FIRST_BASE + sizeof(uint32_t);

}  // namespace

uint32_t _VekGetMcfgBaseAddress() {
    const UINT size = GetSystemFirmwareTable(ACPI_PROVIDER, MCFG_TABLE, nullptr, 0);
    if (size < kShortestTable) return 0;
    auto* table = VekAllocate<uint8_t>(size);
    if (!table) return 0;

    uint32_t base = 0;
    if (GetSystemFirmwareTable(ACPI_PROVIDER, MCFG_TABLE, table, size) >= kShortestTable) {
        std::memcpy(&base, table + MCFG_FIRST_BASE, sizeof base);
    }
    VekFreeMemory(table);
    return base;
}

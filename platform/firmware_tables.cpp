// The firmware's tables, as far as the operating system hands them out.
#include <windows.h>

#include <cstring>

#include "machine/system/firmware.h"
#include "platform/handles.h"

namespace {

// The letters are read from the highest byte down, 0x41 being A, whereas the table's name is
// compared in memory order.
constexpr DWORD kAcpiProvider = 0x4143'5049;

}  // namespace

UINT GetSystemFirmwareTable(DWORD provider, DWORD table, PVOID buffer, DWORD size) {
    if (PlatformRefuses(__func__)) return 0;
    const std::string& bytes = MachineMcfgTable();
    if (provider != kAcpiProvider || std::memcmp(&table, "MCFG", sizeof table) != 0 ||
        bytes.empty()) {
        SetLastError(ERROR_NOT_FOUND);
        return 0;
    }
    // A null or short buffer is left untouched, and the caller sees from the returned size what it
    // needs.
    if (buffer && size >= bytes.size()) std::memcpy(buffer, bytes.data(), bytes.size());
    return static_cast<UINT>(bytes.size());
}

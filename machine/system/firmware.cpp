/*
 * Builds firmware tables as byte strings, with numbers stored lowest byte first, and copies them
 * into the machine's physical memory. The MCFG table is the exception: it stays a string in a
 * machine part and is handed out by reference. AcpiHeader starts the ACPI tables, and
 * AppendNumberAt places single fields, which must be added in rising order of offset.
 */
#include "machine/system/firmware.h"

namespace {

constexpr uint32_t kAcpiHeaderBytes = 36;

// The length lies at byte 4, revision and checksum at 8 and 9, and the maker from byte 10.
// `length` is what the header states for the whole table; the result has 36 bytes whatever it
// says.
std::string AcpiHeader(std::string_view signature, uint32_t length, std::string_view maker = "") {
    std::string header(signature);
    MachineAppendNumber(header, length, 4);
    MachineAppendNumber(header, 1, 2);  // revision and checksum
    header += maker;
    header.resize(kAcpiHeaderBytes);
    return header;
}

struct MCFG {
    // The stated 60 bytes are the header's 36, 8 reserved ones and one entry of 8 + 3 + 5 = 16.
    MCFG() : Bytes(AcpiHeader("MCFG", 60)) {
        MachineAppendNumber(Bytes, 0, 8);
        MachineAppendNumber(Bytes, MACHINE_CONFIG_WINDOW_BASE, 8);
        MachineAppendNumber(Bytes, 0, 3);    // segment and first bus
        MachineAppendNumber(Bytes, 255, 5);  // last bus
    }
    std::string Bytes;
};

// Fills up with zeros to `offset` first.
void AppendNumberAt(std::string& bytes, size_t offset, uint64_t value, uint32_t count) {
    // An offset below the present size would cut off what was written before.
    bytes.resize(offset);
    MachineAppendNumber(bytes, value, count);
}

void Put(uint32_t address, std::string_view bytes) {
    bytes.copy(reinterpret_cast<char*>(MachineMemory(address, bytes.size())), bytes.size());
}

uint32_t BootAddress(MACHINE_PLACE place) {
    // Bus 2, device 3, function 1 gives 0x0200 | 0x18 | 1 = 0x0219. The segment has no place in
    // these 16 bits.
    return place.Bus << 8 | place.Device << 3 | place.Function;
}

}  // namespace

std::string& MachineMcfgTable() { return MachinePart<MCFG>().Bytes; }

void MachineAppendNumber(std::string& bytes, uint64_t value, uint32_t count) {
    // The value 0x1234 with a count of 4 becomes 34 12 00 00.
    for (; count > 0; --count, value >>= 8) bytes += static_cast<char>(value);
}

void MachinePutRootPointer(uint32_t address, uint32_t root_table) {
    std::string pointer = "RSD PTR ";
    AppendNumberAt(pointer, 16, root_table, 4);
    Put(address, pointer);
}

void MachinePutRootTable(uint32_t address, std::span<const uint32_t> tables) {
    // The stated length includes the entries: two tables give 36 + 2 * 4 = 44.
    std::string root = AcpiHeader("RSDT", kAcpiHeaderBytes + tables.size_bytes());
    for (const uint32_t table : tables) MachineAppendNumber(root, table, 4);
    Put(address, root);
}

void MachinePutAcpiTable(uint32_t address, std::string_view signature, uint32_t length) {
    Put(address, AcpiHeader(signature, length));
}

void MachinePutSmbios(uint32_t entry_address, uint32_t table_address, std::string_view table) {
    std::string entry = "_SM_";
    AppendNumberAt(entry, 22, table.size(), 2);
    AppendNumberAt(entry, 24, table_address, 4);
    Put(entry_address, entry);
    Put(table_address, table);
}

void MachinePutRoutingTable(uint32_t address, uint16_t size, std::string_view rows) {
    std::string table = "$PIR";
    AppendNumberAt(table, 6, size, 2);
    // Pads the header to its full 32 bytes, so that the rows start right behind it.
    table.resize(32);
    Put(address, table.append(rows));
}

void MachinePutIscsiBootTable(uint32_t address, std::string_view maker, MACHINE_PLACE first,
                              MACHINE_PLACE second) {
    std::string table = AcpiHeader("iBFT", 470, maker);
    AppendNumberAt(table, 248, BootAddress(first), 2);
    AppendNumberAt(table, 408, BootAddress(second), 2);
    Put(address, table);
}

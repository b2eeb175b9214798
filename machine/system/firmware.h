// The tables of the computer's firmware. A new computer has the MCFG table only; tests put the
// others into the first megabyte of physical memory. Checksums are left 0.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "machine/model.h"

// What the operating system hands out; it names the configuration window. Empty: there is none.
std::string& MachineMcfgTable();

// The lowest `count` bytes of `value`, the lowest first.
void MachineAppendNumber(std::string& bytes, uint64_t value, uint32_t count);

void MachinePutRootPointer(uint32_t address, uint32_t root_table);
void MachinePutRootTable(uint32_t address, std::span<const uint32_t> tables);
void MachinePutAcpiTable(uint32_t address, std::string_view signature, uint32_t length);  // header
void MachinePutSmbios(uint32_t entry_address, uint32_t table_address, std::string_view table);
// A header of 32 bytes that states `size`, and `rows` behind it.
void MachinePutRoutingTable(uint32_t address, uint16_t size, std::string_view rows);
void MachinePutIscsiBootTable(uint32_t address, std::string_view maker, MACHINE_PLACE first,
                              MACHINE_PLACE second);

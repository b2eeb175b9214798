// The tables that the system firmware leaves in physical memory: ACPI, SMBIOS, interrupt routing
// and iSCSI boot. Every call searches anew; no checksum is verified. Searches answer a physical
// address, or 0 when there is no such table or it cannot be mapped.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// ---- ACPI

uint64_t _VekFindRsdp(uint64_t start);  // within 128 KB
// `start` as for _VekFindRsdp. `length` may be null; it changes only with a find.
uint64_t _VekFindAsfTable(uint32_t* length, uint64_t start);
// VEK_SUCCESS, VEK_RSDP_NOT_FOUND or VEK_ACPI_TABLE_NOT_FOUND.
VEK_STATUS VekCheckAsfTable();
VEK_STATUS VekCheckMcfgTable();

// ---- SMBIOS and interrupt routing
// The readers answer VEK_NOT_IMPLEMENTED on a computer without the table. *size is the room in
// `table`, and becomes the table's size, also with VEK_NOT_ENOUGH_SPACE.

constexpr uint32_t VEK_SMBIOS_ENTRY_POINT_BYTES = 31;

uint64_t _VekFindSmbiosEntryPoint();
// With null for both `table` and `size`, only the entry point is read.
VEK_STATUS VekGetSmbiosTable(void* entry_point, void* table, uint32_t* size);

// Searches a mapping of 128 KB for a table that lies wholly inside; its mapped address, or null.
const uint8_t* _VekFindPirTable(const void* mapping);
VEK_STATUS VekGetPirTable(void* table, uint32_t* size);

// ---- iSCSI boot; only tables that our own boot firmware has written count

uint64_t _VekFindIscsiBootTable();
uint64_t _VekScanChunkForIscsiBootTable(uint64_t start, uint32_t length);
bool VekIsIscsiBootAdapter(const VEK_DEVICE_LOCATION* location);  // in any segment

uint32_t _VekBiosReadMemory32(const void* mapped_address);  // 0 for null

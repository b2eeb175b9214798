// What stands around the tests: parameters, statistics and progress, register scripts, test
// packets, compliance modes, status texts, random data and the CRC.
// A missing adapter or required pointer gives VEK_INVALID_PARAMETER unless a comment says
// otherwise.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"
#include "tulm/status.h"

// ---- Parameters, statistics, progress

// A record for VekFreeMemory, or null. All zero, but for the `defaults`: clear the statistics
// first, plain test packets with incrementing data.
TULM_TXRX_PARAMETERS* TulmCreateTxrxParameters(bool defaults);

// The record's statistics, its counters per queue and the hardware's counters.
TULM_ADAPTER_OPERATION TulmClearAdapterStatistics;

// Packet tests call back on their own thread, at most every `interval` milliseconds (not 0). One
// callback per adapter; change it only while no test runs. TULM_CALLBACK_NOT_REGISTERED when there
// is one already, or none to remove.
VEK_STATUS TulmRegisterProgressCallback(TULM_ADAPTER_NODE* adapter,
                                        TULM_PROGRESS_CALLBACK* callback, uint32_t interval,
                                        void* context);
TULM_ADAPTER_OPERATION TulmUnregisterProgressCallback;

// Null unless the last comparison of two packets failed.
TULM_CORRUPT_PACKET_AREA* TulmGetCorruptedPacket(TULM_ADAPTER_NODE* adapter);

// ---- Register tests

// A script has one command a line; a line that begins with '#' or a blank is a comment:
//     read|compare|write  csr|phy|fifo|eeprom|flash|pci|msix  OFFSET  VALUE  [mask  MASK]
//     delay  MICROSECONDS
// The delay is decimal, all other numbers hexadecimal. Only 255 characters of a line count.
// The outputs of these three may be null and change only with a failure.

// Replaces the adapter's script. After TULM_SCRIPT_SYNTAX_ERROR the lines before *line are loaded.
// A file that does not open gives that status too and leaves the old script and *line alone.
// Without an adapter or a path it does nothing and succeeds.
VEK_STATUS TulmLoadRegisterScript(TULM_ADAPTER_NODE* adapter, const char* path, uint32_t* line);
// Ends at the first compare that fails, with TULM_REGISTER_TEST_FAILED. Writes are not checked.
VEK_STATUS TulmRunRegisterScript(TULM_ADAPTER_NODE* adapter, uint32_t* failed_offset,
                                 uint32_t* value_read, uint32_t* line);
// Both; a script that does not load is not run.
VEK_STATUS TulmRunRegisterScriptFile(TULM_ADAPTER_NODE* adapter, const char* path,
                                     uint32_t* failed_offset, uint32_t* value_read, uint32_t* line);

// `stop` may be null.
VEK_STATUS TulmTestRegistersFromTable(TULM_ADAPTER_NODE* adapter, TULM_REGISTER_TEST_ROW* rows,
                                      uint32_t count, TULM_STOP_WORD* stop);

// Clears *stop and resets the adapter until another thread stops it. `resets` may be null.
VEK_STATUS TulmResetUntilStopped(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop,
                                 uint32_t* resets);

// Fills adapter->InterruptTest anew. What the adapter lacks or memory did not suffice for stays
// null; the caller frees the rows and both DMA pages.
void TulmSetupInterruptTest(TULM_ADAPTER_NODE* adapter);

// ---- Packets

// Both return the length of the packet, 0 for a failure. A null `destination` is broadcast.
uint16_t TulmBuildTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             const uint8_t* destination, uint32_t data_length, const uint8_t* data,
                             uint8_t* packet);
uint16_t TulmBuildPacketWithFormat(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                   uint32_t packet_type, uint32_t pattern, uint32_t size,
                                   const uint8_t* data, uint16_t data_length, uint8_t* packet);
VEK_STATUS TulmSendCommandPacket(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                 uint32_t command, const void* data, uint32_t size);

// `fill` first makes the table 0 to 255.
void TulmShuffleRandomTable(TULM_ADAPTER_NODE* adapter, bool fill);
// Seeds rand() with the time, once in the life of the process.
void TulmSeedRandom();
// The CRC-32 of IEEE 802.3. Any thread may call.
uint32_t TulmCalculateCrc32(const void* data, uint32_t length);

// ---- IEEE 802.3 compliance modes; they run until they are stopped

VEK_STATUS TulmRunIeeeTest(TULM_ADAPTER_NODE* adapter, uint32_t mode, TULM_STOP_WORD* stop,
                           uint64_t unused);
VEK_STATUS TulmRunIeeeTestWithParameters(TULM_ADAPTER_NODE* adapter, uint32_t mode, uint32_t first,
                                         uint32_t second, TULM_STOP_WORD* stop);
// One byte for each of four lanes.
VEK_STATUS TulmGetIeeeLaneTestEnables(TULM_ADAPTER_NODE* adapter, uint8_t* enables);
VEK_STATUS TulmSetIeeeLaneTestEnables(TULM_ADAPTER_NODE* adapter, uint32_t enables);

// ---- Status texts

// *length: room in `buffer` (which may be null) on entry, the room needed on return. A text that
// does not fit is cut and gives VEK_NOT_ENOUGH_SPACE, a code without one TULM_STRING_NOT_FOUND.
VEK_STATUS TulmGetStatusString(VEK_STATUS code, char* buffer, uint32_t* length);

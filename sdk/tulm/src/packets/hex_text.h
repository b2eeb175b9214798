// Packets as hexadecimal text, in the trace and in files.
#pragma once
#include <cstdint>
#include <cstdio>

// Returns `length`.
uint16_t _TulmDumpPacket(const uint8_t* packet, uint16_t length);

// Reads pairs of digits up to a ';', or `room` bytes, or ten characters for each of them; all else
// in the file is skipped, and behind its end it begins again. Returns the bytes stored.
uint16_t _TulmReadHexPacket(std::FILE* file, uint8_t* buffer, uint32_t room);

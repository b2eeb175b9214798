#include "packets/hex_text.h"

#include <cctype>

#include "vek/os.h"

namespace {

constexpr uint32_t kBytesPerLine = 16;
constexpr uint64_t kCharactersPerByte = 10;

}  // namespace

uint16_t _TulmDumpPacket(const uint8_t* packet, uint16_t length) {
    if (!VekIsTraceEnabled(VEK_TRACE_DESCRIPTORS)) return length;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "\nPacketLength = %d\n", length);
    for (uint32_t i = 0; i < length; ++i) {
        if (i % kBytesPerLine == 0) VekDebugPrint(VEK_TRACE_DESCRIPTORS, "\n");
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%02X ", packet[i]);
    }
    return length;
}

uint16_t _TulmReadHexPacket(std::FILE* file, uint8_t* buffer, uint32_t room) {
    uint64_t digits = 0;
    for (uint64_t read = 0; digits / 2 < room && read < room * kCharactersPerByte; ++read) {
        if (std::feof(file)) std::rewind(file);
        const int character = std::fgetc(file);
        if (character == ';') break;
        if (!std::isxdigit(character)) continue;
        const int value =
            std::isdigit(character) ? character - '0' : std::tolower(character) - 'a' + 10;
        uint8_t& byte = buffer[digits / 2];
        byte = digits % 2 == 0 ? value << 4 : byte | value;
        ++digits;
    }
    return static_cast<uint16_t>(digits / 2);
}

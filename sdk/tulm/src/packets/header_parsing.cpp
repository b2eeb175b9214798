#include "packets/header_parsing.h"

#include "packets/layout.h"

bool _TulmIsIpv6ExtensionHeader(uint8_t code) {
    return IsOneOf(code, PROTOCOL_HOP_BY_HOP, PROTOCOL_ROUTING, PROTOCOL_FRAGMENT, PROTOCOL_ESP,
                   PROTOCOL_AH, PROTOCOL_DESTINATION);
}

uint16_t _TulmWalkIpv6ExtensionHeaders(const uint8_t* frame, uint16_t offset, uint8_t* next_header,
                                       uint32_t length) {
    *next_header = PROTOCOL_NO_NEXT;
    uint32_t at = offset + IPV6_BYTES;
    if (at > length) return 0;
    uint8_t code = frame[offset + IPV6_NEXT];
    while (_TulmIsIpv6ExtensionHeader(code)) {
        if (at + 2 > length) return at - offset;
        // Test stations count the length in bytes, without the first two.
        const uint32_t size = (frame[at + 1] + 2 + 7) & ~7u;
        if (at + size > length) return at - offset;
        code = frame[at];
        at += size;
    }
    *next_header = code;
    return at - offset;
}

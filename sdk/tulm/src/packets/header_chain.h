// The chain of protocol headers in an adapter's packet context. Headers are added innermost first;
// the last one added is the first on the wire. One thread at a time may use a context.
#pragma once
#include <cstdint>

#include "packets/layout.h"
#include "tulm/diagnostics.h"

// The counters of the context stay.
TULM_ADAPTER_OPERATION _TulmClearPacketHeaders;

// Fills the first free slot with the type's defaults; null when there is none. For an unknown type
// the slot comes back untouched and stays free.
TULM_HEADER_SLOT* _TulmAddPacketHeader(TULM_ADAPTER_NODE* adapter, uint32_t type);
TULM_HEADER_SLOT* _TulmAddPtpHeader(TULM_ADAPTER_NODE* adapter, uint8_t message_type,
                                    uint16_t sequence_id);
uint16_t _TulmCountPacketHeaders(const TULM_PACKET_CONTEXT* context);
// The innermost header of a type, or null.
TULM_HEADER_SLOT* _TulmFindPacketHeader(const TULM_ADAPTER_NODE* adapter, uint32_t type);

// Clears the chain, unless the parameters keep it, and adds the headers of their packet type.
// VEK_NOT_ENOUGH_SPACE when the slots do not suffice.
VEK_STATUS _TulmAddHeadersForPacketType(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        const uint8_t* destination);
// For link headers and the two tags that replace them. Null changes nothing.
void _TulmSetHeaderDestination(TULM_HEADER_SLOT* slot, const uint8_t* destination);

// Makes such a header's own address its destination.
void _TulmAddressHeaderToItself(TULM_HEADER_SLOT* slot);
// An acknowledgement on an established connection, whose sequence goes on from packet to packet.
void _TulmSetUpTcpConnection(TULM_HEADER_SLOT* slot, uint16_t source_port,
                             uint16_t destination_port, uint32_t checksum_mode);

// The shortest packet: of the chain, or of the packet type while the chain is empty.
uint16_t _TulmGetHeaderLengthForPacketType(TULM_ADAPTER_NODE* adapter, uint32_t packet_type);
// After a failure *total is that of the slots of known types.
VEK_STATUS _TulmSumHeaderLengths(TULM_ADAPTER_NODE* adapter, uint16_t* total);

// Type of the header in slot `index`; TULM_HEADER_NONE beyond either end.
uint32_t _TulmGetHeaderType(const TULM_PACKET_CONTEXT* context, uint32_t index);
// What the header in slot `index` calls the one inside it.
uint16_t _TulmGetEtherTypeForSlot(const TULM_PACKET_CONTEXT* context, uint32_t index);
uint8_t _TulmGetIpProtocolForSlot(const TULM_PACKET_CONTEXT* context, uint32_t index);
uint8_t _TulmGetIpv6NextHeaderForSlot(const TULM_PACKET_CONTEXT* context, uint32_t index);
uint16_t _TulmGetTagEtherTypeForSlot(const TULM_PACKET_CONTEXT* context, uint32_t index);

// Bytes on the wire of the options of an IPv4 or TCP header, terminator and fill included.
uint32_t _TulmGetOptionLength(const TULM_HEADER_SLOT& slot);
// Bytes on the wire of the credential or verifier whose length field is at `field`.
uint32_t _TulmGetRpcAreaLength(const TULM_HEADER_SLOT& slot, uint32_t field);
// 4 for an RPC message inside TCP, else 0.
uint32_t _TulmGetRpcRecordMarkLength(const TULM_PACKET_CONTEXT* context, uint32_t index);
// Of an RPC call or reply, with record mark and tail.
uint32_t _TulmGetRpcLength(const TULM_PACKET_CONTEXT* context, uint32_t index);
// 0 for the tags, whose length is the adapter's, and for unknown types.
uint32_t _TulmGetDefaultHeaderLength(uint32_t type);

// The tag headers CTSL2 and SIA, which replace the link header, CTSL3, which follows the IP
// header, and the two tunnel headers. The tags' variable parts are set in the adapter's filter
// registers; on a family without these they read 0.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Each output may be null. They always succeed.
VEK_STATUS _TulmGetCtsl2Settings(VEK_ADAPTER_HANDLE handle, uint32_t* command_tags,
                                 uint16_t* tag_word);
VEK_STATUS _TulmGetCtsl3Settings(VEK_ADAPTER_HANDLE handle, uint32_t* command_tags,
                                 uint8_t* trailer, uint32_t* first_word);
VEK_STATUS _TulmGetSiaSettings(VEK_ADAPTER_HANDLE handle, bool* mode, bool* second_ether_type_off,
                               uint32_t* skip_length);
VEK_STATUS _TulmSetSiaFilter(VEK_ADAPTER_HANDLE handle, uint16_t vlan, uint16_t ether_type,
                             uint16_t word);

// Length of the innermost tag among `tags` (VEK_CAPABILITY_CTSL2, _CTSL3, _SIA); 0 without one.
uint32_t _TulmFindIpHeaderOffset(const TULM_ADAPTER_NODE* adapter, uint32_t tags);

// For _TulmAddPacketHeader. CTSL2 and SIA draw 0 to 2 VLAN tags and set the adapter up for them.
using TULM_TAG_FILLER = void(TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot, uint32_t index);
TULM_TAG_FILLER _TulmFillCtsl2Header, _TulmFillCtsl3Header, _TulmFillSiaHeader;
void _TulmFillNvgreHeader(TULM_HEADER_SLOT* slot);
void _TulmFillVxlanHeader(TULM_HEADER_SLOT* slot);

// For the assembly. After TULM_HEADER_TYPE_INVALID nothing is written.
VEK_STATUS _TulmWriteCtsl2Header(const TULM_HEADER_SLOT& slot, uint8_t* at);
VEK_STATUS _TulmWriteCtsl3Header(const TULM_HEADER_SLOT& slot, uint8_t* at, uint32_t ip_version);
VEK_STATUS _TulmWriteSiaHeader(const TULM_ADAPTER_NODE* adapter, const TULM_HEADER_SLOT& slot,
                               uint8_t* at);

// The on-chip tables of IPsec security associations, from the V129 on. Receive has 128 addresses,
// and 1024 SPIs that each name an address and have a key; transmit has 1024 keys. An SPI of 0 marks
// a free entry. A table command that does not finish is only traced, and those behind it are hardly
// waited for. Calls must not overlap.
#pragma once
#include <cstdint>
#include <span>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t LORVEX_IPSEC_ADDRESSES = 128;
constexpr uint32_t LORVEX_IPSEC_ASSOCIATIONS = 1024;

// Table codes.
constexpr uint32_t LORVEX_IPSEC_ADDRESS_TABLE = 2;
constexpr uint32_t LORVEX_IPSEC_SPI_TABLE = 4;
constexpr uint32_t LORVEX_IPSEC_KEY_TABLE = 6;

constexpr uint32_t LORVEX_IPSEC_TX_INDEX = 0x8900;
constexpr uint32_t LORVEX_IPSEC_RX_INDEX = 0x8E00;
constexpr uint32_t LORVEX_IPSEC_ENGINE_ENABLE = 1u << 0;  // in both

// To consecutive registers, and past the trace of register writes.
void _VekLorvexWriteKeyWords(VEK_ADAPTER_HANDLE handle, uint32_t first_register,
                             std::span<const uint32_t> words);

// ---- Between an entry and the staging registers

void VekIpSecStoreRxSaTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t table);
void VekIpSecLoadRxSaTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t table);
void VekIpSecStoreTxSaTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index);

// ---- Associations. *addresses counts the address entries that are taken, less those given back.

// VEK_NOT_ENOUGH_SPACE when either table is full.
VEK_STATUS _VekLorvexAddIpSecRxSa(VEK_ADAPTER_HANDLE handle, uint32_t* addresses,
                                  const VEK_IPSEC_ASSOCIATION* association);
// Zeroes *association if the controller had it.
VEK_STATUS _VekLorvexRemoveIpSecRxSa(VEK_ADAPTER_HANDLE handle, uint32_t* addresses,
                                     VEK_IPSEC_ASSOCIATION* association);
// From the adapter's table, which has this entry; one marked for removal loses its key there too.
void _VekLorvexStoreIpSecTxSa(VEK_ADAPTER_HANDLE handle, uint32_t index);
void _VekLorvexClearIpSecTables(VEK_ADAPTER_HANDLE handle);

// LORVEX_IPSEC_ASSOCIATIONS when there is none.
uint32_t _VekLorvexFindFreeIpSecSpiEntry(VEK_ADAPTER_HANDLE handle);
// The entry gets the address index that is staged.
void _VekLorvexWriteIpSecRxSpi(VEK_ADAPTER_HANDLE handle, const VEK_IPSEC_ASSOCIATION* association,
                               uint32_t index);
void _VekLorvexWriteIpSecRxKey(VEK_ADAPTER_HANDLE handle, const VEK_IPSEC_ASSOCIATION* association,
                               uint32_t index, uint8_t clear);

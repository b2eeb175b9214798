// What the tests of the 1 GbE family ask about an adapter.
#pragma once
#include <cstdint>

#include "module0/hardware/phy/dovra_phy.h"
#include "module0/k30x_adapter.h"
#include "tulm/diagnostics.h"
#include "vek/operations.h"

constexpr uint32_t K30X_CTRL = 0x0000;
constexpr uint32_t K30X_CTRL_RESET = 1 << 26;

inline VEK_MAC_TYPE K30xIndexOf(const TULM_ADAPTER_NODE* adapter) {
    return VekGetMacType(adapter->VekHandle);
}

inline bool K30xIsCopper(const TULM_ADAPTER_NODE* adapter) {
    return VekGetMediaType(adapter->VekHandle) == VEK_MEDIA_COPPER;
}

inline dovra_phy_type K30xPhyTypeOf(const TULM_ADAPTER_NODE* adapter) {
    return dovra_phy_type{_VekK30xHw(adapter->VekHandle)->phy.type};
}

// The later chipset LANs.
constexpr bool K30xIsZwb(VEK_MAC_TYPE index) { return index >= K30X_ZWB1 && index <= K30X_ZWBR; }

// The first silicon of the K461 and K462.
inline bool K30xIsEarlyK461(const TULM_ADAPTER_NODE* adapter) {
    return K30xIsOneOf(K30xIndexOf(adapter), K30X_K461, K30X_K462) &&
           adapter->VekHandle->Ids.RevisionId == 0;
}

bool _TulmK30xIsKxbDevice(uint16_t device_id);

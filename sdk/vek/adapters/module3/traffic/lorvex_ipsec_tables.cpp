#include "module3/traffic/lorvex_ipsec_tables.h"

#include <algorithm>

#include "adapter.h"
#include "module3/traffic/lorvex_byte_order.h"
#include "registers/repeated_write.h"
#include "vek/registers.h"

namespace {

// Of both index registers.
constexpr uint32_t INDEX_STORE = 1u << 31;
constexpr uint32_t INDEX_LOAD = 1u << 30;
constexpr BIT_FIELD INDEX_ENTRY = Bits(12, 3);
constexpr uint32_t INDEX_TABLE = 0x6;

constexpr uint32_t TX_SALT = 0x8904;
constexpr uint32_t TX_KEY = 0x8908;

constexpr uint32_t RX_ADDRESS = 0x8E04;
constexpr uint32_t RX_SPI = 0x8E14;
constexpr uint32_t RX_ADDRESS_INDEX = 0x8E18;
constexpr uint32_t RX_KEY = 0x8E1C;
constexpr uint32_t RX_SALT = 0x8E2C;
constexpr uint32_t RX_MODE = 0x8E30;
constexpr BIT_FIELD RX_MODE_IPV6 = Bits(4, 4);
constexpr BIT_FIELD RX_MODE_DECRYPT = Bits(3, 3);
constexpr BIT_FIELD RX_MODE_ESP = Bits(2, 2);
constexpr uint32_t RX_MODE_VALID = 1u << 0;

constexpr uint32_t kModeAh = 0;
constexpr uint32_t kModeEncrypt = 2;
constexpr uint32_t kAddressWords = 4;
constexpr VEK_IPSEC_ASSOCIATION kNothing = {};

constexpr uint32_t kCommandPolls = 10'000;
constexpr uint32_t kCommandPollUs = 10;

struct SPI_ENTRY {
    uint32_t Spi;  // as an association has it
    uint32_t AddressIndex;
};

void RunCommand(VEK_ADAPTER_HANDLE handle, uint32_t index_register, uint32_t cleared,
                uint32_t index, uint32_t bits, const char* function = __builtin_FUNCTION()) {
    const uint32_t old = _VekReadMacRegister32Value(handle, index_register);
    (void)VekWriteMacRegister32(handle, index_register,
                                PutBits(old & ~cleared, INDEX_ENTRY, index) | bits);
    const uint32_t command = bits & (INDEX_STORE | INDEX_LOAD);
    // Behind a command that never ended no other will, and thousands may follow.
    const bool stuck = (old & (cleared | command) & (INDEX_STORE | INDEX_LOAD)) != 0;
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, stuck ? 1 : kCommandPolls, kCommandPollUs, [&] {
            return (_VekReadMacRegister32Value(handle, index_register) & command) == 0;
        })) {
        VekDelayMicroseconds(kCommandPollUs);
        return;
    }
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%s Incomplete in %s function",
                  command == INDEX_STORE ? "Write" : "Read", function);
}

void StageKey(VEK_ADAPTER_HANDLE handle, uint32_t key_register, uint32_t salt_register,
              const VEK_IPSEC_ASSOCIATION& association) {
    _VekLorvexWriteKeyWords(handle, key_register, association.Key);
    _VekLorvexWriteKeyWords(handle, salt_register, {&association.Salt, 1});
}

void StageAddress(VEK_ADAPTER_HANDLE handle, const VEK_IPSEC_ASSOCIATION& association) {
    for (uint32_t i = 0; i < kAddressWords; ++i) {
        (void)VekWriteMacRegister32(handle, RX_ADDRESS + 4 * i,
                                    _VekLorvexSwap32(association.Address[i]));
    }
}

void ClearAddress(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    StageAddress(handle, kNothing);
    VekIpSecStoreRxSaTableEntry(handle, index, LORVEX_IPSEC_ADDRESS_TABLE);
}

// Both searches answer LORVEX_IPSEC_ADDRESSES for none.
uint32_t FindAddress(VEK_ADAPTER_HANDLE handle, const VEK_IPSEC_ASSOCIATION& association) {
    for (uint32_t index = 0; index < LORVEX_IPSEC_ADDRESSES; ++index) {
        VekIpSecLoadRxSaTableEntry(handle, index, LORVEX_IPSEC_ADDRESS_TABLE);
        uint32_t address[kAddressWords];
        for (uint32_t i = 0; i < kAddressWords; ++i) {
            address[i] = _VekLorvexSwap32(_VekReadMacRegister32Value(handle, RX_ADDRESS + 4 * i));
        }
        if (std::ranges::equal(address, association.Address)) return index;
    }
    return LORVEX_IPSEC_ADDRESSES;
}

SPI_ENTRY LoadSpi(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    VekIpSecLoadRxSaTableEntry(handle, index, LORVEX_IPSEC_SPI_TABLE);
    return {_VekLorvexSwap32(_VekReadMacRegister32Value(handle, RX_SPI)),
            _VekReadMacRegister32Value(handle, RX_ADDRESS_INDEX)};
}

// An address of all zeros may well be in use; only the SPI entries tell.
uint32_t FindFreeAddress(VEK_ADAPTER_HANDLE handle) {
    bool used[LORVEX_IPSEC_ADDRESSES] = {};
    for (uint32_t index = 0; index < LORVEX_IPSEC_ASSOCIATIONS; ++index) {
        const SPI_ENTRY entry = LoadSpi(handle, index);
        if (entry.Spi != 0 && entry.AddressIndex < LORVEX_IPSEC_ADDRESSES) {
            used[entry.AddressIndex] = true;
        }
    }
    return static_cast<uint32_t>(std::ranges::find(used, false) - used);
}

// Into an entry that names the address already: its own, or for a new address any.
bool PlaceAtAddress(VEK_ADAPTER_HANDLE handle, const VEK_IPSEC_ASSOCIATION* association,
                    uint32_t address, bool is_new) {
    for (uint32_t index = 0; index < LORVEX_IPSEC_ASSOCIATIONS; ++index) {
        const SPI_ENTRY entry = LoadSpi(handle, index);
        if (entry.AddressIndex != address) continue;
        if (entry.Spi != association->Spi) {
            if (!is_new) continue;
            _VekLorvexWriteIpSecRxSpi(handle, association, index);
        }
        _VekLorvexWriteIpSecRxKey(handle, association, index, 0);
        return true;
    }
    return false;
}

bool IsOnlyUser(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t spi) {
    bool found = false;
    for (uint32_t index = 0; index < LORVEX_IPSEC_ASSOCIATIONS; ++index) {
        const SPI_ENTRY entry = LoadSpi(handle, index);
        if (entry.Spi == 0 || entry.AddressIndex != address) continue;
        if (entry.Spi != spi) return false;
        found = true;
    }
    return found;
}

}  // namespace

void _VekLorvexWriteKeyWords(VEK_ADAPTER_HANDLE handle, uint32_t first_register,
                             std::span<const uint32_t> words) {
    for (uint32_t i = 0; i < words.size(); ++i) {
        (void)CallSlot(handle->Table.WriteMacRegister32, handle, first_register + 4 * i, words[i]);
    }
}

void VekIpSecStoreRxSaTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t table) {
    RunCommand(handle, LORVEX_IPSEC_RX_INDEX, INDEX_LOAD | INDEX_TABLE, index, INDEX_STORE | table);
}

void VekIpSecLoadRxSaTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t table) {
    RunCommand(handle, LORVEX_IPSEC_RX_INDEX, INDEX_STORE | INDEX_TABLE, index, INDEX_LOAD | table);
}

void VekIpSecStoreTxSaTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    RunCommand(handle, LORVEX_IPSEC_TX_INDEX, 0, index, INDEX_STORE);
}

uint32_t _VekLorvexFindFreeIpSecSpiEntry(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t index = 0; index < LORVEX_IPSEC_ASSOCIATIONS; ++index) {
        VekIpSecLoadRxSaTableEntry(handle, index, LORVEX_IPSEC_SPI_TABLE);
        if (_VekReadMacRegister32Value(handle, RX_SPI) == 0) return index;
    }
    return LORVEX_IPSEC_ASSOCIATIONS;
}

void _VekLorvexWriteIpSecRxSpi(VEK_ADAPTER_HANDLE handle, const VEK_IPSEC_ASSOCIATION* association,
                               uint32_t index) {
    (void)VekWriteMacRegister32(handle, RX_SPI, _VekLorvexSwap32(association->Spi));
    VekIpSecStoreRxSaTableEntry(handle, index, LORVEX_IPSEC_SPI_TABLE);
}

void _VekLorvexWriteIpSecRxKey(VEK_ADAPTER_HANDLE handle, const VEK_IPSEC_ASSOCIATION* association,
                               uint32_t index, uint8_t clear) {
    StageKey(handle, RX_KEY, RX_SALT, *association);
    uint32_t mode = 0;
    if (clear == 1) {
        StageKey(handle, RX_KEY, RX_SALT, kNothing);
    } else {
        mode = _VekReadMacRegister32Value(handle, RX_MODE) | RX_MODE_VALID;
        mode = PutBits(mode, RX_MODE_IPV6, association->Ipv6 != 0);
        mode = PutBits(mode, RX_MODE_ESP, association->Mode != kModeAh);
        mode = PutBits(mode, RX_MODE_DECRYPT, association->Mode == kModeEncrypt);
    }
    (void)VekWriteMacRegister32(handle, RX_MODE, mode);
    VekIpSecStoreRxSaTableEntry(handle, index, LORVEX_IPSEC_KEY_TABLE);
}

VEK_STATUS _VekLorvexAddIpSecRxSa(VEK_ADAPTER_HANDLE handle, uint32_t* addresses,
                                  const VEK_IPSEC_ASSOCIATION* association) {
    if (addresses == nullptr || association == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t address = FindAddress(handle, *association);
    const bool is_new = address == LORVEX_IPSEC_ADDRESSES;
    if (is_new) {
        address = FindFreeAddress(handle);
        if (address == LORVEX_IPSEC_ADDRESSES) {
            return VekTraceFailure(
                VEK_NOT_ENOUGH_SPACE,
                VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE | VEK_TRACE_DESCRIPTORS,
                "Ipaddress table is full. No more IP addresses will be added.\n");
        }
        StageAddress(handle, *association);
        (void)VekWriteMacRegister32(handle, RX_ADDRESS_INDEX, address);
        VekIpSecStoreRxSaTableEntry(handle, address, LORVEX_IPSEC_ADDRESS_TABLE);
        ++*addresses;
    }
    if (PlaceAtAddress(handle, association, address, is_new)) return VEK_SUCCESS;

    const uint32_t index = _VekLorvexFindFreeIpSecSpiEntry(handle);
    if (index >= LORVEX_IPSEC_ASSOCIATIONS) return VEK_NOT_ENOUGH_SPACE;
    (void)VekWriteMacRegister32(handle, RX_ADDRESS_INDEX, address);
    _VekLorvexWriteIpSecRxSpi(handle, association, index);
    _VekLorvexWriteIpSecRxKey(handle, association, index, 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexRemoveIpSecRxSa(VEK_ADAPTER_HANDLE handle, uint32_t* addresses,
                                     VEK_IPSEC_ASSOCIATION* association) {
    const uint32_t address = FindAddress(handle, *association);
    if (address == LORVEX_IPSEC_ADDRESSES) return VEK_SUCCESS;
    const uint32_t spi = association->Spi;
    if (IsOnlyUser(handle, address, spi)) {
        ClearAddress(handle, address);
        if (*addresses > 0) --*addresses;
    }
    for (uint32_t index = 0; index < LORVEX_IPSEC_ASSOCIATIONS; ++index) {
        const SPI_ENTRY entry = LoadSpi(handle, index);
        if (entry.AddressIndex != address || entry.Spi != spi) continue;
        *association = kNothing;
        _VekLorvexWriteIpSecRxSpi(handle, association, index);
        _VekLorvexWriteIpSecRxKey(handle, association, index, 1);
    }
    return VEK_SUCCESS;
}

void _VekLorvexStoreIpSecTxSa(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    VEK_IPSEC_ASSOCIATION& association = handle->IpSec.Associations[index];
    if (association.Remove == 1) {
        std::ranges::fill(association.Key, 0);
        association.Salt = 0;
    }
    StageKey(handle, TX_KEY, TX_SALT, association);
    VekIpSecStoreTxSaTableEntry(handle, index);
}

void _VekLorvexClearIpSecTables(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t index = 0; index < LORVEX_IPSEC_ADDRESSES; ++index) ClearAddress(handle, index);
    const uint32_t count = VekGetMaxIpSecSaCount(handle);
    for (uint32_t index = 0; index < count; ++index) {
        _VekLorvexWriteIpSecRxSpi(handle, &kNothing, index);
        (void)_VekChangeMacRegister32(handle, RX_MODE, RX_MODE_VALID, 0);
        StageKey(handle, RX_KEY, RX_SALT, kNothing);
        VekIpSecStoreRxSaTableEntry(handle, index, LORVEX_IPSEC_KEY_TABLE);
        StageKey(handle, TX_KEY, TX_SALT, kNothing);
        VekIpSecStoreTxSaTableEntry(handle, index);
    }
}

/*
 * Programs the LinkSec and IPsec offload registers of a 1 GbE adapter from the settings kept in
 * its handle. The two setup functions first load defaults if asked, then switch the feature on or
 * off; settings marked as configured externally are not written to the registers. LinkSec is a
 * fixed set of registers, one half for transmit and one for receive. IPsec has two tables, and an
 * association is entered in both or removed from both. The transmit table's old content is what
 * identifies the receive entry to remove, so it must be read before it is overwritten.
 */
#include "module0/traffic/k30x_security.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "module0/hardware/common/dovra_registers.h"
#include "module0/hardware/dovra_api.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_power.h"
#include "traffic/offload_defaults.h"
#include "vek/link.h"
#include "vek/pci_ids.h"

namespace {

constexpr VEK_DEBUG_MASK kTraceMask = VEK_TRACE_RECEIVE | VEK_TRACE_TRANSMIT;

using KEY = std::array<uint32_t, 4>;

// Keys and salts go straight to the slots, since the public operations trace every value.
void WriteSecret(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value) {
    (void)CallSlot(handle->Table.WriteMacRegister32, handle, reg, value);
}

// The status is dropped, so a slot that fails without storing anything reads as 0.
uint32_t ReadSecret(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    uint32_t value = 0;
    (void)CallSlot(handle->Table.ReadMacRegister32, handle, reg, &value);
    return value;
}

// The words go to consecutive registers: a key at 0xB020 fills 0xB020, 0xB024, 0xB028 and 0xB02C.
// The fixed length of the span keeps an array of another length from compiling.
void WriteKey(VEK_ADAPTER_HANDLE handle, uint32_t first, std::span<const uint32_t, 4> key) {
    for (uint32_t i = 0; i < key.size(); ++i) WriteSecret(handle, first + 4 * i, key[i]);
}

KEY ReadKey(VEK_ADAPTER_HANDLE handle, uint32_t first) {
    KEY key = {};
    for (uint32_t i = 0; i < key.size(); ++i) key[i] = ReadSecret(handle, first + 4 * i);
    return key;
}

// For registers that take the value with its bytes reversed: 1 is written as 0x0100'0000. This
// goes through the ordinary register write, so it is not meant for keys or salts.
void WriteSwapped(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value) {
    _VekK30xWriteRegister(handle, reg, __builtin_bswap32(value));
}

// Callers pass a comparison with 1 for most settings, so a setting of 2, for example, counts as
// off.
constexpr uint32_t BitIf(bool condition, uint32_t bit) { return condition ? bit : 0; }

// ---- LinkSec

constexpr uint32_t LINKSEC_TX_CONTROL = 0xB004;
// 24 bits wide, which the default threshold of 0xFF'FFFF fills completely.
constexpr BIT_FIELD LINKSEC_TX_CONTROL_THRESHOLD = Bits(31, 8);
constexpr uint32_t LINKSEC_TX_CONTROL_OF_QXV10 = 0x80;
constexpr uint32_t LINKSEC_TX_CONTROL_INSERT_SCI = 0x20;
constexpr BIT_FIELD LINKSEC_TX_CONTROL_MODE = Bits(1, 0);
constexpr uint32_t LINKSEC_TX_ADDRESS_LOW = 0xB008;
constexpr uint32_t LINKSEC_TX_ADDRESS_HIGH = 0xB00C;
constexpr uint32_t LINKSEC_TX_SA = 0xB010;
constexpr uint32_t LINKSEC_TX_SA_USE_SECOND = 0x10;
constexpr uint32_t LINKSEC_TX_SA_SECOND_IS_2 = 0x08;
constexpr uint32_t LINKSEC_TX_PACKET_NUMBER = 0xB018;
constexpr uint32_t LINKSEC_TX_SECOND_PACKET_NUMBER = 0xB01C;
constexpr uint32_t LINKSEC_TX_KEY = 0xB020;

constexpr uint32_t LINKSEC_RX_CONTROL = 0xB304;
constexpr uint32_t LINKSEC_RX_CONTROL_OPTION_B = 0x80;
constexpr uint32_t LINKSEC_RX_CONTROL_OPTION_A = 0x40;
constexpr uint32_t LINKSEC_RX_CONTROL_ALWAYS = 0x30;
constexpr BIT_FIELD LINKSEC_RX_CONTROL_MODE = Bits(3, 2);
constexpr uint32_t LINKSEC_RX_SA = 0xB310;
constexpr uint32_t LINKSEC_RX_SA_VALID = 0x4;
constexpr BIT_FIELD LINKSEC_RX_SA_NUMBER = Bits(1, 0);
constexpr uint32_t LINKSEC_RX_SECOND_SA = 0xB314;
constexpr uint32_t LINKSEC_RX_PACKET_NUMBER = 0xB330;
constexpr uint32_t LINKSEC_RX_KEY = 0xB350;
constexpr uint32_t LINKSEC_RX_ADDRESS_LOW = 0xB3D0;
constexpr uint32_t LINKSEC_RX_ADDRESS_HIGH = 0xB3E0;
// The port shares a register with the last two address bytes, which take bits 15 to 0.
constexpr BIT_FIELD LINKSEC_RX_ADDRESS_PORT = Bits(31, 16);

constexpr uint32_t CTRL_EXT_LINKSEC_CLOCK_OFF = 0x1000;

constexpr uint8_t kFixedAddress[6] = {0, 1, 2, 3, 4, 5};

// As two registers take it.
struct ADDRESS {
    // Copies the bytes in memory order. On a little-endian host 00 01 02 03 04 05 becomes Low
    // 0x0302'0100 and High 0x0504. The members are set to 0 before this body runs, so the upper
    // half of High stays 0 and is free for the port.
    explicit ADDRESS(const uint8_t* bytes) {
        memcpy(&Low, bytes, 4);
        memcpy(&High, bytes + 4, 2);
    }
    uint32_t Low = 0;
    uint32_t High = 0;
};

void SetUpLinkSecTransmit(VEK_ADAPTER_HANDLE handle, const VEK_LINKSEC_CONFIGURATION& settings) {
    const bool has_fixed_address = handle->Ids.DeviceId == VEK_DEVICE_QXV10_T5;
    if (has_fixed_address) _VekK30xClearBits(handle, DOVRA_CTRL_EXT, CTRL_EXT_LINKSEC_CLOCK_OFF);
    // Built from nothing rather than from the register, so bits not named here are written as 0.
    uint32_t control = PutBits(BitIf(settings.InsertSci == 1, LINKSEC_TX_CONTROL_INSERT_SCI),
                               LINKSEC_TX_CONTROL_MODE, settings.TransmitMode);
    if (handle->MacType == K30X_QXV10) {
        control |= LINKSEC_TX_CONTROL_OF_QXV10;
        VekDebugPrint(VEK_TRACE_MAC_WRITE, "Regvalue %x\n", control);
    }
    _VekK30xWriteRegister(
        handle, LINKSEC_TX_CONTROL,
        PutBits(control, LINKSEC_TX_CONTROL_THRESHOLD, settings.TransmitThreshold));

    if (has_fixed_address) (void)dovra_rar_set(_VekK30xHw(handle), kFixedAddress, 0);
    // Zeros, because the status of the read below is ignored and the bytes are used either way.
    uint8_t bytes[6] = {};
    (void)VekReadAdapterMacAddress(handle, bytes);
    // Transmit uses the adapter's own address, while receive takes the one in the settings, which
    // the defaults also fill from the adapter.
    const ADDRESS address(bytes);
    _VekK30xWriteRegister(handle, LINKSEC_TX_ADDRESS_LOW, address.Low);
    _VekK30xWriteRegister(handle, LINKSEC_TX_ADDRESS_HIGH, address.High);

    (void)_VekK30xChangeRegister(
        handle, LINKSEC_TX_SA, LINKSEC_TX_SA_USE_SECOND,
        LINKSEC_TX_SA_SECOND_IS_2 |
            BitIf(settings.TransmitAssociation == 2, LINKSEC_TX_SA_USE_SECOND));
    // Both packet numbers are set each time, whichever of the two associations was selected above.
    WriteSwapped(handle, LINKSEC_TX_PACKET_NUMBER, settings.TransmitPacketNumber);
    WriteSwapped(handle, LINKSEC_TX_SECOND_PACKET_NUMBER, settings.SecondPacketNumber);
    WriteKey(handle, LINKSEC_TX_KEY, settings.TransmitKey);
}

void SetUpLinkSecReceive(VEK_ADAPTER_HANDLE handle, const VEK_LINKSEC_CONFIGURATION& settings) {
    // Unlike the transmit half this starts from the current value, so bits that no setting covers
    // are kept.
    uint32_t control = _VekReadMacRegister32Value(handle, LINKSEC_RX_CONTROL);
    control = (control & ~LINKSEC_RX_CONTROL_OPTION_B) | LINKSEC_RX_CONTROL_ALWAYS |
              BitIf(settings.ReceiveOptionA == 1, LINKSEC_RX_CONTROL_OPTION_A) |
              BitIf(settings.ReceiveOptionB == 1, LINKSEC_RX_CONTROL_OPTION_B);
    _VekK30xWriteRegister(handle, LINKSEC_RX_CONTROL,
                          PutBits(control, LINKSEC_RX_CONTROL_MODE, settings.ReceiveMode));

    const ADDRESS address(settings.MacAddress);
    _VekK30xWriteRegister(handle, LINKSEC_RX_ADDRESS_LOW, address.Low);
    _VekK30xWriteRegister(handle, LINKSEC_RX_ADDRESS_HIGH,
                          PutBits(address.High, LINKSEC_RX_ADDRESS_PORT, settings.ReceivePort));

    _VekReadMacRegister32Value(handle, LINKSEC_RX_SA);
    _VekK30xWriteRegister(handle, LINKSEC_RX_SA,
                          PutBits(BitIf(settings.ReceiveEnabled == 1, LINKSEC_RX_SA_VALID),
                                  LINKSEC_RX_SA_NUMBER, settings.ReceiveAssociation));
    _VekK30xWriteRegister(handle, LINKSEC_RX_SECOND_SA, 1);
    // Receiving starts from packet number 1 whatever the settings say; they hold packet numbers
    // only for transmit.
    WriteSwapped(handle, LINKSEC_RX_PACKET_NUMBER, 1);
    WriteKey(handle, LINKSEC_RX_KEY, settings.ReceiveKey);
}

// True for the MAC types, in enumerator order, on which LinkSec and the jumbo frame workaround
// must not be on together. Enabling and disabling both ask here, so that what one turns off the
// other can restore.
bool ExcludesJumboWorkaround(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType >= K30X_ZWB2 && handle->MacType <= K30X_ZWBR;
}

void EnableLinkSec(VEK_ADAPTER_HANDLE handle) {
    const K30X_EXTRA_TRACE trace(kTraceMask, VEK_TRACE_MAC_WRITE);
    // Must come before the LinkSec modes are set, or both would be on for a while.
    if (ExcludesJumboWorkaround(handle)) (void)_VekK30xSetJumboFrameWorkaround(handle, 0);
    SetUpLinkSecTransmit(handle, handle->LinkSec);
    SetUpLinkSecReceive(handle, handle->LinkSec);
}

// Sets only the two mode fields to 0. Keys, addresses and packet numbers are written afresh by the
// next enable.
void DisableLinkSec(VEK_ADAPTER_HANDLE handle) {
    (void)VekPlayRegisterStep(handle, Update(LINKSEC_TX_CONTROL, LINKSEC_TX_CONTROL_MODE, 0));
    (void)VekPlayRegisterStep(handle, Update(LINKSEC_RX_CONTROL, LINKSEC_RX_CONTROL_MODE, 0));
    // Without the workaround frames arrive with their check sequence. Its other enemy, the MAC
    // loopback, switches it on again itself.
    if (ExcludesJumboWorkaround(handle) &&
        _VekK30xInterface(handle)->LoopbackMode != VEK_LOOPBACK_MAC) {
        (void)_VekK30xSetJumboFrameWorkaround(handle, 1);
    }
}

// ---- IPsec. The transmit table is reached by index; the receive table places its entries itself.

constexpr uint32_t IPSEC_RX_INDEX = 0xB400;
// Asks for the entry at the given index to be brought into the salt, key and command registers,
// the same ones that take a new entry.
constexpr uint32_t IPSEC_RX_INDEX_READ = 0x8000'0000;
constexpr uint32_t IPSEC_RX_SALT = 0xB404;
constexpr uint32_t IPSEC_RX_COMMAND = 0xB408;
constexpr uint32_t IPSEC_RX_COMMAND_BUSY = 0x8000'0000;
constexpr uint32_t IPSEC_RX_COMMAND_VALID = 0x4000'0000;  // written as 0 it removes the entry
// Nine bits, because the count can reach 256, one more than eight bits hold.
constexpr BIT_FIELD IPSEC_RX_COMMAND_USED = Bits(16, 8);
constexpr uint32_t IPSEC_RX_COMMAND_IPV6 = 0x10;
constexpr uint32_t IPSEC_RX_COMMAND_DECRYPT = 0x08;
constexpr uint32_t IPSEC_RX_COMMAND_ESP = 0x04;
constexpr uint32_t IPSEC_RX_SPI = 0xB40C;
constexpr uint32_t IPSEC_RX_KEY = 0xB410;
constexpr uint32_t IPSEC_RX_ADDRESS = 0xB420;

constexpr uint32_t IPSEC_CONTROL = 0xB430;
constexpr uint32_t IPSEC_CONTROL_CLEAR = 0x4;
constexpr uint32_t IPSEC_CONTROL_RECEIVE = 0x2;
constexpr uint32_t IPSEC_CONTROL_TRANSMIT = 0x1;

constexpr uint32_t IPSEC_TX_INDEX = 0xB450;
constexpr uint32_t IPSEC_TX_SALT = 0xB454;
constexpr uint32_t IPSEC_TX_KEY = 0xB460;

// Eight bits reach entries 0 to 255, the whole of a table of 256.
constexpr uint32_t IPSEC_INDEX_MASK = 0xFF;  // in both index registers
constexpr uint32_t IPSEC_ASSOCIATIONS = 256;

// Mode 0 sets neither ESP nor decryption, this mode sets both, and other modes set ESP alone.
constexpr uint32_t kEncryptMode = 2;
// With the pause below this waits for about one second at most.
constexpr uint32_t kTablePolls = 10'000;
constexpr uint32_t kTablePauseUs = 100;

// The receive registers are shared by the steps that add, look up and remove, so a new entry may
// be written only when the busy bit is clear.
VEK_STATUS AwaitReceiveTable(VEK_ADAPTER_HANDLE handle) {
    const bool idle = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kTablePolls, kTablePauseUs, [&] {
        return !(_VekReadMacRegister32Value(handle, IPSEC_RX_COMMAND) & IPSEC_RX_COMMAND_BUSY);
    });
    return idle ? VEK_SUCCESS : VEK_TIMEOUT;
}

// Fills the key, salt, SPI and address registers and writes the command last, because the command
// makes the table take over what they hold. Nothing is written if the table stays busy.
VEK_STATUS AddToReceiveTable(VEK_ADAPTER_HANDLE handle, const VEK_IPSEC_ASSOCIATION& association) {
    const VEK_STATUS status = AwaitReceiveTable(handle);
    if (status != VEK_SUCCESS) return status;
    WriteKey(handle, IPSEC_RX_KEY, association.Key);
    WriteSecret(handle, IPSEC_RX_SALT, association.Salt);
    WriteSwapped(handle, IPSEC_RX_SPI, association.Spi);
    for (uint32_t i = 0; i < std::size(association.Address); ++i) {
        WriteSwapped(handle, IPSEC_RX_ADDRESS + 4 * i, association.Address[i]);
    }
    (void)_VekK30xChangeRegister(
        handle, IPSEC_RX_COMMAND,
        IPSEC_RX_COMMAND_IPV6 | IPSEC_RX_COMMAND_DECRYPT | IPSEC_RX_COMMAND_ESP,
        IPSEC_RX_COMMAND_VALID | BitIf(association.Ipv6, IPSEC_RX_COMMAND_IPV6) |
            BitIf(association.Mode == kEncryptMode, IPSEC_RX_COMMAND_DECRYPT) |
            BitIf(association.Mode != 0, IPSEC_RX_COMMAND_ESP));
    // The command has only been given at this point. ProgramAssociation waits for the table to
    // finish.
    return VEK_SUCCESS;
}

// Searches for the entry by its content, since the table chose its place itself. Looks only at as
// many entries as are in use and removes the first one whose salt and key both match. With none in
// use, or no match, it reports an invalid parameter.
VEK_STATUS RemoveFromReceiveTable(VEK_ADAPTER_HANDLE handle, const KEY& key, uint32_t salt) {
    const uint32_t used = _VekK30xGetUsedIpSecSaCount(handle);
    for (uint32_t entry = 0; entry < used; ++entry) {
        (void)_VekK30xChangeRegister(handle, IPSEC_RX_INDEX, IPSEC_INDEX_MASK,
                                     IPSEC_RX_INDEX_READ | (entry & IPSEC_INDEX_MASK));
        // Gives the entry time to arrive in the registers; reading at once could compare the one
        // before it.
        VekDelayMicroseconds(kTablePauseUs);
        // The salt costs one read and the key four, so the key is read only if the salt matches.
        if (ReadSecret(handle, IPSEC_RX_SALT) != salt || ReadKey(handle, IPSEC_RX_KEY) != key) {
            continue;
        }
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Found a match to delete from Rx SA entry\n");
        // The command register still belongs to the entry just matched, so this must happen before
        // another index is selected.
        _VekK30xClearBits(handle, IPSEC_RX_COMMAND, IPSEC_RX_COMMAND_VALID);
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_DIAGNOSTICS,
                           "Error Found no match in Rx table\n");
}

// What is removed from the receive table is what the transmit table held at this index.
VEK_STATUS ProgramAssociation(VEK_ADAPTER_HANDLE handle, uint32_t index,
                              VEK_IPSEC_ASSOCIATION* association) {
    (void)_VekK30xChangeRegister(handle, IPSEC_TX_INDEX, IPSEC_INDEX_MASK, index);
    // Clears the key and salt in the caller's own table. The writes below then blank the transmit
    // entry, and a later EnableIpSec passes over this association instead of removing it twice.
    if (association->Remove == 1) {
        std::ranges::fill(association->Key, 0);
        association->Salt = 0;
    }
    // Read before the write that replaces it, and the salt likewise. This pair is the only link to
    // the matching receive entry.
    const KEY old_key = ReadKey(handle, IPSEC_TX_KEY);
    WriteKey(handle, IPSEC_TX_KEY, association->Key);
    const uint32_t old_salt = ReadSecret(handle, IPSEC_TX_SALT);
    WriteSecret(handle, IPSEC_TX_SALT, association->Salt);

    VEK_STATUS status = VEK_SUCCESS;
    // A value of Remove other than 0 or 1 changes only the transmit table.
    if (association->Remove == 1) status = RemoveFromReceiveTable(handle, old_key, old_salt);
    if (association->Remove == 0) status = AddToReceiveTable(handle, *association);
    // Waiting here leaves the table idle for the next association. If a step failed, its status is
    // returned without waiting, and the transmit entry stays changed.
    return status != VEK_SUCCESS ? status : AwaitReceiveTable(handle);
}

VEK_STATUS EnableIpSec(VEK_ADAPTER_HANDLE handle) {
    const K30X_EXTRA_TRACE trace(kTraceMask, VEK_TRACE_MAC_WRITE);
    const VEK_IPSEC_CONFIGURATION& settings = handle->IpSec;
    (void)_VekK30xSetIpSecEnable(handle, settings.TransmitEnabled, settings.ReceiveEnabled);
    // Must come before the loop, or it would clear what the loop enters.
    if (settings.ClearFirst == 1) _VekK30xSetBits(handle, IPSEC_CONTROL, IPSEC_CONTROL_CLEAR);
    // Having no associations is not an error: the directions are then switched on by themselves.
    if (settings.Associations == nullptr) return VEK_SUCCESS;

    // The position in the array is also the index in the transmit table, so it is capped at 256
    // even if the caller's table is larger: 1000 entries give 256 passes.
    for (uint32_t index = 0; index < std::min(handle->IpSecTableSize, IPSEC_ASSOCIATIONS);
         ++index) {
        VEK_IPSEC_ASSOCIATION* association = &settings.Associations[index];
        // An association with an empty key is a gap if it is marked as removed, and otherwise the
        // end of the list. Entries after that end are not looked at.
        if (std::ranges::equal(association->Key, KEY{})) {
            if (association->Remove == 1) continue;
            break;
        }
        const VEK_STATUS status = ProgramAssociation(handle, index, association);
        // Stops at the first failure; associations entered before it stay in both tables.
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekK30xSetDefaultLinkSecConfiguration(VEK_ADAPTER_HANDLE handle) {
    VEK_LINKSEC_CONFIGURATION& settings = handle->LinkSec;
    // Returns ConfiguredExternally to its initial value too, so _VekK30xSetupLinkSec no longer
    // sees what a caller had set.
    settings = {};
    std::ranges::fill(settings.TransmitKey, VEK_TEST_KEY_WORD);
    std::ranges::fill(settings.ReceiveKey, VEK_TEST_KEY_WORD);
    settings.TransmitPacketNumber = 1;
    settings.SecondPacketNumber = 1;
    settings.TransmitAssociation = 1;
    settings.ReceiveEnabled = 1;
    settings.TransmitThreshold = 0xFF'FFFF;
    settings.ReceiveMode = 2;
    settings.TransmitMode = 2;
    settings.InsertSci = 1;
    settings.ReceiveOptionB = 1;
    (void)VekReadAdapterMacAddress(handle, settings.MacAddress);
    return VEK_SUCCESS;
}

// Takes 0 as off and 1 as on; other values of enable leave the registers and LinkSecActive alone.
// The defaults are loaded first, so that an enable in the same call uses them.
VEK_STATUS _VekK30xSetupLinkSec(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable) {
    if (reset == 1) (void)_VekK30xSetDefaultLinkSecConfiguration(handle);
    // Holds the transmit mode, not just a flag: 2 with the defaults. It is set even when the
    // registers are configured externally.
    if (enable <= 1) handle->LinkSecActive = enable ? handle->LinkSec.TransmitMode : 0;
    if (enable == 1 && handle->LinkSec.ConfiguredExternally == 0) {
        VekDebugPrint(kTraceMask, "Initializing LinkSec configuration settings:\n");
        EnableLinkSec(handle);
        VekDebugPrint(kTraceMask, "LinkSec initialization complete.\n");
    } else if (enable == 0) {
        DisableLinkSec(handle);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetupIpSec(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable) {
    // On other MAC types switching off succeeds, as there is nothing to do, and any other value of
    // enable is refused.
    if (handle->MacType != K30X_K366) return enable ? VEK_FEATURE_NOT_SUPPORTED : VEK_SUCCESS;
    if (reset == 1) (void)_VekInitializeIpSecConfiguration(handle);
    if (enable == 0) (void)_VekK30xSetIpSecEnable(handle, 0, 0);
    if (enable != 1 || handle->IpSec.ConfiguredExternally != 0) return VEK_SUCCESS;

    VekDebugPrint(kTraceMask, "Initializing IpSec configuration settings:\n");
    const VEK_STATUS status = EnableIpSec(handle);
    if (status == VEK_SUCCESS) VekDebugPrint(kTraceMask, "IPSec initialization complete.\n");
    return status;
}

// Sets each direction on its own and keeps the other bits of the register. Only 1 means on, so
// passing 0 twice switches both off.
VEK_STATUS _VekK30xSetIpSecEnable(VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint8_t receive) {
    return _VekK30xChangeRegister(
        handle, IPSEC_CONTROL, IPSEC_CONTROL_TRANSMIT | IPSEC_CONTROL_RECEIVE,
        BitIf(transmit == 1, IPSEC_CONTROL_TRANSMIT) | BitIf(receive == 1, IPSEC_CONTROL_RECEIVE));
}

// The count sits in bits 16 to 8 of the command register: 0x0001'0000 there means 256 entries, a
// full table.
uint32_t _VekK30xGetUsedIpSecSaCount(VEK_ADAPTER_HANDLE handle) {
    return GetBits(_VekReadMacRegister32Value(handle, IPSEC_RX_COMMAND), IPSEC_RX_COMMAND_USED);
}

uint32_t _VekK30xGetMaxIpSecSaCount(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType >= K30X_K366 ? IPSEC_ASSOCIATIONS : 0;
}

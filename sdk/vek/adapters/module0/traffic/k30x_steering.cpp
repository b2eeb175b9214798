/*
 * Fills the registers that pick a receive queue for a frame, by three separate means: five-tuple
 * filters, a hash with a redirection table, and EtherType filters. Settings come from the handle
 * or the caller, and what is in force afterwards lives in the adapter's registers, not here.
 * Capability and queue counts bound the loops and the wrapped indexes. Switching on the hash has
 * an order: the table is filled and given time before the mode is set.
 */
#include "module0/traffic/k30x_steering.h"

#include <algorithm>
#include <iterator>

#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/traffic/k30x_traffic_registers.h"

namespace {

// Three registers for each five-tuple filter.
constexpr uint32_t TUPLE_QUEUE = 0x59E0;
constexpr uint32_t TUPLE_QUEUE_ANY_PROTOCOL = 0x1000'0000;
constexpr BIT_FIELD TUPLE_QUEUE_NUMBER = Bits(23, 16);
constexpr uint32_t TUPLE_QUEUE_ENABLE = 0x100;

constexpr uint32_t TUPLE_PORT = 0x5A80;
constexpr BIT_FIELD TUPLE_PORT_PRIORITY = Bits(31, 29);
// Bits 27 to 18. Programming and clearing a filter both keep them as they were found.
constexpr uint32_t TUPLE_PORT_RESERVED = 0x0FFC'0000;
constexpr uint32_t TUPLE_PORT_ANY = 0x2'0000;

constexpr uint32_t TUPLE_EXTRA = 0x5AA0;
constexpr uint32_t TUPLE_EXTRA_ANY_SIZE_AND_FLAGS = 0x8'1FFF;
// Bits 18 to 0 only. Bit 19 and those above outlive a clear, so a register of all ones becomes
// 0xFFF8'0000.
constexpr uint32_t TUPLE_EXTRA_CLEARED = 0x7'FFFF;

// In VEK_FIVE_TUPLE_FILTER::Mask.
constexpr uint8_t MASK_PROTOCOL = 0x10;
// As with the protocol bit, a set bit means that the field is not compared.
constexpr uint8_t MASK_DESTINATION_PORT = 0x08;

constexpr uint32_t MRQC_RSS_ON_IP_AND_TCP = 0x33'0002;
constexpr uint32_t REDIRECTION_TABLE = 0x5C00;  // a byte for each entry
constexpr uint32_t REDIRECTION_QUEUE = 0xF;
constexpr uint32_t HASH_KEY = 0x5C80;

constexpr uint32_t ETHER_TYPE_FILTERS = 0x5CB0;
constexpr uint32_t ETHER_TYPE_STEER = 0xA400'0000;
constexpr uint32_t ETHER_TYPE_IS_BCN = 0x1000'0000;
constexpr BIT_FIELD ETHER_TYPE_QUEUE = Bits(23, 16);

constexpr uint32_t BCN_TAGGING = 0x35A4;
constexpr uint32_t BCN_TAGGING_RESET = 0x8000'0000;
constexpr uint32_t BCN_TAGGING_ON = 0x3;
constexpr uint32_t BCN_CONTROL = 0xB200;
constexpr BIT_FIELD BCN_CONTROL_ETHER_TYPE = Bits(31, 16);
constexpr uint32_t BCN_CONTROL_RECEIVE = 0x1;

constexpr uint16_t kBcnEtherType = 0x8886;
constexpr uint32_t kFilters = 8;
constexpr uint32_t kRedirectionEntries = 128;
constexpr uint32_t kTableSettlesMs = 100;
// Indexed by VEK_FIVE_TUPLE_FILTER::Protocol: 0 is TCP, 1 is UDP and 2 is SCTP.
constexpr uint8_t kProtocolNumbers[] = {6, 17, 132};

// The published key for verifying receive-side scaling, first byte lowest. It is no secret.
constexpr uint32_t kHashKey[] = {0xDA56'5A6D, 0xC20E'5B25, 0x3D25'6741, 0xB08F'A343, 0xCB2B'CAD0,
                                 0xB430'7BAE, 0xA32D'CB77, 0x0CF2'3080, 0x3BB7'426A, 0xFA01'ACBE};

// Example: protocol 0, port 80, queue 1, priority 5, enabled and no mask give 0x0001'0106 in the
// queue register and 0xA000'5000 plus the reserved bits in the port register.
void ProgramTupleFilter(VEK_ADAPTER_HANDLE handle, uint32_t number,
                        const VEK_FIVE_TUPLE_FILTER& filter) {
    uint32_t queue = PutBits(0u, TUPLE_QUEUE_NUMBER, filter.Queue);
    // An index of 3 or more adds no protocol number, and the table is not read past its end.
    if (filter.Protocol < std::size(kProtocolNumbers)) queue |= kProtocolNumbers[filter.Protocol];
    if (filter.Mask & MASK_PROTOCOL) queue |= TUPLE_QUEUE_ANY_PROTOCOL;
    if (filter.QueueEnabled == 1) queue |= TUPLE_QUEUE_ENABLE;
    (void)_VekK30xChangeRegister(handle, TUPLE_QUEUE + 4 * number, TUPLE_QUEUE_ANY_PROTOCOL, queue);

    // The register wants the port in network byte order: 80 is 0x0050 and goes in as 0x5000.
    uint32_t port = __builtin_bswap16(filter.DestinationPort);
    port = PutBits(port, TUPLE_PORT_PRIORITY, filter.Priority);
    if (filter.Mask & MASK_DESTINATION_PORT) port |= TUPLE_PORT_ANY;
    (void)_VekK30xChangeRegister(handle, TUPLE_PORT + 4 * number, ~TUPLE_PORT_RESERVED, port);
    _VekK30xSetBits(handle, TUPLE_EXTRA + 4 * number, TUPLE_EXTRA_ANY_SIZE_AND_FLAGS);
}

void ClearTupleFilters(VEK_ADAPTER_HANDLE handle, uint32_t count) {
    for (uint32_t number = 0; number < count; ++number) {
        (void)_VekK30xClearTupleFilter(handle, number);
    }
}

}  // namespace

// EtherType filters exist for all MAC types, five-tuple filters from K30X_K330 on, so the order of
// the MAC type values matters. An unknown kind gives 0, which callers take as nothing to do or not
// supported.
uint32_t _VekK30xGetFilterCapability(VEK_ADAPTER_HANDLE handle, uint32_t kind) {
    const bool has_them = kind == VEK_FILTER_ETHER_TYPE ||
                          (kind == VEK_FILTER_FIVE_TUPLE && handle->MacType >= K30X_K330);
    return has_them ? kFilters : 0;
}

// ---- Five-tuple filters

VEK_STATUS _VekK30xSetupTupleFilters(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    VekDebugPrint(VEK_TRACE_ENTRY, "In function _VekK30xSetupTupleFilters\n");
    const uint32_t count = VekGetFilterCapability(handle, VEK_FILTER_FIVE_TUPLE);
    // Handled before the stored configuration is looked at, so clearing works without one.
    if (enable == 0) {
        ClearTupleFilters(handle, count);
        return VEK_SUCCESS;
    }
    const VEK_FIVE_TUPLE_CONFIGURATION& configuration = handle->FiveTuple;
    // Nothing has been written yet when this fails.
    if (enable != 1 || configuration.Filters == nullptr) return VEK_INITIALIZATION_FAILED;
    // This reaches all the adapter's filters, also those past the end of the stored table, which
    // the loop below does not visit.
    if (configuration.ClearFirst == 1) ClearTupleFilters(handle, count);
    // The smaller count wins, so neither the registers nor the stored array are overrun.
    for (uint32_t number = 0; number < std::min(count, handle->FiveTupleTableSize); ++number) {
        const VEK_FIVE_TUPLE_FILTER& filter = configuration.Filters[number];
        // A filter without a destination port is passed over even if its mask ignores the port, so
        // an any-port filter must still carry some port other than 0. A Remove value above 1
        // leaves the registers alone.
        if (filter.Remove == 1) {
            (void)_VekK30xClearTupleFilter(handle, number);
        } else if (filter.Remove == 0 && filter.DestinationPort != 0) {
            ProgramTupleFilter(handle, number, filter);
        }
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xClearTupleFilter(VEK_ADAPTER_HANDLE handle, uint32_t filter) {
    // Zero here also drops the enable bit, so the filter is off before its other registers change.
    // The caller keeps `filter` below the capability count.
    _VekK30xWriteRegister(handle, TUPLE_QUEUE + 4 * filter, 0);
    // The any-port bit stays set if it was. That does no harm, as ProgramTupleFilter rewrites it
    // with the port.
    _VekK30xClearBits(handle, TUPLE_PORT + 4 * filter, ~(TUPLE_PORT_RESERVED | TUPLE_PORT_ANY));
    return _VekK30xChangeRegister(handle, TUPLE_EXTRA + 4 * filter, TUPLE_EXTRA_CLEARED, 0);
}

VEK_STATUS _VekK30xSetDefaultTupleFilterConfiguration(VEK_ADAPTER_HANDLE handle) {
    const uint32_t count = VekGetFilterCapability(handle, VEK_FILTER_FIVE_TUPLE);
    if (count == 0) return VEK_SUCCESS;
    VEK_FIVE_TUPLE_CONFIGURATION configuration = {};
    configuration.Filters = VekAllocate<VEK_FIVE_TUPLE_FILTER>(count);
    // Without memory the adapter keeps the configuration it has, and the caller still sees
    // success.
    if (configuration.Filters == nullptr) return VEK_SUCCESS;
    configuration.ClearFirst = 1;
    VEK_FIVE_TUPLE_FILTER& first = configuration.Filters[0];
    first.SourceAddress = first.SourcePort = 20;
    first.DestinationAddress = first.DestinationPort = 21;
    // Remove is 1, so the ports and queue given here reach no register: setting up this
    // configuration clears filter 0 once more after ClearFirst has cleared them all.
    first.Queue = first.Priority = first.QueueEnabled = first.Remove = 1;
    (void)VekSetFiveTupleFilterConfiguration(handle, &configuration, 1);
    VekFreeMemory(configuration.Filters);
    return VEK_SUCCESS;
}

// ---- Receive-side scaling

VEK_STATUS _VekK30xGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                                 uint32_t* table_size) {
    if (queue_count == nullptr || table_size == nullptr) return VEK_INVALID_PARAMETER;
    *queue_count = 0;
    if (handle->MultipleRxQueue.Quvix != 0) return VEK_SUCCESS;
    *queue_count = handle->MacType == K30X_K461 ? 4 : handle->MacType == K30X_K462 ? 2 : 8;
    *table_size = kRedirectionEntries;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable != 1) {
        // The mode field is shared with the pools. If they are in force, their mode is written
        // back alone, which drops the hash bits but keeps the pools. Any other mode becomes 0.
        const uint32_t mode =
            GetBits(_VekReadMacRegister32Value(handle, K30X_MRQC), K30X_MRQC_MODE);
        _VekK30xWriteRegister(handle, K30X_MRQC, mode == K30X_MRQC_POOLS ? mode : 0);
        _VekK30xClearBits(handle, K30X_RXCSUM, K30X_RXCSUM_REPORT_HASH);
        return VEK_SUCCESS;
    }
    (void)_VekK30xFillRssRedirectionTable(handle);
    // The new table gets time to settle before the adapter starts to use it.
    VekDelayMilliseconds(kTableSettlesMs);
    // Bits are added, not replaced, so a pools mode of 3 stays 3, since it already contains the 2
    // set here.
    _VekK30xSetBits(handle, K30X_MRQC, MRQC_RSS_ON_IP_AND_TCP);
    for (uint32_t i = 0; i < std::size(kHashKey); ++i) {
        _VekK30xWriteRegister(handle, HASH_KEY + 4 * i, kHashKey[i]);
    }
    _VekK30xSetBits(handle, K30X_RXCSUM, K30X_RXCSUM_REPORT_HASH);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xFillRssRedirectionTable(VEK_ADAPTER_HANDLE handle) {
    uint32_t queues = 0;
    uint32_t table_size = 0;
    (void)VekGetRssHwSpecs(handle, &queues, &table_size);
    // With pools there are 0 queues. Counting them as one avoids a division by zero and fills the
    // table with zeros.
    queues = std::max(queues, 1u);
    // Each register takes four entries, the lowest entry in the lowest byte, and the queues are
    // dealt out in turn. Eight queues give 0x0302'0100 and then 0x0706'0504; two give 0x0100'0100
    // throughout.
    for (uint32_t first = 0; first < kRedirectionEntries; first += 4) {
        uint32_t value = 0;
        for (uint32_t i = 0; i < 4; ++i)
            value |= ((first + i) % queues & REDIRECTION_QUEUE) << 8 * i;
        _VekK30xWriteRegister(handle, REDIRECTION_TABLE + first, value);
    }
    return VEK_SUCCESS;
}

uint8_t _VekK30xReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t entry) {
    // Example: 0xFFFF becomes entry 127, which is the top byte of the register at 0x5C00 + 124.
    entry %= kRedirectionEntries;
    const uint32_t value = _VekReadMacRegister32Value(handle, REDIRECTION_TABLE + entry / 4 * 4);
    return value >> 8 * (entry % 4) & REDIRECTION_QUEUE;
}

// ---- Congestion notices

VEK_STATUS _VekK30xSetupBcnFilter(VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter,
                                  uint16_t ether_type, uint8_t enable) {
    const uint32_t queues = VekGetRxQueueCount(handle);
    const uint32_t filters = VekGetFilterCapability(handle, VEK_FILTER_ETHER_TYPE);
    // The zero checks also protect the two remainders below.
    if (handle->MacType != K30X_K366 || queues == 0 || filters == 0) return VEK_NOT_IMPLEMENTED;
    // Queue and filter numbers too large wrap round: with 16 queues and 8 filters, queue 25 means
    // 9 and filter 10 means 2.
    uint32_t value = PutBits(ETHER_TYPE_STEER, ETHER_TYPE_QUEUE, queue % queues) | ether_type;
    // Control and tagging belong to the whole adapter, so switching off one filter ends BCN for
    // the others too, whatever `ether_type` is.
    if (enable != 1) {
        _VekK30xWriteRegister(handle, BCN_CONTROL, 0);
        _VekK30xWriteRegister(handle, BCN_TAGGING, 0);
        value = 0;
    } else if (ether_type == kBcnEtherType) {
        _VekK30xWriteRegister(handle, BCN_CONTROL,
                              PutBits(BCN_CONTROL_RECEIVE, BCN_CONTROL_ETHER_TYPE, kBcnEtherType));
        _VekK30xWriteRegister(handle, BCN_TAGGING, BCN_TAGGING_ON);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Queue %d and filter %d for BCN\n", queue, filter);
        value |= ETHER_TYPE_IS_BCN;
    }
    // Written last, so that frames are steered only once control and tagging are in place. Other
    // EtherTypes get here as plain steering filters.
    _VekK30xWriteRegister(handle, ETHER_TYPE_FILTERS + 4 * (filter % filters), value);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xEnableBcn(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    // Switching off what the adapter lacks counts as done. Here any value but 0 is a request to
    // switch on, while a K366 takes only 1 as on.
    if (handle->MacType != K30X_K366) return enable ? VEK_FEATURE_NOT_SUPPORTED : VEK_SUCCESS;
    const bool on = enable == 1;
    (on ? _VekK30xSetBits : _VekK30xClearBits)(handle, DOVRA_CTRL_EXT,
                                               K30X_CTRL_EXT_TRAFFIC_CLASSES);
    (void)_VekK30xChangeRegister(handle, BCN_TAGGING, BCN_TAGGING_RESET | BCN_TAGGING_ON,
                                 on ? BCN_TAGGING_ON : 0);
    // Adds the EtherType without the receive bit, which _VekK30xSetupBcnFilter sets. Switching off
    // leaves this register as it is.
    if (on)
        _VekK30xSetBits(handle, BCN_CONTROL, PutBits(0u, BCN_CONTROL_ETHER_TYPE, kBcnEtherType));
    return VEK_SUCCESS;
}

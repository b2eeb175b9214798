// The receive rings: buffer sizes, the three forms of write-back, checksum verdicts and tags.
#include <algorithm>
#include <vector>

#include "machine/models/dovra/interrupts.h"
#include "machine/models/dovra/traffic.h"
#include "machine/parts/descriptor_ring.h"
#include "machine/parts/frame.h"

namespace dovra_model {
namespace {

constexpr uint32_t STRIP_CHECK_SEQUENCE = Bit(26);  // of the receive control
constexpr uint32_t SIZE_TIMES_16 = Bit(25);
constexpr BITS SIZE_CODE = {17, 16};

constexpr uint32_t VIRTUAL_RECEIVED = 0xF10;
constexpr uint32_t VIRTUAL_RECEIVED_BYTES = 0xF18;
constexpr uint32_t VIRTUAL_MULTICASTS = 0xF3C;

constexpr QUEUE_BANKS kQueues = {0x2800, 0xC000};
constexpr uint32_t QUEUE_OF_K302 = 0x110;
constexpr uint32_t RING_SPLIT_CONTROL = 0xC;
constexpr BITS SPLIT_TYPE = {27, 25};
constexpr BITS SPLIT_KILOBYTES = {6, 0};

constexpr uint32_t CHECKSUM_CONTROL = 0x5000;
constexpr uint32_t REPORT_HASH = Bit(13);
constexpr uint32_t CHECK_SCTP = Bit(11);
constexpr uint32_t CHECK_TCP_AND_UDP = Bit(9);
constexpr uint32_t CHECK_IP = Bit(8);

constexpr uint32_t FILTER_CONTROL = 0x5008;
constexpr uint32_t EXTENDED_STATUS = Bit(15);

constexpr uint32_t LINKSEC_TRANSMIT_CONTROL = 0xB004;
constexpr BITS LINKSEC_TRANSMIT_MODE = {1, 0};
constexpr uint32_t LINKSEC_RECEIVE_CONTROL = 0xB304;
constexpr BITS LINKSEC_RECEIVE_MODE = {3, 2};

// Status and errors have the same bits in all forms.
constexpr uint32_t IP_CHECKED = Bit(6);
constexpr uint32_t TRANSPORT_CHECKED = Bit(5);
constexpr uint32_t WAS_TAGGED = Bit(3);
constexpr uint32_t END_OF_PACKET = Bit(1);
constexpr uint32_t DONE = Bit(0);
constexpr uint32_t IP_WRONG = Bit(6);
constexpr uint32_t TRANSPORT_WRONG = Bit(5);
constexpr uint32_t PROTECTION_WRONG = Bit(4) | Bit(3);
constexpr uint32_t CHECK_SEQUENCE_WRONG = Bit(0);

constexpr BITS LEGACY_LENGTH = {79, 64};
constexpr BITS LEGACY_STATUS = {103, 96};
constexpr BITS LEGACY_ERRORS = {111, 104};
constexpr BITS TAG = {127, 112};

constexpr BITS RSS_TYPE = {3, 0};
constexpr BITS PACKET_TYPE = {15, 4};
constexpr BITS EXTENDED_LINKSEC = {24, 24};
constexpr BITS ADVANCED_SECURITY = {81, 81};
constexpr BITS RSS_HASH = {63, 32};
constexpr BITS LATER_STATUS = {71, 64};
constexpr BITS LATER_ERRORS = {95, 88};
constexpr BITS LATER_LENGTH = {111, 96};

constexpr uint32_t PACKET_BY_ETHER_TYPE = Bit(11);  // with the filter's number in the low bits
constexpr uint32_t PACKET_AH = Bit(9);
constexpr uint32_t PACKET_ESP = Bit(8);
constexpr uint32_t PACKET_SCTP = Bit(6);
constexpr uint32_t PACKET_UDP = Bit(5);
constexpr uint32_t PACKET_TCP = Bit(4);
constexpr uint32_t PACKET_IPV6 = Bit(2);
constexpr uint32_t PACKET_IPV4 = Bit(0);

// From the K365 on a queue may be enabled before it is told of its ring, so it fetches nothing
// until its tail has been written.
struct FETCHING {
    uint32_t Queues = 0;
};

struct REPORT {
    uint32_t Status = DONE;
    uint32_t Errors = 0;
    uint16_t Tag = 0;
    uint32_t PacketType = 0;
    uint32_t RssType = 0;
    uint32_t RssHash = 0;
    const BITS* Security = nullptr;  // the bit that says that LinkSec or IPsec has handled it
};

// Nothing is encrypted, so only a frame that turns round in the port can pass the check.
bool PassesLinkSec(FUNCTION& port) {
    return TrafficOf(port).ProtectedFrame &&
           LINKSEC_TRANSMIT_MODE.Of(Cell(port, LINKSEC_TRANSMIT_CONTROL)) != 0 &&
           LINKSEC_RECEIVE_MODE.Of(Cell(port, LINKSEC_RECEIVE_CONTROL)) != 0;
}

uint32_t PacketType(const MACHINE_HEADERS& headers) {
    return (headers.Network == MACHINE_NETWORK::IPV4 ? PACKET_IPV4 : 0) |
           (headers.Network == MACHINE_NETWORK::IPV6 ? PACKET_IPV6 : 0) |
           (headers.Transport == MACHINE_TRANSPORT::TCP ? PACKET_TCP : 0) |
           (headers.Transport == MACHINE_TRANSPORT::UDP ? PACKET_UDP : 0) |
           (headers.Transport == MACHINE_TRANSPORT::SCTP ? PACKET_SCTP : 0);
}

REPORT Examine(FUNCTION& port, MACHINE_FRAME frame, const VERDICT& verdict) {
    const MACHINE_HEADERS headers = MachineParseFrame(frame);
    const uint32_t checks = Cell(port, CHECKSUM_CONTROL);
    REPORT report = {.Status = DONE | END_OF_PACKET, .RssType = verdict.RssType};
    if (verdict.Damaged) report.Errors |= CHECK_SEQUENCE_WRONG;
    if (PassesLinkSec(port))
        report.Security = HasAdvancedDescriptors(port) ? &ADVANCED_SECURITY : &EXTENDED_LINKSEC;
    if (checks & REPORT_HASH) report.RssHash = verdict.RssHash;
    if (HasAdvancedDescriptors(port)) {
        report.PacketType = verdict.ByEtherType ? PACKET_BY_ETHER_TYPE | verdict.EtherTypeFilter
                                                : PacketType(headers);
    }
    if (TrafficOf(port).CheckProtection) {
        const IPSEC_VERDICT ipsec = TrafficOf(port).CheckProtection(port, frame);
        if (ipsec.Processed) {
            report.Security = &ADVANCED_SECURITY;
            report.PacketType |= ipsec.Esp ? PACKET_ESP : PACKET_AH;
        }
        if (ipsec.CheckIsWrong) report.Errors |= PROTECTION_WRONG;
    }
    if (headers.Tagged && (Cell(port, CONTROL) & CONTROL_VLAN_MODE)) {
        report.Status |= WAS_TAGGED;
        report.Tag = headers.Tag;
    }
    if (headers.Network == MACHINE_NETWORK::IPV4 && (checks & CHECK_IP)) {
        report.Status |= IP_CHECKED;
        if (MachineIsIpChecksumWrong(frame, headers)) report.Errors |= IP_WRONG;
    }
    const bool is_sctp = headers.Transport == MACHINE_TRANSPORT::SCTP;
    if (headers.Transport != MACHINE_TRANSPORT::OTHER &&
        (checks & (is_sctp ? CHECK_SCTP : CHECK_TCP_AND_UDP))) {
        report.Status |= TRANSPORT_CHECKED;
        if (MachineIsTransportChecksumWrong(frame, headers)) report.Errors |= TRANSPORT_WRONG;
    }
    return report;
}

uint32_t BufferBytes(FUNCTION& port, FUNCTION& function, uint32_t at) {
    if (HasAdvancedDescriptors(function)) {
        const uint32_t kilobytes = SPLIT_KILOBYTES.Of(Cell(function, at + RING_SPLIT_CONTROL));
        if (kilobytes != 0) return kilobytes * 1024;
    }
    const uint32_t control = Cell(port, RECEIVE_CONTROL);
    return (control & SIZE_TIMES_16 ? 32768 : 2048) >> SIZE_CODE.Of(control);
}

bool WritesLegacy(FUNCTION& function, uint32_t at) {
    if (HasAdvancedDescriptors(function)) {
        return SPLIT_TYPE.Of(Cell(function, at + RING_SPLIT_CONTROL)) == 0;
    }
    return !HasExtendedDescriptors(function) || !(Cell(function, FILTER_CONTROL) & EXTENDED_STATUS);
}

void WriteBack(const MACHINE_RING& ring, bool legacy, uint32_t length, const REPORT& report) {
    uint64_t words[2] = {};
    TAG.Add(words, report.Tag);
    (legacy ? LEGACY_LENGTH : LATER_LENGTH).Add(words, length);
    (legacy ? LEGACY_STATUS : LATER_STATUS).Add(words, report.Status);
    (legacy ? LEGACY_ERRORS : LATER_ERRORS).Add(words, report.Errors);
    RSS_TYPE.Add(words, report.RssType);
    PACKET_TYPE.Add(words, report.PacketType);
    RSS_HASH.Add(words, report.RssHash);
    if (report.Security && !legacy) report.Security->Add(words, 1);
    const uint32_t first = legacy ? 1 : 0;  // the legacy form keeps its address
    MachineRingWriteBack(ring, 0, std::span(words).subspan(first), first);
}

void WriteTail(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    if (Cell(function, offset - RING_TAIL + RING_CONTROL) & QUEUE_ENABLE) {
        function.State.Of<FETCHING>().Queues |= Bit(kQueues.QueueOf(offset));
    }
}

void WriteQueueControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    if (!(value & QUEUE_ENABLE)) {
        function.State.Of<FETCHING>().Queues &= ~Bit(kQueues.QueueOf(offset));
    }
}

void Reset(FUNCTION& function, RESET kind) { function.State.Of<FETCHING>() = {}; }

constexpr REGISTER kChecksumRegisters[] = {
    {.Offset = CHECKSUM_CONTROL, .PowerOnValue = CHECK_TCP_AND_UDP | CHECK_IP},
};

constexpr REGISTER kRegisters[] = {
    {.Offset = kQueues.At(0) + RING_TAIL, .Count = 4, .Stride = 0x100, .Write = WriteTail},
    {.Offset = kQueues.At(0) + RING_CONTROL,
     .Count = 4,
     .Stride = 0x100,
     .Write = WriteQueueControl},
};

constexpr REGISTER kFurtherRegisters[] = {
    {.Offset = kQueues.At(4) + RING_TAIL, .Count = 12, .Stride = 0x40, .Write = WriteTail},
    {.Offset = kQueues.At(4) + RING_CONTROL,
     .Count = 12,
     .Stride = 0x40,
     .Write = WriteQueueControl},
};

}  // namespace

bool StoreFrame(FUNCTION& port, FUNCTION& function, uint32_t queue, MACHINE_FRAME frame,
                const VERDICT& verdict) {
    if (HasAdvancedDescriptors(function) && !(function.State.Of<FETCHING>().Queues & Bit(queue))) {
        return false;
    }
    const REPORT report = Examine(port, frame, verdict);
    MACHINE_FRAME rest = frame;
    std::vector<uint8_t> changed;
    if (!IsVirtual(function) && !(Cell(port, RECEIVE_CONTROL) & STRIP_CHECK_SEQUENCE)) {
        rest = changed = MachineWithCheckSequence(frame, verdict.Damaged);
    }
    if (report.Status & WAS_TAGGED) {
        if (changed.empty()) changed.assign(frame.begin(), frame.end());
        MachineRemoveTag(changed);
        rest = changed;
    }

    const uint32_t at = TypeOf(function) == K302 ? QUEUE_OF_K302 : kQueues.At(queue);
    MACHINE_RING ring = {.Device = function.Device,
                         .Base = AddressIn(function, at + RING_BASE),
                         .Count = Cell(function, at + RING_LENGTH) / 16,
                         .Head = Cell(function, at + RING_HEAD),
                         .Tail = Cell(function, at + RING_TAIL)};
    const size_t buffer_bytes = BufferBytes(port, function, at);
    if (rest.size() > MachineRingOwned(ring) * buffer_bytes) return false;
    const bool legacy = WritesLegacy(function, at);
    for (uint64_t buffer = 0; !rest.empty(); MachineRingAdvance(&ring)) {
        const uint32_t length = std::min(rest.size(), buffer_bytes);
        if (!MachineRingFetch(ring, 0, {&buffer, 1}) ||
            !MachineDmaWrite(function.Device, buffer, rest.data(), length)) {
            break;
        }
        rest = rest.subspan(length);
        WriteBack(ring, legacy, length, rest.empty() ? report : REPORT{});
    }
    Cell(function, at + RING_HEAD) = ring.Head;
    if (!rest.empty()) return false;

    RaiseCauses(function, CAUSE_FRAME_RECEIVED);
    if (!IsVirtual(function)) return true;
    ++Cell(function, VIRTUAL_RECEIVED);
    Cell(function, VIRTUAL_RECEIVED_BYTES) += frame.size() + MACHINE_CHECK_SEQUENCE_BYTES;
    if (MachineCastOf(frame) == MACHINE_CAST::MULTICAST) ++Cell(function, VIRTUAL_MULTICASTS);
    return true;
}

extern const TOPIC kReceiveChecksumTopic = {.Registers = kChecksumRegisters};
extern const TOPIC kReceiveEnableTopic = {.Registers = kRegisters, .Reset = Reset};
extern const TOPIC kFurtherReceiveTopic = {.Registers = kFurtherRegisters};

}  // namespace dovra_model

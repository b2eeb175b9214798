/*
 * Switches offloads on and off in the controller. _VekLorvexSetChecksumOffload compares the wanted
 * mask with the current one and hands the new bits to SwitchOn, then the dropped ones to
 * SwitchOff. Both call the set-up function of each feature concerned and collect the results in
 * one OUTCOME. Most features live elsewhere; segmentation, transmit checksums, the FCoE CRC and
 * receive coalescing are done here, by changing registers.
 */
#include "module3/traffic/lorvex_offloads.h"

#include "module3/hardware/common/lorvex_registers.h"
#include "module3/traffic/lorvex_features.h"
#include "module3/traffic/lorvex_filters.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "module3/traffic/lorvex_rss.h"
#include "module3/traffic/lorvex_security.h"
#include "module3/traffic/lorvex_time_sync.h"
#include "registers/repeated_write.h"

namespace {

constexpr VEK_CAPABILITY_MASK kTransmitChecksums =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_SCTP_TX_CRC;
constexpr VEK_CAPABILITY_MASK kReceiveChecksums =
    0xF0 | VEK_CAPABILITY_SCTP_RX_CRC;  // always at work
constexpr VEK_CAPABILITY_MASK kFiveTuple =
    VEK_CAPABILITY_FIVE_TUPLE_OLD | VEK_CAPABILITY_FIVE_TUPLE;
constexpr VEK_CAPABILITY_MASK kFlexFilters =
    VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_CTSL3 | VEK_CAPABILITY_SIA;
constexpr VEK_CAPABILITY_MASK kNoOffload = 1u << 31;  // a change with this bit switches nothing

constexpr uint8_t kKeepConfiguration = 0;
constexpr uint32_t kFramingSettleMs = 10;

// The arguments of one _VekChangeMacRegister32 call: the bits to clear and the bits to set.
struct REGISTER_CHANGE {
    uint32_t Register;
    uint32_t Clear;
    uint32_t Set;
};

constexpr uint32_t RX_COALESCING = 0x102C;  // of queue 0
constexpr uint32_t RX_COALESCING_ENABLE = 1u << 0;

// _VekLorvexEnableRsc applies these from top to bottom.
constexpr REGISTER_CHANGE kCoalescing[] = {
    {0x0900, 0, 0x80},  // queue 0 has an interrupt vector
    {RX_COALESCING, 0, RX_COALESCING_ENABLE},
    {0x1'2000, 0x2, 0x1},
    {LORVEX_FRAMING, 0, LORVEX_FRAMING_STRIP_CRC},
    {LORVEX_SRRCTL(0), 0, PutBits(0u, LORVEX_SRRCTL_DESCRIPTOR_TYPE, LORVEX_DESCRIPTORS_ADVANCED)},
    {LORVEX_RX_DMA_CONTROL, 0x80, 0},
    {0x5480, 0, 0x110},  // the headers that pool 0 recognises
};

// Each call waits 10 ms, so segmentation and checksums switched on together cost 20. The result of
// the register change is not passed on.
VEK_STATUS AddToFraming(VEK_ADAPTER_HANDLE handle, uint32_t bits) {
    (void)_VekChangeMacRegister32(handle, LORVEX_FRAMING, 0, bits);
    VekDelayMilliseconds(kFramingSettleMs);
    return VEK_SUCCESS;
}

bool IsSet(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bit) {
    return (_VekReadMacRegister32Value(handle, offset) & bit) != 0;
}

// Traffic goes on afterwards, in the same loopback.
VEK_STATUS ResetAmidTraffic(VEK_ADAPTER_HANDLE handle) {
    // What is to survive has to be read before the reset. The link settings are a copy for the
    // same reason, and because the last step compares them with those that the reset leaves.
    const bool sends = IsSet(handle, LORVEX_TX_DMA_CONTROL, LORVEX_TX_DMA_ENABLE);
    const bool receives = IsSet(handle, LORVEX_RX_CONTROL, LORVEX_RX_CONTROL_ENABLE);
    VEK_LINK_SETTINGS link = handle->LinkSettings;
    const LORVEX_QUEUES queues = _VekLorvexInterface(handle)->QueuesOn;
    const VEK_STATUS status = VekResetAdapter(handle);
    _VekLorvexEnableQueues(handle, queues);
    if (sends) (void)VekSetTransmitUnit(handle, 1);
    if (receives) (void)VekSetReceiveUnit(handle, 1);
    // The link is set up again only if the reset has changed the loopback mode.
    if (link.LoopbackMode == handle->LinkSettings.LoopbackMode) return status;
    return VekFirstFailure(status, VekResetLink(handle, &link, nullptr));
}

// The first failure of the switches that ran.
struct OUTCOME {
    void Add(VEK_STATUS status) {
        // The first result replaces the initial VEK_FEATURE_NOT_SUPPORTED, which would otherwise
        // count as the first failure. If no switch runs, that initial value is the answer.
        Status = Ran ? VekFirstFailure(Status, status) : status;
        Ran = true;
    }

    VEK_STATUS Status = VEK_FEATURE_NOT_SUPPORTED;
    bool Ran = false;
};

void SwitchOn(VEK_ADAPTER_HANDLE handle, uint32_t added, uint32_t wanted, OUTCOME& outcome) {
    // Comes first because of its reset, which the other switches would not survive. The filters
    // are set up again after it. If the TCP checksum was already on, `added` now includes it, and
    // it is switched on once more below.
    if (added & kFiveTuple) {
        outcome.Add(_VekLorvexSetupTupleFilters(handle, 1));
        outcome.Add(ResetAmidTraffic(handle));
        outcome.Add(_VekLorvexSetupTupleFilters(handle, 1));
        added = wanted;  // the reset has switched off what was on
    }
    if (added & VEK_CAPABILITY_TSO) outcome.Add(_VekLorvexEnableTso(handle));
    if (added & kTransmitChecksums) outcome.Add(_VekLorvexEnableTxCrc(handle));
    // Nothing to write, but the result must be added: a request for these alone would otherwise
    // end as VEK_FEATURE_NOT_SUPPORTED.
    if (added & kReceiveChecksums) outcome.Add(VEK_SUCCESS);
    if (added & VEK_CAPABILITY_RSC) outcome.Add(_VekLorvexEnableRsc(handle, 1));
    if (added & VEK_CAPABILITY_LINKSEC)
        outcome.Add(_VekLorvexSetupLinkSec(handle, kKeepConfiguration, 1));
    // IPsec is not set up while MACsec is wanted too. The failure goes into the outcome, and the
    // switches below still run.
    if (added & VEK_CAPABILITY_IPSEC) {
        outcome.Add(wanted & VEK_CAPABILITY_LINKSEC
                        ? VEK_INITIALIZATION_FAILED
                        : _VekLorvexSetupIpSec(handle, kKeepConfiguration, 1));
    }
    if (added & VEK_CAPABILITY_BCN) outcome.Add(_VekLorvexEnableBcn(handle, 1));
    if (added & VEK_CAPABILITY_FCOE) outcome.Add(_VekLorvexEnableFcoeCrc(handle, 1));
    if (added & VEK_CAPABILITY_TRAFFIC_CLASSES) outcome.Add(VEK_SUCCESS);
    if (added & VEK_CAPABILITY_TIME_SYNC)
        outcome.Add(_VekLorvexEnableTimeSync(handle, kKeepConfiguration, 1));
    if (added & VEK_CAPABILITY_RSS) outcome.Add(_VekLorvexSetupRss(handle, 1));
    if (added & VEK_CAPABILITY_STRANDEL) outcome.Add(_VekLorvexSetupStrandelFilters(handle, 1));
    // Gets the whole wanted mask, not just the new bits, since the three kinds share one set-up
    // function.
    if (added & kFlexFilters) outcome.Add(_VekLorvexSetupFlexFilters(handle, wanted, 1));
}

void SwitchOff(VEK_ADAPTER_HANDLE handle, uint32_t gone, uint32_t wanted, OUTCOME& outcome) {
    outcome.Add(VEK_SUCCESS);  // segmentation, checksums and CRCs have nothing to undo
    if (gone & VEK_CAPABILITY_RSC) outcome.Add(_VekLorvexEnableRsc(handle, 0));
    if (gone & VEK_CAPABILITY_LINKSEC)
        outcome.Add(_VekLorvexSetupLinkSec(handle, kKeepConfiguration, 0));
    if (gone & VEK_CAPABILITY_IPSEC)
        outcome.Add(_VekLorvexSetupIpSec(handle, kKeepConfiguration, 0));
    if (gone & VEK_CAPABILITY_TIME_SYNC)
        outcome.Add(_VekLorvexEnableTimeSync(handle, kKeepConfiguration, 0));
    // The two five-tuple bits share the filters, which stay as long as one of the bits is wanted.
    if ((gone & kFiveTuple) && !(wanted & kFiveTuple)) {
        outcome.Add(_VekLorvexSetupTupleFilters(handle, 0));
    }
    if (gone & VEK_CAPABILITY_BCN) outcome.Add(_VekLorvexEnableBcn(handle, 0));
    if (gone & VEK_CAPABILITY_RSS) outcome.Add(_VekLorvexSetupRss(handle, 0));
    if (gone & VEK_CAPABILITY_STRANDEL) outcome.Add(_VekLorvexSetupStrandelFilters(handle, 0));
    // If one of the kinds is still wanted, the filters are set up again for what remains instead
    // of being switched off.
    if (gone & kFlexFilters) {
        outcome.Add(_VekLorvexSetupFlexFilters(handle, wanted, (wanted & kFlexFilters) != 0));
    }
}

// Applied to the new and the dropped bits separately. With 0x1 on and 0x8000'0004 wanted, nothing
// is switched on, but 0x1 is still switched off.
bool IsChange(uint32_t bits) { return bits != 0 && !(bits & kNoOffload); }

}  // namespace

// With 0x5 on and 0xC wanted, 0x8 is switched on first and then 0x1 off. If both masks are equal,
// no switch runs and the answer is VEK_FEATURE_NOT_SUPPORTED.
VEK_STATUS _VekLorvexSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t wanted) {
    const uint32_t current = VekGetEnabledOffloads(handle);
    OUTCOME outcome;
    if (IsChange(wanted & ~current)) SwitchOn(handle, wanted & ~current, wanted, outcome);
    if (IsChange(current & ~wanted)) SwitchOff(handle, current & ~wanted, wanted, outcome);
    return outcome.Status;
}

VEK_STATUS _VekLorvexEnableTso(VEK_ADAPTER_HANDLE handle) {
    return AddToFraming(handle, LORVEX_FRAMING_PAD | LORVEX_FRAMING_INSERT_CRC);
}

VEK_STATUS _VekLorvexEnableTxCrc(VEK_ADAPTER_HANDLE handle) {
    return AddToFraming(handle, LORVEX_FRAMING_INSERT_CRC);
}

VEK_STATUS _VekLorvexEnableFcoeCrc(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    // Older controllers and switching off give VEK_SUCCESS without a write. The CRC bit in the
    // framing register is shared with segmentation and the checksums, so it is not cleared here.
    if (enable != 1 || handle->MacType < VEK_MAC_V129) return VEK_SUCCESS;
    return AddToFraming(handle, LORVEX_FRAMING_INSERT_CRC);
}

VEK_STATUS _VekLorvexEnableRsc(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (handle->MacType < VEK_MAC_V129) return VEK_SUCCESS;
    // A value other than 1 switches off. Just the enable bit is cleared; the descriptor type and
    // the rest of kCoalescing stay as they are.
    if (enable != 1) {
        (void)_VekChangeMacRegister32(handle, RX_COALESCING, RX_COALESCING_ENABLE, 0);
        return VEK_SUCCESS;
    }
    (void)VekSetInterrupts(handle, 0);
    // The rings must know the type that the controller writes from now on.
    (void)VekSetRxDescriptorType(handle, LORVEX_DESCRIPTORS_ADVANCED);
    for (const REGISTER_CHANGE& change : kCoalescing) {
        (void)_VekChangeMacRegister32(handle, change.Register, change.Clear, change.Set);
    }
    return VEK_SUCCESS;
}

#include "module0/diagnostics/k30x_circuit_breaker.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "engine/test_steps.h"
#include "engine/traffic_tests.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_link_settings.h"
#include "tulm/k30x_status.h"
#include "tulm/test_support.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t RDH = 0x2810;
constexpr uint32_t GPRC = 0x4074;
constexpr uint32_t GPTC = 0x4080;
constexpr uint32_t FEATURES = 0x5B84;
constexpr uint32_t FEATURES_BREAKER = 1 << 3;

// Places in BREAKER::Registers. From COUNTERS on each is the base of an array.
constexpr uint32_t CONTROL = 0, STATUS = 1, COUNTERS = 2, THRESHOLDS = 3;
constexpr uint32_t TX_FILTERS = 4, TX_STATUS = 5, TX_ADDRESSES = 6, TX_PREFIXES = 7, TX_LAST = 11;
constexpr uint32_t RX_FILTERS = 12, RX_STATUS = 13, RX_ADDRESSES = 14, RX_PREFIXES = 15,
                   RX_LAST = 19;
constexpr uint32_t NO_REGISTER = 0xF'FFFF;
constexpr uint32_t CONTROL_ON = 3;
constexpr uint32_t FILTER_DROPS = 0x4;
constexpr uint32_t K365_RX_DEFAULT = 0xAC7C, K365_TX_DEFAULT = 0xA87C;

struct BREAKER {
    uint32_t Registers[20];
    uint32_t Stride;
};

constexpr BREAKER kChipsetBreaker = {
    {0x1000, 0x1100,      0x1200, 0x1300, 0x2000, 0x2100, 0x2200, 0x2300, 0x2400, 0x2500,
     0x2600, NO_REGISTER, 0x3000, 0x3100, 0x3200, 0x3300, 0x3400, 0x3500, 0x3600, NO_REGISTER},
    8};
constexpr BREAKER kK365Breaker = {
    {0xA000, 0xA010, 0xA040, 0xA0C0, 0xA800, 0xA880, 0xA8C0, 0xA940, 0xA9C0, 0xAA40,
     0xAAC0, 0xAB40, 0xAC00, 0xAC80, 0xACC0, 0xAD40, 0xADC0, 0xAE40, 0xAEC0, 0xAF40},
    4};
constexpr uint32_t kCounters = 32, kFilters = 31;

// The hosts of 192.168.0.0: nothing may go to the first and nothing come from the second.
constexpr uint32_t kNetwork = 0xC0A8'0000;
constexpr uint8_t kBarredDestination = 101, kBarredSource = 100, kOtherHost = 127;
constexpr uint32_t kSourceHostByte = 29, kDestinationHostByte = 33;
constexpr uint32_t kFrameSize = 100, kFewPackets = 100, kManyPackets = 400;
constexpr uint32_t kPacingUs = 1000, kSlowBoardMs = 1000;

// clang-format off
constexpr uint8_t kFrame[] = {
    0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0xAA, 0x00, 0x02, 0x34, 0x12, 0x08, 0x00,
    0x45, 0x00, 0x00, 0x62, 0x00, 0x01, 0x00, 0x00, 0xFF, 0x11, 0x00, 0x00,  // IPv4
    192, 168, 0, kOtherHost, 192, 168, 0, kBarredDestination,
    0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0x88,                          // UDP
    0x99, 0xAA, 0xBB, 0xCC, 0xEE, 0xFF, 0x00, 0x11, 0x22, 0x33,
};

constexpr uint32_t kPatterns[] = {0x5555'5555, 0xAAAA'AAAA};
constexpr struct {
    uint32_t Base;
    uint32_t Count;
    uint32_t Expected[2];  // after each pattern
} kK365Rows[] = {
    {0xA87C, 1, {0x0000'0005, 0x0000'000B}},
    {0xAC7C, 1, {0x0000'0005, 0x0000'000B}},
    {0xA040, 32, {0x0000'1001, 0x0000'0002}},
    {0xA0C0, 31, {0x5555'5555, 0xAAAA'AAAA}},
    {0xA800, 31, {0x0101'0155, 0x0202'022A}},
    {0xA8C0, 31, {0x5555'5555, 0xAAAA'AAAA}},
    {0xA940, 31, {0x0000'0015, 0x8000'002A}},
    {0xA9C0, 31, {0x5555'5555, 0xAAAA'AAAA}},
    {0xAA40, 31, {0x0000'0055, 0x0000'00AA}},
    {0xAAC0, 31, {0x0000'0015, 0x0000'002A}},
    {0xAB40, 31, {0x0000'0555, 0x0000'0AAA}},
    {0xAC00, 31, {0x0101'0155, 0x0202'022A}},
    {0xACC0, 31, {0x5555'5555, 0xAAAA'AAAA}},
    {0xAD40, 31, {0x0000'0015, 0x8000'002A}},
    {0xADC0, 31, {0x5555'5555, 0xAAAA'AAAA}},
    {0xAE40, 31, {0x0000'0055, 0x0000'00AA}},
    {0xAEC0, 31, {0x0000'0015, 0x0000'002A}},
    {0xAF40, 31, {0x0000'0555, 0x0000'0AAA}},
};
// clang-format on

bool IsAlwaysEnabled(VEK_ADAPTER_HANDLE handle) {
    return handle->Ids.DeviceId == VEK_DEVICE_K365_T4;
}

void Write(VEK_ADAPTER_HANDLE handle, const BREAKER& breaker, uint32_t place, uint32_t value,
           uint32_t entry = 0) {
    (void)_VekK30xWriteMacRegisterIndirect32(
        handle, breaker.Registers[place] + entry * breaker.Stride, value);
}

bool _TulmK30xIsCircuitBreakerEnabled(VEK_ADAPTER_HANDLE handle) {
    if (VekGetMacType(handle) == K30X_K365) {
        uint32_t features = 0;
        if (IsAlwaysEnabled(handle)) return true;
        (void)VekReadMacRegister32(handle, FEATURES, &features);
        return (features & FEATURES_BREAKER) != 0;
    }
    if (!K30xIsChipset(VekGetMacType(handle))) return false;
    uint32_t control = 0;
    Write(handle, kChipsetBreaker, CONTROL, CONTROL_ON);
    (void)_VekK30xReadMacRegisterIndirect32(handle, kChipsetBreaker.Registers[CONTROL], &control);
    Write(handle, kChipsetBreaker, CONTROL, 0);
    return (control & CONTROL_ON) == CONTROL_ON;
}

void _TulmK30xSetupCircuitBreaker(VEK_ADAPTER_HANDLE handle, const BREAKER& breaker, bool drop) {
    const uint32_t action = drop ? FILTER_DROPS : 0;
    Write(handle, breaker, CONTROL, CONTROL_ON);
    Write(handle, breaker, COUNTERS, 1);
    Write(handle, breaker, COUNTERS, 3, 1);
    Write(handle, breaker, THRESHOLDS, 0x8000'0000);
    Write(handle, breaker, THRESHOLDS, 0x8000'0000, 1);
    Write(handle, breaker, TX_FILTERS, 0x0002'0201 | action);
    Write(handle, breaker, RX_FILTERS, 0x0001'0201 | action);
    Write(handle, breaker, TX_PREFIXES, 32);
    Write(handle, breaker, TX_ADDRESSES, kNetwork | kBarredDestination);
    Write(handle, breaker, RX_PREFIXES, 32);
    Write(handle, breaker, RX_ADDRESSES, kNetwork | kBarredSource);
}

void _TulmK30xClearCircuitBreaker(VEK_ADAPTER_HANDLE handle, const BREAKER& breaker) {
    Write(handle, breaker, CONTROL, 0);
    for (const uint32_t place : {COUNTERS, THRESHOLDS}) {
        Write(handle, breaker, place, 0);
        Write(handle, breaker, place, 0, 1);
    }
    for (const uint32_t place :
         {TX_FILTERS, TX_PREFIXES, TX_ADDRESSES, RX_FILTERS, RX_PREFIXES, RX_ADDRESSES}) {
        Write(handle, breaker, place, 0);
    }
}

void ClearWholeBlock(VEK_ADAPTER_HANDLE handle, const BREAKER& breaker) {
    const auto clear = [&](uint32_t place, uint32_t entries) {
        for (uint32_t entry = 0; entry < entries; ++entry) Write(handle, breaker, place, 0, entry);
    };
    const bool k365 = &breaker == &kK365Breaker;
    for (const uint32_t place : {CONTROL, STATUS, TX_STATUS, RX_STATUS}) clear(place, 1);
    if (k365) {
        (void)_VekK30xWriteMacRegisterIndirect32(handle, K365_RX_DEFAULT, 0);
        (void)_VekK30xWriteMacRegisterIndirect32(handle, K365_TX_DEFAULT, 0);
        Write(handle, breaker, TX_STATUS, 0, 1);
        Write(handle, breaker, RX_STATUS, 0, 1);
    }
    clear(COUNTERS, kCounters);
    for (uint32_t place = THRESHOLDS; place < RX_LAST; ++place) {
        if (place != TX_STATUS && place != TX_LAST && place != RX_STATUS) clear(place, kFilters);
    }
    if (!k365) return;
    clear(TX_LAST, kFilters);
    clear(RX_LAST, kFilters);
}

void EnterPhyLoopback(const TULM_ADAPTER_NODE* adapter) {
    VEK_LINK_SETTINGS settings{};
    settings.Size = sizeof settings;
    settings.AutoNegEnabled = 1;
    (void)_VekK30xGetLinkCapabilities(adapter->VekHandle, &settings.AutoNegAdvertisedSpeedDuplex);
    settings.LoopbackMode = TULM_LOOPBACK_PHY;
    ApplyLinkSettings(adapter, &settings);
    EnableUnits(adapter);
}

constexpr TULM_TXRX_PARAMETERS BreakerParameters() {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketCountLimit = parameters.PacketsToSend = parameters.PacketsToReceive =
        kFewPackets;
    parameters.PacketSize = kFrameSize;
    parameters.AcceptBroadcastPackets = true;
    parameters.CalculatePacketDataCrc = true;
    parameters.PacketPacingMicrosecondValue = kPacingUs;
    parameters.PacketFormat = TulmPacketFormat(0, TULM_PATTERN_CUSTOM);
    parameters.ConfirmEveryTransmit = true;
    parameters.DontResetAdapter = true;
    return parameters;
}

void Settle(VEK_ADAPTER_HANDLE handle) {
    if (IsAlwaysEnabled(handle)) VekDelayMilliseconds(kSlowBoardMs);
}

struct PASS {
    VEK_STATUS Status;
    uint32_t RingHead = 0, Sent = 0, Received = 0;
};

PASS Send(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, uint8_t* frame,
          uint8_t source, uint8_t destination) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    frame[kSourceHostByte] = source;
    frame[kDestinationHostByte] = destination;
    TULM_STOP_WORD stop = 0;
    (void)TulmClearAdapterStatistics(adapter);
    PASS pass = {
        _TulmTransmitAndReceiveSamePacket(adapter, parameters, frame, kFrameSize, frame, &stop)};
    Settle(handle);
    (void)VekReadMacRegister32(handle, RDH, &pass.RingHead);
    (void)VekReadMacRegister32(handle, GPTC, &pass.Sent);
    (void)VekReadMacRegister32(handle, GPRC, &pass.Received);
    return pass;
}

VEK_STATUS RunPasses(TULM_ADAPTER_NODE* adapter, const BREAKER& breaker, uint8_t* frame) {
    const VEK_STATUS failed = _TulmMakeStatus(TULM_CIRCUIT_BREAKER_TEST_FAILED);
    TULM_TXRX_PARAMETERS parameters = BreakerParameters();
    _TulmK30xSetupCircuitBreaker(adapter->VekHandle, breaker, true);
    Settle(adapter->VekHandle);

    // Nothing leaves.
    PASS pass = Send(adapter, &parameters, frame, kOtherHost, kBarredDestination);
    if (pass.Sent != 0 || pass.Received != 0) return failed;

    // These come back and are counted, but reach no ring.
    pass = Send(adapter, &parameters, frame, kBarredSource, kOtherHost);
    _TulmK30xSetupCircuitBreaker(adapter->VekHandle, breaker, false);
    if (pass.Status != VEK_SUCCESS) return pass.Status;
    if (pass.Sent == 0 || pass.Received == 0 || pass.RingHead != 0) return failed;

    // Both filters match, and let pass.
    parameters.PacketsToSend = parameters.PacketsToReceive = kManyPackets;
    pass = Send(adapter, &parameters, frame, kBarredSource, kBarredDestination);
    const bool passed =
        pass.Sent >= kManyPackets && pass.Received >= kManyPackets && pass.RingHead != 0;
    return VekFirstFailure(pass.Status, passed ? VEK_SUCCESS : failed);
}

bool K365RegistersKeepPatterns(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t pattern = 0; pattern < std::size(kPatterns); ++pattern) {
        for (const auto& row : kK365Rows) {
            const uint32_t expected = row.Expected[pattern];
            for (uint32_t offset = row.Base; offset < row.Base + 4 * row.Count; offset += 4) {
                uint32_t value = 0;
                _VekK30xWriteRegister(handle, offset, kPatterns[pattern]);
                (void)VekReadMacRegister32(handle, offset, &value);
                if (value == expected) continue;
                VekDebugPrint(
                    TULM_TRACE_TEST_ERROR,
                    "Offset 0x%08x not expected value. Expected = 0x%08x, Register = 0x%08x\n",
                    offset, expected, value);
                return false;
            }
        }
    }
    return true;
}

}  // namespace

VEK_STATUS _TulmK30xTestCircuitBreaker(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const PACKET_BUFFER frame(true, kFrameSize);
    if (frame == nullptr || !_TulmK30xIsCircuitBreakerEnabled(handle)) {
        return _TulmMakeStatus(TULM_TEST_NOT_SUPPORTED);
    }
    const BREAKER& breaker = K30xIndexOf(adapter) == K30X_K365 ? kK365Breaker : kChipsetBreaker;
    std::ranges::copy(kFrame, frame.Bytes);
    (void)VekResetAdapter(handle);
    ClearWholeBlock(handle, breaker);
    VEK_LINK_SETTINGS kept;
    (void)ReadLinkSettings(adapter, &kept);
    EnterPhyLoopback(adapter);
    const VEK_STATUS status = RunPasses(adapter, breaker, frame);
    ApplyLinkSettings(adapter, &kept);
    (void)VekStopAdapter(handle);
    _TulmK30xClearCircuitBreaker(handle, breaker);
    return status;
}

VEK_STATUS _TulmK365TestCircuitBreakerRegisters(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const uint32_t control_register = kK365Breaker.Registers[CONTROL];
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering Gigabit K365 Circuit Breaker Register Test\n");
    uint32_t features = 0, control = 0;
    (void)VekReadMacRegister32(handle, FEATURES, &features);
    if (IsAlwaysEnabled(handle)) {
        _VekK30xSetBits(handle, control_register, CONTROL_ON);
        features |= FEATURES_BREAKER;
    }
    (void)VekReadMacRegister32(handle, control_register, &control);
    const bool passed = (control & CONTROL_ON) == CONTROL_ON &&
                        (features & FEATURES_BREAKER) != 0 && K365RegistersKeepPatterns(handle);
    if (IsAlwaysEnabled(handle)) _VekK30xClearBits(handle, control_register, CONTROL_ON);
    return passed ? VEK_SUCCESS : _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
}

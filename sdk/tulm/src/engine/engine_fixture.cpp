#include "engine/engine_fixture.h"

#include <algorithm>
#include <cstring>

#include "machine/parts/frame.h"
#include "vek/operations.h"

namespace {

ENGINE_BENCH* current;

std::string Place(uint32_t adapter) { return "0:" + std::to_string(3 + adapter) + ":0.0"; }

std::string Machine(const std::string& adapter, uint32_t count, const std::string& more) {
    std::string text = "adapter 0:2:0.0 plain\n" + more;
    for (uint32_t i = 0; i < count; ++i) text += "adapter " + Place(i) + " " + adapter + "\n";
    return text;
}

}  // namespace

ENGINE_BENCH::ENGINE_BENCH(const std::string& adapter, uint32_t count, const std::string& more,
                           VEK_INIT_FLAGS flags)
    : Bench(Machine(adapter, count, more)) {
    current = this;
    RequireSuccess(TulmGenerateAdapterList(TULM_FILTER_SUPPORTED_DEVICES, false, &List), "listing");
    for (uint32_t i = 0; i < count; ++i) {
        Adapters.push_back(TulmGetNthAdapter(List, i));
        Devices.push_back(RequireDevice(Place(i).c_str()));
        RequireSuccess(TulmInitializeAdapter(flags, Adapters[i]), "opening " + Place(i));
        StartTraffic(Adapters[i]->VekHandle);
    }
    Adapter = Adapters[0];
    Handle = Adapter->VekHandle;
    Device = Devices[0];
    MachineConnect(Device, Device);
}

ENGINE_BENCH::~ENGINE_BENCH() {
    (void)TulmClearMultiAdapterTxRxList();
    TulmFreeAdapterList(&List);
}

void ENGINE_BENCH::ConnectStation(std::function<void(TEST_FRAME)> station) {
    station_ = std::move(station);
    MACHINE_DEVICE* port = RequireDevice("0:2:0.0");
    MachineAddPort(port, [](MACHINE_DEVICE*, MACHINE_FRAME bytes) {
        const MACHINE_FRAME frame = MachineTakeCheckSequence(bytes).Bytes;
        current->station_({frame.begin(), frame.end()});
    });
    MachineConnect(Device, port);
}

void ENGINE_BENCH::ConnectResponder() {
    ConnectStation([this](TEST_FRAME frame) { Echo(std::move(frame)); });
}

void ENGINE_BENCH::Inject(const TEST_FRAME& frame) const {
    MachineInjectFrame(Device, MachineWithCheckSequence(frame));
}

void ENGINE_BENCH::Echo(TEST_FRAME frame) const {
    std::copy_n(frame.begin() + 6, 6, frame.begin());
    std::ranges::copy(kStationAddress, frame.begin() + 6);
    Inject(frame);
}

bool ENGINE_BENCH::HasLink() const {
    VEK_LINK_STATE state{};
    for (int i = 0; i < 50 && state.LinkEstablished == 0; ++i) {
        VekDelayMilliseconds(100);
        (void)VekGetLinkState(Handle, &state);
    }
    return state.LinkEstablished != 0;
}

void ENGINE_BENCH::OnProgress(std::function<void()> action) {
    progress_ = std::move(action);
    (void)TulmUnregisterProgressCallback(Adapter);
    RequireSuccess(TulmRegisterProgressCallback(
                       Adapter, [](void*) { current->progress_(); }, 1, nullptr),
                   "registering a callback");
}

void ENGINE_BENCH::StopWhen(std::function<bool()> done) {
    OnProgress([this, done] {
        if (done()) Stop = TULM_STOP;
    });
}

std::string ENGINE_BENCH::Counts(uint32_t adapter) const {
    const TULM_STATISTICS& s = Adapters[adapter]->Statistics;
    return std::to_string(s.PacketsSent) + " " + std::to_string(s.PacketsReceived) + " " +
           std::to_string(s.VerificationSuccess) + " " + std::to_string(s.VerificationErrors);
}

TULM_TXRX_PARAMETERS TestPackets(uint64_t count) {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketsToSend = count;
    parameters.PacketSize = 100;
    parameters.PacketFormat = TulmPacketFormat(2, TULM_PATTERN_INCREMENTING);
    parameters.VerifyReceiveData = true;
    parameters.DontResetAdapter = parameters.DontStartAdapter = true;
    return parameters;
}

TEST_FRAME FrameTo(const uint8_t* destination) {
    TEST_FRAME frame = TestFrame(100);
    std::copy_n(destination, 6, frame.begin());
    std::ranges::copy(kStationAddress, frame.begin() + 6);
    return frame;
}

TEST_FRAME CommandFrame(const uint8_t* destination, uint32_t command, uint64_t data) {
    TEST_FRAME frame = FrameTo(destination);
    std::fill(frame.begin() + 12, frame.end(), 0);
    std::memcpy(&frame[12], "\x64\0TULM COMMAND", 14);
    std::memcpy(&frame[26], &command, sizeof command);
    std::memcpy(&frame[30], &data, sizeof data);
    return frame;
}

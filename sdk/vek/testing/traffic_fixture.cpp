#include "testing/traffic_fixture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <tuple>

#include "adapter.h"
#include "machine/parts/wire.h"
#include "testing/fail_each_step_fixture.h"
#include "traffic/transmit_buffers.h"
#include "vek/device.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t kAllAddresses = 7;
constexpr uint32_t kRoom = 0x4000;
constexpr uint32_t kEverySizeUpTo = 1600;

uint32_t SizeOfFrame(const FRAME_RUN& run, uint32_t number) {
    const uint32_t top = std::clamp(kEverySizeUpTo, run.Smallest, run.Largest);
    const uint32_t sizes = top - run.Smallest + 1;
    // A period that divides `sizes` would take the place of the same small sizes in every round.
    const uint32_t period = sizes % 53 != 0 ? 53 : 59;
    if (run.Largest > top && number % period == 0) {
        return run.Largest - number % (run.Largest - top);
    }
    return run.Smallest + number % sizes;
}

TEST_FRAME AwaitFrame(VEK_ADAPTER_HANDLE receiver, const FRAME_RUN& run) {
    const uint64_t end = MachineTime() + run.LatencyUs;
    for (;; MachineDelay(run.LatencyUs / 16 + 1)) {
        const bool last_look = MachineTime() >= end;
        TEST_FRAME frame = ReceiveTestFrame(receiver, run.Queue);
        if (!frame.empty() || last_look) return frame;
    }
}

VEK_STATUS SendBurst(VEK_ADAPTER_HANDLE sender, std::span<const TEST_FRAME> burst,
                     const FRAME_RUN& run) {
    if (run.Send) return run.Send(burst);
    for (const TEST_FRAME& frame : burst) {
        const VEK_STATUS status = SendTestFrame(sender, frame, run.Queue);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

}  // namespace

void StartTraffic(VEK_ADAPTER_HANDLE handle) {
    RequireSuccess(VekStartAdapter(handle), "The start");
    if (handle->Table.SetPromiscuousMode == nullptr) return;
    RequireSuccess(VekSetPromiscuousMode(handle, kAllAddresses), "Promiscuous mode");
}

void StartTrafficInLoopback(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    StartTraffic(handle);
    VEK_LINK_SETTINGS settings = handle->LinkSettings;
    settings.LoopbackMode = mode;
    RequireSuccess(VekResetLink(handle, &settings, nullptr), "The link reset");
}

VEK_ADAPTER_HANDLE StartTrafficWithPeer(ADAPTER_BENCH& bench, const char* place,
                                        VEK_INIT_FLAGS flags) {
    VEK_ADAPTER_HANDLE peer = bench.OpenAnother(place, flags);
    MachineConnect(bench.Device, MachineDevice(place));
    StartTraffic(bench.Handle);
    StartTraffic(peer);
    return peer;
}

TEST_FRAME TestFrame(uint32_t size, uint32_t number) {
    constexpr uint8_t kHeader[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 2,
                                   0,    0,    0,    0,    1,    0x88, 0xB5};
    TEST_FRAME frame(size);
    uint32_t state = number;
    for (uint8_t* byte = frame.data(); byte != frame.data() + size; ++byte) {
        state = state * 1'664'525 + 1'013'904'223;
        *byte = static_cast<uint8_t>(state >> 20);
    }
    std::ranges::copy(kHeader, frame.begin());
    return frame;
}

VEK_STATUS SendTestFrame(VEK_ADAPTER_HANDLE handle, const TEST_FRAME& frame, uint32_t queue) {
    return VekTransmitDataOnQueue(handle, queue, frame.data(), frame.size(), nullptr);
}

TEST_FRAME ReceiveTestFrame(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* flags) {
    uint8_t bytes[kRoom];
    uint32_t length = kRoom;
    if (VekReceiveDataOnQueue(handle, queue, bytes, &length, flags) != VEK_SUCCESS) return {};
    return {bytes, bytes + length};
}

void ExpectFramesTravel(VEK_ADAPTER_HANDLE sender, VEK_ADAPTER_HANDLE receiver,
                        const FRAME_RUN& run) {
    ASSERT_TRUE(run.Frames != 0 && run.Burst != 0 && run.Smallest <= run.Largest);
    std::vector<TEST_FRAME> burst;
    for (uint32_t number = 0; number < run.Frames;) {
        burst.clear();
        for (uint32_t n = number; n < std::min(number + run.Burst, run.Frames); ++n) {
            burst.push_back(TestFrame(SizeOfFrame(run, n), n));
        }
        ASSERT_EQ(SendBurst(sender, burst, run), VEK_SUCCESS) << "the burst from frame " << number;
        for (const TEST_FRAME& sent : burst) {
            const TEST_FRAME got = AwaitFrame(receiver, run);
            ASSERT_EQ(got.size(), std::max<size_t>(sent.size(), run.PaddedTo) + run.Appended)
                << "frame " << number;
            ASSERT_EQ(std::memcmp(got.data(), sent.data(), sent.size()), 0) << "frame " << number;
            ++number;
        }
        ASSERT_TRUE(AwaitFrame(receiver, run).empty()) << "one too many before frame " << number;
    }
}

decltype(FRAME_RUN::Send) SendPreloaded(VEK_ADAPTER_HANDLE sender) {
    return [sender](std::span<const TEST_FRAME> burst) {
        for (const TEST_FRAME& frame : burst) {
            uint32_t count = 1;
            VEK_STATUS status =
                VekLoadPackets(sender, 0, frame.data(), frame.size(), frame.size(), &count);
            if (status == VEK_SUCCESS)
                status = VekTransmitPackets(sender, 0, nullptr, 0, 0, &count);
            if (status != VEK_SUCCESS) return status;
        }
        return VEK_SUCCESS;
    };
}

void ExpectLoadedPacketsLeaveOnce(VEK_ADAPTER_HANDLE handle) {
    const TEST_FRAME frame = TestFrame(60);
    const std::tuple<uint32_t, uint32_t, uint32_t> cases[] = {{3, 3, 0}, {UINT32_MAX, 5, 5}};
    for (const auto& [loaded, first, second] : cases) {
        uint32_t count = loaded;
        ASSERT_EQ(VekLoadPackets(handle, 0, frame.data(), 60, 60, &count), VEK_SUCCESS);
        for (const uint32_t expected : {first, second}) {
            count = 5;
            EXPECT_EQ(VekTransmitPackets(handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
            EXPECT_EQ(count, expected);
            while (count != 0 && ReceiveTestFrame(handle) == frame) --count;
            EXPECT_EQ(count, 0u);
        }
    }
}

void ExpectLostRequestsStopNoQueue(VEK_ADAPTER_HANDLE handle) {
    const auto burst = [handle](uint32_t count) {
        return VekTransmitPackets(handle, 0, TestFrame(70).data(), 70, 70, &count);
    };
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        step.Arm();
        (void)burst(4);
        step.Disarm();
        ASSERT_EQ(burst(3), VEK_SUCCESS);
        while (!ReceiveTestFrame(handle).empty()) continue;
        ExpectFramesTravel(handle, handle, {.Frames = 40});
    });
}

void ExpectLostRequestsSpareOtherFrames(VEK_ADAPTER_HANDLE handle,
                                        const std::function<void(bool)>& hold) {
    constexpr uint32_t kWaiting = 20;
    // From here on the waiting frames go round the ring's end, where a lost reading of 0 tells.
    ExpectFramesTravel(handle, handle, {.Frames = 20});
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        hold(true);
        for (uint32_t n = 0; n < kWaiting; ++n) {
            ASSERT_EQ(SendTestFrame(handle, TestFrame(60, n)), VEK_SUCCESS);
        }
        uint32_t count = UINT32_MAX;
        step.Arm();
        EXPECT_EQ(VekSetCurrentTxQueue(handle, 0), VEK_SUCCESS);
        const VEK_STATUS status =
            VekTransmitPackets(handle, 0, TestFrame(70).data(), 70, 70, &count);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        if (handle->TransmitBuffers.Count != 0) {
            EXPECT_GE(handle->TransmitBuffers.Count - _VekCountFreeTransmitBuffers(handle),
                      kWaiting);
        }
        hold(false);
        for (uint32_t n = 0; n < kWaiting; ++n) {
            ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(60, n)) << n;
        }
        while (!ReceiveTestFrame(handle).empty()) continue;
        // What a lost tail left behind goes out with the next frame.
        ASSERT_EQ(SendTestFrame(handle, TestFrame(80)), VEK_SUCCESS);
        TEST_FRAME last;
        for (TEST_FRAME got; !(got = ReceiveTestFrame(handle)).empty();) last = got;
        ASSERT_EQ(last, TestFrame(80));
    });
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        for (const uint32_t n : {1, 2}) {
            ASSERT_EQ(SendTestFrame(handle, TestFrame(60, n)), VEK_SUCCESS);
        }
        step.Arm();
        EXPECT_EQ(VekSetCurrentRxQueue(handle, 0), VEK_SUCCESS);
        EXPECT_FALSE(ReceiveTestFrame(handle).empty());
        step.Disarm();
        ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(60, 2));
        ExpectFramesTravel(handle, handle, {.Frames = 70, .Burst = 1});
    });
    MachineFail(MACHINE_WRITE, 1);
    EXPECT_EQ(VekTransmitDataAndConfirm(handle, TestFrame(90).data(), 90, 10, nullptr),
              VEK_TRANSMIT_TIMEOUT);
    EXPECT_TRUE(MachineFailed() && ReceiveTestFrame(handle).empty());
}

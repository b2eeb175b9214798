// Frames that travel through open adapters of any family, in a loopback or over a wire.
//
//     ADAPTER_BENCH bench("adapter 0:3:0.0 brenq\nadapter 0:5:0.0 brenq\n", kTrafficFlags);
//     ASSERT_EQ(bench.Open(), VEK_SUCCESS);
//     VEK_ADAPTER_HANDLE peer = StartTrafficWithPeer(bench, "0:5:0.0");
//     ExpectFramesTravel(bench.Handle, peer, {.Largest = 9014});
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "testing/bench_fixture.h"

constexpr VEK_INIT_FLAGS kTrafficFlags =
    VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_EXCLUSIVE | VEK_INIT_PCI_COMMAND;

using TEST_FRAME = std::vector<uint8_t>;

// ---- These three end the program when a step fails.

// Started, and taking frames for any address if the family has a promiscuous mode.
void StartTraffic(VEK_ADAPTER_HANDLE handle);
// The same, then a link reset with the adapter's settings and this loopback mode.
void StartTrafficInLoopback(VEK_ADAPTER_HANDLE handle, uint32_t mode);
// Opens the function at `place`, joins it to the bench's open one with a wire and starts both.
VEK_ADAPTER_HANDLE StartTrafficWithPeer(ADAPTER_BENCH& bench, const char* place,
                                        VEK_INIT_FLAGS flags = kTrafficFlags);

// ---- Single frames

// A broadcast of no known protocol whose content follows from `number`; at least 14 bytes.
TEST_FRAME TestFrame(uint32_t size, uint32_t number = 0);

VEK_STATUS SendTestFrame(VEK_ADAPTER_HANDLE handle, const TEST_FRAME& frame, uint32_t queue = 0);
// Empty: none was waiting.
TEST_FRAME ReceiveTestFrame(VEK_ADAPTER_HANDLE handle, uint32_t queue = 0,
                            uint32_t* flags = nullptr);

// ---- Many frames

struct FRAME_RUN {
    uint32_t Frames = 10'000;
    uint32_t Smallest = 60;  // bytes without the check sequence; at least 14
    uint32_t Largest = 1514;
    // Sent before any is received. Both rings must hold that many; with a number that shares no
    // factor with their sizes, the bursts meet the rings' ends at every place.
    uint32_t Burst = 25;
    uint32_t Queue = 0;      // on both sides
    uint32_t PaddedTo = 0;   // shorter frames arrive with this size; the padding is not compared
    uint32_t Appended = 0;   // bytes that arrive behind each frame (a check sequence); nor are they
    uint32_t LatencyUs = 0;  // how long a frame may take; 0: it is there when its burst is sent
    // Sends a burst in another way than frame by frame, from a preloaded ring for example.
    std::function<VEK_STATUS(std::span<const TEST_FRAME> burst)> Send = nullptr;
};

// Every frame arrives whole, once and in order; the first fault fails the test and ends the run.
// 10,000 frames have every size up to 1,600 bytes, and some two hundred of the larger ones from
// Largest down. For a loopback, `receiver` is the sender.
void ExpectFramesTravel(VEK_ADAPTER_HANDLE sender, VEK_ADAPTER_HANDLE receiver,
                        const FRAME_RUN& run = {});

// For FRAME_RUN::Send: loads each frame, then sends what is loaded.
decltype(FRAME_RUN::Send) SendPreloaded(VEK_ADAPTER_HANDLE sender);

// In a loopback: loaded packets are not sent a second time, unless the whole ring was loaded.
void ExpectLoadedPacketsLeaveOnce(VEK_ADAPTER_HANDLE handle);

// In a loopback and in driver mode: each request of a burst is lost in turn, and all goes on.
void ExpectLostRequestsStopNoQueue(VEK_ADAPTER_HANDLE handle);

// In a loopback and in driver mode: each request of a burst is lost in turn, while frames wait that
// `hold` keeps back. These and later ones arrive whole. A frame whose tail got lost is not
// confirmed. The ring has 32 descriptors.
void ExpectLostRequestsSpareOtherFrames(VEK_ADAPTER_HANDLE handle,
                                        const std::function<void(bool)>& hold);

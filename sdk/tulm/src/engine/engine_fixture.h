// Adapters of a simulated computer as the test library opens them for packet tests, and a station
// of the test's own on the first one's wire.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "machine/parts/wire.h"
#include "testing/traffic_fixture.h"
#include "tulm/adapter_list.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

constexpr uint8_t kStationAddress[] = {2, 0, 0, 0, 0, 7};
constexpr uint8_t kForeignAddress[] = {2, 0, 0, 0, 0, 9};

struct ENGINE_BENCH {
    // `count` adapters of this family and settings, one on each bus from 3 on, all open and
    // started. The first has a loopback plug. One bench at a time.
    explicit ENGINE_BENCH(const std::string& adapter = "brenq", uint32_t count = 1,
                          const std::string& more = "", VEK_INIT_FLAGS flags = kTrafficFlags);
    ~ENGINE_BENCH();

    // Takes the plug out. `station` sees each frame of the first adapter, without check sequence,
    // before its transmit returns.
    void ConnectStation(std::function<void(TEST_FRAME frame)> station);
    void ConnectResponder();
    // From the wire to the first adapter; Echo turns the addresses around first.
    void Inject(const TEST_FRAME& frame) const;
    void Echo(TEST_FRAME frame) const;
    // Whether the first adapter comes to have one in five seconds, as its own report says.
    bool HasLink() const;
    // Has the first adapter's progress callback call `action` about every millisecond.
    void OnProgress(std::function<void()> action);
    // Sets Stop from there once `done` says so.
    void StopWhen(std::function<bool()> done);
    // Sent, received, good comparisons, failed comparisons.
    std::string Counts(uint32_t adapter = 0) const;

    ADAPTER_BENCH Bench;
    TULM_ADAPTER_LIST* List = nullptr;
    std::vector<TULM_ADAPTER_NODE*> Adapters;
    std::vector<MACHINE_DEVICE*> Devices;
    TULM_ADAPTER_NODE* Adapter;  // the first
    VEK_ADAPTER_HANDLE Handle;
    MACHINE_DEVICE* Device;
    TULM_STOP_WORD Stop = 0;

private:
    std::function<void(TEST_FRAME)> station_;
    std::function<void()> progress_;
};

// Counting test packets of 100 bytes, compared whole, on an adapter that is left as it is.
TULM_TXRX_PARAMETERS TestPackets(uint64_t count);
// 100 bytes that are no test packet.
TEST_FRAME FrameTo(const uint8_t* destination);
TEST_FRAME CommandFrame(const uint8_t* destination, uint32_t command, uint64_t data = 0);

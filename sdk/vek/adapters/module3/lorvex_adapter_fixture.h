// A simulated computer with a two-port 10 GbE adapter, and that adapter opened through the library.
//
//     LORVEX_ADAPTER_BENCH bench(0x7100, "words=4096");
//     LorvexModelSetLink(bench.Device, 0);
//     ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
//
// or, where nothing comes between: LORVEX_OPEN_BENCH bench(kLorvexV344);
#pragma once
#include <cstdint>
#include <string>

#include "machine/models/lorvex/lorvex_model.h"
#include "testing/bench_fixture.h"
#include "testing/traffic_fixture.h"

// A device of each MAC type.
constexpr uint16_t kLorvexV128 = 0x10C7;   // fixed optics
constexpr uint16_t kLorvexV129 = 0x10FB;   // SFP+
constexpr uint16_t kLorvexV344 = 0x7100;   // copper
constexpr uint16_t kLorvexV345 = 0x1306;   // copper
constexpr uint16_t kLorvexV345X = 0x15AD;  // copper, with an external PHY
constexpr uint16_t kLorvexV345A = 0x15C8;  // likewise
constexpr uint16_t kLorvexGenerations[] = {kLorvexV128, kLorvexV129,  kLorvexV344,
                                           kLorvexV345, kLorvexV345X, kLorvexV345A};

// Open takes function 0, with kTrafficFlags unless it is given others.
struct LORVEX_ADAPTER_BENCH : ADAPTER_BENCH {
    // Functions 0:3:0.0 and 0:3:0.1, both with `settings` (see the model's README). `more` is added
    // to the computer's description: kDriverMode, a second adapter.
    explicit LORVEX_ADAPTER_BENCH(uint16_t device_id = kLorvexV129,
                                  const std::string& settings = "", const std::string& more = "");
};

// Opened already, not started; ends the program when that fails.
struct LORVEX_OPEN_BENCH : LORVEX_ADAPTER_BENCH {
    explicit LORVEX_OPEN_BENCH(uint16_t device_id = kLorvexV129,
                               VEK_INIT_FLAGS flags = kTrafficFlags,
                               const std::string& settings = "", const std::string& more = "");
};

// A line of machine.txt.
std::string LorvexLine(const char* place, uint16_t device_id, const std::string& settings = "");

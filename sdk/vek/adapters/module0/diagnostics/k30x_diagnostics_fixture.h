// A 1 GbE adapter that is open for every test, with a loopback plug.
#pragma once
#include <cstdint>
#include <string>

#include "engine/engine_fixture.h"
#include "module0/k30x_fixture.h"

struct K30X_DIAGNOSTICS_BENCH : ENGINE_BENCH {
    // `settings` as in the model's README; `more` is added to the computer's description.
    explicit K30X_DIAGNOSTICS_BENCH(uint16_t device_id, const std::string& settings = "",
                                    const std::string& more = "");

    // The external loopback sends 100 packets at each speed; the network test gets a station that
    // answers.
    VEK_STATUS Run(uint32_t test);
    // Every test of the adapter's list, once. Gives a line for each that failed or left the adapter
    // with other settings.
    std::string RunWholeList();

    char Text[TULM_TEST_TEXT_SIZE] = "";  // of the last test
};

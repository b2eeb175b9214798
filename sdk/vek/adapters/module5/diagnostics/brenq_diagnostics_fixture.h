// A 40 GbE adapter that is open for every test, with a loopback plug.
#pragma once
#include <string>

#include "engine/engine_fixture.h"

struct BRENQ_DIAGNOSTICS_BENCH : ENGINE_BENCH {
    // `settings` as in brenq_model.h.
    explicit BRENQ_DIAGNOSTICS_BENCH(const std::string& settings = "");

    // Runs every test of the adapter's list; the network test gets a station that answers. Gives a
    // line for each that failed or left the port without link or flow control, or in a loopback.
    std::string RunWholeList();

private:
    // Tells a link from a loopback, which counts as one.
    bool ReachesStation();
};

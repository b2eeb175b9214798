// One adapter of a simulated computer, opened for everything, whose tests run by identifier.
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "engine/engine_fixture.h"

using TEST_IDS = std::vector<uint32_t>;

// What every test leaves as it was: the port's loopback and the types of descriptors, in words.
std::string KeptSettings(VEK_ADAPTER_HANDLE handle);

struct LISTED_TESTS_BENCH : ENGINE_BENCH {
    // `adapter` is the family and its settings. A port has a loopback plug.
    explicit LISTED_TESTS_BENCH(const std::string& adapter);
    void Reopen(VEK_INIT_FLAGS flags);

    TEST_IDS Listed() const;
    // The network test gets a responder for its time.
    VEK_STATUS Run(uint32_t test);
    // The tests of the list that fail, as "identifier:status ", or leave the port without link or
    // with other settings. Empty: all passed.
    std::string RunWholeList();
    // As of an adapter that is gone, for the registers that begin below `end`.
    void MakeRegistersReadAllOnes(uint32_t end) const;

    TULM_EXTERNAL_LOOPBACK_COUNTS PlugCounts = {100, 100, 100, 0, 100, 100};
    char Text[TULM_TEST_TEXT_SIZE] = "";
};

struct LISTED_DEFECT {
    const char* What;
    std::function<void(LISTED_TESTS_BENCH& bench)> Cause;
    uint32_t Test;
    VEK_STATUS Status;
    const char* Trace = "";  // part of what is traced as an error
    const char* Text = "";   // all that is left for the operator
};

// Each on a bench of its own; the first that is not found as described, in words. Empty: none.
std::string FirstDefectMissed(const std::string& adapter, std::span<const LISTED_DEFECT> defects);

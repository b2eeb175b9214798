// A record of MAC type 26 to 32 that has been through its set-up.
#pragma once
#include "machine/models/dovra/server_model.h"
#include "module0/hardware/dovra_family_fixture.h"
#include "testing/fail_each_step_fixture.h"

// Fails the test when a resource, the semaphore or the EEPROM's request is left taken.
struct K365_BENCH : DOVRA_FAMILY_BENCH {
    using DOVRA_FAMILY_BENCH::DOVRA_FAMILY_BENCH;
    ~K365_BENCH();

    dovra_status SetUp();  // once more
    void ExpectNothingHeld();
    FAILURE_PLAN FailingNvmSteps() const;
    FAILURE_PLAN FailingPhyCommands() const;
};

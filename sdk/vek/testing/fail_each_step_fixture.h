// The loop that makes the first step of an operation fail, then the second, and so on, until a run
// meets no failure.
//
//     FailEachStep({MACHINE_WRITE}, [&](FAILING_STEP& step) {
//         ...set up...
//         step.Arm();
//         const VEK_STATUS status = VekWriteEeprom16(handle, 7, 0x1234);
//         step.ExpectReported(status == VEK_SUCCESS);
//         ...the old word or the new one is there...
//     });
#pragma once
#include <cstdint>
#include <functional>
#include <vector>

#include "machine/machine.h"

struct FAILURE_PLAN {
    MACHINE_EVENT Event = MACHINE_COMMAND;
    uint32_t Stride = 1;
    uint32_t StrideFrom = 1;  // the steps up to this one are all taken
    uint32_t Last = UINT32_MAX;
    // Steps whose failure the code passes over on purpose; see ExpectReported.
    std::vector<uint32_t> PassedOver = {};
    // In place of Event, for a failure that only a model or a board can bring about: makes the
    // n-th step fail. With 0 it stops, and answers whether the failure came to pass.
    std::function<bool(uint32_t n)> Switch = nullptr;
};

struct FAILING_STEP {
    // Steps count from here, so it follows the set-up. Once in every run.
    void Arm();
    // Nothing fails from here on. True: the failure came to pass. May be asked again.
    bool Disarm();
    // Disarms. The operation must have failed exactly if a step did that is not passed over.
    void ExpectReported(bool succeeded);

    const FAILURE_PLAN& Plan;
    const uint32_t Number;  // from 1
    enum { WAITING, ARMED, MET, NOT_MET } State = WAITING;
};

// Gives the number of runs that met their failure, and fails the test if none did. Ends early when
// the test has failed. A run whose Switch uses the run's own objects disarms before they go.
uint32_t FailEachStep(const FAILURE_PLAN& plan, const std::function<void(FAILING_STEP&)>& run);

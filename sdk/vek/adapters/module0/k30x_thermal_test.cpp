/*
 * Drives the thermal calls through their public entry points on a bench with a modelled adapter.
 * One test follows temperature, status bits and alarm enables to the state and the overheating
 * flag; the other holds the semaphore to show which media depend on it. VekGetManageabilityMode is
 * the call that yields the thermal state here.
 */
#include <gtest/gtest.h>

#include "module0/k30x_fixture.h"

namespace {

TEST(K475Thermal, TheStateFollowsStatusAndEnabledAlarms) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K475));
    // At 101 degrees only the sensor at 0x8104 has tripped, at 106 also 0x8108, at 111 also
    // 0x810C. Enabling one that has not tripped gives state 0 with overheated 1.
    const struct {
        uint32_t degrees, status, enabled_sensor, state;
        uint8_t overheated;
    } cases[] = {
        {48, 0, 0x8104, 0, 0},  {101, 0, 0x8104, 3, 1}, {101, 0, 0x8108, 0, 1},
        {106, 0, 0x8108, 3, 1}, {106, 0, 0x810C, 0, 1}, {111, 0, 0x810C, 3, 1},
        {111, 2, 0x810C, 1, 1}, {48, 3, 0x810C, 2, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.Set(0x8100, c.degrees);
        bench.Set(0x8110, c.status);
        const uint32_t sensor = bench.Register(c.enabled_sensor);
        bench.Set(c.enabled_sensor, sensor | 1 << 24);
        // No state has the code 9, so an output left unwritten fails the comparison.
        uint32_t state = 9;
        uint8_t overheated = 9;
        uint8_t record[12] = {};
        EXPECT_EQ(VekGetManageabilityMode(bench.Handle, &state), VEK_SUCCESS);
        EXPECT_EQ(VekCheckOverheating(bench.Handle, &overheated), VEK_SUCCESS);
        EXPECT_EQ(VekReadThermalData(bench.Handle, record), VEK_SUCCESS);
        EXPECT_EQ(state, c.state);
        EXPECT_EQ(overheated, c.overheated);
        EXPECT_EQ(record[1], c.degrees);
        // Takes the enable bit back, so that the next row has only its own sensor enabled.
        bench.Set(c.enabled_sensor, sensor);
    }
}

TEST(K475Thermal, OnlyCopperNeedsTheSemaphore) {
    for (const bool copper : {true, false}) {
        K30X_OPEN_BENCH bench(copper ? VEK_DEVICE_K475_T1 : VEK_DEVICE_K476_K1);
        DovraModelStickSemaphore(bench.Device, true);
        uint32_t state = 9;
        EXPECT_EQ(VekGetManageabilityMode(bench.Handle, &state),
                  copper ? VEK_RESOURCE_UNAVAILABLE : VEK_SUCCESS);
        // Without the semaphore copper keeps the 9 it came with, while the other port answers 4,
        // not copper.
        EXPECT_EQ(state, copper ? 9u : 4u);
        DovraModelStickSemaphore(bench.Device, false);
        uint8_t record[12];
        EXPECT_EQ(VekReadThermalData(bench.Handle, record),
                  copper ? VEK_SUCCESS : VEK_NOT_IMPLEMENTED);
    }
}

}  // namespace

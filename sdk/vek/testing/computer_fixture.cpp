/*
 * Starts the simulated machine, then the library on it, and shuts the library down with the
 * object. Recorded progress is cleared first because that list outlives each computer.
 */
#include "testing/computer_fixture.h"

#include <cstdio>
#include <cstdlib>

#include "machine/machine.h"
#include "testing/progress_fixture.h"
#include "vek/os.h"

COMPUTER::COMPUTER(const std::string& text) {
    RecordedProgress().clear();
    MachineStart(text.c_str());
    const VEK_STATUS status = VekInitializeOsLayer();
    if (status == VEK_SUCCESS) return;
    fprintf(stderr, "The library does not start: %s\n", VekDescribeStatus(status));
    abort();
}

COMPUTER::~COMPUTER() {
    VekSetDebugPrintMask(0);
    (void)VekExitOsLayer();
}

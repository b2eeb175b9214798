// A controller from the V344 on with its two ports, each with its operations and its port number.
#pragma once
#include <cstdint>
#include <string>

#include "machine/models/lorvex/embedded_model.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/pci_ids.h"

struct LORVEX_PORTS : LORVEX_BENCH {
    explicit LORVEX_PORTS(uint16_t device_id, const std::string& settings = "");
    // Fails the test if a lock or the PHY token is still taken.
    ~LORVEX_PORTS();

    // Resets and starts that port, and forgets what its PHY and the log have seen.
    lorvex_hw* Start(uint32_t port = 0);

    lorvex_hw* SecondHw;
    MACHINE_DEVICE* SecondDevice;
};

// The one message that `action` traces, without the category and time in front of it.
template <typename Action>
std::string LorvexMessageOf(Action action) {
    const std::string text = HardwareTraceOf(action);
    return text.substr(text.find(' ') + 1);
}

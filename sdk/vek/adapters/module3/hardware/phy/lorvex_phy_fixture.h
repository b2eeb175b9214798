// A port whose tables are filled but whose PHY is not identified yet: a V129 with its own
// operations, every other type with the generic ones.
#pragma once
#include <cstdint>
#include <string>

#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/pci_ids.h"

// Hw and Device are port 0.
struct LORVEX_PORT : LORVEX_BENCH {
    explicit LORVEX_PORT(uint16_t device_id, const std::string& settings = "");
    ~LORVEX_PORT();  // fails the test for a lock that is still held

    lorvex_hw* SecondPort();  // on SecondDevice
    MACHINE_MDIO_PHY& Phy() const { return LorvexModelPhy(Device); }
    MACHINE_I2C_BUS& Bus() const { return LorvexModelI2cBus(Device); }

    void Veto();  // the firmware forbids whatever takes the link down
    void PassManagementTraffic();
    void RunLinkManager();
    void FirmwareHolds(uint32_t resources);  // for good; 0 takes that back

    MACHINE_DEVICE* SecondDevice;
};

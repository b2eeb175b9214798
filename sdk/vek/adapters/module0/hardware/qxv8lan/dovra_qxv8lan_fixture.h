// A chipset LAN whose parameters are set up, with autonegotiation asked for and a link.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "machine/models/dovra/chipset_model.h"
#include "machine/models/dovra/dovra_model.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

// A device of each MAC type.
constexpr uint16_t kQxv8 = 0x44C2;
constexpr uint16_t kQxv9 = 0x4500;
constexpr uint16_t kQxv10 = 0x4540;
constexpr uint16_t kZwb = 0x4580;
constexpr uint16_t kZwb2 = 0x45C0;
constexpr uint16_t kDmk = 0x4600;
constexpr uint16_t kK468 = 0x4604;  // a DMK too
constexpr uint16_t kRqk = 0x4640;

// Fails the test when the software flag stays taken.
struct DOVRA_CHIPSET_BENCH : DOVRA_DEVICE_BENCH {
    explicit DOVRA_CHIPSET_BENCH(uint16_t device_id, const std::string& settings = "");
    ~DOVRA_CHIPSET_BENCH();

    uint32_t Register(uint32_t offset) { return ModelRegister(Device, offset); }
    void Set(uint32_t offset, uint32_t value) { ModelSetRegister(Device, offset, value); }
    void SetPhy(const std::vector<DOVRA_PHY_VALUE>& values);
    // Since the last call, as DovraPhyWrites, but "emi40E=1" and "wake70=1" for the two windows.
    std::string PhyWrites();
    uint16_t Interconnect(uint32_t reg);
    // Leaves the partner this one mode (speed 0: none), and asks for a link check.
    void SetPartner(uint32_t speed, bool full_duplex);
};

// Runs `action` while each PHY command fails in turn. It must give DOVRA_FAIL_PHY, but for
// `passed_over`, give the flag back, and send no command without it.
void DovraFailEachChipsetPhyCommand(uint16_t device_id, const std::string& settings,
                                    const std::function<dovra_status(DOVRA_CHIPSET_BENCH&)>& action,
                                    const std::vector<uint32_t>& passed_over = {});

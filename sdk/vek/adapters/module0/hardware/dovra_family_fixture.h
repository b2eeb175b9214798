// A record of the 1 GbE hardware code with the tables and parameters of its own sub-family.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "machine/models/dovra/dovra_model.h"
#include "machine/models/dovra/phy_model.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/dovra_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

// With negotiation on, and empty logs.
struct DOVRA_FAMILY_BENCH : DOVRA_BENCH {
    explicit DOVRA_FAMILY_BENCH(const std::string& settings, const std::string& others = "");

    uint32_t Register(uint32_t offset) { return ModelRegister(Device, offset); }
    void Set(uint32_t offset, uint32_t value) { ModelSetRegister(Device, offset, value); }
    // Offsets are page << 5 | register.
    uint16_t Phy(uint32_t offset) {
        return DovraModelPhyRegister(Device, offset >> 5, offset & 31);
    }
    void SetPhy(uint32_t offset, uint16_t value) {
        DovraModelSetPhyRegister(Device, offset >> 5, offset & 31, value);
    }
    // Since the last call, in hexadecimal and without page selects: "2F5B=3 0=140".
    std::string PhyWrites();
    // Changes the other end of the cable, lets the link settle and has it checked.
    dovra_status Connect(DOVRA_MODEL_COPPER_PARTNER partner = {});
};

// Writes words across a page's end and updates the checksum while each step of the NVM fails in
// turn. The failure must be reported, other words stay, and no lock stays taken.
// `stride` thins out the steps behind those of the write.
void ExpectNvmSurvives(const std::string& settings, uint32_t stride = 1);

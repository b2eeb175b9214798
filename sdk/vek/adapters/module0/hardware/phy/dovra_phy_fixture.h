// A record of the 1 GbE hardware code with the generic PHY routines that fit one kind of PHY.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "machine/models/dovra/phy_model.h"
#include "module0/hardware/dovra_fixture.h"

struct DOVRA_PHY_KIND {
    const char* Name;
    uint16_t Device;
    uint32_t Id;  // with the revision
    uint32_t Type;
    decltype(dovra_phy_ops::read_reg) Read;
    decltype(dovra_phy_ops::write_reg) Write;
    dovra_status (*SetUp)(dovra_hw*);  // null: none
    dovra_status (*Force)(dovra_hw*);
    dovra_status (*CableLength)(dovra_hw*);
    dovra_status (*Info)(dovra_hw*);
};

// At least one for every PHY type that is a PHY.
const std::vector<DOVRA_PHY_KIND>& DovraPhyKinds();

struct DOVRA_PHY_VALUE {
    uint32_t Page;
    uint32_t Register;
    uint16_t Value;
};

// Since the last call, without page selects: "16=860 776.16=404".
std::string DovraPhyWrites(MACHINE_DEVICE* device);

// Fails the test when its PHY semaphore is taken twice, released while free, or kept.
struct DOVRA_PHY_BENCH : DOVRA_BENCH {
    // By the kind's name; `id` replaces its identifier.
    explicit DOVRA_PHY_BENCH(const std::string& kind, uint32_t id = 0,
                             const std::string& settings = "");
    ~DOVRA_PHY_BENCH();

    void Set(const std::vector<DOVRA_PHY_VALUE>& values);
    std::string Writes() { return DovraPhyWrites(Device); }
    // The MDIO commands since the last call, behind their address: "1w31=6020 1r17".
    std::string Commands();

    const DOVRA_PHY_KIND& Kind;
    uint32_t Acquired = 0;  // times
    bool Held = false;
    dovra_status AcquireStatus = DOVRA_SUCCESS;
};

// Runs `action` on a new bench while each PHY command fails in turn, once lost and once with its
// effect. It must give DOVRA_FAIL_PHY, but for `passed_over`. `check` gets the failed step, or 0.
void DovraFailEachPhyCommand(
    const std::string& kind, uint32_t id,
    const std::function<dovra_status(DOVRA_PHY_BENCH&)>& action,
    const std::vector<uint32_t>& passed_over = {},
    const std::function<void(DOVRA_PHY_BENCH&, uint32_t)>& check = nullptr);

// The cable tester inside a copper PHY. It watches the PHY's registers, by their places.
#pragma once
#include <cstdint>
#include <map>

#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/phy_model.h"

namespace dovra_model {

constexpr uint32_t M88_CABLE_TESTER = 28;

enum class TESTER_KIND { M88, PAGE_7, K273, K390, EC022, LSI, INDIRECT_LSI, ATH, YAL, PULSE };

struct CABLE_TESTER {
    void Forget() {
        Results.clear();
        HasPageSelect = false;
    }

    TESTER_KIND Kind = TESTER_KIND::M88;
    FUNCTION* Port = nullptr;
    MACHINE_MDIO_PHY* Phy = nullptr;
    DOVRA_MODEL_CABLE Cable = {};
    std::map<uint32_t, uint16_t> Results = {};  // what the registers become at ReadyAt
    uint64_t ReadyAt = 0;
    uint32_t ResultsRead = 0;
    // An M88's, from the start until the PHY's reset: the page select chooses a pair, not a page.
    bool HasPageSelect = false;
};

void BeforePhyRead(CABLE_TESTER& tester, uint32_t place);
void AfterPhyWrite(CABLE_TESTER& tester, uint32_t place, uint16_t value);

}  // namespace dovra_model

#include "module3/hardware/common/lorvex_generic_fixture.h"

#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/common/lorvex_mac.h"
#include "module3/hardware/common/lorvex_pools.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/common/lorvex_san.h"
#include "module3/hardware/phy/lorvex_phy.h"

LORVEX_GENERIC_BENCH::LORVEX_GENERIC_BENCH(const std::string& settings, const std::string& others)
    : LORVEX_BENCH(settings, others) {
    (void)lorvex_init_ops_generic(Hw);
    (void)lorvex_init_phy_ops_generic(Hw);
    lorvex_mac_info& mac = Hw->mac;
    mac.rar_entry_count = mac.mta_register_count = mac.vlan_table_size = 128;
    mac.max_tx_queues = mac.max_rx_queues = 128;
    mac.rar_in_use = 1;
    mac.link_up_polls = 90;
    mac.ops.set_quvix = lorvex_set_quvix_generic;
    mac.ops.clear_quvix = lorvex_clear_quvix_generic;
    mac.ops.clear_vfta = lorvex_clear_vfta_generic;
    mac.ops.init_uta_tables = lorvex_init_uta_tables_generic;
    mac.ops.check_link = lorvex_check_mac_link_generic;
    mac.ops.get_device_caps = lorvex_get_device_caps_generic;
    mac.ops.get_media_type = [](lorvex_hw* hw) { return hw->phy.media_type; };
    Hw->phy.media_type = LORVEX_MEDIA_FIBER;
    Hw->phy.phy_sync_mask = LORVEX_RESOURCE_PHY0;
    MachineClearLog();
}

// The configuration space, which is not laid out as the other families', and the vital product
// data.
#include <string>

#include "machine/models/jorsk/controller.h"

namespace jorsk_model {
namespace {

constexpr uint32_t POWER = 0x40;
constexpr uint32_t EXPRESS = 0x70;
constexpr uint32_t MSIX = 0xB0;
constexpr uint32_t MSIX_ENABLE = Bit(31);
constexpr uint32_t VPD = 0xE0;
constexpr uint32_t VPD_ADDRESS = VPD + 2;
constexpr uint32_t VPD_ADDRESS_DONE = Bit(15);
constexpr uint32_t VPD_DATA = VPD + 4;
constexpr uint32_t VIRTUALIZATION = 0x188;
constexpr uint32_t VIRTUALIZATION_CONTROL_ARI = Bit(4);

constexpr uint64_t kVpdReadUs = 300;

std::vector<uint8_t> FactoryVpd(uint32_t pep) {
    using namespace std::string_literals;
    std::string digits = std::to_string(pep);
    digits.resize(2);
    std::string entries = "PN\5H6401EC\2A0VP\2";
    entries += digits;
    const std::string identifier = "\x82\5\0JOR64"s;
    const std::string read_only = "\x90"s + static_cast<char>(entries.size()) + '\0' + entries;
    const std::string text = identifier + read_only + "\x78";
    return {text.begin(), text.end()};
}

void FetchVpd(FUNCTION& function, uint32_t address) {
    const JORSK_MODEL_VPD& vpd = function.State.Of<JORSK_MODEL_VPD>();
    if (!vpd.Answers || address % 4 != 0) return;
    for (uint32_t n = 0; n < 4; ++n) {
        const uint8_t byte = address + n < vpd.Bytes.size() ? vpd.Bytes[address + n] : 0;
        MachinePokeConfig(function.Device, VPD_DATA + n, 1, byte);
    }
    MachinePokeConfig(function.Device, VPD_ADDRESS, 2, address | VPD_ADDRESS_DONE);
}

}  // namespace

void DefineConfiguration(FUNCTION& function, bool is_physical) {
    MACHINE_DEVICE* device = function.Device;
    const auto generation =
        static_cast<uint32_t>(MachineNumberSetting(device, "generation", 3, 15));
    const auto lanes = static_cast<uint32_t>(MachineNumberSetting(device, "lanes", 8, 63));

    MachineAddCapability(device, POWER, 0x01);
    MachineDefineConfig(device, POWER + 2, 2, 0x0003);
    MachineDefineConfig(device, POWER + 4, 2, 0, 0x0103, 0x8000);
    MachineAddCapability(device, EXPRESS, 0x10);
    MachineDefineConfig(device, EXPRESS + 0x02, 2, 0x0002);          // version 2, endpoint
    MachineDefineConfig(device, EXPRESS + 0x04, 4, 0x0002);          // payload up to 512
    MachineDefineConfig(device, EXPRESS + 0x08, 2, 0x2830, 0x7FFF);  // payload 256
    MachineDefineConfig(device, EXPRESS + 0x0C, 4, 0x0083);          // 8 lanes at 8 GT/s
    MachineDefineConfig(device, EXPRESS + 0x12, 2, lanes << 4 | generation);
    MachineAddCapability(device, MSIX, 0x11);
    MachineDefineConfig(device, MSIX + 2, 2, is_physical ? 255 : 31, 0xC000);
    MachineDefineConfig(device, MSIX + 4, 4, 0x0002);  // the table, in base address register 2
    MachineDefineConfig(device, MSIX + 8, 4, 0x1002);  // the pending bits behind it
    if (!is_physical) return;

    MachineAddCapability(device, VPD, 0x03);
    MachineDefineConfig(device, VPD_ADDRESS, 2, 0, 0x7FFF);
    function.State.Of<JORSK_MODEL_VPD>().Bytes =
        FactoryVpd(static_cast<uint32_t>(MachineNumberSetting(device, "pep", function.Number, 99)));
    const bool has_ari = MachineNumberSetting(device, "ari", 0, 1) != 0;
    MachineDefineConfig(device, VIRTUALIZATION + 8, 2, has_ari ? VIRTUALIZATION_CONTROL_ARI : 0);
}

bool ReadConfiguration(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t* value) {
    const ENTRY lets_a_due_read_finish(device);
    return false;
}

void ConfigurationWritten(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value) {
    const bool has_vpd = MachinePeekConfig(device, VPD, 1) != 0;
    if (!has_vpd || offset >= VPD_DATA || offset + bytes <= VPD_ADDRESS) return;
    const uint32_t address = MachinePeekConfig(device, VPD_ADDRESS, 2) & ~VPD_ADDRESS_DONE;
    const ENTRY entry(device);
    FUNCTION& function = entry.Function;
    MachinePokeConfig(device, VPD_ADDRESS, 2, address);
    After(function, kVpdReadUs, [&function, address] { FetchVpd(function, address); });
}

bool IsMsixEnabled(const FUNCTION& function) {
    return (MachinePeekConfig(function.Device, MSIX, 4) & MSIX_ENABLE) != 0;
}

}  // namespace jorsk_model

JORSK_MODEL_VPD& JorskModelVpd(MACHINE_DEVICE* device) {
    return kit::ENTRY(device).Function.State.Of<JORSK_MODEL_VPD>();
}

#include "module0/k30x_fixture.h"

#include <algorithm>
#include <sstream>

#include "machine/models/dovra/phy_model.h"
#include "module0/module0.h"

namespace {

constexpr K30X_SAMPLE kSamples[] = {
    {K30X_K302, VEK_DEVICE_K302_F1}, {K30X_K303, VEK_DEVICE_K303_T1},
    {K30X_K304, VEK_DEVICE_K304_T1}, {K30X_K300, VEK_DEVICE_K300_T1},
    {K30X_K305, VEK_DEVICE_K305_T1}, {K30X_K301, VEK_DEVICE_K301_T3},
    {K30X_K307, VEK_DEVICE_K307_T1}, {K30X_K361, VEK_DEVICE_K361_T1},
    {K30X_K363, VEK_DEVICE_K363_T1}, {K30X_K364, VEK_DEVICE_K364_T1},
    {K30X_K390, VEK_DEVICE_K390_T1}, {K30X_QXV8, VEK_DEVICE_QXV8_T1},
    {K30X_QXV9, VEK_DEVICE_QXV9_T1}, {K30X_QXV10, VEK_DEVICE_QXV10_T1},
    {K30X_ZWB1, VEK_DEVICE_ZWB1_T1}, {K30X_ZWB2, VEK_DEVICE_ZWB2_T1},
    {K30X_ZWBD, VEK_DEVICE_ZWBD_T1}, {K30X_ZWBR, VEK_DEVICE_ZWBR_T1},
    {K30X_K365, VEK_DEVICE_K365_T1}, {K30X_K366, VEK_DEVICE_K366_T1},
    {K30X_K330, VEK_DEVICE_K330_T1}, {K30X_K475, VEK_DEVICE_K475_T1},
    {K30X_K476, VEK_DEVICE_K476_T1}, {K30X_K461, VEK_DEVICE_K461_T1},
    {K30X_K462, VEK_DEVICE_K462_T1},
};

std::string Describe(uint16_t device_id, const std::string& settings) {
    if (!_VekK30xIsVirtualFunctionDeviceId(device_id)) {
        return K30xAdapterLine("0:3:0.0", device_id, settings);
    }
    return K30xAdapterLine("0:3:0.0", VEK_DEVICE_K366_T1) +
           K30xAdapterLine("0:4:0.0", device_id, "port=0:3:0.0 " + settings);
}

}  // namespace

std::span<const K30X_SAMPLE> K30xSamples() { return kSamples; }

uint16_t K30xDeviceOf(VEK_MAC_TYPE index) {
    const K30X_SAMPLE* sample = std::ranges::find(kSamples, index, &K30X_SAMPLE::Index);
    if (sample == std::end(kSamples)) RequireSuccess(VEK_INVALID_PARAMETER, "Finding a MAC index");
    return sample->DeviceId;
}

std::string K30xAdapterLine(const char* place, uint16_t device_id, const std::string& settings) {
    return std::string("adapter ") + place + " dovra device=" + std::to_string(device_id) + " " +
           settings + "\n";
}

K30X_BENCH::K30X_BENCH(uint16_t device_id, const std::string& settings, const std::string& more)
    : ADAPTER_BENCH(Describe(device_id, settings) + more, kTrafficFlags) {
    if (_VekK30xIsVirtualFunctionDeviceId(device_id)) Device = RequireDevice("0:4:0.0");
}

std::string K30X_BENCH::PhyWrites() {
    std::ostringstream text;
    text << std::hex << std::uppercase;
    for (const MACHINE_PHY_WRITE& write : DovraModelTakePhyWrites(Device)) {
        if (write.Device == DOVRA_MODEL_PAGE_SELECTS) continue;
        if (text.tellp() > 0) text << ' ';
        if (write.Device != 0) text << +write.Device << '.';
        text << +write.Register << '=' << write.Value;
    }
    return text.str();
}

K30X_OPEN_BENCH::K30X_OPEN_BENCH(uint16_t device_id, const std::string& settings,
                                 VEK_INIT_FLAGS flags, const std::string& more)
    : K30X_BENCH(device_id, settings, more) {
    RequireSuccess(Open(flags), "Opening device " + std::to_string(device_id) + " " + settings);
}

VEK_STATUS K30xStartInLoopback(VEK_ADAPTER_HANDLE handle, uint32_t mode, uint32_t speed) {
    StartTraffic(handle);
    VekDelayMilliseconds(100);
    VEK_LINK_SETTINGS settings = handle->LinkSettings;
    settings.LoopbackMode = mode;
    settings.ForcedSpeedDuplex = speed;
    const VEK_STATUS status = VekResetLink(handle, &settings, nullptr);
    if (status != VEK_NO_LINK) return status;
    VekDelayMilliseconds(100);
    VEK_LINK_STATE state = {};
    (void)VekGetLinkState(handle, &state);
    return state.LinkEstablished != 0 ? VEK_SUCCESS : VEK_NO_LINK;
}

#include "module3/lorvex_adapter_fixture.h"

LORVEX_ADAPTER_BENCH::LORVEX_ADAPTER_BENCH(uint16_t device_id, const std::string& settings,
                                           const std::string& more)
    : ADAPTER_BENCH(LorvexLine("0:3:0.0", device_id, settings) +
                        LorvexLine("0:3:0.1", device_id, settings) + more,
                    kTrafficFlags) {}

LORVEX_OPEN_BENCH::LORVEX_OPEN_BENCH(uint16_t device_id, VEK_INIT_FLAGS flags,
                                     const std::string& settings, const std::string& more)
    : LORVEX_ADAPTER_BENCH(device_id, settings, more) {
    RequireSuccess(Open(flags), "Opening " + LorvexLine("0:3:0.0", device_id, settings));
}

std::string LorvexLine(const char* place, uint16_t device_id, const std::string& settings) {
    return std::string("adapter ") + place + " lorvex device=" + std::to_string(device_id) + " " +
           settings + "\n";
}

#include "adapters/adapter_fixture.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

namespace {

WATCHED_ADAPTER* current;

VEK_STATUS Noted(const char* call) {
    current->Note(call);
    return VEK_SUCCESS;
}

VEK_STATUS Noted(const char* call, uint32_t number) {
    char text[32];
    FormatText(text, "%s(%x)", call, number);
    return Noted(text);
}

void Require(VEK_STATUS status) {
    if (status == VEK_SUCCESS) return;
    std::fprintf(stderr, "The test's adapter is not to be had: %s\n", VekDescribeStatus(status));
    std::abort();
}

void WatchPreparations(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ResetAdapter = [](auto) {
        return VekFirstFailure(Noted("reset"), current->ResetStatus);
    };
    table->StopAdapter = [](auto) { return Noted("stop"); };
    table->ResetLink = [](auto, VEK_LINK_SETTINGS* settings, auto) {
        return Noted("link", settings->LoopbackMode);
    };
    table->SetCurrentTxQueue = [](auto, uint32_t queue) { return Noted("tx", queue); };
    table->SetCurrentRxQueue = [](auto, uint32_t queue) { return Noted("rx", queue); };
    table->ClearAdapterStatistics = [](auto) { return Noted("clear"); };
    table->SetChecksumOffload = [](VEK_ADAPTER_HANDLE handle, uint32_t mask) {
        handle->EnabledOffloads = mask;
        return Noted("offloads", mask);
    };
    table->GetLinkSettings = [](auto, VEK_LINK_SETTINGS* settings) {
        *settings = current->AdapterSettings;
        return VEK_SUCCESS;
    };
    table->GetMaxFrameSize = [](VEK_ADAPTER_HANDLE handle) {
        return handle->MaxFrameSize = kWatchedFrameSize;
    };
    table->GetMediaType = [](auto) { return VEK_MEDIA_QSFP; };
    table->SetTxDescriptorType = [](auto, auto) { return VEK_SUCCESS; };
    table->SetupBcnFilter = [](auto, auto, auto, auto, auto) { return VEK_SUCCESS; };
}

}  // namespace

LISTED_ADAPTER::LISTED_ADAPTER(const std::string& settings) : Bench(settings) {
    Require(TulmGenerateAdapterList(TULM_FILTER_SUPPORTED_DEVICES, false, &List));
    Adapter = TulmGetNthAdapter(List, 0);
}

LISTED_ADAPTER::~LISTED_ADAPTER() { TulmFreeAdapterList(&List); }

WATCHED_ADAPTER::WATCHED_ADAPTER() {
    Require(Open());
    current = this;
    Adapter->Functions = {};
    table_ = Adapter->VekHandle->Table;
    WatchPreparations(&Adapter->VekHandle->Table);
    Adapter->VekHandle->ResetDelay = 0;
    Adapter->VekHandle->MaxFrameSize = kWatchedFrameSize;
}

WATCHED_ADAPTER::~WATCHED_ADAPTER() {
    Adapter->VekHandle->Table = table_;
    current = nullptr;
}

WATCHED_ADAPTER& WATCHED_ADAPTER::Current() { return *current; }

void WATCHED_ADAPTER::Note(const std::string& call) { Calls += Calls.empty() ? call : " " + call; }

std::string WATCHED_ADAPTER::TakeCalls() { return std::exchange(Calls, ""); }

std::string WATCHED_ADAPTER::See(TULM_TXRX_PARAMETERS* parameters) {
    Parameters.push_back(*parameters);
    return "";
}

std::string WATCHED_ADAPTER::See(VEK_LINK_SETTINGS* settings) {
    Settings = settings != nullptr ? *settings : VEK_LINK_SETTINGS{};
    return "";
}

std::string WATCHED_ADAPTER::See(TULM_STOP_WORD* stop) {
    Stop = stop;
    return *stop == TULM_STOP ? "(stopped)" : "";
}

#include "tulm/status.h"

namespace {

constexpr struct {
    TULM_STATUS Status;
    const char* Text;
} kTexts[] = {
    {TULM_STRING_NOT_FOUND, "String was not found in string table"},
    {TULM_FUNCTION_TABLE_INIT_FAILED, "Function table init failure"},
    {TULM_CALLBACK_NOT_REGISTERED, "Callback could not be registered"},
    {TULM_ADAPTER_NOT_READY, "Adapter not ready"},
    {TULM_MULTI_ADAPTER_LIST_FULL, "Multi adapter tx/rx list is full"},
    {TULM_MULTI_ADAPTER_LIST_EMPTY, "Multi adapter tx/rx list is empty"},
    {TULM_HEADER_TYPE_INVALID, "Header Type Invalid"},
    {TULM_RESPONDER_NOT_FOUND, "Responder was not found"},
    {TULM_PACKET_NOT_RECEIVED, "Expected packet was not received"},
    {TULM_LOOPBACK_FAILED, "Loopback failed"},
    {TULM_LIST_NOT_GENERATED, "Adapter list was not generated"},
    {TULM_PACKET_VALIDATION_FAILED, "Packet failed validation"},
    {TULM_REGISTER_TEST_FAILED, "Register test failed"},
    {TULM_TEST_NOT_SUPPORTED, "This test or feature is not supported"},
    {TULM_FLASH_TEST_FAILED, "The flash test failed"},
    {TULM_SCRIPT_SYNTAX_ERROR, "The script had a syntax error."},
};

}  // namespace

TULM_STATUS _TulmMakeStatus(TULM_STATUS status) {
    for (const auto& row : kTexts) {
        if (row.Status == status) return VekRegisterStatus(status, row.Text);
    }
    return status;
}

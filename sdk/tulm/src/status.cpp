#include "tulm/status.h"

#include "generic/eee.h"
#include "tulm/k30x_status.h"

namespace {

constexpr struct {
    TULM_STATUS Status;
    const char* Text;
} kTexts[] = {
    {TULM_STRING_NOT_FOUND, "String was not found in string table"},
    {TULM_UNKNOWN_FAILURE, "Unknown failure"},
    {TULM_OPERATOR_TERMINATION, "Operator termination"},
    {TULM_FUNCTION_TABLE_INIT_FAILED, "Function table init failure"},
    {TULM_VEK_INIT_FAILED, "VEK could not initialize adapter"},
    {TULM_CALLBACK_NOT_REGISTERED, "Callback could not be registered"},
    {TULM_ADAPTER_NOT_READY, "Adapter not ready"},
    {TULM_MULTI_ADAPTER_LIST_FULL, "Multi adapter tx/rx list is full"},
    {TULM_MULTI_ADAPTER_LIST_EMPTY, "Multi adapter tx/rx list is empty"},
    {TULM_CABLE_DIAGNOSTIC_FAILED, "Cable diagnostic falure"},
    {TULM_PHY_LINK_STILL_UP, "PHY configuration failed: link is still up"},
    {TULM_HEADER_TYPE_INVALID, "Header Type Invalid"},
    {TULM_RESPONDER_NOT_FOUND, "Responder was not found"},
    {TULM_CABLE_NOT_FOUND, "Cable was not found"},
    {TULM_TRANSMIT_FAILURE, "Transmit failure"},
    {TULM_TOO_MANY_MISSING_PACKETS, "Too many missing packets"},
    {TULM_PACKET_NOT_SENT, "Packet was not sent"},
    {TULM_UNITS_NOT_INITIALIZED, "Initialization of transmit and receive units failed"},
    {TULM_NO_TRANSMIT_RESOURCE, "No transmit resource available"},
    {TULM_PACKET_NOT_RECEIVED, "Expected packet was not received"},
    {TULM_LOOPBACK_FAILED, "Loopback failed"},
    {TULM_LIST_NOT_GENERATED, "Adapter list was not generated"},
    {TULM_EXTERNAL_LOOPBACK_FAILED, "External loopback failed"},
    {TULM_RESPONDER_FOUND, "Responder was found"},
    {TULM_EEPROM_UNCONFIGURED, "EEPROM is unconfigured"},
    {TULM_PACKET_VALIDATION_FAILED, "Packet failed validation"},
    {TULM_LOOPBACK_SETUP_FAILED, "Error setting up loopback mode"},
    {TULM_NO_PACKETS_TRANSFERRED, "LB: No packets were transferred."},
    {TULM_CIRCUIT_BREAKER_TEST_FAILED, "Circuit Breaker Test Failed."},
    {TULM_QXV_FLASH_CONFIGURATION_ERROR, "QXV Flash Configuration Error."},
    {TULM_NO_COMMON_SPEED, "No compatible link partner or link speed was found."},
    {TULM_VLAN_VALIDATION_FAILED, "Packet failed validation with VLAN tag"},
    {TULM_TEST_MODE_NOT_SUPPORTED, "Test mode not supported by this adapter"},
    {TULM_UNEXPECTED_PACKET, "Received an unexpected packet"},
    {TULM_NO_COALESCED_PACKETS, "Expected RSC packets but none received"},
    {TULM_HARDWARE_CONFIGURATION_FAILED, "Hw configuration failure"},
    {TULM_REGISTER_TEST_FAILED, "Register test failed"},
    {TULM_INTERRUPT_TEST_FAILED, "Interrupt test failed"},
    {TULM_EEPROM_TEST_FAILED, "EEPROM test failed"},
    {TULM_LINK_TEST_FAILED, "Link test failed"},
    {TULM_SENDER_TEST_FAILED, "Sender test failed"},
    {TULM_FIFO_TEST_FAILED, "FIFO test failed"},
    {TULM_IP_SECURITY_TEST_FAILED, "IP Security Test Failed"},
    {TULM_NO_MODEM, "Adapter has no modem"},
    {TULM_KXB_SELF_DIAGNOSTIC_FAILED, "KXB self-diagnostic failed"},
    {TULM_KXB_CANNOT_RUN, "KXB cannot run on this adapter"},
    {TULM_KXB_SELF_TEST_FAILED, "KXB internal BIST failed"},
    {TULM_PHY_REGISTER_TEST_FAILED, "PHY register test failed"},
    {TULM_PHY_NOT_DETECTED, "PHY was not detected"},
    {TULM_PHY_WRITE_FAILED, "PHY write failed"},
    {TULM_TEST_NOT_SUPPORTED, "This test or feature is not supported"},
    {TULM_FLASH_TEST_FAILED, "The flash test failed"},
    {TULM_SCRIPT_SYNTAX_ERROR, "The script had a syntax error."},
    {TULM_TIME_SYNC_TEST_FAILED, "The TimeSync test failed"},
    {TULM_FAN_FAILED, "The onboard fan has failed"},
    {TULM_ADAPTER_OVERHEATED,
     "The adapter is overheated. Restart the computer or replace the network adapter if the "
     "problem persists."},
    {TULM_WAKE_UP_NOT_DETECTED, "Adapter did not properly detect Wake Up packet via WUS filter."},
    {TULM_WRONG_ALARM,
     "Adapter is reporting incorrect failure, or not reporting expected failures."},
    {TULM_SHADOW_RAM_TEST_FAILED, "Shadow RAM test failed"},
    {TULM_DMAC_TEST_FAILED, "DMAC test failed"},
    {TULM_QAV_ONE_QUEUE_FAILED, "QAV-SR for 1 queue test failed"},
    {TULM_QAV_TWO_QUEUES_FAILED, "QAV-SR for 2 queues test failed"},
    {TULM_QAV_PRIORITY_FAILED, "QAV Priority test failed"},
    {TULM_QAV_FETCH_TIME_FAILED, "QAV Constant Fetch Time test failed"},
    {TULM_LPI_NOT_REACHED, "The expected Low Power Idle state was not achived."},
    {TULM_FLASH_SECURITY_FAILED, "Flash security test failed"},
    {TULM_IOV_TEST_FAILED, "IOV test failed"},
    {TULM_NVM_AUTOLOAD_FAILED, "NVM Auto-load test failed"},
};

}  // namespace

TULM_STATUS _TulmMakeStatus(TULM_STATUS status) {
    for (const auto& row : kTexts) {
        if (row.Status == status) return VekRegisterStatus(status, row.Text);
    }
    return status;
}

#include "module5/hardware/brenq_mdio.h"

#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_phy_registers.h"
#include "module5/hardware/brenq_registers.h"
#include "registers/confirmed_read.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kPolls = 1000;
constexpr uint32_t kPollUs = 10;

enum operation : uint32_t { kAddress = 0, kWrite = 1, kReadClause22 = 2, kReadClause45 = 3 };

constexpr char kCommandFailed[] = "PHY: Can't write command to external PHY.\n";

constexpr uint8_t kLedDevice = 30;
constexpr uint16_t kLedRegisters[] = {0xC430, 0xC431, 0xC432};
constexpr BIT_FIELD kLedLit = Bits(8, 8);
constexpr BIT_FIELD kLedEvents = Bits(7, 4);  // 0: the LED is not in use

uint32_t frame(BIT_FIELD clause, operation kind, uint32_t target, uint8_t phy) {
    uint32_t command = PutBits(0u, clause, 1);
    command = PutBits(command, BRENQ_MDIO_COMMAND_BUSY, 1);
    command = PutBits(command, BRENQ_MDIO_COMMAND_OPERATION, kind);
    command = PutBits(command, BRENQ_MDIO_COMMAND_PHY, phy);
    return PutBits(command, BRENQ_MDIO_COMMAND_TARGET, target);
}

brenq_status run(brenq_hw* hw, uint32_t command, const char* timeout_message = nullptr) {
    const uint32_t offset = BRENQ_MDIO_COMMAND(brenq_mdio_port(hw));
    const brenq_status status = brenq_try_write_register(hw, offset, command);
    if (status != BRENQ_SUCCESS) return status;
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kPolls, kPollUs, [&] {
        uint32_t value = 0;
        return brenq_read_confirmed(hw, offset, &value) == BRENQ_SUCCESS &&
               GetBits(value, BRENQ_MDIO_COMMAND_BUSY) == 0;
    });
    if (done) return BRENQ_SUCCESS;
    if (timeout_message != nullptr) brenq_trace("%s", timeout_message);
    return BRENQ_POLL_TIMEOUT;
}

brenq_status run_read(brenq_hw* hw, uint32_t command, const char* timeout_message,
                      uint16_t* value) {
    const brenq_status status = run(hw, command, timeout_message);
    if (status != BRENQ_SUCCESS) return status;
    uint32_t data = 0;  // an empty bus may read all ones
    if (_VekReadConfirmedMacRegister32(hw->adapter, BRENQ_MDIO_DATA(brenq_mdio_port(hw)), &data) !=
        VEK_SUCCESS) {
        return BRENQ_FAILED;
    }
    *value = GetBits(data, BRENQ_MDIO_DATA_READ);
    return BRENQ_SUCCESS;
}

brenq_status run_write(brenq_hw* hw, uint32_t command, uint16_t value) {
    const uint32_t data = BRENQ_MDIO_DATA(brenq_mdio_port(hw));
    const brenq_status status = brenq_try_write_register(hw, data, value);
    return status != BRENQ_SUCCESS ? status : run(hw, command);
}

brenq_status send_address(brenq_hw* hw, uint8_t device, uint16_t reg, uint8_t phy) {
    const uint32_t command = frame(BRENQ_MDIO_COMMAND_CLAUSE_45, kAddress, device, phy);
    return run(hw, PutBits(command, BRENQ_MDIO_COMMAND_ADDRESS, reg), kCommandFailed);
}

// ---- LEDs

struct phy_led {
    brenq_hw* hw;
    uint8_t phy;
    uint16_t reg;
};

phy_led led_of_own_port(brenq_hw* hw, uint16_t reg) {
    uint32_t port = 0;
    (void)brenq_read_confirmed(hw, BRENQ_PORT, &port);
    return {hw, brenq_get_phy_mdio_address(hw, GetBits(port, BRENQ_PORT_NUMBER)), reg};
}

brenq_status read_led(const phy_led& led, uint16_t* value) {
    return brenq_read_phy_register_c45(led.hw, kLedDevice, led.reg, led.phy, value);
}

brenq_status write_led(const phy_led& led, uint16_t value) {
    return brenq_write_phy_register_c45(led.hw, kLedDevice, led.reg, led.phy, value);
}

brenq_status light_led(const phy_led& led, bool lit) {
    return write_led(led, PutBits(uint16_t{0}, kLedLit, lit));
}

brenq_status toggle_led(const phy_led& led, uint32_t seconds, uint32_t interval_ms) {
    if (interval_ms == 0) return BRENQ_SUCCESS;
    for (uint64_t elapsed = 0; elapsed < uint64_t{seconds} * 1000; elapsed += interval_ms) {
        uint16_t value = 0;
        brenq_status status = read_led(led, &value);
        if (status == BRENQ_SUCCESS) status = light_led(led, GetBits(value, kLedLit) == 0);
        if (status != BRENQ_SUCCESS) return status;
        VekDelayMilliseconds(interval_ms);
    }
    return BRENQ_SUCCESS;
}

}  // namespace

brenq_status brenq_read_phy_register_c22(brenq_hw* hw, uint32_t reg, uint8_t phy, uint16_t* value) {
    return run_read(hw, frame(BRENQ_MDIO_COMMAND_CLAUSE_22, kReadClause22, reg, phy),
                    kCommandFailed, value);
}

brenq_status brenq_write_phy_register_c22(brenq_hw* hw, uint32_t reg, uint8_t phy, uint16_t value) {
    return run_write(hw, frame(BRENQ_MDIO_COMMAND_CLAUSE_22, kWrite, reg, phy), value);
}

brenq_status brenq_read_phy_register_c45(brenq_hw* hw, uint8_t device, uint16_t reg, uint8_t phy,
                                         uint16_t* value) {
    const brenq_status status = send_address(hw, device, reg, phy);
    if (status != BRENQ_SUCCESS) return status;
    return run_read(hw, frame(BRENQ_MDIO_COMMAND_CLAUSE_45, kReadClause45, device, phy),
                    "PHY: Can't read register value from external PHY.\n", value);
}

brenq_status brenq_write_phy_register_c45(brenq_hw* hw, uint8_t device, uint16_t reg, uint8_t phy,
                                          uint16_t value) {
    const brenq_status status = send_address(hw, device, reg, phy);
    if (status != BRENQ_SUCCESS) return status;
    return run_write(hw, frame(BRENQ_MDIO_COMMAND_CLAUSE_45, kWrite, device, phy), value);
}

uint8_t brenq_get_phy_mdio_address(brenq_hw* hw, uint32_t port) {
    uint32_t addresses = 0;
    (void)brenq_read_confirmed(hw, BRENQ_PHY_ADDRESSES(brenq_mdio_port(hw)), &addresses);
    return BRENQ_PHY_ADDRESS_OF(addresses, port);
}

brenq_status brenq_get_phy_led(brenq_hw* hw, uint16_t* led, uint16_t* value) {
    phy_led candidate = led_of_own_port(hw, 0);
    for (const uint16_t reg : kLedRegisters) {
        candidate.reg = reg;
        const brenq_status status = read_led(candidate, value);
        if (status != BRENQ_SUCCESS) return status;
        if (GetBits(*value, kLedEvents) != 0) {
            *led = reg;
            break;
        }
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_blink_phy_led(brenq_hw* hw, uint32_t seconds, uint32_t interval_ms) {
    uint16_t reg = 0;
    uint16_t original = 0;
    brenq_status status = brenq_get_phy_led(hw, &reg, &original);
    if (status != BRENQ_SUCCESS) return status;
    if (reg == 0) return BRENQ_NOT_AVAILABLE;

    const phy_led led = led_of_own_port(hw, reg);
    status = light_led(led, false);
    if (status != BRENQ_SUCCESS) return status;
    status = toggle_led(led, seconds, interval_ms);
    const brenq_status restored = write_led(led, original);
    return status != BRENQ_SUCCESS ? status : restored;
}

brenq_status brenq_set_phy_led(brenq_hw* hw, bool on, uint16_t reg, uint32_t mode) {
    const phy_led led = led_of_own_port(hw, reg);
    uint16_t original = 0;
    brenq_status status = read_led(led, &original);
    if (status == BRENQ_SUCCESS && GetBits(original, kLedEvents) != 0) status = write_led(led, 0);
    if (status != BRENQ_SUCCESS) return status;

    uint16_t unused = 0;
    status = read_led(led, &unused);
    if (status == BRENQ_SUCCESS) status = light_led(led, on);
    if (status != BRENQ_SUCCESS) {
        (void)write_led(led, original);
        return status;
    }
    if ((mode & BRENQ_PHY_LED_APPLY_MODE) == 0) return BRENQ_SUCCESS;
    return write_led(led, static_cast<uint16_t>(mode));
}

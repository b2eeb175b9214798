// The lists of what the controller and one of its functions can do.
#include "machine/models/brenq/core/admin_queue.h"
#include "machine/models/brenq/function.h"

namespace brenq_model {
namespace {

// Lies in the command's descriptor, unlike the places below, which are relative to an element of
// the reply.
constexpr BYTES ELEMENT_COUNT = {20, 4};

// The fields end at byte 16. The rest of an element stays zero, because NewReply clears the
// buffer.
constexpr uint32_t ELEMENT_BYTES = 32;
constexpr BYTES ELEMENT_ID = {0, 2};
constexpr BYTES ELEMENT_MAJOR = {2, 1};
constexpr BYTES ELEMENT_NUMBER = {4, 4};
constexpr BYTES ELEMENT_LOGICAL = {8, 4};
constexpr BYTES ELEMENT_PHYSICAL = {12, 4};

enum CAPABILITY_ID : uint16_t {
    VALID_FUNCTIONS = 0x05,
    VIRTUALIZATION = 0x12,
    VIRTUAL_FUNCTIONS = 0x13,
    VSIS = 0x17,
    RECEIVE_SCALING = 0x40,
    RECEIVE_QUEUES = 0x41,
    TRANSMIT_QUEUES = 0x42,
    INTERRUPTS = 0x43,
    VIRTUAL_INTERRUPTS = 0x44,
    TIME_SYNC = 0x46,
    RDMA = 0x51,
    LED_PIN = 0x61,
    PHY_BUS = 0x63,
    UPDATE_RULES = 0x80,
    PARTITIONING = 0xF1,
};

// The list for `owners`, as `function` gets it.
std::vector<BRENQ_MODEL_CAPABILITY> Capabilities(FUNCTION& function,
                                                 std::span<FUNCTION* const> owners) {
    CONTROLLER& controller = *function.Controller;
    // The owners must not be empty, since the first one supplies the start of the ranges below.
    const uint32_t count = owners.size();
    FUNCTION& first = *owners.front();
    uint32_t valid_functions = 0;
    // Covers the whole controller even when one function asks about itself: functions 0 and 1 give
    // 0x3 in both lists.
    for (const FUNCTION* other : controller.Functions) valid_functions |= Bit(other->Number);
    uint32_t queues = 0;
    // The shares are reported as a single range that starts at the first owner's queue, so they
    // have to follow one another in the order of the owners.
    for (FUNCTION* owner : owners) queues += QueuesOf(*owner).Count;
    // One switch, 0 or 1, fills all three values of the partitioning element.
    const uint32_t open = SwitchesOf(controller).AlternateConfigurationOpen;

    std::vector<BRENQ_MODEL_CAPABILITY> list = {
        {VALID_FUNCTIONS, valid_functions},
        {VIRTUALIZATION, 1},
        {VIRTUAL_FUNCTIONS, count * VIRTUAL_FUNCTIONS_PER_FUNCTION,
         first.Number * VIRTUAL_FUNCTIONS_PER_FUNCTION},
        {VSIS, count * 64},
        {RECEIVE_SCALING, 512, 6},
        {RECEIVE_QUEUES, queues, 0, QueuesOf(first).First},
        {TRANSMIT_QUEUES, queues, 0, QueuesOf(first).First},
        {INTERRUPTS, count * INTERRUPTS_PER_FUNCTION},
        {VIRTUAL_INTERRUPTS, INTERRUPTS_PER_VIRTUAL_FUNCTION},
        {TIME_SYNC, 1},
        {RDMA, IsSecondGeneration(controller)},
        {PHY_BUS, 1, 0, function.Port},
        {UPDATE_RULES, 0},
        {PARTITIONING, open, open, open},
    };
    for (const FUNCTION* owner : owners) {
        for (uint32_t led = 0; led < LEDS_PER_PORT; led++) {
            // Pins are numbered port by port, so an owner on port 1 begins LEDS_PER_PORT pins
            // after FIRST_LED_PIN.
            list.push_back({LED_PIN, 1, 0, FIRST_LED_PIN + owner->Port * LEDS_PER_PORT + led});
        }
    }
    // Added at the end without a search for duplicates, so an extra element does not replace a
    // built-in one with the same id.
    const auto& extra = SwitchesOf(controller).ExtraCapabilities;
    list.insert(list.end(), extra.begin(), extra.end());
    return list;
}

uint16_t Answer(COMMAND& command, const std::vector<BRENQ_MODEL_CAPABILITY>& list) {
    // Set before the buffer is checked, so that a caller refused for a small buffer learns the
    // size it needs: 18 elements take 576 bytes. The count is set on success only.
    command.Put(DESCRIPTOR_LENGTH, list.size() * ELEMENT_BYTES);
    uint8_t* element = command.NewReply(list.size() * ELEMENT_BYTES);
    if (!element) return BRENQ_MODEL_BAD_BUFFER;
    for (const BRENQ_MODEL_CAPABILITY& capability : list) {
        Put(element, ELEMENT_ID, capability.Id);
        Put(element, ELEMENT_MAJOR, capability.Major);
        Put(element, ELEMENT_NUMBER, capability.Number);
        Put(element, ELEMENT_LOGICAL, capability.Logical);
        Put(element, ELEMENT_PHYSICAL, capability.Physical);
        element += ELEMENT_BYTES;
    }
    command.Put(ELEMENT_COUNT, list.size());
    return BRENQ_MODEL_DONE;
}

uint16_t ListForFunction(FUNCTION& function, COMMAND& command) {
    // A list of one owner, so the counts are the function's own instead of the controller's sums.
    FUNCTION* const owner[] = {&function};
    return Answer(command, Capabilities(function, owner));
}

uint16_t ListForController(FUNCTION& function, COMMAND& command) {
    // The owners are all functions, but the port in the list is still that of the function that
    // asks.
    return Answer(command, Capabilities(function, function.Controller->Functions));
}

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<ListForFunction>(0x000A),
    Command<ListForController>(0x000B),
};

}  // namespace

extern const TOPIC kCapabilitiesTopic = {.Commands = kCommands};

}  // namespace brenq_model

#include "module7/qelt_fixture.h"

std::string QELT_BENCH::NvmCommands(uint16_t opcode) const {
    std::string list;
    for (const BRENQ_MODEL_COMMAND& command : BrenqModelCommands(Device)) {
        const BRENQ_MODEL_DESCRIPTOR& request = command.Request;
        if (request.Opcode() != opcode) continue;
        char text[40];
        FormatText(text, "%s%X:%u+%u%s", list.empty() ? "" : " ", request.Bytes[17],
                   static_cast<uint32_t>(request.Get(20, 4)),
                   static_cast<uint32_t>(request.Get(18, 2)), request.Bytes[16] ? "." : "");
        list += text;
    }
    BrenqModelForgetCommands(Device);
    return list;
}

QELT_OPEN_BENCH::QELT_OPEN_BENCH(const std::string& settings, const std::string& more)
    : QELT_BENCH(settings, more) {
    RequireSuccess(Open(), "Opening the 100 GbE adapter");
    BrenqModelForgetCommands(Device);
}

BYTE_LIST QeltTestBytes(uint32_t length) {
    BYTE_LIST bytes(length);
    for (uint32_t i = 0; i < length; ++i) bytes[i] = static_cast<uint8_t>(7 * i % 241 + 3);
    return bytes;
}

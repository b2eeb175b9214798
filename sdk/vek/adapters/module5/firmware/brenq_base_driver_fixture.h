// A base network driver for tests of the driverless mode. It serves the library's requests with the
// firmware of the simulated adapter, and is busy for a while after each one that changes something.
// The test program puts it behind the services (brenq_base_driver_test.cpp).
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "module5/flash/brenq_flash_image_fixture.h"

struct TEST_BASE_DRIVER {
    // While there is one, the library is in driverless mode.
    static inline TEST_BASE_DRIVER* Running = nullptr;
    TEST_BASE_DRIVER() { Running = this; }
    ~TEST_BASE_DRIVER() { Running = nullptr; }
    TEST_BASE_DRIVER(const TEST_BASE_DRIVER&) = delete;

    VEK_STATUS Read(uint8_t pointer_word, uint32_t offset, void* buffer, uint32_t bytes);
    VEK_STATUS ReadWord(uint32_t word, uint16_t* value);
    VEK_STATUS Write(uint32_t command, uint8_t pointer_word, uint32_t offset, const void* data,
                     uint32_t bytes);
    VEK_STATUS Erase(uint8_t pointer_word, uint32_t pages);
    VEK_STATUS GetStatus(uint8_t* answer);
    VEK_STATUS SendAdminCommand(const void* block, uint32_t bytes);
    VEK_STATUS GetAdminWriteBack(void* block, uint32_t bytes);

    // The requests since the last call, in hexadecimal and each with a blank behind it:
    // "read:POINTER:OFFSET+LENGTH", "writeCOMMAND:POINTER:OFFSET+LENGTH", "erase:POINTER*PAGES",
    // "admin:OPCODE", "fetch:LENGTH". Reads of single words and of the status are left out.
    std::string Requests();

    MACHINE_DEVICE* Device = nullptr;
    uint64_t BusyUs = 30'000;
    // Sees every request first, "word" and "status" too. What is no success is the answer.
    std::function<VEK_STATUS(const std::string& request)> Refuse;
    std::optional<uint8_t> StatusByte;  // in place of the true one
    uint32_t Premature = 0;             // requests that came while it was busy
    bool InWrite = false;               // of several commands, between the first and the last

    bool IsBusy() const { return MachineTime() < busy_until_; }

private:
    VEK_STATUS Admit(const std::string& request);
    VEK_STATUS Transfer(uint16_t opcode, bool last, uint8_t pointer_word, uint32_t offset,
                        std::span<uint8_t> data);
    VEK_STATUS BusyAfter(VEK_STATUS status);

    std::string requests_;
    uint64_t busy_until_ = 0;
    std::vector<uint8_t> write_back_;
};

// An adapter that was opened in driverless mode, with this base driver.
struct BRENQ_DRIVERLESS_BENCH {
    explicit BRENQ_DRIVERLESS_BENCH(const std::string& settings = "");

    // Nothing is left half done, and the library has waited wherever it had to.
    void ExpectAtRest() const;

    TEST_BASE_DRIVER Driver;
    BRENQ_IMAGE_BENCH Adapter;
    const VEK_ADAPTER_HANDLE Handle = Adapter.Handle;
};

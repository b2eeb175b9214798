#include "module1/diagnostics/k20x_ip_security.h"

#include <gtest/gtest.h>

#include <cstring>

#include "families/listed_tests_fixture.h"
#include "machine/model.h"
#include "machine/models/k20x/k20x_model.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;

enum class FAULT { NONE, REFUSES, NO_CIPHER, NO_DECIPHER, NEVER_DONE, ONE_DIGEST_ONLY, ZERO_WORD };

// A security engine that knows nothing but bus addresses and byte offsets.
struct ENGINE {
    MACHINE_DEVICE* Device;
    FAULT Fault = FAULT::NONE;
    uint32_t Digests = 0;
    uint8_t LoopbackByte = 0, DuplexByte = 0;
} engine;

BYTES Fetch(uint64_t address, uint32_t size) {
    BYTES bytes(size);
    EXPECT_TRUE(MachineDmaRead(engine.Device, address, bytes.data(), size));
    return bytes;
}

uint32_t Dword(const BYTES& bytes, uint32_t at) {
    uint32_t value;
    std::memcpy(&value, &bytes[at], sizeof value);
    return value;
}

VEK_STATUS RunEngine(TULM_ADAPTER_NODE*, uint16_t adapter_type, K20X_IPCB*, uint64_t address) {
    if (engine.Fault == FAULT::REFUSES) return VEK_TIMEOUT;
    engine.LoopbackByte = K20xModelSetUp(engine.Device).Configuration[10];
    engine.DuplexByte = K20xModelSetUp(engine.Device).Configuration[19];
    const BYTES ipcb = Fetch(address, 184);
    BYTES frame(ipcb.begin() + 32, ipcb.begin() + 160);
    if (adapter_type == 0) {
        const BYTES descriptor = Fetch(Dword(ipcb, 8), 8);
        frame = Fetch(Dword(descriptor, 0), descriptor[4]);
        EXPECT_EQ(ipcb[14], descriptor[4]);
        EXPECT_EQ(ipcb[15], 1);
    }
    const BYTES association = Fetch(Dword(ipcb, 24), 108);
    if (association[0] <= TULM_K20X_TRIPLE_DES) {
        const bool encrypts = association[1] & 0x04;
        if (engine.Fault != (encrypts ? FAULT::NO_CIPHER : FAULT::NO_DECIPHER)) {
            for (size_t i = 52; i < frame.size(); ++i) frame[i] += encrypts ? 7 : -7;
        }
        MachineDmaWrite(engine.Device, Dword(association, 8), frame.data(), frame.size());
    } else if (engine.Digests++ == 0 || engine.Fault != FAULT::ONE_DIGEST_ONLY) {
        const bool is_md5 = association[0] == TULM_K20X_MD5;
        const uint32_t digest[] = {1,
                                   2,
                                   3,
                                   4,
                                   is_md5 || engine.Fault == FAULT::ZERO_WORD ? 0u : 5u,
                                   engine.Fault == FAULT::NEVER_DONE ? 0u : 9u};
        MachineDmaWrite(engine.Device, Dword(association, 12), digest, sizeof digest);
    }
    return VEK_SUCCESS;
}

TEST(K20xIpSecurity, RunsTheBuiltInTables) {
    constexpr VEK_STATUS kFailed = TULM_IP_SECURITY_TEST_FAILED;
    struct {
        const char* Revision;
        uint32_t GeneralStatus;
        FAULT Fault;
        VEK_STATUS Status;
        size_t Passed;
        const char* Trace;
    } const cases[] = {
        {"12", 0x38, FAULT::NONE, VEK_SUCCESS, 5, "AdapterType=1\n"},
        {"9", 0x38, FAULT::NONE, VEK_SUCCESS, 5, "ReadSize = 94\n"},
        {"12", 0x28, FAULT::NONE, VEK_SUCCESS, 4, "Test # 4\n"},
        {"12", 0x30, FAULT::NONE, kFailed, 0, "Security features are not available"},
        {"10", 0x38, FAULT::NONE, VEK_NOT_IMPLEMENTED, 0, "Invalid IPSec data.\n"},
        {"12", 0x38, FAULT::REFUSES, VEK_TIMEOUT, 0, "Failed to send IPCB block.\n"},
        {"12", 0x38, FAULT::NO_CIPHER, kFailed, 0, "Encryption probably didn't work.\n"},
        {"12", 0x38, FAULT::NO_DECIPHER, kFailed, 0, "Decryption probably didn't work.\n"},
        {"12", 0x38, FAULT::NEVER_DONE, kFailed, 2, "Authentication probably didn't work.\n"},
        {"12", 0x38, FAULT::ONE_DIGEST_ONLY, kFailed, 3, "Authentication probably didn't work.\n"},
        {"12", 0x38, FAULT::ZERO_WORD, kFailed, 3, "Signature failed.\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Trace);
        LISTED_TESTS_BENCH bench(std::string("k20x revision=") + c.Revision);
        ModelSetRegister(bench.Device, 0x1C, c.GeneralStatus << 8);
        engine = {bench.Device, c.Fault};
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(_TulmK20xTestIpSecurity(bench.Adapter, nullptr, RunEngine), c.Status);
        EXPECT_EQ(trace.Count("Test PASSED.\n"), c.Passed);
        EXPECT_TRUE(trace.Has(c.Trace));
        if (c.Passed == 0) continue;
        EXPECT_EQ(engine.LoopbackByte, 0xEE);
        EXPECT_EQ(engine.DuplexByte, 0xC0);
        EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration[10], 0x2B);
        EXPECT_EQ(ModelRegister(bench.Device, 0x1C) & 4, c.Revision[0] == '9' ? 4u : 0u);
    }
}

TEST(K20xIpSecurity, FailsWithoutAnEngine) {
    LISTED_TESTS_BENCH bench("k20x revision=12");
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    EXPECT_EQ(_TulmK20xTestIpSecurity(bench.Adapter, nullptr), TULM_IP_SECURITY_TEST_FAILED);
    EXPECT_TRUE(trace.Has("Decryption probably didn't work.\n"));
}

TEST(K20xIpSecurity, ChecksTheCallersTable) {
    struct {
        const char* What;
        uint16_t AdapterType, Count, Described, Type, Frame, Offset, Header, Association;
        VEK_STATUS Status;
    } const cases[] = {
        {"the largest of all", 1, 1, 300, 0, 128, 52, 32, 106, VEK_SUCCESS},
        {"no record", 1, 0, 9, 0, 88, 52, 32, 28, VEK_NOT_IMPLEMENTED},
        {"for another revision", 0, 1, 9, 0, 88, 52, 32, 28, VEK_NOT_IMPLEMENTED},
        {"long frame", 1, 1, 9, 0, 129, 52, 32, 28, VEK_INVALID_PARAMETER},
        {"frame of one byte", 1, 1, 9, 0, 1, 0, 32, 28, VEK_INVALID_PARAMETER},
        {"offset behind the frame", 1, 1, 9, 0, 88, 89, 32, 28, VEK_INVALID_PARAMETER},
        {"long header", 1, 1, 9, 0, 88, 52, 33, 28, VEK_INVALID_PARAMETER},
        {"no header", 1, 1, 9, 0, 88, 52, 0, 28, VEK_INVALID_PARAMETER},
        {"long association", 1, 1, 9, 0, 88, 52, 32, 107, VEK_INVALID_PARAMETER},
        {"unknown algorithm", 1, 1, 9, 5, 88, 52, 32, 28, VEK_INVALID_PARAMETER},
    };
    LISTED_TESTS_BENCH bench("k20x revision=12");
    engine = {bench.Device};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        BYTES table;
        const auto number = [&](uint16_t n) {
            table.insert(table.end(), {static_cast<uint8_t>(n), static_cast<uint8_t>(n >> 8)});
        };
        const auto bytes = [&](uint16_t count, uint8_t value) {
            number(count);
            table.insert(table.end(), count, value);
        };
        number(c.AdapterType);
        number(c.Count);
        bytes(c.Described, 'x');
        number(c.Type);
        bytes(c.Frame, 0x11);
        if (c.Type == 0) number(c.Offset);
        bytes(c.Header, 0);
        bytes(c.Association, 0);
        table[table.size() - c.Association + 1] = 0x04;
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(_TulmK20xTestIpSecurity(bench.Adapter, table.data(), RunEngine), c.Status);
        EXPECT_TRUE(trace.Has("Returning from PHY LB Mode\n"));
        EXPECT_FALSE(trace.Has(std::string(82, 'x')));
    }
}

TEST(K20xIpSecurity, EndsCleanlyWithoutMemory) {
    uint32_t failures = 0;
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        LISTED_TESTS_BENCH bench("k20x revision=12");
        engine = {bench.Device};
        step.Arm();
        failures += _TulmK20xTestIpSecurity(bench.Adapter, nullptr, RunEngine) ==
                    TULM_IP_SECURITY_TEST_FAILED;
        step.Disarm();
        EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration[10], 0x2B);
    });
    EXPECT_EQ(failures, 3u);  // one for each block
}

TEST(K20xIpSecurity, CopiesAFrameAroundTheLink) {
    const LISTED_TESTS_BENCH bench("k20x");
    const BYTES source(1600, 0x11);
    BYTES block(1600, 0x22), expected(1518, 0x11);
    std::fill_n(expected.begin() + 4, 4, 0x22);
    expected.resize(1600, 0x22);
    EXPECT_EQ(_TulmK20xCopyFrameToBlock(nullptr, block.data(), source.data(), 1600),
              VEK_PACKET_TOO_LARGE);
    EXPECT_EQ(block, expected);
}

}  // namespace

// An open 40 GbE adapter of the second generation, its protocol engine and two connections that
// face each other.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "machine/models/brenq/engine_model.h"
#include "module5/brenq_fixture.h"
#include "module5/rdma/brenq_iwarp.h"

struct RDMA_BENCH : BRENQ_OPEN_BENCH {
    explicit RDMA_BENCH(const std::string& more = "");
    // Also fails the test if the engine knows of memory that has been freed.
    ~RDMA_BENCH();

    // Each gives its first failure.
    VEK_STATUS BringUp();
    VEK_STATUS Connect();  // brings the engine up, too
    VEK_STATUS Release();  // connections, tags, engine

    // Tags count from 1. A bench holds eight.
    VEK_STATUS Register(uint32_t length);
    void Fill(uint32_t tag, const std::vector<uint8_t>& bytes);
    std::vector<uint8_t> Bytes(uint32_t tag, uint32_t length);

    wardel_sc_dev* Dev;
    BRENQ_MODEL_ENGINE& Engine;
    VEK_IWARP_RESOURCES Sender{};
    VEK_IWARP_RESOURCES Receiver{};
    VEK_IWARP_STAG Tags[9] = {};
};

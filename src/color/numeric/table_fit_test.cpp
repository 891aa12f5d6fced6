/*
 * Fits a table of one input and four nodes, one of them known, and then checks that sample counts
 * that do not match, or are too few, are refused.
 */
#include "color/numeric/table_fit.h"

#include <doctest/doctest.h>

#include <algorithm>

TEST_CASE("free nodes are fitted around the known ones") {
    // Nodes at 0, 85, 170 and 255; the samples lie between the first three.
    CmmSampledFunctionPtr table;
    REQUIRE(CmmSampledFunctionCreate(table, std::array{4u}, CmmSampledMode::Multilinear) == CMM_OK);
    const auto mark = [&] {
        for (size_t node = 0; node < 4; node++)
            std::ranges::fill(table->node(node), node == 1 ? 100 : CMM_FREE_NODE);
    };
    // Halfway between nodes 0 and 1, (10 + 100) / 2 gives the 55; at 127.5, (100 + 200) / 2 gives
    // the 150. No sample reaches the last node, which becomes 0.
    const std::vector<float> inputs = {42.5f, 85, 127.5f};
    const std::vector<float> outputs = {55, 60, 65, 100, 100, 100, 150, 100, 50};
    mark();
    REQUIRE(CmmTableFit(*table, inputs, outputs) == CMM_OK);
    const float expected[4][3] = {{10, 20, 30}, {100, 100, 100}, {200, 100, 0}, {0, 0, 0}};
    for (size_t i = 0; i < 12; i++)
        CHECK(std::abs(table->node(i / 3)[i % 3] - expected[i / 3][i % 3]) < 0.001);

    // The fit has overwritten the marks, so the nodes must be freed again.
    mark();
    CHECK(CmmTableFit(*table, {inputs.data(), 2}, outputs) == CMM_INVALID);
    CHECK(CmmTableFit(*table, {inputs.data(), 2}, {outputs.data(), 6}) == CMM_FIT_UNDERDETERMINED);
    CHECK(table->node(0)[0] == 0);
}

// A caller that counts the engine's steps, and wants no more than `most`.
#pragma once

#include <doctest/doctest.h>

#include <thread>

#include "color/core/object.h"
#include "color/core/work.h"

// Belongs to the thread that creates it; a call of the meter from another one fails the check.
struct TestMeter {
    uint64_t most = UINT64_MAX;
    uint64_t steps = 0;
    std::thread::id thread = std::this_thread::get_id();

    CmmMeter meter() {
        const auto spend = [](void* caller, uint64_t more) {
            TestMeter& own = *static_cast<TestMeter*>(caller);
            CHECK(own.thread == std::this_thread::get_id());
            return (own.steps += more) <= own.most;
        };
        // Holds the address of this object, which therefore has to stay in place while the meter
        // is used.
        return {spend, this};
    }

    template <class Function>
    CmmStatus run(Function&& function) {
        return CmmGuard([&] {
            // Ends inside the guard, so the last steps are counted before run returns.
            const CmmWork work(meter());
            return function();
        });
    }
};

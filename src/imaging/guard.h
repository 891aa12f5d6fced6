#pragma once

// Runs the body of a function of the C interface, through which no exception may pass: `failure` is
// the answer when one comes.
template <class Result, class Function>
Result imxGuard(Result failure, Function&& function) noexcept {
    try {
        return function();
    } catch (...) {
        return failure;
    }
}

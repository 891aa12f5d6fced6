// The XML of plug-in models, for tests.
#pragma once

#include "color/xml/test_text.h"

// Attributes are pasted into the tag as they stand, so they must be whole name='value' pairs, set
// apart by spaces.
inline std::string functor(const std::string& id, const std::string& attributes = "",
                           const std::string& children = "") {
    return element("Functor", children, "FunctorID='" + id + "' " + attributes);
}

// The space at the end lets more attributes follow.
inline std::string dims(int inputs, int outputs) {
    return "XDim='" + std::to_string(inputs) + "' YDim='" + std::to_string(outputs) + "' ";
}

inline std::string named(const std::string& name) {
    return "InfoText='" + name + "' ";
}

// A source without inputs: a count of 3 gives XDim='0' YDim='3'. Nothing compares the count with
// the numbers.
inline std::string values(int count, const std::string& numbers, const std::string& more = "") {
    return functor("Value", dims(0, count) + "Parameter='n:" + numbers + "' " + more);
}

inline std::string call(const std::string& name) {
    return functor("Call", named(name));
}

// A model whose list is serial.
inline std::string procedure(const std::string& nodes, const std::string& attributes = "") {
    // The attributes go to the outer element; the list's own are fixed.
    return element("Procedure", element("ObjectList", nodes, "Type='1'"), attributes);
}

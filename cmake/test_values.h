// What a failed check says of lists, pairs and rectangles. All tests get this with their main
// program; the test library itself writes {?}.
#pragma once

#include <doctest/doctest.h>

#include <utility>

namespace doctest {

template <class List>
requires(!detail::has_insertion_operator<List>::value &&
         requires(const List& list) { list.begin() != list.end(); }) struct StringMaker<List> {
    static String convert(const List& list) {
        int room = 100;  // a picture has millions
        String text;
        for (const auto& value : list) {
            if (room-- == 0)
                return "{" + text + ", ...}";
            text += (text.size() ? ", " : "") + toString(value);
        }
        return "{" + text + "}";
    }
};

template <class First, class Second>
struct StringMaker<std::pair<First, Second>> {
    static String convert(const std::pair<First, Second>& pair) {
        return "{" + toString(pair.first) + ", " + toString(pair.second) + "}";
    }
};

template <class Rect>
requires requires(const Rect& rect) {
    rect.x0, rect.y0, rect.x1, rect.y1;
}
struct StringMaker<Rect> {
    static String convert(const Rect& rect) {
        return "{" + toString(rect.x0) + ", " + toString(rect.y0) + ", " + toString(rect.x1) +
               ", " + toString(rect.y1) + "}";
    }
};

}  // namespace doctest

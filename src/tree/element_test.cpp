/*
 * Builds small trees and dictionaries by hand to check child order, bounds, culling, feature bits,
 * lookup of resources by scope and the form of a resource reference. Two minimal elements, a leaf
 * with given bounds and bits and a parent, draw nothing, so that the results come from the common
 * tree code.
 */
#include "tree/element.h"

#include <doctest/doctest.h>

#include <string>

#include "tree/resource.h"
#include "tree/walkers.h"

namespace {

struct Leaf : xamlElement {
    Leaf(char name, cmnRect bounds, uint32_t bits)
        : xamlElement(xamlKindPath), name(name), bits(bits) {
        bounds_ = bounds;
    }
    cmnRef<xamlNode> copy() const override { return cmnMake<Leaf>(*this); }
    cmnRef<xamlNode> clone(xamlStClone&) const override { return copy(); }
    void draw(const cmnRectInt&, xamlStDraw&, pntBitmap*, pntBitmap&) override {}
    bool writeAttributes(xamlStWrite&) override { return true; }
    uint32_t computeFeatureBits() override { return bits; }

    char name;
    uint32_t bits;
};

struct Group : xamlParent {
    // Unbounded, so that a group cuts nothing away itself: the rectangle given to cullOutside
    // decides alone.
    Group() : xamlParent(xamlKindCanvas) { bounds_ = cmnRectUnbounded; }
    cmnRef<xamlNode> copy() const override { return nullptr; }
    cmnRef<xamlNode> clone(xamlStClone&) const override { return nullptr; }
    void draw(const cmnRectInt&, xamlStDraw&, pntBitmap*, pntBitmap&) override {}
    bool writeAttributes(xamlStWrite&) override { return true; }
    uint32_t computeFeatureBits() override { return childFeatureBits(); }
};

// Leaves give their letter and groups a dot, in post-order, so a group shows after all its
// content.
std::string order(xamlParent& root) {
    std::string names;
    for (xamlIterator at(root); at.current(); at.next())
        names +=
            at.current()->kind() == xamlKindPath ? static_cast<Leaf*>(at.current())->name : '.';
    return names;
}

}  // namespace

TEST_CASE("children keep their order through every way of linking") {
    const auto root = cmnMake<Group>();
    const auto inner = cmnMake<Group>();
    const auto b = cmnMake<Leaf>('b', cmnRect{0, 0, 5, 5}, 1);
    // Passed by copy, so the test keeps its own reference to b and can link others next to it.
    root->appendChild(b);
    root->prependChild(cmnMake<Leaf>('a', cmnRect{5, 5, 9, 9}, 2));
    root->insertChildAfter(*b, inner);
    root->insertChildBefore(*inner, cmnMake<Leaf>('c', cmnRect{0, 0, 1, 1}, 4));
    inner->appendChild(cmnMake<Leaf>('d', cmnRect{50, 0, 60, 1}, 8));
    CHECK(order(*root) == "abcd..");

    cmnRectInt bounds = cmnRectIntEmpty;
    uint32_t bits = 0;
    root->accumulateBounds({0, 0, 10, 10}, &bounds, &bits);
    // a, b and c together span 0 to 9 and give 1 | 2 | 4 = 7; d starts at x = 50, outside the
    // clip, and adds neither bounds nor its 8.
    CHECK(bounds == cmnRectInt{0, 0, 9, 9});
    CHECK(bits == 7);

    root->cullOutside({0, 0, 5, 5});  // touching is outside
    // a only touches the corner at 5, 5 and d is far off; inner meets the rectangle and stays,
    // though now empty.
    CHECK(order(*root) == "bc..");
    root->takeChildren(*inner);
    const cmnRef<xamlElement> held = b->unlink();
    CHECK(order(*root) == "c..");
    CHECK((held->parent() == nullptr && held->nextSibling() == nullptr));
    // Only c and the empty inner are left, so the bits are those of c.
    CHECK(root->featureBits(true) == 4);
}

TEST_CASE("resources are found in the innermost scope, and by copies of their dictionary") {
    const auto outer = cmnMake<xamlResourceDictionary>(nullptr);
    const auto inner = cmnMake<xamlResourceDictionary>(nullptr);
    CHECK(outer->add(cmnMake<xamlMatrixRsc>(u"ab", cmnMatrix(2, 0, 0, 2, 0, 0))));
    CHECK(outer->add(cmnMake<xamlMatrixRsc>(u"ba", cmnMatrix(3, 0, 0, 3, 0, 0))));
    CHECK_FALSE(outer->add(cmnMake<xamlMatrixRsc>(u"ab", cmnMatrix())));
    CHECK(inner->add(cmnMake<xamlMatrixRsc>(u"ab", cmnMatrix(5, 0, 0, 5, 0, 0))));

    const auto scaleOf = [](xamlNode* node) { return static_cast<xamlMatrix*>(node)->matrix.m11; };
    xamlStClone walker;
    const xamlScope first(walker, outer.get());
    {
        const xamlScope second(walker, inner.get());
        CHECK(scaleOf(walker.findResource(u"ab")) == 5);
        CHECK(scaleOf(walker.findResource(u"ba")) == 3);
    }
    xamlNode* const original = walker.findResource(u"ab");
    // The second scope has ended with its block, so the outer value 2 is found again.
    CHECK(scaleOf(original) == 2);
    CHECK(walker.findResource(u"b") == nullptr);

    const cmnRef<xamlNode> copied = outer->copy();
    // Now the innermost scope, so a lookup by the original's key gives the copy and not the
    // original.
    const xamlScope third(walker, static_cast<xamlResourceDictionary*>(copied.get()));
    const cmnRef<xamlNode> again =
        xamlResolveAgain(original, walker, xamlResourceClass::Matrix, "here", "Failed");
    CHECK((again.get() != original && scaleOf(again.get()) == 2));
    // The key is found, but a matrix does not pass as a brush.
    CHECK_THROWS_AS(xamlResolveAgain(original, walker, xamlResourceClass::Brush, "here", "Failed"),
                    cmnException);

    // The element that still uses a resource keeps it alive when the dictionary drops it.
    const xamlUse<xamlNode> use(cmnRef<xamlNode>::share(original));
    xamlTrackSet none;
    outer->trackResources(none);
    CHECK(outer->empty());
    CHECK(scaleOf(use.get()) == 2);
}

TEST_CASE("a static resource reference has one form") {
    CHECK(xamlParseStaticResource(u"{StaticResource Brush1}") == u"Brush1");
    // No space is needed after the opening, and one before the brace belongs to the name.
    CHECK(xamlParseStaticResource(u"{StaticResourceBrush1 }") == u"Brush1 ");
    // An empty name still points into the text, while text of another form gives null data, so
    // data() tells the two apart and empty() does not.
    CHECK(xamlParseStaticResource(u"{StaticResource }").data() != nullptr);
    for (const char16_t* bad : {u"{StaticResource", u"{StaticResource Brush1", u"Brush1", u"{}"})
        CHECK(xamlParseStaticResource(bad).data() == nullptr);
}

// Canvases draw their children straight into the band, unless they have an opacity or an opacity
// mask: then the children meet in a bitmap of their own, which is painted onto the band like a
// texture.

#include "markup/elements/canvas.h"

#include <optional>

#include "foundation/xml_writer.h"
#include "markup/draw_walker.h"
#include "markup/elements/container.h"
#include "markup/elements/paint.h"
#include "tree/attributes.h"

namespace {

struct CanvasRecord : xamlVisualProperties {
    bool aliased = false;
};

// The attribute has one accepted value; without it the flag keeps its default of false.
void parseEdgeMode(xamlStParse& walker, std::u16string_view value, bool& aliased) {
    if (value != u"Aliased")
        walker.fail("xamlCanvas::ParseEdgeMode", "%ls[%u]: Unrecognized edge mode value; val: %ls",
                    value);
    aliased = true;
}

// Stands for the first row below, so Name must keep that place. The row has no parser: Parse()
// asks only whether the attribute was there.
constexpr uint32_t kNameSeen = 1;
constexpr xmlAttributeRow kRows[] = {
    {u"Name", xmlNsNone, 0, nullptr},
    xamlRow<&CanvasRecord::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    xamlRow<&CanvasRecord::opacityMask, xamlParseRscRef<xamlBrush, xamlResourceClass::Brush>>(
        u"OpacityMask"),
    xamlRow<&CanvasRecord::renderTransform, xamlMatrix::ParseRscRefMatrix>(u"RenderTransform"),
    xamlRow<&CanvasRecord::clip, xamlGeometry::ParseRscRefAbbrGeomF>(u"Clip"),
    xamlRow<&CanvasRecord::aliased, parseEdgeMode>(u"RenderOptions.EdgeMode"),
    xamlRow<&CanvasRecord::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey),
    xamlRow<&CanvasRecord::language, xamlAttribute_t::ParseLang>(u"lang", xmlNsXml),
    {u"FixedPage.NavigateUri", xmlNsNone, xmlIgnored, nullptr},
    {u"AutomationProperties.Name", xmlNsNone, xmlIgnored, nullptr},
    {u"AutomationProperties.HelpText", xmlNsNone, xmlIgnored, nullptr},
};
constexpr xamlAttributes_t kSchema(kRows);

// Takes the carving flag away while an element of an opacity anchor is drawn, or a group.
class AddingScope {
  public:
    // Can clear the flag but not set it: with carving on, an adding element turns it off, while
    // with carving off it stays off for both values of `adding`.
    AddingScope(xamlStDraw& walker, bool adding) : walker_(walker), carving_(walker.carving) {
        walker.carving = carving_ && !adding;
    }
    // Also runs when drawing throws, so the next sibling finds the flag as it was.
    ~AddingScope() { walker_.carving = carving_; }
    AddingScope(const AddingScope&) = delete;
    AddingScope& operator=(const AddingScope&) = delete;

  private:
    xamlStDraw& walker_;
    const bool carving_;
};

}  // namespace

xamlCanvas::xamlCanvas(xamlVisualProperties properties, bool aliased)
    : xamlVisualOf(xamlKindCanvas, std::move(properties)), aliased(aliased) {}

xamlCanvas::xamlCanvas(const xamlCanvas& other, bool deep)
    : xamlVisualOf(other), aliased(other.aliased) {
    // A shallow copy has no children, but the bits taken over from the other canvas may include
    // those of its children, so they have to be computed again.
    if (!deep) {
        forgetFeatureBits();
        return;
    }
    for (xamlElement* child = other.firstChild(); child; child = child->nextSibling())
        appendChild(xamlCopy(*child));
}

xamlCanvas::xamlCanvas(const xamlCanvas& other, xamlStClone& walker, bool deep)
    : xamlVisualOf(other, walker, "xamlCanvas::xamlCanvas", true),
      resources(xamlCloneDictionary(other.resources, walker)),
      aliased(other.aliased) {
    // Opened before anything below is cloned: the canvas's own properties and its children may
    // refer to entries of its dictionary, and must find those of the clone. The scope has to last
    // until the last child is done.
    const xamlScope scope(walker, resources.get());
    cloneOwn(other, walker);
    if (!deep) {
        forgetFeatureBits();
        return;
    }
    for (xamlElement* child = other.firstChild(); child; child = child->nextSibling())
        appendChild(xamlClone(*child, walker));
}

cmnRef<xamlCanvas> xamlCanvas::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                     bool asResource) {
    constexpr const char* location = "xamlCanvas::Parse";
    CanvasRecord record;
    const uint32_t seen = kSchema.read(walker, attributes, &record, location);
    xamlCheckKey(walker, location, u"Canvas", asResource, record.key, seen & kNameSeen, " [M3.20]");
    // Taken out first, because the record is moved from in the calls below.
    const std::u16string_view key = record.key;
    const bool aliased = record.aliased;
    if (asResource)
        return cmnMake<xamlCanvasRsc>(key, std::move(record), aliased);
    return cmnMake<xamlCanvas>(std::move(record), aliased);
}

// True when children can move up to the parent without losing a transform, a clip, an opacity or
// resources they may refer to.
bool xamlCanvas::isPlain() const {
    return opacity() == 1.0f && !opacityMask() && !renderTransform() && !clip() && !resources;
}

void xamlCanvas::OptiFlattenCanvas(xamlStOptimize&, xamlStOptimize::iterator& at, void*) {
    xamlElement& element = *at.current();
    if (element.kind() != xamlKindCanvas || !at.canReplace())
        return;
    auto& canvas = static_cast<xamlCanvas&>(element);
    // A canvas without children goes whatever its properties are, as it paints nothing. One with
    // children must be plain.
    if (canvas.firstChild() && !canvas.isPlain())
        return;
    // Moves the first child in front of the canvas until none is left, which keeps the order of
    // painting: from a canvas C with A and B come A C, then A B C, and at last A B.
    while (canvas.firstChild()) {
        cmnMeter::charge(cmnCost::visit);
        canvas.parent()->insertChildBefore(canvas, canvas.removeChild(*canvas.firstChild()));
    }
    // Comes last, since the canvas marks the place where its children are inserted.
    at.removeCurrent();
}

void xamlCanvas::rescope(xamlStClone& walker) {
    rescopeShared(walker);
    // Done before the scope opens, so the dictionary's own entries are looked up in the
    // surroundings and not in itself. A shared dictionary is not changed through this canvas.
    if (resources && !resources->isShared())
        resources->rescope(walker);
    const xamlScope scope(walker, resources.get());
    rescopeOwn(walker);
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->rescope(walker);
}

// One base handles the canvas's own properties, the other its children; both calls are needed.
void xamlCanvas::instantiateShared(uint32_t mask) {
    xamlVisualOf::instantiateShared(mask);
    xamlParent::instantiateShared(mask);
}

void xamlCanvas::trackResources(xamlTrackSet& used) {
    xamlVisualOf::trackResources(used);
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->trackResources(used);
    // The canvas passes on what its own dictionary holds; a shared dictionary is not entered from
    // here.
    if (resources && !resources->isShared())
        resources->trackResources(used);
}

void xamlCanvas::addRefParts() {
    xamlVisualOf::addRefParts();
    if (resources)
        resources->addRefParts();
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->addRefParts();
}

void xamlCanvas::releaseParts() {
    xamlVisualOf::releaseParts();
    if (resources)
        resources->releaseParts();
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->releaseParts();
}

// Ends at the first false, and `parts` then keeps what was added before. The dictionary comes
// first, so its parts are there even then.
bool xamlCanvas::collectPendingParts(std::vector<opcPart*>& parts) {
    xamlCollectDictionary(resources, parts);
    if (!xamlVisualOf::collectPendingParts(parts))
        return false;
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        if (!child->collectPendingParts(parts))
            return false;
    return true;
}

void xamlCanvas::collectParts(xamlStWrite& walker) {
    xamlVisualOf::collectParts(walker);
    if (resources)
        resources->collectParts(walker);
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->collectParts(walker);
}

// Children are not prepared once the canvas's own properties have failed.
bool xamlCanvas::prepareTextures(xamlStDraw& walker) {
    return xamlVisualOf::prepareTextures(walker) && xamlParent::prepareTextures(walker);
}

uint32_t xamlCanvas::computeFeatureBits() {
    return visualFeatureBits() | childFeatureBits();
}

// The render transform applies before the given one, and the clip is narrowed by the canvas before
// the children are measured with it.
cmnRect xamlCanvas::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    const cmnMatrix own = xamlTransformUnder(renderTransform(), transform);
    return bounds_ = childLocalBounds(own, clippedBounds(own, clip));
}

// Works on device bounds throughout and takes no transform, so it presupposes that transforms have
// already been moved into the tree.
cmnRect xamlCanvas::updateBounds(const cmnRect& clip) {
    cmnRect inside = clip;
    if (this->clip())
        cmnRectIntersect(&inside, this->clip()->deviceBounds());
    if (opacityMask())
        cmnRectIntersect(&inside, opacityMask()->deviceBounds());
    cmnRect all = cmnRectEmpty;
    for (xamlElement* child = firstChild(); child; child = child->nextSibling()) {
        const cmnRect bounds = child->updateBounds(inside);
        // An empty rectangle can still have a position, which must not stretch the union.
        if (!cmnRectIsEmpty(bounds))
            all = cmnRectUnion(all, bounds);
    }
    return bounds_ = cmnRectIntersectTo(all, inside);
}

void xamlCanvas::applyTransform(const cmnMatrix& matrix) {
    // With a render transform that doubles and a matrix that shifts by 10, a child's x = 5 becomes
    // 20. The result goes to the children and to the canvas's own properties alike.
    const cmnMatrix own = xamlTransformUnder(renderTransform(), matrix);
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->applyTransform(own);
    transformVisual(own);
    // The transform is now in the children; if it were kept, the next pass would apply it again.
    setRenderTransform(nullptr);
}

bool xamlCanvas::isInvisible(const cmnMatrix& transform) const {
    return !firstChild() || xamlElement::isInvisible(transform);
}

void xamlCanvas::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                      pntBitmap& target) {
    // Rounded outwards, so that pixels covered in part are kept: 10.2 to 20.7 becomes 10 to 21.
    // The bounds must have been computed before.
    const cmnRectInt wanted = cmnRectIntersectTo(cmnRectRoundOut(deviceBounds()), rect);
    if (!firstChild() || cmnRectIsEmpty(wanted))
        return;
    const AddingScope adding(walker, isAnchored());
    // May narrow the rectangle further, even to nothing, so what follows uses clip.rect() instead
    // of `wanted`. The clip holds until the function returns.
    const xamlClipScope clip(*this, walker, target, wanted);
    if (cmnRectIsEmpty(clip.rect()))
        return;
    if (opacity() == 1.0f && !opacityMask())
        xamlDrawChildren(*this, clip.rect(), walker, coverage, target);
    else
        drawGroup(clip.rect(), walker, coverage, target);
}

// Lets the children cover each other first and applies the opacity once. Two opaque children at
// 0.5, painted one by one, would cover 0.5 + 0.5 * 0.5 = 0.75 where they overlap; as a group they
// cover 0.5.
void xamlCanvas::drawGroup(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                           pntBitmap& target) {
    // An opacity mask is drawn as alpha alone.
    const pntFormat_t& format =
        target.format->hasAlpha() ? *target.format : walker.colors.workAlphaFormatTagged;
    pntBitmapFeral covered(*walker.maskFormat, xamlAlignLeft(rect, target));
    covered.alloc();
    // The children add to this bitmap, so it has to begin empty.
    covered.clear();
    xamlScratchBitmap content(format, rect, walker);
    {
        // Inside the group children must add even if the canvas itself carves: taking coverage out
        // of an empty bitmap would leave nothing to paint. The block ends before the merge below,
        // which needs the outer flag again.
        const AddingScope adding(walker, true);
        xamlDrawChildren(*this, rect, walker, &covered, content);
    }
    cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(rect));
    std::optional<xamlScratchBitmap> mask;
    if (opacityMask()) {
        // Has the rectangle of `covered`, which can differ from `rect` after the alignment, so the
        // two bitmaps match.
        mask.emplace(walker.colors.alphaFormat, covered.rect(), walker);
        opacityMask()->drawAsMask(rect, walker, &covered, *mask);
    }
    target.fillTexture(covered, content, rect, opacity(), mask ? &*mask : nullptr);
    // The group enters the caller's coverage as a whole and after painting; a caller that keeps
    // none passes null.
    if (coverage)
        xamlMergeCoverage(*this, covered, rect, walker, *coverage);
}

bool xamlCanvas::writeAttributes(xamlStWrite& walker) try {
    xmlAttributes attributes;
    xamlPropertyWriter out(walker, attributes);
    // Resources come first, as the properties and children after them may refer to its entries.
    out.addElement(u"Resources", resources.get());
    addVisual(out);
    if (aliased)
        attributes.add(u"RenderOptions.EdgeMode", nullptr, u"Aliased");
    // The attributes must be complete by now, which is why the edge mode is added above.
    if (!out.begin(u"Canvas"))
        return false;
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        if (!child->writeAttributes(walker))
            return false;
    return walker.writer.endElement(u"Canvas", walker.xps());
} catch (const std::exception&) {
    // Exceptions count as a failed write, just like a false from a child; the element may then be
    // left open in the output.
    return false;
}

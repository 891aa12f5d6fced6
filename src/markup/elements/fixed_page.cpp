/*
 * Reads, copies, measures, draws and writes the root of a page's tree. Parse gathers the
 * attributes in a record by way of a table, then builds a page that has neither children nor
 * resources yet. The other methods hand their work down to the children in sibling order, and
 * several treat the page's own dictionary according to whether it is shared. localBounds and
 * updateBounds set bounds_, applyTransform moves it along with the children, and draw clips to it,
 * so bounds have to be computed before anything is drawn.
 */
#include "markup/elements/fixed_page.h"

#include <cmath>

#include "config/config.h"
#include "foundation/xml_writer.h"
#include "markup/elements/container.h"
#include "markup/optimize.h"
#include "tree/attributes.h"

namespace {

struct PageRecord {
    float width = 0;
    float height = 0;
    cmnRect contentBox;
    cmnRect bleedBox;
    std::u16string_view language;
};

// The bit of an attribute is 1 shifted by the place of its row in kRows: ContentBox is row 2, so
// 4, and BleedBox row 3, so 8. Whoever moves rows has to change these too.
enum : uint32_t { kContentBoxSeen = 4, kBleedBoxSeen = 8 };
// "Name" has neither a field nor a parser, so nothing of it reaches the record.
constexpr xmlAttributeRow kRows[] = {
    xamlRow<&PageRecord::width, xamlAttribute_t::ParseGEOne>(u"Width", xmlNsNone, xmlRequired),
    xamlRow<&PageRecord::height, xamlAttribute_t::ParseGEOne>(u"Height", xmlNsNone, xmlRequired),
    xamlRow<&PageRecord::contentBox, xamlAttribute_t::ParseBox>(u"ContentBox"),
    xamlRow<&PageRecord::bleedBox, xamlAttribute_t::ParseBox>(u"BleedBox"),
    xamlRow<&PageRecord::language, xamlAttribute_t::ParseLang>(u"lang", xmlNsXml, xmlRequired),
    {u"Name", xmlNsNone, 0, nullptr},
};
constexpr xamlAttributes_t kSchema(kRows);

// Boxes are written as corner and size: edges that lie on the page's may miss them by so much.
constexpr float kRounding = 0.01f;

// The tolerance is absolute. From 1 upwards neighbouring floats lie at least FLT_EPSILON apart, so
// an edge at 816 has to match exactly.
bool isEqual(const cmnRect& a, const cmnRect& b) {
    const auto near = [](float x, float y) { return std::fabs(x - y) < FLT_EPSILON; };
    return near(a.x0, b.x0) && near(a.y0, b.y0) && near(a.x1, b.x1) && near(a.y1, b.y1);
}

}  // namespace

// bleedBox is initialised from contentBox, which works because the class declares contentBox
// first.
xamlFixedPage::xamlFixedPage(float width, float height)
    : xamlParent(xamlKindFixedPage),
      width(width),
      height(height),
      contentBox{0, 0, width, height},
      bleedBox(contentBox),
      language(u"en-US") {}

// The base is made from the kind, not from the other page, so the children have to be added one by
// one here.
xamlFixedPage::xamlFixedPage(const xamlFixedPage& other)
    : xamlParent(xamlKindFixedPage),
      width(other.width),
      height(other.height),
      contentBox(other.contentBox),
      bleedBox(other.bleedBox),
      language(other.language),
      allowance(other.allowance) {
    xamlStClone walker;
    resources = xamlCloneDictionary(other.resources, walker);
    // The dictionary is cloned and its scope opened before the children are, so that their
    // references can be led to the new resources.
    const xamlScope scope(walker, resources.get());
    for (xamlElement* child = other.firstChild(); child; child = child->nextSibling())
        appendChild(xamlClone(*child, walker));
}

cmnRef<xamlFixedPage> xamlFixedPage::Parse(xamlStParse& walker, const xmlAttributes& attributes) {
    constexpr const char* location = "xamlFixedPage::xamlFixedPage";
    PageRecord record;
    uint32_t seen = 0;
    if (!kSchema.parse(walker, attributes, &record, &seen))
        throw cmnException(location, "Parse failure; uri: %ls", walker.part.name());
    auto page = cmnMake<xamlFixedPage>(record.width, record.height);
    page->language = record.language;
    const cmnRect whole = page->contentBox;
    if (seen & kContentBoxSeen) {
        const cmnRect& box = record.contentBox;
        // The box may reach past the page by kRounding and is then cut back to it: on a page 816
        // wide a right edge at 816.005 becomes 816, while one at 816.02 is an error.
        if (!cmnRectHolds(cmnRectInflate(whole, kRounding), box)) {
            cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow, location,
                             "%ls[%u]: Invalid content box; box: (%g, %g, %g, %g)",
                             walker.part.name(), walker.line(), box.x0, box.y0, cmnRectWidth(box),
                             cmnRectHeight(box));
        }
        page->contentBox = cmnRectIntersectTo(box, whole);
    }
    // A bleed box that does not hold the page is ignored without an error, and the whole page from
    // the constructor stays. One that misses an edge by no more than kRounding is widened: a left
    // edge at 0.005 becomes 0.
    if (seen & kBleedBoxSeen && cmnRectHolds(cmnRectInflate(record.bleedBox, kRounding), whole))
        page->bleedBox = cmnRectUnion(record.bleedBox, whole);
    return page;
}

// The children come first, since the dictionary can tell what is unused only once their uses are
// in the set. A shared dictionary is left as it is.
void xamlFixedPage::trackResources(xamlTrackSet& used) {
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->trackResources(used);
    if (resources && !resources->isShared())
        resources->trackResources(used);
}

// Stops at the first child that fails; what was counted and listed until then stays so.
bool xamlFixedPage::collectPendingParts(std::vector<opcPart*>& parts) {
    xamlCollectDictionary(resources, parts);
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        if (!child->collectPendingParts(parts))
            return false;
    return true;
}

void xamlFixedPage::collectParts(xamlStWrite& walker) {
    if (resources)
        resources->collectParts(walker);
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->collectParts(walker);
}

cmnRect xamlFixedPage::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    xamlPrivatizeVisuals(*this);
    return bounds_ = childLocalBounds(transform, clip);
}

// Only joins the bounds that the children already have, without having them computed again.
// Without children, or with empty ones only, the result is cmnRectEmpty.
cmnRect xamlFixedPage::updateBounds(const cmnRect&) {
    cmnRect all = cmnRectEmpty;
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        if (!cmnRectIsEmpty(child->deviceBounds()))
            all = cmnRectUnion(all, child->deviceBounds());
    return bounds_ = all;
}

// The page keeps no matrix of its own: the children take it over, and bounds_ has to follow or
// draw would clip to the old place.
void xamlFixedPage::applyTransform(const cmnMatrix& matrix) {
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->applyTransform(matrix);
    if (!matrix.identity && !cmnRectIsEmpty(bounds_))
        matrix.transformRect(&bounds_);
}

void xamlFixedPage::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                         pntBitmap& target) {
    // Rounding out keeps pixels that are covered in part: bounds from 10.2 to 20.7 give the pixels
    // from 10 to 21.
    xamlDrawChildren(*this, cmnRectIntersectTo(cmnRectRoundOut(bounds_), rect), walker, coverage,
                     target);
}

bool xamlFixedPage::writeAttributes(xamlStWrite& walker) try {
    constexpr std::u16string_view name = u"FixedPage";
    xmlAttributes attributes;
    std::vector<const xmlNamespace*> declared{walker.xps(), walker.key()};
    const xmlPrefix ignorable = xmlPrefixFor(xmlNsPrivateXps);
    // Readers that do not know the private namespace may skip its markup only if its prefix is
    // listed as ignorable. The attribute that says so belongs to the compatibility namespace,
    // which is therefore declared as well.
    if (walker.configuration && walker.configuration->rutResourceLastRefEnabled()) {
        const xmlNamespace* compatibility = walker.namespaces.byId(xmlNsCompatibility);
        declared.push_back(compatibility);
        declared.push_back(walker.namespaces.byId(xmlNsPrivateXps));
        attributes.add(u"Ignorable", compatibility, ignorable.text);
    }
    xamlAttribute_t::writeFloat(attributes, u"Width", width);
    xamlAttribute_t::writeFloat(attributes, u"Height", height);
    // Boxes equal to the page are left out, as the constructor gives the same ones when the page
    // is read again.
    const cmnRect whole{0, 0, width, height};
    if (!isEqual(contentBox, whole))
        xamlAttribute_t::writeBox(attributes, u"ContentBox", contentBox);
    if (!isEqual(bleedBox, whole))
        xamlAttribute_t::writeBox(attributes, u"BleedBox", bleedBox);
    if (!language.empty())
        attributes.add(u"lang", walker.namespaces.byId(xmlNsXml), language);

    xmlWriter& writer = walker.writer;
    if (!writer.beginElement(name, walker.xps(), &attributes, declared))
        return false;
    // The resources are written ahead of the children, which refer to them.
    if (resources) {
        constexpr std::u16string_view property = u"FixedPage.Resources";
        if (!writer.beginElement(property, walker.xps()) || !resources->writeAttributes(walker) ||
            !writer.endElement(property, walker.xps()))
            return false;
    }
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        if (!child->writeAttributes(walker))
            return false;
    return writer.endElement(name, walker.xps());
} catch (const std::exception&) {
    return false;
}

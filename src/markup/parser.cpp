// Reading page markup. The grammar is a table of the elements: which class each belongs to, and
// what classes it takes as content. An element's state is its row, and equals the kind of its node.
//
// Every open element has a frame with the node being built. When the element ends, the node goes to
// the frame around it: a visual to its parent, a resource to its dictionary, the value of a
// property element ("Path.Fill") first there, and at that one's end to the owner. A frame counts
// the references to its node, so that whatever fails leaves nothing behind.

#include <array>

#include "foundation/attempt.h"
#include "foundation/xml_reader.h"
#include "geometry/path_data.h"
#include "markup/brushes/image.h"
#include "markup/brushes/linear.h"
#include "markup/brushes/radial.h"
#include "markup/brushes/solid.h"
#include "markup/brushes/visual.h"
#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/glyphs.h"
#include "markup/extent.h"
#include "markup/factory.h"
#include "markup/path/path.h"
#include "markup/stack_room.h"
#include "package/markup_compatibility.h"
#include "package/package.h"
#include "tree/attributes.h"

namespace {

// The values are bits, so that a row can take several classes as content and one test with &
// decides. Root has no bit and therefore fits into no element. No row takes Property as content,
// so property elements get in only through the check of their owner.
enum Class : uint16_t {
    Root = 0,
    Visual = 0x1,  // canvases, paths and glyph runs
    Brush = 0x2,
    Matrix = 0x4,
    Geometry = 0x8,
    Dictionary = 0x10,
    Figure = 0x20,
    Segment = 0x40,
    Stop = 0x80,
    Property = 0x100,  // accepted by its owner alone
    // What a dictionary may hold. Dictionaries are not among it, so they cannot be nested
    // directly.
    Resource = Visual | Brush | Matrix | Geometry,
};

// What a property element sets.
enum class Target : uint8_t {
    None,
    Resources,
    Transform,
    Clip,
    Mask,
    Fill,
    Stroke,
    Data,
    Visual,
    Stops,
};

// One row of the grammar. The defaults let plain elements leave out what only property elements
// need.
struct Element {
    std::u16string_view name;
    uint16_t belongs;      // Class
    uint16_t content = 0;  // Class, any of them
    uint8_t owner = 0;     // of a property element
    Target target = Target::None;
};

// The owner is the number of the owner's row, such as 7 for Path. The content is the class of the
// value that the property takes.
constexpr Element property(std::u16string_view name, uint8_t owner, Target target,
                           uint16_t content) {
    return {name, Property, content, owner, target};
}

// Numbers of rows in the table below. The four segments must stay together and in this order,
// since beginContent subtracts the first one to pick the kind of segment.
enum : uint32_t {
    kArcSegment = 17,
    kPolyBezierSegment = 18,
    kPolyLineSegment = 19,
    kPolyQuadraticBezierSegment = 20,
    kElementCount = 41,
};

// The place of a row is its state and the kind of its node, and owners refer to rows by number. A
// row put in the middle shifts all that follow, so owners, the constants above and the kinds have
// to move with it.
constexpr Element kElements[kElementCount] = {
    {u"FixedPage", Root, Visual},
    property(u"FixedPage.Resources", 0, Target::Resources, Dictionary),
    {u"Canvas", Visual, Visual},
    property(u"Canvas.Resources", 2, Target::Resources, Dictionary),
    property(u"Canvas.RenderTransform", 2, Target::Transform, Matrix),
    property(u"Canvas.Clip", 2, Target::Clip, Geometry),
    property(u"Canvas.OpacityMask", 2, Target::Mask, Brush),
    {u"Path", Visual},
    property(u"Path.RenderTransform", 7, Target::Transform, Matrix),
    property(u"Path.Clip", 7, Target::Clip, Geometry),
    property(u"Path.OpacityMask", 7, Target::Mask, Brush),
    property(u"Path.Fill", 7, Target::Fill, Brush),
    property(u"Path.Stroke", 7, Target::Stroke, Brush),
    property(u"Path.Data", 7, Target::Data, Geometry),
    {u"PathGeometry", Geometry, Figure},
    property(u"PathGeometry.Transform", 14, Target::Transform, Matrix),
    {u"PathFigure", Figure, Segment},
    {u"ArcSegment", Segment},
    {u"PolyBezierSegment", Segment},
    {u"PolyLineSegment", Segment},
    {u"PolyQuadraticBezierSegment", Segment},
    {u"Glyphs", Visual},
    property(u"Glyphs.RenderTransform", 21, Target::Transform, Matrix),
    property(u"Glyphs.Clip", 21, Target::Clip, Geometry),
    property(u"Glyphs.OpacityMask", 21, Target::Mask, Brush),
    property(u"Glyphs.Fill", 21, Target::Fill, Brush),
    {u"SolidColorBrush", Brush},
    {u"ImageBrush", Brush},
    property(u"ImageBrush.Transform", 27, Target::Transform, Matrix),
    {u"VisualBrush", Brush},
    property(u"VisualBrush.Transform", 29, Target::Transform, Matrix),
    property(u"VisualBrush.Visual", 29, Target::Visual, Visual),
    {u"LinearGradientBrush", Brush},
    property(u"LinearGradientBrush.Transform", 32, Target::Transform, Matrix),
    property(u"LinearGradientBrush.GradientStops", 32, Target::Stops, Stop),
    {u"RadialGradientBrush", Brush},
    property(u"RadialGradientBrush.Transform", 35, Target::Transform, Matrix),
    property(u"RadialGradientBrush.GradientStops", 35, Target::Stops, Stop),
    {u"GradientStop", Stop},
    {u"MatrixTransform", Matrix},
    {u"ResourceDictionary", Dictionary, Resource},
};

// Elements with neither content nor property elements.
constexpr bool isLeaf(uint32_t state) {
    // Content alone does not decide: Path takes none, but owns property elements such as Path.Fill
    // and so is no leaf.
    for (const Element& element : kElements)
        if (element.belongs == Property && element.owner == state)
            return false;
    return kElements[state].content == 0;
}
// Worked out at compile time, so that beginElement needs one lookup instead of a search through
// the table.
constexpr std::array<bool, kElementCount> kIsLeaf = [] {
    std::array<bool, kElementCount> leaf{};
    for (uint32_t i = 0; i < kElementCount; ++i)
        leaf[i] = isLeaf(i);
    return leaf;
}();

// Answers kElementCount for an unknown name. Callers must test for that before they use the result
// as an index.
uint32_t stateOf(std::u16string_view name) {
    uint32_t state = 0;
    while (state < kElementCount && kElements[state].name != name)
        ++state;
    return state;
}

// Only for the page and canvases, the two owners of a Resources property in the table. Anything
// else would be cast to a canvas.
xamlUse<xamlResourceDictionary>& resourcesOf(xamlNode& owner) {
    return owner.kind() == xamlKindFixedPage ? static_cast<xamlFixedPage&>(owner).resources
                                             : static_cast<xamlCanvas&>(owner).resources;
}

// Tells whether the owner has a value for the property, be it from an earlier property element or
// from an attribute, which was read when the owner began. The casts rely on the table: a target is
// asked only of the owner that its row names.
bool has(xamlNode& owner, Target target) {
    switch (target) {
        case Target::Resources:
            return bool{resourcesOf(owner)};
        case Target::Transform:
            return owner.renderTransform();
        case Target::Clip:
            return static_cast<xamlElement&>(owner).clip();
        case Target::Mask:
            return bool{static_cast<xamlElement&>(owner).brushes()[xamlRoleMask]};
        case Target::Fill:
            return bool{static_cast<xamlElement&>(owner).brushes()[xamlRoleFill]};
        case Target::Stroke:
            return bool{static_cast<xamlElement&>(owner).brushes()[xamlRoleStroke]};
        case Target::Data:
            return bool{static_cast<xamlPath&>(owner).data};
        case Target::Visual:
            return bool{static_cast<xamlVisualBrush&>(owner).visual};
        case Target::Stops:
            return !static_cast<xamlGradientBrush&>(owner).stops().empty();
        case Target::None:
            break;
    }
    return false;
}

// The setters belong to different classes, so the kind picks the cast. What reaches the default is
// a canvas, path or glyph run, the other owners of a transform in the table.
void setTransform(xamlNode& owner, cmnRef<xamlMatrix> transform) {
    switch (owner.kind()) {
        case xamlKindGeometry:
            static_cast<xamlGeometry&>(owner).transform = std::move(transform);
            break;
        case xamlKindImageBrush:
        case xamlKindVisualBrush:
            static_cast<xamlTiledBrush&>(owner).setRenderTransform(std::move(transform));
            break;
        case xamlKindLinearGradientBrush:
        case xamlKindRadialGradientBrush:
            static_cast<xamlGradientBrush&>(owner).setRenderTransform(std::move(transform));
            break;
        default:
            static_cast<xamlElement&>(owner).setRenderTransform(std::move(transform));
    }
}

// The grammar has made sure that the value is of the property's class.
void set(xamlNode& owner, Target target, cmnRef<xamlNode> value) {
    // Moves the value out, so it can be called once only.
    const auto setBrush = [&](xamlBrushRole role) {
        static_cast<xamlElement&>(owner).brushes()[role] = xamlAs<xamlBrush>(std::move(value));
    };
    switch (target) {
        case Target::Resources:
            resourcesOf(owner) = xamlAs<xamlResourceDictionary>(std::move(value));
            break;
        case Target::Transform:
            setTransform(owner, xamlAs<xamlMatrix>(std::move(value)));
            break;
        case Target::Clip:
            static_cast<xamlElement&>(owner).setClip(xamlAs<xamlGeometry>(std::move(value)));
            break;
        case Target::Mask:
            setBrush(xamlRoleMask);
            break;
        case Target::Fill:
            setBrush(xamlRoleFill);
            break;
        case Target::Stroke:
            setBrush(xamlRoleStroke);
            break;
        case Target::Data:
            static_cast<xamlPath&>(owner).data = xamlAs<xamlGeometry>(std::move(value));
            break;
        case Target::Visual:
            static_cast<xamlVisualBrush&>(owner).visual = xamlAs<xamlElement>(std::move(value));
            break;
        // Stops have no node to set; endProperty gives them to the brush itself.
        case Target::Stops:
        case Target::None:
            break;
    }
}

// Receives the attributes of a dictionary element. Source stays null when the attribute is absent,
// which makes it a local dictionary.
struct DictionaryRecord {
    cmnRef<xamlResourceDictionary> source;
};
constexpr xmlAttributeRow kDictionaryRows[] = {
    xamlRow<&DictionaryRecord::source, xamlResourceDictionary::ParseDictUri>(u"Source"),
};
constexpr xamlAttributes_t kDictionarySchema(kDictionaryRows);

// Every use of a resource is walked for its parts now, and copied by the passes later.
class Walker final : public xamlStParse {
  public:
    using xamlStParse::xamlStParse;

    // Bytes are promised only in a page, and not for a dictionary, which is used as it is. The
    // nodes are charged in any case, as a resource with many nodes costs its size again at every
    // use, even when the markup that uses it is short.
    void countUse(xamlNode& resource) override {
        const xamlExtent extent = measure(resource);
        if (pageMode && resource.kind() != xamlKindDictionary)
            cmnMeter::promise(extent.bytes);
        cmnMeter::charge(cmnCost::use, extent.nodes);
    }

    // Also serves isWithinLimits, which measures finished nodes.
    xamlMeasure measure;
};

// Builds the tree from the reader's calls. Each start of an element that is accepted pushes one
// frame, even for figures and stops, which have no node, so that each end can pop exactly one. The
// exception is a page read for its header, which stops before a frame is made.
class Parser final : public xmlConsumer {
  public:
    // Without a page part the root is a dictionary, which belongs to the part.
    Parser(xmlReader& reader, opcPart& part, xamlDictionaryPart* dictionaryPart, bool headerOnly)
        : walker_(part, reader, dictionaryPart == nullptr),
          dictionaryPart_(dictionaryPart),
          headerOnly_(headerOnly) {}

    // The root, or null after an event.
    cmnRef<xamlNode> parse(const char* missingRoot, const char* location);

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations declarations,
                          const xmlAttributes& attributes, void* context) override;
    uint32_t endElement(const xmlName_t& name, void* context) override;

  private:
    struct Frame {
        // Row in kElements.
        uint32_t state;
        // What is being built; the value of a property element; null for figures and stops.
        cmnRef<xamlNode> node;
    };

    // Every format has to begin with a place for the part's name and one for the line, which are
    // put before the given arguments. Returns xmlFail, so that a caller can report and fail in one
    // statement.
    template <class... Args>
    uint32_t refuse(const char* location, const char* format, const Args&... args) const {
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, location, format,
                         walker_.part.name(), walker_.line(), args...);
        return xmlFail;
    }
    template <class... Args>
    uint32_t refuseStart(const char* format, const Args&... args) const {
        return refuse("xamlFactory::beginElement", format, args...);
    }
    template <class... Args>
    uint32_t refuseEnd(const char* format, const Args&... args) const {
        return refuse("xamlFactory::endElement", format, args...);
    }

    uint32_t beginRoot(const xmlName_t& name, const xmlAttributes& attributes);
    uint32_t beginProperty(uint32_t state, const xmlAttributes& attributes);
    uint32_t beginContent(uint32_t state, const xmlAttributes& attributes);
    cmnRef<xamlNode> makeNode(uint32_t state, const xmlAttributes& attributes, bool asResource);
    cmnRef<xamlNode> makeDictionary(const xmlAttributes& attributes);
    uint32_t end(Frame& frame);
    uint32_t endProperty(Frame& frame);
    uint32_t handOver(Frame& frame);
    bool isWithinLimits(xamlNode& node);

    // Carries what outlives a single element: the scopes of resources and the figures of the
    // geometry being read.
    Walker walker_;
    // Null while a page is read.
    xamlDictionaryPart* const dictionaryPart_;
    const bool headerOnly_;
    const xamlStackRoom stack_;
    // Innermost last. Empty before the root begins and again after it has ended.
    std::vector<Frame> frames_;
    cmnRef<xamlNode> root_;  // once it has ended
    // One list is enough: a GradientStops element takes only stops, and these are leaves, so no
    // second list can begin before the first has ended.
    xamlGradientStops stops_;
};

cmnRef<xamlNode> Parser::parse(const char* missingRoot, const char* location) try {
    // The filter stands between the reader and this object and passes on the elements with the
    // listed namespaces known to it.
    opcMarkup filter(walker_.part, {xmlNsXml, xmlNsXps, xmlNsResourceKey, xmlNsCompatibility},
                     *this, nullptr);
    if (walker_.reader.parse(filter) == xmlParseFailed)
        return nullptr;
    // The reader did not fail, yet no root was finished, so nothing has reported the missing root
    // so far.
    if (!root_)
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, location, missingRoot,
                         walker_.part.name());
    // A member is not moved by a plain return; without the move the parser would keep a second
    // reference.
    return std::move(root_);
} catch (const std::exception& failure) {
    // Turns the exception into an event, so callers see null and never an exception from here.
    cmnCaught(location, failure, cmnAboutMarkup);
    return nullptr;
}

uint32_t Parser::beginElement(const xmlName_t& name, xmlDeclarations,
                              const xmlAttributes& attributes, void*) try {
    if (name.nsId() != xmlNsXps) {
        return refuseStart("%ls[%u]: Unrecognized namespace for element; ns: %ls, nm: %ls",
                           name.nsUri(), name.text);
    }
    // Also true after the root has ended; beginRoot then refuses a second one.
    if (frames_.empty())
        return beginRoot(name, attributes);
    const uint32_t above = frames_.back().state;
    const Element& parent = kElements[above];
    // Asked before the name is looked up, so that anything within a leaf gets the message about
    // the parent, even an unknown name.
    if (kIsLeaf[above]) {
        return refuseStart("%ls[%u]: %ls cannot have a subelement; nm: %ls", parent.name,
                           name.text);
    }
    const uint32_t state = stateOf(name.text);
    // A property element must stand directly in its owner: Path.Fill, row 11, is accepted only
    // when the frame above is row 7. Under any other element it falls through to the content check
    // below, which refuses it.
    if (state < kElementCount && kElements[state].belongs == Property &&
        kElements[state].owner == above)
        return beginProperty(state, attributes);
    // In a page, a dictionary has a part only when it came from Source. It belongs to that part,
    // and entries added here would show up at its other users. While a dictionary part is read its
    // own root has a part as well, hence the test for page mode.
    if (parent.belongs == Dictionary && walker_.pageMode &&
        static_cast<xamlResourceDictionary&>(*frames_.back().node).part()) {
        return refuseStart("%ls[%u]: Cannot add local resources to a remote dictionary reference");
    }
    // The unknown name has to be tested first, as kElementCount is no valid index.
    if (state == kElementCount || !(kElements[state].belongs & parent.content))
        return refuseStart("%ls[%u]: Unexpected element; nm: %ls", name.text);
    return beginContent(state, attributes);
} catch (const cmnException&) {
    return xmlFail;  // with its event
}

uint32_t Parser::beginRoot(const xmlName_t& name, const xmlAttributes& attributes) {
    // Works as a row and as a kind, since the two are equal.
    const uint32_t expected = walker_.pageMode ? xamlKindFixedPage : xamlKindDictionary;
    if (root_ || name.text != kElements[expected].name)
        return refuseStart("%ls[%u]: Unexpected element; nm: %ls", name.text);
    if (walker_.pageMode) {
        cmnRef<xamlFixedPage> page = xamlFixedPage::Parse(walker_, attributes);
        // The attributes of the page are all that is wanted. The page becomes the root at once,
        // without a frame, and its content is not read.
        if (headerOnly_) {
            root_ = std::move(page);
            return xmlStop;
        }
        frames_.push_back({expected, std::move(page)});
        return xmlContinue;
    }
    if (!attributes.empty())
        return refuseStart("%ls[%u]: Unexpected element attributes; nm: %ls", name.text);
    auto dictionary = cmnMake<xamlResourceDictionary>(dictionaryPart_);
    // From here on an entry can refer to those before it. Nothing pops this scope; it lasts as
    // long as the walker.
    walker_.pushScope(*dictionary);
    frames_.push_back({expected, std::move(dictionary)});
    return xmlContinue;
}

uint32_t Parser::beginProperty(uint32_t state, const xmlAttributes& attributes) {
    const Element& element = kElements[state];
    // The value is set when the property element ends, so a second element of the same name is
    // caught here, and so is one that repeats an attribute.
    if (has(*frames_.back().node, element.target)) {
        return refuseStart("%ls[%u]: %ls already contains %ls property",
                           kElements[element.owner].name, element.name);
    }
    if (!attributes.empty())
        return refuseStart("%ls[%u]: Unexpected element attributes; nm: %ls", element.name);
    if (element.target == Target::Stops)
        stops_.clear();
    // The node stays null until the content ends and handOver puts it here.
    frames_.push_back({state, nullptr});
    return xmlContinue;
}

uint32_t Parser::beginContent(uint32_t state, const xmlAttributes& attributes) {
    // Counts all open elements, property elements included, and comes before anything is built for
    // the new one.
    if (frames_.size() >= stack_.depth())  // what is built must be measured and freed
        return refuseStart("%ls[%u]: Elements are nested too deeply; limit: %u", stack_.depth());
    const Element& element = kElements[state];
    Frame& above = frames_.back();
    const Element& parent = kElements[above.state];
    // The second brush in a Path.Fill is refused here. A list of stops is not affected, as stops
    // leave the node of its frame null.
    if (parent.belongs == Property && above.node)
        return refuseStart("%ls[%u]: %ls takes one element only; nm: %ls", parent.name,
                           element.name);
    cmnMeter::charge(cmnCost::element);
    cmnRef<xamlNode> node;
    switch (element.belongs) {
        case Figure:
            // A shape at this point comes from an attribute. Figures read as elements gather in
            // the walker and reach the geometry only at its end, so a second figure element
            // passes.
            if (!static_cast<xamlGeometry&>(*above.node).shape.empty())
                return refuseStart("%ls[%u]: Geometry already has figure data");
            if (!xamlParseFigure(walker_, attributes))
                return xmlFail;
            break;
        case Segment: {
            // In the order of the rows: PolyLineSegment is 19, and 19 - 17 = 2 gives
            // xamlSegmentLine.
            constexpr xamlSegmentKind kinds[] = {xamlSegmentArc, xamlSegmentBezier, xamlSegmentLine,
                                                 xamlSegmentQuadratic};
            if (!xamlParseSegment(walker_, kinds[state - kArcSegment], attributes))
                return xmlFail;
            break;
        }
        case Stop:
            // Parsed in place. When that fails the whole parse does, so the half-filled stop is
            // not used.
            stops_.emplace_back();
            if (!xamlGradientStop_t::Parse(walker_, attributes, stops_.back()))
                return refuseStart("%ls[%u]: Failed to parse GradientStop");
            break;
        case Dictionary:
            node = makeDictionary(attributes);
            if (!node)
                return xmlFail;
            break;
        default:
            // The last argument tells the node's class whether it is an entry of a dictionary or
            // used where it stands.
            node = makeNode(state, attributes, parent.belongs == Dictionary);
    }
    // May move the frames in memory, so the reference to the one above must not be used after
    // this.
    frames_.push_back({state, std::move(node)});
    return xmlContinue;
}

cmnRef<xamlNode> Parser::makeNode(uint32_t state, const xmlAttributes& attributes,
                                  bool asResource) {
    switch (state) {
        case xamlKindCanvas:
            return xamlCanvas::Parse(walker_, attributes, asResource);
        case xamlKindPath:
            return xamlPath::Parse(walker_, attributes, asResource);
        case xamlKindGlyphs:
            return xamlGlyphs::Parse(walker_, attributes, asResource);
        case xamlKindGeometry:
            return xamlGeometry::Parse(walker_, attributes, asResource);
        case xamlKindSolidColorBrush:
            return xamlSolidColorBrush::Parse(walker_, attributes, asResource);
        case xamlKindImageBrush:
            return xamlImageBrush::Parse(walker_, attributes, asResource);
        case xamlKindVisualBrush:
            return xamlVisualBrush::Parse(walker_, attributes, asResource);
        case xamlKindLinearGradientBrush:
            return xamlLinearGradientBrush::Parse(walker_, attributes, asResource);
        case xamlKindRadialGradientBrush:
            return xamlRadialGradientBrush::Parse(walker_, attributes, asResource);
        // Only MatrixTransform is left. Figures, segments, stops and dictionaries were handled by
        // the caller, and the page's row fits no content.
        default:
            return xamlMatrix::Parse(walker_, attributes, asResource);
    }
}

// Null when the attributes are wrong. The dictionary is in scope until the page or canvas ends.
cmnRef<xamlNode> Parser::makeDictionary(const xmlAttributes& attributes) {
    DictionaryRecord record;
    if (!kDictionarySchema.parse(walker_, attributes, &record))
        return nullptr;
    // A dictionary from another part is charged at each reference, though it is not copied.
    if (record.source)
        walker_.countUse(*record.source);
    // The dictionary of the part itself goes into the tree. A local one is made without a part,
    // and by that beginElement knows that it may take entries.
    cmnRef<xamlResourceDictionary> dictionary =
        record.source ? std::move(record.source) : cmnMake<xamlResourceDictionary>(nullptr);
    // Done at the start, not at the end, so that entries can already refer to earlier ones of the
    // same dictionary.
    walker_.pushScope(*dictionary);
    return dictionary;
}

uint32_t Parser::endElement(const xmlName_t& name, void*) try {
    if (name.nsId() != xmlNsXps) {
        return refuseEnd("%ls(%u): Unexpected namespace for element: ns: %ls, nm: %ls",
                         name.nsUri(), name.text);
    }
    if (frames_.empty())
        return refuseEnd("%ls(%u): Unexpected closing element; nm: %ls", name.text);
    // Taken off the stack first: the functions below expect the element around this one at the
    // back. If they fail, the node is released with this local frame.
    Frame frame = std::move(frames_.back());
    frames_.pop_back();
    const std::u16string_view expected = kElements[frame.state].name;
    if (name.text != expected) {
        return refuseEnd("%ls(%u): Expecting %ls element end, but encountered %ls", expected,
                         name.text);
    }
    return end(frame);
} catch (const cmnException&) {
    return xmlFail;
}

// Finishes an element by its class. Figures, segments and stops have no node to pass on and return
// early; the others go on to handOver.
uint32_t Parser::end(Frame& frame) {
    switch (kElements[frame.state].belongs) {
        case Property:
            return endProperty(frame);
        case Figure:
            xamlEndFigure(walker_);
            return xmlContinue;
        case Segment:
        case Stop:
            return xmlContinue;
        case Geometry:
            // Collects the figures that the walker gathered since the geometry began.
            xamlTakeFigures(walker_, static_cast<xamlGeometry&>(*frame.node));
            break;
        case Brush:
            // Can be told only now, as the stops may come from child elements. Solid, image and
            // visual brushes pass.
            if (xamlIsGradient(frame.node->kind()) &&
                static_cast<xamlGradientBrush&>(*frame.node).stops().empty())
                return refuseEnd("%ls[%u]: Gradient brush has no stops");
            break;
        case Visual:
            // Undoes the push in makeDictionary. An empty Canvas.Resources pushed nothing and
            // leaves the resources null, so pushes and pops stay in pairs.
            if (frame.state == xamlKindCanvas && static_cast<xamlCanvas&>(*frame.node).resources)
                walker_.popScope();
            break;
        default:
            break;
    }
    return handOver(frame);
}

uint32_t Parser::endProperty(Frame& frame) {
    const Element& element = kElements[frame.state];
    // The property's own frame is already off the stack, so the back is its owner.
    xamlNode& owner = *frames_.back().node;
    if (element.target == Target::Stops) {
        static_cast<xamlGradientBrush&>(owner)._allocStops(std::move(stops_));
        // A list that was moved from may hold anything; this makes sure that it is empty.
        stops_.clear();
        return xmlContinue;
    }
    // An empty Resources element is accepted and sets null. All other properties need a value.
    if (!frame.node && element.target != Target::Resources)
        return refuseEnd("%ls[%u]: %ls has no content", element.name);
    set(owner, element.target, std::move(frame.node));
    return xmlContinue;
}

// Gives a finished node to the element around it.
uint32_t Parser::handOver(Frame& frame) {
    // The root has ended. Its check covers the whole tree, as nothing is measured while visuals
    // are put together.
    if (frames_.empty()) {
        if (!isWithinLimits(*frame.node))
            return xmlFail;
        root_ = std::move(frame.node);
        return xmlContinue;
    }
    Frame& above = frames_.back();
    switch (kElements[above.state].belongs) {
        case Property:
            // Kept until the property element ends, when endProperty sets it in the owner.
            above.node = std::move(frame.node);
            return xmlContinue;
        case Dictionary:
            // Checked when it is added rather than with the root, because elements further on can
            // refer to it, and have it measured for each use, long before the root ends.
            if (!isWithinLimits(*frame.node))
                return xmlFail;
            if (static_cast<xamlResourceDictionary&>(*above.node).add(std::move(frame.node)))
                return xmlContinue;
            return refuseEnd(kElements[frame.state].belongs == Visual
                                 ? "%ls(%u): Failed to add resource to dictionary"
                                 : "%ls[%u]: Failed to add resource to dictionary");
        default:
            // Only visuals get here, with a page or canvas above them: these are the only rows
            // that take content and are neither property elements, dictionaries nor parts of a
            // geometry.
            static_cast<xamlParent&>(*above.node)
                .appendChild(xamlAs<xamlElement>(std::move(frame.node)));
            return xmlContinue;
    }
}

// Measures the finished node with what it refers to, as nesting through brushes does not show in
// the number of open frames. Reports the first limit that is exceeded: the fixed depth, then what
// the stack has room for at this brush depth, then the depth of the brushes.
bool Parser::isWithinLimits(xamlNode& node) {
    const xamlExtent extent = walker_.measure(node);
    if (extent.depth > xamlFactory::maxDepth) {
        refuseEnd("%ls[%u]: Elements are nested too deeply; limit: %u",
                  uint32_t{xamlFactory::maxDepth});
    } else if (const uint32_t room = stack_.depth(extent.brushDepth); extent.depth > room) {
        refuseEnd("%ls[%u]: Elements are nested too deeply; limit: %u", room);
    } else if (extent.brushDepth > xamlFactory::maxBrushDepth) {
        refuseEnd("%ls[%u]: Visual brushes are nested too deeply; limit: %u",
                  uint32_t{xamlFactory::maxBrushDepth});
    } else {
        return true;
    }
    return false;
}

}  // namespace

cmnRef<xamlFixedPage> xamlFactory::parseFixedPage(xmlReader& reader, opcPart& page,
                                                  bool headerOnly) {
    // The allowance grows with the stored size of the part. Reading a header does not depend on
    // the size of the page and gets the one for made pages.
    cmnAllowance allowance =
        headerOnly ? cmnAllowance::ofMadePage() : cmnAllowance::ofPage(page.storedSize());
    cmnRef<xamlFixedPage> root;
    {
        // The block ends the meter before the allowance is copied into the page, so that the copy
        // holds what parsing left of it for later passes.
        const cmnMeter meter(allowance);
        root = xamlAs<xamlFixedPage>(
            Parser(reader, page, nullptr, headerOnly)
                .parse("%ls: Missing FixedPage element, or element not closed",
                       "xamlFactory::parseFixedPage"));
    }
    // Null after a failure, which parse has already reported.
    if (root)
        root->allowance = allowance;
    return root;
}

cmnRef<xamlResourceDictionary> xamlFactory::parseResourceDictionary(xmlReader& reader,
                                                                    xamlDictionaryPart& part) {
    // Used for this parse only; unlike a page, the dictionary does not keep it.
    cmnAllowance allowance = cmnAllowance::ofDictionary(part.storedSize());
    const cmnMeter meter(allowance);
    return xamlAs<xamlResourceDictionary>(
        Parser(reader, part, &part, false)
            .parse("%ls: Missing ResourceDictionary element, or element not closed",
                   "xamlFactory::parseResourceDictionary"));
}

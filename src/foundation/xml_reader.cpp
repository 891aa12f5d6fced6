// The document is decoded to UTF-16 into one buffer and taken apart there: a tag, a text or a
// comment is first searched for its end, refilling the buffer as needed, and then parsed in place.
// Names and values are cut out by writing NULs behind them, references are expanded where they
// stand, and what consumers get points into the buffer. Nothing is allocated per element once the
// buffer and the lists have grown.

#include "foundation/xml_reader.h"

#include <algorithm>
#include <cstring>

#include "foundation/failure.h"
#include "foundation/meter.h"
#include "foundation/transcode.h"
#include "foundation/xml_scan.h"

namespace {

// Formats for fail begin with "%ls[%u]", which takes the document's name and line; the caller's
// own arguments follow.
constexpr const char* badNameStart = "%ls[%u]: Invalid starting character for XML name; '%lc'";

// The carriage return is absent because normalizeLineEnds has turned it into a line feed before
// lines are counted.
constexpr bool isLineEnd(char16_t unit) {
    return unit == u'\n' || unit == 0x85 || unit == 0x2028;
}
constexpr bool isSpace(char16_t unit) {
    return unit == u' ' || unit == u'\t' || unit == u'\r' || isLineEnd(unit);
}
// The colon counts as part of a name, so that splitName can take prefix and local name from one
// run of units.
constexpr bool startsName(char16_t unit) {
    return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') || unit == u'_' ||
           unit == u':';
}
constexpr bool continuesName(char16_t unit) {
    return startsName(unit) || (unit >= u'0' && unit <= u'9') || unit == u'-' || unit == u'.';
}

uint32_t countLineEnds(const char16_t* at, const char16_t* end) {
    uint32_t lines = 0;
    for (; at < end; ++at)
        lines += isLineEnd(*at);
    return lines;
}

struct SplitName {
    std::u16string_view prefix;  // before the first colon; without data when there is none
    std::u16string_view local;   // behind the last one
    char16_t* end;
};

// The name that starts at `at`, which startsName.
SplitName splitName(char16_t* at, const char16_t* end) {
    SplitName name{};
    char16_t* local = at;
    char16_t* i = at;
    for (; i < end && continuesName(*i); ++i) {
        if (*i != u':')
            continue;
        // Tests the pointer, not the length: a name that begins with a colon gets an empty prefix
        // that has data, and resolving it fails later.
        if (!name.prefix.data())
            name.prefix = {at, static_cast<size_t>(i - at)};
        // Moves on with each colon, so "a:b:c" gives the prefix "a" and the local name "c".
        local = i + 1;
    }
    name.local = {local, static_cast<size_t>(i - local)};
    name.end = i;
    return name;
}

// Cuts the parts of a name out of the text. The unit behind the name must have been used.
void terminate(const SplitName& name) {
    // The first colon becomes the NUL of the prefix. The local name reaches to name.end and shares
    // the NUL written there.
    if (name.prefix.data())
        const_cast<char16_t*>(name.prefix.data())[name.prefix.size()] = 0;
    *name.end = 0;
}

// The names include the semicolon, so a match also proves that the reference is closed, and no
// entry is the beginning of another.
struct Reference {
    std::u16string_view name;
    char16_t unit;
};
constexpr Reference references[] = {
    {u"amp;", u'&'}, {u"gt;", u'>'}, {u"lt;", u'<'}, {u"quot;", u'"'}, {u"apos;", u'\''}};

// The number of "&#" digits ";" or "&#x" digits ";", whose digits start at `at`. Leaves `at` behind
// the semicolon; false when the form is wrong or the number above 0x10FFFF.
bool numericReference(const char16_t*& at, const char16_t* end, char32_t* value) {
    // Only a small x marks hexadecimal digits; with a capital one no digit is found and the form
    // is refused. The digits themselves may be of either case.
    const bool hexadecimal = at < end && *at == u'x';
    if (hexadecimal)
        ++at;
    const char16_t* const digits = at;
    char32_t number = 0;
    for (; at < end; ++at) {
        uint32_t digit;
        const char16_t lower = cmnLower(*at);
        if (lower >= u'0' && lower <= u'9') {
            digit = lower - u'0';
        } else if (hexadecimal && lower >= u'a' && lower <= u'f') {
            digit = lower - u'a' + 10u;
        } else {
            break;
        }
        // Stops growing once the limit is passed, so a long row of digits cannot overflow: the
        // largest result is 0x10FFFF * 16 + 15, which fits 32 bits. The remaining digits are still
        // read.
        if (number <= 0x10FFFF)
            number = number * (hexadecimal ? 16 : 10) + digit;
    }
    if (at == digits || at == end || *at != u';' || number > 0x10FFFF)
        return false;
    ++at;
    *value = number;
    return true;
}

}  // namespace

// Records an event that begins with the document's name and line. Answers xmlFail.
template <class... Args>
uint32_t xmlReader::fail(cmnEventCode code, const char* location, std::string_view format,
                         const Args&... args) const {
    cmnErrorLog::Add(cmnAboutMarkup, code, cmnRecord, location, format, name(), line_, args...);
    return xmlFail;
}

xmlReader::xmlReader(std::u16string_view name, cmnStream* source, xmlNamespaceTbl& table,
                     uint32_t flags)
    : flags_(flags), name_(name), namespaces_(table), capacity_(8192) {
    // One unit more than capacity_ says, so that buffer_[end_] is an element of the array even
    // when the buffer is full.
    buffer_.reset(cmnAllocArray<char16_t>(capacity_ + 1));
    if (!buffer_)
        throw std::bad_alloc();
    uint32_t encoding;
    if (!cmnEncodingDetect(source, &encoding)) {
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecordAndThrow, "xmlReader::xmlReader",
                         "%ls: File encoding detection failed", this->name());
    }
    // Whatever is not detected as UTF-16 is decoded as UTF-8. The choice is final; an encoding
    // named in the document is checked later but does not change it.
    if (encoding == cmnEncodingUtf16) {
        decoder_ = cmnMake<cmnTranscodeUTF16>(source, cmnRead, 4096u);
    } else {
        decoder_ = cmnMake<cmnTranscodeUTF8>(source, cmnRead, 4096u);
    }
}

xmlReader::~xmlReader() = default;

// For use after parse has answered xmlParsePieceEnd. The state, the open scopes and the unread
// units are kept, so the next parse goes on where the last one ran out.
bool xmlReader::nextPiece() {
    return decoder_->nextSegment();
}

// Runs one step after another until something other than xmlContinue comes back or the document is
// done. A reader that has failed stays failed, and one that is done answers so again.
uint32_t xmlReader::parse(xmlConsumer& consumer, void* context) {
    if (state_ == State::Done)
        return xmlParseDone;
    if (state_ == State::Failed)
        return xmlParseFailed;
    uint32_t result = xmlContinue;
    try {
        // Set on each call, because a later call may bring another consumer.
        consumer.setReader(this);
        // The mark stands before the first piece only; started_ keeps a resumed parse from looking
        // for it again.
        if (!started_ && !decoder_->skipBom()) {
            cmnErrorLog::Add(cmnAboutMarkup, cmnFailed, cmnRecord, "xmlReader::parse",
                             "%ls: Error skipping byteorder mark.", name());
            result = xmlFail;
        }
        started_ = true;
        while (result == xmlContinue && state_ != State::Done)
            result = step(consumer, context);
    } catch (...) {
        // An exception may leave a tag half taken apart in the buffer, so the reader must not go
        // on from there.
        state_ = State::Failed;
        throw;
    }
    if (result == xmlFail)
        state_ = State::Failed;
    // Results of steps go out as results of parse. At the document's end this is xmlContinue,
    // which callers compare with xmlParseDone, so the two values must agree.
    return result;
}

uint32_t xmlReader::step(xmlConsumer& consumer, void* context) {
    switch (state_) {
        case State::Between:
            return between();
        case State::Tag:
            return tag(consumer, context);
        case State::Text:
            return text(consumer, context);
        case State::Comment:
            return comment(consumer, context);
        case State::Section:
            return section(consumer, context);
        // parse handles Done and Failed itself and does not call step in them.
        default:
            return xmlFail;
    }
}

// Finds out what comes next.
uint32_t xmlReader::between() {
    // Scope 0 belongs to the map and each open element adds one, so a count of 1 means that no
    // element is open.
    const bool outside = namespaces_.scopeCount() == 1;
    // Without xmlExact the document ends with its root element and what follows is not examined.
    // With it, reading goes on to the end of the stream.
    if (outside && rootStarted_ && !(flags_ & xmlExact)) {
        state_ = State::Done;
        return xmlContinue;
    }
    // Blanks are dropped here outside the root or when text is skipped. Elsewhere they are part of
    // a text and must reach the consumer.
    if (flags_ & xmlSkipText || outside) {
        for (;;) {
            const char16_t* behind = skipSpace(&buffer_[at_], &buffer_[end_]);
            const uint32_t next = static_cast<uint32_t>(behind - buffer_.get());
            // Remembered until the first markup, because blanks before an XML declaration are an
            // error that shows up only in instruction.
            leadingSpace_ |= !markupSeen_ && next != at_;
            at_ = next;
            if (at_ != end_)
                break;
            // refill may also answer xmlContinue with the state Done, when the stream ends
            // properly behind the root; there is nothing more to look at then.
            if (const uint32_t result = refill(); result != xmlContinue || state_ == State::Done)
                return result;
        }
    }
    // Four units tell "<!--" from the rest. A well-formed document has that many left here, as
    // even "<a/>" and "</a>" do, so running out is an error that refill records.
    if (const uint32_t result = need(4); result != xmlContinue)
        return result;
    const char16_t* const next = &buffer_[at_];
    // How far the unread units have been searched, counted from at_. The steps share it, so it
    // must start anew for each construct.
    scanned_ = 0;
    if (next[0] != u'<') {
        if (outside && flags_ & xmlExact)
            return fail(cmnInvalid, "xmlReader::parse", "%ls[%u]: Text outside the root element");
        state_ = State::Text;
    } else if (next[1] != u'!') {
        state_ = State::Tag;
        scanned_ = 1;
    } else if (next[2] == u'-' && next[3] == u'-') {
        state_ = State::Comment;
        // Steps over "<!--", so that its hyphens are not taken for the beginning of the close.
        at_ += 4;
    } else if (next[2] == u'[' && flags_ & xmlExact && !outside) {
        state_ = State::Section;
    } else {
        // Takes everything else that begins with "<!": a document type declaration, and a CDATA
        // section outside the root or without xmlExact.
        return fail(cmnInvalid, "xmlReader::parse",
                    "%ls[%u]: Comment parse error; sig: '%lc%lc%lc%lc'", next[0], next[1], next[2],
                    next[3]);
    }
    return xmlContinue;
}

uint32_t xmlReader::tag(xmlConsumer& consumer, void* context) {
    for (;;) {
        // Taken anew in each round, since refill may move or replace the buffer. What must survive
        // is kept as the offset scanned_ and the open quote in quote_.
        char16_t* const begin = &buffer_[at_];
        char16_t* const end = &buffer_[end_];
        char16_t* hit = begin + scanned_;
        while (hit < end) {
            // Inside quotes the search is for the closing quote alone, so the first '>' in <a
            // b='>'> does not end the tag.
            hit = quote_ ? xmlFindAny(hit, end, quote_) : xmlFindAny(hit, end, u'>', u'"', u'\'');
            if (hit == end || *hit == u'>')
                break;
            quote_ = quote_ ? 0 : *hit;
            ++hit;
        }
        if (hit < end) {
            // The position and the state move on before the callbacks, so when a consumer stops
            // the parse, the next call begins behind this tag. The tag's units stay in place,
            // because nothing refills until the handler has returned.
            at_ += static_cast<uint32_t>(hit - begin) + 1;
            state_ = State::Between;
            uint32_t result;
            if (begin[1] == u'/') {
                result = endTag(begin + 2, hit, consumer, context);
            } else if (begin[1] == u'?') {
                result = instruction(begin + 2, hit, consumer, context);
            } else {
                result = startTag(begin + 1, hit, consumer, context);
            }
            // Set after the handler, because instruction must still see whether it is the first
            // markup.
            markupSeen_ = true;
            return result;
        }
        scanned_ = static_cast<uint32_t>(end - begin);
        if (const uint32_t result = refill(); result != xmlContinue)
            return result;
    }
}

uint32_t xmlReader::startTag(char16_t* begin, char16_t* end, xmlConsumer& consumer, void* context) {
    const bool empty = end > begin && end[-1] == u'/';
    if (empty)
        --end;
    // The count includes scope 0, so maxDepth elements may be open at once and one more is
    // refused.
    if (namespaces_.scopeCount() > maxDepth) {
        return fail(cmnInvalid, "xmlReader::parse", "%ls[%u]: Elements nested too deeply; max: %u",
                    maxDepth);
    }
    if (isBehindRoot())
        return fail(cmnInvalid, "xmlReader::parse", "%ls[%u]: Element behind the root element");
    // Opened before the tag is parsed, because parseAttribute puts the tag's declarations into the
    // innermost scope.
    namespaces_.scopePush();
    if (!parseElement(begin, end))
        return xmlFail;
    // With xmlExact, open_ holds one name for each open element. An empty element has no end tag
    // to compare and is left out.
    if (flags_ & xmlExact && !empty)
        open_.push_back(qualifiedName());
    uint32_t result =
        consumer.beginElement(element_, {declared_.data(), declared_.size()}, attributes_, context);
    if (result == xmlFail)
        return xmlFail;
    rootStarted_ = true;
    if (empty) {
        // After xmlStop the element's end is not reported. Otherwise a failure at the end wins,
        // and any other answer to the end counts only if the beginning answered xmlContinue.
        if (result != xmlStop) {
            const uint32_t ended = consumer.endElement(element_, context);
            if (ended == xmlFail || result == xmlContinue)
                result = ended;
        }
        // Closed after endElement, so that the consumer can still look up the element's own
        // prefixes there.
        namespaces_.scopePop();
    }
    return result;
}

uint32_t xmlReader::endTag(char16_t* begin, char16_t* end, xmlConsumer& consumer, void* context) {
    constexpr const char* location = "xmlReader::parse";
    if (namespaces_.scopeCount() <= 1) {
        return fail(cmnInvalid, location, "%ls[%u]: Failed to pop element scope");
    }
    // Parsed like a start tag, in the scope of the element that it closes, so prefixes declared on
    // that element resolve. Declarations and attributes are recognized in order to be refused.
    if (!parseElement(begin, end)) {
        return fail(cmnInvalid, location, "%ls[%u]: Failed to parse element close");
    }
    if (!declared_.empty()) {
        return fail(cmnInvalid, location, "%ls[%u]: Cannot introduce namespaces at element close");
    }
    if (!attributes_.empty()) {
        return fail(cmnInvalid, location, "%ls[%u]: Element close cannot contain attributes");
    }
    if (flags_ & xmlExact) {
        // Compares the names as written, prefix included: <p:a> is not closed by </q:a>, even if
        // both prefixes stand for one namespace. open_ has an entry here, since an element is
        // open.
        if (const cmnString found = qualifiedName(); found.view() != open_.back().view())
            return fail(cmnInvalid, location,
                        "%ls[%u]: Expecting close for %ls element but encountered %ls",
                        xmlExcerpt(open_.back()), xmlExcerpt(found));
        open_.pop_back();
    }
    const uint32_t result = consumer.endElement(element_, context);
    namespaces_.scopePop();
    return result;
}

uint32_t xmlReader::instruction(char16_t* begin, char16_t* end, xmlConsumer& consumer,
                                void* context) {
    constexpr const char* location = "xmlReader::parseInstruction";
    if (end == begin || end[-1] != u'?') {
        return fail(cmnInvalid, "xmlReader::parse", "%ls[%u]: Malformed processing instruction");
    }
    --end;
    const std::u16string_view all(begin, static_cast<size_t>(end - begin));
    // Comes before the test of xmlSkipInstructions, so the misplaced declaration fails in that
    // mode too. The blank behind "xml" is required so that a target such as "xml-stylesheet" is
    // not meant.
    if (!markupSeen_ && leadingSpace_ && all.starts_with(u"xml") && all.size() > 3 &&
        isSpace(all[3])) {
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, "xmlReader::validateProlog",
                         "%ls: Invalid prolog; whitespace before prolog.", name());
        return xmlFail;
    }
    if (flags_ & xmlSkipInstructions) {
        // Lines are counted even in what is skipped, or later events would name the wrong line.
        line_ += countLineEnds(begin, end);
        return xmlContinue;
    }

    char16_t* const target = skipSpace(begin, end);
    if (target == end || !startsName(*target)) {
        fail(cmnInvalid, "xmlReader::_parseTarget",
             "%ls[%u]: Invalid starting character for XML processing target; '%lc'",
             target == end ? u'?' : *target);
        fail(cmnInvalid, location, "%ls[%u]: Failed to parse element name");
        return fail(cmnInvalid, "xmlReader::parse",
                    "%ls[%u]: Failed to parse processing instruction");
    }
    char16_t* behind = target;
    while (behind < end && continuesName(*behind))
        ++behind;
    if (behind < end && !isSpace(*behind)) {
        fail(cmnInvalid, location, "%ls[%u]: Failed to parse element name");
        return fail(cmnInvalid, "xmlReader::parse",
                    "%ls[%u]: Failed to parse processing instruction");
    }
    // Looks for the data before a NUL overwrites the unit behind the target, which may be a line
    // end that has to be counted. The count below starts at the data because skipSpace has counted
    // what lies before it.
    const char16_t* const data = skipSpace(behind, end);
    line_ += countLineEnds(data, end);
    *behind = 0;
    return consumer.instruction({target, static_cast<size_t>(behind - target)},
                                {data, static_cast<size_t>(end - data)}, context);
}

uint32_t xmlReader::text(xmlConsumer& consumer, void* context) {
    for (;;) {
        char16_t* const begin = &buffer_[at_];
        char16_t* const hit = xmlFindAny(begin + scanned_, &buffer_[end_], u'<');
        scanned_ = static_cast<uint32_t>(hit - begin);
        // Skipped text is given up piece by piece, so that a long run does not make the buffer
        // grow. Each piece is counted once, before at_ passes it.
        if (flags_ & xmlSkipText) {
            line_ += countLineEnds(begin, hit);
            at_ += scanned_;
            scanned_ = 0;
        }
        if (hit == &buffer_[end_]) {
            if (const uint32_t result = refill(); result != xmlContinue)
                return result;
            continue;
        }
        markupSeen_ = true;
        state_ = State::Between;
        if (flags_ & xmlSkipText)
            return xmlContinue;
        // Counted before the references are expanded, because a line feed written as a reference
        // is no line of the document.
        line_ += countLineEnds(begin, hit);
        // The '<' stays unread; between needs it to tell what follows.
        at_ += scanned_;
        char16_t* end = hit;
        // The text gets shorter in place, and end moves to its new end.
        if (!expandRefs(begin, end))
            return flags_ & xmlExact ? xmlFail
                                     : xmlContinue;  // the run is dropped, its event stays
        return consumer.elementData({begin, static_cast<size_t>(end - begin)}, context);
    }
}

uint32_t xmlReader::comment(xmlConsumer& consumer, void* context) {
    for (;;) {
        char16_t* const begin = &buffer_[at_];
        char16_t* const end = &buffer_[end_];
        char16_t* hit = xmlFindAny(begin + scanned_, end, u'-');
        // Stops at "--", or at a hyphen that is the last unit so far. That one is looked at again
        // after the refill, so a close split between two reads is found.
        while (end - hit >= 2 && hit[1] != u'-')
            hit = xmlFindAny(hit + 1, end, u'-');
        scanned_ = static_cast<uint32_t>(hit - begin);
        if (end - hit >= 3) {
            // XML forbids "--" inside a comment, so anything but '>' behind it is an error and not
            // more text.
            if (hit[2] != u'>') {
                return fail(cmnInvalid, "xmlReader::demarkComment",
                            "%ls[%u]: Missing brace following comment close signature; "
                            "sig: %lc%lc%lc",
                            u'-', u'-', hit[2]);
            }
            line_ += countLineEnds(begin, hit);
            at_ += scanned_ + 3;
            markupSeen_ = true;
            state_ = State::Between;
            if (flags_ & xmlSkipComments)
                return xmlContinue;
            return consumer.comment({begin, scanned_}, context);
        }
        // Drops what has been searched but keeps hyphens at the end, which may begin the close.
        if (flags_ & xmlSkipComments) {
            line_ += countLineEnds(begin, hit);
            at_ += scanned_;
            scanned_ = 0;
        }
        if (const uint32_t result = refill(); result != xmlContinue)
            return result;
    }
}

// A CDATA section: text in which nothing is markup.
uint32_t xmlReader::section(xmlConsumer& consumer, void* context) {
    constexpr std::u16string_view opening = u"<![CDATA[", closing = u"]]>";
    // Twelve units are the shortest section. Having them also keeps the subtraction for scanned_
    // below from going under zero.
    if (const uint32_t result = need(opening.size() + closing.size()); result != xmlContinue)
        return result;
    for (;;) {
        std::u16string_view unread(&buffer_[at_], end_ - at_);
        if (!unread.starts_with(opening))
            return fail(cmnInvalid, "xmlReader::parse", "%ls[%u]: Malformed CDATA section");
        unread.remove_prefix(opening.size());
        // scanned_ counts from behind the opening here, not from at_ as in the other steps.
        if (const size_t length = unread.find(closing, scanned_); length != unread.npos) {
            line_ += countLineEnds(unread.data(), unread.data() + length);
            at_ += static_cast<uint32_t>(opening.size() + length + closing.size());
            state_ = State::Between;
            return consumer.elementData(unread.substr(0, length), context);
        }
        // Goes back by the length of the close, so that "]]" at the end of one read is found
        // together with the '>' of the next.
        scanned_ = static_cast<uint32_t>(unread.size() - closing.size());
        if (const uint32_t result = refill(); result != xmlContinue)
            return result;
    }
}

// Makes at least so many unread units available.
uint32_t xmlReader::need(uint32_t units) {
    while (end_ - at_ < units) {
        if (const uint32_t result = refill(); result != xmlContinue)
            return result;
    }
    return xmlContinue;
}

// Reads at least one unit more, unless the document is done. What lies between at_ and end_ stays,
// but may move.
uint32_t xmlReader::refill() {
    constexpr const char* location = "xmlReader::_bufferFill";
    if (!makeRoom()) {
        return fail(cmnNoMemory, location,
                    "%ls[%u]: Failed to increase maximum parse buffer size; sz: %u",
                    uint64_t{capacity_} * 2);
    }
    // Repeats while nothing was gained: a read may bring a single byte of a unit, or just the line
    // feed behind a carriage return, which is dropped.
    for (const uint32_t before = end_; end_ == before;) {
        // The decoder delivers bytes. If the last read ended within a unit, its first byte already
        // lies at end_ and the new bytes go behind it.
        uint8_t* const free = reinterpret_cast<uint8_t*>(&buffer_[end_]) + halfUnit_;
        uint32_t got = 0;
        if (!decoder_->read(free, (capacity_ - end_) * 2 - halfUnit_, &got)) {
            return fail(cmnNotTransferred, location,
                        "%ls[%u]: Read from source stream failed; err: %u", decoder_->error());
        }
        if (!got) {
            // No data, but not the end either: the caller has to move to the next piece and call
            // parse again.
            if (!decoder_->atEnd())
                return xmlParsePieceEnd;
            // The stream may end only between constructs, with nothing unread and the root closed.
            if (state_ != State::Between || at_ != end_ || !isBehindRoot())
                return fail(cmnInvalid, location, "%ls[%u]: Unexpected EOF reading from stream");
            state_ = State::Done;
            break;
        }
        // With a byte left over and 4 more read, got is 5: two units are added and one byte is
        // left again.
        got += halfUnit_;
        halfUnit_ = got & 1;
        end_ += got / 2;
        cmnMeter::charge(cmnCost::compare, got / 2);
        // Sees the new units only, and may lower end_.
        normalizeLineEnds(before);
    }
    return xmlContinue;
}

// Free space behind end_: as it is, by moving the unread units to the front, or by doubling the
// buffer when they fill more than half of it, so that each unit moves only a few times.
bool xmlReader::makeRoom() {
    const uint32_t unread = end_ - at_;
    // With a capacity of 8192, nothing moves while 2048 units are free. When nothing is unread,
    // the code goes on to start again at the front, which costs next to nothing.
    if (unread && capacity_ - end_ >= capacity_ / 4)
        return true;
    // A half unit behind the unread ones must move too, so it is counted as a whole.
    const size_t bytes = (unread + halfUnit_) * sizeof(char16_t);
    if (unread > capacity_ / 2 && capacity_ < maxToken) {
        // A lack of memory throws, whereas false means that a single construct has filled the
        // largest buffer allowed.
        char16_t* const larger = cmnAllocArray<char16_t>(size_t{capacity_} * 2 + 1);
        if (!larger)
            throw std::bad_alloc();
        std::memcpy(larger, &buffer_[at_], bytes);
        buffer_.reset(larger);
        capacity_ *= 2;
    } else if (unread < capacity_) {
        std::memmove(buffer_.get(), &buffer_[at_], bytes);
    } else {
        return false;
    }
    at_ = 0;
    end_ = unread;
    return true;
}

// In the units from `from` to end_: a carriage return becomes a line feed, and a line feed behind
// one is dropped.
void xmlReader::normalizeLineEnds(uint32_t from) noexcept {
    char16_t* const end = &buffer_[end_];
    char16_t* in = &buffer_[from];
    if (in == end)
        return;
    // Units before the first carriage return are already where they belong. If the previous read
    // ended with one, work starts at once, as the first unit may be its line feed.
    if (!afterReturn_)
        in = xmlFindAny(in, end, u'\r');
    char16_t* out = in;
    while (in < end) {
        // "a\r\nb\rc" becomes "a\nb\nc": each return is written as a line feed below, and the line
        // feed right behind it is passed over here.
        if (*in == u'\n' && afterReturn_)
            ++in;
        afterReturn_ = false;
        char16_t* const next = xmlFindAny(in, end, u'\r');
        std::memmove(out, in, static_cast<size_t>(next - in) * sizeof(char16_t));
        out += next - in;
        in = next;
        if (in < end) {
            *out++ = u'\n';
            ++in;
            afterReturn_ = true;
        }
    }
    // The text has become shorter, so the byte of an unfinished unit must follow to the new end,
    // where refill expects it.
    if (out != end && halfUnit_)
        *out = *end;
    end_ = static_cast<uint32_t>(out - buffer_.get());
}

char16_t* xmlReader::skipSpace(char16_t* at, const char16_t* end) noexcept {
    // Every step over blanks in a tag goes through here, which is how line_ stays right inside
    // tags.
    while (at < end && isSpace(*at))
        line_ += isLineEnd(*at++);
    return at;
}

// Takes the text of a tag apart, without its "<", "</", "/>" and ">", into element_, declared_ and
// attributes_. Declarations count for the whole tag, also for names before them: names are resolved
// last.
bool xmlReader::parseElement(char16_t* begin, char16_t* end) {
    constexpr const char* location = "xmlReader::parseElement";
    element_ = {};
    declared_.clear();
    attributes_.clear();
    raw_.clear();
    bindings_.clear();
    // Only cmnException becomes a plain failure. Others, such as std::bad_alloc from addMap, go on
    // to parse, which marks the reader as failed.
    try {
        *end = 0;
        // The unit at end, a '>' or '/', has been used by the caller and is now a NUL, which also
        // ends a name that reaches so far.
        char16_t* at = skipSpace(begin, end);
        if (at == end || !startsName(*at)) {
            fail(cmnInvalid, "xmlReader::_parseName", badNameStart, at < end ? *at : u'>');
            return fail(cmnInvalid, location, "%ls[%u]: Failed to parse element name");
        }
        const SplitName name = splitName(at, end);
        at = name.end;
        if (at < end && !isSpace(*at)) {
            return fail(cmnInvalid, location, "%ls[%u]: Failed to parse element name");
        }
        at = skipSpace(at, end);
        // Not earlier, because it overwrites the unit behind the name, which had to be checked
        // and, if a line end, counted.
        terminate(name);
        while (at < end) {
            if (!parseAttribute(at, end))
                return false;
            at = skipSpace(at, end);
        }
        // Kept as it was written, for qualifiedName; the resolved name holds only the namespace.
        prefix_ = name.prefix;
        return resolveNames(name.local);
    } catch (const cmnException&) {  // has recorded its own event
        return false;
    }
}

// name = "value"
bool xmlReader::parseAttribute(char16_t*& at, char16_t* end) {
    constexpr const char* location = "xmlReader::parseElement";
    if (!startsName(*at)) {
        fail(cmnInvalid, "xmlReader::_parseName", badNameStart, *at);
        return fail(cmnInvalid, location, "%ls[%u]: Failed to parse attribute name");
    }
    const SplitName name = splitName(at, end);
    at = skipSpace(name.end, end);
    if (at == end || *at != u'=') {
        return fail(cmnInvalid, location, "%ls[%u]: Missing assignment following attribute name");
    }
    at = skipSpace(at + 1, end);
    // Waits until the '=' has been checked, because that may be the very unit that becomes the
    // NUL.
    terminate(name);
    // at may be end here; the unit there is the NUL from parseElement, and the test below refuses
    // it.
    const char16_t quote = *at;
    char16_t* const value = at + 1;
    if (at == end || (quote != u'"' && quote != u'\'')) {
        return fail(cmnInvalid, location,
                    "%ls[%u]: Missing quote following attribute name assignment");
    }
    // Finds the first unit that needs work. In a plain value this is the closing quote, and the
    // value is used as it stands.
    char16_t* const special = xmlFindAny(value, end, quote, u'&', u'\t', u'\n');
    char16_t* valueEnd = xmlFindAny(special, end, quote);
    if (valueEnd == end) {
        return fail(cmnInvalid, location,
                    "%ls[%u]: Missing quote following attribute name assignment");
    }
    // Taken before valueEnd moves: expanding references shortens the value, but the tag goes on
    // behind the original quote.
    at = valueEnd + 1;
    line_ += countLineEnds(special, valueEnd);
    if (special != valueEnd && !normalizeValue(special, valueEnd)) {
        return fail(cmnInvalid, location,
                    "%ls[%u]: Failed to expand entity references in attribute value");
    }
    *valueEnd = 0;
    const std::u16string_view text(value, static_cast<size_t>(valueEnd - value));

    const bool prefixed = name.prefix.data();
    // Covers both forms of declaration: xmlns:p='u' has "xmlns" as its prefix and maps "p", and
    // xmlns='u' has it as its local name and maps the empty prefix.
    if ((prefixed ? name.prefix : name.local) != u"xmlns") {
        raw_.push_back({name.prefix, name.local, text});
        return true;
    }
    const std::u16string_view prefix = prefixed ? name.local : std::u16string_view();
    const xmlNamespace* const ns = namespaces_.addMap(prefix, text);
    declared_.push_back(ns);
    if (flags_ & xmlExact)
        bindings_.push_back({prefix, ns});
    return true;
}

bool xmlReader::resolveNames(std::u16string_view local) {
    constexpr const char* location = "xmlReader::parseElement";
    // The element takes the default namespace when it has no prefix; the attributes below do not.
    if (!namespaces_.resolve(prefix_, local, &element_, true)) {
        return fail(cmnInvalid, location,
                    "%ls[%u]: Failed to resolve namespace for element; nm: %ls", xmlExcerpt(local));
    }
    for (xmlSpelledAttribute& attribute : raw_) {
        xmlName_t name;
        if (!namespaces_.resolve(attribute.prefix, attribute.local, &name, false)) {
            return fail(cmnInvalid, location,
                        "%ls[%u]: Failed to resolve namespace for attribute; nm: %ls",
                        xmlExcerpt(attribute.prefix));
        }
        // Noted in the list of spelled attributes as well, so both lists describe the same
        // attributes in the same order.
        attribute.ns = name.ns;
        attributes_.add(name.text, name.ns, attribute.value);
    }
    return true;
}

cmnString xmlReader::qualifiedName() const {
    // Uses prefix_ and element_ of the tag parsed last, so it must be called before the next
    // parseElement.
    cmnString name(prefix_);
    if (!prefix_.empty())
        name.appendChar(u':');
    name.append(element_.text);
    return name;
}

// Tabs and line ends of an attribute's value become blanks, unless they are references.
bool xmlReader::normalizeValue(char16_t* begin, char16_t*& end) {
    const auto normalize = [](char16_t& c) { c = c == u'\t' || c == u'\n' ? u' ' : c; };
    char16_t* at = begin;
    for (; end - at >= 8; at += 8)  // the compiler makes one step of the eight
        for (int i = 0; i < 8; ++i)
            normalize(at[i]);
    std::for_each(at, end, normalize);
    // Comes after the blanks, so that a line feed written as &#10; stays one.
    return expandRefs(begin, end);
}

// Replaces the references in [begin, end) and moves end to where the text then ends.
bool xmlReader::expandRefs(char16_t* begin, char16_t*& end) {
    constexpr const char* location = "xmlReader::_expandRefs";
    // Works in place because a reference is longer than what it stands for: "&#1;" has 4 units for
    // 1, and "&#x10000;" has 9 for 2. Without an ampersand, out is end and nothing changes.
    char16_t* out = xmlFindAny(begin, end, u'&');
    for (const char16_t* in = out; in < end;) {
        const char16_t* const ampersand = in++;
        const std::u16string_view rest(ampersand, static_cast<size_t>(end - ampersand));
        if (in < end && *in == u'#') {
            ++in;
            char32_t value;
            if (!numericReference(in, end, &value)) {
                return fail(cmnInvalid, location,
                            "%ls[%u]: Unrecognized literal code sequence; seq: '%ls'",
                            xmlExcerpt(rest));
            }
            // Splits the number into a surrogate pair: for 0x1F600, 0xF600 >> 10 is 0x3D, which
            // gives 0xD83D, and the low ten bits, 0x200, give 0xDE00.
            if (value > 0xFFFF) {
                *out++ = static_cast<char16_t>(0xD800 | (value - 0x10000) >> 10);
                value = 0xDC00 | (value & 0x3FF);
            }
            *out++ = static_cast<char16_t>(value);
        } else {
            const Reference* found = nullptr;
            for (const Reference& reference : references) {
                if (rest.substr(1).starts_with(reference.name))
                    found = &reference;
            }
            if (!found) {
                return fail(cmnInvalid, location,
                            "%ls[%u]: Unrecognized entity reference sequence; seq: '%ls'",
                            xmlExcerpt(rest));
            }
            *out++ = found->unit;
            in += found->name.size();
        }
        char16_t* const run = begin + (in - begin);
        // Continues behind the reference, so what it produced is not read again: "&amp;lt;"
        // becomes "&lt;" and stays so.
        char16_t* const next = xmlFindAny(run, end, u'&');
        std::memmove(out, run, static_cast<size_t>(next - run) * sizeof(char16_t));
        out += next - run;
        in = next;
    }
    end = out;
    return true;
}

uint32_t xmlConsumer::comment(std::u16string_view, void*) {
    return xmlContinue;
}
uint32_t xmlConsumer::elementData(std::u16string_view, void*) {
    return xmlContinue;
}
uint32_t xmlConsumer::endElement(const xmlName_t&, void*) {
    return xmlContinue;
}

uint32_t xmlConsumer::instruction(std::u16string_view target, std::u16string_view data, void*) {
    // The XML declaration is checked here and other targets are let through. A consumer that
    // overrides this method replaces the check too.
    if (!cmnEqualNoCase(target, u"xml"))
        return xmlContinue;
    const auto fail = [&](std::string_view format, auto... args) {
        // reader_ is set by parse before the first callback. Its line already includes the
        // instruction, which the reader counts before it calls.
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, "xmlConsumer::instruction", format,
                         reader_->name(), reader_->line(), args...);
        return uint32_t{xmlFail};
    };
    // Cuts the units that pass the test off the front of data and returns them, so data is what
    // remains to be read.
    const auto skipWhile = [&](auto&& test) {
        size_t n = 0;
        while (n < data.size() && test(data[n]))
            ++n;
        const std::u16string_view skipped = data.substr(0, n);
        data.remove_prefix(n);
        return skipped;
    };
    for (skipWhile(isSpace); !data.empty(); skipWhile(isSpace)) {
        if (!startsName(data[0])) {
            fail(badNameStart, data[0]);
            return fail("%ls[%u]: Failed to parse attribute name");
        }
        const std::u16string_view name = skipWhile(continuesName);
        skipWhile(isSpace);
        if (data.empty() || data[0] != u'=') {
            return fail("%ls[%u]: Missing assignment following attribute name");
        }
        data.remove_prefix(1);
        skipWhile(isSpace);
        // A missing opening quote and a missing closing one both give npos, and so the same event.
        const size_t end = data.empty() || (data[0] != u'"' && data[0] != u'\'')
                               ? data.npos
                               : data.find(data[0], 1);
        if (end == data.npos) {
            return fail("%ls[%u]: Missing quote following attribute name assignment");
        }
        // end is the index of the closing quote: for '1.0' it is 4, so the value has 3 units and 5
        // are removed.
        const std::u16string_view value = data.substr(1, end - 1);
        data.remove_prefix(end + 1);
        // Without a colon rfind gives npos, and adding 1 wraps to 0, which leaves the whole name.
        if (!cmnEqualNoCase(name.substr(name.rfind(u':') + 1), u"encoding"))
            continue;
        // Ends the check at the first accepted encoding; what follows it in the declaration is not
        // looked at.
        if (cmnEqualNoCase(value, u"utf-8") || cmnEqualNoCase(value, u"utf-16"))
            break;
        return fail("%ls[%u]: Unrecognized encoding; enc: %ls", xmlExcerpt(value));
    }
    return xmlContinue;
}

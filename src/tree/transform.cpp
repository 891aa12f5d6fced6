/*
 * Reads a transform from markup, as an element of its own or as an attribute value, and writes it
 * back in either form. Element attributes pass through a schema table into a temporary record from
 * which the node is built. An attribute value is either six numbers or a reference that is looked
 * up in the walker's scopes. Reading shares one number parser, and writing shares one text form.
 */
#include "tree/transform.h"

#include "foundation/xml_writer.h"
#include "tree/attributes.h"
#include "tree/walkers.h"

namespace {

struct MatrixRecord {
    cmnMatrix matrix;
    std::u16string_view key;
};

constexpr xmlAttributeRow matrixRows[] = {
    xamlRow<&MatrixRecord::matrix, xamlMatrix::ParseMatrix>(u"Matrix", xmlNsNone, xmlRequired),
    xamlRow<&MatrixRecord::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey),
};
constexpr xamlAttributes_t matrixSchema(matrixRows);

}  // namespace

// The flag picks the type of the result: a resource reports itself as shared and carries the key,
// a plain matrix does neither.
cmnRef<xamlMatrix> xamlMatrix::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                     bool asResource) {
    MatrixRecord record;
    matrixSchema.read(walker, attributes, &record, "xamlMatrix::Parse",
                      "%ls[%u]: Failed to parse attributes");
    xamlCheckKey(walker, "xamlMatrix::Parse", u"MatrixTransform", asResource, record.key, false,
                 "");
    if (asResource)
        return cmnMake<xamlMatrixRsc>(record.key, record.matrix);
    return cmnMake<xamlMatrix>(record.matrix);
}

void xamlMatrix::ParseMatrix(xamlStParse& walker, std::u16string_view value, cmnMatrix& out) {
    const std::u16string_view text = cmnTrim(value);
    float numbers[6];
    size_t used = 0;
    // The numbers have to use up the whole trimmed text, so anything left over after the sixth
    // fails as well.
    if (!xamlParseFloats(text, numbers, used) || used != text.size())
        walker.fail("xamlMatrix::ParseMatrix", "%ls[%u]: Invalid matrix format; val: %ls", value);
    out.set(numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]);
}

void xamlMatrix::ParseRscRefMatrix(xamlStParse& walker, std::u16string_view value,
                                   cmnRef<xamlMatrix>& out) {
    constexpr const char* location = "xamlMatrix::ParseRscRefMatrix";
    if (!value.starts_with(u'{')) {
        cmnMatrix matrix;
        ParseMatrix(walker, value, matrix);
        out = cmnMake<xamlMatrix>(matrix);
        return;
    }
    const std::u16string_view name = xamlParseStaticResource(value);
    // A null pointer marks a malformed reference; an empty name with a pointer would go on to the
    // lookup.
    if (!name.data())
        walker.fail(location, "%ls[%u]: Invalid resource reference format; ref: %ls", value);
    xamlNode* node = walker.findResource(name);
    // Keys are not divided by type, so a brush may be found under this one. The cast below relies
    // on the kind tested here and on a mismatch throwing.
    if (!node || node->kind() != xamlKindMatrix) {
        cmnErrorLog::Add(cmnAboutContent, cmnNotFound, cmnRecordAndThrow, location,
                         "%ls[%u]: Failed to resolve named matrix; nm: %ls", walker.part.name(),
                         walker.line(), name);
    }
    // The reference holds the dictionary's own node, not a copy, so a matrix found as a resource
    // keeps its key for cloning.
    out = cmnRef<xamlMatrix>::share(static_cast<xamlMatrix*>(node));
}

void xamlMatrix::writeAsAttribute(xamlStWrite&, xmlAttributes& attributes,
                                  std::u16string_view name) const {
    cmnString text;
    if (matrix.identity) {
        text.append(u"1,0,0,1,0,0");
    } else {
        text.appendPoint(matrix.m11, matrix.m12);
        text.appendChar(u',');
        text.appendPoint(matrix.m21, matrix.m22);
        text.appendChar(u',');
        text.appendPoint(matrix.dx, matrix.dy);
    }
    attributes.add(name, nullptr, text, true);
}

bool xamlMatrix::writeAttributes(xamlStWrite& walker) {
    xmlAttributes attributes;
    writeAsAttribute(walker, attributes, u"Matrix");
    // Only a shared node has a key to write; the matrix goes out as numbers in both cases.
    if (isShared())
        attributes.add(u"Key", walker.key(), resourceKey());
    return walker.writer.beginElement(u"MatrixTransform", walker.xps(), &attributes) &&
           walker.writer.endElement(u"MatrixTransform", walker.xps());
}

// The order of the product matters. With an own scale by 2 and an outer move by 10, x = 3 becomes
// 6 and then 16; the other way round it would be 26.
cmnMatrix xamlTransformUnder(const xamlMatrix* own, const cmnMatrix& outer) {
    if (!own)
        return outer;
    cmnMatrix all = own->matrix;
    all.multiply(outer);
    return all;
}

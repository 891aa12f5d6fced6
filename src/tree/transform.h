#pragma once

#include <string_view>

#include "foundation/matrix.h"
#include "tree/node.h"
#include "tree/resource.h"

class xamlStParse;
class xmlAttributes;

// A MatrixTransform element, or the value of a transform attribute.
class xamlMatrix : public xamlNode {
  public:
    explicit xamlMatrix(const cmnMatrix& matrix) : xamlNode(xamlKindMatrix), matrix(matrix) {}
    xamlMatrix(const xamlMatrix&) = default;
    xamlMatrix(const xamlMatrix& other, xamlStClone&) : xamlMatrix(other) {}

    static cmnRef<xamlMatrix> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                    bool asResource);
    // Six numbers.
    static void ParseMatrix(xamlStParse& walker, std::u16string_view value, cmnMatrix& out);
    // Six numbers, or a reference to a matrix resource.
    static void ParseRscRefMatrix(xamlStParse& walker, std::u16string_view value,
                                  cmnRef<xamlMatrix>& out);

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlMatrix>(*this); }
    cmnRef<xamlNode> clone(xamlStClone&) const override { return copy(); }
    void writeAsAttribute(xamlStWrite& walker, xmlAttributes& attributes,
                          std::u16string_view name) const;
    bool writeAttributes(xamlStWrite& walker) override;

    cmnMatrix matrix;
};
using xamlMatrixRsc = xamlResourceOf<xamlMatrix>;

// The node's transform, if it has one, followed by `outer`.
cmnMatrix xamlTransformUnder(const xamlMatrix* own, const cmnMatrix& outer);

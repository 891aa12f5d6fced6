#include "descriptions/gpd/evaluation.h"

#include "foundation/numbers.h"

namespace {

// Whole master units. Sizes come by way of micrometres: 8.5 inches may be a hair less.
int32_t inMasterUnits(float length, int32_t perInch) {
    return cmnTruncToInt(double(length) * perInch / 96 + 0.01);
}

}  // namespace

cfgGPD::Evaluation::Evaluation(const Root& root, const Context& context)
    : root_(root), selected_(root.features.size()) {
    for (const auto& [name, feature] : root.features)
        selected_[feature.index] = feature.optionSelect(context);
    walk(root);
    std::stable_sort(commands_.begin(), commands_.end(),
                     [](const Command* a, const Command* b) { return a->order() < b->order(); });

    const gpdPair* const dpi = get<gpdPair>("*TextDPI");
    variables_ = {
        .xResolution = dpi ? dpi->x : int32_t(context.configuration.resolutionX()),
        .yResolution = dpi ? dpi->y : int32_t(context.configuration.resolutionY()),
        .pageNumber = int32_t(context.pageNumber),
        .paperWidth = inMasterUnits(context.paper.x, context.masterUnits.x),
        .paperLength = inMasterUnits(context.paper.y, context.masterUnits.y),
    };
}

const cfgGPD::Option* cfgGPD::Evaluation::selected(std::string_view name) const {
    const Feature* const feature = cfgFind(root_.features, name);
    return feature ? selected_[feature->index] : nullptr;
}

// A node's own commands come behind those of all that it leads to.
void cfgGPD::Evaluation::walk(const Node& node, const Node* inner) {
    for (const Node::Step& step : node.steps())
        std::visit([this](const auto& each) { evaluate(each); }, step);
    if (inner)
        walk(*inner);
    for (const Command& command : node.commands())
        if (command.section() != gpdNoSection)
            commands_.push_back(&command);
}

void cfgGPD::Evaluation::evaluate(const Attribute& attribute) {
    values_[cfgText(attribute.name)] = &attribute.value;
    if (const auto* const list = std::get_if<gpdResourceIds>(&attribute.value.data))
        for (const gpdResourceId& id : *list)
            deviceFonts_.push_back(&id);
}

void cfgGPD::Evaluation::evaluate(const Switch* choice) {
    const Option* const option = selected_[choice->feature.index];
    const Node* const matching = option ? cfgFind(choice->cases, option->name) : nullptr;
    if (const Node* const taken = matching ? matching : choice->fallback)
        walk(*taken);
}

void cfgGPD::Evaluation::evaluate(const Feature* feature) {
    walk(*feature, selected_[feature->index]);
}

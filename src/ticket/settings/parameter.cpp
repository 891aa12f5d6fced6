/*
 * Ties a setting to one integer parameter, which it finds in the ticket, adds to it, or gets from
 * the new owner when it is copied. The value lives in that parameter and not here, so destroying a
 * setting also writes to it.
 */
#include "ticket/settings/parameter.h"

#include "ticket/ticket.h"

ptParameterSetting::ptParameterSetting(uint32_t id, ptNode& parameter) : ptElement(id) {
    const ptValue* value = parameter.valueChild();
    // Only an integer value is accepted; a missing one or one of another type is malformed.
    if (!value || !value->integer())
        throw ptException(ptMalformed);
    parameter_ = ptParameterUse(&static_cast<ptParameterInit&>(parameter));
}

ptParameterSetting::ptParameterSetting(uint32_t id, ptTicket& owner, int32_t value)
    : ptElement(id) {
    auto parameter = std::make_unique<ptParameterInit>(name().in(owner.names()));
    parameter->setValue(value);
    parameter_ = ptParameterUse(&owner.addParameter(std::move(parameter)));
}

ptParameterSetting::ptParameterSetting(uint32_t id, const ptParameterSetting& source,
                                       ptTicket& owner)
    : ptElement(id), parameter_(owner.use(source.parameter_)) {}

// What others still refer to says then that nothing is asked for.
ptParameterSetting::~ptParameterSetting() {
    const bool isCopyCount =
        id == ptIdJobCopiesAllDocuments || id == ptIdDocumentCopiesAllPages || id == ptIdPageCopies;
    // A copy count goes back to one copy, and other settings to INT32_MAX.
    if (parameter_)
        parameter_->setValue(isCopyCount ? 1 : INT32_MAX);
}

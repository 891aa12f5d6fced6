// Settings that are one number, held by a parameter of the ticket.
#pragma once

#include "ticket/setting.h"

class ptParameterSetting : public ptElement {
  public:
    // Over the parameter's own node. Throws a ptException when its value is no integer.
    ptParameterSetting(uint32_t id, ptNode& parameter);
    // With a new parameter.
    ptParameterSetting(uint32_t id, ptTicket& owner, int32_t value);
    ptParameterSetting(uint32_t id, const ptParameterSetting& source, ptTicket& owner);

    ~ptParameterSetting() override;

    int32_t value() const noexcept { return parameter_.integer(); }
    void setValue(int32_t value) { parameter_->setValue(value); }

    ptNode::Owner buildNode(const xmlNamespaceTbl&) const override { return nullptr; }

  private:
    ptParameterUse parameter_;
};

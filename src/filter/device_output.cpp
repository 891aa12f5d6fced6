#include "filter/device_output.h"

#include "foundation/failure.h"

std::unique_ptr<pntOut> rovOutCreate(pntMemMgr&, imoProvider&, cmnStream&, cfgBase&, cmnProgress&) {
    throw cmnException("rovOut::rovOut", "Printers with a device module are not supported yet");
}

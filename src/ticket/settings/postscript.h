// Options of PostScript printers. The system keeps them for the printer's description and for the
// device.
#pragma once

#include "ticket/settings/option.h"
#include "ticket/settings/parameter.h"

// Declared extern because the settings below take these objects as template arguments. A const
// object would otherwise have internal linkage, and then each source file that includes this
// header would get setting types of its own, which do not match those of other files.
extern const ptOptions ptPsControlDOptions;
extern const ptOptions ptPsErrorPageOptions;
extern const ptOptions ptPsFormatOptions;

using ptPsDocControlD = ptSettingOf<ptOptionOf<ptPsControlDOptions>, ptIdPsDocControlD>;
using ptPsDocErrorPage = ptSettingOf<ptOptionOf<ptPsErrorPageOptions>, ptIdPsDocErrorPage>;
using ptPsDocFormat = ptSettingOf<ptOptionOf<ptPsFormatOptions>, ptIdPsDocFormat>;

using ptPsDocBrightness = ptSettingOf<ptParameterSetting, ptIdPsDocBrightness>;
using ptPsDocContrast = ptSettingOf<ptParameterSetting, ptIdPsDocContrast>;
using ptPsDocHalftoneAngle = ptSettingOf<ptParameterSetting, ptIdPsDocHalftoneAngle>;
using ptPsDocHalftoneFrequency = ptSettingOf<ptParameterSetting, ptIdPsDocHalftoneFrequency>;

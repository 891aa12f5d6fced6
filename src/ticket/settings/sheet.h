// Collation, copies, page order, orientation and the like.
#pragma once

#include "ticket/settings/option.h"
#include "ticket/settings/parameter.h"

// The values of these enums are positions in the name tables of sheet.cpp. A new value needs its
// name at the same place there: ptCollated is 1, and so is the position of Collated.
enum ptCollation : uint32_t { ptUncollated, ptCollated };
enum ptPageOrder : uint32_t { ptOrderStandard, ptOrderReverse };
enum ptFontSubstitution : uint32_t { ptSubstitutionOff, ptSubstitutionOn };
enum ptForceFront : uint32_t { ptForceFrontNone, ptForceFrontSide };
// Odd values are the landscapes, and adding 2 to one of the first two gives its reverse:
// ptLandscape is 1, ptReverseLandscape 3.
enum ptOrientation : uint32_t { ptPortrait, ptLandscape, ptReversePortrait, ptReverseLandscape };

// The settings for the job and for the document share this object and differ only in their id.
extern const ptOptions ptCollateOptions;
extern const ptOptions ptPageOrderOptions;
extern const ptOptions ptFontSubstitutionOptions;
extern const ptOptions ptForceFrontOptions;
extern const ptOptions ptOrientationOptions;

using ptJobCollate = ptSettingOf<ptOptionOf<ptCollateOptions>, ptIdJobCollate>;
using ptDocumentCollate = ptSettingOf<ptOptionOf<ptCollateOptions>, ptIdDocumentCollate>;
using ptJobPageOrder = ptSettingOf<ptOptionOf<ptPageOrderOptions>, ptIdJobPageOrder>;
using ptPageDeviceFontSub =
    ptSettingOf<ptOptionOf<ptFontSubstitutionOptions>, ptIdPageDeviceFontSub>;
using ptPageForceFront = ptSettingOf<ptOptionOf<ptForceFrontOptions>, ptIdPageForceFront>;
using ptPageOrientation = ptSettingOf<ptOptionOf<ptOrientationOptions>, ptIdPageOrientation>;

// The values are as the ticket has them; the ticket's own getters answer 1 for less.
using ptJobCopyCount = ptSettingOf<ptParameterSetting, ptIdJobCopiesAllDocuments>;
using ptDocumentCopyCount = ptSettingOf<ptParameterSetting, ptIdDocumentCopiesAllPages>;
using ptPageCopyCount = ptSettingOf<ptParameterSetting, ptIdPageCopies>;

/*
 * Spells out the URIs that stand in the Type attribute of relationships, both for recognising
 * those read and for writing new ones. They belong to the file format, so a changed character
 * would make other programs miss the relationship. Being inline, each array is one object
 * throughout the program.
 */
#pragma once

// The published types by which a part's relationships name their purpose.
inline constexpr char16_t opcRelFixedRepresentation[] =
    u"http://schemas.microsoft.com/xps/2005/06/fixedrepresentation";
inline constexpr char16_t opcRelRequiredResource[] =
    u"http://schemas.microsoft.com/xps/2005/06/required-resource";
inline constexpr char16_t opcRelRestrictedFont[] =
    u"http://schemas.microsoft.com/xps/2005/06/restricted-font";
inline constexpr char16_t opcRelPrintTicket[] =
    u"http://schemas.microsoft.com/xps/2005/06/printticket";
inline constexpr char16_t opcRelDiscardControl[] =
    u"http://schemas.microsoft.com/xps/2005/06/discard-control";
inline constexpr char16_t opcRelDocumentStructure[] =
    u"http://schemas.microsoft.com/xps/2005/06/documentstructure";
inline constexpr char16_t opcRelThumbnail[] =
    u"http://schemas.openxmlformats.org/package/2006/relationships/metadata/thumbnail";
// Signatures are reached in steps: the package relates to the origin part, the origin to the
// signatures, and a signature to a certificate stored as its own part.
inline constexpr char16_t opcRelSignatureOrigin[] =
    u"http://schemas.openxmlformats.org/package/2006/relationships/digital-signature/origin";
inline constexpr char16_t opcRelSignature[] =
    u"http://schemas.openxmlformats.org/package/2006/relationships/digital-signature/signature";
inline constexpr char16_t opcRelCertificate[] =
    u"http://schemas.openxmlformats.org/package/2006/relationships/digital-signature/certificate";

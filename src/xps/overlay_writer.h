#pragma once

class ptDocumentOverlay;
class xpsDocumentSeq;
class xpsPackage;

// Stores the job's first page, with its resources and without its ticket, as an overlay package: a
// new file in the setting's directory, named by the time. The directory must lie in the folder that
// the printer's host has for overlays. False after an event; then no file is left.
bool xpsWriteOverlay(xpsPackage& job, xpsDocumentSeq& sequence, const ptDocumentOverlay& setting);

#pragma once

#include <cstdint>

class xpsPartTicketed;

// Reads the relationships of a sequence, a document or a page, and gives the part its print ticket.
// Pages also become related to their resources; of the other two no more is read than is needed to
// find the ticket. Nothing that is found is loaded. An archive that is still arriving is read until
// the relationships are found, to its end when there are none; then, too, the answer is true. False
// after an event.
bool xpsReadRelations(xpsPartTicketed& part);

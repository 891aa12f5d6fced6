#pragma once

class pntColorMgr;
class ptTicket;
class xpsPackage;

// The colour profiles that a page's ticket asks for, which may be null, are set in the colour
// manager. To be called in this order before the page is drawn; for a blank side only the last one.
// All answer false after an event that says what is wrong.

// Those of colours and images that name none: the ticket's, else the package's built-in ones.
bool xpsSetDefaultProfiles(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket);
// The space in which transparency is composited.
bool xpsSetBlendProfile(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket);
// The one that takes the place of the device's own.
bool xpsSetDeviceProfile(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket);

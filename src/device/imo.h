/*
 * The interface between the print system and a printer's device module.
 *
 * A device module is a shared library, written for one family of printers. The system loads it for
 * a job, has it fill a table of functions and then calls those: with events (jobs, documents,
 * sheets, sides), with the finished bands of each side, and with questions about the device. The
 * module writes the printer's data back through the callback table that it gets at the start.
 *
 * Plain C, little-endian, natural alignment, 8-byte pointers. Everything that a record points to
 * belongs to the caller and is valid during the call only; exceptions are named. Fields called
 * zero... are 0 and not read. Texts are NUL-terminated UTF-8. Rectangles and positions are in
 * device pixels of the side, right and bottom exclusive.
 *
 * Order of the events of a job: jobBegin; for each document documentBegin; for each sheet the
 * question IMO_QUERY_MEDIA_FORMAT and sheetBegin; for each side sideBegin, its bands from top to
 * bottom, sideEnd, or one blankSide for the three; sheetEnd, or one blankSheet for a sheet without
 * content; documentEnd; jobEnd. Conversions, profiles and textures may come at any time between
 * jobBegin and jobEnd. When the job fails or is cancelled, `reset` comes in place of the events
 * from sideEnd to jobEnd that are still due, and then ImoDeinitialize. A page that lists the errors
 * is a job of its own, for which the module is initialized anew; what it writes follows the failed
 * job's data in the same output.
 *
 * Where things lie on a sheet:
 *   - The first rows of front and back are at the same edge of the paper, as when a page of a book
 *     is turned. So the system draws the backs of upright sheets upside down for IMO_DUPLEX_SHORT,
 *     those of wide ones for IMO_DUPLEX_LONG. A printer that turns its sheets over the other way
 *     sets `sheetFlag`, which turns all backs by another 180 degrees.
 *   - A sheet's size is told in 1/1000 inch, but counted in whole pixels: A4 is 8267 x 11692 at 600
 *     dpi and 8271 x 11688 at 96.
 *   - A side has the rectangle that sideBegin tells, which can reach a pixel beyond the media: for
 *     A4 at 600 dpi it is 4961 x 7016 where the media has 4960 x 7015. Make room by the rectangle.
 *     A blank side has none.
 *
 * Building and installing a module:
 *
 *     cc -shared -fPIC -I src/device -o model_o.dll model.c
 *
 * The system takes the first of the driver's files whose path contains "o.dll", in either case, or
 * the one that the printer's data value "Ocm" names. A module that calls the Imx... functions
 * through the callback table links with nothing; one that calls them by name must be linked with
 * `-L build/release/src -llumidrax`, or it can't be loaded. A module finds files of its own, such
 * as profiles and screens, beside itself: dladdr() tells the path of any of its functions.
 * samples/module/mono.c is a short module to begin with.
 */
#ifndef LUMIDRAX_DEVICE_IMO_H
#define LUMIDRAX_DEVICE_IMO_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#define IMO_ASSERT(condition) static_assert(condition, #condition)
#else
#define IMO_ASSERT(condition) _Static_assert(condition, #condition)
#endif
#define IMO_ASSERT_SIZE(record, size) IMO_ASSERT(sizeof(record) == (size))
#define IMO_ASSERT_AT(record, field, offset) IMO_ASSERT(offsetof(record, field) == (offset))

#define IMO_EXPORT __attribute__((visibility("default")))

/* ---- Results ----------------------------------------------------------------------------- */

/* What the module answers. */
enum {
    IMO_ERR_SUCCESS = 0,
    IMO_ERR_UNSPECIFIED = -1,
    IMO_ERR_BADQUERY = -2, /* this question isn't answered; the system has its own answer */
    IMO_ERR_OUTOFMEMORY = -3,
    IMO_ERR_INVALIDPARAM = -4,
    IMO_ERR_BUFTOOSMALL = -5,
    IMO_ERR_WRITEFAILURE = -6,
    IMO_ERR_BADFILE = -7,
    IMO_ERR_BADPRINTER = -8,
    IMO_ERR_CMS = -9,
    IMO_ERR_UNSUPPORTED = -10,
    IMO_ERR_INCOMPATIBLE = -11,
    IMO_ERR_CANCEL = -12, /* ends the job without an error page */
    /* Counts as the answer to sheetEnd, blankSheet, documentEnd and jobEnd; elsewhere it is a
     * failure. The remaining pages are dropped, document and job end, and the whole job comes again
     * with IMO_JOBINFO_REDRIVE. */
    IMO_ERR_REDRIVE = -13
};

/* What the callback table's functions answer. A positive result is the number of a system error. */
enum {
    IMX_ERR_SUCCESS = 0,
    IMX_ERR_UNSPECIFIED = -1,
    IMX_ERR_OUTOFMEMORY = -3,
    IMX_ERR_INVALIDPARAM = -4,
    IMX_ERR_BUFTOOSMALL = -5,
    IMX_ERR_WRITEFAILURE = -6,
    IMX_ERR_BADFILE = -7,
    IMX_ERR_CMS = -9,
    IMX_ERR_UNSUPPORTED = -10,
    IMX_ERR_FILENOTFOUND = -128,
    IMX_ERR_INVALIDFORMAT = -129,
    IMX_ERR_READFAILURE = -130,
    IMX_ERR_CMMPROFILE = -131,
    IMX_ERR_CMMWORLD = -132,
    IMX_ERR_CMMIMAGE = -133,
    IMX_ERR_CMMAPPLY = -134,
    IMX_ERR_BADFORMAT = -256
};

/* ---- Questions --------------------------------------------------------------------------- */

/* Codes of the `query` entry: what is handed over -> what is answered. */
enum {
    IMO_QUERY_CAPS = 1,              /* -> u32 IMO_CAPS_* */
    IMO_QUERY_BAND_SIZE_MAX = 2,     /* -> u32 bytes, 0 = no limit */
    IMO_QUERY_TRANSPARENCY_MODE = 3, /* never asked */
    IMO_QUERY_OPTIONS = 4,           /* -> u32 IMO_OPTION_* */
    IMO_QUERY_MEDIA_FORMAT = 5,      /* IMO_MEDIAINFO -> IMO_MEDIAFORMAT */
    IMO_QUERY_MANUAL_DUPLEX = 6,     /* -> u32 IMO_MANUAL_DUPLEX_*, u32 bin */
    IMO_QUERY_BRUSH_SCALE_DPI = 7,   /* -> u32 resolution */
    IMO_QUERY_TRIM_ALIGNMENT = 8,    /* IMO_TRIMINFO -> i32[4] alignment steps */
    IMO_QUERY_PEN_SCALE_DPI = 9,     /* u32[2] resolution -> u32 resolution */
    IMO_QUERY_THINLINE_WIDTH = 10,   /* -> u32 width */
    IMO_QUERY_BAND_HEIGHT = 11,      /* -> u32 IMO_BAND_HEIGHT_*, u32 height */
    IMO_QUERY_OVERSTRIKE_PCT = 12,   /* -> u32 growth of simulated bold, 1/1000 of the em */
    IMO_QUERY_TRIM_OVERRIDE = 13,    /* IMO_TRIMINFO -> IMO_RECT, preset to the one handed over */
    IMO_QUERY_SIDE_ORDER = 14,       /* IMO_SIDEORDER -> IMO_SIDEORDER */
    IMO_QUERY_SIDE_MEDIA_OVERRIDE = 15, /* IMO_MEDIAINFO -> IMO_MEDIAFORMAT */
    IMO_QUERY_PROFILE_COMPATIBLE = 16,  /* profile bytes -> nothing; success = compatible */
    IMO_QUERY_INTERFACE_LOGGING = 17,   /* -> u32 trace mask */
    IMO_QUERY_LARGEOBJ_LIMITS = 18,     /* -> u32 font size, u32 pen width; pixels */
    IMO_QUERY_SCALING_ALGORITHMS = 19   /* -> u32 down, u32 up: IMO_SCALE_*, preset */
};

/* What the device can do; asked for at the start, with the job and with each document. Without any
 * of these bits a side is the whole media, and all of its bands come, in one format. */
enum {
    /* Each band is cut to its content. Implies both ...SIDE_TO_... bits and BAND_SKIP. */
    IMO_CAPS_TRIM_BAND_TO_CONTENT = 0x1,
    /* The device makes the `copies` of a sheet; else the system may send the sheet that often. */
    IMO_CAPS_REPEAT_SHEET = 0x2,
    /* The same for the `copies` of a document, collated or not. */
    IMO_CAPS_REPEAT_DOC = 0x4,
    /* A side without colour is announced as such and comes in the gray format. Implies OPT_BW. */
    IMO_CAPS_OPT_GRAY = 0x8,
    /* On a side with colour, OPT_GRAY and OPT_BW choose the format for each band. */
    IMO_CAPS_HETERO_BANDING = 0x10,
    /* Bands in which nothing is drawn are left out. */
    IMO_CAPS_BAND_SKIP = 0x20,
    /* As OPT_GRAY, for sides with nothing but black and white. */
    IMO_CAPS_OPT_BW = 0x40,
    /* A side's rectangle is that of its content. */
    IMO_CAPS_TRIM_SIDE_TO_CONTENT = 0x80,
    /* A side's rectangle is the printable area. */
    IMO_CAPS_TRIM_SIDE_TO_PRINTABLE = 0x100,
    /* Paper is turned by hand: all fronts come as sheets of one side, then IMO_NOTIFY_DUPLEX_FLIP,
     * then the backs. IMO_QUERY_MANUAL_DUPLEX asks for their order and bin. */
    IMO_CAPS_MANUAL_DUPLEX = 0x200,
    /* One edge is cut a step further than the bits above say: from the media to the printable area,
     * from there to the side's content, from there to the band's content (with BAND_SKIP). */
    IMO_CAPS_TRIM_LEFT = 0x400,
    IMO_CAPS_TRIM_RIGHT = 0x800,
    IMO_CAPS_TRIM_TOP = 0x1000,
    IMO_CAPS_TRIM_BOTTOM = 0x2000,
    /* Edges move outwards to multiples of the steps of IMO_QUERY_TRIM_ALIGNMENT. */
    IMO_CAPS_TRIM_ALIGN = 0x4000,
    /* IMO_QUERY_BAND_HEIGHT is asked with each page: the rows of a band, or their multiple. */
    IMO_CAPS_BAND_HEIGHT = 0x8000,
    /* The module may move the edges itself, by IMO_QUERY_TRIM_OVERRIDE. Not with TRIM_ALIGN. */
    IMO_CAPS_TRIM_OVERRIDE = 0x10000,
    /* IMO_MEDIAINFO has the size as the page lies; else the width is the shorter edge. */
    IMO_CAPS_ORIENTED_MEDIA = 0x20000,
    /* Collated copies of a document of one sheet become copies of that sheet. */
    IMO_CAPS_SMART_COLLATE = 0x40000,
    /* No effect. */
    IMO_CAPS_PAGE_ACCOUNTING = 0x80000,
    /* A two-sided document of one side comes as a one-sided sheet, without a blank back. */
    IMO_CAPS_BIT20 = 0x100000
};

/* What the module wants; asked for at the start and with each document. */
enum {
    /* IMO_QUERY_BRUSH_SCALE_DPI is asked with each page. The answer changes no drawing. */
    IMO_OPTION_BRUSH_SCALE = 0x1,
    /* No effect: images always come with hints. */
    IMO_OPTION_IMAGE_HINTS = 0x2,
    /* No stroke is thinner than a pixel of the resolution of IMO_QUERY_PEN_SCALE_DPI. */
    IMO_OPTION_PEN_SCALE = 0x4,
    /* Strokes that are drawn as thin lines have IMO_HINT_INFO_THINLINE. IMO_QUERY_THINLINE_WIDTH is
     * asked, but it is the configuration that says what is thin. */
    IMO_OPTION_THINLINE_HINTS = 0x8,
    /* A document's sides are collected, and IMO_QUERY_SIDE_ORDER may rearrange them. */
    IMO_OPTION_SIDE_ORDER = 0x10,
    /* IMO_QUERY_SIDE_MEDIA_OVERRIDE is asked for each side, and must be answered. */
    IMO_OPTION_SIDE_MEDIA_OVERRIDE = 0x20,
    /* The document's own content has IMO_HINT_INFO_APPDATA, what the system adds has not. */
    IMO_OPTION_APPDATA_HINTS = 0x40,
    /* Records carry the print ticket, in which what the system does itself is switched off; on PPD
     * and GPD printers it always comes as it is. */
    IMO_OPTION_PRINT_TICKETS = 0x80,
    /* Images blended from several objects come with a plane of 2, 4 or 24 bits (IMO_PLANE_TAG). The
     * first of the three that is set counts. */
    IMO_OPTION_TAG2 = 0x100,
    IMO_OPTION_TAG4 = 0x200,
    IMO_OPTION_TAG24 = 0x800,
    /* Opaque objects that lie wholly within a transparent one are blended together with it. */
    IMO_OPTION_COLLECT_INSETS = 0x400,
    /* IMO_QUERY_INTERFACE_LOGGING sets the mask of the trace log, unless the printer has one. The
     * trace log is never written, so that the answer shows nowhere. */
    IMO_OPTION_INTERFACE_LOGGING = 0x1000,
    /* Text and strokes beyond IMO_QUERY_LARGEOBJ_LIMITS, which must be answered, have
     * IMO_HINT_INFO_LARGEOBJ. */
    IMO_OPTION_LARGEOBJ_HINTS = 0x2000,
    /* A side comes with the list of its objects, an IMO_OBJINFO with bounds. Colours and textures
     * are then asked for anew for each object. */
    IMO_OPTION_OBJECT_INFO = 0x4000,
    /* As PRINT_TICKETS, with nothing switched off. The `copies` of all records are the tickets',
     * too, also where the system sends every copy. Counts only at the start. */
    IMO_OPTION_UNFILTERED_PRINT_TICKETS = 0x8000,
    /* IMO_QUERY_SCALING_ALGORITHMS, which must be answered, chooses how images are resampled. */
    IMO_OPTION_SCALING_ALGORITHMS = 0x10000
};

/* ---- Vocabulary -------------------------------------------------------------------------- */

/* Colour spaces, for the colour functions with records. The first four come through profileAdd at
 * the job's begin, under these ids, and with them the profile of CMYK content that has none; the
 * document's own profiles get theirs as they are used. */
enum {
    IMO_SPACE_SRGB = 1,
    IMO_SPACE_SCRGB = 2, /* samples of 16 bits: 8192 * value + 4096 */
    IMO_SPACE_SGRAY = 3,
    IMO_SPACE_SCGRAY = 4,
    /* Whole pixels of the sheet's two formats, unless their flags name sRGB or sGray. */
    IMO_SPACE_DEVICE_COLOR = 5,
    IMO_SPACE_DEVICE_GRAY = 6,
    IMO_SPACE_FIRST_PROFILE = 7
};

/* What is being drawn, u32. */
enum {
    IMO_HINT_NONE = 0,
    IMO_HINT_TYPE_TEXT = 0x1,
    IMO_HINT_TYPE_GRAPHICS = 0x2,
    IMO_HINT_TYPE_PATTERN = 0x4,
    IMO_HINT_TYPE_IMAGE = 0x8,
    IMO_HINT_INFO_BW = 0x1000,
    IMO_HINT_INFO_GRAY = 0x2000,
    IMO_HINT_INFO_COLOR = 0x4000,
    IMO_HINT_INFO_THINLINE = 0x8000,
    IMO_HINT_INFO_APPDATA = 0x10000,
    IMO_HINT_INFO_TAGS = 0x20000,
    IMO_HINT_INFO_LARGEOBJ = 0x40000
};

/* The same in one byte, for the positional entries. */
enum {
    IMO_CLRHINT_NONE = 0,
    IMO_CLRHINT_TEXT = 0x1,
    IMO_CLRHINT_GRAPHICS = 0x2,
    IMO_CLRHINT_PATTERN = 0x4,
    IMO_CLRHINT_IMAGE = 0x8,
    IMO_CLRHINT_IMAGE_BW = 0x10, /* for anything but images: a thin line */
    IMO_CLRHINT_IMAGE_GRAY = 0x20,
    IMO_CLRHINT_APPDATA = 0x40
};

enum {
    IMO_OBJTYPE_UNKNOWN = 0,
    IMO_OBJTYPE_TEXT = 1,
    IMO_OBJTYPE_GRAPHICS = 2,
    IMO_OBJTYPE_IMAGE = 8
};
enum {
    IMO_MEDIA_MIRRORED = 0x1,     /* sides are drawn mirrored, left to right */
    IMO_MEDIA_FORMAT_COLOR = 0x2, /* the colour format is filled in */
    IMO_MEDIA_FORMAT_GRAY = 0x4,  /* the gray format is filled in */
    IMO_MEDIA_ROTATE180 = 0x8,    /* sides are drawn upside down */
    IMO_MEDIA_ROTATE_AREA = 0x10  /* half turns go round the middle of the printable area */
};
enum {
    IMO_FORMAT_WHITE_HI = 0x1, /* the highest value is white; else it is full ink */
    /* With none of these three the colours are the device's own, and the module converts. Without
     * functions for that it gets sRGB as if it were ink: colours blue first, images red first. */
    IMO_FORMAT_SRGB = 0x2,
    IMO_FORMAT_SBGR = 0x4, /* sRGB as blue, green, red; with 32 bits a byte of no meaning first */
    IMO_FORMAT_SGRAY = 0x8,
    IMO_FORMAT_16BIT = 0x10 /* needs the colour and the texture functions with records */
};
enum {
    /* What the highest value of a plane means, where the format's own flags say it otherwise. */
    IMO_FORMAT_PLANE_WHITE_HI = 0x1, /* no ink */
    IMO_FORMAT_PLANE_BLACK_HI = 0x2, /* full ink; counts when both are set */
    IMO_FORMAT_PLANE_16BIT = 0x4     /* no effect: the bits of plane and format tell */
};
enum {
    IMO_PLANE_IMMEDIATE = 0x1,  /* no memory: the record holds the value of all pixels */
    IMO_PLANE_STATIC_MEM = 0x2, /* the memory stays the module's */
    IMO_PLANE_WHITENESS = 0x4,  /* all white, no memory */
    IMO_PLANE_BLACKNESS = 0x8,  /* all black, no memory */
    IMO_PLANE_ERASURE = 0x10,   /* all background, no memory */
    IMO_PLANE_SOLID_EXT = 0x20,
    IMO_PLANE_16BIT = 0x40,   /* samples of 16 bits */
    IMO_PLANE_REVERSE = 0x80, /* channels last to first: blue, green, red */
    /* Holds the kind of object of each pixel. With 2 or 4 bits: 0 none, 1 text, 2 graphics, 3
     * image. With 24: a byte for each of the three in that order, its share of the pixel from 0 to
     * 255. */
    IMO_PLANE_TAG = 0x100,
    IMO_PLANE_COLOR = 0x200 /* of an image's texture: a tile of one colour */
};
enum { IMO_COLOR_16BIT = 0x1, IMO_COLOR_REVERSE = 0x2 };
enum { IMO_SIDE_FRONT = 1, IMO_SIDE_BACK = 2, IMO_SIDE_FACE = 3, IMO_SIDE_BLANK = 4 };
enum { IMO_SIDEINFO_OVERSPRAY = 0x1 };
enum { IMO_DUPLEX_NONE = 0, IMO_DUPLEX_SHORT = 1, IMO_DUPLEX_LONG = 2 };
enum {
    IMO_MANUAL_DUPLEX_REV_BACKS = 0x1,
    IMO_MANUAL_DUPLEX_BIN = 0x2,
    IMO_MANUAL_DUPLEX_REV_FRONTS = 0x4
};
enum { IMO_BAND_HEIGHT_MULTIPLE = 0x1 };
enum { IMO_JOBINFO_ERROR_PAGE = 0x1, IMO_JOBINFO_REDRIVE = 0x2 };
/* Never set: whether copies are to be collated stands in the document's print ticket only. */
enum { IMO_DOCINFO_COLLATED_COPY = 0x1 };
enum { IMO_NOTIFY_DUPLEX_FLIP = 1 };
enum { IMO_SCALE_NEARESTNEIGHBOR = 0, IMO_SCALE_BILINEAR = 1, IMO_SCALE_BICUBIC = 2 };

/* For the modules' own use; the system gives these no meaning. */
enum { IMO_DUPLEX_MODE_NORMAL = 0, IMO_DUPLEX_MODE_ROTATED = 1 };
enum { IMO_FEEDEGE_EITHER = 0, IMO_FEEDEDGE_SHORT = 1, IMO_FEEDEGE_LONG = 2 };
enum {
    IMO_ITDT_INT = 0,
    IMO_ITDT_INT_SC = 1,
    IMO_ITDT_FLOAT = 2,
    IMO_ITDT_FIXEDPOINT = 3,
    IMO_ITDT_RGBE = 4
};
enum { IMO_ICM_NONE = 0, IMO_ICM_SYSTEM = 1, IMO_ICM_DRIVER = 2, IMO_ICM_DEVICE = 4 };
enum { IMO_REM_ALL_ON = 1, IMO_REM_ALL_OFF = 2 };

/* ---- Records ----------------------------------------------------------------------------- */

#define IMO_PLANES_MAX 8

typedef struct IMO_RECT {
    int32_t left, top, right, bottom;
} IMO_RECT;

/* One plane of a bitmap or texture. Pixels of less than 8 bits lie one behind the other, the first
 * in the highest bits of the first byte; one of 3 bits may lie across two bytes. */
typedef struct IMO_PLANE {
    uint32_t zero0; /* in halftone textures: the channel's planeWord */
    uint8_t bitsPerPixel;
    uint8_t zero5;
    uint16_t flags; /* IMO_PLANE_* */
    /* 0 = background only. In a band the number of drawing operations since the plane was last all
     * background, in an image 1. In a halftone texture the sum of its bytes, at most 2^32 - 1, and
     * at least 1 where bits of 0 are ink. */
    uint32_t content;
    uint32_t reserved12;
    union {
        struct {
            uint32_t width;
            uint32_t height; /* rows */
        };
        uint8_t value[8]; /* with IMO_PLANE_IMMEDIATE: the value of all pixels */
    };
    uint32_t stride; /* bytes from one row to the next */
    uint32_t reserved28;
    void* data; /* row 0 */
} IMO_PLANE;
IMO_ASSERT_SIZE(IMO_PLANE, 40);
IMO_ASSERT_AT(IMO_PLANE, bitsPerPixel, 4);
IMO_ASSERT_AT(IMO_PLANE, flags, 6);
IMO_ASSERT_AT(IMO_PLANE, content, 8);
IMO_ASSERT_AT(IMO_PLANE, width, 16);
IMO_ASSERT_AT(IMO_PLANE, height, 20);
IMO_ASSERT_AT(IMO_PLANE, stride, 24);
IMO_ASSERT_AT(IMO_PLANE, data, 32);

/* A band or an image. */
typedef struct IMO_BITMAP {
    /* The id that the module gave the format in its IMO_MEDIAFORMAT. But in both bitmaps of
     * convertImageEx and in the source of convertImage it is a colour space, IMO_SPACE_*. */
    uint32_t format;
    int32_t x, y; /* origin on the side */
    uint32_t width, height;
    uint32_t planeCount;
    IMO_PLANE planes[IMO_PLANES_MAX];
} IMO_BITMAP;
IMO_ASSERT_SIZE(IMO_BITMAP, 344);
IMO_ASSERT_AT(IMO_BITMAP, x, 4);
IMO_ASSERT_AT(IMO_BITMAP, width, 12);
IMO_ASSERT_AT(IMO_BITMAP, planeCount, 20);
IMO_ASSERT_AT(IMO_BITMAP, planes, 24);

/* A texture that the module returns, all 0 before the call. Plane memory comes from ImxTextureAlloc
 * and becomes the system's, unless it is marked IMO_PLANE_STATIC_MEM. A colour with less than 8
 * bits a pixel may be a tile, which repeats from the side's top left corner on; the rows of a
 * static one are 32-bit words, the first pixel in the highest bits. With more bits the first pixel
 * counts. */
typedef struct IMO_TEXTURE {
    uint32_t format;
    int32_t x, y;
    uint32_t planeCount;
    IMO_PLANE planes[IMO_PLANES_MAX];
} IMO_TEXTURE;
IMO_ASSERT_SIZE(IMO_TEXTURE, 336);
IMO_ASSERT_AT(IMO_TEXTURE, planeCount, 12);
IMO_ASSERT_AT(IMO_TEXTURE, planes, 16);

typedef struct IMO_COLOR {
    union {
        uint8_t samples[16];
        uint16_t samples16[8]; /* with IMO_COLOR_16BIT */
    };
    uint8_t channels;
    uint8_t reserved17;
    uint16_t flags; /* IMO_COLOR_* */
} IMO_COLOR;
IMO_ASSERT_SIZE(IMO_COLOR, 20);
IMO_ASSERT_AT(IMO_COLOR, channels, 16);
IMO_ASSERT_AT(IMO_COLOR, flags, 18);

/* The object being drawn. The module may change the hints. */
typedef struct IMO_OBJINFO {
    uint32_t zero0;
    uint32_t hints;  /* IMO_HINT_* */
    IMO_RECT bounds; /* only with IMO_OPTION_OBJECT_INFO */
} IMO_OBJINFO;
IMO_ASSERT_SIZE(IMO_OBJINFO, 24);
IMO_ASSERT_AT(IMO_OBJINFO, bounds, 8);

/* One entry of the list of a side's objects. */
typedef struct IMO_OBJECT {
    uint32_t size; /* of this record */
    const struct IMO_OBJECT* next;
    uint32_t type; /* IMO_OBJTYPE_* */
    IMO_RECT bounds;
    uint32_t colorClass; /* 4 colour, 2 gray, 1 black and white */
} IMO_OBJECT;
IMO_ASSERT_SIZE(IMO_OBJECT, 40);
IMO_ASSERT_AT(IMO_OBJECT, next, 8);
IMO_ASSERT_AT(IMO_OBJECT, type, 16);
IMO_ASSERT_AT(IMO_OBJECT, bounds, 20);
IMO_ASSERT_AT(IMO_OBJECT, colorClass, 36);

/* In the following records `ticket` is the print ticket's XML (NUL-terminated, the size without the
 * NUL) or null, and `ticketSequence` tells one ticket from the next. `deviceData` is what the
 * ticket holds for the module, or null. */
typedef struct IMO_JOBINFO {
    uint32_t flags; /* IMO_JOBINFO_* */
    uint32_t jobId;
    const char* name;    /* or null */
    const char* comment; /* or null */
    uint32_t ticketSize;
    const char* ticket;
    uint64_t zero40[2];
    void* userToken;
    uint32_t ticketSequence;
} IMO_JOBINFO;
IMO_ASSERT_SIZE(IMO_JOBINFO, 72);
IMO_ASSERT_AT(IMO_JOBINFO, name, 8);
IMO_ASSERT_AT(IMO_JOBINFO, comment, 16);
IMO_ASSERT_AT(IMO_JOBINFO, ticketSize, 24);
IMO_ASSERT_AT(IMO_JOBINFO, ticket, 32);
IMO_ASSERT_AT(IMO_JOBINFO, userToken, 56);
IMO_ASSERT_AT(IMO_JOBINFO, ticketSequence, 64);

/* At a document's end only the device data is filled in. */
typedef struct IMO_DOCINFO {
    uint32_t zero0;
    const char* name; /* or null */
    const char* comment;
    uint8_t color; /* 1 = the document has colour */
    uint32_t zero28;
    uint32_t copies;
    uint32_t deviceDataSize;
    const void* deviceData;
    uint32_t ticketSize;
    const char* ticket;
    uint32_t ticketSequence;
} IMO_DOCINFO;
IMO_ASSERT_SIZE(IMO_DOCINFO, 72);
IMO_ASSERT_AT(IMO_DOCINFO, name, 8);
IMO_ASSERT_AT(IMO_DOCINFO, comment, 16);
IMO_ASSERT_AT(IMO_DOCINFO, color, 24);
IMO_ASSERT_AT(IMO_DOCINFO, copies, 32);
IMO_ASSERT_AT(IMO_DOCINFO, deviceDataSize, 36);
IMO_ASSERT_AT(IMO_DOCINFO, deviceData, 40);
IMO_ASSERT_AT(IMO_DOCINFO, ticketSize, 48);
IMO_ASSERT_AT(IMO_DOCINFO, ticket, 56);
IMO_ASSERT_AT(IMO_DOCINFO, ticketSequence, 64);

/* Blank sheets carry no ticket. */
typedef struct IMO_SHEETINFO {
    uint32_t zero0;
    uint32_t resolution[2]; /* x, y */
    uint32_t mediaSize[2];  /* width, height in 1/1000 inch */
    uint16_t inputBin;      /* as in IMO_MEDIAINFO */
    const char* mediaType;
    uint32_t duplex; /* IMO_DUPLEX_* */
    uint32_t copies;
    uint32_t ticketSize;
    const char* ticket;
    uint32_t ticketSequence;
} IMO_SHEETINFO;
IMO_ASSERT_SIZE(IMO_SHEETINFO, 64);
IMO_ASSERT_AT(IMO_SHEETINFO, resolution, 4);
IMO_ASSERT_AT(IMO_SHEETINFO, mediaSize, 12);
IMO_ASSERT_AT(IMO_SHEETINFO, inputBin, 20);
IMO_ASSERT_AT(IMO_SHEETINFO, mediaType, 24);
IMO_ASSERT_AT(IMO_SHEETINFO, duplex, 32);
IMO_ASSERT_AT(IMO_SHEETINFO, copies, 36);
IMO_ASSERT_AT(IMO_SHEETINFO, ticketSize, 40);
IMO_ASSERT_AT(IMO_SHEETINFO, ticket, 48);
IMO_ASSERT_AT(IMO_SHEETINFO, ticketSequence, 56);

/* A blank side carries only the device data. */
typedef struct IMO_SIDEINFO {
    uint32_t flags; /* IMO_SIDEINFO_* */
    uint32_t color; /* 1 = the side has colour */
    IMO_RECT rect;
    uint32_t hints; /* IMO_HINT_* of all the side's content */
    uint32_t deviceDataSize;
    const void* deviceData;
    uint32_t ticketSize;
    const char* ticket;
    uint32_t ticketSequence;
    IMO_RECT printable; /* only with IMO_SIDEINFO_OVERSPRAY */
    const IMO_OBJECT* objects;
} IMO_SIDEINFO;
IMO_ASSERT_SIZE(IMO_SIDEINFO, 88);
IMO_ASSERT_AT(IMO_SIDEINFO, rect, 8);
IMO_ASSERT_AT(IMO_SIDEINFO, hints, 24);
IMO_ASSERT_AT(IMO_SIDEINFO, deviceDataSize, 28);
IMO_ASSERT_AT(IMO_SIDEINFO, deviceData, 32);
IMO_ASSERT_AT(IMO_SIDEINFO, ticketSize, 40);
IMO_ASSERT_AT(IMO_SIDEINFO, ticket, 48);
IMO_ASSERT_AT(IMO_SIDEINFO, ticketSequence, 56);
IMO_ASSERT_AT(IMO_SIDEINFO, printable, 60);
IMO_ASSERT_AT(IMO_SIDEINFO, objects, 80);

/* What a sheet or side is asked to be. */
typedef struct IMO_MEDIAINFO {
    uint32_t duplex; /* IMO_DUPLEX_* */
    /* The number that the ticket gives for the bin (SelectionIndex); 7 = none, the device chooses.
     */
    uint32_t inputBin;
    /* What the ticket asks for, else 96, whatever the printer's description says; for a side that
     * of its sheet. */
    uint32_t resolution[2];
    uint32_t mediaSize[2]; /* 1/1000 inch */
    char mediaType[32];
    uint32_t deviceDataSize;
    const void* deviceData;
    uint32_t ticketSize;
    const char* ticket;
    uint32_t ticketSequence;
} IMO_MEDIAINFO;
IMO_ASSERT_SIZE(IMO_MEDIAINFO, 96);
IMO_ASSERT_AT(IMO_MEDIAINFO, resolution, 8);
IMO_ASSERT_AT(IMO_MEDIAINFO, mediaSize, 16);
IMO_ASSERT_AT(IMO_MEDIAINFO, mediaType, 24);
IMO_ASSERT_AT(IMO_MEDIAINFO, deviceDataSize, 56);
IMO_ASSERT_AT(IMO_MEDIAINFO, deviceData, 64);
IMO_ASSERT_AT(IMO_MEDIAINFO, ticketSize, 72);
IMO_ASSERT_AT(IMO_MEDIAINFO, ticket, 80);
IMO_ASSERT_AT(IMO_MEDIAINFO, ticketSequence, 88);

typedef struct IMO_FORMATPLANE {
    uint32_t zero0;
    uint32_t flags;        /* IMO_FORMAT_PLANE_* */
    uint16_t bitsPerPixel; /* 1, 2, 3, 4, 8, 16, 24, 32 or 48; 0: no pixels, but it counts */
    int32_t resolution[2]; /* 0 = the page's */
} IMO_FORMATPLANE;
IMO_ASSERT_SIZE(IMO_FORMATPLANE, 20);

/* A pixel format of the device. Any but one plane of 24-bit sRGB needs both texture functions, the
 * solid and the image one: without them the job fails at its first colour or image. */
typedef struct IMO_FORMAT {
    uint32_t id;    /* the module's choice; comes back in every bitmap of this format */
    uint32_t flags; /* IMO_FORMAT_* */
    /* Of the whole pixel, in which colours are computed: 8 for each channel, or 16, whatever the
     * planes have. 1 to 48. */
    uint32_t bitsPerPixel;
    uint32_t planeCount; /* 1 to 8 */
    IMO_FORMATPLANE planes[IMO_PLANES_MAX];
} IMO_FORMAT;
IMO_ASSERT_SIZE(IMO_FORMAT, 176);
IMO_ASSERT_AT(IMO_FORMAT, planes[0].flags, 20);
IMO_ASSERT_AT(IMO_FORMAT, planes[0].bitsPerPixel, 24);
IMO_ASSERT_AT(IMO_FORMAT, planes[0].resolution, 28);

/* What the sheet or side will be. All 0 before the call except the bin and the resolution, which
 * are those asked for. */
typedef struct IMO_MEDIAFORMAT {
    uint8_t orientation; /* 1 portrait, 2 landscape, else as the media's size tells */
    uint8_t sheetFlag;   /* not 0: backs are turned by another 180 degrees */
    uint16_t inputBin;
    uint8_t flags; /* IMO_MEDIA_* */
    uint32_t resolution[2];
    IMO_FORMAT colorFormat; /* with IMO_MEDIA_FORMAT_COLOR */
    IMO_FORMAT grayFormat;  /* with IMO_MEDIA_FORMAT_GRAY */
} IMO_MEDIAFORMAT;
IMO_ASSERT_SIZE(IMO_MEDIAFORMAT, 368);
IMO_ASSERT_AT(IMO_MEDIAFORMAT, inputBin, 2);
IMO_ASSERT_AT(IMO_MEDIAFORMAT, flags, 4);
IMO_ASSERT_AT(IMO_MEDIAFORMAT, resolution, 8);
IMO_ASSERT_AT(IMO_MEDIAFORMAT, colorFormat, 16);
IMO_ASSERT_AT(IMO_MEDIAFORMAT, grayFormat, 192);

typedef struct IMO_TRIMINFO {
    IMO_RECT rect;
    uint32_t mediaSize[2]; /* device pixels */
} IMO_TRIMINFO;
IMO_ASSERT_SIZE(IMO_TRIMINFO, 24);

typedef struct IMO_SIDEENTRY {
    uint32_t side;         /* IMO_SIDE_*; the module asks for a blank side with IMO_SIDE_BLANK */
    uint32_t mediaSize[2]; /* 1/1000 inch */
    uint16_t inputBin;
    uint32_t copies;
    char mediaType[32];
    uint32_t index; /* of the side in the list that the system sent */
} IMO_SIDEENTRY;
IMO_ASSERT_SIZE(IMO_SIDEENTRY, 56);
IMO_ASSERT_AT(IMO_SIDEENTRY, mediaSize, 4);
IMO_ASSERT_AT(IMO_SIDEENTRY, inputBin, 12);
IMO_ASSERT_AT(IMO_SIDEENTRY, copies, 16);
IMO_ASSERT_AT(IMO_SIDEENTRY, mediaType, 20);
IMO_ASSERT_AT(IMO_SIDEENTRY, index, 52);

/* The head of a list of sides; entryCount IMO_SIDEENTRY records follow it. */
typedef struct IMO_SIDEORDER {
    uint32_t entryCount;
    uint32_t sheetCount;
} IMO_SIDEORDER;
IMO_ASSERT_SIZE(IMO_SIDEORDER, 8);

/* One plane of an image that the module may draw itself, transformed, in place of the system. Each
 * plane comes in a call of its own. After any error but IMO_ERR_CANCEL the system draws it.
 *
 * The middle of the source comes to lie in the middle of the drawn image. From there the matrix
 * takes a distance in the source's pixels to one in device pixels:
 *
 *     x = m11 * sourceX + m21 * sourceY
 *     y = m12 * sourceX + m22 * sourceY
 */
typedef struct IMO_DRAWMATRIX {
    float m11, m12, m21, m22;
} IMO_DRAWMATRIX;
typedef struct IMO_DRAWPIXEL {
    uint32_t bitsPerPixel;
    uint32_t channels;
    uint32_t bitsPerChannel;
    uint32_t kind; /* 0 integer, 1 biased 16 bits, 2 floating, 3 fixed point, 4 shared exponent */
    uint32_t colorSpace;
} IMO_DRAWPIXEL;
typedef struct IMO_DRAWSOURCE {
    const void* data;
    uint32_t stride;
    uint32_t width, height;
} IMO_DRAWSOURCE;
typedef struct IMO_DRAWTARGET {
    void* data; /* the band's first row */
    uint32_t stride;
    IMO_RECT band; /* counted from the upper left corner of the drawn image */
    /* Where to draw, or null for everywhere: for each row of the band the u32 index behind its last
     * position, then the u16 positions, pairs of the first covered and the next uncovered x; a
     * row's list ends with one position equal to the band's width. They count from the band's left
     * edge. */
    const void* coverage;
} IMO_DRAWTARGET;
typedef struct IMO_DRAWSIZE {
    int32_t width, height; /* of the whole drawn image */
} IMO_DRAWSIZE;

/* ---- The module's functions --------------------------------------------------------------- */

/* Filled in by the module; an entry left null is an operation that it doesn't offer. Every function
 * takes the module's handle first and answers IMO_ERR_*.
 *
 * Most events exist twice, with plain arguments and as ...Ex with a record; the latter is used when
 * both are there. convertColorEx, convertImageEx, profileAdd and profileRemove count only together,
 * and then replace convertColor and convertImage. bandAlloc and bandFree count only together.
 *
 * `band` may be called on a thread of its own while other functions run on the job's thread. */
typedef struct ImoFunctionTable {
    int32_t (*reset)(void* module); /* the job is given up */
    int32_t (*band)(void* module, const IMO_BITMAP* band);
    /* These two get sRGB as blue, green, red, a byte each, and give whole pixels of the format.
     * They are called for formats in the device's own colours only. */
    int32_t (*convertColor)(void* module, uint32_t format, uint8_t* colorHints, uint32_t pixelCount,
                            const uint8_t* source, uint8_t* destination);
    int32_t (*convertImage)(void* module, uint32_t colorHints, const IMO_BITMAP* source,
                            IMO_BITMAP* destination);
    int32_t (*documentBegin)(void* module, const char* comment, uint32_t color, uint32_t zero,
                             uint32_t copies, uint32_t dataSize, const void* data);
    int32_t (*documentEnd)(void* module, uint32_t dataSize, const void* data);
    void* reserved48;
    int32_t (*jobBegin)(void* module, uint32_t jobId);
    int32_t (*jobEnd)(void* module);
    int32_t (*sideBegin)(void* module, uint32_t color, const IMO_RECT* rect, uint32_t colorHints,
                         uint32_t dataSize, const void* data);
    int32_t (*blankSide)(void* module, uint32_t dataSize, const void* data);
    int32_t (*sideEnd)(void* module);
    /* answerSize: in, the room there is; out, the size written or, with IMO_ERR_BUFTOOSMALL, the
     * size needed. */
    int32_t (*query)(void* module, uint32_t code, uint32_t inputSize, const void* input,
                     uint32_t* answerSize, void* answer);
    int32_t (*sheetBegin)(void* module, const uint32_t resolution[2], const uint32_t mediaSize[2],
                          uint32_t inputBin, const char* mediaType, uint32_t duplex,
                          uint32_t copies);
    int32_t (*blankSheet)(void* module, const uint32_t resolution[2], const uint32_t mediaSize[2],
                          uint32_t inputBin, const char* mediaType, uint32_t duplex,
                          uint32_t copies);
    int32_t (*sheetEnd)(void* module);
    /* These two turn whole pixels of a format into its planes, by halftoning for instance. */
    int32_t (*imageTexture)(void* module, uint32_t colorHints, const IMO_BITMAP* image,
                            IMO_TEXTURE* texture);
    int32_t (*solidTexture)(void* module, uint32_t format, uint8_t* colorHints,
                            const uint8_t* color, IMO_TEXTURE* texture);
    void* reserved144;
    int32_t (*notify)(void* module, uint32_t code);
    /* sourceSpace, destinationKind and profileId are IMO_SPACE_*. The destination's channel count
     * and flags say what is wanted.
     *
     * Conversions are asked for into the device's spaces and also from one source space to another:
     * transparent content is blended in sRGB, or in the space that its page names. So a module
     * keeps the bytes of each profile from profileAdd to profileRemove, which may come after
     * jobEnd. */
    int32_t (*convertColorEx)(void* module, uint32_t sourceSpace, const IMO_COLOR* source,
                              uint32_t destinationKind, IMO_COLOR* destination, IMO_OBJINFO* info);
    int32_t (*convertImageEx)(void* module, const IMO_BITMAP* source, IMO_BITMAP* destination,
                              IMO_OBJINFO* info);
    int32_t (*profileAdd)(void* module, uint32_t profileId, uint32_t size, const void* profile);
    int32_t (*profileRemove)(void* module, uint32_t profileId);
    int32_t (*documentBeginEx)(void* module, const IMO_DOCINFO* document);
    int32_t (*documentEndEx)(void* module, const IMO_DOCINFO* document);
    int32_t (*jobBeginEx)(void* module, const IMO_JOBINFO* job);
    int32_t (*sheetBeginEx)(void* module, const IMO_SHEETINFO* sheet);
    int32_t (*blankSheetEx)(void* module, const IMO_SHEETINFO* sheet);
    int32_t (*sideBeginEx)(void* module, const IMO_SIDEINFO* side);
    int32_t (*blankSideEx)(void* module, const IMO_SIDEINFO* side);
    int32_t (*solidTextureEx)(void* module, uint32_t format, const IMO_COLOR* color,
                              IMO_TEXTURE* texture, IMO_OBJINFO* info);
    int32_t (*imageTextureEx)(void* module, const IMO_BITMAP* image, IMO_TEXTURE* texture,
                              IMO_OBJINFO* info);
    int32_t (*drawImage)(void* module, const IMO_DRAWMATRIX* matrix, const IMO_DRAWPIXEL* pixel,
                         const IMO_DRAWSOURCE* source, const IMO_DRAWTARGET* target,
                         const IMO_DRAWSIZE* size);
    /* Memory for a band, which the module gets back filled through `band`; bandFree is called only
     * for bands that are never handed over. The address is a multiple of 2 to the alignment. */
    int32_t (*bandAlloc)(void* module, uint64_t size, uint32_t alignment, void** memory);
    int32_t (*bandFree)(void* module, void* memory);
} ImoFunctionTable;
IMO_ASSERT_SIZE(ImoFunctionTable, 288);
IMO_ASSERT_AT(ImoFunctionTable, reserved48, 48);
IMO_ASSERT_AT(ImoFunctionTable, query, 96);
IMO_ASSERT_AT(ImoFunctionTable, reserved144, 144);
IMO_ASSERT_AT(ImoFunctionTable, convertColorEx, 160);
IMO_ASSERT_AT(ImoFunctionTable, documentBeginEx, 192);
IMO_ASSERT_AT(ImoFunctionTable, sideBeginEx, 232);
IMO_ASSERT_AT(ImoFunctionTable, drawImage, 264);
IMO_ASSERT_AT(ImoFunctionTable, bandFree, 280);

/* ---- The system's functions for the module ------------------------------------------------- */

/* Something that is built into a module. A table of them, closed by an entry with a null type,
 * stands for the module in an ImxSource:
 *
 *     static const ImxResource resources[] = {{"Profiles", "plain", plain, sizeof plain}, {0}};
 *     ImxSource source = {IMX_SOURCE_RESOURCE, resources, .type = "Profiles", .name = "plain"};
 *
 * Type and name are ASCII, compared without case; a number n is written "#n". */
typedef struct ImxResource {
    const char* type;
    const char* name;
    const void* data;
    uint64_t size;
} ImxResource;
IMO_ASSERT_SIZE(ImxResource, 32);

/* Names a colour profile or a file of halftone screens. */
enum {
    IMX_SOURCE_MEMORY = 0,
    IMX_SOURCE_RESOURCE_ID = 1,
    IMX_SOURCE_FILE = 2,
    IMX_SOURCE_NONE = 3,
    IMX_SOURCE_RESOURCE = 4,
    IMX_SOURCE_RESOURCE_WIDE = 5
};
typedef struct ImxSource {
    uint32_t kind; /* IMX_SOURCE_* */
    /* MEMORY: the data; FILE: its path, narrow text; RESOURCE...: the module's table of
     * ImxResource, or null for what is built into the system, such as type "Profiles", name
     * "sRGB.icm"; NONE: an ImxCmmProfile (for ImxCmmProfileQuery) */
    const void* location;
    uint32_t size;    /* MEMORY: bytes at the location */
    const void* type; /* RESOURCE...: text, UTF-16 for RESOURCE_WIDE */
    union {
        uint32_t nameId;  /* RESOURCE_ID */
        const void* name; /* RESOURCE, RESOURCE_WIDE: text as for the type */
    };
} ImxSource;
IMO_ASSERT_SIZE(ImxSource, 40);

typedef struct ImxCmmContext ImxCmmContext;
typedef struct ImxCmmProfile ImxCmmProfile;
typedef struct ImxCmmTransform ImxCmmTransform;
typedef struct ImxHalftone ImxHalftone;
typedef struct ImxJBIGEncoder ImxJBIGEncoder;

/* A colour transform. The spaces are signatures of ICC profiles. */
typedef struct ImxCmmWorld {
    uint32_t sourceSpace;
    uint32_t sourceChannels;
    uint32_t destSpace;
    uint32_t destChannels;
    ImxCmmContext* context;
    void* world;
} ImxCmmWorld;
IMO_ASSERT_SIZE(ImxCmmWorld, 32);

typedef struct ImxCmmColorSpace {
    uint32_t colorSpace; /* IMX_CMMCOLORSPACE_* */
    uint32_t channels;
} ImxCmmColorSpace;

enum {
    IMX_CMMCOLORSPACE_XYZ = 0,
    IMX_CMMCOLORSPACE_LAB = 1,
    IMX_CMMCOLORSPACE_LUV = 2,
    IMX_CMMCOLORSPACE_YCBCR = 3,
    IMX_CMMCOLORSPACE_YXY = 4,
    IMX_CMMCOLORSPACE_SRGB = 5,
    IMX_CMMCOLORSPACE_LCH = 6,
    IMX_CMMCOLORSPACE_JAB = 7,
    IMX_CMMCOLORSPACE_JCH = 8,
    IMX_CMMCOLORSPACE_LCHUV = 9,
    IMX_CMMCOLORSPACE_SCRGB = 10,
    IMX_CMMCOLORSPACE_RGB = 11,
    IMX_CMMCOLORSPACE_GRAY = 12,
    IMX_CMMCOLORSPACE_HSV = 13,
    IMX_CMMCOLORSPACE_HLS = 14,
    IMX_CMMCOLORSPACE_CMYK = 15,
    IMX_CMMCOLORSPACE_CMY = 16,
    IMX_CMMCOLORSPACE_1CLR = 17,
    IMX_CMMCOLORSPACE_2CLR = 18,
    IMX_CMMCOLORSPACE_3CLR = 19,
    IMX_CMMCOLORSPACE_4CLR = 20,
    IMX_CMMCOLORSPACE_5CLR = 21,
    IMX_CMMCOLORSPACE_6CLR = 22,
    IMX_CMMCOLORSPACE_7CLR = 23,
    IMX_CMMCOLORSPACE_8CLR = 24,
    IMX_CMMCOLORSPACE_9CLR = 25,
    IMX_CMMCOLORSPACE_ACLR = 26,
    IMX_CMMCOLORSPACE_BCLR = 27,
    IMX_CMMCOLORSPACE_CCLR = 28,
    IMX_CMMCOLORSPACE_DCLR = 29,
    IMX_CMMCOLORSPACE_ECLR = 30,
    IMX_CMMCOLORSPACE_FCLR = 31,
    IMX_CMMCOLORSPACE_HEX = 32
};

#define IMX_CMMINTENT_PERCEPTUAL 0u
#define IMX_CMMINTENT_RELATIVE 1u
#define IMX_CMMINTENT_SATURATION 2u
#define IMX_CMMINTENT_ABSOLUTE 3u
#define IMX_CMMINTENT_DEFAULT 0xFFFFFFFFu /* the profile's own */

/* How a world converts. The first three stand for the usual way. */
enum {
    IMX_CMMFLAG_REGULAR = 0,
    IMX_CMMFLAG_PROFILEBLACK = 0,
    IMX_CMMFLAG_VONKRIES = 0,
    /* These two need a CMYK destination whose profile has a table for each direction. With the
     * first, black and grey get black ink only, and colours near grey lose most of their chroma: it
     * is for text, not for graphics. */
    IMX_CMMFLAG_PRESERVE_K = 0x2,
    IMX_CMMFLAG_KEEPBLACK = 0x4, /* CMYK sources only: their share of black survives */
    /* White, black and colours of one or two full inks get no ink that the source lacks. */
    IMX_CMMFLAG_PUREPRIMARIES = 0x10,
    /* With the relative intent, the medium's black ('bkpt') is fitted too. */
    IMX_CMMFLAG_RELATIVEBLACKCOLORIMETRIC = 0x20,
    IMX_CMMFLAGS_IGNOREWCS = 0x40, /* no effect, as that is so without the next one */
    /* A profile is applied through the WCS models that it carries (tag 'MS00'), or is: a document
     * in memory needs its size. Where they cannot be built, its ICC tags serve. */
    IMX_CMMFLAG_WCS = 0x80,
    IMX_CMMFLAG_KONIG = 0x100,      /* no effect */
    IMX_CMMFLAG_BRADFORD = 0x200,   /* no effect */
    IMX_CMMFLAGS_CIECAM97S = 0x400, /* no effect */
    IMX_CMMFLAG_FAST = 0x4000       /* coarser tables, which are made sooner */
};

/* The "GUID" of the plug-in elements in WCS documents that hold this system's data ("kel:"). A
 * gamut mapping may name a file: a bare name in the folder that the environment variable names when
 * ImxCmmInit is called. Without the variable no file is opened. */
#define IMX_CMM_PLUGIN_GUID "{7C1D5E52-93A4-4B6F-8E27-D0F3A96B41C8}"
#define IMX_CMM_GAMUT_FOLDER_VARIABLE "LUMIDRAX_GAMUT_DIR"

enum { IMX_CMMBAND_FIRST = 1, IMX_CMMBAND_LAST = 2 };

/* What the system keeps of a module's answers. */
enum {
    IMX_CACHE_TEXTURE = 1, /* solid and image textures */
    IMX_CACHE_COLOR = 2,   /* converted colours */
    /* Converted images and the tiles of patterns. These hold textures too: after a change of the
     * screens flush TEXTURE and OTHER, after one of the colours all three. */
    IMX_CACHE_OTHER = 4
};

enum {
    IMX_CPUCAPS_NONE = 0,
    IMX_CPUCAPS_MMX = 1,
    IMX_CPUCAPS_SSE = 2,
    IMX_CPUCAPS_SSE2 = 4,
    IMX_CPUCAPS_XMMX = 0x10,
    IMX_CPUCAPS_3DNOW = 0x20,
    IMX_CPUCAPS_X3DNOW = 0x40
};

/* The planes that halftoning and error diffusion produce. */
typedef struct ImxOutputChannel {
    uint32_t planeWord; /* goes into the first word of every plane of this channel */
    uint32_t format;    /* IMO_FORMAT_PLANE_WHITE_HI: 255 means no ink, else 0 does */
    uint8_t bits;
    uint8_t highestLevel; /* for stretched screens; 0 = all levels */
    uint8_t reserved10[10];
} ImxOutputChannel;
typedef struct ImxOutputConfig {
    uint32_t format; /* goes into the textures' format */
    uint32_t reserved4[2];
    uint32_t channelCount;
    ImxOutputChannel channels[IMO_PLANES_MAX];
} ImxOutputConfig;
IMO_ASSERT_SIZE(ImxOutputConfig, 176);

enum {
    IMX_HTID_GRAY = 0,
    IMX_HTID_CYAN = 1,
    IMX_HTID_MAGENTA = 2,
    IMX_HTID_YELLOW = 3,
    IMX_HTID_BLACK = 4,
    IMX_HTID_COUNT = 5
};
typedef struct ImxScreenRequest {
    uint32_t htid; /* IMX_HTID_* */
    uint32_t bits; /* 1 to 4 */
} ImxScreenRequest;

/* A file of halftone screens, little-endian: an ImxScreenFile, then its entries. Each entry points
 * to an ImxScreenHead, which is followed by the screen's rows from the top, without gaps, each
 * pixel being its thresholds, a byte each, from the highest down.
 *
 * The level of a pixel is the number of thresholds that its value reaches (value >= threshold); so
 * where 0 is no ink, no threshold should be 0. A screen of n bits has 2^n - 1 thresholds a pixel. A
 * request for 2 to 4 bits that finds no such screen stretches the one of 1 bit: with the channel's
 * highest level H, the value v has the level floor(v * H / 255 + (255 - threshold) / 256). Screens
 * repeat from the side's top left corner on. */
#define IMX_SCREEN_MAGIC 0x47734874u /* the bytes "tHsG" */
typedef struct ImxScreenFile {
    uint32_t magic;
    uint16_t entryCount;
    uint16_t reserved6;
} ImxScreenFile;
typedef struct ImxScreenEntry {
    uint16_t htid; /* IMX_HTID_* */
    uint16_t bits;
    uint32_t offset; /* of the screen, from the file's first byte */
    uint32_t reserved8;
} ImxScreenEntry;
typedef struct ImxScreenHead {
    uint16_t width, height; /* not 0 */
    uint16_t thresholdsPerPixel;
    uint16_t reserved6;
} ImxScreenHead;
IMO_ASSERT_SIZE(ImxScreenFile, 8);
IMO_ASSERT_SIZE(ImxScreenEntry, 12);
IMO_ASSERT_SIZE(ImxScreenHead, 8);

typedef struct ImxErrDiffConfig {
    uint32_t lineWidth; /* the widest row to come, in pixels */
    ImxOutputConfig output;
} ImxErrDiffConfig;

/* An error diffusion object. Its head is shared with the module that may supply one. */
enum { IMX_ERRDIFF_BUILTIN = 0, IMX_ERRDIFF_EXTERNAL = 1 };
#pragma pack(push, 1)
typedef struct ImxErrDiff {
    uint32_t owner; /* free for whoever made the object */
    ImxOutputConfig output;
    int32_t (*configure)(struct ImxErrDiff* object, const ImxErrDiffConfig* config);
    struct ImxErrDiff* (*create)(uint32_t zero);
    void (*destroy)(struct ImxErrDiff* object);
    int32_t (*image)(struct ImxErrDiff* object, const IMO_BITMAP* source, IMO_BITMAP* destination,
                     void* argument);
    int32_t (*loadConfig)(void* first, void* second); /* may be null */
} ImxErrDiff;
#pragma pack(pop)
IMO_ASSERT_SIZE(ImxErrDiff, 220);
IMO_ASSERT_AT(ImxErrDiff, configure, 180);
IMO_ASSERT_AT(ImxErrDiff, loadConfig, 212);

enum {
    IMX_JBIGFLAG_DEFAULT = 0,
    IMX_JBIGFLAG_DISABLE_TPBON = 1,   /* rows that repeat the row above are coded like others */
    IMX_JBIGFLAG_STRIP_TERM_SDRST = 2 /* no stripe depends on those before it */
};
typedef struct ImxJBIGSize {
    uint32_t width, height;
} ImxJBIGSize;
/* Takes the bytes described by the buffer and size (null and 0 at first) and stores a new buffer
 * and its size to write on into; that may be the same one. Without room it is asked again; after 16
 * such answers in a row the encoder answers IMX_ERR_WRITEFAILURE to this call and all later ones.
 * The buffer that it stores during ImxJBIGImageFlush or ImxJBIGImageEnd is not used. */
typedef void (*ImxJBIGOutput)(uint64_t user, uint8_t** buffer, uint32_t* size);

/* Functions that make an object return it or null; those without a result release something and
 * accept null; the others answer IMX_ERR_*. `host` is the pointer that the module was initialized
 * with. A colour context, and all that was made in it, serves one thread at a time. */

IMO_EXPORT void* ImxAlloc(void* host, uint32_t size);
IMO_EXPORT void ImxFree(void* host, void* block);
/* For a module whose colours or screens change: the system forgets the answers that it has kept
 * (IMX_CACHE_*) before it begins to draw the next band. */
IMO_EXPORT int32_t ImxCacheFlush(void* host, uint32_t caches);

IMO_EXPORT ImxCmmContext* ImxCmmInit(void);
IMO_EXPORT void ImxCmmDeinit(ImxCmmContext* context);
IMO_EXPORT void ImxCmmProfileDestroy(ImxCmmProfile* profile);
IMO_EXPORT int32_t ImxCmmProfileLoad(ImxCmmContext* context, const ImxSource* source,
                                     ImxCmmProfile** profile);
IMO_EXPORT int32_t ImxCmmProfileQuery(ImxCmmContext* context, const ImxSource* source,
                                      ImxCmmColorSpace* answer);
/* The source is one 8-bit colour of three channels, the last channel first. */
IMO_EXPORT int32_t ImxCmmWorldApplyColor(ImxCmmWorld* world, const uint8_t* source,
                                         uint8_t* destination);
IMO_EXPORT int32_t ImxCmmWorldApplyColorEx(ImxCmmWorld* world, const IMO_COLOR* source,
                                           IMO_COLOR* destination);
/* As ...Ex, with the channels of RGB images last to first. */
IMO_EXPORT int32_t ImxCmmWorldApplyImage(ImxCmmWorld* world, const IMO_BITMAP* source,
                                         IMO_BITMAP* destination);
IMO_EXPORT int32_t ImxCmmWorldApplyImageEx(ImxCmmWorld* world, const IMO_BITMAP* source,
                                           IMO_BITMAP* destination);
/* From sRGB to the destination's colour space. */
IMO_EXPORT int32_t ImxCmmWorldCreate(ImxCmmContext* context, const ImxSource* destination,
                                     uint32_t intent, uint32_t flags, void* reserved,
                                     ImxCmmWorld** world);
IMO_EXPORT int32_t ImxCmmWorldCreateEx(ImxCmmContext* context, const ImxSource* source,
                                       const ImxSource* destination, uint32_t intent,
                                       uint32_t flags, ImxCmmWorld** world);
IMO_EXPORT void ImxCmmWorldDestroy(ImxCmmWorld* world);
/* From a device link profile. */
IMO_EXPORT int32_t ImxCmmWorldLoad(ImxCmmContext* context, const ImxSource* source, void* reserved,
                                   ImxCmmWorld** world);

IMO_EXPORT uint32_t ImxCpuCapsGet(void);

/* The built-in error diffusion takes 1, 3, 4 or 6 channels of 1 bit; after another configuration it
 * answers IMX_ERR_UNSUPPORTED. Errors are carried from band to band, so that it doesn't matter how
 * a side is split; configuring again begins a new side. */
IMO_EXPORT int32_t ImxErrDiffConfigure(ImxErrDiff* object, const ImxErrDiffConfig* config);
/* type: IMX_ERRDIFF_*; module: for EXTERNAL, dlopen's handle of a library that exports the object's
 * `create` as "ImxErrDiffQMBCreate"; config: may be null, to configure later. */
IMO_EXPORT ImxErrDiff* ImxErrDiffCreate(uint32_t type, void* module,
                                        const ImxErrDiffConfig* config);
IMO_EXPORT void ImxErrDiffDestroy(ImxErrDiff* object);
/* Built in: both bitmaps have a plane for each channel. The source's are of 8 bits, 255 for no ink,
 * and at most lineWidth wide; its y counts. The destination is at least as large, has the
 * configured format and gets a 1 for each dot. Else IMX_ERR_BADFORMAT. `argument` is for external
 * objects. */
IMO_EXPORT int32_t ImxErrDiffImage(ImxErrDiff* object, const IMO_BITMAP* source,
                                   IMO_BITMAP* destination, void* argument);
IMO_EXPORT int32_t ImxErrDiffLoadConfig(ImxErrDiff* object, void* first, void* second);

IMO_EXPORT ImxHalftone* ImxHalftoneCreate(void);
IMO_EXPORT void ImxHalftoneDestroy(ImxHalftone* halftone);
/* Loads a screen for each of 1 to 5 channels; the count and the bits must be the configuration's.
 * The source is memory (of size 0: not checked), a file, RESOURCE or RESOURCE_ID, and isn't needed
 * afterwards. IMX_ERR_FILENOTFOUND: it lacks a screen. After a failure no textures can be made. */
IMO_EXPORT int32_t ImxHalftoneLoad(ImxHalftone* halftone, const ImxSource* source,
                                   const ImxOutputConfig* config, uint32_t channelCount,
                                   const ImxScreenRequest* requests);
/* These two make what imageTexture and solidTexture have to return: a plane for each channel, in
 * memory of ImxTextureAlloc, the first pixel in the highest bits of the first byte. They may run on
 * several threads at once. An image's first plane has a byte for each channel of each pixel, else
 * IMX_ERR_BADFORMAT, and its x and y place it on the screens. A colour is one such pixel; a channel
 * gives a tile, or IMO_PLANE_WHITENESS when it has no ink. */
IMO_EXPORT int32_t ImxHalftoneTextureImage(ImxHalftone* halftone, void* host,
                                           const IMO_BITMAP* source, IMO_TEXTURE* texture);
IMO_EXPORT int32_t ImxHalftoneTextureColor(ImxHalftone* halftone, void* host, const uint8_t* color,
                                           IMO_TEXTURE* texture);

/* Images as ITU-T T.82 has them, of one layer and plane. Each is Begin, all its rows in any bands,
 * End; Flush hands over what is ready in between. IMX_ERR_INVALIDPARAM, and no effect, for any
 * other order, a row too many or too few, a width above the maximum, or a size or linesPerStripe of
 * 0. */
IMO_EXPORT void ImxJBIGEncoderDeinit(ImxJBIGEncoder* encoder);
IMO_EXPORT ImxJBIGEncoder* ImxJBIGEncoderInit(uint32_t maximumWidth, uint32_t flags,
                                              ImxJBIGOutput output, uint64_t user);
/* 1 is black, the first pixel is the highest bit. Null data stands for white rows. */
IMO_EXPORT int32_t ImxJBIGImageBandAdd(ImxJBIGEncoder* encoder, const uint8_t* data, uint32_t rows,
                                       uint32_t stride);
IMO_EXPORT int32_t ImxJBIGImageBegin(ImxJBIGEncoder* encoder, const ImxJBIGSize* size,
                                     uint32_t linesPerStripe);
IMO_EXPORT int32_t ImxJBIGImageEnd(ImxJBIGEncoder* encoder);
IMO_EXPORT int32_t ImxJBIGImageFlush(ImxJBIGEncoder* encoder);

/* Sends bytes to the printer. Null data or a size of 0 flushes what was written. */
IMO_EXPORT int32_t ImxJobDataWrite(void* host, const void* data, uint32_t size);
/* Does nothing. */
IMO_EXPORT void ImxLogEvent(uint32_t category, uint32_t code, const char* text, ...);
IMO_EXPORT void* ImxTextureAlloc(void* host, uint32_t size);
IMO_EXPORT void ImxTextureFree(void* host, void* block);

/* The same functions as a table. Its last three are found only here. They smooth the edges of dark
 * shapes in an image of the printer's own pixels, by adding ink; the printer's profile tells what
 * is dark. Making a transform takes long; it serves image after image, on one thread at a time.
 *
 * Both bitmaps of cmmTransformApplyImage have the width of the image's first band and, in their
 * first plane, a byte for each of the profile's channels, 0 for no ink; else IMX_ERR_CMMIMAGE.
 * `band` tells the first and the last band (IMX_CMMBAND_*); without a first, IMX_ERR_CMMAPPLY.
 *
 * The last 3 rows that have come (all, while they are fewer) are held back. They come out before
 * those of the next band, and the last band brings all that is left: bands of 10, 10 and 10 rows
 * give 7, 10 and 13. The destination's height is the room that it has, 0 standing for the number of
 * rows held back; with too little the answer is IMX_ERR_BUFTOOSMALL and the band may come again. So
 * bands without spare room are followed by a last one of height 0, which brings the rest.
 *
 * When both planes have the same data the work is done in place, and the destination's y and height
 * are changed to name the rows produced. Otherwise its record stays as it is. */
typedef struct ImxCallbackTable {
    uint64_t size; /* of the table in bytes */
    __typeof__(ImxAlloc)* alloc;
    __typeof__(ImxFree)* free;
    __typeof__(ImxCacheFlush)* cacheFlush;
    __typeof__(ImxCmmInit)* cmmInit;
    __typeof__(ImxCmmDeinit)* cmmDeinit;
    __typeof__(ImxCmmProfileDestroy)* cmmProfileDestroy;
    __typeof__(ImxCmmProfileLoad)* cmmProfileLoad;
    __typeof__(ImxCmmProfileQuery)* cmmProfileQuery;
    __typeof__(ImxCmmWorldApplyColor)* cmmWorldApplyColor;
    __typeof__(ImxCmmWorldApplyColorEx)* cmmWorldApplyColorEx;
    __typeof__(ImxCmmWorldApplyImage)* cmmWorldApplyImage;
    __typeof__(ImxCmmWorldApplyImageEx)* cmmWorldApplyImageEx;
    __typeof__(ImxCmmWorldCreate)* cmmWorldCreate;
    __typeof__(ImxCmmWorldCreateEx)* cmmWorldCreateEx;
    __typeof__(ImxCmmWorldDestroy)* cmmWorldDestroy;
    __typeof__(ImxCmmWorldLoad)* cmmWorldLoad;
    __typeof__(ImxCpuCapsGet)* cpuCapsGet;
    __typeof__(ImxErrDiffConfigure)* errDiffConfigure;
    __typeof__(ImxErrDiffCreate)* errDiffCreate;
    __typeof__(ImxErrDiffDestroy)* errDiffDestroy;
    __typeof__(ImxErrDiffImage)* errDiffImage;
    __typeof__(ImxErrDiffLoadConfig)* errDiffLoadConfig;
    __typeof__(ImxHalftoneCreate)* halftoneCreate;
    __typeof__(ImxHalftoneDestroy)* halftoneDestroy;
    __typeof__(ImxHalftoneLoad)* halftoneLoad;
    __typeof__(ImxHalftoneTextureImage)* halftoneTextureImage;
    __typeof__(ImxHalftoneTextureColor)* halftoneTextureColor;
    __typeof__(ImxJBIGEncoderDeinit)* jbigEncoderDeinit;
    __typeof__(ImxJBIGEncoderInit)* jbigEncoderInit;
    __typeof__(ImxJBIGImageBandAdd)* jbigImageBandAdd;
    __typeof__(ImxJBIGImageBegin)* jbigImageBegin;
    __typeof__(ImxJBIGImageEnd)* jbigImageEnd;
    __typeof__(ImxJBIGImageFlush)* jbigImageFlush;
    __typeof__(ImxJobDataWrite)* jobDataWrite;
    __typeof__(ImxLogEvent)* logEvent;
    __typeof__(ImxTextureAlloc)* textureAlloc;
    __typeof__(ImxTextureFree)* textureFree;
    ImxCmmTransform* (*cmmTransformCreate)(const ImxSource* profile);
    void (*cmmTransformDestroy)(ImxCmmTransform* transform);
    int32_t (*cmmTransformApplyImage)(ImxCmmTransform* transform, const IMO_BITMAP* source,
                                      IMO_BITMAP* destination, uint32_t band);
} ImxCallbackTable;
IMO_ASSERT_SIZE(ImxCallbackTable, 328);
IMO_ASSERT_AT(ImxCallbackTable, jobDataWrite, 8 + 33 * 8);

/* ---- What a module exports ------------------------------------------------------------------ */

/* Called once before a job. `text` is the printer's name or what the configuration gives in its
 * place; `host` is for the functions above; `functions` is all null at the call; `module` is what
 * every function gets back. */
IMO_EXPORT int32_t ImoInitializeEx(const char* text, const ImxCallbackTable* callbacks, void* host,
                                   ImoFunctionTable* functions, void** module);
/* For modules that need no callbacks; used when there is no ImoInitializeEx, or when that answers
 * IMO_ERR_UNSUPPORTED. One of the two is required. */
IMO_EXPORT int32_t ImoInitialize(const char* text, void* host, ImoFunctionTable* functions,
                                 void** module);
/* Required. Called once after the job, if the initialization succeeded. */
IMO_EXPORT int32_t ImoDeinitialize(void* module);

typedef __typeof__(ImoInitializeEx)* ImoInitializeExFunction;
typedef __typeof__(ImoInitialize)* ImoInitializeFunction;
typedef __typeof__(ImoDeinitialize)* ImoDeinitializeFunction;

#ifdef __cplusplus
}
#endif

#endif

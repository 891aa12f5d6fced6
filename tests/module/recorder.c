/*
 * A device module that records what the system does with it. It prints nothing: it writes a line
 * for each call, keeps the pixels it gets as bitmap files, and sends the lines of the job's events
 * as the printer's data.
 *
 * Its settings are "name=value" pairs, separated by semicolons, in the initialization text and in
 * the environment variable LUMIDRAX_RECORDER (which wins):
 *
 *   out=DIR           where calls.txt, the bitmaps and print tickets (ticket-SEQUENCE.xml) go;
 *                     without it nothing is written
 *   files=sides       one bitmap a side and plane (default); files=bands: one a band; files=none
 *   data=events       what goes to the printer (default); data=pixels: the bands' rows; data=none
 *   format=rgb24      the device's pixels: rgb24 (default), rgb32 (X, B, G, R; not with=colors),
 *                     rgb48 (needs with=colors), gray8, gray1, cmyk32 (four 8-bit planes), cmyk4
 *                     (four 1-bit planes), cmyk12 (four 3-bit planes), cmyk32half (C, M and Y at
 *                     half the resolution); a colour and a gray one: cmyk32+gray8
 *   resolution=600    of all sheets; without it, the one asked for
 *   answer.NAME=1,2   the words that a question is answered with (answer.CAPS=0x20)
 *   unanswered=A,B    questions answered with IMO_ERR_BADQUERY; unanswered=all
 *   order=2,1,b,0     the sides to print, b for a blank one
 *   with=A,B          functions to offer that are left out otherwise; the colour functions as
 *                     "colors", band memory as "bands", the old events as "positional"
 *   without=A,B       functions to leave out
 *   fail=NAME:N:CODE  the Nth call of a function (1) answers the code (-1); N = 0: every call.
 *                     Questions are called query.NAME. May be given several times.
 *   lighten=NAME:N    at the Nth call of a function the caches are flushed; from then on
 *                     convertColor gives half the ink
 */
#include <pthread.h>
#include <stdarg.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "device/imo.h"

/* A seventeenth failure or answer makes the start fail. Words of an answer past the eighth are
   dropped without a message. */
enum { MAX_FAILURES = 16, MAX_ANSWERS = 16, MAX_WORDS = 8, MAX_PATH = 4096 };

/* A call that is to fail, or for `lighten` the one that starts the lighter colours. */
typedef struct Failure {
    char name[40];
    int call;
    int32_t code;
    /* Calls of this name so far. Each entry counts for itself, so fail=band:2 and fail=band:5 can
       stand side by side. */
    int seen;
} Failure;

/* Replaces a question's usual words. A count of 0 means that what the host has put into the answer
   stands. */
typedef struct Answer {
    char name[40];
    uint32_t words[MAX_WORDS];
    uint32_t count;
} Answer;

/* What a device pixel is made of. Planes hold whole pixels when there is one, else a channel each.
 */
typedef struct Format {
    const char* name;
    /* The id comes back from the host in each bitmap, and formatOf finds the format by it, so no
       two may be the same. */
    uint32_t id, flags;
    /* The pixel as the colour functions write it, all channels together. What bands and textures
       hold is told by the next two fields: cmyk4 has pixels of four bytes, which become four
       planes of one bit. */
    uint32_t channels, bitsPerChannel;
    uint32_t planeCount, bitsPerPlane;
    uint32_t planeFlags;
    uint32_t halfPlanes; /* so many of the first have half the resolution */
} Format;

/* The first one is the default, as initialize takes formats[0]. */
static const Format formats[] = {
    {"rgb24", 1, IMO_FORMAT_SBGR | IMO_FORMAT_WHITE_HI, 3, 8, 1, 24, IMO_FORMAT_PLANE_WHITE_HI, 0},
    {"rgb48", 2, IMO_FORMAT_SBGR | IMO_FORMAT_WHITE_HI | IMO_FORMAT_16BIT, 3, 16, 1, 48,
     IMO_FORMAT_PLANE_WHITE_HI | IMO_FORMAT_PLANE_16BIT, 0},
    {"rgb32", 9, IMO_FORMAT_SBGR | IMO_FORMAT_WHITE_HI, 4, 8, 1, 32, IMO_FORMAT_PLANE_WHITE_HI, 0},
    {"gray8", 3, IMO_FORMAT_SGRAY | IMO_FORMAT_WHITE_HI, 1, 8, 1, 8, IMO_FORMAT_PLANE_WHITE_HI, 0},
    {"gray1", 4, IMO_FORMAT_SGRAY | IMO_FORMAT_WHITE_HI, 1, 8, 1, 1, IMO_FORMAT_PLANE_WHITE_HI, 0},
    {"cmyk32", 5, 0, 4, 8, 4, 8, IMO_FORMAT_PLANE_BLACK_HI, 0},
    {"cmyk4", 6, 0, 4, 8, 4, 1, IMO_FORMAT_PLANE_BLACK_HI, 0},
    {"cmyk12", 7, 0, 4, 8, 4, 3, IMO_FORMAT_PLANE_BLACK_HI, 0},
    {"cmyk32half", 8, 0, 4, 8, 4, 8, IMO_FORMAT_PLANE_BLACK_HI, 3},
};
enum { FORMAT_COUNT = sizeof formats / sizeof formats[0] };

/* Memory given out by bandAlloc that neither band nor bandFree has taken back yet. */
typedef struct Block {
    struct Block* next;
    void* memory;
} Block;

typedef struct Recorder {
    const ImxCallbackTable* callbacks; /* null after ImoInitialize */
    /* Belongs to the host and is handed back with each callback, unread. */
    void* host;
    /* Guards the counts of failures, the calls file and the list of blocks. */
    pthread_mutex_t mutex; /* bands may come on a thread of their own */

    /* Empty when nothing is to be written; the bitmaps, the tickets and calls.txt all depend on
       it. */
    char out[MAX_PATH];
    FILE* calls;
    bool wantsSides, wantsBands, sendsEvents, sendsPixels;
    /* Either may be null, but one of the two is set once the settings are read, which formatOf
       relies on. */
    const Format* color;
    const Format* gray;
    /* Across and down; 0 leaves the resolution that the host asked for. */
    uint32_t resolution[2];
    char unanswered[512];
    char order[512];
    Answer answers[MAX_ANSWERS];
    int answerCount;
    Failure failures[MAX_FAILURES];
    int failureCount;
    Failure lightening; /* its code is not used */
    /* Set in record under the mutex and read in convertColor without it, hence atomic. It isn't
       cleared again. */
    _Atomic bool isLight;

    int jobs, documents, sheets, sides, bands; /* counted from 1; sides and bands begin anew */
    IMO_BITMAP side;                           /* the side so far, with planes of our own */
    Block* blocks;                             /* band memory that is out */
} Recorder;

/* Device pixels to one of a plane, across and down. */
static uint32_t stepOf(const Format* format, uint32_t plane) {
    /* For cmyk32half the planes of C, M and Y give 2 and black gives 1; formats without half
       planes give 1 throughout. */
    return plane < format->halfPlanes ? 2 : 1;
}

/* ---- Settings ------------------------------------------------------------------------------ */

/* Whether a word stands in a list of words between commas. */
static bool lists(const char* list, const char* word) {
    const size_t length = strlen(word);
    /* Goes from word to word and compares lengths first, so that a word isn't found inside a
       longer one: in "bandAlloc,band" the word band matches the second entry, not the first. An
       empty list holds nothing. */
    for (const char* at = list; *at; at += strcspn(at, ",")) {
        at += *at == ',';
        if (strcspn(at, ",") == length && memcmp(at, word, length) == 0)
            return true;
    }
    return false;
}

static const Format* findFormat(const char* name, size_t length) {
    for (int i = 0; i < FORMAT_COUNT; ++i) {
        /* The name isn't terminated when it is the first part of "cmyk32+gray8", hence the length.
           Comparing it also keeps cmyk32 and cmyk32half apart. */
        if (strlen(formats[i].name) == length && memcmp(formats[i].name, name, length) == 0)
            return &formats[i];
    }
    return NULL;
}

static bool setFormat(Recorder* r, const char* value) {
    /* Both go, so format=gray8 also takes away the default colour format and leaves a device that
       prints gray. */
    r->color = r->gray = NULL;
    for (;;) {
        const size_t length = strcspn(value, "+");
        const Format* format = findFormat(value, length);
        if (!format)
            return false;
        /* A format of one channel is the gray one. When two of a kind are named, the later one
           stays. */
        if (format->channels == 1)
            r->gray = format;
        else
            r->color = format;
        if (!value[length])
            return true;
        value += length + 1;
    }
}

static bool addAnswer(Recorder* r, const char* name, const char* value) {
    if (r->answerCount == MAX_ANSWERS)
        return false;
    Answer* answer = &r->answers[r->answerCount++];
    snprintf(answer->name, sizeof answer->name, "%s", name);
    /* Base 0 takes decimal and 0x numbers alike: "1,0x20" gives 1 and 32. A negative number wraps
       to 32 bits, so -1 becomes 0xFFFFFFFF. No text after the equals sign gives a count of 0. */
    for (answer->count = 0; *value && answer->count < MAX_WORDS; value += *value == ',') {
        char* end;
        answer->words[answer->count++] = (uint32_t)strtoll(value, &end, 0);
        /* No digit was read, as in "1,x": the setting is wrong. */
        if (end == value)
            return false;
        value = end;
    }
    return true;
}

static bool readCall(const char* value, Failure* failure) {
    *failure = (Failure){.call = 1, .code = IMO_ERR_UNSPECIFIED};
    /* Parts left out keep the values set above: "band" fails the first call, "band:3" the third.
       An empty value reads nothing and is refused. 39 characters and the final zero fill the name. */
    return sscanf(value, "%39[^:]:%d:%d", failure->name, &failure->call, &failure->code) >= 1;
}

/* Applies one pair. Most values go into the recorder, but `with` and `without` go into the
   caller's buffers of 512 bytes, as they matter only until the functions are offered. False makes
   the start fail. */
static bool setSetting(Recorder* r, const char* name, const char* value, char* with,
                       char* without) {
    if (strcmp(name, "out") == 0) {
        /* A path that doesn't fit is refused, since a cut one would name another folder. */
        return snprintf(r->out, sizeof r->out, "%s", value) < (int)sizeof r->out;
    } else if (strcmp(name, "files") == 0) {
        /* Each word but these two, such as none, turns both off. */
        r->wantsSides = strcmp(value, "sides") == 0;
        r->wantsBands = strcmp(value, "bands") == 0;
    } else if (strcmp(name, "data") == 0) {
        r->sendsEvents = strcmp(value, "events") == 0;
        r->sendsPixels = strcmp(value, "pixels") == 0;
    } else if (strcmp(name, "format") == 0) {
        return setFormat(r, value);
    } else if (strcmp(name, "resolution") == 0) {
        const int count = sscanf(value, "%ux%u", &r->resolution[0], &r->resolution[1]);
        /* "600" holds for both axes, "600x300" gives each its own. */
        if (count == 1)
            r->resolution[1] = r->resolution[0];
        return count > 0;
    } else if (strncmp(name, "answer.", 7) == 0) {
        return addAnswer(r, name + 7, value);
    } else if (strcmp(name, "unanswered") == 0) {
        snprintf(r->unanswered, sizeof r->unanswered, "%s", value);
    } else if (strcmp(name, "order") == 0) {
        snprintf(r->order, sizeof r->order, "%s", value);
    } else if (strcmp(name, "with") == 0) {
        snprintf(with, 512, "%s", value);
    } else if (strcmp(name, "without") == 0) {
        snprintf(without, 512, "%s", value);
    } else if (strcmp(name, "fail") == 0) {
        /* The bound is asked before the count goes up, so the index stays inside the array. */
        return r->failureCount < MAX_FAILURES && readCall(value, &r->failures[r->failureCount++]);
    } else if (strcmp(name, "lighten") == 0) {
        return readCall(value, &r->lightening);
    } else {
        /* An unknown name is an error, so that a misspelt setting doesn't pass without notice. */
        return false;
    }
    return true;
}

/* Text without settings (a printer's name) says nothing; a wrong setting is an error. */
static bool readSettings(Recorder* r, const char* text, char* with, char* without) {
    if (!text || !strchr(text, '='))
        return true;
    /* strtok_r writes zeros into the text it splits, and the host's text and the environment must
       stay as they are. */
    char* copy = strdup(text);
    char* rest = copy;
    bool isGood = copy != NULL;
    /* Empty pieces are skipped, so a semicolon at the end or two in a row do no harm. */
    for (char* pair; isGood && (pair = strtok_r(rest, ";", &rest)) != NULL;) {
        /* Splits at the first equals sign; a value may hold further ones, but no semicolon. */
        char* value = strchr(pair, '=');
        if (value)
            *value++ = 0;
        isGood = value && setSetting(r, pair, value, with, without);
        if (!isGood)
            fprintf(stderr, "recorder: bad setting \"%s\"\n", pair);
    }
    free(copy);
    return isGood;
}

/* ---- The record ---------------------------------------------------------------------------- */

static void send(Recorder* r, const void* data, uint32_t size) {
    /* Empty pieces are held back, because a write of size 0 is what jobEnd makes to finish.
       Without callbacks there is nobody to send to. */
    if (r->callbacks && size > 0)
        r->callbacks->jobDataWrite(r->host, data, size);
}

/* Counts a call. */
static bool isDue(Failure* failure, const char* name) {
    /* The name is compared first, so the count moves only for calls of that name. A call of 0 is
       due each time. */
    return strcmp(failure->name, name) == 0 &&
           (++failure->seen == failure->call || failure->call == 0);
}

/* Writes a call's line and finds out what it is to fail with, 0 when it is to succeed. The line
 * goes to the printer, too, when the call is one of the job's events. */
static int32_t record(Recorder* r, bool isEvent, const char* name, const char* format,
                      va_list arguments) {
    char line[2048];
    /* The longest code, " = -2147483648", takes 14 characters and the line's end one more. */
    const int room = (int)sizeof line - 20; /* for the code and the end of the line */
    int length = snprintf(line, (size_t)room, "%s", name);
    /* vsnprintf answers the length that the whole text would have had, so the sum may pass the
       buffer; the next lines bring it back to what was really written. */
    length += vsnprintf(line + length, (size_t)(room - length), format, arguments);
    if (length >= room)
        length = room - 1;

    int32_t code = 0;
    pthread_mutex_lock(&r->mutex);
    /* Goes through all entries even after one is due, since each has to count this call. When
       several are due, the last one's code holds. */
    for (int i = 0; i < r->failureCount; ++i) {
        if (isDue(&r->failures[i], name))
            code = r->failures[i].code;
    }
    /* Without the setting the name is empty and no call matches it. The flag is set before the
       flush, so a colour asked for after it is light already. The mutex is held meanwhile, so the
       host must not call into this module from cacheFlush. */
    if (isDue(&r->lightening, name) && r->callbacks) {
        r->isLight = true;
        r->callbacks->cacheFlush(r->host, IMX_CACHE_TEXTURE | IMX_CACHE_COLOR | IMX_CACHE_OTHER);
    }
    if (code != 0)
        length += snprintf(line + length, 16, " = %d", code);
    /* Takes the place of the final zero: from here on the line is known by its length. */
    line[length++] = '\n';
    if (r->calls) {
        fwrite(line, 1, (size_t)length, r->calls);
        /* Flushed line by line, so that the file is complete up to the last call even if the
           process dies in the next. */
        fflush(r->calls);
    }
    pthread_mutex_unlock(&r->mutex);
    /* Sent after the mutex is released, so other threads needn't wait for the printer. An event
       that fails leaves no line in the printer's data, only in calls.txt. */
    if (isEvent && code == 0 && r->sendsEvents)
        send(r, line, (uint32_t)length);
    return code;
}

/* For calls that belong to no event, such as questions and colours: they go into calls.txt but not
   to the printer, as the host may make more or fewer of them for the same page. */
static int32_t note(Recorder* r, const char* name, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int32_t code = record(r, false, name, format, arguments);
    va_end(arguments);
    return code;
}

/* For what makes up the job: with data=events its line is also the printer's data. */
static int32_t event(Recorder* r, const char* name, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int32_t code = record(r, true, name, format, arguments);
    va_end(arguments);
    return code;
}

/* Printing a null pointer with %s is undefined in C. */
static const char* text(const char* value) {
    return value ? value : "(null)";
}

/* Bytes in a row, rounded up to a multiple of 4: 10 pixels of 24 bits are 240 bits, (240 + 31) /
   32 = 8 words, 32 bytes. The product is taken in 64 bits, so it can't overflow. */
static uint32_t strideFor(uint32_t width, uint32_t bits) {
    return (uint32_t)(((uint64_t)width * bits + 31) / 32 * 4);
}

/* Writes a plane as a portable bitmap: 1 bit as PBM (1 = black), 8 as PGM, 24 and 48 as PPM; other
 * depths as a PGM of the rows' bytes. */
static void writePlane(const char* path, const IMO_PLANE* plane, bool isBlackHigh) {
    FILE* file = fopen(path, "wb");
    if (!file) {
        fprintf(stderr, "recorder: cannot write %s\n", path);
        return;
    }
    const uint32_t bits = plane->bitsPerPixel;
    /* The bytes that hold pixels; the rest of the stride is padding and doesn't go into the file. */
    const uint32_t bytes = (uint32_t)(((uint64_t)plane->width * bits + 7) / 8);
    if (bits == 1)
        fprintf(file, "P4\n%u %u\n", plane->width, plane->height);
    else if (bits == 24 || bits == 48)
        fprintf(file, "P6\n%u %u\n%u\n", plane->width, plane->height, bits == 48 ? 65535 : 255);
    else
        fprintf(file, "P5\n%u %u\n255\n", bytes, plane->height);
    for (uint32_t y = 0; y < plane->height; ++y) {
        const uint8_t* row = (const uint8_t*)plane->data + (size_t)y * plane->stride;
        for (uint32_t i = 0; i < bytes; ++i) {
            uint32_t from = i;
            /* Portable bitmaps want red first, so bytes 0, 1, 2 of the file come from 2, 1, 0 of
               the plane. With 48 bits, turning all six bytes round changes the order of the
               channels and of each sample's two bytes at once; without the turn, i ^ 1 swaps just
               the bytes of a sample. */
            if (bits == 24 && plane->flags & IMO_PLANE_REVERSE)
                from = i / 3 * 3 + 2 - i % 3;
            else if (bits == 48) /* big-endian samples, and the channels turned round if need be */
                from = (plane->flags & IMO_PLANE_REVERSE) ? i / 6 * 6 + 5 - i % 6 : i ^ 1;
            /* Planes of one bit where 1 is white are inverted, as 1 is black in PBM. Other depths
               go out as they are, so a plane of ink looks like a negative: full ink is 255, which
               PGM shows as white. */
            putc(bits == 1 && !isBlackHigh ? ~row[from] & 0xFF : row[from], file);
        }
    }
    /* Buffered bytes may be written only now, so a full disk can first show here. */
    if (fclose(file) != 0)
        fprintf(stderr, "recorder: cannot write %s\n", path);
}

static const Format* formatOf(const Recorder* r, uint32_t id) {
    /* Gray when its id matches, otherwise the colour format if there is one. An id that belongs to
       neither gets a format, too, so callers needn't check for null. */
    return r->gray && r->gray->id == id ? r->gray : r->color ? r->color : r->gray;
}

static void writeBitmap(const Recorder* r, const IMO_BITMAP* bitmap, const char* name) {
    const bool isBlackHigh = formatOf(r, bitmap->format)->planeFlags & IMO_FORMAT_PLANE_BLACK_HI;
    for (uint32_t i = 0; i < bitmap->planeCount; ++i) {
        const IMO_PLANE* plane = &bitmap->planes[i];
        const char* ending = plane->bitsPerPixel == 1   ? "pbm"
                             : plane->bitsPerPixel < 24 ? "pgm"
                                                        : "ppm";
        char path[MAX_PATH + 80];
        char number[12] = "";
        /* Several planes are numbered from 0: the third plane of the second sheet's first side is
           job1-sheet2-side1.2.pgm. A single plane has no number. */
        if (bitmap->planeCount > 1)
            snprintf(number, sizeof number, ".%u", i);
        snprintf(path, sizeof path, "%s/%s%s.%s", r->out, name, number, ending);
        writePlane(path, plane, isBlackHigh);
    }
}

/* ---- Sides and bands ----------------------------------------------------------------------- */

static void dropSide(Recorder* r) {
    /* planeCount covers just the planes whose memory shapeSide has allocated. Clearing the whole
       side afterwards sets it to 0, which addToSide takes as a side without shape. */
    for (uint32_t i = 0; i < r->side.planeCount; ++i)
        free(r->side.planes[i].data);
    memset(&r->side, 0, sizeof r->side);
}

static void beginSide(Recorder* r, const IMO_RECT* rect) {
    /* A side whose end never came may still hold planes. */
    dropSide(r);
    ++r->sides;
    r->bands = 0;
    r->side.x = rect->left;
    r->side.y = rect->top;
    /* An empty or reversed rectangle gives 0; the plain difference would wrap to a huge size. */
    r->side.width = rect->right > rect->left ? (uint32_t)(rect->right - rect->left) : 0;
    r->side.height = rect->bottom > rect->top ? (uint32_t)(rect->bottom - rect->top) : 0;
}

/* The side's own planes take their shape from the first band and begin as background. */
static bool shapeSide(Recorder* r, const IMO_BITMAP* band) {
    const bool isWhiteHigh = !(formatOf(r, band->format)->planeFlags & IMO_FORMAT_PLANE_BLACK_HI);
    r->side.format = band->format;
    for (uint32_t i = 0; i < band->planeCount; ++i) {
        /* Depth and flags come from the band, and for a moment so does the pointer to its pixels.
           The size, the stride and the memory are then replaced by the side's own. */
        IMO_PLANE* plane = &r->side.planes[i];
        *plane = band->planes[i];
        plane->width = r->side.width / stepOf(formatOf(r, band->format), i);
        plane->height = r->side.height / stepOf(formatOf(r, band->format), i);
        plane->stride = strideFor(plane->width, plane->bitsPerPixel);
        const size_t size = (size_t)plane->stride * plane->height;
        /* One byte more, so that a side of size 0 doesn't ask for nothing, for which malloc may
           answer null. */
        plane->data = malloc(size + 1);
        if (!plane->data)
            return false;
        /* Places that no band covers stay white: all bits set where high is white, none where high
           is ink. */
        memset(plane->data, isWhiteHigh ? 0xFF : 0, size);
        /* Counted only once its memory is there, so that dropSide never frees the band's pixels. */
        r->side.planeCount = i + 1;
    }
    return true;
}

static void copyBits(const uint8_t* from, uint8_t* to, uint32_t x, uint32_t width) {
    /* Copies bit by bit from the start of the source to bit x of the target, with the highest bit
       of a byte first. For x = 10 the first bit goes to byte 1 under the mask 0x20. Bits are set
       and cleared, and those beside them keep their value. */
    for (uint32_t i = 0; i < width; ++i) {
        const uint8_t mask = (uint8_t)(0x80 >> (x + i) % 8);
        const bool isSet = from[i / 8] & (0x80 >> i % 8);
        uint8_t* byte = &to[(x + i) / 8];
        *byte = (uint8_t)(isSet ? *byte | mask : *byte & ~mask);
    }
}

static void addToSide(Recorder* r, const IMO_BITMAP* band) {
    /* Shaped by the first band that comes, as the planes' depth isn't known before. */
    if (r->side.planeCount == 0 && !shapeSide(r, band))
        return;
    for (uint32_t i = 0; i < r->side.planeCount && i < band->planeCount; ++i) {
        const IMO_PLANE* from = &band->planes[i];
        IMO_PLANE* to = &r->side.planes[i];
        const uint32_t step = stepOf(formatOf(r, band->format), i);
        /* The band's place on the side, in pixels of this plane: 256 rows down the page are 128
           rows in a plane of half the resolution. */
        const int64_t x = ((int64_t)band->x - r->side.x) / step;
        const int64_t y = ((int64_t)band->y - r->side.y) / step;
        /* A plane without pixels leaves the background as it is. One that begins outside the side
           is passed over. */
        if (!from->data || x < 0 || y < 0 || x >= to->width)
            continue;
        /* What sticks out on the right is cut here, and the loop's second condition cuts what is
           below, so nothing is written past the side's memory. */
        const uint32_t room = to->width - (uint32_t)x;
        const uint32_t width = from->width < room ? from->width : room;
        for (uint32_t row = 0; row < from->height && y + row < to->height; ++row) {
            const uint8_t* source = (const uint8_t*)from->data + (size_t)row * from->stride;
            uint8_t* target = (uint8_t*)to->data + (size_t)(y + row) * to->stride;
            /* Below 8 bits a pixel may begin inside a byte, so it takes the slow way. */
            if (to->bitsPerPixel < 8)
                copyBits(source, target, (uint32_t)x * to->bitsPerPixel, width * to->bitsPerPixel);
            else
                memcpy(target + (size_t)x * (to->bitsPerPixel / 8), source,
                       (size_t)width * (to->bitsPerPixel / 8));
        }
    }
}

/* A sum that tells apart bands with different pixels; padding doesn't count. */
static uint32_t sumOf(const IMO_PLANE* plane) {
    /* Each byte goes in with an exclusive or and a multiplication that wraps at 32 bits, so the
       order of the bytes counts, not just their values. A plane without data gives this first
       number. */
    uint32_t sum = 2166136261u;
    const size_t bytes = ((size_t)plane->width * plane->bitsPerPixel + 7) / 8;
    for (uint32_t y = 0; plane->data && y < plane->height; ++y) {
        const uint8_t* row = (const uint8_t*)plane->data + (size_t)y * plane->stride;
        for (size_t i = 0; i < bytes; ++i)
            sum = (sum ^ row[i]) * 16777619u;
    }
    return sum;
}

static void sendPixels(Recorder* r, const IMO_BITMAP* band) {
    /* One plane after the other, each row without its padding and with nothing in between, so the
       receiver has to know the band's size and format. */
    for (uint32_t i = 0; i < band->planeCount; ++i) {
        const IMO_PLANE* plane = &band->planes[i];
        const uint32_t bytes = (uint32_t)(((uint64_t)plane->width * plane->bitsPerPixel + 7) / 8);
        for (uint32_t y = 0; plane->data && y < plane->height; ++y)
            send(r, (const uint8_t*)plane->data + (size_t)y * plane->stride, bytes);
    }
}

/* Takes a block out of the list; false when it isn't there. */
static bool takeBlock(Recorder* r, const void* memory) {
    bool isFound = false;
    pthread_mutex_lock(&r->mutex);
    /* Walks along the links themselves, so the first block is taken out like any other. It frees
       the entry but not the memory, which passes to the caller. */
    for (Block** at = &r->blocks; *at; at = &(*at)->next) {
        if ((*at)->memory == memory) {
            Block* block = *at;
            *at = block->next;
            free(block);
            isFound = true;
            break;
        }
    }
    pthread_mutex_unlock(&r->mutex);
    return isFound;
}

/* Records the band first, then uses its pixels unless the call is to fail, and at last takes back
   memory that bandAlloc gave out. The pixels must not be touched after that. */
static int32_t band(void* module, const IMO_BITMAP* band) {
    Recorder* r = module;
    /* When no one will see the line, 0 stands for the sum and the pixels aren't read for it. */
    const bool isRead = r->calls || r->sendsEvents; /* the sums take long */
    char planes[512];
    int length = 0;
    for (uint32_t i = 0; i < band->planeCount && i < IMO_PLANES_MAX; ++i) {
        const IMO_PLANE* plane = &band->planes[i];
        length +=
            snprintf(planes + length, sizeof planes - (size_t)length,
                     " [%ux%u bits=%u flags=0x%x writes=%u sum=%08x]", plane->width, plane->height,
                     plane->bitsPerPixel, plane->flags, plane->content, isRead ? sumOf(plane) : 0);
    }
    const int32_t code = event(r, "band", " format=%u at=%d,%d size=%ux%u%s", band->format, band->x,
                               band->y, band->width, band->height, planes);
    if (code == 0) {
        /* Counted before the name is made, so the first file of a side ends in band001. A band
           that was refused isn't counted, drawn or sent. */
        ++r->bands;
        if (r->sendsPixels)
            sendPixels(r, band);
        if (r->out[0] && r->wantsSides)
            addToSide(r, band);
        if (r->out[0] && r->wantsBands) {
            char name[64];
            snprintf(name, sizeof name, "job%d-sheet%d-side%d-band%03d", r->jobs, r->sheets,
                     r->sides, r->bands);
            writeBitmap(r, band, name);
        }
    }
    /* A band in memory of ours is ours again. */
    void* memory = band->planeCount > 0 ? band->planes[0].data : NULL;
    /* Done even when the call fails. The address has to be the start of a block of ours; the
       host's own memory isn't in the list and is left alone. */
    if (memory && takeBlock(r, memory))
        free(memory);
    return code;
}

static int32_t bandAlloc(void* module, uint64_t size, uint32_t alignment, void** memory) {
    Recorder* r = module;
    const int32_t code =
        note(r, "bandAlloc", " size=%llu alignment=%u", (unsigned long long)size, alignment);
    if (code != 0)
        return code;
    Block* block = malloc(sizeof *block);
    /* The alignment is an exponent: 6 means 64 bytes, and less than 4 is raised to 16 bytes. The
       size becomes a multiple of it, as aligned_alloc wants, with at least one step even for size
       0: 100 bytes at 64 become 164 / 64 * 64 = 128. */
    const size_t step = (size_t)1 << (alignment < 4 ? 4 : alignment);
    *memory = block ? aligned_alloc(step, (size + step) / step * step) : NULL;
    /* Either allocation may have failed. When it was the block, free gets null, which does
       nothing. */
    if (!*memory) {
        free(block);
        return IMO_ERR_OUTOFMEMORY;
    }
    pthread_mutex_lock(&r->mutex);
    *block = (Block){r->blocks, *memory};
    r->blocks = block;
    pthread_mutex_unlock(&r->mutex);
    return IMO_ERR_SUCCESS;
}

static int32_t bandFree(void* module, void* memory) {
    /* Taken out of the list before anything is freed, so of two calls with the same address the
       second finds nothing. A code set by `fail` is answered, but the memory is given back all the
       same. */
    const bool isOurs = takeBlock(module, memory);
    const int32_t code = note(module, "bandFree", isOurs ? "" : " of memory that is not out");
    if (!isOurs)
        return IMO_ERR_INVALIDPARAM;
    free(memory);
    return code;
}

/* ---- Colours ------------------------------------------------------------------------------- */

/* How samples lie in memory. */
typedef struct Samples {
    uint32_t channels;
    /* Reversed means that the last channel comes first, as in B, G, R. */
    bool is16Bit, isReversed;
} Samples;

static uint32_t getSample(const Samples* s, const uint8_t* pixel, uint32_t channel) {
    const uint32_t at = s->isReversed ? s->channels - 1 - channel : channel;
    /* Samples of 16 bits have the low byte first, so the second byte is the high one: 0x1234 gives
       0x12. All sums here are done with 8 bits. */
    return s->is16Bit ? pixel[2 * at + 1] : pixel[at];
}

static void putSample(const Samples* s, uint8_t* pixel, uint32_t channel, uint32_t value) {
    const uint32_t at = s->isReversed ? s->channels - 1 - channel : channel;
    if (s->is16Bit)
        pixel[2 * at] = pixel[2 * at + 1] = (uint8_t)value;
    else
        pixel[at] = (uint8_t)value;
}

/* Any pixel to any other, by its channel count: 1 gray, 3 RGB, 4 CMYK. No colour science. */
static void convertPixel(const Samples* from, const uint8_t* source, const Samples* to,
                         uint8_t* destination) {
    uint32_t rgb[3];
    /* The light that black lets through; sources without black let all of it through. With cyan 55
       and black 127, red becomes (255 - 55) * 128 / 255 = 100. */
    const uint32_t key = from->channels == 4 ? 255 - getSample(from, source, 3) : 255;
    for (uint32_t i = 0; i < 3; ++i) {
        /* A gray source has one channel, which serves for red, green and blue. */
        const uint32_t sample = getSample(from, source, from->channels < 3 ? 0 : i);
        rgb[i] = from->channels == 4 ? (255 - sample) * key / 255 : sample;
    }
    if (to->channels < 3) {
        /* The weights add up to 256, so white stays 255; 128 rounds to the nearest. */
        putSample(to, destination, 0, (77 * rgb[0] + 150 * rgb[1] + 29 * rgb[2] + 128) >> 8);
    } else if (to->channels == 3) {
        for (uint32_t i = 0; i < 3; ++i)
            putSample(to, destination, i, rgb[i]);
    } else {
        /* The brightest channel decides how much black is used, and the other inks make up the
           rest: 200, 100, 0 gives C 0, M 127, Y 255, K 55. For pure black the brightest is 0, so
           the division is left out and black ink does it alone. */
        uint32_t brightest = rgb[0] > rgb[1] ? rgb[0] : rgb[1];
        brightest = rgb[2] > brightest ? rgb[2] : brightest;
        for (uint32_t i = 0; i < 3; ++i)
            putSample(to, destination, i, brightest ? (brightest - rgb[i]) * 255 / brightest : 0);
        putSample(to, destination, 3, 255 - brightest);
    }
}

static Samples samplesOfFormat(const Format* format) {
    return (Samples){format->channels, format->bitsPerChannel == 16,
                     (format->flags & IMO_FORMAT_SBGR) != 0};
}

static Samples samplesOfPlane(const IMO_PLANE* plane) {
    const bool is16Bit = plane->flags & IMO_PLANE_16BIT;
    /* Whole samples a pixel: 24 bits are 3 channels, 48 bits with 16 each also 3. Planes of fewer
       than 8 bits come out with 0, which convertPlanes refuses. */
    return (Samples){plane->bitsPerPixel / (is16Bit ? 16 : 8), is16Bit,
                     (plane->flags & IMO_PLANE_REVERSE) != 0};
}

static Samples samplesOfColor(const IMO_COLOR* color) {
    return (Samples){color->channels, (color->flags & IMO_COLOR_16BIT) != 0,
                     (color->flags & IMO_COLOR_REVERSE) != 0};
}

static int32_t convertColor(void* module, uint32_t format, uint8_t* colorHints, uint32_t pixelCount,
                            const uint8_t* source, uint8_t* destination) {
    /* Notes the first pixel's colour, so there has to be at least one. */
    const int32_t code = note(module, "convertColor", " format=%u hints=0x%x bgr=%02x%02x%02x",
                              format, *colorHints, source[0], source[1], source[2]);
    /* The source is always B, G, R with 8 bits each. */
    const Samples from = {3, false, true};
    const Samples to = samplesOfFormat(formatOf(module, format));
    const uint32_t size = to.channels * (to.is16Bit ? 2 : 1);
    for (uint32_t i = 0; code == 0 && i < pixelCount; ++i)
        convertPixel(&from, source + 3 * i, &to, destination + size * i);
    /* Each byte of the result is halved, so a colour that the host kept from before the flush
       differs from one that it asks for afterwards. */
    for (uint32_t i = 0; ((Recorder*)module)->isLight && i < size * pixelCount; ++i)
        destination[i] /= 2;
    return code;
}

/* Works on the first plane of each bitmap, whose pixels hold all their channels together. The
   caller says how to write: convertImage goes by the device's format, convertImageEx by the flags
   of the destination's plane. */
static int32_t convertPlanes(const IMO_BITMAP* source, Samples writer, IMO_BITMAP* destination) {
    const IMO_PLANE* from = &source->planes[0];
    const IMO_PLANE* to = &destination->planes[0];
    const Samples reader = samplesOfPlane(from);
    if (reader.channels == 0 || writer.channels == 0)
        return IMO_ERR_UNSUPPORTED;
    /* Stops at the smaller of the two sizes, in rows as well as in columns. */
    for (uint32_t y = 0; y < from->height && y < to->height; ++y) {
        const uint8_t* in = (const uint8_t*)from->data + (size_t)y * from->stride;
        uint8_t* out = (uint8_t*)to->data + (size_t)y * to->stride;
        for (uint32_t x = 0; x < from->width && x < to->width; ++x)
            convertPixel(&reader, in + (size_t)x * (from->bitsPerPixel / 8), &writer,
                         out + (size_t)x * (to->bitsPerPixel / 8));
    }
    return IMO_ERR_SUCCESS;
}

static int32_t convertImage(void* module, uint32_t colorHints, const IMO_BITMAP* source,
                            IMO_BITMAP* destination) {
    const int32_t code = note(module, "convertImage", " format=%u hints=0x%x size=%ux%u",
                              destination->format, colorHints, source->width, source->height);
    const Samples writer = samplesOfFormat(formatOf(module, destination->format));
    return code ? code : convertPlanes(source, writer, destination);
}

static int32_t convertColorEx(void* module, uint32_t sourceSpace, const IMO_COLOR* source,
                              uint32_t destinationKind, IMO_COLOR* destination, IMO_OBJINFO* info) {
    const int32_t code =
        note(module, "convertColorEx", " from=%u channels=%u to=%u channels=%u hints=0x%x",
             sourceSpace, source->channels, destinationKind, destination->channels, info->hints);
    /* Both sides describe themselves, so this also takes gray, CMYK or 16-bit colours, where
       convertColor takes B, G, R alone. */
    const Samples from = samplesOfColor(source);
    const Samples to = samplesOfColor(destination);
    if (code == 0)
        convertPixel(&from, source->samples, &to, destination->samples);
    return code;
}

static int32_t convertImageEx(void* module, const IMO_BITMAP* source, IMO_BITMAP* destination,
                              IMO_OBJINFO* info) {
    const int32_t code =
        note(module, "convertImageEx", " from=%u to=%u size=%ux%u hints=0x%x", source->format,
             destination->format, source->width, source->height, info->hints);
    return code ? code
                : convertPlanes(source, samplesOfPlane(&destination->planes[0]), destination);
}

static int32_t profileAdd(void* module, uint32_t id, uint32_t size, const void* profile) {
    (void)profile;
    /* The profile is neither read nor kept; converting colours doesn't depend on it. */
    return note(module, "profileAdd", " id=%u size=%u", id, size);
}
static int32_t profileRemove(void* module, uint32_t id) {
    return note(module, "profileRemove", " id=%u", id);
}

/* ---- Textures ------------------------------------------------------------------------------ */

/* Thresholds for planes of one bit: an ordered pattern of 8 by 8. */
static bool isInked(uint32_t ink, uint32_t x, uint32_t y) {
    uint32_t rank = 0;
    /* The lowest bits of x and y become the highest of the rank, so neighbours get ranks far
       apart. Each of the 64 places has a rank of its own from 0 to 63. */
    for (uint32_t bit = 0; bit < 3; ++bit)
        rank = rank << 2 | (((x ^ y) >> bit & 1) << 1 | (y >> bit & 1));
    /* Ink 0 sets no place, since 0 isn't above 127, and 255 sets all: 16320 is above 63 * 255 +
       127 = 16192. Ink 128 sets the ranks 0 to 31, half of them. */
    return ink * 64 > rank * 255 + 127;
}

/* Gives a texture's plane its shape and memory. */
static bool makePlane(const Recorder* r, const Format* format, uint32_t width, uint32_t height,
                      IMO_PLANE* plane) {
    plane->bitsPerPixel = (uint8_t)format->bitsPerPlane;
    plane->content = 1;
    plane->width = width;
    plane->height = height;
    plane->stride = strideFor(width, format->bitsPerPlane);
    /* The memory comes from the host, and what is dropped goes back by textureFree; malloc and
       free would not fit together with it. This needs the callbacks, so textures are offered only
       with them. */
    plane->data = r->callbacks->textureAlloc(r->host, plane->stride * height);
    return plane->data != NULL;
}

static void dropTexture(const Recorder* r, IMO_TEXTURE* texture) {
    for (uint32_t i = 0; i < texture->planeCount; ++i) {
        /* Planes with an immediate value, or whose allocation failed, have no memory to give back. */
        if (texture->planes[i].data)
            r->callbacks->textureFree(r->host, texture->planes[i].data);
    }
    memset(texture, 0, sizeof *texture);
}

/* Device pixels to a texture's planes. */
static int32_t fillTexture(const Recorder* r, const Format* format, const IMO_BITMAP* image,
                           IMO_TEXTURE* texture) {
    /* All the pixels are in the image's first plane, channel beside channel; this splits them up
       into the planes that the format has. */
    const IMO_PLANE* from = &image->planes[0];
    const Samples samples = samplesOfFormat(format);
    const bool isWhiteHigh = !(format->planeFlags & IMO_FORMAT_PLANE_BLACK_HI);
    const uint32_t pixelBytes = format->channels * format->bitsPerChannel / 8;
    texture->format = format->id;
    texture->x = image->x;
    texture->y = image->y;
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        IMO_PLANE* to = &texture->planes[i];
        const uint32_t step = stepOf(format, i);
        /* Rounded up, so that the last odd pixel has a place: 5 pixels make 3 in a plane of half
           the resolution. */
        if (!makePlane(r, format, (from->width + step - 1) / step, (from->height + step - 1) / step,
                       to)) {
            /* Gives back the planes made so far and leaves the texture empty, so that the host
               doesn't get half of one. */
            dropTexture(r, texture);
            return IMO_ERR_OUTOFMEMORY;
        }
        texture->planeCount = i + 1;
        /* Bits are only added below, so they have to begin as 0. It also makes the padding the
           same each time. */
        memset(to->data, 0, (size_t)to->stride * to->height);
        for (uint32_t y = 0; y < to->height; ++y) {
            /* A plane of half the resolution takes the first pixel of each two by two; the other
               three aren't mixed in. */
            const uint8_t* in = (const uint8_t*)from->data + (size_t)y * step * from->stride;
            uint8_t* out = (uint8_t*)to->data + (size_t)y * to->stride;
            for (uint32_t x = 0; x < to->width; ++x, in += step * pixelBytes) {
                if (format->bitsPerPlane == 1) {
                    const uint32_t value = getSample(&samples, in, i);
                    /* The threshold goes by the place on the page, not in the image, so that the
                       pattern runs on without a seam where two textures meet. isInked wants an
                       amount of ink, so values where high is white are turned round. */
                    const bool ink = isInked(isWhiteHigh ? 255 - value : value,
                                             x + (uint32_t)image->x, y + (uint32_t)image->y);
                    /* The bit is set for ink where high is ink, and for no ink where high is
                       white. */
                    if (ink != isWhiteHigh)
                        out[x / 8] |= (uint8_t)(0x80 >> x % 8);
                } else if (format->bitsPerPlane == 3) {
                    const uint8_t value = (uint8_t)getSample(&samples, in, i);
                    /* Takes the top three bits of the sample, and the pixels follow each other
                       without gaps: pixel 3 begins at bit 9. */
                    copyBits(&value, out, 3 * x, 3);
                } else if (format->planeCount == 1) {
                    memcpy(out + (size_t)x * pixelBytes, in, pixelBytes);
                } else {
                    out[x] = (uint8_t)getSample(&samples, in, i);
                }
            }
        }
    }
    return IMO_ERR_SUCCESS;
}

/* Planes of one bit get a tile that repeats, others their value at once. */
static int32_t fillSolid(const Recorder* r, uint32_t formatId, const uint8_t* pixel,
                         IMO_TEXTURE* texture) {
    const Format* format = formatOf(r, formatId);
    if (format->bitsPerPlane == 1) {
        /* 32 by 8 pixels hold a whole number of the 8 by 8 patterns, so the tile can repeat
           without a seam, and 32 bits fill a row exactly. The formats with planes of one bit have
           one byte a channel and at most four channels, so the pixels fit. */
        uint8_t tile[8 * 32 * 8];
        IMO_BITMAP image = {.width = 32, .height = 8, .planeCount = 1};
        const uint32_t size = format->channels;
        for (uint32_t i = 0; i < 32 * 8; ++i)
            memcpy(tile + i * size, pixel, size);
        image.planes[0].width = 32;
        image.planes[0].height = 8;
        image.planes[0].stride = 32 * size;
        image.planes[0].data = tile;
        return fillTexture(r, format, &image, texture);
    }
    const Samples samples = samplesOfFormat(format);
    texture->format = format->id;
    texture->planeCount = format->planeCount;
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        IMO_PLANE* plane = &texture->planes[i];
        /* The value stands in the plane itself, so no texture memory is asked for. */
        plane->bitsPerPixel = (uint8_t)format->bitsPerPlane;
        plane->flags = IMO_PLANE_IMMEDIATE;
        plane->content = 1;
        /* A single plane takes the pixel whole, such as 6 bytes for rgb48. Otherwise each plane
           gets its own channel, cut to its depth: with 3 bits, 200 becomes 200 >> 5 = 6. */
        if (format->planeCount == 1)
            memcpy(plane->value, pixel, format->bitsPerPlane / 8);
        else
            plane->value[0] =
                (uint8_t)(getSample(&samples, pixel, i) >> (8 - format->bitsPerPlane));
    }
    return IMO_ERR_SUCCESS;
}

static int32_t solidTexture(void* module, uint32_t format, uint8_t* colorHints,
                            const uint8_t* color, IMO_TEXTURE* texture) {
    const int32_t code = note(module, "solidTexture", " format=%u hints=0x%x color=%02x", format,
                              *colorHints, color[0]);
    /* The colour comes as a pixel of the device already, so it goes on unchanged. */
    return code ? code : fillSolid(module, format, color, texture);
}

static int32_t solidTextureEx(void* module, uint32_t format, const IMO_COLOR* color,
                              IMO_TEXTURE* texture, IMO_OBJINFO* info) {
    const int32_t code =
        note(module, "solidTextureEx", " format=%u hints=0x%x channels=%u color=%02x%02x%02x%02x",
             format, info->hints, color->channels, color->samples[0], color->samples[1],
             color->samples[2], color->samples[3]);
    if (code != 0)
        return code;
    /* The colour may come in another encoding than the device's pixels have. */
    uint8_t pixel[16] = {0};
    const Samples from = samplesOfColor(color);
    const Samples to = samplesOfFormat(formatOf(module, format));
    /* With equal channels the numbers are kept and only their order and depth change. The way
       through convertPixel would lose how a CMYK colour was divided between black and the other
       inks. */
    if (from.channels == to.channels) {
        for (uint32_t i = 0; i < to.channels; ++i)
            putSample(&to, pixel, i, getSample(&from, color->samples, i));
    } else {
        convertPixel(&from, color->samples, &to, pixel);
    }
    return fillSolid(module, format, pixel, texture);
}

static int32_t makeImageTexture(const Recorder* r, const IMO_BITMAP* image, IMO_TEXTURE* texture) {
    const Format* format = formatOf(r, image->format);
    /* The image has to come in the device's own pixels, such as 24 bits for rgb24; other depths
       would be read past their rows or at the wrong places. */
    if (image->planes[0].bitsPerPixel != format->channels * format->bitsPerChannel)
        return IMO_ERR_UNSUPPORTED;
    return fillTexture(r, format, image, texture);
}

static int32_t imageTexture(void* module, uint32_t colorHints, const IMO_BITMAP* image,
                            IMO_TEXTURE* texture) {
    const int32_t code = note(module, "imageTexture", " format=%u hints=0x%x size=%ux%u",
                              image->format, colorHints, image->width, image->height);
    return code ? code : makeImageTexture(module, image, texture);
}

static int32_t imageTextureEx(void* module, const IMO_BITMAP* image, IMO_TEXTURE* texture,
                              IMO_OBJINFO* info) {
    const int32_t code = note(module, "imageTextureEx", " format=%u hints=0x%x size=%ux%u",
                              image->format, info->hints, image->width, image->height);
    return code ? code : makeImageTexture(module, image, texture);
}

/* Only takes note: the system draws. */
static int32_t drawImage(void* module, const IMO_DRAWMATRIX* matrix, const IMO_DRAWPIXEL* pixel,
                         const IMO_DRAWSOURCE* source, const IMO_DRAWTARGET* target,
                         const IMO_DRAWSIZE* size) {
    const int32_t code =
        note(module, "drawImage", " matrix=%g,%g,%g,%g bits=%u source=%ux%u band=%d..%d size=%dx%d",
             matrix->m11, matrix->m12, matrix->m21, matrix->m22, pixel->bitsPerPixel, source->width,
             source->height, target->band.top, target->band.bottom, size->width, size->height);
    /* This answer leaves the image to the host; success would mean that it is drawn. */
    return code ? code : IMO_ERR_UNSUPPORTED;
}

/* ---- Events -------------------------------------------------------------------------------- */

static void keepTicket(const Recorder* r, uint32_t sequence, uint32_t size, const char* ticket) {
    char path[MAX_PATH + 80];
    snprintf(path, sizeof path, "%s/ticket-%u.xml", r->out, sequence);
    /* Nothing is opened without a folder or without a ticket. The name has just the sequence in
       it, so a ticket with the same number replaces the file. */
    FILE* file = r->out[0] && ticket ? fopen(path, "wb") : NULL;
    if (file) {
        fwrite(ticket, 1, size, file);
        fclose(file);
    }
}

static int32_t reset(void* module) {
    /* No event of the job: it doesn't reach the printer's data. */
    return note(module, "reset", "");
}
static int32_t notify(void* module, uint32_t what) {
    return note(module, "notify", " code=%u", what);
}

/* Takes the event's code and counts only a job that has begun. Documents, sheets and sides start
   anew, so that file names can be told apart by the job's number. */
static int32_t beginJob(Recorder* r, int32_t code) {
    if (code == 0) {
        ++r->jobs;
        r->documents = r->sheets = r->sides = 0;
    }
    return code;
}
static int32_t jobBegin(void* module, uint32_t id) {
    return beginJob(module, event(module, "jobBegin", " id=%u", id));
}
static int32_t jobBeginEx(void* module, const IMO_JOBINFO* job) {
    /* Kept before the event is recorded, so it is there even when that call is to fail. */
    keepTicket(module, job->ticketSequence, job->ticketSize, job->ticket);
    return beginJob(module, event(module, "jobBeginEx",
                                  " flags=0x%x id=%u name=\"%s\" comment=\"%s\" ticket=%u/%u",
                                  job->flags, job->jobId, text(job->name), text(job->comment),
                                  job->ticketSequence, job->ticketSize));
}
static int32_t jobEnd(void* module) {
    Recorder* r = module;
    const int32_t code = event(r, "jobEnd", "");
    /* A last write with no data, after the line of jobEnd itself. It calls the host directly,
       since send drops empty pieces. */
    if (code == 0 && r->callbacks)
        r->callbacks->jobDataWrite(r->host, NULL, 0);
    return code;
}

static int32_t documentBegin(void* module, const char* comment, uint32_t color, uint32_t zero,
                             uint32_t copies, uint32_t dataSize, const void* data) {
    (void)zero;
    (void)data;
    /* Counted whether the event succeeds or not, unlike jobs. */
    ++((Recorder*)module)->documents;
    return event(module, "documentBegin", " comment=\"%s\" color=%u copies=%u data=%u",
                 text(comment), color, copies, dataSize);
}
static int32_t documentBeginEx(void* module, const IMO_DOCINFO* document) {
    keepTicket(module, document->ticketSequence, document->ticketSize, document->ticket);
    ++((Recorder*)module)->documents;
    return event(module, "documentBeginEx",
                 " name=\"%s\" comment=\"%s\" color=%u copies=%u data=%u ticket=%u/%u",
                 text(document->name), text(document->comment), document->color, document->copies,
                 document->deviceDataSize, document->ticketSequence, document->ticketSize);
}
static int32_t documentEnd(void* module, uint32_t dataSize, const void* data) {
    (void)data;
    return event(module, "documentEnd", " data=%u", dataSize);
}
static int32_t documentEndEx(void* module, const IMO_DOCINFO* document) {
    return event(module, "documentEndEx", " data=%u", document->deviceDataSize);
}

/* All four functions for sheets come through here, so blank sheets are numbered together with
   printed ones. Sides begin again at 0 on each. */
static int32_t noteSheet(Recorder* r, const char* name, const uint32_t* resolution,
                         const uint32_t* mediaSize, uint32_t bin, const char* mediaType,
                         uint32_t duplex, uint32_t copies) {
    ++r->sheets;
    r->sides = 0;
    return event(r, name, " resolution=%ux%u media=%ux%u bin=%u type=\"%s\" duplex=%u copies=%u",
                 resolution[0], resolution[1], mediaSize[0], mediaSize[1], bin, text(mediaType),
                 duplex, copies);
}
static int32_t sheetBegin(void* module, const uint32_t resolution[2], const uint32_t mediaSize[2],
                          uint32_t bin, const char* mediaType, uint32_t duplex, uint32_t copies) {
    return noteSheet(module, "sheetBegin", resolution, mediaSize, bin, mediaType, duplex, copies);
}
static int32_t blankSheet(void* module, const uint32_t resolution[2], const uint32_t mediaSize[2],
                          uint32_t bin, const char* mediaType, uint32_t duplex, uint32_t copies) {
    return noteSheet(module, "blankSheet", resolution, mediaSize, bin, mediaType, duplex, copies);
}
static int32_t sheetBeginEx(void* module, const IMO_SHEETINFO* sheet) {
    return noteSheet(module, "sheetBeginEx", sheet->resolution, sheet->mediaSize, sheet->inputBin,
                     sheet->mediaType, sheet->duplex, sheet->copies);
}
static int32_t blankSheetEx(void* module, const IMO_SHEETINFO* sheet) {
    return noteSheet(module, "blankSheetEx", sheet->resolution, sheet->mediaSize, sheet->inputBin,
                     sheet->mediaType, sheet->duplex, sheet->copies);
}
static int32_t sheetEnd(void* module) {
    return event(module, "sheetEnd", "");
}

static int32_t sideBegin(void* module, uint32_t color, const IMO_RECT* rect, uint32_t colorHints,
                         uint32_t dataSize, const void* data) {
    (void)data;
    /* Done before the event, so the old side is gone and the count has moved on even if this call
       fails. */
    beginSide(module, rect);
    return event(module, "sideBegin", " color=%u rect=%d,%d,%d,%d hints=0x%x data=%u", color,
                 rect->left, rect->top, rect->right, rect->bottom, colorHints, dataSize);
}
static int32_t sideBeginEx(void* module, const IMO_SIDEINFO* side) {
    /* The list is only counted; what the objects are isn't recorded. */
    uint32_t objects = 0;
    for (const IMO_OBJECT* object = side->objects; object; object = object->next)
        ++objects;
    beginSide(module, &side->rect);
    return event(module, "sideBeginEx",
                 " flags=0x%x color=%u rect=%d,%d,%d,%d hints=0x%x data=%u ticket=%u/%u objects=%u",
                 side->flags, side->color, side->rect.left, side->rect.top, side->rect.right,
                 side->rect.bottom, side->hints, side->deviceDataSize, side->ticketSequence,
                 side->ticketSize, objects);
}
static int32_t blankSide(void* module, uint32_t dataSize, const void* data) {
    (void)data;
    /* A blank side takes a number but gets no bitmap, so the files of a sheet with a blank front
       begin at side2. */
    ++((Recorder*)module)->sides;
    return event(module, "blankSide", " data=%u", dataSize);
}
static int32_t blankSideEx(void* module, const IMO_SIDEINFO* side) {
    ++((Recorder*)module)->sides;
    return event(module, "blankSideEx", " data=%u", side->deviceDataSize);
}
static int32_t sideEnd(void* module) {
    Recorder* r = module;
    /* No planes means that no band was added, either because none came or because files=sides
       isn't set; then there is no file. */
    if (r->side.planeCount > 0) {
        char name[64];
        snprintf(name, sizeof name, "job%d-sheet%d-side%d", r->jobs, r->sheets, r->sides);
        writeBitmap(r, &r->side, name);
    }
    dropSide(r);
    /* The count of bands still stands, as dropSide clears only the bitmap and beginSide sets the
       count to 0. */
    return event(r, "sideEnd", " bands=%d", r->bands);
}

/* ---- Questions ----------------------------------------------------------------------------- */

static void describe(const Format* from, const uint32_t* resolution, IMO_FORMAT* to) {
    to->id = from->id;
    to->flags = from->flags;
    to->bitsPerPixel = from->channels * from->bitsPerChannel;
    to->planeCount = from->planeCount;
    for (uint32_t i = 0; i < from->planeCount; ++i) {
        to->planes[i].flags = from->planeFlags;
        to->planes[i].bitsPerPixel = (uint16_t)from->bitsPerPlane;
        /* Planes with the full resolution are left as the host filled them; half ones get their
           own, 300 for 600. */
        for (int axis = 0; axis < 2 && i < from->halfPlanes; ++axis)
            to->planes[i].resolution[axis] = (int32_t)(resolution[axis] / 2);
    }
}

static int32_t answerMedia(const Recorder* r, uint32_t* size, void* answer) {
    IMO_MEDIAFORMAT* format = answer;
    if (*size < sizeof *format)
        return IMO_ERR_BUFTOOSMALL;
    /* The answer comes with the resolution asked for and keeps it unless a setting replaces it.
       This has to come first, because describe halves what stands here. */
    if (r->resolution[0] > 0)
        memcpy(format->resolution, r->resolution, sizeof r->resolution);
    if (r->color) {
        /* Added to the flags that are there, so a device with both formats offers both. */
        format->flags |= IMO_MEDIA_FORMAT_COLOR;
        describe(r->color, format->resolution, &format->colorFormat);
    }
    if (r->gray) {
        format->flags |= IMO_MEDIA_FORMAT_GRAY;
        describe(r->gray, format->resolution, &format->grayFormat);
    }
    return IMO_ERR_SUCCESS;
}

/* The sides that `order` names, or all as they came. */
static int32_t answerOrder(const Recorder* r, const IMO_SIDEORDER* input, uint32_t* size,
                           IMO_SIDEORDER* answer) {
    /* The entries lie directly behind the header, in the question as in the answer. */
    const IMO_SIDEENTRY* sides = (const IMO_SIDEENTRY*)(input + 1);
    /* One more than there are commas: "2,1,b,0" makes 4 entries. Without the setting there are as
       many as came. */
    uint32_t count = r->order[0] ? 1 : input->entryCount;
    for (const char* at = r->order; *at; ++at)
        count += *at == ',';
    const uint32_t needed = (uint32_t)(sizeof *answer + count * sizeof(IMO_SIDEENTRY));
    /* The host learns the size it needs and can ask again with more room; nothing else is written. */
    if (*size < needed) {
        *size = needed;
        return IMO_ERR_BUFTOOSMALL;
    }
    *size = needed;
    answer->entryCount = count;
    answer->sheetCount = input->sheetCount;
    IMO_SIDEENTRY* entries = (IMO_SIDEENTRY*)(answer + 1);
    const char* at = r->order;
    for (uint32_t i = 0; i < count; ++i) {
        /* For b the number read is 0, so a blank side is a copy of the first entry, marked as
           blank and with that entry's index. */
        const uint32_t index = r->order[0] ? (uint32_t)strtoul(at, NULL, 10) : i;
        /* A number past the end copies the first entry but keeps its own index below, so the host
           is given a side it didn't name. */
        entries[i] = sides[index < input->entryCount ? index : 0];
        if (*at == 'b')
            entries[i].side = IMO_SIDE_BLANK;
        else
            entries[i].index = index;
        at += strcspn(at, ",");
        /* To the next word; without the setting both steps stay at the empty text. */
        at += *at == ',';
    }
    return IMO_ERR_SUCCESS;
}

/* More than an answer can have words, so no setting can be taken for it. */
enum { UNANSWERED = MAX_WORDS + 1 };

/* The questions that are answered with words, and their usual answers. */
static const struct {
    const char* name;
    /* How many words are answered; 0 leaves what is in the answer, and UNANSWERED refuses the
       question. */
    uint32_t count;
    uint32_t words[4];
} questions[] = {
    [IMO_QUERY_CAPS] = {"CAPS", 1, {0}},
    [IMO_QUERY_BAND_SIZE_MAX] = {"BAND_SIZE_MAX", 1, {0}},
    [IMO_QUERY_TRANSPARENCY_MODE] = {"TRANSPARENCY_MODE", 1, {0}},
    [IMO_QUERY_OPTIONS] = {"OPTIONS", 1, {0}},
    [IMO_QUERY_MEDIA_FORMAT] = {"MEDIA_FORMAT", 0, {0}},
    [IMO_QUERY_MANUAL_DUPLEX] = {"MANUAL_DUPLEX", 2, {0}},
    [IMO_QUERY_BRUSH_SCALE_DPI] = {"BRUSH_SCALE_DPI", 1, {96}},
    [IMO_QUERY_TRIM_ALIGNMENT] = {"TRIM_ALIGNMENT", 4, {1, 1, 1, 1}},
    [IMO_QUERY_PEN_SCALE_DPI] = {"PEN_SCALE_DPI", 1, {300}},
    [IMO_QUERY_THINLINE_WIDTH] = {"THINLINE_WIDTH", 1, {2}},
    [IMO_QUERY_BAND_HEIGHT] = {"BAND_HEIGHT", 2, {0}},
    [IMO_QUERY_OVERSTRIKE_PCT] = {"OVERSTRIKE_PCT", UNANSWERED, {0}},
    [IMO_QUERY_TRIM_OVERRIDE] = {"TRIM_OVERRIDE", 0, {0}},
    [IMO_QUERY_SIDE_ORDER] = {"SIDE_ORDER", 0, {0}},
    [IMO_QUERY_SIDE_MEDIA_OVERRIDE] = {"SIDE_MEDIA_OVERRIDE", 0, {0}},
    [IMO_QUERY_PROFILE_COMPATIBLE] = {"PROFILE_COMPATIBLE", 0, {0}},
    [IMO_QUERY_INTERFACE_LOGGING] = {"INTERFACE_LOGGING", 1, {0}},
    [IMO_QUERY_LARGEOBJ_LIMITS] = {"LARGEOBJ_LIMITS", 2, {1000000, 1000000}},
    [IMO_QUERY_SCALING_ALGORITHMS] = {"SCALING_ALGORITHMS", 0, {0}},
};

static int32_t query(void* module, uint32_t code, uint32_t inputSize, const void* input,
                     uint32_t* size, void* answer) {
    const Recorder* r = module;
    /* The code is the index into the table, so it is checked before the name is looked up. */
    if (code == 0 || code >= sizeof questions / sizeof questions[0])
        return IMO_ERR_BADQUERY;
    const char* name = questions[code].name;
    char called[48];
    snprintf(called, sizeof called, "query.%s", name);
    /* Under this name `fail` finds the question, as in fail=query.CAPS:1:-1. */
    const int32_t failure = note(module, called, " input=%u", inputSize);
    if (failure != 0)
        return failure;
    /* Refused questions have been recorded above, so calls.txt shows them, too. */
    if (lists(r->unanswered, name) || lists(r->unanswered, "all"))
        return IMO_ERR_BADQUERY;
    if (code == IMO_QUERY_MEDIA_FORMAT || code == IMO_QUERY_SIDE_MEDIA_OVERRIDE)
        return answerMedia(r, size, answer);
    if (code == IMO_QUERY_SIDE_ORDER)
        return answerOrder(r, input, size, answer);

    const uint32_t* words = questions[code].words;
    uint32_t count = questions[code].count;
    /* No stop at the first match: the last answer for a name holds. The environment is read after
       the initialization text, so its answers win. */
    for (int i = 0; i < r->answerCount; ++i) {
        if (strcmp(r->answers[i].name, name) == 0) {
            words = r->answers[i].words;
            count = r->answers[i].count;
        }
    }
    if (count == UNANSWERED)
        return IMO_ERR_BADQUERY;
    if (count == 0) /* what stands in the answer already is good */
        return IMO_ERR_SUCCESS;
    const uint32_t needed = count * 4;
    /* Asked before the size is overwritten. The host is told the size needed in both cases. */
    const bool fits = *size >= needed;
    *size = needed;
    if (!fits)
        return IMO_ERR_BUFTOOSMALL;
    memcpy(answer, words, needed);
    return IMO_ERR_SUCCESS;
}

/* ---- Beginning and end ---------------------------------------------------------------------- */

/* Offers a function unless `without` names it; those of a group only when `with` names the group or
 * the function. */
#define OFFER(function, group)                                         \
    if (!lists(without, #function) &&                                  \
        (!(group)[0] || lists(with, group) || lists(with, #function))) \
    functions->function = function

static void offer(const Recorder* r, ImoFunctionTable* functions, const char* with,
                  const char* without) {
    /* The setting, the field of the table and the function here share one name. Fields not offered
       aren't touched, so the host has to pass a cleared table to see which are there. */
    OFFER(reset, "");
    OFFER(band, "");
    OFFER(query, "");
    OFFER(notify, "");
    OFFER(jobEnd, "");
    OFFER(sheetEnd, "");
    OFFER(sideEnd, "");
    OFFER(jobBeginEx, "");
    OFFER(documentBeginEx, "");
    OFFER(documentEndEx, "");
    OFFER(sheetBeginEx, "");
    OFFER(blankSheetEx, "");
    OFFER(sideBeginEx, "");
    OFFER(blankSideEx, "");
    OFFER(convertColor, "");
    OFFER(convertImage, "");
    /* with=positional adds these beside the newer ones; to be called through these alone, the
       others have to be named in `without`. */
    OFFER(jobBegin, "positional");
    OFFER(documentBegin, "positional");
    OFFER(documentEnd, "positional");
    OFFER(sheetBegin, "positional");
    OFFER(blankSheet, "positional");
    OFFER(sideBegin, "positional");
    OFFER(blankSide, "positional");
    OFFER(convertColorEx, "colors");
    OFFER(convertImageEx, "colors");
    OFFER(profileAdd, "colors");
    OFFER(profileRemove, "colors");
    OFFER(bandAlloc, "bands");
    OFFER(bandFree, "bands");
    /* A group of its own name: it stays away unless it is asked for by that name. */
    OFFER(drawImage, "drawImage");
    if (r->callbacks) { /* texture memory comes through them */
        OFFER(solidTextureEx, "");
        OFFER(imageTextureEx, "");
        OFFER(solidTexture, "positional");
        OFFER(imageTexture, "positional");
    }
}

static void destroy(Recorder* r) {
    /* Works on a recorder in any state after the mutex is made, as calloc has cleared the rest.
       Band memory that is still out goes as well, so the host must not use it afterwards. */
    dropSide(r);
    while (r->blocks) {
        Block* block = r->blocks;
        r->blocks = block->next;
        free(block->memory);
        free(block);
    }
    if (r->calls)
        fclose(r->calls);
    pthread_mutex_destroy(&r->mutex);
    free(r);
}

static int32_t initialize(const char* entry, const char* initialization,
                          const ImxCallbackTable* callbacks, void* host,
                          ImoFunctionTable* functions, void** module) {
    char with[512] = "", without[512] = "";
    Recorder* r = calloc(1, sizeof *r);
    if (!r)
        return IMO_ERR_OUTOFMEMORY;
    pthread_mutex_init(&r->mutex, NULL);
    r->callbacks = callbacks;
    r->host = host;
    /* The defaults are set before the settings are read, which replace them. */
    r->wantsSides = r->sendsEvents = true;
    r->color = &formats[0];
    /* The environment comes second, so its values replace those of the text; entries of `fail`
       from both add up. A bad text ends the start before the environment is read. */
    if (!readSettings(r, initialization, with, without) ||
        !readSettings(r, getenv("LUMIDRAX_RECORDER"), with, without)) {
        destroy(r);
        return IMO_ERR_INVALIDPARAM;
    }
    if (r->out[0]) {
        char path[MAX_PATH + 16];
        snprintf(path, sizeof path, "%s/calls.txt", r->out);
        /* Appends, so that several starts of the module with the same folder fill one file. */
        r->calls = fopen(path, "a");
        if (!r->calls) {
            destroy(r);
            return IMO_ERR_WRITEFAILURE;
        }
    }
    /* The settings are known by now, so fail=ImoInitializeEx can make the start itself fail. */
    const int32_t code = note(r, entry, " text=\"%s\"", text(initialization));
    if (code != 0) {
        destroy(r);
        return code;
    }
    /* The host's table and module pointer are written last, so a failed start leaves both as they
       were. */
    offer(r, functions, with, without);
    *module = r;
    return IMO_ERR_SUCCESS;
}

IMO_EXPORT int32_t ImoInitializeEx(const char* initialization, const ImxCallbackTable* callbacks,
                                   void* host, ImoFunctionTable* functions, void** module) {
    /* A host with a shorter table lacks callbacks that are used here, and reading them would go
       past its end. A longer one is welcome. */
    if (!callbacks || callbacks->size < sizeof *callbacks)
        return IMO_ERR_INCOMPATIBLE;
    return initialize("ImoInitializeEx", initialization, callbacks, host, functions, module);
}

IMO_EXPORT int32_t ImoInitialize(const char* initialization, void* host,
                                 ImoFunctionTable* functions, void** module) {
    /* Without callbacks nothing is sent to the printer, no cache is flushed and no texture
       function is offered; calls.txt and the bitmaps work as usual. */
    return initialize("ImoInitialize", initialization, NULL, host, functions, module);
}

IMO_EXPORT int32_t ImoDeinitialize(void* module) {
    Recorder* r = module;
    /* Counted before destroy frees them, so that the line tells what the host has not given back. */
    int blocks = 0;
    for (const Block* block = r->blocks; block; block = block->next)
        ++blocks;
    /* With none left the format has no place for the number, and C ignores an argument too many. */
    const int32_t code = note(r, "ImoDeinitialize", blocks ? " bands-left=%d" : "", blocks);
    /* The recorder is gone whatever the code says, so the module must not be used again. */
    destroy(r);
    return code;
}

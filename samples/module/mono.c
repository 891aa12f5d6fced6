/*
 * A device module for a monochrome printer, as short as one can be that halftones and compresses.
 *
 *     ./print --printer samples/module --output specimen.prn samples/specimen.xps
 *     tests/jobs/mono_printer.py specimen.prn out     # what the printer would do: out/side-1.png
 *
 * The module asks for bands of one bit a pixel. To draw them the system has it turn each colour and
 * image into amounts of ink (convertColor, convertImage) and those into dots (solidTexture,
 * imageTexture). The finished bands are compressed and sent. The printer's language is lines of
 * text:
 *
 *     SHEET x-resolution y-resolution duplex   duplex: 0 none, 1 short edge, 2 long edge
 *     SIDE                                     its DATA, joined, are one JBIG image
 *     DATA count                               followed by so many bytes
 *     END                                      of a job that is complete
 */
#include <stdarg.h>
#include <stdio.h>

#include "imo.h"

enum { FORMAT_ID = 1, SCREEN_SIZE = 16, STRIPE_ROWS = 128 };

typedef struct Printer {
    const ImxCallbackTable* system;
    void* host;
    int32_t writeResult; /* the first failure stays */
    ImxHalftone* halftone;
    ImxJBIGEncoder* encoder; /* of the side, for its width */
    uint8_t buffer[16384];
} Printer;

/* ---- The printer's language */

static int32_t send(Printer* printer, const void* data, uint32_t size) {
    if (printer->system->jobDataWrite(printer->host, data, size) != IMX_ERR_SUCCESS)
        printer->writeResult = IMO_ERR_WRITEFAILURE;
    return printer->writeResult;
}

static int32_t sendLine(Printer* printer, const char* format, ...) {
    char line[80];
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    return send(printer, line, (uint32_t)length);
}

/* The encoder brings what it has written, and wants room for more. */
static void sendEncoded(uint64_t user, uint8_t** buffer, uint32_t* size) {
    Printer* printer = (Printer*)(uintptr_t)user;
    if (*size > 0) {
        sendLine(printer, "DATA %u\n", *size);
        send(printer, *buffer, *size);
    }
    *buffer = printer->buffer;
    *size = sizeof printer->buffer;
}

/* The answer to the system after one of its own functions. */
static int32_t outcome(int32_t result) {
    return result == IMX_ERR_SUCCESS       ? IMO_ERR_SUCCESS
           : result == IMX_ERR_OUTOFMEMORY ? IMO_ERR_OUTOFMEMORY
                                           : IMO_ERR_UNSPECIFIED;
}

/* The same after one of the encoder's, during which bytes may have been sent. */
static int32_t encoded(const Printer* printer, int32_t result) {
    return result != IMX_ERR_SUCCESS ? outcome(result) : printer->writeResult;
}

/* ---- Questions */

static int32_t query(void* module, uint32_t code, uint32_t inputSize, const void* input,
                     uint32_t* answerSize, void* answer) {
    (void)module, (void)inputSize, (void)input;
    if (code != IMO_QUERY_MEDIA_FORMAT)
        return IMO_ERR_BADQUERY; /* so every side is the whole sheet, and all its bands come */
    const uint32_t room = *answerSize;
    *answerSize = sizeof(IMO_MEDIAFORMAT);
    if (room < *answerSize)
        return IMO_ERR_BUFTOOSMALL;
    IMO_MEDIAFORMAT* media = answer; /* comes with the resolution that the job asks for */
    media->resolution[0] = media->resolution[1] = media->resolution[0] >= 600 ? 600 : 300;
    media->orientation = 1; /* paper is fed upright */
    media->flags = IMO_MEDIA_FORMAT_GRAY;
    media->grayFormat = (IMO_FORMAT){
        .id = FORMAT_ID,
        .bitsPerPixel = 8, /* a colour is an amount of ink */
        .planeCount = 1,
        .planes = {{.flags = IMO_FORMAT_PLANE_BLACK_HI, .bitsPerPixel = 1}},
    };
    return IMO_ERR_SUCCESS;
}

/* ---- From colours to dots */

static void toInk(const uint8_t* blueGreenRed, uint8_t* ink, uint32_t count) {
    for (const uint8_t* from = blueGreenRed; count > 0; --count, from += 3)
        *ink++ = (uint8_t)(255 - (29 * from[0] + 150 * from[1] + 77 * from[2] + 128) / 256);
}

static int32_t convertColor(void* module, uint32_t format, uint8_t* hints, uint32_t count,
                            const uint8_t* source, uint8_t* destination) {
    (void)module, (void)format, (void)hints;
    toInk(source, destination, count);
    return IMO_ERR_SUCCESS;
}

static int32_t convertImage(void* module, uint32_t hints, const IMO_BITMAP* source,
                            IMO_BITMAP* destination) {
    (void)module, (void)hints;
    const IMO_PLANE *from = &source->planes[0], *to = &destination->planes[0];
    for (size_t y = 0; y < source->height; ++y) {
        toInk((const uint8_t*)from->data + y * from->stride, (uint8_t*)to->data + y * to->stride,
              source->width);
    }
    return IMO_ERR_SUCCESS;
}

static int32_t solidTexture(void* module, uint32_t format, uint8_t* hints, const uint8_t* ink,
                            IMO_TEXTURE* texture) {
    (void)format, (void)hints;
    Printer* printer = module;
    return outcome(
        printer->system->halftoneTextureColor(printer->halftone, printer->host, ink, texture));
}

static int32_t imageTexture(void* module, uint32_t hints, const IMO_BITMAP* image,
                            IMO_TEXTURE* texture) {
    (void)hints;
    Printer* printer = module;
    return outcome(
        printer->system->halftoneTextureImage(printer->halftone, printer->host, image, texture));
}

/* A real printer has screens that were tuned for it. In this one, each further dot lies as far from
 * the others as it can. In light grays that would leave every second row and column empty, and thin
 * rules would vanish there; so every four rows are moved on by a pixel, and so are the columns. */
static int32_t loadScreen(Printer* printer) {
    struct Screens {
        ImxScreenFile file;
        ImxScreenEntry entry;
        ImxScreenHead head;
        uint8_t thresholds[SCREEN_SIZE][SCREEN_SIZE];
    } screens = {
        .file = {.magic = IMX_SCREEN_MAGIC, .entryCount = 1},
        .entry = {.htid = IMX_HTID_GRAY, .bits = 1, .offset = offsetof(struct Screens, head)},
        .head = {.width = SCREEN_SIZE, .height = SCREEN_SIZE, .thresholdsPerPixel = 1},
    };
    for (int y = 0; y < SCREEN_SIZE; ++y) {
        for (int x = 0; x < SCREEN_SIZE; ++x) {
            const int column = (x + 4 * y / SCREEN_SIZE) % SCREEN_SIZE;
            const int row = y + 4 * column / SCREEN_SIZE;
            int rank = 0;
            for (int bit = 1; bit < SCREEN_SIZE; bit *= 2)
                rank = 4 * rank + ((column ^ row) & bit ? 2 : 0) + (column & bit ? 1 : 0);
            screens.thresholds[y][x] = (uint8_t)(1 + rank * 255 / (SCREEN_SIZE * SCREEN_SIZE));
        }
    }
    const ImxSource source = {
        .kind = IMX_SOURCE_MEMORY, .location = &screens, .size = sizeof screens};
    const ImxOutputConfig output = {
        .format = FORMAT_ID, .channelCount = 1, .channels = {{.bits = 1}}};
    const ImxScreenRequest request = {IMX_HTID_GRAY, 1};
    return outcome(printer->system->halftoneLoad(printer->halftone, &source, &output, 1, &request));
}

/* ---- Events. Blank sides and sheets come like others, as there are no functions for them. */

/* The printer makes no copies: its configuration has the system send each of them. */
static int32_t sheetBegin(void* module, const IMO_SHEETINFO* sheet) {
    return sendLine(module, "SHEET %u %u %u\n", sheet->resolution[0], sheet->resolution[1],
                    sheet->duplex);
}

static int32_t sideBegin(void* module, const IMO_SIDEINFO* side) {
    Printer* printer = module;
    const ImxJBIGSize size = {(uint32_t)(side->rect.right - side->rect.left),
                              (uint32_t)(side->rect.bottom - side->rect.top)};
    printer->system->jbigEncoderDeinit(printer->encoder);
    printer->encoder = printer->system->jbigEncoderInit(size.width, IMX_JBIGFLAG_DEFAULT,
                                                        sendEncoded, (uintptr_t)printer);
    if (!printer->encoder)
        return IMO_ERR_OUTOFMEMORY;
    sendLine(printer, "SIDE\n");
    return encoded(printer, printer->system->jbigImageBegin(printer->encoder, &size, STRIPE_ROWS));
}

static int32_t band(void* module, const IMO_BITMAP* band) {
    Printer* printer = module;
    const IMO_PLANE* plane = &band->planes[0];
    const uint8_t* rows = plane->content != 0 ? plane->data : NULL;
    return encoded(printer, printer->system->jbigImageBandAdd(printer->encoder, rows, band->height,
                                                              plane->stride));
}

static int32_t sideEnd(void* module) {
    Printer* printer = module;
    return encoded(printer, printer->system->jbigImageEnd(printer->encoder));
}

static int32_t jobEnd(void* module) {
    return sendLine(module, "END\n");
}

/* ---- Entry points */

int32_t ImoInitializeEx(const char* text, const ImxCallbackTable* callbacks, void* host,
                        ImoFunctionTable* functions, void** module) {
    (void)text;
    if (callbacks->size < sizeof *callbacks)
        return IMO_ERR_INCOMPATIBLE;
    Printer* printer = callbacks->alloc(host, sizeof *printer);
    if (!printer)
        return IMO_ERR_OUTOFMEMORY;
    *printer =
        (Printer){.system = callbacks, .host = host, .halftone = callbacks->halftoneCreate()};
    const int32_t result = printer->halftone ? loadScreen(printer) : IMO_ERR_OUTOFMEMORY;
    if (result != IMO_ERR_SUCCESS) {
        ImoDeinitialize(printer);
        return result;
    }
    *functions = (ImoFunctionTable){
        .query = query,
        .convertColor = convertColor,
        .convertImage = convertImage,
        .solidTexture = solidTexture,
        .imageTexture = imageTexture,
        .sheetBeginEx = sheetBegin,
        .sideBeginEx = sideBegin,
        .band = band,
        .sideEnd = sideEnd,
        .jobEnd = jobEnd,
    };
    *module = printer;
    return IMO_ERR_SUCCESS;
}

int32_t ImoDeinitialize(void* module) {
    Printer* printer = module;
    printer->system->jbigEncoderDeinit(printer->encoder);
    printer->system->halftoneDestroy(printer->halftone);
    printer->system->free(printer->host, printer);
    return IMO_ERR_SUCCESS;
}

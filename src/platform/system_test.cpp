/*
 * Tests MulDiv with fixed cases, and the system's answers by loose bounds and fixed bits, since
 * sizes, counts and identifiers differ between machines and runs. The test of impersonation needs
 * root for its main part and ends early without it.
 */
#include "platform/system.h"

#include <doctest/doctest.h>
#include <unistd.h>

#include "platform/file.h"
#include "platform/user.h"
#include "platform/uuid.h"

TEST_CASE("MulDiv rounds halves away from zero and answers -1 for what doesn't fit") {
    // 5 * -3 / 2 is -7.5: (15 + 1) / 2 gives 8, and the sign makes it -8. INT32_MIN / -1 would be
    // 2147483648, one more than fits, hence -1. For -1 * 1 / 2 the same -1 is a true result, so
    // callers can't tell failure by it alone.
    const struct {
        int32_t value, numerator, denominator, result;
    } cases[] = {
        {8500, 600, 1000, 5100},
        {1, 1, 2, 1},
        {-1, 1, 2, -1},
        {1, 1, 3, 0},
        {5, -3, 2, -8},
        {INT32_MAX, INT32_MAX, INT32_MAX, INT32_MAX},
        {INT32_MAX, 2, 1, -1},
        {1, 1, 0, -1},
        {INT32_MIN, 1, 1, INT32_MIN},
        {INT32_MIN, 1, -1, -1},
        {7, 1, -2, -4},
    };
    for (const auto& c : cases) {
        CAPTURE(c.value);
        CAPTURE(c.denominator);
        CHECK(MulDiv(c.value, c.numerator, c.denominator) == c.result);
    }
}

TEST_CASE("The machine has memory and processors, identifiers differ") {
    CHECK(platformMemorySize() > (1 << 20));
    CHECK(platformProcessorCount() >= 1);
    const GUID id = platformUuidCreate();
    CHECK_FALSE(id == platformUuidCreate());
    // The top four bits of Data3 hold the version, 4 for random identifiers; the top two of Data4
    // hold the variant, binary 10.
    CHECK((id.Data3 >> 12) == 4);
    CHECK((id.Data4[0] >> 6) == 2);
}

TEST_CASE("Files are opened as the impersonated user") {
    const platformUser self{geteuid(), getegid()};
    CHECK(platformImpersonation(nullptr).error() == ERROR_SUCCESS);
    CHECK(platformImpersonation(&self).error() == ERROR_SUCCESS);
    const platformUser nobody{65534, 65534};
    // Without root a process can't become another user, so the refusal is all there is to check.
    if (geteuid() != 0) {
        CHECK(platformImpersonation(&nobody).error() == ERROR_ACCESS_DENIED);
        return;
    }
    std::u16string path;
    REQUIRE(platformTemporaryFolder(path) == ERROR_SUCCESS);
    path += u"secret";
    platformFile file;
    REQUIRE(ImxFileOpen(path, IMX_FILE_WRITE | IMX_FILE_CREATE_NEW, file) == ERROR_SUCCESS);
    {
        // Lasts until the end of the block. The open after it must succeed again, which shows that
        // the file was there and the refusal came from the user.
        const platformImpersonation as(&nobody);
        if (as.error() == ERROR_SUCCESS)  // containers may withhold the right
            CHECK(ImxFileOpen(path, IMX_FILE_READ, file) == ERROR_ACCESS_DENIED);
    }
    CHECK(ImxFileOpen(path, IMX_FILE_READ, file) == ERROR_SUCCESS);
    platformFileDelete(path);
}

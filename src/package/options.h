#pragma once

#include <cstddef>
#include <cstdint>

// The switches of the configuration that the package layer follows, with the values that they have
// without a configuration file.
struct opcOptions {
    bool backingDecode = true;       // passed members are held decoded while memory allows
    bool backingDistribute = false;  // members that leave memory get a temporary file each
    bool checkCrc = true;            // data is compared with its recorded CRC
    bool obeyDiscards = true;
    bool lateHeaders = true;  // written members carry sizes and CRC behind their data
    bool compressMarkup = true;
    bool formattedXml = false;
    bool noEmptyRelationships = false;
    // Data of passed members beyond this many bytes goes to temporary files.
    size_t backingMemory = size_t{64} << 20;
    // So many decoded bytes of one archive may go there, for the sake of readers that seek.
    uint64_t backingDecoded = uint64_t{1} << 30;
    // Behind that, readers that go back have data inflated again. So many bytes of one archive may
    // be given up for those that go back and back.
    uint64_t inflatedAgain = uint64_t{4} << 30;
    // So many bytes of signed parts may be read as XML for a second time.
    uint64_t signedRereading = uint64_t{1} << 30;

    // From a cfgBase; a template, so that this folder needs nothing of the configuration's.
    template <class Configuration>
    static opcOptions of(Configuration& configuration) {
        opcOptions options;
        options.backingDecode = configuration.backingDecodeEnabled();
        options.backingDistribute = configuration.backingDistributeEnabled();
        options.checkCrc = configuration.checkZipIntegrityEnabled();
        options.obeyDiscards = configuration.obeyDiscardsEnabled();
        options.lateHeaders = configuration.rutArchiveLateHeadersEnabled();
        options.compressMarkup = configuration.rutArchiveCompressMarkupEnabled();
        options.formattedXml = configuration.rutFormattedXmlEnabled();
        options.noEmptyRelationships = configuration.rutNoEmptyRelsEnabled();
        return options;
    }
};

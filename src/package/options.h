#pragma once

#include <cstddef>

// The switches of the configuration that the package layer follows, with the values that they have
// without a configuration file.
struct opcOptions {
    bool backingDecode = true;       // passed members are held decoded while memory allows
    bool backingDistribute = false;  // members that leave memory get a temporary file each
    bool obeyDiscards = true;
    bool lateHeaders = true;  // written members carry sizes and CRC behind their data
    bool compressMarkup = true;
    bool formattedXml = false;
    bool noEmptyRelationships = false;
    // Data of passed members beyond this many bytes goes to temporary files.
    size_t backingMemory = size_t{64} << 20;

    // From a cfgBase; a template, so that this folder needs nothing of the configuration's.
    template <class Configuration>
    static opcOptions of(Configuration& configuration) {
        opcOptions options;
        options.backingDecode = configuration.backingDecodeEnabled();
        options.backingDistribute = configuration.backingDistributeEnabled();
        options.obeyDiscards = configuration.obeyDiscardsEnabled();
        options.lateHeaders = configuration.rutArchiveLateHeadersEnabled();
        options.compressMarkup = configuration.rutArchiveCompressMarkupEnabled();
        options.formattedXml = configuration.rutFormattedXmlEnabled();
        options.noEmptyRelationships = configuration.rutNoEmptyRelsEnabled();
        return options;
    }
};

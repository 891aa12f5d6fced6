#pragma once

#include <cstdint>
#include <memory>

#include "package/archive_parts.h"
#include "package/content_types.h"
#include "package/part.h"
#include "package/part_table.h"
#include "package/signatures/origin.h"

class cfgBase;
class cmnErrorLog;
class cmnProgress;
class ptSettingMaker;
class xmlNamespaceTbl;

// The package itself as a part, "/", whose relationships lead to everything else.
class opcRoot : public opcPart {
  public:
    explicit opcRoot(opcPackage* package);
    ~opcRoot() override;

    // The fixed document sequence, or null. Owned.
    opcPart* startPart() const noexcept { return related_[0]; }
    opcPartManaged* discardControl() const noexcept {
        return static_cast<opcPartManaged*>(related_[1]);
    }
    dsOrigin* signatureOrigin() const noexcept { return static_cast<dsOrigin*>(related_[2]); }

    void setStartPart(opcPartOwner<opcPart> part);
    void setDiscardControl(opcPartManaged* part) { setManaged(1, part); }
    void setSignatureOrigin(dsOrigin* part) { setManaged(2, part); }

    // Reads the package relationships as far as needed to know the start part.
    bool load() override { return digest(); }
    bool digest();
    // Reads them to their end.
    bool digestAll();
    // Lets go of all three.
    void relationshipsClear() override;

  private:
    class Reading;
    bool readPiece();
    void setManaged(uint32_t index, opcPartManaged* part);

    std::unique_ptr<Reading> reading_;  // an unfinished read
    bool failed_ = false;
};

// A package in an archive, and what all packages of a job share. Everything that is handed in must
// outlive the package; configuration, log and progress may be null.
class opcPackage : public cmnHeapObject {
  public:
    opcPackage(opcArchive& archive, cfgBase* configuration, opcPartTable& parts,
               xmlNamespaceTbl& namespaces, cmnErrorLog* log, cmnProgress* progress);
    // Deletes the package's parts from the part table.
    virtual ~opcPackage();
    opcPackage(const opcPackage&) = delete;
    opcPackage& operator=(const opcPackage&) = delete;

    // Reads the content types and the package relationships up to the start part. False after an
    // event.
    bool digest();
    // Reads the package relationships to their end and validates every signature. A package without
    // signatures is valid; one whose relationships can't be read is not validated.
    dsResult validateSignatures();

    // For the package's print tickets; may be null.
    virtual ptSettingMaker* settingMaker() { return nullptr; }

    bool cancelled() const noexcept;
    const opcOptions& options() const noexcept { return archive.options; }

    opcArchive& archive;
    opcPartTable& parts;
    xmlNamespaceTbl& namespaces;
    cfgBase* const configuration;
    cmnErrorLog* const log;
    cmnProgress* const progress;

    opcContentTypes contentTypes;
    opcRoot root;
};

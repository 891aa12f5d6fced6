// Documents for tests, run through the layout to a consumer that writes down what it gets.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "config/test_configuration.h"
#include "foundation/meter.h"
#include "foundation/progress.h"
#include "foundation/xml_writer.h"
#include "markup/elements/fixed_page.h"
#include "package/relationship_types.h"
#include "package/test_package.h"
#include "ticket/test_ticket.h"
#include "xps/consumer.h"
#include "xps/document.h"
#include "xps/factory.h"
#include "xps/package.h"

inline const std::string xpsNames =
    "xmlns='http://schemas.microsoft.com/xps/2005/06' "
    "xmlns:x='http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key'";

// Sizes are in units of 1/96 inch, so the defaults are 8.5 by 11 inches. The content goes in as it
// is and must be well-formed; it may use the prefix x.
inline std::string pageXml(const std::string& content = "", int width = 816, int height = 1056) {
    return "<FixedPage " + xpsNames + " xml:lang='en' Width='" + std::to_string(width) +
           "' Height='" + std::to_string(height) + "'>" + content + "</FixedPage>";
}

// The parts of an XPS document. Document d is /d.fdoc, its page p /d/p.fpage.
struct TestDocument {
    // One number for each document: its pages.
    explicit TestDocument(const std::vector<int>& pages) {
        // Types go by extension, so a ticket, profile or dictionary that a test adds needs no
        // entry of its own if it is named .pt, .icc or .dict.
        parts["[Content_Types].xml"] = contentTypesXml(
            usualTypes +
            "<Default Extension='fdoc' ContentType='application/vnd.ms-package."
            "xps-fixeddocument+xml'/>"
            "<Default Extension='pt' ContentType='application/vnd.ms-printing.printticket+xml'/>"
            "<Default Extension='icc' ContentType='application/vnd.ms-color.iccprofile'/>"
            "<Default Extension='dict' ContentType='application/vnd.ms-package."
            "xps-resourcedictionary+xml'/>");
        relate("", opcRelFixedRepresentation, "/job.fdseq");
        std::string documents;
        for (size_t d = 1; d <= pages.size(); ++d) {
            const std::string name = std::to_string(d);
            documents += "<DocumentReference Source='/" + name + ".fdoc'/>";
            std::string list;
            for (int p = 1; p <= pages[d - 1]; ++p) {
                // The source is relative to the document at the root: 1/2.fpage in /1.fdoc means
                // /1/2.fpage. A count of 0 gives a document with an empty list.
                const std::string page = name + "/" + std::to_string(p) + ".fpage";
                list += "<PageContent Source='" + page + "'/>";
                parts[page] = pageXml();
            }
            parts[name + ".fdoc"] = "<FixedDocument " + xpsNames + ">" + list + "</FixedDocument>";
        }
        parts["job.fdseq"] =
            "<FixedDocumentSequence " + xpsNames + ">" + documents + "</FixedDocumentSequence>";
    }

    // Part names here have no leading slash.
    void relate(const std::string& part, const char16_t* type, const std::string& target) {
        // Without a slash rfind gives npos, and adding 1 wraps it to 0. So job.fdseq gets
        // _rels/job.fdseq.rels, 1/1.fpage gets 1/_rels/1.fpage.rels, and the empty name, which
        // stands for the package, gets _rels/.rels.
        const size_t slash = part.rfind('/') + 1;
        std::string& entries =
            relations_[part.substr(0, slash) + "_rels/" + part.substr(slash) + ".rels"];
        // The length of the list so far makes the id. It grows with each entry, so no id comes
        // twice in a list; the first is R0.
        entries += relationship(type, target, "R" + std::to_string(entries.size()));
        // The lists are kept as bare entries, to which more can be added, and are written out
        // whole each time. What a test has put into one of these .rels parts by hand is lost at
        // the next call.
        for (const auto& [name, list] : relations_)
            parts[name] = relationshipsXml(list);
    }
    // Without entries the part gets no ticket part at all, not an empty one. A second call for the
    // same part replaces the ticket's XML but also adds a second relationship to it.
    void setTicket(const std::string& part, const std::string& entries) {
        if (entries.empty())
            return;
        const std::string name = part + ".pt";
        parts[name] = ticketXml(entries);
        relate(part, opcRelPrintTicket, "/" + name);
    }

    Contents parts;

  private:
    std::map<std::string, std::string> relations_;
};

// The page's tree without its root element, loaded to its end.
inline std::string contentOf(xpsPage& page) {
    const auto target = cmnMake<cmnStreamMemGrow>();
    xmlWriter writer(target.get(), page.package()->namespaces);
    // The order counts: the root is asked for after the load, and the text is read only after the
    // writer has closed.
    if (!page.xamlLoad() ||
        !xamlStWrite::writePage(*page.root(), writer, page.package()->namespaces, nullptr) ||
        !writer.close())
        return "(failed)";
    const std::string xml(target->text());
    // The root's start tag ends at the first closing bracket. A root without content is written
    // with no end tag, so none is found and the result is empty.
    const size_t begin = xml.find('>') + 1;
    const size_t end = xml.rfind("</FixedPage>");
    return end == xml.npos ? "" : xml.substr(begin, end - begin);
}

// Writes "J(D(1.1 1.2 - ) )": job, document, its pages; "-" is a blank side. "x3" behind J, D or a
// page is what the device is told to make; "x3?" when its ticket says something else.
struct TestConsumer : xpsDevice, xpsConsumer {
    // The device base stands first in the list of bases and so is complete when the consumer base
    // is handed it.
    TestConsumer() : xpsConsumer(static_cast<xpsDevice&>(*this)) {}
    // Lets go of the ticket of a document whose end may not have come. The trace is kept, so that
    // it shows what came before the reset and what comes after.
    int32_t reset() override {
        documentTicket_.reset();
        trace += "reset";
        return 0;
    }
    bool prepare() override { return true; }
    bool jobBegin(cmnRef<xpsDocumentSeq> job) override {
        // A test's redrive thus holds only until the next job begins.
        redrive = false;
        return add("J" + times(job->ticket() ? job->ticket()->jobCopiesGet() : 1) + "(");
    }
    bool jobEnd() override { return add(")"); }
    bool documentBegin(cmnRef<xpsDocument> document, uint32_t copies) override {
        // Kept until documentEnd, because deliverPage merges it with the ticket of each page.
        documentTicket_ = cmnRef<ptTicket>::share(document->ticket());
        const uint32_t said = documentTicket_ ? documentTicket_->documentCopiesGet() : 1;
        // Told to make 2 where the ticket says 3, this writes "Dx2?("; without a ticket 1 is
        // expected.
        return add("D" + times(copies) + (said == copies ? "(" : "?("));
    }
    bool documentEnd() override {
        documentTicket_.reset();
        return add(")");
    }
    bool deliverPage(cmnRef<xpsPage> page, uint32_t copies) override {
        // A false answer fails the delivery before anything of the page is traced.
        if (onPage && !onPage(*page))
            return false;
        std::string name = "-";
        if (!page->has(xpsPageBlank)) {
            // From /1/2.fpage the slash in front and the extension are cut, and the slash that is
            // left becomes a dot: 1.2.
            name = platformNarrow(page->name()).substr(1);
            name = name.substr(0, name.find(".fpage"));
            std::replace(name.begin(), name.end(), '/', '.');
        }
        bool failed = false;
        const auto ticket = ptTicket::merge(documentTicket_.get(), page->ticket(), &failed);
        if (onSide)
            onSide(*page, ticket.get());
        const uint32_t said = ticket ? ticket->pageCopiesGet() : 1;
        // An exclamation mark behind a page shows that xpsPageSingleSide is set on it.
        return add(name + times(copies) + (said == copies ? "" : "?") +
                   (page->has(xpsPageSingleSide) ? "! " : " "));
    }
    bool notify(uint32_t) override { return add("turn "); }

    bool hasManualDuplex() override { return manualDuplex; }
    bool hasSmartCollate() override { return smartCollate; }
    bool hasCapsBit20() override { return singleSides; }
    bool manualDuplexReverseBacks() override { return reverseBacks; }
    bool manualDuplexReverseFronts() override { return reverseFronts; }
    // Only a test that sets order wants it. querySideOrder calls it unchecked, and an empty
    // std::function would throw.
    bool wantsSideOrder() override { return static_cast<bool>(order); }
    bool querySideOrder(xpsPackage&, ptTicket*, xpsSheetQueue& sheets) override {
        return order(sheets);
    }
    bool isRedrive() override { return redrive; }

    bool manualDuplex = false, smartCollate = false, singleSides = false;
    bool reverseBacks = false, reverseFronts = false, redrive = false;
    std::function<bool(xpsPage&)> onPage;
    std::function<void(const xpsPage&, const ptTicket*)> onSide;  // with what holds for it
    std::function<bool(xpsSheetQueue&)> order;
    std::string trace;

  private:
    bool add(const std::string& text) {
        trace += text;
        return true;
    }
    static std::string times(uint32_t copies) {
        return copies == 1 ? "" : "x" + std::to_string(copies);
    }

    cmnRef<ptTicket> documentTicket_;
};

// The settings of a description in XML, which says what copies the device makes: here, all but
// those that the settings name.
inline cfgSettings describedInXml(cfgSettings settings) {
    settings.noXmlConfiguration = false;
    return settings;
}

// A document opened as a job.
struct TestJob {
    // With arriving set, the same bytes come through an ArrivingStream instead of a plain stream
    // in memory.
    explicit TestJob(const TestDocument& document, const cfgSettings& settings = {},
                     const cfgCreationBlock_t& creation = {}, bool arriving = false)
        : configuration(describedInXml(settings), creation),
          bytes(makeArchive(document.parts)),
          stream(arriving ? cmnRef<cmnStream>(cmnMake<ArrivingStream>(bytes))
                          : cmnRef<cmnStream>(cmnMake<cmnStreamMem>(std::string_view(bytes)))),
          archive(stream.get(), opcOpenRead, opcOptions::of(configuration)),
          table(factory),
          package(archive, configuration, table, namespaces, &log, &progress) {
        log.endWith(progress);
    }

    // The consumer's trace; the events, when the job fails.
    std::string run() {
        // The trace is not cleared here, so a second run adds to that of the first.
        return package.process(consumer) ? consumer.trace : consumer.trace + ": " + log.text();
    }

    // The order of these members matters, as they are built from top to bottom and destroyed in
    // reverse. The stream is given a view of bytes, the archive takes the stream and the
    // configuration, the table takes the factory, and the package takes nearly all of them, so it
    // stands last.
    TestLog log;
    TestConfiguration configuration;
    TestConsumer consumer;
    std::string bytes;
    cmnRef<cmnStream> stream;
    opcArchiveZip archive;
    xpsDocumentFactory factory;
    opcPartTable table;
    xmlNamespaceTbl namespaces;
    cmnProgress progress;
    const cmnMeter meter{progress};
    xpsPackage package;
};

/*
 * Runs whole jobs through hostRunJob with a filter that copies its input, and loads a printer from
 * a folder of small files. The filter's InitializeFilter fetches the reader and writer that
 * StartOperation then uses on the job's thread, while the test's thread waits for signals and
 * calls ShutdownOperation. The cases share fixed names in the temporary folder, so each writes its
 * files before it uses them.
 */
#include <doctest/doctest.h>
#include <signal.h>
#include <unistd.h>

#include <fstream>

#include "host/job.h"
#include "host/objects.h"
#include "platform/file.h"
#include "platform/path.h"
#include "platform/thread.h"

namespace {

// Takes the pipeline's objects as the real filter does, and copies the input to the output.
class CopyFilter : public hostObject<IPrintPipelineFilter> {
  public:
    bool waitsForShutdown = false;
    HRESULT result = S_OK;
    std::u16string printerName;

    HRESULT InitializeFilter(IInterFilterCommunicator* communicator,
                             IPrintPipelinePropertyBag* properties,
                             IPrintPipelineManagerControl* control) override {
        VARIANT value;
        CHECK(properties->GetProperty(u"Absent", &value) < 0);
        REQUIRE(properties->GetProperty(u"PrinterHandle", &value) == S_OK);
        printer_ = reinterpret_cast<platformPrinter*>(value.llVal);
        REQUIRE(properties->GetProperty(u"PrinterName", &value) == S_OK);
        printerName = value.bstrVal;
        // Frees the string that bstrVal points to, so the copy above has to come first.
        VariantClear(value);
        control_ = control;
        reader_ = ask<IPrintReadStream>([&](void** end) { communicator->RequestReader(end); });
        writer_ = ask<IPrintWriteStream>([&](void** end) { communicator->RequestWriter(end); });
        return S_OK;
    }
    HRESULT ShutdownOperation() override {
        shutdown_.set();
        return S_OK;
    }
    HRESULT StartOperation() override {
        if (waitsForShutdown) {
            // runWatched has blocked SIGTERM before this thread starts, so the signal does not end
            // the process: the watching thread takes it in sigwait and calls ShutdownOperation.
            // That may set the event before the wait below begins.
            kill(getpid(), SIGTERM);
            shutdown_.wait();
        }
        // Smaller than the document, so that its 8 bytes need at least three rounds.
        char buffer[3];
        BOOL isEnd = false;
        while (!isEnd) {
            ULONG got = 0, put = 0;
            if (FAILED(reader_->ReadBytes(buffer, sizeof buffer, &got, &isEnd)))
                return E_FAIL;
            if (got > 0 && FAILED(writer_->WriteBytes(buffer, got, &put)))
                return E_FAIL;
        }
        writer_->Close();
        if (FAILED(result))
            control_->RequestShutdown(result, nullptr);
        control_->FilterFinished();
        return result;
    }

  private:
    template <class Interface, class Request>
    static platformPointer<Interface> ask(Request request) {
        void* end = nullptr;
        request(&end);
        const platformPointer raw(static_cast<IUnknown*>(end));
        void* object = nullptr;
        CHECK(raw->QueryInterface(Interface::id, &object) == S_OK);
        return platformPointer(static_cast<Interface*>(object));
    }

    platformPrinter* printer_ = nullptr;
    IPrintPipelineManagerControl* control_ = nullptr;
    platformPointer<IPrintReadStream> reader_;
    platformPointer<IPrintWriteStream> writer_;
    platformEvent shutdown_{true};
};

std::u16string temporary(const char* name) {
    std::u16string folder;
    REQUIRE(platformTemporaryFolder(folder) == ERROR_SUCCESS);
    // Joined without a separator, so the folder has to end with one. An empty name gives the
    // folder itself.
    return folder + platformWide(name);
}

std::string write(const char* name, std::string_view text) {
    const std::string path = platformNativePath(temporary(name));
    // The temporary stream closes at the end of the statement, so the text is in the file before
    // the path is returned.
    std::ofstream(path) << text;
    return path;
}

std::string read(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST_CASE("A document goes through the pipeline's objects") {
    const std::string input = write("in.xps", "document");
    // Longer than the new content, so that a rest of the old one would show up in the comparison.
    const std::string output = write("out.data", "older and longer than the document");
    hostPrinter printer(temporary(""));
    std::string error;
    CopyFilter filter;
    CHECK(hostRunJob(filter, printer, input, output, error));
    CHECK(read(output) == "document");
    // No printer.txt was loaded, so fillProperties falls back to its default name. The inner
    // parentheses hand doctest a plain bool instead of UTF-16 strings.
    CHECK((filter.printerName == u"Lumidrax"));

    CopyFilter failing;
    failing.result = E_FAIL;
    CHECK_FALSE(hostRunJob(failing, printer, input, output, error));
    CHECK(error == "the job failed");

    CopyFilter stopped;
    stopped.waitsForShutdown = true;
    // The outcome does not depend on how far the copy gets: shutDown joins the thread that
    // requests the stop before runWatched can return, and hostRunJob puts a requested stop before
    // other failures.
    CHECK_FALSE(hostRunJob(stopped, printer, input, output, error));
    CHECK(error == "stopped");

    CHECK_FALSE(hostRunJob(filter, printer, input + ".none", output, error));
    // The input is a plain file, so nothing can be created below it.
    CHECK_FALSE(hostRunJob(filter, printer, input, input + "/out", error));
}

TEST_CASE("A printer is its folder") {
    write("Model.PPD", "");
    write("module_o.dll", "");
    write("printer.txt",
          "# values\n"
          "Ocm = \"module_o.dll\"\r\n"
          "Memory = 0x40\n"
          "Margin = hex 01 fF\n"
          "FontSubs = \"A\", \"B\"\n"
          "[user Printers\\One]\n"
          "Memory = 7\n"
          "[job]\n"
          "PrinterName = \"Office\"\n"
          "[queue]\n"
          "FormTrayTable = \"Tray:Upper,A4\"\n");
    hostPrinter printer(u"");
    std::string error;
    REQUIRE(printer.load(platformNativePath(temporary("")), error));
    // Texts are stored as UTF-16 with a closing zero: the 12 characters of module_o.dll take 13 *
    // 2 = 26 bytes. A list ends with one more zero, which makes 10 bytes for A and B, and a number
    // takes four bytes, lowest first. The lengths are given because a string_view made from a bare
    // literal would stop at its first zero byte.
    const struct {
        std::u16string_view name;
        std::string_view bytes;
    } values[] = {
        {u"ocm", std::string_view("m\0o\0d\0u\0l\0e\0_\0o\0.\0d\0l\0l\0\0\0", 26)},
        {u"Memory", std::string_view("\x40\0\0\0", 4)},
        {u"Margin", "\x01\xFF"},
        {u"FontSubs", std::string_view("A\0\0\0B\0\0\0\0\0", 10)},
    };
    std::vector<uint8_t> value;
    for (const auto& expected : values) {
        REQUIRE(printer.dataValue(expected.name, value));
        CHECK(std::string(value.begin(), value.end()) == expected.bytes);
    }
    // The same name under a user section is a value of its own, and the key is found whatever its
    // case.
    REQUIRE(printer.userValue(u"printers\\one", u"Memory", value));
    CHECK(value[0] == 7);
    // Names of the job section must not show up among the printer's data.
    CHECK_FALSE(printer.dataValue(u"PrinterName", value));
    CHECK((printer.jobText(u"PrinterName") == u"Office"));
    platformDriverFiles files;
    REQUIRE(printer.driverFiles(files));
    CHECK((files.data == temporary("Model.PPD")));

    for (const char* bad :
         {"Memory 64", "Memory = 64x", "[other]", "Ocm = \"a\" \"b\"", "X = hex g"}) {
        CAPTURE(bad);
        write("printer.txt", bad);
        // A new printer for each line, so that nothing loaded before can hide the failure.
        CHECK_FALSE(hostPrinter(u"").load(platformNativePath(temporary("")), error));
    }
}

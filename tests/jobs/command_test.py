"""The command itself: names, files that can't be read or written, waits, printers' folders."""
import io
import os
import pathlib
import resource
import shutil
import signal
import subprocess
import tempfile
import time
import unittest

from harness import INCH, PROGRAM, RECORDER, ROOT, Document, main, rectangle
from PIL import Image

PAGE = INCH * INCH * 3  # bytes of the recorder's data


class Command(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = pathlib.Path(folder.name)
        for name, inches in ("job", 1), ("large", 3):  # the large one fills a pipe
            document = Document()
            document.page(inches * INCH, inches * INCH).add(rectangle(0, 0, INCH, INCH))
            document.save(self.folder / f"{name}.xps")
        self.recording = self.folder / "recording"
        self.recording.mkdir()
        (self.recording / RECORDER.name).symlink_to(RECORDER)

    def start(self, *arguments, printer=ROOT / "samples/printer", **options):
        environment = {**os.environ, "LUMIDRAX_RECORDER": "data=pixels;files=none"}
        return subprocess.Popen(
            [PROGRAM, "--printer", printer, *arguments], cwd=self.folder,
            **{"stdout": subprocess.PIPE, "stderr": subprocess.PIPE, "env": environment, **options},
        )

    def run_command(self, *arguments, **options):
        """Status, standard output and the last line of errors."""
        process = self.start(*arguments, **options)
        out, errors = process.communicate(timeout=60)
        return process.returncode, out, (errors.decode(errors="replace").splitlines() or [""])[-1]


class Output(Command):
    def test_printer_data_goes_through_links_and_follows_what_was_written(self):
        (self.folder / "link").symlink_to("/proc/self/fd/1")
        with open(self.folder / "all.prn", "ab") as target:
            target.write(b"before")
            target.flush()
            status, _, line = self.run_command(
                "--output", "link", "job.xps", printer=self.recording, stdout=target
            )
        self.assertEqual((status, line[:5]), (0, str(PAGE)))
        data = (self.folder / "all.prn").read_bytes()
        self.assertEqual((data[:6], len(data)), (b"before", 6 + PAGE))
        self.assertTrue((self.folder / "link").is_symlink())

        (self.folder / "far").symlink_to("near")
        for _ in range(2):
            self.run_command("--output", "far", "job.xps", printer=self.recording)
            self.assertEqual((self.folder / "near").stat().st_size, PAGE)

    def test_a_job_without_printer_data_leaves_the_output_file(self):
        (self.folder / "kept").write_text("older")
        status, _, _ = self.run_command("--output", "kept", "job.xps")
        self.assertEqual((status, (self.folder / "kept").read_text()), (0, "older"))

    def test_bitmaps_give_way_to_those_of_the_next_job_that_writes_some(self):
        self.run_command("job.xps")
        older = self.folder / "out/job000.sht07.0.07.bmp"
        older.write_bytes(b"")
        (self.folder / "none.xps").write_text("no document")
        self.run_command("job.xps", printer=self.recording)
        self.run_command("none.xps")
        self.assertEqual(len(os.listdir(older.parent)), 3, "with the printer's data")
        _, line, _ = self.run_command("job.xps")
        self.assertEqual((line[:7], older.exists()), (b"1 side ", False))

    def test_the_reason_is_told_behind_any_number_of_harmless_events(self):
        for pictures in 1, 40:
            document = Document()
            page = document.page(INCH, INCH)
            for i in range(pictures):
                data = io.BytesIO()
                Image.new("RGB", (1, 1)).save(data, "PNG", icc_profile=b"none %d" % i)
                picture = page.resource(f"/{i}.png", data.getvalue())
                brush = (f'<ImageBrush ImageSource="{picture}" Viewbox="0,0,1,1" '
                         'Viewport="0,0,9,9" ViewboxUnits="Absolute" ViewportUnits="Absolute"/>')
                page.add(f'<Path Data="M 0,0 H 9 V 9 Z"><Path.Fill>{brush}</Path.Fill></Path>')
            document.page(INCH, INCH).add(rectangle(0, 0, 9, 9, "#zz"))
            document.save(self.folder / "events.xps")
            process = self.start("events.xps")
            errors = process.communicate(timeout=60)[1].decode()
            self.assertEqual(process.returncode, 1)
            self.assertEqual(errors.count("ICC profile"), min(pictures, 16 + 8 - 3))
            self.assertIn("#zz", errors)

    def test_failures_name_the_file_and_the_reason(self):
        def limit():
            resource.setrlimit(resource.RLIMIT_FSIZE, (9999, 9999))

        absent = "No such file or directory"
        to_file = {"printer": self.recording}
        for arguments, options, expected in [
            (["none.xps"], {}, f"cannot read none.xps: {absent}"),
            (["recording"], {}, "cannot read recording: Is a directory"),
            (["--output", "no/x", "job.xps"], to_file, f"cannot write no/x: {absent}"),
            (["--output", "recording", "job.xps"], to_file, "cannot write recording: Is a directory"),
            (["--output", "x", "job.xps"], {"preexec_fn": limit, **to_file},
             "cannot write x: File too large"),
            (["--out", "job.xps/x", "job.xps"], {},
             "cannot make the folder job.xps/x: Not a directory"),
            (["job.xps"], {"preexec_fn": limit},
             f"cannot write {self.folder}/out/job000.sht00.0.00.bmp: File too large"),
        ]:
            with self.subTest(arguments):
                status, out, line = self.run_command(*arguments, **options)
                self.assertEqual((status, out, line), (1, b"", f"print: {expected}"))

    def test_a_reader_that_has_gone_is_a_failed_write(self):
        process = self.start("--output", "pipe", "large.xps", printer=self.prepare("pipe"))
        with open(self.folder / "pipe", "rb"):
            pass
        _, errors = process.communicate(timeout=60)
        self.assertEqual(process.returncode, 1)
        self.assertIn(b"cannot write pipe: Broken pipe", errors)

    def prepare(self, pipe):
        os.mkfifo(self.folder / pipe)
        return self.recording

    @staticmethod
    def has_begun(process):
        """The job has a thread of its own, while the first one awaits signals."""
        return len(os.listdir(f"/proc/{process.pid}/task")) > 1

    def start_before(self, number, disposition, *arguments, **options):
        """A job that waits for a pipe when a signal comes."""
        process = self.start(
            *arguments, preexec_fn=lambda: signal.signal(number, disposition), **options
        )
        while process.poll() is None and not self.has_begun(process):
            time.sleep(0.01)
        time.sleep(0.2)  # until it waits for the pipe, too
        process.send_signal(number)
        return process

    def test_a_signal_ends_a_job_that_waits(self):
        self.prepare("pipe")
        reader, writer = os.pipe()  # nobody reads it, and nothing comes
        for arguments in ["--output", "pipe", "job.xps"], ["pipe"], ["/proc/self/fd/0"], [
            "--output", f"/proc/self/fd/{writer}", "large.xps"
        ]:
            for number in signal.SIGHUP, signal.SIGINT, signal.SIGTERM:
                with self.subTest(arguments):
                    process = self.start_before(
                        number, signal.SIG_DFL, *arguments, printer=self.recording, stdin=reader,
                        pass_fds=[writer],
                    )
                    _, errors = process.communicate(timeout=60)
                    self.assertEqual((process.returncode, errors), (1, b"print: stopped\n"))

    def test_a_signal_that_was_ignored_stays_so(self):
        """As for jobs in the background of a script, and those that nohup starts."""
        for number in signal.SIGHUP, signal.SIGINT:
            reader, writer = os.pipe()
            process = self.start_before(number, signal.SIG_IGN, "/proc/self/fd/0", stdin=reader)
            os.write(writer, (self.folder / "job.xps").read_bytes())
            os.close(writer)
            out, errors = process.communicate(timeout=60)
            os.close(reader)
            self.assertEqual((out[:7], errors), (b"1 side ", b""), number)

    def test_a_signal_ends_the_wait_for_who_reads_no_more_what_a_job_wrote(self):
        reader, writer = os.pipe()
        os.set_blocking(writer, False)
        with self.assertRaises(BlockingIOError):
            while True:
                os.write(writer, bytes(4096))
        os.set_blocking(writer, True)
        temporary = self.folder / "temporary"
        temporary.mkdir()
        process = self.start("job.xps", stdout=writer,
                             env={**os.environ, "TMPDIR": str(temporary)})
        side = self.folder / "out/job000.sht00.0.00.bmp"
        while process.poll() is None and not (side.exists() and not os.listdir(temporary)):
            time.sleep(0.01)
        process.send_signal(signal.SIGTERM)
        self.assertEqual(process.wait(timeout=60), -signal.SIGTERM)
        os.close(reader)
        os.close(writer)


class Names(Command):
    def test_names_are_the_systems_own(self):
        for name in "q:job.xps", "a\\b.xps", os.fsdecode(b"r\xe9sum\xe9.xps"):
            with self.subTest(name):
                shutil.copy(self.folder / "job.xps", self.folder / name)
                out = name + ".out"
                status, line, _ = self.run_command("--out", out, name)
                written = os.fsencode(f"1 side written to {self.folder / out}\n")
                self.assertEqual((status, line), (0, written))
                self.assertEqual(os.listdir(self.folder / out), ["job000.sht00.0.00.bmp"])
                self.run_command("--output", name + ".prn", name, printer=self.recording)
                self.assertEqual((self.folder / (name + ".prn")).stat().st_size, PAGE)


class Printers(Command):
    def printer(self, files, values=""):
        folder = self.folder / "printer"
        shutil.rmtree(folder, ignore_errors=True)
        folder.mkdir()
        for name, target in files.items():
            (folder / name).symlink_to(target)
        if values:
            (folder / "printer.txt").write_text(values)
        return folder

    def test_what_the_driver_lacks_is_named(self):
        sample = ROOT / "samples/printer/bitmap_cfg.xml"
        deep = self.folder / ("d" * 200) / ("e" * 60)
        deep.parent.mkdir()
        for files, values, expected in [
            ({"mono_o.dll": "nowhere"}, "", "mono_o.dll: No such file or directory"),
            ({"a_cfg.xml": sample, "printer.txt": "nowhere"}, "", "printer.txt: No such"),
            ({"a_cfg.xml": sample}, 'Ocm = "mono.dll"', "Ocm names no file that can be read: mono"),
            ({"a_cfg.xml": sample}, 'Ocm = "/no/o.dll"', "Ocm names no file that can be read: /no"),
            ({"a_cfg.xml": sample}, '[job]\nPerUserPrintTicket = "user.xml"',
             "PerUserPrintTicket names no file that can be read: user.xml"),
            ({"user.xml": "nowhere"}, '[job]\nPerUserPrintTicket = "user.xml"',
             "PerUserPrintTicket names no file that can be read: user.xml"),
        ]:
            with self.subTest(expected):
                status, _, line = self.run_command("job.xps", printer=self.printer(files, values))
                self.assertEqual(status, 1)
                self.assertIn(expected, line)
        shutil.copytree(ROOT / "samples/printer", deep)
        status, _, line = self.run_command("job.xps", printer=deep)
        self.assertEqual((status, "259 characters" in line), (1, True))

    def test_a_named_file_counts_in_either_case_and_by_its_path(self):
        description = ROOT / "samples/ppd_printer/office.ppd"
        ticket = self.folder / "user.xml"
        ticket.write_text("<none/>")
        files = {"office.ppd": description, "other.ppd": "/dev/null", "user.xml": ticket}
        for name in "OFFICE.ppd", description:
            printer = self.printer(files, f'[job]\nDataFile = "{name}"')
            self.assertEqual(self.run_command("job.xps", printer=printer)[0], 0)
            with Image.open(self.folder / "out/job000.sht00.0.00.bmp") as side:
                self.assertEqual(side.width, 300, name)
        for name in "User.xml", ticket:
            printer = self.printer(files, f'[job]\nPerUserPrintTicket = "{name}"')
            self.assertEqual(self.run_command("job.xps", printer=printer)[0], 1, name)

    def test_values_may_begin_with_a_byte_order_mark(self):
        printer = self.printer({}, '\ufeffOcm = "/no/o.dll"')
        self.assertIn("Ocm names no file", self.run_command("job.xps", printer=printer)[2])

    def test_a_missing_folder_for_temporary_files_is_named(self):
        process = self.start("job.xps", printer=ROOT / "samples/ppd_printer",
                             env={**os.environ, "TMPDIR": "/none/such"})
        errors = process.communicate(timeout=60)[1]
        self.assertIn(b"/none/such/; No such file or directory", errors)

    def test_font_metrics_without_room_are_told_of(self):
        text = (ROOT / "samples/printer/bitmap_cfg.xml").read_text()
        end = text.index("</PrintCapabilities>")
        metrics = ("<VendorExtension><DeviceFonts><DeviceFontMetrics><DeviceFontMetric "
                   f'OperatingSystem="WINDOWS-NT-4">{"QUJD" * 999}</DeviceFontMetric>'
                   "</DeviceFontMetrics></DeviceFonts></VendorExtension>")
        (self.folder / "cfg.xml").write_text(text[:end] + metrics + text[end:])
        printer = self.printer({"a_cfg.xml": self.folder / "cfg.xml"})
        self.assertEqual(self.run_command("job.xps", printer=printer)[0], 0)
        process = self.start("job.xps", printer=printer, preexec_fn=lambda: resource.setrlimit(
            resource.RLIMIT_FSIZE, (999, 999)))
        errors = process.communicate(timeout=60)[1]
        self.assertRegex(errors, b"write a temporary file; nm: /.*, File too large")

    def test_a_folder_without_a_driver_prints_with_defaults(self):
        for files in {}, {"office.ppd.gz": "/dev/null"}:
            status, out, line = self.run_command("job.xps", printer=self.printer(files))
            self.assertEqual((status, out[:6]), (0, b"1 side"))
            self.assertIn("defaults serve", line)


main()

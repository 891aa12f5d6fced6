"""Copies: the same paper, whether the system, the device or both make them."""
import itertools
import re
import shutil

import harness
from archives import archive_of, members_of
from harness import ROOT
from paper import printed
from sheets import SheetsTest, numbered
from tickets import duplex, element, feature, orientation, ticket, value

REPEAT_SHEET, REPEAT_DOC, SMART_COLLATE = 0x2, 0x4, 0x40000  # IMO_CAPS_*
PRINT_TICKETS, UNFILTERED = 0x80, 0x8000  # IMO_OPTION_*
RELATIONSHIPS = "http://schemas.openxmlformats.org/package/2006/relationships"
TICKET = "http://schemas.microsoft.com/xps/2005/06/printticket"


def copies(level, count, collated=None):
    """`level`: JobCopiesAllDocuments, DocumentCopiesAllPages, PageCopies."""
    entries = [element("ParameterInit", level, value(count))]
    if collated is not None:
        name = "JobCollateAllDocuments" if level.startswith("Job") else "DocumentCollate"
        entries.append(feature(name, "Collated" if collated else "Uncollated"))
    return entries


def job(**tickets):
    """Pages 1 and 2 are one document, page 3 is another. The tickets are those of the `job`, of its
    first `document`, and of the second `page`; each is a list of entries."""
    members = members_of(numbered(3))
    start, *pages = members["Documents/1/1.fdoc"].split(b"<PageContent")
    members["Documents/1/1.fdoc"] = b"<PageContent".join([start, *pages[:2]]) + b"</FixedDocument>"
    members["Documents/2.fdoc"] = b"<PageContent".join([start, pages[2]])
    members["job.fdseq"] = members["job.fdseq"].replace(
        b"</FixedD", b'<DocumentReference Source="/Documents/2.fdoc"/></FixedD')
    for level, part in (("job", "job.fdseq"), ("document", "Documents/1/1.fdoc"),
                        ("page", "Documents/1/Pages/2.fpage")):
        if level in tickets:
            folder, _, name = part.rpartition("/")
            members[level + ".xml"] = ticket(*tickets[level]).encode()
            members[f"{folder}/_rels/{name}.rels".lstrip("/")] = (
                f'<Relationships xmlns="{RELATIONSHIPS}"><Relationship Id="R" Type="{TICKET}" '
                f'Target="/{level}.xml"/></Relationships>').encode()
    return archive_of(members)


LATE = ";fail=query.CAPS:1:-2"  # the device can't answer yet when it starts


def settings(caps, options=PRINT_TICKETS):
    return f"answer.CAPS={caps};answer.OPTIONS={options};resolution=96"


class Copies(SheetsTest):
    PRINTERS = ("XML, all by the system", "XML, all by the device", "PPD", "none")

    def printer_of(self, kind, user=None):
        """A folder with the recording module and a description of that kind."""
        system = ["DocCollate", "DocCopyCount", "JobCollate", "JobCopyCount", "PageCopyCount"]
        folder = self.printer(module=True, job='PerUserPrintTicket = "user.xml"' if user else "")
        description = folder / "test_cfg.xml"
        features = "".join(f'<{name} Enable="true"/>' for name in system if "system" in kind)
        text = description.read_text().replace('<DocCollate Enable="true"/>', features)
        description.write_text(text)
        if not kind.startswith("XML"):
            description.unlink()
        if kind == "PPD":
            shutil.copy(ROOT / "samples/ppd_printer/office.ppd", folder)
        if user:
            (folder / "user.xml").write_text(ticket(*user))
        return folder

    def test_the_paper_is_the_same_whoever_makes_the_copies(self):
        jobs = [copies("JobCopiesAllDocuments", 2, collated) for collated in (True, False)]
        documents = [copies("DocumentCopiesAllPages", 2, collated) for collated in (True, False)]
        page = copies("PageCopies", 2)
        cases = [
            ({"job": jobs[0]}, "1 2 3 1 2 3"),
            ({"job": jobs[1]}, "1 1 2 2 3 3"),
            ({"job": documents[0]}, "1 2 1 2 3 3"),
            ({"job": documents[1]}, "1 1 2 2 3 3"),
            ({"job": page}, "1 1 2 2 3 3"),
            ({"document": documents[0]}, "1 2 1 2 3"),
            ({"document": documents[1]}, "1 1 2 2 3"),
            ({"document": page}, "1 1 2 2 3"),
            ({"page": page}, "1 2 2 3"),
            ({"user": documents[0]}, "1 2 1 2 3 3"),
            ({"user": page, "job": jobs[0]}, "1 1 2 2 3 3 1 1 2 2 3 3"),
            ({"job": documents[0] + page}, "1 1 2 2 1 1 2 2 3 3 3 3"),
            ({"job": documents[0] + jobs[0][1:], "user": [orientation("Portrait")]},
             "1 2 1 2 3 3"),
            ({"job": documents[0] + [duplex()]}, "1/2 1/2 3/- 3/-"),
        ]
        devices = (settings(0), settings(REPEAT_SHEET | SMART_COLLATE), settings(REPEAT_DOC),
                   settings(REPEAT_SHEET | REPEAT_DOC) + LATE)

        def check(kind, recorder, case):
            tickets, wanted = case
            levels = dict(tickets)
            printer = self.printer_of(kind, levels.pop("user", None))
            _, out = self.record(job(**levels), recorder, printer=printer)
            found = " ".join(map(str, printed(out, repeats_jobs=kind != "PPD")))
            self.assertEqual(found, wanted)

        self.each(check, itertools.product(self.PRINTERS, devices, cases))

    def test_a_device_is_told_what_it_has_to_make(self):
        """D and S are documents and sheets, with the copies that the device is told."""
        all_three = job(job=copies("JobCopiesAllDocuments", 2, False)
                        + copies("DocumentCopiesAllPages", 3) + copies("PageCopies", 5))
        as_asked = settings(0, UNFILTERED)
        for recorder, wanted in (
            (settings(REPEAT_DOC | REPEAT_SHEET), "D6 S5 S5 D6 S5"),
            (settings(REPEAT_DOC | REPEAT_SHEET) + LATE, "D6 S5 S5 D6 S5"),
            (settings(REPEAT_SHEET), "D1 S30 S30 D1 S30"),
            (settings(REPEAT_DOC), " ".join(["D6"] + ["S1"] * 10 + ["D6"] + ["S1"] * 5)),
            (as_asked, " ".join(["D3"] + ["S5"] * 60 + ["D3"] + ["S5"] * 30)),
        ):
            for kind in "XML, all by the system", "PPD", "none":
                with self.subTest(kind, recorder=recorder):
                    calls, _ = self.record(all_three, recorder, printer=self.printer_of(kind))
                    told = re.findall(r"(document|sheet)BeginEx.* copies=(\d+)", calls)
                    self.assertEqual(" ".join(n[0].upper() + count for n, count in told), wanted)


if __name__ == "__main__":
    harness.main()

"""The paper that a job leaves in the tray: plays a device that does what the recording module was
told. It makes as many copies of each sheet and document as their records say, and those of the job
that its ticket asks for; whether copies are collated stands in the tickets, too."""
import dataclasses
import re
import xml.etree.ElementTree as xml

from PIL import Image

from sheets import pages_on

USUAL_TRAY = 7


@dataclasses.dataclass(frozen=True)
class Sheet:
    # Front and back; of each the numbers of its pages, from the upper left by rows. A wide side lies
    # with its left edge at the bottom.
    sides: tuple
    tray: int = USUAL_TRAY

    def __str__(self):
        """"1/2", "3+4/-@5": a blank back, from tray 5."""
        sides = "/".join("+".join(map(str, pages)) or "-" for pages in self.sides)
        return sides + (f"@{self.tray}" if self.tray != USUAL_TRAY else "")


def _calls(folder):
    """Names and arguments, without the calls that the module refused."""
    for line in (folder / "calls.txt").read_text().splitlines():
        name, _, rest = line.partition(" ")
        if not re.search(r" = -?\d+$", line):
            yield name, dict(re.findall(r'(\w+)=("[^"]*"|\S+)', rest))


class _Ticket:
    """What a record's print ticket says; nothing when the module doesn't ask for tickets."""

    def __init__(self, folder, record):
        path = folder / f'ticket-{record["ticket"].split("/")[0]}.xml'
        self.entries = {}
        for entry in xml.parse(path).getroot() if path.exists() else ():
            self.entries[entry.get("name").split(":")[1]] = entry

    def number(self, parameter):
        entry = self.entries.get(parameter)
        return int(entry[0].text) if entry is not None else 1

    def selects(self, feature, option):
        entry = self.entries.get(feature)
        return entry is not None and entry[0].get("name").split(":")[1] == option


def _repeated(sheets, copies, collated):
    return sheets * copies if collated else [s for s in sheets for _ in range(copies)]


def _turned(fronts, backs, reversed_sides):
    """Each back is printed on the next sheet of the stack; when there is none left, on a new one."""
    stack = fronts[::-1] if len(reversed_sides) == 1 else fronts
    sides = [side for sheet in backs for side in sheet.sides]
    made = [Sheet((*sheet.sides, *sides[i:i + 1]), sheet.tray) for i, sheet in enumerate(stack)]
    made += [Sheet((side,)) for side in sides[len(stack):]]
    return made[::-1] if "backs" in reversed_sides else made


def folded(sheets):
    """The pages of a book, as they are read: the sheets, with two pages on each side, are laid into
    each other and folded in the middle."""
    def half(side, place):
        return side[place:place + 1]

    leaves = [half(side, 0) for sheet in sheets for side in sheet.sides]
    leaves += [half(side, 1) for sheet in reversed(sheets) for side in reversed(sheet.sides)]
    return [page for leaf in leaves for page in leaf]


def printed(folder, repeats_jobs=True, by_hand=None):
    """The sheets of all jobs, in order. `repeats_jobs`: the device obeys the ticket's job copies;
    one whose tickets come unfiltered must not. `by_hand`: the stack is turned by
    hand; names those that come last first, "fronts", "backs", both or none."""
    tray, job, document, sides = [], [], [], []
    jobs = sheets = 0
    for name, told in _calls(folder):
        if name == "jobBeginEx":
            job, job_ticket, jobs, sheets = [], _Ticket(folder, told), jobs + 1, 0
        elif name == "documentBeginEx":
            document, fronts, copies = [], None, int(told["copies"])
            collated = _Ticket(folder, told).selects("DocumentCollate", "Collated")
        elif name in ("sheetBeginEx", "blankSheetEx"):
            sheet, sheets, sides = told, sheets + 1, []
            if name == "blankSheetEx":
                sides = [()] * (1 if told["duplex"] == "0" or by_hand is not None else 2)
        elif name == "blankSideEx":
            sides.append(())
        elif name == "sideEnd":
            picture = folder / f"job{jobs}-sheet{sheets}-side{len(sides) + 1}.ppm"
            sides.append(tuple(pages_on(Image.open(picture))) if picture.exists() else ())
        if name in ("sheetEnd", "blankSheetEx"):
            made = Sheet(tuple(sides), int(sheet["bin"]))
            document += [made] * int(sheet["copies"])
        elif name == "notify":
            document, fronts = [], document
        elif name == "documentEndEx":
            if fronts is not None:
                document = _turned(fronts, document, by_hand)
            job += _repeated(document, copies, collated)
        elif name == "jobEnd":
            copies = job_ticket.number("JobCopiesAllDocuments") if repeats_jobs else 1
            tray += _repeated(job, copies, job_ticket.selects("JobCollateAllDocuments", "Collated"))
    return tray

"""Archives that are damaged, oddly ordered, or made to cost much."""
import io
import random
import unittest
import zipfile

from PIL import Image

import harness
from archives import archive_of, members_of
from harness import Document, Job, feature, number, rectangle, ticket

PAGE = "Documents/1/Pages/1.fpage"


def photograph():
    document = Document()
    data = io.BytesIO()
    noise = Image.frombytes("RGB", (256, 256), random.Random(1).randbytes(3 << 16))
    noise.save(data, "JPEG", quality=95)
    page = document.page(48, 48)
    page.add(
        f'<Path Data="M 0,0 H 48 V 48 H 0 Z"><Path.Fill><ImageBrush ImageSource="'
        f'{page.resource("/a.jpg", data.getvalue())}" Viewbox="0,0,256,256" Viewport="0,0,48,48" '
        'ViewboxUnits="Absolute" ViewportUnits="Absolute"/></Path.Fill></Path>'
    )
    return members_of(document)


class Archives(unittest.TestCase):
    def test_a_ticket_counts_wherever_its_relationship_lies(self):
        document = Document()
        inch = number("MediaSizeWidth", 25400) + number("MediaSizeHeight", 25400)
        document.ticket = ticket(feature("PageMediaSize", "CustomMediaSize", inch))
        for _ in range(8):
            document.page(96, 48).add(rectangle(0, 0, 9, 9))
        members = members_of(document)
        members["_rels/job.fdseq.rels"] = members.pop("_rels/job.fdseq.rels")
        self.assertEqual([side.size for side in Job(archive_of(members)).sides], [(300, 300)] * 8)

    def test_a_flipped_bit_is_never_printed(self):
        members, generator = photograph(), random.Random(2)
        for method in zipfile.ZIP_STORED, zipfile.ZIP_DEFLATED:
            whole = archive_of(members, method)
            self.assertEqual(Job(whole).status, 0)
            for name in [PAGE, "a.jpg"] * 4:
                entry = zipfile.ZipFile(io.BytesIO(whole)).getinfo(name)
                data = bytearray(whole)
                start = entry.header_offset + 30 + len(name)
                at = start + generator.randrange(entry.compress_size - 1)
                data[at] ^= 1 << generator.randrange(8)
                with self.subTest(method=method, at=at):
                    job = Job(bytes(data))
                    self.assertEqual((job.status, job.sides), (1, []))
                    self.assertRegex(job.errors, "CRC mismatch|Failed to decompress")

    def test_a_cut_archive_says_so_first(self):
        whole = archive_of(photograph())
        for length, event in [(len(whole) // 2, "Invalid archive data encountered"),
                              (len(whole) - 40, "Corrupt archive data encountered")]:
            job = Job(whole[:length])
            self.assertEqual(job.status, 1)
            self.assertIn(event, job.errors.splitlines()[0])

    def test_a_long_list_of_processed_content_costs_little(self):
        count = 400000  # minutes, were the list searched for each element
        document = Document()
        page = document.page(48, 48)
        page.attributes = (
            'xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006" xmlns:v="u:v" '
            f'mc:Ignorable="v" mc:ProcessContent="{"v:a " * count}"'
        )
        page.add("<v:z/>" * count + f"<v:a>{rectangle(0, 0, 48, 48)}</v:a>")
        self.assertEqual(Job(document, timeout=100).sides[0].getpixel((9, 9)), (255, 0, 0))


if __name__ == "__main__":
    harness.main()

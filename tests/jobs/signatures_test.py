"""Signed packages, and the ticket's policies for them."""
import base64
import io
import random
import re

from PIL import Image

import harness
import tickets
import xps
from archives import archive_of, members_of, replaced
from harness import Document, Job, JobsTest, rectangle, ticket
from signing import DSIG, EXCLUSIVE, PACKAGE, TYPES, WITH_COMMENTS, key, policy, sign, xmlsec

XPS = "http://schemas.microsoft.com/xps/2005/06"
COMPATIBILITY = "http://schemas.openxmlformats.org/markup-compatibility/2006"
SANS = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"
PAGE = "Documents/1/Pages/1.fpage"
JOB_RELATIONSHIPS = "_rels/job.fdseq.rels"
UNREAD_RELATIONSHIPS = "Extra/_rels/a.struct.rels"
SIGNATURE = "signatures/1.psdsxs"


def package(option="PrintOnlyValidSignatures", pages=1):
    document = Document()
    document.ticket = ticket(policy(option))
    page = document.page(48, 48)
    page.add(rectangle(8, 8, 40, 40))
    # Ids whose order is not that of their numbers, an empty part, and one of a foreign type.
    for i in range(11):
        page.resource(f"/{i}.dict", f'<ResourceDictionary xmlns="{XPS}"/>')
    for _ in range(1, pages):
        document.page(48, 48).add(rectangle(8, 8, 40, 40))
    document.parts["/empty.data"] = b""
    document.parts["/notes.data"] = b"<notes b='1'  a='2'><!-- a note --><![CDATA[<]]></notes>"
    # Relationships that no page has, but a part that nothing prints may.
    targets = (
        'Target="/job.xml" TargetMode="Internal"',
        'Target="http://example.com/?a=%C3%84#b" TargetMode="External"',
        'Target="../job.fdseq#2"',
        'Target="no.type"',
    )
    document.parts["/" + UNREAD_RELATIONSHIPS] = (
        f'<Relationships xmlns="{PACKAGE}relationships">'
        + "".join(f'<Relationship {t} Id="R{i}" Type="u:a"/>' for i, t in enumerate(targets))
        + "</Relationships>"
    )
    foreign = b'<Default Extension="data" ContentType="application/xml"/></Types>'
    return replaced(members_of(document), TYPES, b"</Types>", foreign)


def element(members, name):
    """The first one in the signature, with its tags."""
    return re.search(f"<{name}[ >].*?</{name}>".encode(), members[SIGNATURE], re.S).group()


def x509(certificate):
    return b"<X509Certificate>" + base64.b64encode(certificate) + b"</X509Certificate>"


def rsa_certificate(bits):
    """As much of a certificate as leads to its key."""
    def der(tag, *parts):
        content = b"".join(parts)
        return bytes([tag, 0x82]) + len(content).to_bytes(2, "big") + content

    numbers = der(0x30, der(2, b"\0" + b"\xff" * (bits // 8)), der(2, b"\3"))
    algorithm = der(0x30, der(6, bytes.fromhex("2a864886f70d010101")))
    return der(0x30, der(0x30, der(2, b"\1"), der(0x30) * 4,
                         der(0x30, algorithm, der(3, b"\0", numbers))))


class Signatures(JobsTest):
    @classmethod
    def setUpClass(cls):
        cls.signed = sign(package(), as_xml=["notes.data"])

    def printed(self, members):
        job = Job(archive_of(members))
        self.assertEqual((job.status, job.errors, len(job.sides)), (0, "", 1))

    def refused(self, members, event):
        job = Job(archive_of(members))
        self.assertEqual((job.status, job.sides), (1, []))
        self.assertIn(event, job.errors)

    def changed(self, old, new, members=None):
        return replaced(members or self.signed, SIGNATURE, old, new)

    def test_what_standard_tools_sign_is_valid(self):
        for options in [
            {},
            {"signer": key("dsa")},
            {"key_info": False, "by_type": True},
            {"key_info": False, "signer": key("dsa")},
            {"form": WITH_COMMENTS, "as_xml": [PAGE, "notes.data"]},
            {"form": EXCLUSIVE, "as_xml": [PAGE, "notes.data"]},
        ]:
            with self.subTest(**options):
                members = sign(package(), **options)
                self.printed(members)
                for part, old, new in [
                    (PAGE, b"M 8,8", b"M 9,8"),
                    (JOB_RELATIONSHIPS, b'"/job.xml"', b'"job.xml"'),
                    (UNREAD_RELATIONSHIPS, b' TargetMode="External"', b""),
                ]:
                    self.refused(replaced(members, part, old, new),
                                 f"Digest mismatch on referenced part; uri: /{part}")
                value = element(members, "SignatureValue")
                other = value[:20] + (b"B" if value[20:21] == b"A" else b"A") + value[21:]
                self.refused(self.changed(value, other, members), "Signature value does not verify")
                comment = self.changed(b"in SignedInfo", b"changed", members)
                if "form" in options:
                    self.refused(comment, "Signature value does not verify")
                else:
                    self.printed(comment)

    def test_what_a_signature_leaves_open_may_change(self):
        members = self.changed(b"in the object", b"changed")
        members = self.changed(b"<Manifest>", f"<Manifest  xmlns='{DSIG}'>".encode(), members)
        members = self.changed(b"<SignatureValue>", b"<SignatureValue>\r\n <!-- -->\t", members)
        members = self.changed(b"</Signature>", b"<Object><Any/></Object></Signature>", members)
        others = b"".join(map(x509, [b"none", key("dsa").certificate, key("rsa", 1).certificate]))
        members = self.changed(b"<X509Data>", b"<X509Data><X509SKI/>" + others, members)
        members = replaced(members, "notes.data", b"b='1'  a='2'><!-- a note -->", b'a="2" b="1">')
        members = replaced(members, JOB_RELATIONSHIPS, b" /></Rel",
                           b'/>\n<Relationship Id="A" Type="u:other" Target="/notes.data"/></Rel')
        self.printed(members)

    def test_relationships_may_be_absent_or_chosen_by_target(self):
        part = "Documents/1/_rels/1.fdoc.rels"
        none = f'<Relationships xmlns="{PACKAGE}relationships"/>'.encode()
        members = sign({**package(), part: none})
        del members[part]
        text = members[SIGNATURE].decode().replace("SourceId=", "Target=")
        self.printed({**members, SIGNATURE: xmlsec(text, key(), {}).encode()})

    def test_a_damaged_signature_is_not_valid(self):
        whole, change = self.signed[SIGNATURE], self.changed
        certificate = element(self.signed, "X509Certificate")
        foreign = x509(key("rsa", 1).certificate)

        def without(part):
            return {name: data for name, data in self.signed.items() if name != part}

        hidden = replaced(self.signed, "Documents/1/Pages/_rels/1.fpage.rels", b"<Relationship ",
                          b'<Relationship xmlns="u:other" ')
        self.each(self.refused, [
            (change(b">2020<", b">2021<"), "Package object digest mismatch"),
            (change(b"<?instruction?>", b""), "Package object digest mismatch"),
            (change(b"<SignedInfo>", b"<SignedInfo> "), "Signature value does not verify"),
            (change(certificate, foreign), "Signature value does not verify"),
            (change(certificate, foreign * 8 + certificate), "does not verify"),
            (change(certificate, x509(rsa_certificate(16384))), "Signature value does not verify"),
            (change(certificate, x509(rsa_certificate(16392))), "no usable certificate"),
            (change(certificate, x509(key().certificate[:300])), "no usable certificate"),
            (change(certificate, b""), "no usable certificate"),
            (change(b"</Signature>", b"</Object>"), "Expecting close for Signature"),
            (change(b"</Signature>", b"</Signature><Signature/>"), "Element behind the root"),
            (change(b"</Signature>", b""), "Unexpected EOF"),
            (change(whole[whole.index(b"<Object"):], b"</Signature>"), "(idPackageObject) missing"),
            (change(whole, b""), "encoding detection failed"),
            (change(b"<Signature ", b"<!DOCTYPE a><Signature "), "Comment parse error"),
            (change(element(self.signed, "SignatureValue"), b""), "SignatureValue missing"),
            (change(b"</Signature>", element(self.signed, "Object") + b"</Signature>"),
             "Multiple Object elements are not allowed"),
            (change(b"<SignatureMethod", b"<CanonicalizationMethod/><SignatureMethod"),
             "Multiple CanonicalizationMethod elements not allowed"),
            (change(b'"#idPackageObject"', b'"#other"'), "Object reference missing"),
            (change(b"#sha1", b"#sha256"), "Unsupported DigestMethod algorithm"),
            (change(b"rsa-sha1", b"hmac-sha1"), "Unrecognized SignatureMethod algorithm"),
            (change(b"</Transform><Transform ", b"</Transform><Transform Id='a' "), "[M6.13]"),
            (change(b"?ContentType=", b""), "Content type missing from Reference URI"),
            (replaced(self.signed, TYPES, b"application/xml", b"text/xml"), "not match stated"),
            (without("empty.data"), "Referenced part not found"),
            (without(SIGNATURE), "Could not open signature part"),
            (replaced(self.signed, TYPES, b"xmlsignature+xml", b"other"),
             "Invalid content type for DigitalSignature"),
            (hidden, "Digest mismatch on referenced part"),
        ])

    def test_every_signature_counts(self):
        twice = sign(self.signed, key("dsa"), "2")
        self.printed(twice)
        self.refused(replaced(twice, "signatures/2.psdsxs", b">2020<", b">2021<"),
                     "/signatures/2.psdsxs: Package object digest mismatch")

    def test_the_order_of_members_and_pieces_changes_nothing(self):
        generator = random.Random(1)
        damaged = replaced(self.signed, PAGE, b"M 8,8", b"M 9,8")
        for turn in range(8):
            pieces = []
            for name, data in (damaged if turn % 2 else self.signed).items():
                cut = generator.randrange(len(data) + 1)
                pieces.append((name + "/[0].piece", data[:cut]))
                pieces.append((name + "/[1].last.piece", data[cut:]))
            generator.shuffle(pieces)
            with self.subTest(turn):
                if turn % 2:
                    self.refused(dict(pieces), "Digest mismatch on referenced part")
                else:
                    self.printed(dict(pieces))

    def test_the_member_that_is_printed_is_the_one_that_is_checked(self):
        """The sequence is read before the signed one of the same name has arrived."""
        name = "job.fdseq"
        genuine = self.signed[name]
        forged = genuine.replace(b"/1/1.fdoc", b"/2/1.fdoc")
        others = {part: data for part, data in self.signed.items() if part != name}
        for late in {name: genuine}, {name + "/[0].piece": genuine, name + "/[1].last.piece": b""}:
            self.refused({**others, name + "/[0].last.piece": forged, **late},
                         f"Digest mismatch on referenced part; uri: /{name}")

    def test_no_relationship_of_a_signed_type_can_be_added(self):
        members = sign(package(), by_type=True)
        kind = f"{XPS}/required-resource"
        for spelled in kind, kind.upper():
            added = f'<Relationship Id="A" Type="{spelled}" Target="/0.dict"/></Relationships>'
            self.refused(replaced(members, "Documents/1/Pages/_rels/1.fpage.rels",
                                  b"</Relationships>", added.encode()), "Digest mismatch")

    def test_the_other_policies_print(self):
        self.printed(package())  # without any signature
        self.printed(replaced(sign(package("PrintInvalidSignatures")), PAGE, b"M 8,8", b"M 9,8"))
        reported = sign(package("PrintInvalidSignaturesWithErrorReport"))
        self.printed(reported)
        job = Job(archive_of(replaced(reported, PAGE, b"M 8,8", b"M 9,8")))
        self.assertEqual((job.status, len(job.sides)), (0, 1))
        self.assertIn("Digest mismatch on referenced part", job.errors)

    def test_discards_do_not_change_the_report(self):
        members = package("PrintInvalidSignaturesWithErrorReport", pages=3)
        members["a.dc"] = (
            f'<DiscardControl xmlns="{XPS}/discard-control"><Discard Target="/0.dict" '
            'SentinelPage="/Documents/1/Pages/3.fpage"/></DiscardControl>'
        ).encode()
        members = replaced(members, "_rels/.rels", b"<Relationship ", (
            f'<Relationship Id="D" Type="{XPS}/discard-control" Target="/a.dc"/><Relationship '
        ).encode())
        job = Job(archive_of(sign(members)))
        self.assertEqual((job.status, job.errors, len(job.sides)), (0, "", 3))

    def test_elements_of_a_signature_may_have_ids(self):
        text = self.signed[SIGNATURE].decode()
        for name in ("SignedInfo", "SignatureValue", "KeyInfo", "Manifest", "SignatureProperties"):
            text = text.replace(f"<{name}>", f'<{name} Id="{name}">')
        self.assertEqual(text.count(" Id="), 8)
        self.printed({**self.signed, SIGNATURE: xmlsec(text, key(), {}).encode()})

    def test_no_value_is_collected_without_limit(self):
        value = b"<SignatureValue>" + b"A" * 1_500_000
        self.refused(self.changed(b"<SignatureValue>", value), "Signature could not be validated")


def alternative(branch, fallback, prefix="v"):
    """What is printed of the two depends on the namespace of the prefix, which only a value uses."""
    return (
        f'<mc:AlternateContent xmlns:mc="{COMPATIBILITY}" xmlns:{prefix}="urn:newer">'
        f'<mc:Choice Requires="{prefix}">{branch}</mc:Choice><mc:Fallback>{fallback}</mc:Fallback>'
        "</mc:AlternateContent>"
    )


def respelled(markup):
    """All that the canonical form leaves open is different."""
    def tag(match):
        name, attributes, end = match.groups()
        spelled = [f"{key} =\n'{''.join(f'&#{ord(c)};' for c in value)}'"
                   for key, value in re.findall(r'([\w:]+)="([^"]*)"', attributes)]
        return f"<{name} {' '.join(reversed(spelled))}>" + (f"</{name}\t>" if end else "")

    text = re.sub(r'<([\w:.]+)((?:\s+[\w:]+="[^"]*")*)\s*(/?)>', tag, markup.decode())
    return re.sub(">([^<]+)", r"><!-- > -->\1<!---->", text).encode("utf-16")


FIRST_DOCUMENT, SECOND_DOCUMENT = "Documents/1/_rels/1.fdoc.rels", "_rels/2.fdoc.rels"
FIRST_PAGE, LAST_PAGE = (f"Documents/1/Pages/_rels/{n}.fpage.rels" for n in (1, 3))


def two_documents(option="PrintOnlyValidSignatures"):
    """One page in the first, two in the second."""
    members = package(option, pages=3)
    members.pop(FIRST_PAGE)
    whole = members["Documents/1/1.fdoc"]
    first, *others = re.findall(b"<PageContent .*?/>", whole)
    return {
        **replaced(members, "job.fdseq", b"</FixedDocumentSequence>",
                   b'<DocumentReference Source="/2.fdoc"/></FixedDocumentSequence>'),
        "Documents/1/1.fdoc": whole.replace(b"".join(others), b""),
        "2.fdoc": whole.replace(first, b""),
    }


def ticketed(name, identifier="T"):
    """The relationships of a part with that ticket."""
    return (
        f'<Relationships xmlns="{PACKAGE}relationships"><Relationship Id="{identifier}" '
        f'Type="{XPS}/printticket" Target="/{name}"/></Relationships>'
    ).encode()


class ChangesThatKeepTheDigests(JobsTest):
    """What a signed part prints depends on the digested bytes alone. So each change that keeps all
    digests either keeps the bitmaps or is refused."""

    @classmethod
    def setUpClass(cls):
        document = Document()
        document.ticket = tickets.ticket(policy("PrintOnlyValidSignatures"), tickets.n_up(2))
        page = document.page(96, 96)
        font = document.font(SANS, "Pay 1\uFFFD")
        page.text(font, 20, 8, 30, "Pay 1 1")
        page.text(font, 20, 8, 60, "\uFFFD")
        page.add(alternative(rectangle(50, 70, 90, 90, "#00FF00"), rectangle(50, 70, 90, 90)))
        cls.package = members_of(document)
        cls.as_xml = [name for name in cls.package
                      if name.endswith((".fdseq", ".fdoc", ".fpage", ".xml"))]
        other = Document().page(96, 96)
        other.add(rectangle(0, 0, 96, 96))
        cls.other_page = other.markup().encode()

        cls.data = {"image": [], "font": [], "overlay": []}
        for color, weight in ("#FFFFFF", ""), ("#FF0000", "-Bold"):
            image = io.BytesIO()
            Image.new("RGB", (20, 20), color).save(image, "PNG")
            cls.data["image"].append(image.getvalue())
            cls.data["font"].append(xps.subset(SANS.replace(".ttf", weight + ".ttf"), "Pay",
                                               drop_tables=["FFTM"]))
            stamp = Document()
            stamp.page(48, 48).add(rectangle(0, 0, 20, 20, color))
            cls.data["overlay"].append(archive_of(members_of(stamp)))

    def changes(self):
        """What is changed, the members before and after it, and the event of a refusal, if any."""
        signed = sign(self.package, as_xml=self.as_xml)

        def change(what, part, old, new, event="", members=signed):
            return what, members, replaced(members, part, old, new), event

        yield change("a blank to a tab", PAGE, b"1 1", b"1\t1")
        yield change("a blank to a line end", PAGE, b"1 1", b"1\r\n1")
        yield change("a default that is written out", "_rels/.rels", b" Type=",
                     b" TargetMode='Internal' Type=")
        yield change("a character to half a pair", PAGE, "\uFFFD".encode(), b"&#xD800;",
                     "could not be validated")

        yield change("a prefix that needs no declaration", PAGE, b" xmlns=",
                     b' xmlns:xml="http://www.w3.org/XML/1998/namespace" xmlns=')

        spelled = {name: respelled(signed[name]) for name in self.as_xml}
        yield "the spelling", signed, {**signed, **spelled}, ""

        # Two prefixes for one namespace, unless its tab is not a blank.
        [genuine] = re.findall(b"<Relationship .*?/>", self.package["_rels/.rels"])
        spaces = (f'xmlns:mc="{COMPATIBILITY}" xmlns:p="urn:a b" xmlns:q="urn:a\tb" '
                  'mc:Ignorable="p q" mc:ProcessContent=').encode()
        hidden = (b'<q:x %s"p:x q:y">%s</q:x><q:x %s"p:y">%s</q:x>' %
                  (spaces, genuine, spaces, genuine.replace(b"/job.", b"/other.")))
        yield ("the start part", signed, {
            **replaced(signed, "_rels/.rels", genuine, hidden),
            "other.fdseq": self.package["job.fdseq"].replace(b"1.fdoc", b"2.fdoc"),
            "Documents/1/2.fdoc": self.package["Documents/1/1.fdoc"].replace(b"1.fp", b"2.fp"),
            "Documents/1/Pages/2.fpage": self.other_page,
        }, "")

        exclusive = sign(self.package, form=EXCLUSIVE, as_xml=self.as_xml)
        yield change("a prefix that only a value uses", PAGE, b"urn:newer", XPS.encode(),
                     f"Digest mismatch on referenced part; uri: /{PAGE}", exclusive)

        beside = sign(self.package, beside=[PAGE])
        yield change("a part that SignedInfo refers to", PAGE, b"Pay 1 1", b"Pay 111",
                     "referred to outside of the Manifest", beside)

        for name in "%2e/1.fpage", "%31.fpage", "1.fpage.":
            other = f"Documents/1/Pages/{name}"
            members = sign(replaced(self.package, "Documents/1/1.fdoc", PAGE.encode(),
                                    other.encode()))
            kind = f'<Override PartName="/{other}" ContentType="{xps.TYPES["fpage"]}"/></Types>'
            forged = {**replaced(members, TYPES, b"</Types>", kind.encode()),
                      other: self.other_page}
            event = f"takes the name of a signed one; uri: /{other}"
            yield f"a page called {name}", members, forged, event
        yield "the last one, signed by somebody else", members, sign(forged, name="2"), event

    def ticket_changes(self):
        """The same for tickets that nobody has signed."""
        signed = "signed.xml"
        for name, mark in ("image", tickets.image_watermark), ("font", tickets.text_watermark):
            first, second = self.data[name]
            genuine = tickets.ticket(mark("Pay", first)).encode()
            other = tickets.ticket(mark("Pay", second, usage="AllExceptFirstPage")).encode()
            members = sign({**two_documents(), LAST_PAGE: ticketed(signed), signed: genuine})
            yield f"another {name} of the same name", members, {
                **members, FIRST_DOCUMENT: ticketed("a.xml"), "a.xml": other}, ""

        # Only a document's ticket may ask for an overlay; this one marks no first page.
        mark = tickets.overlay(*self.data["overlay"], layering="Underlay")
        overlay = tickets.ticket(mark).encode()
        for owner, other in (SECOND_DOCUMENT, FIRST_PAGE), (LAST_PAGE, FIRST_DOCUMENT):
            members = sign({**two_documents(), owner: ticketed(signed), signed: overlay})
            yield f"the ticket of {owner} for {other}", members, {
                **members, other: ticketed(signed)}, ""

        for owner, option, event in (
            (JOB_RELATIONSHIPS, "PrintOnlyValidSignatures", "Sequence has existing ticket"),
            (FIRST_DOCUMENT, "PrintInvalidSignaturesWithErrorReport", "Document has existing"),
        ):
            members = sign({**two_documents(option), FIRST_DOCUMENT: ticketed(signed),
                            signed: overlay})
            begin, end = members[owner].split(b"<Relationship ")
            hiding = ticketed("a.xml", "H").replace(b"</Relationships>", b"")
            others = {name: data for name, data in members.items() if name != owner}
            yield f"a ticket that hides that of {owner}", members, {
                f"{owner}/[0].piece": hiding, **others, "a.xml": ticket(policy(option)).encode(),
                f"{owner}/[1].last.piece": b"<Relationship " + end}, event

    def test_they_keep_the_bitmaps_or_are_refused(self):
        def check(what, original, changed, event):
            before, after = Job(archive_of(original)), Job(archive_of(changed))
            if event:
                self.assertEqual((after.status, after.sides), (1, []))
                self.assertIn(event, after.errors)
            else:
                self.assertEqual((before.status, after.status, after.errors), (0, 0, ""))
                self.assertTrue(before.sides == after.sides)

        self.each(check, (*self.changes(), *self.ticket_changes()))


if __name__ == "__main__":
    harness.main()

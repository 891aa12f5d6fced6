"""Signs packages with standard tools: openssl makes the keys, xmlsec1 all digests and values.

    signed = archive_of(sign(members_of(document)))

The job's ticket asks for validation with `policy("PrintOnlyValidSignatures")`.
"""
import functools
import pathlib
import re
import ssl
import subprocess
import tempfile
from xml.etree import ElementTree

from archives import replaced

DSIG = "http://www.w3.org/2000/09/xmldsig#"
PACKAGE = "http://schemas.openxmlformats.org/package/2006/"
C14N = "http://www.w3.org/TR/2001/REC-xml-c14n-20010315"
WITH_COMMENTS = C14N + "#WithComments"
EXCLUSIVE = "http://www.w3.org/2001/10/xml-exc-c14n#WithComments"
KEYS = "<KeyValue/><X509Data/></KeyInfo>"

TYPES = "[Content_Types].xml"
ORIGIN = "signatures/origin.psdsor"
SIGNATURE_TYPES = "".join(
    f'<Default Extension="{ending}" '
    f'ContentType="application/vnd.openxmlformats-package.digital-signature-{kind}"/>'
    for ending, kind in dict(psdsor="origin", psdsxs="xmlsignature+xml", cer="certificate").items()
)


def policy(option):
    return (
        '<psf:Feature name="psk:JobDigitalSignatureProcessing">'
        f'<psf:Option name="psk:{option}"/></psf:Feature>'
    )


def run(folder, *command):
    done = subprocess.run(command, cwd=folder, capture_output=True, text=True)
    assert done.returncode == 0, done.stderr
    return done.stdout


class Key:
    """A private key of the kind "rsa" or "dsa", with a certificate that it has signed itself."""

    def __init__(self, kind):
        self.kind = kind
        with tempfile.TemporaryDirectory() as folder:
            if kind == "dsa":
                run(folder, *"openssl genpkey -genparam -algorithm DSA -out parameters -pkeyopt "
                    "dsa_paramgen_bits:1024 -pkeyopt dsa_paramgen_q_bits:160".split())
            self.pem = run(folder, *"openssl req -x509 -nodes -subj /CN=Signer -keyout key".split(),
                           "-newkey", "dsa:parameters" if kind == "dsa" else "rsa:2048")
            self.private = pathlib.Path(folder, "key").read_text()
        self.certificate = ssl.PEM_cert_to_DER_cert(self.pem)


@functools.cache
def key(kind="rsa", number=0):
    """The same key for the same arguments, as long as the process lives."""
    return Key(kind)


def relate(members, source, kind, target):
    folder, slash, name = source.rpartition("/")
    part = f"{folder}{slash}_rels/{name}.rels"
    empty = f'<Relationships xmlns="{PACKAGE}relationships"></Relationships>'.encode()
    members = {**members, part: members.get(part, empty)}
    new = (
        f'<Relationship Id="S{members[part].count(b"<")}" Target="/{target}" '
        f'Type="{PACKAGE}relationships/digital-signature/{kind}"/></Relationships>'
    )
    return replaced(members, part, b"</Relationships>", new.encode())


def content_type(members, name):
    entries = {
        entry.get("PartName", entry.get("Extension")).lower(): entry.get("ContentType")
        for entry in ElementTree.fromstring(members[TYPES])
    }
    return entries.get("/" + name.lower()) or entries[name.rpartition(".")[2].lower()]


def reference(attributes, transforms):
    return (
        f"<Reference {attributes}>"
        + (f"<Transforms>{transforms}</Transforms>" if transforms else "")
        + f'<DigestMethod Algorithm="{DSIG}sha1"/><DigestValue/></Reference>\n'
    )


def selection(attribute, element, values):
    return "".join(f'<opc:{element} {attribute}="{value}"/>' for value in values)


def template(manifest, more, signer, form, key_info):
    transform = f'<Transform Algorithm="{form}"/>' if form != C14N else ""
    return f"""<?xml version="1.0" encoding="UTF-8"?>
<Signature xmlns="{DSIG}" xmlns:opc="{PACKAGE}digital-signature" Id="signature">
<SignedInfo><!-- in SignedInfo -->
<CanonicalizationMethod Algorithm="{form}"/>
<SignatureMethod Algorithm="{DSIG}{signer.kind}-sha1"/>
{reference(f'URI="#idPackageObject" Type="{DSIG}Object"', transform)}{more}</SignedInfo>
<SignatureValue/>
{"<KeyInfo>" + KEYS if key_info else ""}
<Object Id="idPackageObject"><!-- in the object --><?instruction?>
<Manifest>
{manifest}</Manifest>
<SignatureProperties><SignatureProperty Id="idSignatureTime" Target="#signature">
<opc:SignatureTime><opc:Format>YYYY</opc:Format><opc:Value>2020</opc:Value></opc:SignatureTime>
</SignatureProperty></SignatureProperties>
</Object>
</Signature>
"""


def xmlsec(text, signer, parts):
    """Fills the template in. `parts` has the bytes for each URI of the manifest; without any, the
    manifest stays as it is."""
    # A public key from an earlier signing would be taken for the key to sign with.
    text = re.sub("(<KeyInfo.*?>).*</KeyInfo>", rf"\1{KEYS}", text, flags=re.S)
    with tempfile.TemporaryDirectory() as name:
        files = dict(template=text.encode(), key=signer.private.encode(), cert=signer.pem.encode())
        options = [] if parts else ["--ignore-manifests"]
        for i, (uri, data) in enumerate(parts.items()):
            files[f"part{i}"] = data
            options += [f"--url-map:{uri}", f"part{i}"]
        for file, data in files.items():
            pathlib.Path(name, file).write_bytes(data)
        return run(name, "xmlsec1", "--sign", "--privkey-pem", "key,cert", *options, "template")


def sign(members, signer=None, name="1", form=C14N, key_info=True, by_type=False, as_xml=(),
         beside=()):
    """The members with one signature more, "signatures/NAME.psdsxs", over all parts but those of
    signatures. Relationships are chosen by their Ids, or `by_type`. The parts named in `as_xml` are
    signed in the canonical `form`, the others byte for byte. (For parts EXCLUSIVE is another name
    of WITH_COMMENTS.) SignedInfo itself refers to the parts `beside` the manifest. Without
    `key_info` the certificate is a part, "signatures/NAME.cer"."""
    signer = signer or key()
    manifest, more, parts, groups = "", "", {}, {}
    for part, data in members.items():
        if part == TYPES or part.startswith("signatures/"):
            continue
        inclusive = WITH_COMMENTS if form == EXCLUSIVE else form
        transforms = f'<Transform Algorithm="{inclusive}"/>' if part in as_xml else ""
        if part.endswith(".rels"):
            chosen = [r for r in ElementTree.fromstring(data) if "signature" not in r.get("Type")]
            ids = selection("SourceId", "RelationshipReference", [r.get("Id") for r in chosen])
            transforms = (
                f'<Transform Algorithm="{PACKAGE}RelationshipTransform">{ids}</Transform>'
                f'<Transform Algorithm="{C14N}"/>'
            )
            types = sorted({r.get("Type") for r in chosen})
            groups[part] = selection("SourceType", "RelationshipsGroupReference", types)
        uri = f"/{part}?ContentType={content_type(members, part)}"
        parts[uri] = data
        if part in beside:
            more += reference(f'URI="{uri}"', transforms)
        else:
            manifest += reference(f'URI="{uri}"', transforms)
    text = xmlsec(template(manifest, more, signer, form, key_info), signer, parts)
    if by_type:
        # The tool knows Ids only; the same relationships have the same digests either way.
        each = iter(groups.values())
        text = re.sub(r'(?<=RelationshipTransform").*?(?=<Transform )',
                      lambda _: f">{next(each)}</Transform>", text)
        text = xmlsec(text, signer, {})
    if form == EXCLUSIVE:
        text = xmlsec(text.replace(WITH_COMMENTS, form), signer, {})

    if ORIGIN not in members:
        members = replaced(members, TYPES, b"</Types>", f"{SIGNATURE_TYPES}</Types>".encode())
        members = relate({**members, ORIGIN: b""}, "", "origin", ORIGIN)
    signature, certificate = f"signatures/{name}.psdsxs", f"signatures/{name}.cer"
    members = relate({**members, signature: text.encode()}, ORIGIN, "signature", signature)
    if not key_info:
        members = relate({**members, certificate: signer.certificate}, signature, "certificate",
                         certificate)
    return members

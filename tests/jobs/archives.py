"""A package as a dictionary of its members, for tests that change them or their order."""
import io
import zipfile


def members_of(document):
    """The bytes of each member by its name, in the archive's order. The document may be bytes."""
    data = io.BytesIO(document if isinstance(document, bytes) else b"")
    if not isinstance(document, bytes):
        document.save(data)
    with zipfile.ZipFile(data) as archive:
        return {name: archive.read(name) for name in archive.namelist()}


def archive_of(members, method=zipfile.ZIP_DEFLATED):
    data = io.BytesIO()
    with zipfile.ZipFile(data, "w", method) as archive:
        for name, content in members.items():
            archive.writestr(name, content)
    return data.getvalue()


def replaced(members, name, old, new):
    """The members, with the first `old` in one of them changed."""
    assert old in members[name], (name, old)
    return {**members, name: members[name].replace(old, new, 1)}

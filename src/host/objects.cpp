#include "host/objects.h"

#include <cerrno>

#include "platform/errors.h"

namespace {

constexpr HRESULT kNotFound = HRESULT(0x80070490);

// The form in which system errors travel as HRESULTs.
HRESULT resultOf(int error) {
    return error == 0 ? S_OK : HRESULT(0x80070000 | (platformErrorOf(error) & 0xFFFF));
}

}  // namespace

HRESULT hostReader::Seek(int64_t offset, uint32_t origin, uint64_t* position) {
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    if (origin >= std::size(origins))
        return E_INVALIDARG;
    uint64_t result = 0;
    const int error = file_.seek(offset, origins[origin], result);
    if (position)
        *position = result;
    return resultOf(error);
}

HRESULT hostReader::ReadBytes(void* buffer, ULONG count, ULONG* read, BOOL* endOfFile) {
    size_t got = 0;
    const int error = file_.read(buffer, count, got);
    *read = ULONG(got);
    if (error_ == 0)
        error_ = error;
    *endOfFile = error == 0 && got < count;
    return resultOf(error);
}

HRESULT hostReaderFactory::GetStream(IPrintReadStream** stream) {
    *stream = nullptr;
    hostFile file(stop_);
    const int error = file.openToRead(name_);
    if (error == 0)
        *stream = new hostReader(std::move(file));
    return resultOf(error);
}

HRESULT hostWriter::WriteBytes(const void* buffer, ULONG count, ULONG* written) {
    int error = file_.isOpen() ? 0 : file_.openToWrite(name_);
    size_t taken = 0;
    if (error == 0)
        error = file_.write(buffer, count, taken);
    *written = ULONG(taken);
    written_ += taken;
    if (error_ == 0)
        error_ = error;
    return resultOf(error);
}

void hostWriter::Close() {
    const int error = file_.close();
    if (error_ == 0)
        error_ = error;
}

HRESULT hostCommunicator::RequestReader(void** reader) {
    return reader_.QueryInterface(IID_IUnknown, reader);
}

HRESULT hostCommunicator::RequestWriter(void** writer) {
    return writer_.QueryInterface(IID_IUnknown, writer);
}

hostProperties::~hostProperties() {
    for (auto& [name, value] : values_)
        VariantClear(value);
}

HRESULT hostProperties::AddProperty(const char16_t* name, const VARIANT* value) {
    return VariantCopy(values_[name], *value);
}

HRESULT hostProperties::GetProperty(const char16_t* name, VARIANT* value) {
    const auto found = values_.find(name);
    return found == values_.end() ? kNotFound : VariantCopy(*value, found->second);
}

BOOL hostProperties::DeleteProperty(const char16_t* name) {
    const auto found = values_.find(name);
    if (found == values_.end())
        return false;
    VariantClear(found->second);
    values_.erase(found);
    return true;
}

void hostProperties::addText(const char16_t* name, std::u16string_view text) {
    VariantSetText(values_[name], text);
}

void hostProperties::addNumber(const char16_t* name, VARTYPE type, uint64_t number) {
    VARIANT value;
    value.vt = type;
    value.ullVal = number;
    AddProperty(name, &value);
}

void hostProperties::addObject(const char16_t* name, VARTYPE type, IUnknown& object) {
    VARIANT value;
    value.vt = type;
    value.punkVal = &object;
    AddProperty(name, &value);
}

HRESULT hostControl::RequestShutdown(HRESULT reason, IUnknown*) {
    shutdownReason_ = reason;
    return S_OK;
}

HRESULT hostQueueProperties::GetString(const char16_t* name, VARIANT* value) {
    const auto found = texts_.find(name);
    return found == texts_.end() ? kNotFound : VariantSetText(*value, found->second);
}

// zlib as the world's compression and decompression functions.
#include "codec/compression.h"
#include "core/world.h"
#include "qorvun/link.h"

#ifdef QORVUN_HAS_ZLIB
#include <zlib.h>
#endif

using namespace qorvun;

namespace {

// The answer for output that doesn't fit. It has a name of its own because builds without zlib
// need it too.
constexpr int kNoRoom = -5;

#ifdef QORVUN_HAS_ZLIB

static_assert(kNoRoom == Z_BUF_ERROR);

void* zeqZlibMalloc(void* record, unsigned items, unsigned size) {
    // Widened before multiplying: 65536 items of 65536 octets would come out as 0 in 32 bits.
    const uint64_t octets = uint64_t{items} * size;
    return octets ? zeqMalloc(static_cast<ZeqGlobal*>(record), octets) : nullptr;
}

void release(void* record, void* address) {
    zeqFree(static_cast<ZeqGlobal*>(record), address);
}

struct Direction {
    int (*open)(z_stream* stream, const int* level);
    int (*run)(z_stream* stream, int flush);
    int (*close)(z_stream* stream);
};

int convert(const Direction& direction, ZeqGlobal* record, void* output, uint64_t* outputLength,
            const void* input, uint64_t inputLength, const void* level) {
    if (!record || !output || !input) return ZEQ_BAD_ARGUMENT;
    // zlib counts what is available in 32 bits, so a longer buffer would be cut silently by the
    // casts below.
    if (*outputLength > UINT32_MAX || inputLength > UINT32_MAX) return kNoRoom;
    z_stream stream{};
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(input));
    stream.avail_in = static_cast<uInt>(inputLength);
    stream.next_out = static_cast<Bytef*>(output);
    stream.avail_out = static_cast<uInt>(*outputLength);
    // These three have to be set before open(), which already allocates the stream's state through
    // them.
    stream.zalloc = zeqZlibMalloc;
    stream.zfree = release;
    stream.opaque = record;
    if (const int failure = direction.open(&stream, static_cast<const int*>(level))) return failure;
    // All input and all output are there at once, so a single run with Z_FINISH has to reach the
    // end of the stream.
    const int result = direction.run(&stream, Z_FINISH);
    // Closed before the result is looked at, so that the state is freed on failure too. The count
    // in total_out outlasts this.
    const int closed = direction.close(&stream);
    // deflate says Z_OK when the output is full and more is to come, which here means no room. The
    // caller's length stays untouched on every failure.
    if (result != Z_STREAM_END) return result == Z_OK ? kNoRoom : result;
    *outputLength = stream.total_out;
    return closed;
}

int zeqZlibCompressEncoding(ZeqGlobal* record, void* output, uint64_t* outputLength, const void* input,
                            uint64_t inputLength, void* level) {
    // Without a level, zlib's default applies.
    constexpr Direction compress{
        [](z_stream* s, const int* l) { return deflateInit(s, l ? *l : Z_DEFAULT_COMPRESSION); }, deflate,
        deflateEnd};
    return convert(compress, record, output, outputLength, input, inputLength, level);
}

int zeqZlibDecompressEncoding(ZeqGlobal* record, void* output, uint64_t* outputLength, const void* input,
                              uint64_t inputLength, void*) {
    constexpr Direction expand{[](z_stream* s, const int*) { return inflateInit(s); }, inflate, inflateEnd};
    return convert(expand, record, output, outputLength, input, inputLength, nullptr);
}

#else

int zeqZlibCompressEncoding(ZeqGlobal*, void*, uint64_t*, const void*, uint64_t, void*) {
    return kNoRoom;
}
// The same function under the second name, so that is_zlib() and zeqLinkZlib() need no case of
// their own.
constexpr CompressFunction zeqZlibDecompressEncoding = zeqZlibCompressEncoding;

#endif

}  // namespace

// The address tells: the function is local to this file, so others have to ask here.
bool qorvun::is_zlib(CompressFunction decompress) {
    return decompress == zeqZlibDecompressEncoding;
}

void zeqLinkZlib(ZeqGlobal* record) {
    World* world = world_of(record);
    if (!world) return;
    world->compressFunction = zeqZlibCompressEncoding;
    world->decompressFunction = zeqZlibDecompressEncoding;
    world->compressInfo = nullptr;
}

// Files compressed with gzip or bzip2. Both may consist of several streams one after another, whose contents belong
// together.

#include <bzlib.h>
#include <zlib.h>

#include <algorithm>
#include <climits>
#include <string_view>
#include <vector>

#include "logs/sources/log_file.h"

namespace {

// EndOfStream leads on to the search for another stream and both kinds of damage end the text,
// while More may still turn out to be a file that breaks off.
enum class Progress { More, EndOfStream, Damaged, WrongChecksum };

class GzipDecoder {
 public:
  static constexpr std::string_view mark = "\x1f\x8b";

  GzipDecoder() { inflateInit2(&stream, MAX_WBITS + 16); }  // with the header and the checksum of gzip
  ~GzipDecoder() { inflateEnd(&stream); }
  void Restart() { inflateReset(&stream); }

  // Moves both views behind what was used of them.
  Progress Decode(std::string_view& input, char*& output, char* end) {
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(input.data()));
    stream.avail_in = static_cast<uInt>(input.size());
    stream.next_out = reinterpret_cast<Bytef*>(output);
    // The library counts in 32 bits. A larger buffer is filled in several turns of the loop in
    // ReadData.
    stream.avail_out = static_cast<uInt>(std::min<ptrdiff_t>(end - output, INT_MAX));
    int result = inflate(&stream, Z_NO_FLUSH);
    input.remove_prefix(input.size() - stream.avail_in);
    output = reinterpret_cast<char*>(stream.next_out);
    if (result == Z_STREAM_END) return Progress::EndOfStream;
    // Z_BUF_ERROR only says that nothing could be done with the input or the room given. Whether
    // more can come is for DecodeInput to decide.
    if (result == Z_OK || result == Z_BUF_ERROR) return Progress::More;
    // The text of the library is the only difference.
    std::string_view reason = stream.msg ? stream.msg : "";
    return reason.ends_with("check") ? Progress::WrongChecksum : Progress::Damaged;
  }

 private:
  z_stream stream{};
};

class Bzip2Decoder {
 public:
  static constexpr std::string_view mark = "BZh";

  Bzip2Decoder() { BZ2_bzDecompressInit(&stream, 0, 0); }
  ~Bzip2Decoder() { BZ2_bzDecompressEnd(&stream); }
  // The library of bzip2 has no call to reset a stream, so it is closed and set up anew.
  void Restart() {
    BZ2_bzDecompressEnd(&stream);
    BZ2_bzDecompressInit(&stream, 0, 0);
  }

  Progress Decode(std::string_view& input, char*& output, char* end) {
    stream.next_in = const_cast<char*>(input.data());
    stream.avail_in = static_cast<unsigned>(input.size());
    stream.next_out = output;
    stream.avail_out = static_cast<unsigned>(std::min<ptrdiff_t>(end - output, INT_MAX));
    int result = BZ2_bzDecompress(&stream);
    input.remove_prefix(input.size() - stream.avail_in);
    output = stream.next_out;
    if (result == BZ_STREAM_END) return Progress::EndOfStream;
    // A wrong checksum gives BZ_DATA_ERROR like other damage, so WrongChecksum never comes from
    // here.
    return result == BZ_OK ? Progress::More : Progress::Damaged;
  }

 private:
  bz_stream stream{};
};

template <class Decoder>
class CompressedFile : public LogFile {
 public:
  explicit CompressedFile(std::unique_ptr<LogFile> file) : file(std::move(file)), block(128 << 10) {}

  bool IsPacked() const override { return true; }
  // Counts in compressed bytes, without those that were read but still wait in the block.
  uint64_t GetPosition() const override { return file->GetPosition() - input.size(); }

 protected:
  size_t ReadData(char* buffer, size_t size) override {
    char* at = buffer;
    char* end = buffer + size;
    while (at < end && state != State::Ended) {
      // A mark may lie across two blocks: with only 2 of the 3 bytes of "BZh" left, the comparison
      // below would fail and drop all further streams.
      if (input.size() < Decoder::mark.size()) FillInput();
      if (state == State::BetweenStreams) {  // what follows the last stream is padding
        state = input.starts_with(Decoder::mark) ? State::InStream : State::Ended;
        decoder.Restart();
      } else {
        DecodeInput(at, end);
      }
    }
    return static_cast<size_t>(at - buffer);
  }

  void RestartData() override {
    file->Restart();
    input = {};
    inputEnded = false;
    decoder.Restart();
    state = State::InStream;
  }

 private:
  enum class State { BetweenStreams, InStream, Ended };

  // Reads on behind the input that is left. At the end of the file nothing changes.
  void FillInput() {
    // The input is a view of this same block, so its rest moves to the front and the view is set
    // anew after the read.
    std::copy(input.begin(), input.end(), block.begin());
    size_t n = file->Read(block.data() + input.size(), block.size() - input.size());
    input = {block.data(), input.size() + n};
    inputEnded = n == 0;
  }

  void DecodeInput(char*& at, char* end) {
    const char* atBefore = at;
    size_t inputBefore = input.size();
    Progress progress = decoder.Decode(input, at, end);
    if (progress == Progress::EndOfStream) state = State::BetweenStreams;
    if (progress == Progress::Damaged) EndWith("damaged data");
    if (progress == Progress::WrongChecksum) EndWith("wrong checksum, so that lines before it may be wrong as well");
    // A call may take input without giving text, or give text without taking input. Only when
    // neither happens and the file has no more is the stream cut off; an empty file ends up here
    // too.
    bool stuck = at == atBefore && input.size() == inputBefore;
    if (progress == Progress::More && stuck && inputEnded) EndWith("unexpected end of the file");
  }

  void EndWith(const char* reason) {
    // When the file below did not arrive whole, its own reason counts, as the broken stream is
    // just the consequence.
    EndEarly(file->IsComplete() ? reason : file->TakeDamage());
    state = State::Ended;
  }

  std::unique_ptr<LogFile> file;
  std::vector<char> block;
  std::string_view input;  // the part of the block that is not decoded yet
  bool inputEnded = false;
  // The first stream is not checked for its mark: the decoder has to refuse what does not fit,
  // while bytes without the mark behind a stream end the text quietly.
  State state = State::InStream;
  Decoder decoder;
};

}  // namespace

std::unique_ptr<LogFile> OpenGzipFile(std::unique_ptr<LogFile> file) {
  return std::make_unique<CompressedFile<GzipDecoder>>(std::move(file));
}

std::unique_ptr<LogFile> OpenBzip2File(std::unique_ptr<LogFile> file) {
  return std::make_unique<CompressedFile<Bzip2Decoder>>(std::move(file));
}

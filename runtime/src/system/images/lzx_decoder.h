// The library's LZX decoder, which its own headers do not declare. Only the leading fields of the
// stream are given: the library makes and frees it.
#pragma once

#include <mspack.h>

extern "C" {
struct lzxd_stream {
  mspack_system* sys;
  mspack_file* input;
  mspack_file* output;
  off_t offset;
  off_t length;
  unsigned char* window;
  unsigned int window_size;
  unsigned int ref_data_size;
};
lzxd_stream* lzxd_init(mspack_system* system, mspack_file* input, mspack_file* output,
                       int window_bits, int reset_interval, int input_buffer_size,
                       off_t output_length, char is_delta);
int lzxd_decompress(lzxd_stream* stream, off_t out_bytes);
void lzxd_free(lzxd_stream* stream);
}

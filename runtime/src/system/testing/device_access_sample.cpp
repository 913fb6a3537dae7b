// Accesses to guest memory as translated code makes them, for a test that compiles them at every
// level of optimisation.
#include <cstdint>

namespace {

volatile uint32_t& Word(uint8_t* base, uint32_t address) {
  return *reinterpret_cast<volatile uint32_t*>(base + address);
}
uint32_t Load(uint8_t* base, uint32_t address) {
  return __builtin_bswap32(Word(base, address));
}
void Store(uint8_t* base, uint32_t address, uint32_t value) {
  Word(base, address) = __builtin_bswap32(value);
}

}  // namespace

// Works on 32 words there. More of them are alive at a time than there are registers.
uint32_t DEVICE_ACCESS_NAME(uint8_t* base, uint32_t address, uint32_t seed) {
  for (uint32_t i = 0; i < 32; ++i) Store(base, address + i * 4, (seed += 0x9E3779B9) ^ i);
  Store(base, address + 4, 0x12345678);
  Word(base, address + 8) = seed;
  const uint32_t a = Load(base, address), b = Load(base, address + 4), c = Load(base, address + 8);
  const uint32_t d = Load(base, address + 12), e = Load(base, address + 16);
  const uint32_t f = Load(base, address + 20), g = Load(base, address + 24);
  const uint32_t h = Load(base, address + 28), i = Load(base, address + 32);
  const uint32_t j = Load(base, address + 36), k = Load(base, address + 40);
  const uint32_t l = Load(base, address + 44), m = Load(base, address + 48);
  const uint32_t n = Load(base, address + 52), o = Load(base, address + 56);
  Store(base, address + 64, a ^ o);
  Store(base, address + 68, b + n);
  Store(base, address + 72, c ^ m);
  Store(base, address + 76, d + l);
  Store(base, address + 80, e ^ k);
  Store(base, address + 84, f + j);
  Store(base, address + 88, g ^ i);
  Store(base, address + 92, h);
  uint32_t sum = a + b * c + d * e + f * g + h * i + j * k + l * m + n * o;
  for (uint32_t step = 0; step < 64; ++step) {
    const uint32_t from = address + (sum >> 3) % 32 * 4;
    sum = sum * 31 + Load(base, from) + Word(base, address + step / 2 * 4);
    Store(base, from, sum);
  }
  return sum;
}

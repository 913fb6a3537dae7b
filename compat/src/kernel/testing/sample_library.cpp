// A library for the tests to load.
extern "C" int SampleAnswer() {
  return 42;
}

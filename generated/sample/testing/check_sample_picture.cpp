// Whether the file that is named on the command line is the picture that the sample must draw.
#include <iostream>

#include "testing/expected_picture.h"

int main(int count, char** arguments) {
  if (count != 2) return 2;
  const std::string fault = sample::FindFault(sample::LoadPicture(arguments[1]));
  if (!fault.empty()) std::cerr << arguments[1] << " is wrong: " << fault << '\n';
  return fault.empty() ? 0 : 1;
}

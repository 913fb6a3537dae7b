// Part of every host library of translated code: tells the program that loads it where that code
// lies. The linker sets the ends of the section.
extern "C" [[gnu::visibility("hidden")]] const char __start_translated_code[],
    __stop_translated_code[];

extern "C" const char* const OrvaneModule_Code[];
const char* const OrvaneModule_Code[] = {__start_translated_code, __stop_translated_code};

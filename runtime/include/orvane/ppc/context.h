// The registers of one guest thread, and the type of the functions that work on them.
//
// Translated code addresses every field by its fixed offset, so the layout is a contract. A context
// belongs to the host thread that currently runs its guest thread; it needs no lock.
#pragma once

#include <emmintrin.h>
#include <orvane/ppc/guest_memory.h>

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace orvane::ppc {

// One field of the condition register. Every byte is 0 or 1.
struct ConditionField {
  uint8_t lt, gt, eq;
  uint8_t so;  // after a floating-point compare: unordered
};

struct Xer {
  uint8_t so, ov, ca;
};

// A vector register, held with its 16 bytes reversed: elements are in host order, but element 0,
// the guest's leftmost, lies last.
struct alignas(16) Vector {
  Vector() = default;
  Vector(__m128i value) : bits(value) {}                      // NOLINT: stands for the value itself
  Vector(__m128 value) : bits(_mm_castps_si128(value)) {}     // NOLINT
  operator __m128i() const { return bits; }                   // NOLINT
  operator __m128() const { return _mm_castsi128_ps(bits); }  // NOLINT

  // Elements by the guest's numbering.
  template <typename T>
  T Get(int element) const {
    T value;
    std::memcpy(&value, reinterpret_cast<const char*>(&bits) + Offset<T>(element), sizeof value);
    return value;
  }
  template <typename T>
  void Set(int element, T value) {
    std::memcpy(reinterpret_cast<char*>(&bits) + Offset<T>(element), &value, sizeof value);
  }

  __m128i bits;

 private:
  template <typename T>
  static constexpr size_t Offset(int element) {
    return sizeof(__m128i) - (element + 1) * sizeof(T);
  }
};

}  // namespace orvane::ppc

struct alignas(64) PPCContext {
  uint64_t r3;  // first argument and result
  uint64_t r0;
  uint64_t r1;  // stack pointer
  uint64_t r2;
  uint64_t r4, r5, r6, r7, r8, r9, r10, r11, r12, r13, r14, r15, r16, r17, r18, r19, r20, r21, r22,
      r23, r24, r25, r26, r27, r28, r29, r30, r31;
  uint64_t lr;
  uint64_t ctr;
  orvane::ppc::Xer xer;
  uint64_t reserved;  // what the last load-and-reserve read, as it lies in memory
  uint32_t msr;
  orvane::ppc::ConditionField cr0, cr1, cr2, cr3, cr4, cr5, cr6, cr7;
  uint32_t mxcsr_image;  // what translated code last loaded into the host's MXCSR
  uint8_t unused;
  uint32_t indirect_target;  // of the last indirect call that missed the function table
  double f0, f1, f2, f3, f4, f5, f6, f7, f8, f9, f10, f11, f12, f13, f14, f15, f16, f17, f18, f19,
      f20, f21, f22, f23, f24, f25, f26, f27, f28, f29, f30, f31;
  orvane::ppc::Vector v0, v1, v2, v3, v4, v5, v6, v7, v8, v9, v10, v11, v12, v13, v14, v15, v16,
      v17, v18, v19, v20, v21, v22, v23, v24, v25, v26, v27, v28, v29, v30, v31, v32, v33, v34, v35,
      v36, v37, v38, v39, v40, v41, v42, v43, v44, v45, v46, v47, v48, v49, v50, v51, v52, v53, v54,
      v55, v56, v57, v58, v59, v60, v61, v62, v63, v64, v65, v66, v67, v68, v69, v70, v71, v72, v73,
      v74, v75, v76, v77, v78, v79, v80, v81, v82, v83, v84, v85, v86, v87, v88, v89, v90, v91, v92,
      v93, v94, v95, v96, v97, v98, v99, v100, v101, v102, v103, v104, v105, v106, v107, v108, v109,
      v110, v111, v112, v113, v114, v115, v116, v117, v118, v119, v120, v121, v122, v123, v124,
      v125, v126, v127;

  // Registers by number.
  uint64_t& r(int number) { return Register<uint64_t>(number == 3 ? 0 : number + (number < 3), 0); }
  double& f(int number) { return Register<double>(number, offsetof(PPCContext, f0)); }
  orvane::ppc::Vector& v(int number) {
    return Register<orvane::ppc::Vector>(number, offsetof(PPCContext, v0));
  }

 private:
  template <typename T>
  T& Register(int index, size_t first) {
    return *reinterpret_cast<T*>(reinterpret_cast<std::byte*>(this) + first + index * sizeof(T));
  }
};

static_assert(sizeof(PPCContext) == 2688);

// Every translated function, and every host function that stands in for one. Arguments and results
// travel in the context; `base` is the host address of guest address 0.
using PPCFunc = void(PPCContext& ctx, uint8_t* base);

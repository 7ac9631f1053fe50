#include "der/feeder/feeder.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "feeders.h"

namespace {

using namespace der;

TEST(Phases, MaskOfLetters) {
  EXPECT_EQ(mask_of("ca"), (PhaseMask{true, false, true}));
  EXPECT_EQ(mask_of(""), (PhaseMask{}));
  struct Case {
    const char *phases, *named;
  };
  for (const Case& c : {Case{"aB", "'B'"}, Case{"a b", "' '"}, Case{"aéb", "'é'"}}) {
    try {
      mask_of(c.phases);
      ADD_FAILURE() << c.phases;
    } catch (const Error& error) {
      EXPECT_EQ(error.class_name(), "KeyError");
      EXPECT_STREQ(error.what(), c.named);
    }
  }
}

TEST(Phases, SequencesAndPhases) {
  const PhaseVector balanced = {1, A2, A};
  const PhaseVector sequences = FINV * balanced;
  EXPECT_COMPLEX(sequences[0], 0.0, 1e-15);
  EXPECT_COMPLEX(sequences[1], 1.0, 1e-15);
  EXPECT_COMPLEX(sequences[2], 0.0, 1e-15);
  // An element with different sequences, seen by each of them.
  const Complex z[] = {{3, 1}, {0.5, 2}, {0.25, -1}};
  const PhaseMatrix in_sequences = FINV * seq_to_phase(z[0], z[1], z[2]) * FORT;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      EXPECT_COMPLEX(in_sequences(row, column), row == column ? z[row] : 0.0, 1e-14);
    }
  }
}

TEST(Feeder, LineFromSequenceData) {
  const Line line = Line::from_sequence(
      {.frm = "N1", .to = "N2", .length_km = 2, .r1 = 0.3, .x1 = 0.6, .c1_nf = 10});
  EXPECT_EQ(line.name, "N1-N2");
  EXPECT_COMPLEX(line.z(1, 1), Complex(1, 2), 1e-12);
  EXPECT_COMPLEX(line.z(0, 2), Complex(0.4, 0.8), 1e-12);
  EXPECT_COMPLEX((*line.y)(0, 0), Complex(0, 6.283185307e-6), 1e-14);
  EXPECT_COMPLEX((*line.y)(0, 1), 0.0, 1e-20);
  const Line without_b = Line::from_sequence({.length_km = 1, .r1 = 1, .r0 = 0, .phases = "ca"});
  EXPECT_COMPLEX(without_b.z(0, 0), 2.0 / 3, 1e-12);  // a zero-sequence value of 0 stays 0
  EXPECT_COMPLEX(without_b.z(0, 2), -1.0 / 3, 1e-12);
  EXPECT_EQ(without_b.z(0, 1), 0.0);
  EXPECT_EQ(without_b.z(1, 1), 0.0);
}

TEST(Feeder, TransformerRatings) {
  const Transformer transformer{.kv1 = 20, .kv2 = 0.4, .s_kva = 400};
  EXPECT_DOUBLE_EQ(transformer.ratio(), 50);
  EXPECT_COMPLEX(transformer.zt(), Complex(0.004, 0.016), 1e-15);
  EXPECT_NEAR(transformer.i_rated(), 577.35, 0.01);
}

TEST(Feeder, NamesUnitsByTheirPlace) {
  Feeder feeder;
  feeder.add_der({.name = "X"});
  DER& second = feeder.add_der({.s_kva = 5, .kind = "bess"});
  for (int k = 0; k < 100; ++k) feeder.add_der({});
  EXPECT_EQ(second.name, "BESS2");
  EXPECT_EQ(second.p_rated, 5);
  EXPECT_EQ(&feeder.der("BESS2"), &second);
  EXPECT_EQ(feeder.ders.back().name, "PV102");
  EXPECT_THROW(feeder.der("PV1"), Error);
  Feeder at_once;
  at_once.add_ders({{}, {.name = "PV1"}, {}});
  EXPECT_EQ(at_once.ders[0].name, "PV2");
  EXPECT_EQ(at_once.ders[2].name, "PV3");
}

}  // namespace

#pragma once

#include <cstdint>

// The adaptive predictor and quantiser of ITU-T G.726, with the names that it gives to its variables.
class G726State {
 public:
  explicit G726State(int bits) : bits_(bits) {}

  void Reset();
  // The signal estimate for the next sample, from which the encoder also starts.
  int Estimate();
  int Scale() const { return y_; }
  // The reconstructed signal of a code word; moves on to the next sample.
  int Decode(int code);

 private:
  // A sign, 4 bits of exponent and 6 of mantissa.
  struct Float {
    bool negative = false;
    int exponent = 0;
    int mantissa = 32;
    Float() = default;
    explicit Float(int value);
  };
  static int Multiply(int coefficient, const Float& value);
  void UpdateScale();
  void UpdatePredictor(int dq, bool transition);
  void AdaptQuantiser(int magnitude, bool transition);

  int bits_;
  int y_ = 544;     // quantiser scale factor
  int yu_ = 544;    // its fast
  int yl_ = 34816;  // and its slow part
  int dms_ = 0;     // averages of what the quantiser put out
  int dml_ = 0;
  int ap_ = 0;       // speed of adaptation
  int a_[2] = {};    // pole coefficients
  int b_[6] = {};    // zero coefficients
  Float dq_[6];      // quantised differences
  Float sr_[2];      // reconstructed signals
  int pk_[2] = {};   // signs of partial signals
  bool td_ = false;  // a tone was detected
  int se_ = 0;
  int sez_ = 0;
};

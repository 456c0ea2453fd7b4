/*
 * Links the curve ids of keys to published parameters. Load turns one table row from hexadecimal
 * text into numbers; PredefinedEcCurves does that once for a fixed list, and lookups hand out
 * pointers into it. A key's curve id is mapped through kCurves to a table id and then to an entry
 * of that list, while GetId goes from bare parameters back to a table id.
 */
#include "netlib/pubkey/ec/curve_params.h"

#include <array>
#include <iterator>
#include <new>

#include "netlib/base/text/hex.h"
#include "netlib/pubkey/ec/curve_table.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

// The size can't be left to the table row: two ids share kCurve448, one with 57 bytes and one with
// 56.
struct Curve {
  int field_size;
  int table_id;
};

// Indexed by curve id, so the order of the rows must match EcCurveId. Even offsets from
// kBrainpoolP160r1 are the r1 forms, odd ones the twisted forms.
constexpr Curve kCurves[EcCurveId::kCount] = {
    // by id
    {32, EcTableId::kSecp256r1},
    {48, EcTableId::kSecp384r1},
    {66, EcTableId::kSecp521r1},
    {32, EcTableId::kCurve25519},
    {57, EcTableId::kCurve448},
    {32, EcTableId::kCurve25519},
    {56, EcTableId::kCurve448},
    {20, EcTableId::kSecp160k1},
    {24, EcTableId::kSecp192k1},
    {28, EcTableId::kSecp224k1},
    {32, EcTableId::kSecp256k1},
    {20, EcTableId::kBrainpoolP160r1},
    {24, EcTableId::kBrainpoolP160r1 + 2},
    {28, EcTableId::kBrainpoolP160r1 + 4},
    {32, EcTableId::kBrainpoolP160r1 + 6},
    {40, EcTableId::kBrainpoolP160r1 + 8},
    {48, EcTableId::kBrainpoolP160r1 + 10},
    {64, EcTableId::kBrainpoolP160r1 + 12},
    {20, EcTableId::kBrainpoolP160r1 + 1},
    {24, EcTableId::kBrainpoolP160r1 + 3},
    {28, EcTableId::kBrainpoolP160r1 + 5},
    {32, EcTableId::kBrainpoolP160r1 + 7},
    {40, EcTableId::kBrainpoolP160r1 + 9},
    {48, EcTableId::kBrainpoolP160r1 + 11},
    {64, EcTableId::kBrainpoolP512t1},
};

// Table ids that GetId can recognise and FindPredefined can return. A table id used in kCurves
// must also be here, or EcCurveOf gives null for its curve.
constexpr int kPredefined[] = {0,  1,  2,  3,  4,  7,  10, 12, 14, 64, 65, 66,
                               67, 68, 69, 70, 71, 72, 73, 74, 75, 76, 77};

using PredefinedCurves = std::array<EcCurveParams, std::size(kPredefined)>;

const PredefinedCurves& PredefinedEcCurves() {
  // Never destroyed: other threads may still use a key while the process ends.
  static const PredefinedCurves& curves = *[] {
    // Runs once even if several threads arrive together. A failed Load throws, which leaves the
    // static uninitialised, and the next call tries again.
    auto* loaded = new PredefinedCurves;
    for (size_t i = 0; i < loaded->size(); ++i)
      if ((*loaded)[i].Load(kPredefined[i]) != 0) throw std::bad_alloc();
    return loaded;
  }();
  return curves;
}

const Curve* FindCurve(int curve_id) {
  return curve_id >= 0 && curve_id < EcCurveId::kCount ? &kCurves[curve_id] : nullptr;
}

int EcParamsFromHex(const char* text, int width, String& out) {
  // Needed because the digits are appended to whatever the string already holds.
  out.Clear();
  if (int error = BytesAppendFromHex(out, text)) return error;
  return BytesPadLeftZeros(out, width);
}

}  // namespace

int EcCurveParams::Load(int table_id) {
  if (table_id == EcTableId::kUnknown) {
    *this = EcCurveParams();
    // Must follow the assignment, which resets the id to kNone.
    table_id_ = table_id;
    return 0;
  }
  const EcCurveRow* row = FindEcCurveRow(table_id);
  if (row == nullptr) return PubkeyError::kEcUnsupported;
  // Goes first because its length is the width given for a, b, gx and gy.
  if (int error = EcParamsFromHex(row->p, 0, p)) return error;
  const struct {
    const char* text;
    int width;
    String& out;
  } numbers[] = {
      {row->a, p.Length(), a},   {row->b, p.Length(), b}, {row->gx, p.Length(), gx},
      {row->gy, p.Length(), gy}, {row->n, 0, n},          {row->seed, 0, seed},
  };
  for (const auto& number : numbers)
    if (int error = EcParamsFromHex(number.text, number.width, number.out)) return error;
  h = row->cofactor;
  field_kind = row->kind == EcCurveRow::kPrime ? FieldKind::kPrime : FieldKind::kBinary;
  table_id_ = table_id;
  return 0;
}

// For m = 176 the polynomial has 177 bits and fills 23 bytes, but (177 + 6) / 8 gives the 22 bytes
// of an element.
int EcCurveParams::FieldByteLength() const {
  // A polynomial of degree m has m + 1 bits, and its elements have m.
  return field_kind == FieldKind::kPrime ? p.Length() : (BytesBitLength(p) + 6) / 8;
}

// Checks only that the numbers are present, not that they form a curve. Seed and cofactor may be
// missing.
bool EcCurveParams::IsValid() const {
  if (field_kind == FieldKind::kNone) return false;
  for (const String* number : {&p, &a, &b, &n, &gx, &gy})
    if (number->IsEmpty()) return false;
  return true;
}

bool EcCurveParams::Equals(const EcCurveParams& other) const {
  return SameNumber(p, other.p) && SameNumber(a, other.a) && SameNumber(b, other.b) &&
         SameNumber(gx, other.gx) && SameNumber(gy, other.gy) && SameNumber(n, other.n);
}

// The answer is kept in table_id_, so the list is searched at most once, and numbers changed
// afterwards are not compared again.
int EcCurveParams::GetId() {
  if (table_id_ != EcTableId::kNone) return table_id_;
  for (const EcCurveParams& predefined : PredefinedEcCurves()) {
    // On a match the whole entry is taken over, so seed and cofactor become the published ones
    // too.
    if (!Equals(predefined)) continue;
    *this = predefined;
    return table_id_;
  }
  table_id_ = EcTableId::kUnknown;
  return table_id_;
}

const EcCurveParams* EcCurveParams::FindPredefined(int table_id) {
  for (const EcCurveParams& predefined : PredefinedEcCurves())
    if (predefined.table_id_ == table_id) return &predefined;
  return nullptr;
}

int EcCurveFieldSize(int curve_id) {
  const Curve* curve = FindCurve(curve_id);
  return curve != nullptr ? curve->field_size : -1;
}

int EcCurveOrderSize(int curve_id) {
  const EcCurveParams* curve = EcCurveOf(curve_id);
  // The order can be longer than the field: that of secp160k1 has 161 bits, so this gives 21 bytes
  // where the field has 20.
  return curve != nullptr ? (BytesBitLength(curve->n) + 7) / 8 : -1;
}

int EcCurveTableId(int curve_id) {
  const Curve* curve = FindCurve(curve_id);
  return curve != nullptr ? curve->table_id : EcTableId::kNone;
}

const EcCurveParams* EcCurveOf(int curve_id) {
  // An id out of range becomes kNone, which no predefined entry carries, so the result is null.
  return EcCurveParams::FindPredefined(EcCurveTableId(curve_id));
}

}  // namespace tarn::pubkey

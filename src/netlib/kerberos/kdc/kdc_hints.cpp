#include "netlib/kerberos/kdc/kdc_hints.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/kerberos/base/messages.h"

namespace tarn {

namespace {

struct PaType {
  enum : int { kPasswordSalt = 3, kEtypeInfo = 11, kEtypeInfo2 = 19 };
};

// The newer form's parameters are left out: KDCs fill in the usual ones.
bool ReadEntries(ByteView list, int type, std::vector<KdcHints::Entry>* entries) {
  pki::Asn1Element sequence(list);
  if (sequence.ParseChildren() != 0) return false;
  for (pki::Asn1Element element : sequence.Children()) {
    KrbFields fields;
    KdcHints::Entry entry;
    ByteView parameters;
    if (fields.Parse(element.Der()) != 0 || fields.GetInt(0, &entry.enctype) != 0) return false;
    if (fields.Has(1) && fields.GetText(1, &entry.salt) != 0) return false;
    if (type == PaType::kEtypeInfo && fields.Has(2) && fields.GetOctets(2, &parameters) != 0) return false;
    if (entry.parameters.Assign(parameters) != 0) return false;
    entries->push_back(std::move(entry));
  }
  return true;
}

}  // namespace

void KdcHints::Parse(ByteView list) {
  pki::Asn1Element sequence(list);
  if (sequence.ParseChildren() != 0) return;
  std::vector<Entry> newer;
  for (pki::Asn1Element pa_data : sequence.Children()) {
    KrbFields fields;
    int type = 0;
    ByteView value;
    bool is_sound =
        fields.Parse(pa_data.Der()) == 0 && fields.GetInt(1, &type) == 0 && fields.GetOctets(2, &value) == 0;
    if (is_sound && type == PaType::kPasswordSalt) is_sound = fields.GetText(2, &salt) == 0;
    if (is_sound && type == PaType::kEtypeInfo && !value.empty())
      is_sound = ReadEntries(value, type, &entries);
    if (is_sound && type == PaType::kEtypeInfo2) is_sound = ReadEntries(value, type, &newer);
    if (!is_sound) break;
  }
  if (!newer.empty()) entries = std::move(newer);
}

}  // namespace tarn

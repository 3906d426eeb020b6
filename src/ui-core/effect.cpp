/*
 * Gives each kind of effect the table by which its fields are read from and written to JSON. The
 * tables cover the fields alone; the "kind" that tells the effects apart comes from json_union in
 * the header, which also makes a field not listed here an error. Names and their order are
 * therefore a contract with the program at the other end.
 */
#include "ui-core/effect.h"

#include "base/json.h"

namespace pelisto::ui_core::effect {

using json::field;

// Each operation in the list brings its own form, with an "op" tag of its own.
constinit const json::Record ChangeArrangement::json_table{"ChangeArrangement",
                                                           {field<&ChangeArrangement::ops>("ops")}};

constinit const json::Record SetEdgeCrossing::json_table{"SetEdgeCrossing",
                                                         {field<&SetEdgeCrossing::enabled>("enabled")}};

// The member is called name but travels as "custom_name"; "name" would be refused on reading. An
// empty optional is written as null, which asks for the reported name.
constinit const json::Record RenameDevice::json_table{"RenameDevice",
                                                      {
                                                          field<&RenameDevice::device>("device"),
                                                          field<&RenameDevice::name>("custom_name"),
                                                      }};

// Same form as for a device, except that the target is a "source", whose id is written with the
// prefix "acc_".
constinit const json::Record RenameAccessory::json_table{"RenameAccessory",
                                                         {
                                                             field<&RenameAccessory::source>("source"),
                                                             field<&RenameAccessory::name>("custom_name"),
                                                         }};

constinit const json::Record RevokeDevice::json_table{"RevokeDevice",
                                                      {field<&RevokeDevice::device>("device")}};

constinit const json::Record DeleteAccessory::json_table{"DeleteAccessory",
                                                         {field<&DeleteAccessory::source>("source")}};

// The action is written as a word, such as "open_terminal".
constinit const json::Record Activate::json_table{"Activate",
                                                  {
                                                      field<&Activate::device>("device"),
                                                      field<&Activate::action>("action"),
                                                  }};

// Also a word, such as "location".
constinit const json::Record StartSetupStep::json_table{"StartSetupStep",
                                                        {field<&StartSetupStep::step>("step")}};

constinit const json::Record SetPeerTrust::json_table{"SetPeerTrust",
                                                      {
                                                          field<&SetPeerTrust::device>("device"),
                                                          field<&SetPeerTrust::trusted>("trusted"),
                                                      }};

// All three fields are written even when false, so the answer is complete in itself.
constinit const json::Record AnswerConsent::json_table{"AnswerConsent",
                                                       {
                                                           field<&AnswerConsent::id>("id"),
                                                           field<&AnswerConsent::allow>("allow"),
                                                           field<&AnswerConsent::remember>("remember"),
                                                       }};

// Carries the new value along with the node and the capability, so the receiver can tell on from
// off by the message alone.
constinit const json::Record CapabilityPreferenceChanged::json_table{
    "CapabilityPreferenceChanged",
    {
        field<&CapabilityPreferenceChanged::node>("node"),
        field<&CapabilityPreferenceChanged::capability>("capability"),
        field<&CapabilityPreferenceChanged::enabled>("enabled"),
    }};

}  // namespace pelisto::ui_core::effect

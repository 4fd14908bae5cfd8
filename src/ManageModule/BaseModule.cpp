/*
 * Joins a stage's output pin to the input of the same index on the next stage and pushes data
 * through it; SetNextModule has to come before ConnectPin, and both before DoOutput.
 */
#include "src/ManageModule/BaseModule.h"

#include <new>

uint32_t CBaseModule::RenderOutput(CBaseOutput* pin) {
  IModule* const next = next_;
  if (!next || !pin) return MP_E_ORDER;
  CBaseInput* const input = next->GetInput(static_cast<int>(pin->GetOutputIndex()));
  if (!input) return MP_E_NO_MEMORY;
  const _PIN_PROP_ property = pin->GetPinProp();
  // The type is set before the pins are joined, so no data comes through ahead of it.
  input->SetPinProp(&property);
  pin->SetConnectedInput(input);
  return MP_OK;
}

uint32_t CBaseModule::ConnectPin(int index, const _PIN_PROP_* property) {
  CBaseOutput* const pin = GetOutput(index);
  if (!pin) return MP_E_ORDER;
  pin->SetPinProp(property);
  return RenderOutput(pin);
}

// The stage in front has lent its data, and gets an answer whatever happens.
uint32_t CBaseModule::DoOutput(int index, uint8_t* data, uint32_t length, void* info) try {
  CBaseOutput* const pin = GetOutput(index);
  return pin ? pin->OutputData(data, length, info) : MP_E_ORDER;
} catch (const std::bad_alloc&) {
  return MP_E_NO_MEMORY;
}

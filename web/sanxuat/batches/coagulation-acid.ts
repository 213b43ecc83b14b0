// The acid of a coagulation: how strong it may be, and the litres of its solution.
import { acids } from '#sanxuat/core/parameter-fields'
import { liveHints, ownMarks } from '#sanxuat/processing/form-fields'
import { onFieldChange, formState, fieldNumber, fieldAmount, setField, fieldText } from '#sanxuat/processing/form-state'
import { productInForm } from '#sanxuat/processing/stage-parameters'
import { TCCSValidator } from '#sanxuat/standards'
import { round, showNumber } from '#utils/numbers'

/**
 * Undefined while no listed acid matches the form's choice; calcAxitDungDich treats that like a
 * missing weight.
 */
const acid = () => acids.find(({ value }) => value === fieldText('paramLoaiAxit'))

const checkAcid = () =>
  TCCSValidator.validateAcidConcentration(fieldText('paramLoaiAxit'), fieldNumber('paramNongDoAxit'), productInForm())

function acidHint() {
  // A null maxVal means there is no limit to show, so the hint asks for the product if an acid is
  // chosen, and otherwise for the acid.
  const { maxVal, acidName, tccsName } = checkAcid()
  if (maxVal !== null) return `${acidName}: ≤ ${maxVal}% theo ${tccsName}`
  return fieldText('paramLoaiAxit') ? 'Chọn sản phẩm để xem giới hạn' : 'Chọn loại axit để xem giới hạn TCCS'
}

function acidMark() {
  const { maxVal, ok } = checkAcid()
  // Without a limit or a typed concentration there is nothing to judge, so the field gets neither
  // mark.
  if (maxVal === null || fieldNumber('paramNongDoAxit') === null) return ''
  return ok ? 'param-ok' : 'param-warning'
}

/** Litres of the diluted acid. */
function calcAxitDungDich() {
  const [kg, diluted, kind] = [fieldAmount('paramKLAxit'), fieldAmount('paramNongDoAxit'), acid()]
  // A zero counts as missing too, which also keeps the division below from dividing by zero. The
  // old litres are emptied so that they don't outlive their inputs.
  if (!kg || !diluted || !kind) {
    setField('paramKLDungDichAxit', '')
    formState.hints.klDungDichHint = '= KL axit gốc × nồng độ gốc / nồng độ pha'
    return
  }
  // For example 10 kg of an acid of strength 98, diluted to 2%, gives 10 × 98 / 2 = 490 L.
  const litres = round((kg * kind.strength) / diluted, 1)
  setField('paramKLDungDichAxit', litres)
  const name = kind.label.split(' ')[0]!
  formState.hints.klDungDichHint = `${showNumber(kg)} kg × ${showNumber(kind.strength)}% (${name}) / ${showNumber(diluted)}% = ${showNumber(litres, 1)} L`
}

liveHints.acidConcHint = acidHint
ownMarks.paramNongDoAxit = acidMark

onFieldChange({
  paramLoaiAxit: calcAxitDungDich,
  paramNongDoAxit: calcAxitDungDich,
  paramKLAxit: calcAxitDungDich,
})

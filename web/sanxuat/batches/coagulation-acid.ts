// The acid of a coagulation: how strong it may be, and the litres of its solution.
import { acids } from '#sanxuat/core/parameter-fields'
import { liveHints, ownMarks } from '#sanxuat/processing/form-fields'
import { follow, form, number, positive, put, text } from '#sanxuat/processing/form-state'
import { product } from '#sanxuat/processing/stage-parameters'
import { TCCSValidator } from '#sanxuat/standards'
import { round, showNumber } from '#utils/numbers'

const acid = () => acids.find(({ value }) => value === text('paramLoaiAxit'))

const checkAcid = () =>
  TCCSValidator.validateAcidConcentration(text('paramLoaiAxit'), number('paramNongDoAxit'), product())

function acidHint() {
  const { maxVal, acidName, tccsName } = checkAcid()
  if (maxVal !== null) return `${acidName}: ≤ ${maxVal}% theo ${tccsName}`
  return text('paramLoaiAxit') ? 'Chọn sản phẩm để xem giới hạn' : 'Chọn loại axit để xem giới hạn TCCS'
}

function acidMark() {
  const { maxVal, ok } = checkAcid()
  if (maxVal === null || number('paramNongDoAxit') === null) return ''
  return ok ? 'param-ok' : 'param-warning'
}

/** Litres of the diluted acid. */
function calcAxitDungDich() {
  const [kg, diluted, kind] = [positive('paramKLAxit'), positive('paramNongDoAxit'), acid()]
  if (!kg || !diluted || !kind) {
    put('paramKLDungDichAxit', '')
    form.hints.klDungDichHint = '= KL axit gốc × nồng độ gốc / nồng độ pha'
    return
  }
  const litres = round((kg * kind.strength) / diluted, 1)
  put('paramKLDungDichAxit', litres)
  const name = kind.label.split(' ')[0]!
  form.hints.klDungDichHint = `${showNumber(kg)} kg × ${showNumber(kind.strength)}% (${name}) / ${showNumber(diluted)}% = ${showNumber(litres, 1)} L`
}

liveHints.acidConcHint = acidHint
ownMarks.paramNongDoAxit = acidMark

follow({
  paramLoaiAxit: calcAxitDungDich,
  paramNongDoAxit: calcAxitDungDich,
  paramKLAxit: calcAxitDungDich,
})

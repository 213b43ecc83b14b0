// What the treatment's fields follow from: DRC from the total solids, dilution, doses; and what coagulation takes over.
import { batchParams } from './core/batch-params'
import { dilutedIn } from './core/shared-latex'
import { html } from 'lit-html'
import { SanxuatCalculations } from '#sanxuat/calculations'
import { onFieldChange, formState, fieldNumber, fieldAmount, setField, fieldText } from '#sanxuat/processing/form-state'
import { productInForm, recalcQuyKhoSauPL } from '#sanxuat/processing/stage-parameters'
import { batches } from '#sanxuat/processing/processing-state'
import { timeOf } from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { round, showNumber } from '#utils/numbers'
import { getTscDrcFactor } from './material-sources'

/** The chosen source, else that of the tank. */
export const materialSource = () => fieldText('batchMaterialSource') || fieldText('tankSource')

/**
 * Starts the chain total solids → DRC before dilution → dilution → doses, and runs when the solids
 * or the chosen source change. With a factor of 0.9, for example, solids of 30 give a DRC of 27.
 */
function calcDRCFromTSC() {
  const factor = getTscDrcFactor(materialSource())
  const solids = fieldAmount('paramTSCTruoc')
  // Without solids only the hint changes, so a DRC that was measured and typed directly stays.
  if (!solids) {
    formState.hints.drcTruocHint = `= TSC × ${factor} (sửa tay nếu đo DRC trực tiếp)`
    return
  }
  const drc = round(solids * factor, 2)
  setField('paramDRCTruoc', drc)
  formState.hints.drcTruocHint = `= ${solids}% × ${factor} = ${drc}% (sửa tay nếu đo DRC trực tiếp)`
  calcDilution('truoc')
}

/**
 * The weight measured in the tank goes first; the input weight counts only while that one is empty
 * or 0.
 */
const tankWeight = () => fieldAmount('paramKLHoThucTe') || fieldAmount('batchInputWeight')

/**
 * `changed` names the field that was just edited and is handed on to the calculation. A null in
 * the answer leaves that field as it stands.
 */
export function calcDilution(changed: 'truoc' | 'sau' | 'nuoc') {
  const weight = tankWeight()
  const { drcBefore, drcAfter, water, formula } = SanxuatCalculations.calcDilution({
    weight,
    drcBefore: fieldNumber('paramDRCTruoc'),
    drcAfter: fieldNumber('paramDRCSau'),
    water: fieldNumber('paramNuocPhaLoang'),
    changed,
  })
  if (water !== null) setField('paramNuocPhaLoang', water)
  if (drcAfter !== null) setField('paramDRCSau', drcAfter)
  if (drcBefore !== null) setField('paramDRCTruoc', drcBefore)
  if (formula) formState.hints.dilutionHint = formula
  // Reads the water back from the form, so it has to follow the writes above. Without a tank
  // weight the field is emptied; otherwise it would show the water alone.
  setField('paramKLSauPhaLoang', weight ? round(weight + fieldAmount('paramNuocPhaLoang'), 1) : '')
  recalcQuyKhoSauPL()
  const drc = fieldAmount('paramDRCTruoc')
  formState.hints.klHoHint =
    weight && drc
      ? html`Quy khô hồ dự kiến = ${showNumber(weight)} × ${drc}% = <b>${showNumber(dryRubber(weight, drc, 1))} kg</b>`
      : 'KL đo thực tế tại hồ (khác KL xe nạp vào)'
  // Comes last because the doses may go by the weight and DRC after dilution, which were only just
  // written.
  calcDoses()
}

/** A dose that somebody weighed and typed stays; the hint says what it should be. */
function putDose(id: string, kg: number) {
  // `own …` keeps the text of the last reckoned dose. A field that differs from it was typed by
  // hand; an empty one is filled again.
  if (fieldText(id) && fieldText(id) !== fieldText(`own ${id}`)) return
  setField(id, kg)
  // Taken back from the field rather than from `kg`, so that the next comparison is between two
  // texts of the same form.
  setField(`own ${id}`, fieldText(id))
}

/** They also depend on the grade. */
export function calcDoses() {
  calcNa2S2O5()
  // Only rubber of constant viscosity gets it.
  if (productInForm().startsWith('SVRCV')) calcHAS()
}

/** After a stored batch was opened: doses that were reckoned follow again, those that somebody weighed stay. */
export function recognizeDoses() {
  // Needs the stored weight, DRC and product in the form already, since the doses are reckoned
  // anew from them and compared with the stored ones.
  const [weight, drc] = dosed()
  const doses = {
    paramNa2S2O5: SanxuatCalculations.calcNa2S2O5(weight, drc, productInForm()).value,
    paramHAS: viscosityDose(weight, drc),
  }
  for (const [id, kg] of Object.entries(doses))
    if (kg > 0 && fieldNumber(id) === kg) setField(`own ${id}`, fieldText(id))
}

/**
 * 1.5 kg per tonne of dry rubber: 5000 kg at 30% hold 1500 kg dry, which gives 2.25 kg.
 * `recognizeDoses` compares for equality, so both users need this same rounding.
 */
const viscosityDose = (weight: number, drc: number) => round((((weight * drc) / 100) * 1.5) / 1000, 2)

/** Weight and DRC before dilution, or else after it. */
function dosed(): [weight: number, drc: number] {
  // Weight and DRC are taken as a pair. 5000 kg at 30% and 6000 kg at 25% both hold 1500 kg dry,
  // but 5000 kg at 25% would give 1250.
  const before: [number, number] = [tankWeight(), fieldAmount('paramDRCTruoc')]
  return before[0] && before[1] ? before : [fieldAmount('paramKLSauPhaLoang'), fieldAmount('paramDRCSau')]
}

export function calcNa2S2O5() {
  const { value, formula } = SanxuatCalculations.calcNa2S2O5(...dosed(), productInForm())
  // A result of 0 does not overwrite the field, while the hint is replaced in either case.
  if (value > 0) putDose('paramNa2S2O5', value)
  formState.hints.na2s2o5Hint = formula
}

function calcHAS() {
  const [weight, drc] = dosed()
  if (!weight || !drc) {
    formState.hints.hasHint = 'Nhập KL hồ và DRC trước'
    return
  }
  const dry = (weight * drc) / 100
  const dose = viscosityDose(weight, drc)
  putDose('paramHAS', dose)
  formState.hints.hasHint = `Q.Khô = ${dry.toFixed(1)} kg × 1.5/tấn = ${dose.toFixed(2)} kg`
}

// ---- taken over by coagulation

const batchOf = (id: string) => batches.find((batch) => batch.id === id)

export function prefillKLPhaLoang(batchId: string) {
  const batch = batchOf(batchId)
  // Only an empty field is filled, so a weight that is already entered survives.
  if (!batch || fieldText('paramKLPhaLoang_TD')) return
  const treated = batchParams(batch, 'xulymu') ?? {}
  // The first source that is not 0 wins: the treatment's own parameters, then the batch's
  // `techParams`, then the input weight, with a negative one counted as 0.
  const kg = dilutedIn(treated) || Number(batch.techParams?.paramKLSauPhaLoang) || Math.max(0, batch.inputWeight ?? 0)
  if (!kg) return
  setField('paramKLPhaLoang_TD', kg)
  formState.hints.klPhaLoangHint = `Lấy từ bước XL mủ: ${showNumber(kg)} kg`
}

/** When the treatment ended, below the start of the coagulation. */
export function showXulymuEndTime(batchId: string) {
  const treated = batchOf(batchId)?.stageData?.xulymu
  // An end time typed by hand goes before the moment at which the batch was moved on, which
  // `moveBatch` stores as `completedAt`.
  const time = treated?.stageTimeEnd || timeOf(treated?.completedAt as Date | undefined)
  formState.hints.taodongTimeHint = time
    ? html`XL mủ kết thúc: <b class="text-success">${time}</b> (${
          treated?.stageTimeEnd ? 'nhập tay' : 'xác nhận chuyển bước'
        })`
    : 'Giờ : phút bắt đầu tạo đông (24h) — nhập giờ thực tế'
}

onFieldChange({
  paramTSCTruoc: calcDRCFromTSC,
  batchMaterialSource: calcDRCFromTSC,
  // A new weight is treated like an edited DRC before dilution, as `calcDilution` knows no
  // separate case for weights.
  paramKLHoThucTe: () => calcDilution('truoc'),
  batchInputWeight: () => calcDilution('truoc'),
  paramDRCTruoc: () => calcDilution('truoc'),
  paramDRCSau: () => calcDilution('sau'),
  paramNuocPhaLoang: () => calcDilution('nuoc'),
  paramKLSauPhaLoang: recalcQuyKhoSauPL,
})

// Corrective actions as other records raise them: numbers, new sheets, and changes of single fields.
import { html } from 'lit-html'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { CorrectiveAction } from '#records/corrective-actions'
import { EVALUATIONS } from '#records/laboratory-assurance'
import { ISO_NCRS } from '#records/shared-register'
import { companyCode } from '#chatluong/catalogs/company-codes'
import {
  correctionKind,
  CAR_TRANGTHAI,
  isSameCause,
  nextSheetNumber,
  correctionYear,
} from '#chatluong/assurance/core/corrections-rules'
import { copyOf, type Stored } from '#chatluong/register-frame/register-book'
import type { Batch } from '#chatluong/register-frame/shared-register'
import { db, doc, serverTimestamp } from '#utils/db'
import { showDay, today, thisYear } from '#utils/dates'
import { lostRows } from '#utils/documents/lost-numbers'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { corrections, evaluations } from './assurance-books'

/** How far a sheet is, the same wherever it is shown. */
export function correctionState({ status }: CorrectiveAction) {
  const [label, look] = CAR_TRANGTHAI[status || 'open'] ?? CAR_TRANGTHAI.open
  return html`<span class=${look}>${label}</span>`
}

const lost = lostRows<CorrectiveAction>(ISO_NCRS)

/** The next number of a kind ("yhk", "suachua") in a year; else in this one. */
export const nextCorrectionNumber = (kind: string, year?: number) =>
  nextSheetNumber(kind, year || thisYear(), [...corrections.rows, ...lost], companyCode('unitSuffix'))

const nextFor = (sheet: CorrectiveAction) => nextCorrectionNumber(correctionKind(sheet), +correctionYear(sheet))

/**
 * The number that was proposed for a sheet, or the next one if it was given away meanwhile: pages stay open for days.
 * Reads the register again.
 */
export async function freeNumber(sheet: CorrectiveAction) {
  if (!(await corrections.load()) && !corrections.rows.length)
    throw new Error('Chưa đọc được sổ hành động khắc phục từ máy chủ, hãy thử lại.')
  const isTaken = corrections.rows.some(({ id, carCode }) => carCode === sheet.carCode && id !== sheet.id)
  return isTaken ? nextFor(sheet) : sheet.carCode
}

/**
 * Raises a sheet, and stores with it what `also` writes; answers it as it stands in the list. Refuses a second one for
 * the same cause.
 */
export async function addCorrection(sheet: CorrectiveAction, also?: (batch: Batch, id: string) => void) {
  const { id: _id, ...data } = sheet
  const carCode = await freeNumber(data)
  const other = corrections.rows.find((one) => isSameCause(sheet, one))
  if (other) throw new Error(`việc này đã có phiếu ${other.carCode}`)
  const { entry, sent } = await corrections.save({ status: 'open', ...data, carCode }, undefined, also)
  return sent ? withOwnNumber(entry) : entry
}

/** Two devices may give the same number at the same moment: the server gives the next one to the sheet that came second. */
export async function withOwnNumber(sheet: Stored<CorrectiveAction>) {
  await corrections.load()
  return corrections.byId(sheet.id) ?? sheet
}

/** Changes some fields of a sheet. */
export async function changeCorrection(id: string, change: Partial<CorrectiveAction>) {
  const entry = corrections.byId(id)
  if (!entry) throw new Error('Không tìm thấy phiếu')
  const before = copyOf(entry)
  await corrections.save({ ...before, ...change }, before)
}

/** A request for an evaluation that failed, with its link in the evaluation. */
export async function raiseFromEvaluation(evaluationId: string) {
  const evaluation = evaluations.byId(evaluationId)
  if (!evaluation) return
  const { evalDate, indicator } = evaluation
  const { id, carCode } = await addCorrection(
    {
      loaiPhieu: 'yhk',
      carCode: nextCorrectionNumber('yhk'),
      createdDate: today(),
      ngayNeu: today(),
      source: 'PL4',
      sourceId: evaluationId,
      indicator,
      issueDescription: `Phiên đánh giá tay nghề không đạt${evalDate ? ` (ngày ${showDay(evalDate)})` : ''}`,
    },
    (batch, correctiveActionId) =>
      batch.update(doc(db, EVALUATIONS, evaluationId), { correctiveActionId, updatedAt: serverTimestamp() }),
  )
  evaluation.correctiveActionId = id
  showToast(`Đã lập ${carCode}`, 'success')
}

/** The same from the steps that follow an evaluation. */
export async function askToRaiseFromEvaluation(evaluationId: string) {
  if (!me.may('laboratory.canManageHR') && !me.may('laboratory.canInput')) return showToast('Không đủ quyền', 'error')
  const evaluation = evaluations.byId(evaluationId)
  if (!evaluation) return showToast('Không tìm thấy phiên đánh giá', 'error')
  if (evaluation.correctiveActionId) return showToast('Phiên này đã có phiếu HĐKP', 'warning')
  const title = 'Lập phiếu Hành động khắc phục (HĐKP) cho phiên đánh giá không đạt này?'
  if (!(await ask({ title, yes: 'Lập phiếu' }))) return
  try {
    await raiseFromEvaluation(evaluationId)
    redraw()
    await QlclBuoc.moLoai('danhgia', evaluation)
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

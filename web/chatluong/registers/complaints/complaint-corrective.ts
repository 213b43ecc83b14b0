// The corrective action that a complaint, or nonconforming work, leads to.
import { nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { showToast } from '#components/toast'
import type { CorrectionStatus } from '#records/corrective-actions'
import type { Complaint, NonconformingWork } from '#records/laboratory-registers'
import { corrections } from '#chatluong/assurance/assurance-books'
import { addCorrection, nextCorrectionNumber } from '#chatluong/assurance/corrections'
import { sheetLink } from '#chatluong/assurance/sheet-link'
import { isSameCause } from '#chatluong/assurance/core/corrections-rules'
import type { Register } from '#chatluong/register-frame/register-frame'
import { today } from '#utils/dates'
import { forgetAction, timHDKP } from './complaint-actions'

type Cause = Complaint | NonconformingWork

const reasonFor = (one: Cause) =>
  'noiDung' in one
    ? { source: 'khieunai', issueDescription: `Khiếu nại ${one.so}: ${one.noiDung}` }
    : { source: 'kph', issueDescription: `Công việc không phù hợp ${one.so}: ${one.moTa}` }

/** Raises the corrective action of the open record, and writes its number there. */
async function raise<Row extends Cause>(register: Register<Row>) {
  if (!(await register.luu(true))) return // the sheet names the stored record
  const row = register.row!
  await corrections.load()
  const day = today()
  const sheet = {
    ...reasonFor(row),
    sourceId: row.id,
    loaiPhieu: 'yhk',
    carCode: nextCorrectionNumber('yhk'),
    createdDate: day,
    ngayNeu: day,
  } as const
  const { carCode } = corrections.rows.find((one) => isSameCause(sheet, one)) ?? (await addCorrection(sheet))
  forgetAction(carCode)
  if (register.row !== row) return showToast(`Đã lập ${carCode}: ghi số này vào phiếu ${row.so}.`, 'warning')
  register.dat('maHDKP', carCode)
  if (await register.luu(true)) showToast(`Đã lập ${carCode}`, 'success')
}

/** How far the corrective action of the open record is; the way to raise it where there is none. */
export function actionOf<Row extends Cause>(register: Register<Row>, one: Row) {
  if (!one.maHDKP?.trim())
    return register.may()
      ? busyButton('🚨 Lập phiếu HĐKP', () => raise(register), {
          look: 'btn btn-sm btn-outline-secondary',
          busy: 'Đang lập…',
        })
      : nothing
  const stored = register.options.book.byId(register.open)?.maHDKP
  const found = stored === one.maHDKP ? timHDKP(stored) : undefined // not for every key that is typed
  return found?.labKind === 'car'
    ? sheetLink({ id: found.id, carCode: found.ncrCode, status: found.labStatus as CorrectionStatus })
    : nothing
}

// Copies storage lots into the finished lots of traceability, after every change that shows there.
import { reasonOf } from '#utils/reason'
import { type FinishedLot, FINISHED_LOTS } from '#records/finished-lots'
import type { StorageLot, WorkbookDay } from '#records/latex-workbook'
import { addDays } from '#utils/dates'
import { db, doc, runTransaction } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { latexDeclared, lotSettled } from '#eudr/settled'
import { unsettled } from '#utils/settled'
import { settledNow } from '#utils/settled-now'
import type { DaysByDate } from './calculations'
import { toast } from './cells'
import type { LotIds } from './fills'
import { daysOfOrigin, mirrorId, mirrorOf, type Origin, originOf } from './origin'
import { _docNgay, addToWorkbook, chan, lotRef, refNgay, TabLyTam } from './workbook'

async function booksOf(
  lot: Pick<StorageLot, 'nhap'>,
  read: (day: string) => Promise<WorkbookDay | null | undefined>,
): Promise<DaysByDate> {
  const days = daysOfOrigin(lot)
  const books = await Promise.all(days.map(read))
  return Object.fromEntries(days.map((day, at) => [day, books[at]]))
}

export const _nguonLo = async (lot: StorageLot): Promise<Origin> => originOf(lot, await booksOf(lot, _docNgay))

/** The gardens and trucks of latex that has left in part, with those that have joined since. */
function joined(now: Partial<FinishedLot>, before: FinishedLot): Partial<FinishedLot> {
  const plotCodes = [...new Set([...(before.declaredSource?.plotCodes ?? []), ...(now.plotCodes ?? [])])].sort()
  const own = new Set(now.vehicleRefs?.map(({ deliveryId }) => deliveryId))
  const earlier = (before.vehicleRefs ?? []).filter(({ deliveryId }) => !own.has(deliveryId))
  return { plotCodes, declaredSource: { plotCodes }, vehicleRefs: [...earlier, ...(now.vehicleRefs ?? [])] }
}

/** All that the copy follows from is read in the transaction that writes it: the last of two copies is the newer one. */
const copy = (id: string) =>
  runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(lotRef(id))).data()
    if (!stored) return false
    const lot = { ...stored, id }
    const days = await booksOf(lot, async (day) => (await transaction.get(refNgay(day))).data())
    const origin = originOf(lot, days)
    const luc = new Date().toISOString()
    const mirror: Partial<FinishedLot> = mirrorOf(lot, origin, luc)
    const at = doc(db, FINISHED_LOTS, mirrorId(id))
    const known = (await transaction.get(at)).data() as FinishedLot | undefined
    // What has left whole was declared as it was: a later correction of the workbook stays in the workbook.
    const settled = known && (await settledNow(lotSettled, { ...known, id: at.id }))
    const isDeclared = !settled && !!known && !!(await settledNow(latexDeclared, { id: at.id }))
    const written = isDeclared ? { ...mirror, ...joined(mirror, known) } : mirror
    transaction.set(at, unsettled(written, known ?? {}, settled), { merge: true })
    const { plotCodes, xeThieuLo } = origin
    transaction.update(lotRef(id), { eudr: { id: mirrorId(id), luc, soLoVuon: plotCodes.length, xeThieuLo } })
    return true
  })

/** Lots that wait for their copy: who saves and closes the page at once leaves them to its next opening. */
const DUE = 'saoLoLyTam'
const due = () => deviceValue<string[]>(DUE) ?? []
const keepDue = (ids: Iterable<string>) => {
  const left = [...new Set(ids)]
  keepOnDevice(DUE, left.length ? left : undefined)
}
export const copyDue = () => due().length && _dongBoEudr(due(), true)
globalThis.addEventListener?.('online', () => void copyDue())

/** One after the other; answers how many were copied. */
export async function _dongBoEudr(lots: LotIds, quiet = false): Promise<number> {
  keepDue([...due(), ...[...lots].flatMap((id) => id || [])])
  let count = 0
  let problem = ''
  for (const id of new Set(lots)) {
    if (!id) continue
    try {
      if (await copy(id)) count++
      keepDue(due().filter((one) => one !== id))
    } catch (error) {
      console.warn('[LyTam] EUDR', id, error)
      problem = reasonOf(error)
    }
  }
  if (quiet) return count
  if (problem) toast(`Chưa đồng bộ được sang EUDR: ${problem} (cần quyền ghi EUDR nhà máy A2)`, 'error')
  else if (count) toast(`Đã đồng bộ ${count} lô sang EUDR`)
  return count
}

export const dongBoEudr = async (lot: string) => chan('edit') && _dongBoEudr([lot])

/** Latex of a day is in the lots of that day and of the two days after it. */
export async function _dongBoEudrTheoNgay(day: string) {
  const days = [0, 1, 2].map((after) => addDays(day, after))
  const lots = TabLyTam._lots.filter(({ nhap }) => days.some((one) => nhap && one in nhap))
  return lots.length
    ? _dongBoEudr(
        lots.map(({ id }) => id),
        true,
      )
    : 0
}

addToWorkbook({ _nguonLo, _dongBoEudr, dongBoEudr, _dongBoEudrTheoNgay })

// Writes an export slip together with what it takes of each lot, by what the lots hold at that moment.
import {
  EXPORT_SLIPS,
  type ExportSlip,
  FAC,
  type LotExport,
  type SlipRow,
  type StorageLot,
} from '#records/latex-workbook'
import { SLIP_FIELDS, SLIP_ROW_FIELDS } from '#records/latex-workbook-fields'
import {
  collection,
  db,
  deleteField,
  doc,
  type DocumentReference,
  FieldPath,
  serverTimestamp,
  type Transaction,
} from '#utils/db'
import { merge } from '#utils/together/merge'
import { valueText } from '#sanxuat/lines/core/late-changes'
import { Refused } from './cells'
import { checkRows } from './exports'
import { lotsIn } from './fills'
import { statusAfter } from './lot-rules'
import { DeletedMeanwhile } from '#sanxuat/late-entry'
import { workOf } from '#sanxuat/late-work'
import { changesOf, enteredByBoth } from './rows'
import { lotRef } from './workbook'

export type SlipFields = Pick<
  ExportSlip,
  'so' | 'ngay' | 'chiThi' | 'khachHang' | 'hanGio' | 'hanNgay' | 'congNhan' | 'kyMaHieu'
>

const slips = collection(db, EXPORT_SLIPS)
type Rows = Record<string, SlipRow>
const byId = (rows: readonly SlipRow[] = []): Rows => Object.fromEntries(rows.map((row) => [row.id, row]))
const lotsOf = (rows: readonly SlipRow[] = []) => rows.flatMap(({ loId }) => loId || [])

/** Writes what a slip takes of the lot from now on, if it does, and answers the lot as it is then. */
function take(transaction: Transaction, lot: StorageLot, slip: string, entry?: LotExport): StorageLot {
  const { [slip]: _before, ...others } = lot.xuat ?? {}
  const next = { ...lot, xuat: entry ? { ...others, [slip]: entry } : others }
  const status = statusAfter(next)
  const moved = status === lot.status ? [] : ['status', status]
  transaction.update(lotRef(lot.id), new FieldPath('xuat', slip), entry ?? deleteField(), ...moved)
  return { ...next, status }
}

interface Slip {
  id: string
  fields: SlipFields
  typed: readonly SlipRow[]
  shown?: ExportSlip
}
/** What the slip takes of its lots is written with it. Refuses what they do not hold. Answers them as they are now. */
const storeSlip = workOf('phieuXuat', async (transaction, { id, fields, typed, shown }: Slip, { stamps, both }) => {
  const ref = doc(slips, id) as DocumentReference<Omit<ExportSlip, 'id'>>
  const stored = (await transaction.get(ref)).data()
  if (stored && !shown) return [] // it has arrived before
  if (!stored && shown) throw new DeletedMeanwhile('Phiếu này')
  const [before, mine, now] = [shown?.rows, typed, stored?.rows].map((rows) => byId(rows)) as [Rows, Rows, Rows]
  const changes = shown ? changesOf(fields, shown) : fields
  // A row that was taken out takes nothing of its lot, also when a colleague has corrected it meanwhile.
  const isGone = ({ id: row }: SlipRow) => row in before && !(row in mine)
  const lost = Object.values(now).filter((row) => isGone(row) && Object.keys(changesOf(row, before[row.id]!)).length)
  if (shown)
    both([
      ...enteredByBoth(stored!, shown, changes, SLIP_FIELDS),
      ...enteredByBoth(now, before, changesOf(mine, before), SLIP_ROW_FIELDS),
      ...lost.map(({ code, kg }) => `${code ?? ''} ${valueText(kg)} kg (bạn đã bỏ dòng này)`),
    ])
  const together = merge({ shown: before, mine, stored: now }, { both: () => {} }) // said above
  const merged = Object.values(together).filter((row) => !isGone(row))
  if (!merged.length) throw new Refused('Phiếu chưa có dòng xuất nào')
  const lots = await lotsIn(transaction, [...new Set(lotsOf([...(stored?.rows ?? []), ...merged]))])
  const lotOf = (lot: string) => lots.find((one) => one.id === lot)
  const { loi, theoLo } = checkRows(merged, lotOf, id, fields.chiThi)
  if (loi[0]) throw new Refused(loi[0])

  const rows = merged.map(({ id: row, soXe, loId, kg, baoBi, moTa, mau }): SlipRow => {
    const lot = lotOf(loId!)!
    return {
      id: row,
      soXe: soXe || null,
      loId: loId!,
      loai: lot.loai,
      code: lot.code,
      kg: kg!,
      baoBi: baoBi || 'khac',
      moTa: moTa || null,
      mau: mau || null,
    }
  })
  const slip = { ...stored, ...changes, factory: FAC, rows } as ExportSlip
  const created = stored ? {} : { taoLuc: serverTimestamp(), taoBoi: stamps.suaBoi }
  transaction.set(ref, { ...slip, ...created, ...stamps } as never)
  return lots.map((lot) => {
    const kg = theoLo.get(lot.id)
    const entry = kg && { ngay: slip.ngay, kg: Math.round(kg), so: slip.so, khach: slip.khachHang }
    return take(transaction, lot, id, entry || undefined)
  })
})

/**
 * `shown`: the slip as its form first showed it; what somebody else changed since stays. Answers the lots of the slip as they
 * are now, undefined while it waits for the network.
 */
export async function saveSlip(id: string, fields: SlipFields, typed: readonly SlipRow[], shown?: ExportSlip) {
  const ref = id ? doc(slips, id) : doc(slips)
  const done = await storeSlip({ id: ref.id, fields, typed, shown })
  return done && (done.result ?? [])
}

/** The lots get back what the slip took. `seen`: when the slip was last written, as far as this person knows. */
const takeBack = workOf('xoaPhieuXuat', async (transaction, { id, seen }: { id: string; seen?: string }, { late }) => {
  const ref = doc(slips, id) as DocumentReference<Omit<ExportSlip, 'id'>>
  const stored = (await transaction.get(ref)).data()
  if (!stored) return
  if (late && stored.suaLuc !== seen) throw new Error('Phiếu này vừa được người khác sửa, nên chưa xoá.')
  for (const lot of await lotsIn(transaction, [...new Set(lotsOf(stored.rows))])) take(transaction, lot, id)
  transaction.delete(ref)
})
/** False while it waits for the network. */
export const removeSlip = async ({ id, so, suaLuc }: ExportSlip) =>
  !!(await takeBack({ id, seen: suaLuc }, `Xoá phiếu xuất ${so}`))

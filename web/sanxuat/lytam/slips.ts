// Writes an export slip together with what it takes of each lot, by what the lots hold at that moment.
import {
  EXPORT_SLIPS,
  type ExportSlip,
  FAC,
  type LotExport,
  type SlipRow,
  type StorageLot,
} from '#records/latex-workbook'
import {
  collection,
  db,
  deleteField,
  doc,
  type DocumentReference,
  FieldPath,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  where,
} from '#utils/db'
import { mergedMembers } from '#utils/merged-members'
import { Refused } from './cells'
import { checkRows } from './exports'
import { lotsIn } from './fills'
import { changesOf, lotRef, rowStamps, signature } from './workbook'

export type SlipFields = Pick<
  ExportSlip,
  'so' | 'ngay' | 'chiThi' | 'khachHang' | 'hanGio' | 'hanNgay' | 'congNhan' | 'kyMaHieu'
>

const slips = collection(db, EXPORT_SLIPS)
const byId = (rows: readonly SlipRow[] = []) => Object.fromEntries(rows.map((row) => [row.id, row]))
const lotsOf = (rows: readonly SlipRow[] = []) => rows.flatMap(({ loId }) => loId || [])

async function isTaken(number: string, id: string) {
  const { docs } = await getDocsFromServer(query(slips, where('factory', '==', FAC), where('so', '==', number)))
  return docs.some((one) => one.id !== id)
}

/**
 * `shown`: the slip as its form first showed it; what somebody else changed since stays. Answers the lots of the slip
 * as they are now. Refuses what the lots do not hold.
 */
export async function saveSlip(id: string, fields: SlipFields, typed: readonly SlipRow[], shown?: ExportSlip) {
  const ref = (id ? doc(slips, id) : doc(slips)) as DocumentReference<Omit<ExportSlip, 'id'>>
  const number = fields.so!
  const taken = () => isTaken(number, ref.id)
  const refused = new Refused(`Số phiếu ${number} đã tồn tại`)
  if (number !== shown?.so && (await taken())) throw refused
  let after: StorageLot[] = []
  const write = runTransaction(db, async (transaction) => {
    const stored = id ? (await transaction.get(ref)).data() : undefined
    if (id && !stored) throw new Refused('Phiếu này vừa bị người khác xoá.')
    const merged = Object.values(mergedMembers(byId(shown?.rows), byId(typed), byId(stored?.rows)))
    if (!merged.length) throw new Refused('Phiếu chưa có dòng xuất nào')
    const lots = await lotsIn(transaction, [...new Set(lotsOf([...(stored?.rows ?? []), ...merged]))])
    const lotOf = (lot: string) => lots.find((one) => one.id === lot)
    const { loi, theoLo } = checkRows(merged, lotOf, ref.id, fields.chiThi)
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
    const slip = { ...stored, ...(shown ? changesOf(fields, shown) : fields), factory: FAC, rows } as ExportSlip
    const created = stored ? {} : { taoLuc: serverTimestamp(), taoBoi: signature() }
    transaction.set(ref, { ...slip, ...created, ...rowStamps() } as never)
    after = lots.map((lot) => {
      const kg = theoLo.get(lot.id)
      const { [ref.id]: _before, ...others } = lot.xuat ?? {}
      const path = new FieldPath('xuat', ref.id)
      if (!kg) {
        transaction.update(lotRef(lot.id), path, deleteField())
        return { ...lot, xuat: others }
      }
      const entry: LotExport = { ngay: slip.ngay, kg: Math.round(kg), so: slip.so, khach: slip.khachHang }
      const status = lot.status === 'day' ? 'xuat' : lot.status
      transaction.update(lotRef(lot.id), path, entry, ...(status === lot.status ? [] : ['status', status]))
      return { ...lot, status, xuat: { ...others, [ref.id]: entry } }
    })
  })
  await write.catch(async (error: { code?: string }) => {
    // The server lets nobody use a number that another slip got meanwhile.
    if (error.code === 'permission-denied' && (await taken())) throw refused
    throw error
  })
  return after
}

/** The lots get back what the slip took. */
export const removeSlip = (id: string) =>
  runTransaction(db, async (transaction) => {
    const ref = doc(slips, id) as DocumentReference<Omit<ExportSlip, 'id'>>
    const stored = (await transaction.get(ref)).data()
    if (!stored) return
    for (const lot of await lotsIn(transaction, [...new Set(lotsOf(stored.rows))]))
      transaction.update(lotRef(lot.id), new FieldPath('xuat', id), deleteField())
    transaction.delete(ref)
  })

// Imports a garden inventory: the lot catalog, and the condition of each lot at the closing day.
import { COL } from '#records/garden'
import { LOT_CONDITIONS, LOT_CONDITION_FIELDS, type LotCondition } from '#records/lot-conditions'
import { inTransactions } from '#utils/documents/batches'
import { faultsOf } from '#utils/documents/declared'
import { collection, db, doc, getDocsFromServer, orderBy, query, where } from '#utils/db'
import { isDay, thisMoment, today } from '#utils/dates'
import { readSheets } from '#utils/papers/excel'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { type InventoryFile, isSameValue, readInventory } from './core/lot-inventory'
import { conditionId, lotKeyOf, lotId } from '#sanluong/core/lot-key'
import { LOS } from '#sanluong/page'
import { lotKeyNow } from './lot-codes'

export interface Inventory extends InventoryFile {
  /** The closing day that the file names; `asOf` is the one that will be written, or ''. */
  asOfFile: string
  asOfSua: boolean
  nam: number | null
  /** Lots that the catalog does not have, those that change there, and conditions to be written. */
  stat: { moi: number; doi: number; hienTrangSe: number }
  /**
   * What the period holds: records, the ids of those whose lot is not in the file, by lot key those under which older
   * programs stored the others, the codes of lots of which it says something else than the file, and by lot key the day of the
   * lot's newest inventory since. Null: not read.
   */
  kyDaCo: { tong: number; thua: string[]; ids: Map<string, string>; khac: string[]; sau: Map<string, string> } | null
}

let file: Inventory | null = null
let sheets: Awaited<ReturnType<typeof readSheets>> = []

async function parse(chosen: Blob): Promise<Inventory> {
  file = null
  sheets = await readSheets(chosen, { merged: true })
  const { asOf } = compare()
  return setAsOf(asOf)!
}

/** Holds the workbook against the catalog, which others may have changed while its screen was open. */
function compare() {
  const read = readInventory(sheets, LOS)
  const moi = read.rows.filter((row) => !row.lotId).length
  const doi = read.rows.filter((row) => row.lotId && Object.keys(row.changes).length).length
  const stat = { moi, doi, hienTrangSe: file?.asOf ? read.rows.length : 0 }
  const { asOf, asOfFile, asOfSua, nam } = file ?? { asOf: read.asOf, asOfFile: read.asOf, asOfSua: false, nam: null }
  file = { ...read, asOf, asOfFile, asOfSua, nam, stat, kyDaCo: null }
  return file
}

/** Another closing day: many files are copied from the last inventory, with its heading. */
function setAsOf(day: string) {
  if (!file) return null
  file.asOf = isDay(day) && !faultsOf(LOT_CONDITION_FIELDS, { asOf: day }).length ? day : '' // nobody has counted yet
  file.nam = file.asOf ? Number(file.asOf.slice(0, 4)) : null
  file.asOfSua = !!file.asOf && file.asOf !== file.asOfFile
  file.stat.hienTrangSe = file.asOf ? file.rows.length : 0
  file.kyDaCo = null // it told of the former day
  return file
}

/** Reads what the period holds already; null when that is not known. */
async function scanPeriod() {
  const mine = file
  const asOf = mine?.asOf
  if (!mine) return null
  mine.kyDaCo = null
  if (!asOf) return null
  try {
    const all = collection(db, LOT_CONDITIONS)
    const since = query(all, where('asOf', '>', asOf), where('asOf', '<=', today()), orderBy('asOf'))
    const [{ docs }, newer] = await Promise.all([
      getDocsFromServer(query(all, where('asOf', '==', asOf))),
      getDocsFromServer(since),
    ])
    const there = new Set(docs.map(({ id }) => id))
    const lots = new Map(mine.rows.map((row) => [lotKeyOf(row.ma), conditionId(row.ma, asOf)]))
    const ids = new Map<string, string>()
    for (const one of docs) {
      const key = lotKeyNow(String(one.get('loKey')))
      if (lots.has(key) && !there.has(lots.get(key)!) && !ids.has(key)) ids.set(key, one.id)
    }
    const written = new Set([...lots.values(), ...ids.values()])
    const thua = docs.map(({ id }) => id).filter((id) => !written.has(id))
    const stored = new Map(docs.map((one) => [one.id, one.data()]))
    const khac = mine.rows.flatMap(({ ma, condition }) => {
      const key = lotKeyOf(ma)
      const held = stored.get(ids.get(key) ?? lots.get(key)!)
      return held && Object.entries(condition).some(([field, value]) => !isSameValue(value, held[field])) ? [ma] : []
    })
    if (mine.asOf === asOf) {
      const sau = new Map(newer.docs.map((one) => [lotKeyNow(String(one.get('loKey'))), String(one.get('asOf'))]))
      mine.kyDaCo = { tong: docs.length, thua, ids, khac, sau }
    }
  } catch (error) {
    console.warn('[kiểm kê] đọc kỳ', asOf, error)
  }
  return mine.kyDaCo
}

export interface CommitOptions {
  /** Also lots that do not change. */
  force?: boolean
  /** The period holds the file afterwards and nothing else. */
  replace?: boolean
}

async function commit(progress?: (done: number, total: number) => void, { force, replace }: CommitOptions = {}) {
  if (!file) throw new Error('Chưa đọc file nào.')
  const { rows, asOf, nam } = file
  // Without knowing the period the records left over would stay, or those of another day would go.
  const held = asOf ? (file.kyDaCo ?? (await scanPeriod())) : null
  if (replace && asOf && !held) throw new Error('chưa đọc được kỳ kiểm kê này nên không thay thế được. Thử lại sau.')

  const updatedAt = thisMoment().toISOString()
  const updatedBy = me.id
  const lots = rows
    .filter((row) => force || !row.lotId || Object.keys(row.changes).length)
    .map(({ ma, lotId: id, lot, changes }) => ({
      at: doc(db, COL.lo, id ?? lotId(ma)),
      merge: true,
      data: {
        ...(force ? lot : changes),
        idvc_danhmuc_lo: ma,
        updatedAt,
        updatedBy,
        ...(!id && { createdAt: updatedAt, createdBy: updatedBy }),
        source: 'kkvc',
      },
    }))
  const conditions = asOf
    ? rows.map(({ ma, condition }) => {
        const data: LotCondition = {
          ...condition,
          loCode: ma,
          loKey: lotKeyOf(ma),
          asOf,
          nam: nam!,
          nguon: 'kkvc',
          updatedAt,
          updatedBy,
          updatedByName: me.name,
        }
        return {
          at: doc(db, LOT_CONDITIONS, held?.ids.get(data.loKey) ?? conditionId(ma, asOf)),
          merge: !replace,
          data,
        }
      })
    : []
  const gone = ((replace && held?.thua) || []).map((id) => ({
    at: doc(db, LOT_CONDITIONS, id),
    merge: false,
    data: null,
  }))

  const writes = [...lots, ...conditions, ...gone]
  progress?.(0, writes.length)
  for (let from = 0; from < writes.length; from += 400) {
    const part = writes.slice(from, from + 400)
    await inTransactions(db, part, (batch, { at, merge, data }) =>
      data ? batch.set(at, data, { merge }) : batch.delete(at),
    )
    progress?.(from + part.length, writes.length)
  }
  return { written: lots.length, hienTrang: conditions.length, asOf, xoa: gone.length }
}

export const SanluongLoImport = {
  /** Reads a workbook; a failure says in words what is wrong with it. */
  parse,
  /** The workbook last read. */
  parsed: () => file,
  compare,
  setAsOf,
  scanPeriod,
  commit,
}

publish({ SanluongLoImport })

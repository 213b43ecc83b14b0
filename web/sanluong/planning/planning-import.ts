// `SanluongQhImport`: the roadmap workbook of the technical department takes the place of the one before.
import { PLANNING_LINKS, PLANNING_PROJECTS } from '#records/planning'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { LOS } from '#sanluong/page'
import { inTransactions } from '#utils/documents/batches'
import { collection, db, doc } from '#utils/db'
import { readSheets, saveSheets } from '#utils/papers/excel'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { readMany } from '#utils/lists/whole-collection'
import {
  leavingByYear,
  CON_LAI,
  linkId,
  nhomOf,
  type ParsedPlanning,
  readPlanning,
  PLANNING_SHEET,
  sheetRows,
} from './core/planning-sheet'
import { reviewOf } from './core/planning-groups'
import { SanluongQuyHoach } from './planning'

/** The tag by which an import finds the records of the one before. */
export const IMPORT_TAG = 'lotrinh-2026'

let parsed: ParsedPlanning | undefined

interface Stamped {
  nguon?: string
  updatedAt?: string
}
const both = [PLANNING_PROJECTS, PLANNING_LINKS] as const
const storedOf = (name: string, source: string) => readMany<Stamped>(collection(db, name), [['nguon', '==', source]])

export const SanluongQhImport = {
  CON_LAI,
  nhomOf,
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongQhImport,
  async parse(file: Blob) {
    parsed = undefined
    const known = new Set(LOS.map(({ idvc_danhmuc_lo, id }) => lotKeyOf(idvc_danhmuc_lo || id)))
    return (parsed = readPlanning(await readSheets(file, { merged: true }), lotKeyNow, known))
  },
  parsed: () => parsed,
  theoNam: () => leavingByYear(parsed?.links ?? []),
  /** Lots of which the workbook hands over and keeps clearly more than they have, the worst first. */
  tooLarge() {
    const catalog = new Map(LOS.map((lot) => [lotKeyOf(lot.idvc_danhmuc_lo || lot.id), lot]))
    const links = parsed?.links ?? []
    return reviewOf(links, links, catalog).apart.filter(({ lech, so }) => lech > so * 0.1)
  },
  /** Lots of the roadmap that is shown which the workbook lacks, as that of a single team does: they go with the old one. */
  lost() {
    const named = new Set(parsed?.links.map(({ loKey }) => loKey))
    const old = SanluongQuyHoach.getLinks().filter(({ nguon, loKey }) => nguon === IMPORT_TAG && !named.has(loKey))
    return [...new Map(old.map(({ loKey, maLo }) => [loKey, maLo])).values()]
  },

  /** The new roadmap is written first; what only the old one had goes afterwards. `progress` hears of the lots' parts. */
  async commit(
    progress?: (done: number, total: number) => void,
    { replace = true, nguon = IMPORT_TAG }: { replace?: boolean; nguon?: string } = {},
  ) {
    if (!parsed) throw new Error('Chưa đọc file.')
    const { duAn, links } = parsed
    const before = replace ? await Promise.all(both.map((name) => storedOf(name, nguon))) : []
    const stamp = { nguon, updatedAt: timeAfter(before.flat()), updatedBy: me.id }
    const own = before.map((rows) => new Set(rows.map(({ id }) => id)))

    const entries: { id: string; data: object }[][] = [
      duAn.map(({ id, ...data }) => ({ id, data: { ...data, ...stamp } })),
      links.map(({ _coTrongApp, ...data }) => ({ id: linkId(data.maLo, data.duAnId!), data: { ...data, ...stamp } })),
    ]
    for (const [at, rows] of entries.entries())
      for (let from = 0; from < rows.length; from += 300) {
        const some = rows.slice(from, from + 300)
        // The rest would be written over a newer roadmap, and go with this one.
        if (replace && (await isOvertaken(stamp.updatedAt, nguon))) await clearOlder(stamp.updatedAt, nguon)
        // A record of this source is replaced whole; into one of another source it is merged.
        await inTransactions(db, some, (batch, { id, data }) =>
          batch.set(doc(db, both[at]!, id), data, { merge: !own[at]?.has(id) }),
        )
        if (at) progress?.(from + some.length, rows.length)
      }
    if (replace) await clearOlder(stamp.updatedAt, nguon)
    return { xoa: before.flat().length, duAn: duAn.length, links: links.length, nguon }
  },

  /** The workbook's form, filled with the roadmap that is stored. */
  async template() {
    const stored = SanluongQuyHoach.getLinks()
    const examples = LOS.slice(0, 3)
    const rows = stored.length
      ? stored
      : examples.map((lot, at) => ({
          maLo: lot.idvc_danhmuc_lo,
          tenLo: lot.ten_lo,
          doi: lot.idvc_danhmuc_lo.slice(0, 2),
          duAn: at ? 'KCN mẫu' : CON_LAI,
          namBanGiaoRaw: at ? '2030-2032' : '',
          dienTich: Number(lot.dienTich) || 0,
          namTrong: lot.namTrong ?? '',
          giong: lot.giong,
          hangDat: lot.hangDat,
        }))
    await saveSheets([{ name: PLANNING_SHEET, rows: sheetRows(rows) }], 'lo-trinh-quy-hoach.xlsx')
  },
}

/** Now, but never before what is stored: the clock of another device may have been ahead. */
function timeAfter(stored: readonly { data: Stamped }[]) {
  const times = stored.map(({ data }) => Date.parse(data.updatedAt ?? '') || 0)
  return new Date(times.reduce((latest, time) => Math.max(latest, time + 1), rightNow())).toISOString()
}

async function isOvertaken(mine: string, source: string) {
  const newer = both.map((name) =>
    readMany<Stamped>(collection(db, name), [
      ['nguon', '==', source],
      ['updatedAt', '>', mine],
    ]),
  )
  return (await Promise.all(newer)).some(({ length }) => length)
}

/** Somebody else may import the same roadmap at the same moment: of two, the later one stays. */
async function clearOlder(mine: string, source: string) {
  for (const name of both) {
    const rows = await storedOf(name, source)
    const newest = rows.reduce((latest, { data }) => (data.updatedAt! > latest ? data.updatedAt! : latest), mine)
    const old = rows.filter(({ data }) => (data.updatedAt ?? '') < newest)
    await inTransactions(db, old, (batch, { id }) => batch.delete(doc(db, name, id)))
    if (newest !== mine) throw new Error('Người khác vừa nhập lộ trình này sau bạn. Tải lại để xem bản mới nhất.')
  }
}

publish({ SanluongQhImport })

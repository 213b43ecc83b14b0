// The yield of lots as lists show it: the year's table with later days on top, and the search for lots and workers.
import type { Panel } from '#records/panels'
import type { LotYieldRecord, YieldState } from '#records/yield-tables'
import { addDays, dayOf, showDayTime } from '#utils/dates'
import { unaccented } from '#utils/text'
import { closingDay } from './closing-day'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import type { LotIndex, LotYield } from './yield-allocate'
import { LOAI } from '#records/weighings'

export type ShownLot = Omit<LotYield, 'soPhanCao'> & {
  /** Workers that a search found on the lot. */
  _cn?: string
}

export interface BaseState {
  asOf: string
  /** Last day that the table holds whole; '' when nobody knows. */
  ngayChot: string
  /** When it was computed: "10/10/2026 02:15". */
  chayLuc: string
  from: string
  /** Accepted dry kg that no lot has got. */
  chuaQuiTra: number
}

const withYield = (lot: ShownLot): ShownLot => ({ ...lot, nangsuat: lot.dienTich ? lot.qk / lot.dienTich : 0 })

/** The stored table of one year; rows without a year count. */
export function baseTable(
  rows: readonly { id: string; data: Partial<LotYieldRecord> }[],
  { asOf = '', computedAt, from = '', chuaQuiTra = 0 }: Partial<YieldState>,
  lots: LotIndex,
  year: number,
): { lots: ShownLot[]; base: BaseState } {
  const current = rows.filter(({ data }) => !data.year || data.year === year)
  const base = { asOf, ngayChot: closingDay(asOf, computedAt), chayLuc: showDayTime(computedAt), from, chuaQuiTra }
  const lotNow = lotsByKey(Object.entries(lots).map(([id, lot]) => ({ id, maCu: lot?.maCu })))
  return {
    base,
    lots: current.map(({ id, data }) => {
      // The table may be older than a correction of the lot's code.
      const written = data.code || id
      const code = lotNow.get(lotKeyOf(written))?.id ?? written
      const known = lots[code]
      return withYield({
        code,
        ten_lo: data.ten_lo || known?.ten_lo || code,
        dienTich: data.dienTich || known?.dienTich || 0,
        idphongban: data.idphongban || known?.idphongban || '',
        idbophan: known?.idbophan ?? '',
        qk: data.qk ?? 0,
        n: data.n ?? 0,
        byLoai: { nuoc: 0, chen: 0, dong: 0, day: 0, ...data.byLoai },
        nangsuat: 0,
      })
    }),
  }
}

/** The table with the yield of days that it does not hold. */
export function withDays(lots: readonly ShownLot[], later: readonly ShownLot[]): ShownLot[] {
  const all = new Map(lots.map((lot) => [lotKeyOf(lot.code), lot]))
  for (const lot of later) {
    const key = lotKeyOf(lot.code)
    const known = all.get(key)
    const byLoai = { ...lot.byLoai }
    if (known) for (const kind of LOAI) byLoai[kind] += known.byLoai[kind]
    all.set(key, withYield({ ...lot, ...known, byLoai, qk: lot.qk + (known?.qk ?? 0), n: lot.n + (known?.n ?? 0) }))
  }
  return [...all.values()]
}

/** This year's days after the table's last one; none when it holds today, or when nobody knows what it holds. */
export function laterDays({ ngayChot }: Pick<BaseState, 'ngayChot'>, today: string) {
  const from = ngayChot && [addDays(ngayChot, 1), `${today.slice(0, 4)}-01-01`].sort().at(-1)!
  return from && from <= today ? { from, to: today } : undefined
}

// ---- search

export interface LotSearch {
  text: string
  team: string
  point: string
  /** The days on screen: workers count who had a panel then. */
  from: string
  to: string
}
export interface FoundWorker {
  id: string
  name: string
}
export interface FoundLots {
  lots: ShownLot[]
  /** Workers with a panel; `workerLots` of the lots in the list are theirs. */
  workers: FoundWorker[]
  workerLots: number
}

export function findLots(
  lots: readonly ShownLot[],
  { text, team, point, from, to }: LotSearch,
  periods: readonly Panel[],
  workerName: (id: string) => string,
): FoundLots {
  const inPlace = ({ idphongban, idbophan }: { idphongban?: string; idbophan?: string }) =>
    (!team || idphongban === team) && (!point || idbophan === point)
  const placed = lots.filter(inPlace)
  const wanted = unaccented(text)
  if (!wanted) return { lots: placed, workers: [], workerLots: 0 }

  const key = lotKeyOf(text.trim())
  const named = placed.filter(
    ({ code, ten_lo }) =>
      lotKeyOf(code) === key || unaccented(code).includes(wanted) || unaccented(ten_lo).includes(wanted),
  )

  const workers = new Map<string, FoundWorker>()
  const ofLot = new Map<string, Set<string>>()
  /** Everybody has several panels: each name is compared once. */
  const meant = new Map<string, boolean>()
  for (const panel of periods) {
    const { idnhanvien: id, idvc_danhmuc_lo: lot } = panel
    if (!id || !lot || !inPlace(panel)) continue
    const name = panel.ten_congnhan || workerName(id) || id
    const person = `${id} ${name}`
    if (!meant.has(person)) meant.set(person, unaccented(id) === wanted || unaccented(name).includes(wanted))
    if (!meant.get(person)) continue
    const [begin, end] = [dayOf(panel.ngay_hieuluc), dayOf(panel.ngay_hethieuluc)]
    if ((to && begin > to) || (from && end && end < from)) continue
    workers.set(id, { id, name })
    const lotKey = lotKeyOf(lot)
    ofLot.set(lotKey, (ofLot.get(lotKey) ?? new Set()).add(name))
  }
  const theirs = placed.flatMap((lot) => {
    const names = ofLot.get(lotKeyOf(lot.code))
    return names ? [{ ...lot, _cn: [...names].join(', ') }] : []
  })
  const codes = new Set(theirs.map(({ code }) => code))
  return {
    // A lot found by its name and by its worker stands once, with the worker.
    lots: [
      ...named.map((lot) => (codes.has(lot.code) ? theirs.find(({ code }) => code === lot.code)! : lot)),
      ...theirs.filter(({ code }) => !named.some((lot) => lot.code === code)),
    ],
    workers: [...workers.values()],
    workerLots: theirs.length,
  }
}

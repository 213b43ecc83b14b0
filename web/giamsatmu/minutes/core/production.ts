// What each tapper brought on the day of the inspection, beside his delivery before, from the station's weighings.
import type { ProductionBlock, ProductionKind, ProductionRow, Reconciliation } from '#records/supervision-minutes'
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import { lotOfWeighing } from '#sanluong/panels/core/panel-lot'
import { laTrangThung } from '#sanluong/workers/core/latex-sources'
import { kgOf } from '#sanluong/yield/core/yield-factors'
import { addDays, daysBetween, instantOf } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'

/** Deliveries are looked for so many days back. */
export const DAYS_BACK = 9
export const productionKinds: readonly ProductionKind[] = ['nuoc', 'tap']

/** Scrap enters no table. */
export const weighedKg = (slip: Weighing, kind: ProductionKind) =>
  kind === 'nuoc' ? kgOf(slip.nuoc) : kgOf(slip.chen) + kgOf(slip.dong)

export const sourceOf = (slip: Weighing, kind: ProductionKind, isLot: (code: string) => boolean) =>
  lotOfWeighing(slip, kind === 'tap' ? 'chen' : 'nuoc', isLot)

/** What counts of the slips, in the order in which they were weighed. */
export function weighed(slips: readonly Weighing[]) {
  const at = ({ createdAt }: Weighing) => instantOf(createdAt)?.getTime() ?? 0
  return slips.filter(({ deleted }) => !deleted).sort((a, b) => at(a) - at(b))
}

const sessionOf = (slip: Weighing, kind: ProductionKind) =>
  (kind === 'tap' && slip.idphiencao_tap) || slip.idphiencao || ''

/** The choice of lots that holds for this day and point: null for all, an empty list for none. */
export function chosenLots(block: ProductionBlock, kind: ProductionKind, day: string, point: string): string[] | null {
  if (block._loNgay !== day || block._loTo !== point) return null
  const [list, none] = kind === 'tap' ? [block._loChonTap, block._loKhongTap] : [block._loChonNuoc, block._loKhongNuoc]
  if (none) return []
  if (list?.length) return list.map(String)
  return block._loChon?.length ? block._loChon.map(String) : null
}

export interface Rules {
  day: string
  /** Does latex of this kind from this lot count? */
  counts: (lot: string, kind: ProductionKind) => boolean
  lotOf: (slip: Weighing, kind: ProductionKind) => string
  /** Of a worker whose slips have no name. */
  nameOf: (worker: string) => string
}

interface Total {
  ma: string
  ten: string
  kg: number
  chen: number
  dong: number
  lo: string
  phien: string
}

/** The totals of one day, in the order of the slips. */
function totals(slips: readonly Weighing[], kind: ProductionKind, { counts, lotOf, nameOf }: Rules) {
  const workers = new Map<string, Total>()
  const rinsed = new Map<string, Total>()
  for (const slip of slips) {
    const kg = weighedKg(slip, kind)
    const { idnhanvien: ma = '' } = slip
    const lot = lotOf(slip, kind)
    if (kg <= 0 || !ma || !counts(lot, kind)) continue
    const all = laTrangThung(slip) ? rinsed : workers
    let total = all.get(ma)
    const ten = slip.ten_nvns || (all === rinsed ? ma : nameOf(ma))
    if (!total) all.set(ma, (total = { ma, ten, kg: 0, chen: 0, dong: 0, lo: '', phien: '' }))
    total.kg += kg
    total.chen += kgOf(slip.chen)
    total.dong += kgOf(slip.dong)
    total.lo ||= lot
    total.phien ||= sessionOf(slip, kind)
  }
  return { workers, rinsed }
}

function note(before: number, now: number) {
  if (!before) return { canhBao: now > 0 ? 'mới có sản lượng' : '', nang: false }
  const percent = ((now - before) / before) * 100
  const nang = percent <= -25
  const word = nang ? 'GIẢM' : percent < 0 ? 'giảm' : 'tăng'
  return { canhBao: percent ? `${word} ${Math.round(Math.abs(percent))}%` : 'không đổi', nang }
}

/** By rounded amounts; without an earlier delivery at the end. */
const relative = ({ truoc, nay }: ProductionRow) => (truoc ? (nay - truoc) / truoc : 9)

const latexWords: Record<Loai, string> = { nuoc: 'nước', chen: 'chén', dong: 'đông', day: 'dây' }

function broughtToday(slips: readonly Weighing[], worker: string) {
  const own = slips.filter(({ idnhanvien }) => idnhanvien === worker)
  if (!own.length) return 'hôm nay không cân'
  const brought = LOAI.filter((kind) => own.some((slip) => kgOf(slip[kind]) > 0)).map((kind) => latexWords[kind])
  return `hôm nay chỉ giao ${brought.join(', ') || '0 kg'}`
}

const kg1 = (value: number) => round(value, 1)

/** `slips` are those of one reception point, in the order in which they were weighed. */
export function production(
  slips: readonly Weighing[],
  rules: Rules,
): Required<Pick<ProductionBlock, 'nuoc' | 'tap' | '_doiChieu'>> {
  const { day } = rules
  const of = (date: string) => slips.filter(({ ngay, deleted }) => ngay === date && !deleted)
  const today = of(day)
  const daysBefore = Array.from({ length: DAYS_BACK }, (_, at) => addDays(day, -1 - at))

  function table(kind: ProductionKind): [rows: ProductionRow[], reconciliation: Reconciliation] {
    const { workers, rinsed } = totals(today, kind, rules)
    const before = new Map(daysBefore.map((date) => [date, totals(of(date), kind, rules).workers]))
    const votes = new Map<string, number>()
    const rows = [...workers.values()].map(({ ma, ten, lo, phien, kg }): ProductionRow => {
      // A tapper works on another panel each day: the session before is that of the same panel.
      const all = daysBefore.filter((date) => before.get(date)!.has(ma))
      const last = all.find((date) => before.get(date)!.get(ma)!.phien === phien) ?? all[0] ?? ''
      if (last) votes.set(last, (votes.get(last) ?? 0) + 1)
      const earlier = before.get(last)?.get(ma)?.kg ?? 0
      return {
        ma,
        ten,
        lo,
        phien,
        truoc: last ? kg1(earlier) : '',
        nay: kg1(kg),
        truocNgay: last,
        cach: last ? daysBetween(last, day) : 0,
        ...note(earlier, kg),
      }
    })
    // The day on which most of them delivered before; of two, the one that came first.
    const session = [...votes].reduce((best, one) => (one[1] > best[1] ? one : best), ['', 0] as [string, number])[0]
    const sessions = new Set([...workers.values()].map(({ phien }) => phien).filter(Boolean))
    const matching = [...(before.get(session)?.values() ?? [])].filter(
      ({ phien }) => !sessions.size || !phien || sessions.has(phien),
    )
    const sum = (of: readonly Total[], field: 'kg' | 'chen' | 'dong') =>
      kg1(of.reduce((all, one) => all + one[field], 0))
    const present = [...workers.values()]
    return [
      rows.sort((a, b) => relative(a) - relative(b)),
      {
        ngay: session,
        tongNgay: sum(matching, 'kg'),
        loai: matching
          .filter(({ ma }) => !workers.has(ma))
          .map(({ ma, ten, kg }) => ({ ma, ten, kg: kg1(kg), nay: broughtToday(today, ma) })),
        chen: sum(present, 'chen'),
        dong: sum(present, 'dong'),
        ngoai: [...rinsed.values()].map(({ ten, kg, chen, dong }) => ({
          ten,
          kg: kg1(kg),
          chen: kg1(chen),
          dong: kg1(dong),
        })),
      },
    ]
  }

  const [nuoc, ofNuoc] = table('nuoc')
  const [tap, ofTap] = table('tap')
  return { nuoc, tap, _doiChieu: { nuoc: ofNuoc, tap: ofTap } }
}

const kindNames: Record<ProductionKind, string> = { nuoc: 'mủ nước', tap: 'mủ tạp' }

/** Whose latex of the day the station has corrected since the tables were filled, one line for each. */
export function corrections(filled: ProductionBlock, now: ProductionBlock): string[] {
  const shown = (row: ProductionRow | undefined) => (row ? `${showNumber(row.nay, 1)} kg` : 'không có')
  return productionKinds.flatMap((kind) => {
    const [before, after] = [filled, now].map((block) => new Map(block[kind]?.map((row) => [row.ma, row]))) as [
      Map<string, ProductionRow>,
      Map<string, ProductionRow>,
    ]
    return [...new Map([...before, ...after])]
      .filter(([ma]) => before.get(ma)?.nay !== after.get(ma)?.nay)
      .map(([ma, { ten }]) => `${ten} (${kindNames[kind]}): ${shown(before.get(ma))} → ${shown(after.get(ma))}`)
  })
}

// Lots with yield this year but no boundary on the map: their latex cannot be tied to a located plot, as the EU's
// deforestation regulation asks. From 4 ha on a lot needs its boundary, a smaller one may have a point.
import type { LotYieldRecord } from '#records/yield-tables'
import { lotKeyOf } from '#sanluong/core/lot-key'
import type { MergedLot } from '#sanluong/lots/core/merged-lots'
import { readNumber } from '#utils/numbers'

export type YieldTable = Readonly<Record<string, Partial<LotYieldRecord>>>

export interface MissingBoundary {
  code: string
  ten: string
  /** Names of team and reception point. */
  doi: string
  to: string
  /** Hectares, and dry kg of the year. */
  dt: number
  qk: number
  /** The catalog has a point that lies in the region. */
  coToaDo: boolean
}

interface Names {
  doiName: (code?: string | null) => string
  toName: (code?: string | null) => string
  keyOf?: (code: unknown) => string
}

/** Lots that gave nothing this year keep their record of an earlier one: only those of the newest year count. */
function ofThisYear(table: YieldTable) {
  const rows = Object.entries(table)
  const newest = Math.max(...rows.map(([, { year = 0 }]) => year))
  return rows.filter(([, { year = newest }]) => year === newest)
}

/** Dry kg of the company. */
export const companyYield = (table: YieldTable) =>
  ofThisYear(table).reduce((sum, [, { qk }]) => sum + (readNumber(qk) ?? 0), 0)

const between = (value: unknown, least: number, most: number) => {
  const number = parseFloat(String(value ?? ''))
  return number > least && number < most
}

/** The largest yield first. */
export function missingBoundaries(
  lots: ReadonlyMap<string, MergedLot>,
  table: YieldTable,
  { doiName, toName, keyOf = lotKeyOf }: Names,
): MissingBoundary[] {
  const tapped = new Map(
    ofThisYear(table)
      .filter(([, { qk }]) => (readNumber(qk) ?? 0) > 0)
      .map(([code, row]) => [keyOf(row.code || code), row]),
  )
  const rows: MissingBoundary[] = []
  for (const [key, lot] of lots) {
    const given = lot._mapArea > 0 ? undefined : tapped.get(key)
    if (!given) continue
    rows.push({
      code: lot._code,
      ten: lot.ten_lo || given.ten_lo || '',
      doi: doiName(lot.idphongban || given.idphongban) || given.ten_doi || '',
      to: toName(lot.idbophan || given.idbophan),
      dt: readNumber(lot.dienTich) || readNumber(given.dienTich) || 0,
      qk: readNumber(given.qk)!,
      coToaDo: between(lot.viDo, 8, 24) && between(lot.kinhDo, 102, 110),
    })
  }
  return rows.sort((one, other) => other.qk - one.qk)
}

const LEAST_HA = 4
export const needsBoundary = ({ dt, coToaDo }: Pick<MissingBoundary, 'dt' | 'coToaDo'>) => dt >= LEAST_HA || !coToaDo

/** What the regulation asks of the lot, and for which size. */
export const requirement = ({ dt, coToaDo }: Pick<MissingBoundary, 'dt' | 'coToaDo'>): [text: string, size: string] =>
  dt >= LEAST_HA
    ? ['Phải vẽ ranh', ' (≥ 4 ha)']
    : [coToaDo ? 'Đã có toạ độ điểm' : 'Vẽ ranh hoặc nhập 1 điểm toạ độ', ' (< 4 ha)']

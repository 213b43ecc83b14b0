// The balance of a factory that works coagulum: raw material and product by storage compartment.
import type { Tank } from '#records/blending'
import { binLabel } from '#eudr/blending/core/compartments'
import { isCompartment, ofFactory } from '#eudr/blending/core/tanks'
import type { CompartmentBalance } from '#sanxuat/compartments/core/coagulum-balance'
import { readNumber, sum } from '#utils/numbers'

/** Weights in kg of dry rubber. */
export interface CompartmentBalanceRow {
  id: string
  ngan: string
  source: string
  status: string
  /** First and last day of input. */
  mo: string
  cuoi: string
  /** Entered; in lots, and how many lots; in work. */
  A: number
  B: number
  lots: number
  C: number
  /** Still expected; of a closed compartment what is missing, negative: a gain. */
  D: number
  hh: number | null
  /** Closed. */
  xong: boolean
}

/** Compartments that held something during these days: what December put in is worked in January, until they are closed. */
export function compartmentRows(
  bins: readonly Tank[],
  balances: Readonly<Record<string, CompartmentBalance>>,
  { factory, from, to }: { factory: string; from: string; to: string },
): CompartmentBalanceRow[] {
  const rows = bins.flatMap((bin): CompartmentBalanceRow[] => {
    const { id, date, startDate: mo = date, lastInputDate: cuoi = date, status = 'filling', sourceType = '' } = bin
    const { B = 0, C = 0, lots = 0, hh = null, closedOn = '' } = balances[id] ?? {}
    const done = status === 'done' || hh !== null
    const isOver = done && cuoi < from && closedOn < from
    if (bin.deletedAt || !isCompartment(bin) || !ofFactory(bin, factory) || mo > to || isOver) return []
    const A = readNumber(bin.inputDryKg) ?? 0
    const D = done ? A - B : A - B - C
    const loss = done && A > 0 ? (D / A) * 100 : null
    return [
      {
        id,
        ngan: binLabel(bin),
        source: sourceType,
        status,
        mo,
        cuoi,
        A,
        B,
        lots,
        C: done ? 0 : C,
        D,
        hh: loss,
        xong: done,
      },
    ]
  })
  return rows.sort((a, b) => (a.mo < b.mo ? -1 : a.mo > b.mo ? 1 : 0))
}

/** The loss in percent is that of closed compartments; null without any. */
export function compartmentTotals(rows: readonly CompartmentBalanceRow[]) {
  const total = (name: 'A' | 'B' | 'C' | 'D' | 'lots', of = rows) => sum(of.map((row) => row[name]))
  const closed = rows.filter(({ xong }) => xong)
  const entered = total('A', closed)
  return {
    A: total('A'),
    B: total('B'),
    C: total('C'),
    D: total('D'),
    lots: total('lots'),
    hh: entered > 0 ? (total('D', closed) / entered) * 100 : null,
  }
}

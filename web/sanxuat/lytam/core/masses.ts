// What trucks brought and transfer tanks gave, fresh and dry kg; null where nobody knows.
import type {
  EnteredAmount,
  Fill,
  AmmoniaKind,
  StorageLot,
  TransferRow,
  TruckRow,
  WorkbookDay,
} from '#records/latex-workbook'
import { sum } from '#utils/numbers'
import { NONG_DO_LAURAT, NONG_DO_TMTD, TY_TRONG } from '#sanxuat/lytam/specification'
import { toNumber } from './numbers'
import { tyLeTuDd } from './treatment'

export const dryMass = (kg: EnteredAmount | undefined, drc: EnteredAmount | undefined): EnteredAmount => {
  const [mass, percent] = [toNumber(kg), toNumber(drc)]
  return mass === null || percent === null ? null : (mass * percent) / 100
}

/** Received and dry kg of a truck. */
export function truckMass({ nhan, can1, can2, drc }: TruckRow): { nhan: EnteredAmount; qk: EnteredAmount } {
  const received = nhan ?? (can1 == null || can2 == null ? null : can1 - can2)
  return { nhan: received, qk: dryMass(received, drc) }
}

/** The trucks that were emptied into a feed tank: how many, received kg, dry kg. These are known when every truck has them. */
export function trucksOfTank(trucks: Iterable<TruckRow>, tank: string | number | null | undefined) {
  const poured = [...trucks].filter(({ ho }) => !!ho && String(ho) === String(tank ?? '')).map(truckMass)
  const known = poured.map(({ qk }) => qk).filter((qk) => qk !== null)
  return {
    n: poured.length,
    kg: sum(poured.map(({ nhan }) => nhan)),
    qk: known.length && known.length === poured.length ? sum(known) : null,
  }
}

/** What came on trucks together. The mean DRC is that of the tested ones: latex without a test is not without rubber. */
export function truckTotals(trucks: Iterable<TruckRow>) {
  const found = [...trucks].map(truckMass)
  const tested = found.filter(({ qk }) => qk !== null)
  const weighed = sum(tested.map(({ nhan }) => nhan))
  const qk = sum(tested.map((truck) => truck.qk))
  return {
    n: found.length,
    kg: sum(found.map(({ nhan }) => nhan)),
    qk,
    drc: weighed > 0 ? (qk / weighed) * 100 : null,
    /** Trucks without a DRC yet. */
    chuaDRC: found.length - tested.length,
  }
}

/** The mass that counts: weighed, else from the litres. */
export function transferMass({ kg, kgTay, lit, tyTrong }: TransferRow): number {
  return kg ?? kgTay ?? (lit == null ? 0 : Math.round(lit * (tyTrong ?? TY_TRONG)))
}

/** What a day's transfers of a kind make together; `pLau`, `pTm`: active matter of the chemicals on the latex, %. */
export function transferTotals(rows: Iterable<TransferRow>, kind: AmmoniaKind) {
  const own = [...rows].filter(({ loai }) => loai === kind)
  const kg = sum(own.map(transferMass))
  return {
    kg,
    lit: sum(own.map(({ lit }) => lit)),
    pLau: tyLeTuDd(kg, sum(own.map(({ laurat }) => laurat)), NONG_DO_LAURAT),
    pTm: tyLeTuDd(kg, sum(own.map(({ tmtd }) => tmtd)), NONG_DO_TMTD),
    bon: [...new Set(own.flatMap(({ bonTT }) => bonTT ?? []))].sort((a, b) => Number(a) - Number(b)),
  }
}

/** What the day's transfers brought into a lot, with the day's result of its kind; null without any. */
export function fillOf({ tc, clNgay }: WorkbookDay, { id, loai }: Pick<StorageLot, 'id' | 'loai'>): Fill | null {
  const rows = Object.values(tc ?? {}).filter(({ loId }) => loId === id)
  if (!rows.length) return null
  const { drc = null, tsc = null } = clNgay?.[loai] ?? {}
  return {
    kg: Math.round(sum(rows.map(transferMass))),
    lit: Math.round(sum(rows.map(({ lit }) => lit))),
    n: rows.length,
    drc,
    tsc,
  }
}

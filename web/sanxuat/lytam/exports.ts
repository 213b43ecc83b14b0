// What may leave the storage tanks: the gate of each lot, and the rows of a slip against what the lots hold.
import { ofOthers, takenBeside } from '#eudr/containers/core/beside'
import type { ExportSlip, SlipRow, StorageLot } from '#records/latex-workbook'
import { showDay } from '#utils/dates'
import { sum } from '#utils/numbers'
import { normCode } from '#utils/text'
import { exportCheck, resultsOf } from './core/lot-tests'
import { fmtKg } from './core/numbers'
import { openLot, tonLo } from './core/stock'
import { exportFault, takenBy } from './lot-rules'
import { TOLERANCE } from './specification'

export { TOLERANCE }

export interface Gate {
  ok: boolean
  /** Why not. */
  lyDo: string
  lo?: StorageLot
  /** Kilograms that this slip may take, with those that it holds already. */
  con: number
  /** Those that lie in containers of other deliveries. */
  packed: number
  /** What nobody has measured of the export condition. */
  thieu: readonly string[]
}

/** `delivery`: what its containers hold is the same latex; that of other deliveries is theirs. */
export function gateOf(lot: StorageLot | undefined, slip: string, delivery?: string | null): Gate {
  if (!lot) return { ok: false, lyDo: 'Không tìm thấy lô', con: 0, packed: 0, thieu: [] }
  const packed = takenBeside(lot.packed, delivery)
  const con = tonLo(lot).ton + (lot.xuat?.[slip]?.kg ?? 0) - packed
  const check = exportCheck(lot)
  const lyDo = exportFault(lot, check)
  return { ok: !lyDo, lyDo, lo: lot, con, packed, thieu: check?.thieu ?? [] }
}

export const isFilled = ({ loId, kg, soXe }: SlipRow) => !!(loId || kg || soXe)

/** All that speaks against the rows, and the kilograms that they take of each lot. */
export function checkRows(
  rows: readonly SlipRow[],
  lotOf: (id: string) => StorageLot | undefined,
  slip: string,
  delivery?: string | null,
) {
  const problems: string[] = []
  const byLot = new Map<string, number>()
  for (const [at, row] of rows.entries()) {
    const { loId, kg } = row
    if (!isFilled(row)) continue
    if (!loId) problems.push(`Dòng ${at + 1}: chưa chọn lô`)
    else if (!((kg ?? 0) > 0)) problems.push(`Dòng ${at + 1}: chưa nhập KL`)
    else byLot.set(loId, (byLot.get(loId) ?? 0) + kg!)
  }
  for (const [id, kg] of byLot) {
    const { lyDo, con, packed, lo } = gateOf(lotOf(id), slip, delivery)
    if (lyDo && kg > takenBy(lo, slip) + TOLERANCE) problems.push(lyDo)
    const others = ofOthers(lo?.packed, delivery).map((one) => one.delivery ?? 'khác')
    const held = packed ? ` (container của chỉ thị ${others.join(', ')} giữ ${fmtKg(packed)} kg)` : ''
    if (lo && kg > con + TOLERANCE) problems.push(`Lô ${lo.code}: xuất ${fmtKg(kg)} kg > tồn ${fmtKg(con)} kg${held}`)
  }
  return { loi: problems, theoLo: byLot, tong: sum([...byLot.values()]) }
}

/** Latex that a slip, with these rows, gives back to a finished lot while its tank has another one. */
export const backBeside = (slip: string, rows: readonly SlipRow[], lots: readonly StorageLot[]) =>
  lots.flatMap((lot) => {
    const other = lot.status === 'het' && openLot(lots, lot.bon)
    const back = (lot.xuat?.[slip]?.kg ?? 0) - sum(rows.map(({ loId, kg }) => (loId === lot.id ? kg : 0)))
    return other && back > TOLERANCE
      ? `${fmtKg(back)} kg về lại lô ${lot.code}, mà bồn ${lot.bon} đang có lô ${other.code}. Mủ đã nằm chung thì chuyển sang lô ${other.code} bằng "Xử lý / điều chỉnh".`
      : []
  })

/** Two trips of a truck hardly weigh the same. */
const loadOf = ({ soXe, loId, kg }: SlipRow) => `${normCode(soXe) || loId} ${kg}`

/**
 * What hardly can be in a slip, beyond what stood in it already (`shown`): one load twice, or latex that left before any test or
 * before it came: the stock of that day would be less than nothing.
 */
export function slipDoubts(
  { id, ngay, rows }: Required<Pick<ExportSlip, 'id' | 'ngay' | 'rows'>>,
  slips: readonly ExportSlip[],
  lotOf: (id: string) => StorageLot | undefined,
  shown?: ExportSlip,
): string[] {
  const before = shown?.ngay === ngay ? (shown.rows ?? []) : []
  const fresh = rows.filter((row) => !before.some((one) => loadOf(one) === loadOf(row)))
  const others = slips.filter((slip) => slip.id !== id && slip.ngay === ngay)
  const twice = fresh.flatMap((row) => {
    const isSame = (one: SlipRow) => one !== row && loadOf(one) === loadOf(row)
    const slip = others.find((one) => one.rows?.some(isSame))
    const where = slip ? `ở phiếu ${slip.so}` : rows.some(isSame) && 'ở dòng khác của phiếu này'
    return where ? `${row.soXe ? `Xe ${row.soXe}, ` : ''}${fmtKg(row.kg)} kg ngày ${showDay(ngay)} đã có ${where}.` : []
  })
  const lots = new Set(fresh.flatMap(({ loId }) => (loId && lotOf(loId)) || []))
  const early = [...lots].flatMap((lot) => {
    const first = resultsOf(lot).at(-1)?.ngay
    return first && first > ngay
      ? `Ngày xuất ${showDay(ngay)}: lô ${lot.code} kiểm lần đầu ngày ${showDay(first)}.`
      : []
  })
  const ahead = [...lots].flatMap((lot) => {
    const before = lot.xuat?.[id]
    const there = tonLo(lot, ngay).ton + (before && before.ngay <= ngay ? before.kg : 0)
    const taken = sum(rows.map((row) => (row.loId === lot.id ? row.kg : 0)))
    return taken > there + TOLERANCE
      ? `Hết ngày ${showDay(ngay)} lô ${lot.code} mới có ${fmtKg(there)} kg, phiếu lấy ${fmtKg(taken)} kg.`
      : []
  })
  return [...new Set([...twice, ...early, ...ahead])]
}

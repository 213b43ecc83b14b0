// What may leave the storage tanks: the gate of each lot, and the rows of a slip against what the lots hold.
import type { SlipRow, StorageLot } from '#records/latex-workbook'
import { sum } from '#utils/numbers'
import { exportCheck, fmtKg, tonLo } from './calculations'
import { dmy } from './cells'
import { TOLERANCE } from './specification'

export { TOLERANCE }

export interface Gate {
  ok: boolean
  /** Why not. */
  lyDo: string
  lo?: StorageLot
  /** Kilograms that this slip may take, with those that it holds already. */
  con: number
  /** What nobody has measured of the export condition. */
  thieu: readonly string[]
}

export function gateOf(lo: StorageLot | undefined, slip: string): Gate {
  if (!lo) return { ok: false, lyDo: 'Không tìm thấy lô', con: 0, thieu: [] }
  const con = tonLo(lo).ton + (lo.xuat?.[slip]?.kg ?? 0)
  const check = exportCheck(lo)
  const lyDo =
    lo.status === 'nap'
      ? `Lô ${lo.code} đang nạp — chốt đầy bồn trước khi xuất.`
      : !check
        ? `Lô ${lo.code} chưa có kết quả kiểm nghiệm — chưa được xuất (QTCN 5.3.6.2).`
        : check.verdict.dat === false
          ? `Lô ${lo.code} — KQ kiểm nghiệm ${dmy(check.test.ngay)} chưa đạt TCVN 6314:2013 (${check.verdict.loi.join('; ')}). Xử lý tại bồn và kiểm lại.`
          : ''
  return { ok: !lyDo, lyDo, lo, con, thieu: check?.thieu ?? [] }
}

export const isFilled = ({ loId, kg, soXe }: SlipRow) => !!(loId || kg || soXe)

/** All that speaks against the rows, and the kilograms that they take of each lot. */
export function checkRows(rows: readonly SlipRow[], lotOf: (id: string) => StorageLot | undefined, slip: string) {
  const loi: string[] = []
  const theoLo = new Map<string, number>()
  for (const [at, row] of rows.entries()) {
    const { loId, kg } = row
    if (!isFilled(row)) continue
    if (!loId) loi.push(`Dòng ${at + 1}: chưa chọn lô`)
    else if (!((kg ?? 0) > 0)) loi.push(`Dòng ${at + 1}: chưa nhập KL`)
    else theoLo.set(loId, (theoLo.get(loId) ?? 0) + kg!)
  }
  for (const [id, kg] of theoLo) {
    const { lyDo, con, lo } = gateOf(lotOf(id), slip)
    if (lyDo) loi.push(lyDo)
    if (lo && kg > con + TOLERANCE) loi.push(`Lô ${lo.code}: xuất ${fmtKg(kg)} kg > tồn ${fmtKg(con)} kg`)
  }
  return { loi, theoLo, tong: sum([...theoLo.values()]) }
}

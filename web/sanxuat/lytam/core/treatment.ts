// What a feed tank or a transfer tank needs of water, ammonia and chemicals.
import type { EnteredAmount, Indicators, AmmoniaKind } from '#records/latex-workbook'
import { specOf } from '#sanxuat/lytam/specification'
import { showRounded, toNumber } from './numbers'

export interface Treatment {
  /** '' without readings; `db` is the special case. */
  ma: '' | 'a' | 'b' | 'c' | 'db'
  moTa: string
  /** DRC after dilution: from, to. */
  drcMuc: readonly [number, number] | null
  phaLoang: boolean
  /** Neutralise magnesium. */
  dap: boolean
}

export function huongXuLyHo(values: Indicators | null | undefined, kind?: AmmoniaKind | null): Treatment {
  const [drc, vfa, koh, mg] = [
    toNumber(values?.drc),
    toNumber(values?.vfa),
    toNumber(values?.koh),
    toNumber(values?.mg),
  ]
  const none: Treatment = { ma: '', moTa: '', drcMuc: null, phaLoang: false, dap: false }
  if (drc === null && vfa === null && koh === null)
    return { ...none, moTa: 'Chưa có kết quả kiểm tra hồ tiếp liệu (2A).' }
  const { xlVFA, xlKOH, dbVFA, dbKOH, dbDRC } = specOf(kind)
  const above = (vfaLimit: number, kohLimit: number) => (vfa ?? 0) > vfaLimit || (koh ?? 0) > kohLimit
  const low = kind === 'LA'
  const treatment = above(dbVFA, dbKOH)
    ? ({
        ma: 'db',
        moTa: `Trường hợp đặc biệt (VFA > ${showRounded(dbVFA, 3)} hoặc KOH > ${showRounded(dbKOH, 2)}): pha loãng hạ DRC còn ${dbDRC[0]}% – ${dbDRC[1]}%${low ? ', hoặc xin ý kiến lãnh đạo NM chuyển sang sản xuất zudor AD.' : '.'}`,
        drcMuc: dbDRC,
      } as const)
    : above(xlVFA, xlKOH)
      ? ({
          ma: 'a',
          moTa: `(a) VFA > ${showRounded(xlVFA, 3)} hoặc KOH > ${showRounded(xlKOH, 1)}: pha loãng bằng nước${low ? ' + dd NH₄OH 10%' : ''} đạt DRC 22% – 34% tùy mùa, sạc NH₃ đạt 0,4% – 0,6%.`,
          drcMuc: [22, 34],
        } as const)
      : (drc ?? 0) > 34
        ? ({
            ma: 'b',
            moTa: '(b) DRC > 34%: pha loãng bằng nước + dd NH₄OH 10% đạt DRC 30% – 34%.',
            drcMuc: [30, 34],
          } as const)
        : ({
            ma: 'c',
            moTa: `(c) DRC ≤ 34%, VFA ≤ ${showRounded(xlVFA, 3)}, KOH ≤ ${showRounded(xlKOH, 1)}: chỉ sạc NH₃ (ga hoặc dd NH₄OH 10%) đạt 0,4% – 0,6%.`,
            drcMuc: null,
          } as const)
  const dap = (mg ?? 0) > 50
  const settle = dap ? ' (d) Mg > 50 ppm: pha DAP 5% trung hòa Mg (HD-NMVA-18), để lắng ≥ 8 giờ.' : ''
  return { ...treatment, moTa: treatment.moTa + settle, phaLoang: treatment.drcMuc !== null, dap }
}

/** Litres of water that bring so many kg from one DRC down to another; 0 where there is nothing to dilute. */
export function nuocPhaLoang(kg: EnteredAmount, drcNow: EnteredAmount, drcWanted: EnteredAmount): EnteredAmount {
  if (kg === null || drcNow === null || !drcWanted) return null
  return Math.max(0, (kg * (drcNow - drcWanted)) / drcWanted)
}

/** Kilograms of NH₃ to charge; 0 where the latex has enough. `water`: litres added by dilution. */
export function nh3CanSac(
  kg: EnteredAmount,
  wanted: EnteredAmount,
  measured: EnteredAmount | undefined,
  water = 0,
): EnteredAmount {
  if (kg === null || wanted === null) return null
  return Math.max(0, (kg * (wanted - (measured ?? 0)) + water * wanted) / 100)
}

/** The amount of a solution of `strength` % that gives `share` % of active matter on the latex. */
export const ddTheoTyLe = (kg: EnteredAmount, share: EnteredAmount, strength: number): EnteredAmount =>
  kg === null || share === null ? null : (kg * share) / strength
/** The share, in %, that an amount of solution gives. */
export const tyLeTuDd = (kg: EnteredAmount, amount: EnteredAmount, strength: number): EnteredAmount =>
  !kg || amount === null ? null : (amount * strength) / kg

/** A decimal point was left out, or a digit. */
const SLIP_FACTOR = 5
const A_LITTLE = 5
/** An amount that is far from what the latex needs, in words; '' where it can be, or nobody can say. */
export function farFromNeeded(name: string, unit: string, given: EnteredAmount, needed: EnteredAmount): string {
  if (given === null || needed === null || Math.abs(given - needed) <= A_LITTLE) return ''
  if (given <= needed * SLIP_FACTOR && given >= needed / SLIP_FACTOR) return ''
  return `${name} ${showRounded(given, 1)} ${unit}, theo tính toán cần ${showRounded(needed, 1)} ${unit}`
}

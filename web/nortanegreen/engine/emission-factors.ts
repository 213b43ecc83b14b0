// Which emission factor an inventory line is multiplied by, and which scope its code says.
import type { EmissionFactor } from '#records/carbon'
import { EMITS_NOTHING, LIMITS, SCOPES } from './constants'

/** Why a line has no usable factor. */
export const FACTOR_PROBLEMS = {
  LECH_DON_VI: 'LECH_DON_VI',
  TRUNG_MA_EF_DON_VI: 'TRUNG_MA_EF_DON_VI',
  DONG_GHI_NHAN: 'DONG_GHI_NHAN',
  /** No code, or one that the library doesn't know. */
  THIEU_EF: 'THIEU_EF',
  EF_CHUA_CO_GIA_TRI: 'EF_CHUA_CO_GIA_TRI',
} as const

export interface FactorMatch {
  /** kgCO2e per unit of the line; a number wherever `ly_do` is null. */
  gia_tri: number | null
  so_khop: string
  ly_do: keyof typeof FACTOR_PROBLEMS | null
}

/** Under this form codes are the same: typed in small letters, with blanks, or with the dash that office programs put. */
export const chuanHoaMa = (code: unknown) =>
  String(code ?? '')
    .normalize('NFC')
    .replace(/\s+/g, '')
    .replace(/[‐-―−]/g, '-')
    .toUpperCase()

/** "m³" and "M3" are one unit. */
const unitKey = (unit: unknown) =>
  String(unit ?? '')
    .normalize('NFKC')
    .replace(/\s+/g, '')
    .toLowerCase()

export function phamViTuMaEF(code: unknown): string {
  const text = chuanHoaMa(code)
  if (text.startsWith('EF-FUEL')) return SCOPES.SCOPE1
  if (text.startsWith('EF-ENE')) return SCOPES.SCOPE2
  if (text.startsWith('EF-BIO')) return SCOPES.SINH_HOC
  return SCOPES.SCOPE3
}

const recordsOnly = (factor: EmissionFactor) => EMITS_NOTHING.has((factor.danh_muc ?? '').trim())
const hasValue = (factor: EmissionFactor) => Number.isFinite(factor.gia_tri)

/** Lines that name the one would also take the other. */
export const meansSame = (one: { ma?: unknown; don_vi?: unknown }, other: { ma?: unknown; don_vi?: unknown }) =>
  chuanHoaMa(one.ma) === chuanHoaMa(other.ma) && unitKey(one.don_vi) === unitKey(other.don_vi)

export class ThuVienEF {
  private byCode = new Map<string, EmissionFactor[]>()

  constructor(factors: readonly EmissionFactor[] = []) {
    for (const factor of factors) {
      const code = chuanHoaMa(factor.ma)
      if (!code) continue
      const same = this.byCode.get(code)
      if (same) same.push(factor)
      else this.byCode.set(code, [factor])
    }
  }

  /** The record for a code and unit, for what else it says: uncertainty, quality of its source. */
  tim(code: unknown, unit: unknown): EmissionFactor | undefined {
    const known = this.byCode.get(chuanHoaMa(code)) ?? []
    const fitting = known.filter((factor) => unitKey(factor.don_vi) === unitKey(unit))
    return fitting.find(hasValue) ?? fitting[0]
  }

  tra(code: unknown, unit: unknown): FactorMatch {
    const none = (ly_do: keyof typeof FACTOR_PROBLEMS, so_khop: string): FactorMatch => ({
      gia_tri: null,
      so_khop,
      ly_do,
    })
    if (!chuanHoaMa(code)) return none('THIEU_EF', 'Dòng chưa có mã EF')
    const known = this.byCode.get(chuanHoaMa(code))
    if (!known) return none('THIEU_EF', 'Mã EF không có trong thư viện')
    if (known.every(recordsOnly)) return none('DONG_GHI_NHAN', 'Khớp mã, danh mục không phát thải')

    const emitting = known.filter((factor) => !recordsOnly(factor))
    const fitting = emitting.filter((factor) => unitKey(factor.don_vi) === unitKey(unit))
    if (!fitting.length) {
      const units = [...new Set(emitting.map((factor) => factor.don_vi || '—'))].join(', ')
      return none('LECH_DON_VI', `Khớp mã, lệch đơn vị (EF tính theo ${units})`)
    }
    const values = fitting.filter(hasValue).map((factor) => factor.gia_tri!)
    const [value] = values
    if (value === undefined) return none('EF_CHUA_CO_GIA_TRI', 'Khớp mã và đơn vị, EF chưa có giá trị')
    // The same factor entered twice does no harm; two values for one code leave open which is meant.
    const differs = (other: number) =>
      Math.abs(other - value) > LIMITS.LECH_EF * Math.max(Math.abs(value), Math.abs(other))
    if (values.some(differs)) return none('TRUNG_MA_EF_DON_VI', `${values.length} hệ số cùng mã và đơn vị`)
    return { gia_tri: value, so_khop: 'Khớp mã và đơn vị', ly_do: null }
  }
}

// How the parameters of the stages are typed, and what a new sheet proposes. Their names stand in `parameters`.
import type { DryingTrolley } from '#records/line-records'
import type { StageParams } from '#records/production-stages'
import { readAmount, readNumber, showNumber } from '#utils/numbers'
import { parameterLabel, parameterLabels } from './parameters'
import { familyOf } from './stages'

export interface ParameterField {
  kind: 'number' | 'text' | 'choice' | 'time' | 'day'
  /** Weights and litres in hundreds and thousands: "1.500" is 1500. */
  amount?: boolean
  choices?: readonly { value: string; label: string }[]
  /** Follows from other fields. */
  derived?: boolean
}

export const acids = [
  { value: 'acetic', label: 'Acetic (CH₃COOH)', strength: 98 },
  { value: 'formic', label: 'Formic (HCOOH)', strength: 85 },
] as const

const ids = (kind: ParameterField, list: string) =>
  list
    .trim()
    .split(/\s+/)
    .map((id): [string, ParameterField] => [id, kind])

const fields = new Map<string, ParameterField>([
  ...ids(
    { kind: 'number', amount: true },
    `paramKLHoThucTe paramNuocPhaLoang paramKLSauPhaLoang paramKLPhaLoang_TD paramKLBotDayHo paramKLMoiMuong
     paramKLDungDichAxit paramSoLuongBanh`,
  ),
  ['paramQuyKhoSauPL', { kind: 'number', amount: true, derived: true }],
  ...ids(
    { kind: 'text' },
    `paramGiongCay paramMauSacMu paramLoaiMu paramNgoaiQuan paramPhanHangBD paramLoaiHCCatMach paramPPMooney
     paramMauSacSay paramKQSauSay paramViTriKho paramSoBonTC paramSoBonTT`,
  ),
  ...ids({ kind: 'time' }, 'paramTGBatDauMuong paramTGCanDuKien paramTGKetThucMuong paramTGXepHoc'),
  ['paramNgaySinhNhat', { kind: 'day' }],
  ['paramLoaiAxit', { kind: 'choice', choices: acids }],
  [
    'paramNhienLieu',
    {
      kind: 'choice',
      choices: [
        { value: 'DO', label: 'Dầu DO' },
        { value: 'biomass', label: 'Biomass' },
      ],
    },
  ],
  ['paramPhanHang', { kind: 'choice' }], // the factory's products
])

const number: ParameterField = { kind: 'number' }
export const parameterField = (id: string) => fields.get(id) ?? number

/** Troughs and trolleys are drawn and offered one by one for whoever opens their day: a slip would stop all their pages. */
const drawn: Partial<Record<string, number>> = { muong: 1000, muongNo: 1000, idx: 1000, soThung: 100, trolleyNo: 5000 }

/** Percentages and pH have an end: DRC 324 is 32,4. `id`: of a parameter, or of a reading in a table of the stage. */
export function mostOf(id: string) {
  const label = parameterLabels[id] ?? ''
  if (label.endsWith('(%)') || /^drc/i.test(id)) return 100
  return label.startsWith('pH') || /^ph([A-Z_]|$)/.test(id) ? 14 : (drawn[id] ?? Infinity)
}

/** In the rows of troughs and trolleys. */
const times = /^(tg(BatDau|KetThuc)|time(In|Out)|xhTime)$/
const TIME = /^(([01]?\d|2[0-3]):[0-5]\d|24:00)(:[0-5]\d)?$/

/** Trolleys that a sheet would dry twice; a campaign of several days numbers them anew each day. */
function twiceIn(rows: readonly (Partial<DryingTrolley> | null)[]) {
  const names = rows.map((row) =>
    row?.trolleyNo ? [Number(row.trolleyNo), row.date].filter(Boolean).join(' ngày ') : '',
  )
  return names.filter((name, at) => name && names.indexOf(name) < at)
}

/** What a stage holds that cannot be, in words; '' for nothing. What stood there before is no fault of this write. */
export function impossibleIn(params: StageParams = {}, before: StageParams = {}): string {
  for (const [id, value] of Object.entries(params)) {
    const was = before[id]
    if (Array.isArray(value)) {
      const old = Array.isArray(was) ? (was as StageParams[]) : []
      const twice = id === 'trolleyDrying' && twiceIn(value).find((one) => !twiceIn(old).includes(one))
      if (twice) return `Thùng ${twice} hai lần`
      for (const [at, row] of (value as (StageParams | null)[]).entries()) {
        if (!row || typeof row !== 'object') continue
        const fault = impossibleIn(row, old[at])
        if (fault) return fault
        const { klTuoi, klKho } = row as Record<string, unknown>
        const [wet, dry] = [readNumber(klTuoi), readNumber(klKho)]
        if (wet && dry && dry > wet && klKho !== old[at]?.klKho)
          return `Khô ${showNumber(dry)} kg, tươi ${showNumber(wet)} kg`
      }
    } else if (times.test(id)) {
      if (value && value !== was && !TIME.test(String(value))) return `Giờ ${String(value)}`
    } else if (value !== was && value !== '' && parameterField(id).kind === 'number') {
      const number = (parameterField(id).amount ? readAmount : readNumber)(value)
      if (number !== null && (number < 0 || number > mostOf(id))) return `${parameterLabel(id)}: ${showNumber(number)}`
    }
  }
  return ''
}

/** What the fields of a new sheet hold. */
export function proposedParameters(product: string): Record<string, string> {
  return {
    paramMeshLoc: '40',
    paramSoThungSayDC: '28',
    paramSoThungTrongLo: '24',
    ...(product.startsWith('SVRCV') && { paramLoaiHCCatMach: 'PR0015' }),
    ...(familyOf(product) === 'other' && { paramLoaiAxit: 'formic' }),
  }
}
